/*
 * Maps a number between a minimum and a maximum linearly onto an integer code of a given byte
 * length, and back. The private encode and decode do the arithmetic for signed and unsigned codes
 * alike, with tables indexed by the length. The public overloads differ in the form of the code:
 * an integer for the caller, or bytes in a Buffer.
 */
#include "quarnel/misb/vmti/VMTIFixedPoint.h"

#include <cmath>

#include "core/src/codecs/klv/Wire.h"

namespace quarnel::misb {
namespace {

// The length indexes the tables, so encode, decode and the buffer reader ask this before they use
// it; zero is refused.
bool isLength(unsigned int length) {
    return length >= 1 && length <= VMTIFixedPoint::MAX_BYTES;
}

double lowestCode(unsigned int length, bool isSigned) {
    return isSigned ? VMTIFixedPoint::MIN_SIGNED_ENCODED_VALUES[length] : 0;
}

template <class Code>
bool encode(Code& code, double value, double minimum, double maximum, unsigned int length,
            bool isSigned) {
    // Written as a negated range test so that NaN, which fails both comparisons, is refused too.
    if (!isLength(length) || !(value >= minimum && value <= maximum)) return false;
    const double scaled =
        (value - minimum) * VMTIFixedPoint::ENCODING_RANGE[length] / (maximum - minimum);
    // With minimum equal to maximum the division is 0/0, and casting the NaN to an integer would
    // be undefined.
    if (!std::isfinite(scaled)) return false;
    // Floor after adding 0.5 rounds to nearest below zero too. With a lowest code of -127, say, a
    // scaled 10.2 gives floor(-116.3) = -117, where a bare cast would cut to -116.
    code = static_cast<Code>(std::floor(scaled + (lowestCode(length, isSigned) + 0.5)));
    return true;
}

bool decode(double& value, double code, double minimum, double maximum, unsigned int length,
            bool isSigned) {
    if (!isLength(length)) return false;
    value = (code - lowestCode(length, isSigned)) * (maximum - minimum) /
                VMTIFixedPoint::ENCODING_RANGE[length] +
            minimum;
    return true;
}

}  // namespace

bool VMTIFixedPoint::toSignedFixedPoint(int& result, double value, double minimum, double maximum,
                                        unsigned int length) {
    return encode(result, value, minimum, maximum, length, true);
}

bool VMTIFixedPoint::toUnsignedFixedPoint(unsigned int& result, double value, double minimum,
                                          double maximum, unsigned int length) {
    return encode(result, value, minimum, maximum, length, false);
}

bool VMTIFixedPoint::toFixedPoint(Buffer& out, double value, double minimum, double maximum,
                                  unsigned int length, bool isSigned) {
    std::int64_t code = 0;
    if (!encode(code, value, minimum, maximum, length, isSigned)) return false;
    codecs::Bytes wire;
    bytes::ByteWriter(wire).unsignedOf(length, static_cast<std::uint64_t>(code));
    return codecs::appendBytes(out, wire);
}

bool VMTIFixedPoint::toFloatingPoint(double& result, int encoded, double minimum, double maximum,
                                     unsigned int length) {
    return decode(result, encoded, minimum, maximum, length, true);
}

bool VMTIFixedPoint::toFloatingPoint(double& result, unsigned int encoded, double minimum,
                                     double maximum, unsigned int length) {
    return decode(result, encoded, minimum, maximum, length, false);
}

bool VMTIFixedPoint::toFloatingPoint(double& result, Buffer& in, double minimum, double maximum,
                                     unsigned int length, bool isSigned) {
    unsigned char wire[MAX_BYTES];
    // The length is checked before the read, because wire has room for MAX_BYTES; fewer bytes than
    // asked for is a failure.
    if (!isLength(length) || in.read(wire, length) != static_cast<int>(length)) return false;
    bytes::ByteReader reader(wire, length);
    const double code = isSigned ? static_cast<double>(reader.signedOf(length))
                                 : static_cast<double>(reader.unsignedOf(length));
    return decode(result, code, minimum, maximum, length, isSigned);
}

}  // namespace quarnel::misb
