/*
 * Turns a ten-byte body into two axis values and accepts the box when both are above zero.
 */
#include "quarnel/codecs/jpeg2000/GridResolutionBox.h"

#include <cmath>

#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

using bytes::ByteReader;

bool GridResolutionBox::readResolutions() {
    if (contents().size() != 10) return false;
    ByteReader reader(contents());
    auto& [vertical, horizontal] = _fields;
    vertical = {reader.u16(), reader.u16()};
    horizontal = {reader.u16(), reader.u16()};
    // The exponents follow both fractions; 300/1 with exponent 2 gives 30000.
    vertical.exponent = reader.i8();
    horizontal.exponent = reader.i8();
    return vertical.value() > 0 && horizontal.value() > 0;
}

double GridResolutionBox::Axis::value() const {
    // Zero here makes readResolutions refuse the box instead of dividing by zero.
    return denominator == 0
               ? 0
               : static_cast<double>(numerator) / denominator * std::pow(10.0, exponent);
}

}  // namespace quarnel::codecs::jpeg2000
