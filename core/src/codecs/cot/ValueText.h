#pragma once

#include <string>

#include "quarnel/base/Timestamp.h"

// How values are spelled in events, whatever the locale.

namespace quarnel::codecs::cot {

/// Up to `digits` significant digits, without trailing zeros.
std::string writeNumber(double value, int digits = 11);
/// Six decimals.
std::string writeFixed(double value);
/// Two significant digits and always a point: "2.0".
std::string writeVersion(double value);
/// "2013-05-06T07:08:09.00Z", with nine decimals unless the second is whole.
std::string writeTime(const Timestamp& time);

/// The number that the text begins with; 0 when there is none.
double readNumber(const std::string& text);
/// In UTC, which is also meant where the text names no zone. Fields that the text lacks keep their
/// values in `time`. The digits after the point are a fraction of a second, except that eight
/// without a leading zero are a count of nanoseconds.
Timestamp readTime(std::string text, Timestamp time = {});

}  // namespace quarnel::codecs::cot
