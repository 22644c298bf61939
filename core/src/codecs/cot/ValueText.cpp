/*
 * Turns numbers and times into the text of events and back, whatever the global locale is. The
 * number writers differ only in the precision and flags that they hand to format(). A time is read
 * by cutting off its zone, filling the fields from the year downwards, and then shifting the
 * result to UTC, across the borders of days, months and years if need be.
 */
#include "core/src/codecs/cot/ValueText.h"

#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstdlib>
#include <sstream>

#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::codecs::cot {
namespace {

// Without flags, `precision` counts significant digits; with std::ios::fixed it counts decimals.
// The global locale could bring in a decimal comma or separators between thousands, so the classic
// one replaces it.
std::string format(double value, int precision, std::ios::fmtflags flags = {}) {
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text.setf(flags);
    text.precision(precision);
    text << value;
    return text.str();
}

/// The digits are a fraction of a second. But some peers write a count of nanoseconds without
/// leading zeros, which has eight digits for a tenth of all times, and clocks that give eight are
/// rare.
int readNanoseconds(const std::string& text) {
    // Indexed by the number of digits: "5" gives 5 * 100'000'000 and "01234567" gives 1234567 *
    // 10, while "12345678" is taken as it stands. Results stay below 10^9, which an int holds.
    constexpr int kUnits[] = {1,      100'000'000, 10'000'000, 1'000'000, 100'000,
                              10'000, 1'000,       100,        10};
    const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const bool isCount = digits >= std::size(kUnits) || (digits == 8 && text[0] != '0');
    return ConversionUtilities::toInt(text.substr(0, 9)) * (isCount ? 1 : kUnits[digits]);
}

/// Takes the zone off the end of a time: "+02:00", "+0200" or "+02". Returns the seconds by which
/// it is ahead of UTC.
long long takeZone(std::string& text) {
    // Without a colon in the text, the search starts past the end and no zone is found.
    const std::size_t sign = text.find_first_of("+-", text.find(':'));  // not those of the date
    if (sign == text.npos) return 0;
    const std::string zone = text.substr(sign + 1);
    const std::size_t hourEnd = std::min({zone.find(':'), zone.size(), std::size_t{2}});
    const std::size_t minuteStart = std::min(zone.find_first_not_of(':', hourEnd), zone.size());
    // "05:30" gives 330 minutes. The sign is applied to the sum, so that "-03:30" means 210
    // minutes behind and not 150.
    const long long minutes = 60 * ConversionUtilities::toInt(zone.substr(0, hourEnd)) +
                              ConversionUtilities::toInt(zone.substr(minuteStart));
    const long long ahead = 60 * minutes;
    const bool isWest = text[sign] == '-';
    text.erase(sign);
    return isWest ? -ahead : ahead;
}

/// In the calendar, which unlike POSIX time also has the years before 1970.
Timestamp moved(const Timestamp& time, std::chrono::seconds by) {
    using namespace std::chrono;
    if (time.getYear() > 9999) return time;
    const sys_seconds moment = sys_days(year(time.getYear()) / time.getMonth() / time.getDay()) +
                               hours(time.getHour()) + minutes(time.getMinute()) +
                               seconds(time.getSecond()) + by;
    // Before 1970 the moment is negative. Rounding down, where a cast would round towards zero,
    // keeps the time of day from becoming negative.
    const sys_days day = floor<days>(moment);
    const year_month_day date(day);
    const hh_mm_ss clock(moment - day);
    if (date.year() < year(0)) return time;
    return Timestamp(static_cast<int>(date.year()), static_cast<unsigned int>(date.month()),
                     static_cast<unsigned int>(date.day()), clock.hours().count(),
                     clock.minutes().count(), clock.seconds().count(), time.getNanosecond());
}

}  // namespace

// Numbers too large for the digits get an exponent: 123456789012 becomes "1.2345678901e+11".
std::string writeNumber(double value, int digits) {
    return format(value, digits);
}
std::string writeFixed(double value) {
    return format(value, 6, std::ios::fixed);
}
std::string writeVersion(double value) {
    return format(value, 2, std::ios::showpoint);
}

std::string writeTime(const Timestamp& time) {
    const bool hasFraction = time.getNanosecond() != 0;
    return time.getISO8601String(true, hasFraction) + (hasFraction ? "Z" : ".00Z");
}

double readNumber(const std::string& text) {
    // Made once and kept for the whole run, as creating a locale for each number would be
    // wasteful.
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(text.c_str(), nullptr, classic);
}

Timestamp readTime(std::string text, Timestamp time) {
    constexpr const char* kSeparators = "-Tt :.,Zz";
    // This has to come before the loop. As '-' is also a separator, the "05" of "07:08:09-05:00"
    // would otherwise be read as the fraction.
    const long long secondsAhead = takeZone(text);
    std::size_t position = 0;
    for (const auto set :
         {&Timestamp::setYear, &Timestamp::setMonth, &Timestamp::setDay, &Timestamp::setHour,
          &Timestamp::setMinute, &Timestamp::setSecond, &Timestamp::setNanosecond}) {
        const std::size_t start = text.find_first_not_of(kSeparators, position);
        if (start == text.npos) break;
        position = text.find_first_of(kSeparators, start);
        const std::string piece = text.substr(start, position - start);
        (time.*set)(set == &Timestamp::setNanosecond ? readNanoseconds(piece)
                                                     : ConversionUtilities::toInt(piece));
    }
    // Local time minus the lead over UTC: 01:00 at "+02:00" is 23:00 of the day before.
    return secondsAhead == 0 ? time : moved(time, std::chrono::seconds(-secondsAhead));
}

}  // namespace quarnel::codecs::cot
