#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {

/// Decodes one whole JPEG 2000 codestream or JP2 file as `BGR24`, top row first.
class QUARNEL_API Decoder {
public:
    bool isInitialized() const { return _initialized; }
    bool initialize();

    /// Each takes the bytes out of `data`, also when they cannot be decoded.
    bool decode(Image& image, Buffer& data);
    bool decode(Image& image, Buffer& data, unsigned int length);

    bool decode(Image& image, const unsigned char* data, unsigned int length);

private:
    bool _initialized = false;
};

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
