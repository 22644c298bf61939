#pragma once

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "ihdr": the size and depth of the image.
class QUARNEL_API ImageHeaderBox : public Box {
public:
    unsigned int getImageAreaHeight() const { return _fields.height; }
    unsigned int getImageAreaWidth() const { return _fields.width; }
    unsigned short getNumberOfComponents() const { return _fields.components; }
    /// As stored: bit 7 for signed samples, and below it the depth minus 1.
    unsigned char getBitsPerComponent() const { return _fields.bits; }
    /// 0 when the components differ; a `BitsPerComponentBox` then has them.
    unsigned char getComponentsBitDepth() const {
        return _fields.bits == 255 ? 0 : (_fields.bits & 0x7F) + 1;
    }
    bool getComponentsSigned() const { return _fields.bits & 0x80; }
    unsigned char getCompressionType() const { return _fields.compression; }
    unsigned char getColorSpaceUnknown() const { return _fields.colorSpaceUnknown; }
    unsigned char getIntellectualProperty() const { return _fields.intellectualProperty; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned int height = 0, width = 0;
        unsigned short components = 0;
        unsigned char bits = 0, compression = 0, colorSpaceUnknown = 0, intellectualProperty = 0;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
