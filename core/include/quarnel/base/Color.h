#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// Eight bits each of red, green, blue and alpha.
class QUARNEL_API Color {
public:
    Color(unsigned char red = 0, unsigned char green = 0, unsigned char blue = 0,
          unsigned char alpha = 0)
        : _red(red), _green(green), _blue(blue), _alpha(alpha) {}

    unsigned char getRed() const { return _red; }
    unsigned char getGreen() const { return _green; }
    unsigned char getBlue() const { return _blue; }
    unsigned char getAlpha() const { return _alpha; }

    void setRed(unsigned char red) { _red = red; }
    void setGreen(unsigned char green) { _green = green; }
    void setBlue(unsigned char blue) { _blue = blue; }
    void setAlpha(unsigned char alpha) { _alpha = alpha; }
    /// Leaves alpha as it is.
    void set(unsigned char red, unsigned char green, unsigned char blue) {
        set(red, green, blue, _alpha);
    }
    void set(unsigned char red, unsigned char green, unsigned char blue, unsigned char alpha) {
        *this = Color(red, green, blue, alpha);
    }

    bool operator==(const Color&) const = default;

private:
    unsigned char _red;
    unsigned char _green;
    unsigned char _blue;
    unsigned char _alpha;
};

}  // namespace quarnel
