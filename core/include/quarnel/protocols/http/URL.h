#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::protocols::http {

/// ASCII letters and digits, "-", ".", "_" and "~" (RFC 3986, section 2.3).
QUARNEL_API bool isUnreservedCharacter(char character);
QUARNEL_API bool needsPercentEncoding(const std::string& text);
/// Every byte that is not unreserved becomes "%" and two upper-case hexadecimal digits.
QUARNEL_API std::string percentEncode(const std::string& text);

/// Reads "640,480". False, with nothing changed, unless both numbers are there.
QUARNEL_API bool parseNumberPair(const std::string& text, unsigned int& first,
                                 unsigned int& second);

}  // namespace quarnel::protocols::http
