#pragma once

#include "quarnel/Export.h"

namespace quarnel {
class Audio;
class Buffer;
}  // namespace quarnel

namespace quarnel::codecs {

/// Turns an audio elementary stream into samples.
///
/// After `initialize`, `read` a chunk and call `decode` until it returns false; then `read` the
/// next.
class QUARNEL_API AudioDecoder {
public:
    virtual ~AudioDecoder();

    virtual bool isInitialized() const = 0;
    virtual bool initialize() = 0;

    /// Takes `length` bytes out of `data`. Chunks may be cut anywhere.
    virtual bool read(Buffer& data, unsigned int length) = 0;
    virtual bool read(const unsigned char* data, unsigned int length) = 0;
    /// Delivers the next samples; false when more input is needed.
    virtual bool decode(Audio& audio) = 0;
    /// Forgets all input, as needed after a seek.
    virtual void reset() = 0;
};

}  // namespace quarnel::codecs
