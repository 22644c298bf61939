#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::misb {

/// The floating-point mapping of MISB ST 1201 (IMAPB), and the MISB CRC.
class QUARNEL_API Utilities {
public:
    /// Writes (value - minimum) * forwardScale + offset, truncated, in `length` big-endian bytes.
    /// Infinities and NaNs get their reserved first bytes. False for null or no bytes.
    static bool imapbFwd(unsigned char* bytes, unsigned int length, double value,
                         double forwardScale, double minimum, double offset);
    /// The inverse. A first byte from 0xC0 up gives a reserved value.
    static bool imapbRev(double& value, const unsigned char* bytes, unsigned int length,
                         double reverseScale, double minimum, double offset);

    /// CRC-16/AUG-CCITT. Consumes up to `length` bytes.
    static unsigned short generateCRC16CCITT(Buffer& data, unsigned int length);
};

}  // namespace quarnel::misb
