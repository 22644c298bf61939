#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoEncoder.h"
#include "quarnel/codecs/VideoEncoderListener.h"

namespace quarnel::plugins {
class Encoding;
class OutputQueue;
}  // namespace quarnel::plugins

namespace quarnel::thirdparty::mainconcept {

/// What the H.264, MPEG-2 and MPEG-4 encoders have in common: taking images and queueing the coded
/// pictures, in decoding order.
///
/// `encode` takes any colour space and origin, and refuses an image smaller than the video.
/// `write` may be called from any thread, all else from one at a time. Settings take effect at the
/// next `initialize`, which is refused until an initialised encoder is `reset`.
class QUARNEL_API StreamEncoder : public codecs::VideoEncoder {
public:
    ~StreamEncoder() override;

    bool isInitialized() const override { return _initialized; }

    bool encode(const Image& image, std::uint64_t timestamp) override;
    bool encode(const Image& image) override;
    /// The encoder stays initialised for `write`, and refuses further images.
    bool finish() override;

    bool write(Buffer& out, std::uint64_t& timestamp, bool& timestampValid) override;
    bool write(Buffer& out) override;
    bool write(unsigned char* data, unsigned int size, unsigned int& written) override;

    bool reset() override;

    /// Borrowed, or null. It is called inside `encode` and `finish`, and may call only `write`.
    void setListener(codecs::VideoEncoderListener* listener) { _listener = listener; }
    /// True at first.
    bool getMultipleThreadsEnabled() const { return _multipleThreads; }
    void setMultipleThreadsEnabled(bool enabled) { _multipleThreads = enabled; }
    /// Higher levels take longer and give better pictures. False once initialised.
    bool setPerformanceLevel(unsigned int level);

protected:
    /// Performance levels are capped at `highestLevel`.
    explicit StreamEncoder(unsigned int highestLevel);

    /// Empty until one is set.
    std::optional<unsigned int> performanceLevel() const { return _performanceLevel; }
    /// Opens the codec and makes the encoder initialised.
    bool start(std::unique_ptr<plugins::Encoding> encoding);
    /// `insert` is a whole unit of the codec, to go before the first slice of this picture.
    bool put(const Image& image, std::optional<std::uint64_t> timestamp,
             std::span<const std::uint8_t> insert = {});

private:
    std::unique_ptr<plugins::OutputQueue> _output;
    std::unique_ptr<plugins::Encoding> _encoding;
    std::atomic<bool> _initialized = false;
    codecs::VideoEncoderListener* _listener = nullptr;
    bool _multipleThreads = true;
    unsigned int _highestLevel;
    std::optional<unsigned int> _performanceLevel;
};

}  // namespace quarnel::thirdparty::mainconcept
