#pragma once

#include <cstdint>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoDecoder.h"

namespace quarnel::plugins {
class Playback;
class StreamSyntax;
}  // namespace quarnel::plugins

namespace quarnel::thirdparty::mainconcept {

/// What the H.264 and MPEG-4 decoders have in common: play in both directions, frame skipping and
/// timestamps. For one thread at a time.
///
/// `decode` gives `YUV420` to an image that is in a YUV colour space and `BGR24` to any other, top
/// row first. Decoding starts at the first sequence header of at most 4096 x 4096 pixels.
///
/// In reverse, chunks are handed over from the end of the stream towards its start. Pictures come
/// in groups that each begin with a sequence header and a key picture, and carry no timestamps.
class QUARNEL_API StreamDecoder : public codecs::VideoDecoder {
public:
    ~StreamDecoder() override;

    bool isInitialized() const override;
    bool initialize() override;

    /// Refused, with `data` left unread, until `decode` has returned false for the chunk before.
    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    /// Refused as `read` is. More of the stream may follow once the pictures are taken.
    bool flush() override;
    /// Also fails, and resets the decoder, when `image` cannot take the picture.
    bool decode(Image& image) override;
    /// Keeps every setting but the frames to skip.
    void reset() override;

    bool getFramePeriod(double& milliseconds) const override;
    unsigned int getFramesToSkip() const override;
    bool setFramesToSkip(unsigned int frames) override;
    /// Always false.
    bool getByteRate(unsigned int& bytesPerSecond) const override;

    DirectionEnum getDirection() const override;
    /// Also resets.
    bool setDirection(DirectionEnum direction) override;
    /// True at first.
    bool isScanningInReverse() const override;
    bool scanInReverse(bool scan) override;

    unsigned int getFramesSkipped() const override;
    bool setImageTimestamp(std::uint64_t timestamp) override;
    bool getImageTimestamp(std::uint64_t& timestamp) const override;
    bool getAspectRatio(double& ratio) const override;

    bool lastFrameSkipped() const override;
    bool returnsOnSkippedFrames() const override;
    bool setReturnOnSkippedFrames(bool enabled) override;

    /// Whether damage was concealed in the last picture.
    bool frameHasErrors() const override;

    /// True at first. Without reordering, pictures come in decoding order and with the least
    /// delay. Like the codecs' own settings, it takes effect when decoding starts or after `reset`.
    void setFrameReorderingEnabled(bool enabled);
    bool getFrameReorderingEnabled() const;

protected:
    explicit StreamDecoder(std::unique_ptr<plugins::StreamSyntax> syntax);

    plugins::Playback& playback() { return *_playback; }
    const plugins::Playback& playback() const { return *_playback; }

private:
    std::unique_ptr<plugins::Playback> _playback;
    bool _initialized = false;
};

}  // namespace quarnel::thirdparty::mainconcept
