#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::misb {

/// Maps [minimum, maximum] linearly onto all integers of `length` bytes, rounding to the nearest.
/// `maximum` must exceed `minimum`. Each conversion is false, and gives nothing, for a length
/// outside 1 to `MAX_BYTES` and for a value outside the range.
class QUARNEL_API VMTIFixedPoint {
public:
    static constexpr unsigned int MAX_BYTES = 4;
    /// By the length in bytes: the number of steps in the range, and the lowest signed integer.
    static constexpr double ENCODING_RANGE[MAX_BYTES + 1] = {0, 0xFF, 0xFFFF, 0xFFFFFF, 0xFFFFFFFF};
    static constexpr int MIN_SIGNED_ENCODED_VALUES[MAX_BYTES + 1] = {0, -0x80, -0x8000, -0x800000,
                                                                     -0x7FFFFFFF - 1};

    static bool toSignedFixedPoint(int& result, double value, double minimum, double maximum,
                                   unsigned int length);
    static bool toUnsignedFixedPoint(unsigned int& result, double value, double minimum,
                                     double maximum, unsigned int length);
    /// Appends the integer, most significant byte first.
    static bool toFixedPoint(Buffer& out, double value, double minimum, double maximum,
                             unsigned int length, bool isSigned);

    static bool toFloatingPoint(double& result, int encoded, double minimum, double maximum,
                                unsigned int length);
    static bool toFloatingPoint(double& result, unsigned int encoded, double minimum,
                                double maximum, unsigned int length);
    /// Consumes the integer.
    static bool toFloatingPoint(double& result, Buffer& in, double minimum, double maximum,
                                unsigned int length, bool isSigned);
};

}  // namespace quarnel::misb
