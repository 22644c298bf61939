#pragma once

#include <optional>

#include "core/src/codecs/cot/Xml.h"
#include "quarnel/codecs/cot/AttributeValues.h"

namespace quarnel::codecs::cot {

/// An attribute's type and spelling.
enum class Form {
    Text,
    Number,       ///< Eleven significant digits.
    ShortNumber,  ///< Six.
    Version,
    Integer,
    Unsigned,
    Truth,
    Time,
};

/// Which numbers an attribute takes. NaN fails all but `anything`.
using Bounds = bool (*)(double);
constexpr bool anything(double) {
    return true;
}
constexpr bool notNegative(double x) {
    return x >= 0;
}
constexpr bool positive(double x) {
    return x > 0;
}
constexpr bool bearing(double x) {
    return x >= 0 && x < 360;
}
constexpr bool halfTurn(double x) {
    return x > -180 && x <= 180;
}
constexpr bool within90(double x) {
    return x >= -90 && x <= 90;
}
constexpr bool within180(double x) {
    return x >= -180 && x <= 180;
}

enum class Presence { Optional, Required };

struct AttributeRule {
    const char* name;
    Form form;
    Bounds accepts = anything;
    Presence presence = Presence::Optional;
};

constexpr AttributeRule required(const char* name, Form form, Bounds accepts = anything) {
    return {name, form, accepts, Presence::Required};
}

/// For elements whose other attributes are no fixed set.
inline constexpr AttributeRule kVersionOnly[] = {{"version", Form::Version}};

// Child elements that are lists of numbers, such as vertices, are called records.

/// Sets a number unless it is NaN or the value that stands for none.
bool setUnlessAbsent(AttributeValues& record, const char* name, double value, double absent);

bool getFromRecord(const std::vector<AttributeValues>& records, unsigned int index,
                   const char* name, double& value);

bool writeRecords(XmlElement& parent, const char* name,
                  const std::vector<AttributeValues>& records);

/// The number in one of `attributes`, or `absent`.
double numberOr(const std::map<std::string, std::string>& attributes, const char* name,
                double absent);

}  // namespace quarnel::codecs::cot
