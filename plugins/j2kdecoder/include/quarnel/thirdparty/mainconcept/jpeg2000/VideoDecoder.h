#pragma once

#include <optional>
#include <span>
#include <vector>

#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/jpeg2000/Decoder.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {

/// Decodes JPEG 2000 codestreams that follow one another, as `BGR24`. A frame is complete when the
/// next begins, or at a `flush`. It plays forwards only and skips no frames.
class QUARNEL_API VideoDecoder : public codecs::VideoDecoder {
public:
    /// Of the SOC and SIZ markers with which a codestream begins.
    static constexpr unsigned int START_CODE_LENGTH = 4;

    bool isInitialized() const override { return _decoder.isInitialized(); }
    bool initialize() override { return _decoder.initialize(); }

    /// Input may be added at any time.
    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    bool flush() override;
    /// Passes over frames that cannot be decoded, or that `image` cannot take.
    bool decode(Image& image) override;
    void reset() override;

    /// For the next frame whose start `decode` comes to.
    bool setImageTimestamp(std::uint64_t timestamp) override;
    bool getImageTimestamp(std::uint64_t& timestamp) const override;

    bool getFramePeriod(double&) const override { return false; }
    unsigned int getFramesToSkip() const override { return 0; }
    bool setFramesToSkip(unsigned int) override { return false; }
    bool getByteRate(unsigned int&) const override { return false; }
    DirectionEnum getDirection() const override { return DirectionEnum::FORWARD; }
    bool setDirection(DirectionEnum direction) override {
        return direction == DirectionEnum::FORWARD;
    }
    bool isScanningInReverse() const override { return false; }
    bool scanInReverse(bool) override { return false; }
    unsigned int getFramesSkipped() const override { return 0; }
    bool getAspectRatio(double&) const override { return false; }
    bool lastFrameSkipped() const override { return false; }
    bool returnsOnSkippedFrames() const override { return false; }
    bool setReturnOnSkippedFrames(bool) override { return false; }

private:
    /// The next complete frame, or nothing.
    std::span<const std::uint8_t> parseUntilStartFrame();
    std::optional<std::size_t> findStartCode();

    /// What `reset` forgets.
    struct State {
        std::vector<std::uint8_t> input;
        std::size_t searchFrom = 0;
        std::optional<std::size_t> frameStart;
        bool flushRequested = false;
        std::optional<std::uint64_t> pendingTimestamp;
        std::optional<std::uint64_t> frameTimestamp;
        std::optional<std::uint64_t> decodedTimestamp;
    };

    Decoder _decoder;
    State _state;
};

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
