#pragma once

#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/codecs/DirectionEnum.h"

namespace quarnel {
class Buffer;
class Image;
}  // namespace quarnel

namespace quarnel::codecs {

/// Turns a video elementary stream into images.
///
/// After `initialize`, `read` a chunk and call `decode` until it returns false; then `read` the
/// next. Once the input has ended, `decode` the remaining pictures.
class QUARNEL_API VideoDecoder {
public:
    using DirectionEnum = codecs::DirectionEnum;

    virtual ~VideoDecoder();

    virtual bool isInitialized() const = 0;
    virtual bool initialize() = 0;

    /// Takes `length` bytes out of `data`. Chunks may be cut anywhere.
    virtual bool read(Buffer& data, unsigned int length) = 0;
    virtual bool read(const unsigned char* data, unsigned int length) = 0;
    /// Ends the input. `mpeg2::VideoDecoder` takes a sequence end code (00 00 01 B7) for that.
    virtual bool flush() = 0;
    /// Delivers the next picture; false when more input is needed.
    virtual bool decode(Image& image) = 0;
    /// Forgets all input and pictures, as needed after a seek.
    virtual void reset() = 0;

    /// False until the stream has told it.
    virtual bool getFramePeriod(double& milliseconds) const = 0;
    /// How many frames are passed over before each one that is delivered.
    virtual unsigned int getFramesToSkip() const = 0;
    virtual bool setFramesToSkip(unsigned int frames) = 0;
    /// False when the stream does not tell it.
    virtual bool getByteRate(unsigned int& bytesPerSecond) const = 0;

    virtual DirectionEnum getDirection() const = 0;
    /// False when the decoder cannot play in that direction.
    virtual bool setDirection(DirectionEnum direction) = 0;
    /// Whether reverse play delivers key frames only.
    virtual bool isScanningInReverse() const = 0;
    virtual bool scanInReverse(bool scan) = 0;

    /// How many frames were passed over before the one delivered last.
    virtual unsigned int getFramesSkipped() const = 0;
    /// Attaches `timestamp` to the picture that begins in the input being handed over.
    virtual bool setImageTimestamp(std::uint64_t timestamp) = 0;
    /// The timestamp of the picture delivered last; false when it has none.
    virtual bool getImageTimestamp(std::uint64_t& timestamp) const = 0;
    /// The display aspect ratio; false until the stream has told it.
    virtual bool getAspectRatio(double& ratio) const = 0;

    /// Whether the last `decode` returned for a skipped frame, without filling the image.
    virtual bool lastFrameSkipped() const = 0;
    virtual bool returnsOnSkippedFrames() const = 0;
    virtual bool setReturnOnSkippedFrames(bool enabled) = 0;

    /// Whether damage shows in the picture delivered last, as far as the decoder notices it.
    virtual bool frameHasErrors() const;
};

}  // namespace quarnel::codecs
