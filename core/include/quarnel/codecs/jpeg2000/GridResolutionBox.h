/*
 * Holds a vertical and a horizontal resolution, each as a fraction with an exponent. A derived
 * class's `update` first calls `beginUpdate` with its own type code and, only if that succeeds,
 * `readResolutions` for the shared fields.
 */
#pragma once

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// The layout that the capture and the display resolution share.
class QUARNEL_API GridResolutionBox : public Box {
public:
    unsigned short getVerticalResolutionNumerator() const { return _fields.vertical.numerator; }
    unsigned short getVerticalResolutionDenominator() const { return _fields.vertical.denominator; }
    signed char getVerticalResolutionExponent() const { return _fields.vertical.exponent; }
    unsigned short getHorizontalResolutionNumerator() const { return _fields.horizontal.numerator; }
    unsigned short getHorizontalResolutionDenominator() const {
        return _fields.horizontal.denominator;
    }
    signed char getHorizontalResolutionExponent() const { return _fields.horizontal.exponent; }
    /// In grid points per metre.
    double getVerticalResolution() const { return _fields.vertical.value(); }
    double getHorizontalResolution() const { return _fields.horizontal.value(); }

protected:
    void clear() override { _fields = {}; }
    bool update() override = 0;
    bool readResolutions();

private:
    struct Axis {
        // Starting at 1 over 1 gives a cleared box a denominator that can be divided by.
        unsigned short numerator = 1, denominator = 1;
        signed char exponent = 0;

        // Numerator over denominator, times ten to the exponent: 300 over 254 with exponent 4 is
        // about 11811 per metre, or 300 per inch.
        double value() const;
    };

    struct Fields {
        Axis vertical, horizontal;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
