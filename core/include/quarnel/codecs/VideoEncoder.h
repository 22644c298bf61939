#pragma once

#include <cstdint>

#include "quarnel/Export.h"

namespace quarnel {
class Buffer;
class Image;
}  // namespace quarnel

namespace quarnel::codecs {

/// Turns images into a video elementary stream.
///
/// An encoder may hold pictures back: `encode` takes them, `write` collects whatever is ready, and
/// `finish` makes the rest ready. Every `write` is false before `initialize`.
class QUARNEL_API VideoEncoder {
public:
    virtual ~VideoEncoder();

    virtual bool isInitialized() const = 0;
    virtual bool initialize() = 0;

    /// `timestamp` comes back from `write` with the encoded picture.
    virtual bool encode(const Image& image, std::uint64_t timestamp) = 0;
    virtual bool encode(const Image& image) = 0;
    /// Marks the end of the input.
    virtual bool finish() = 0;

    /// Appends one encoded picture to `out`; false when none is ready.
    virtual bool write(Buffer& out, std::uint64_t& timestamp, bool& timestampValid) = 0;
    /// Appends every picture that is ready; true also when there is none.
    virtual bool write(Buffer& out) = 0;
    /// Copies up to `size` ready bytes and keeps the rest for the next call; true with `written`
    /// 0 when nothing is ready. False for a null `data` or a `size` of 0.
    virtual bool write(unsigned char* data, unsigned int size, unsigned int& written) = 0;

    /// Drops the stream in progress; `initialize` starts another.
    virtual bool reset() = 0;
};

}  // namespace quarnel::codecs
