#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serial.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

/// A width and a height in pixels.
class QUARNEL_API Size : public Serial {
public:
    Size(unsigned int width = 0, unsigned int height = 0) : _width(width), _height(height) {}

    unsigned int getWidth() const { return _width; }
    unsigned int getHeight() const { return _height; }
    void setWidth(unsigned int width) { _width = width; }
    void setHeight(unsigned int height) { _height = height; }
    void set(unsigned int width, unsigned int height) { *this = Size(width, height); }

    bool operator==(const Size& other) const {
        return _width == other._width && _height == other._height;
    }

    bool serialize(Serializer& serializer) const override {
        return serializer.serializeAll(_width, _height);
    }
    bool deserialize(Deserializer& deserializer) override {
        return deserializer.deserializeAll(_width, _height);
    }

private:
    unsigned int _width;
    unsigned int _height;
};

}  // namespace quarnel
