#include "quarnel/base/Timestamp.h"

#include <climits>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <utility>

#include "libs/text/Number.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

namespace {

constexpr unsigned int kEpochYear = 1970;
constexpr long long kSecondsInDay = 86'400;
constexpr long long kSecondsInWeek = 7 * kSecondsInDay;
constexpr long long kGPSEpoch = 315'964'800;
constexpr long long kWeeksInRollover = 1024;

/// The year and month at whose start GPS time gained one more second on UTC (IERS Bulletin C).
// clang-format off
constexpr std::pair<unsigned int, unsigned int> kLeapSeconds[] = {
    {1981, 7}, {1982, 7}, {1983, 7}, {1985, 7}, {1988, 1}, {1990, 1}, {1991, 1}, {1992, 7}, {1993, 7},
    {1994, 7}, {1996, 1}, {1997, 7}, {1999, 1}, {2006, 1}, {2009, 1}, {2012, 7}, {2015, 7}, {2017, 1}};
// clang-format on

long long getGPSLeapSeconds(unsigned int year, unsigned int month) {
    return std::ranges::upper_bound(kLeapSeconds, std::pair(year, month)) - kLeapSeconds;
}

constexpr bool isLeapYear(long long year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

constexpr long long daysBeforeYear(long long year) {
    const auto leapYearsUpTo = [](long long last) { return last / 4 - last / 100 + last / 400; };
    return (year - kEpochYear) * 365 + leapYearsUpTo(year - 1) - leapYearsUpTo(kEpochYear - 1);
}

long long daysBeforeMonth(long long year, unsigned int month) {
    static constexpr int kDays[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
    month = std::clamp(month, 1u, 12u);  // A deserialised month can be anything.
    return kDays[month - 1] + (month > 2 && isLeapYear(year));
}

/// Removes a kind of separator, which is either absent or at each of the `places`.
bool stripSeparator(std::string& text, char separator, std::initializer_list<std::size_t> places) {
    if (text.find(separator) == std::string::npos) return true;
    for (const std::size_t place : places) {
        if (text.find(separator) != place) return false;
        text.erase(place, 1);
    }
    return true;
}

/// Whether `text` is YYYYMMDDhhmm and seconds, with a decimal point only after two digits of those.
bool isCompactTime(std::string text) {
    return stripSeparator(text, '.', {14}) && text.size() > 12 &&
           text.find_first_not_of("0123456789") == std::string::npos;
}

}  // namespace

Timestamp::Timestamp() {
    setPOSIXTime(std::time(nullptr));
}

Timestamp::Timestamp(unsigned int year, unsigned int month, unsigned int day, unsigned int hour,
                     unsigned int minute, unsigned int second, unsigned int nanosecond) {
    setYear(year);
    setMonth(month);
    setDay(day);
    setHour(hour);
    setMinute(minute);
    setSecond(second);
    setNanosecond(nanosecond);
}

long long Timestamp::getPOSIXTime() const {
    if (getYear() < kEpochYear) return 0;
    const long long days =
        daysBeforeYear(getYear()) + daysBeforeMonth(getYear(), getMonth()) + getDay() - 1;
    return ((days * 24 + getHour()) * 60 + getMinute()) * 60 + getSecond();
}

void Timestamp::setPOSIXTime(long long seconds) {
    constexpr long long kDaysIn400Years = 146'097;
    constexpr long long kLatest = daysBeforeYear(UINT_MAX + 1LL) * kSecondsInDay - 1;
    seconds = std::clamp(seconds, 0LL, kLatest);

    const long long days = seconds / kSecondsInDay;
    long long year = kEpochYear + days * 400 / kDaysIn400Years + 1;  // Never too early.
    while (daysBeforeYear(year) > days) --year;
    const long long dayOfYear = days - daysBeforeYear(year);
    unsigned int month = 12;
    while (daysBeforeMonth(year, month) > dayOfYear) --month;

    const auto day = static_cast<unsigned int>(dayOfYear - daysBeforeMonth(year, month) + 1);
    const auto time = static_cast<unsigned int>(seconds % kSecondsInDay);
    _fields = {
        static_cast<unsigned int>(year), month, day, time / 3600, time / 60 % 60, time % 60, 0};
}

void Timestamp::getGPSTime(unsigned int& week, unsigned int& secondOfWeek, unsigned int& rollovers,
                           bool useGivenLeapSeconds, unsigned int leapSeconds) const {
    const long long elapsed = getPOSIXTime() - kGPSEpoch;
    const long long ahead =
        useGivenLeapSeconds ? leapSeconds : getGPSLeapSeconds(getYear(), getMonth());
    const long long time = elapsed > 0 ? elapsed + ahead : 0;
    week = static_cast<unsigned int>(time / kSecondsInWeek % kWeeksInRollover);
    rollovers = static_cast<unsigned int>(time / kSecondsInWeek / kWeeksInRollover);
    secondOfWeek = static_cast<unsigned int>(time % kSecondsInWeek);
}

void Timestamp::setGPSTime(unsigned int week, unsigned int secondOfWeek, unsigned int rollovers,
                           bool useGivenLeapSeconds, unsigned int leapSeconds) {
    const long long time =
        kGPSEpoch + (rollovers * kWeeksInRollover + week) * kSecondsInWeek + secondOfWeek;
    if (useGivenLeapSeconds) return setPOSIXTime(time - leapSeconds);
    // The table goes by UTC, and GPS time enters a month some seconds earlier: hence two steps.
    setPOSIXTime(time);
    for (int step = 0; step < 2; ++step) {
        setPOSIXTime(time - getGPSLeapSeconds(getYear(), getMonth()));
    }
}

std::string Timestamp::format(const char* layout, bool withNanoseconds) const {
    char text[80];  // Room for seven fields of ten digits.
    const int length = std::snprintf(text, sizeof text, layout, getYear(), getMonth(), getDay(),
                                     getHour(), getMinute(), getSecond());
    if (withNanoseconds) {
        std::snprintf(text + length, sizeof text - length, ".%09u", getNanosecond());
    }
    return text;
}

std::string Timestamp::getString(bool withNanoseconds) const {
    return format("%04u-%02u-%02u %02u:%02u:%02u", withNanoseconds);
}

std::string Timestamp::getISO8601String(bool extended, bool withNanoseconds) const {
    return format(extended ? "%04u-%02u-%02uT%02u:%02u:%02u" : "%04u%02u%02uT%02u%02u%02u",
                  withNanoseconds);
}

bool Timestamp::setISO8601String(const std::string& text) {
    std::string compact = text;
    if (text.size() < 14 || !stripSeparator(compact, '-', {4, 6}) ||
        !stripSeparator(compact, 'T', {8}) || !stripSeparator(compact, ':', {10, 12}) ||
        !isCompactTime(compact)) {
        return false;
    }
    const std::string_view digits = compact;
    const auto field = [digits](std::size_t start, std::size_t length) {
        return parseNumber<unsigned int>(digits.substr(start, length)).value_or(0);
    };
    const std::size_t point = std::min(digits.find('.'), digits.size());
    const auto second = parseNumber<unsigned int>(digits.substr(12, point - 12)).value_or(UINT_MAX);
    const auto nanosecond = static_cast<unsigned int>(
        parseNumber<double>(digits.substr(point)).value_or(0) * 1e9 + 0.5);
    *this = Timestamp(field(0, 4), field(4, 2), field(6, 2), field(8, 2), field(10, 2), second,
                      nanosecond);
    return true;
}

bool Timestamp::serialize(Serializer& serializer) const {
    const auto& [year, month, day, hour, minute, second, nanosecond] = _fields;
    return serializer.serializeAll(year, month, day, hour, minute, second, nanosecond);
}

bool Timestamp::deserialize(Deserializer& deserializer) {
    Fields fields{};
    auto& [year, month, day, hour, minute, second, nanosecond] = fields;
    if (!deserializer.deserializeAll(year, month, day, hour, minute, second, nanosecond)) {
        return false;
    }
    _fields = fields;
    return true;
}

}  // namespace quarnel
