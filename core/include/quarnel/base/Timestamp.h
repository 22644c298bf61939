#pragma once

#include <algorithm>
#include <compare>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel {

/// A UTC date and time of day. Values outside a field's range are clamped to it; the day is not
/// checked against the month.
class QUARNEL_API Timestamp : public Serial {
public:
    /// Now, to the second.
    Timestamp();
    Timestamp(unsigned int year, unsigned int month, unsigned int day, unsigned int hour,
              unsigned int minute, unsigned int second, unsigned int nanosecond);

    unsigned int getYear() const { return _fields.year; }
    unsigned int getMonth() const { return _fields.month; }
    unsigned int getDay() const { return _fields.day; }
    unsigned int getHour() const { return _fields.hour; }
    unsigned int getMinute() const { return _fields.minute; }
    unsigned int getSecond() const { return _fields.second; }
    unsigned int getNanosecond() const { return _fields.nanosecond; }

    void setYear(unsigned int year) { _fields.year = year; }
    void setMonth(unsigned int month) { _fields.month = std::clamp(month, 1u, 12u); }
    void setDay(unsigned int day) { _fields.day = std::clamp(day, 1u, 31u); }
    void setHour(unsigned int hour) { _fields.hour = std::min(hour, 23u); }
    void setMinute(unsigned int minute) { _fields.minute = std::min(minute, 59u); }
    void setSecond(unsigned int second) { _fields.second = std::min(second, 59u); }
    void setNanosecond(unsigned int nanosecond) {
        _fields.nanosecond = std::min(nanosecond, 999'999'999u);
    }

    /// Whole seconds since 1970; 0 for earlier years.
    long long getPOSIXTime() const;
    /// Also clears the nanosecond. Negative times count as 0.
    void setPOSIXTime(long long seconds);

    /// `week` is modulo 1024 and `rollovers` the rest; all are 0 up to the GPS epoch. GPS time is
    /// ahead of UTC by the given `leapSeconds`, or by those of a built-in table that ends in 2017.
    void getGPSTime(unsigned int& week, unsigned int& secondOfWeek, unsigned int& rollovers,
                    bool useGivenLeapSeconds = false, unsigned int leapSeconds = 0) const;
    void setGPSTime(unsigned int week, unsigned int secondOfWeek, unsigned int rollovers,
                    bool useGivenLeapSeconds = false, unsigned int leapSeconds = 0);

    /// "2013-04-05 06:07:08", optionally with nine decimals.
    std::string getString(bool withNanoseconds = false) const;
    /// "2013-04-05T06:07:08" when `extended`, else "20130405T060708". No zone is written.
    std::string getISO8601String(bool extended = true, bool withNanoseconds = false) const;
    /// Takes either form, with any decimals and no zone. False, with nothing changed, otherwise.
    bool setISO8601String(const std::string& text);

    bool operator==(const Timestamp& other) const { return _fields == other._fields; }
    std::strong_ordering operator<=>(const Timestamp& other) const {
        return _fields <=> other._fields;
    }

    bool serialize(Serializer& serializer) const override;
    /// Takes all seven fields as they come, or none.
    bool deserialize(Deserializer& deserializer) override;

private:
    struct Fields {
        unsigned int year, month, day, hour, minute, second, nanosecond;

        auto operator<=>(const Fields&) const = default;
    };

    std::string format(const char* layout, bool withNanoseconds) const;

    Fields _fields{};
};

}  // namespace quarnel
