/*
 * Holds the attributes of an XML element as typed values, checked against a table of rules.
 * `_values` runs parallel to `_rules`, so one index serves both, and find() returns the size of
 * `_values` for an unknown name. read() converts texts by the form of their rule and passes them
 * through set(), which enforces the bounds; write() turns the values back into text. The free
 * functions at the end apply this to lists of child elements and to plain attribute maps.
 */
#include <algorithm>
#include <cmath>

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/ValueText.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::codecs::cot {
namespace {

using Value = AttributeValues::Value;

bool isUnset(const Value& value) {
    return std::holds_alternative<std::monostate>(value);
}

/// Unset for a text that means nothing.
Value readValue(Form form, const std::string& text) {
    switch (form) {
        case Form::Text: return text;
        case Form::Number:
        case Form::ShortNumber:
        case Form::Version: return readNumber(text);
        case Form::Integer: return ConversionUtilities::toInt(text);
        case Form::Unsigned: return ConversionUtilities::toUnsignedInt(text);
        case Form::Time: return readTime(text);
        // Any other spelling, such as "TRUE" or "1", falls out of the switch and counts as unset.
        case Form::Truth:
            if (text == "True" || text == "true") return true;
            if (text == "False" || text == "false") return false;
    }
    return {};
}

/// Rounding must not reach a bound that the attribute excludes, or readers would drop the value:
/// a course of 359.9999999999 degrees is not written as 360.
std::string writeBoundedNumber(const AttributeRule& rule, double value) {
    // The text is read back to test the number a reader will see. If it fails, 17 significant
    // digits are used, which are enough to restore any double exactly.
    const std::string text = writeNumber(value);
    return rule.accepts(readNumber(text)) ? text : writeNumber(value, 17);
}

// The value must be set and hold the alternative that belongs to the rule's form; std::get throws
// otherwise.
std::string writeValue(const AttributeRule& rule, const Value& value) {
    switch (rule.form) {
        case Form::Number: return writeBoundedNumber(rule, std::get<double>(value));
        case Form::ShortNumber: return writeNumber(std::get<double>(value), 6);
        case Form::Version: return writeVersion(std::get<double>(value));
        case Form::Integer: return std::to_string(std::get<int>(value));
        case Form::Unsigned: return std::to_string(std::get<unsigned int>(value));
        case Form::Truth: return std::get<bool>(value) ? "True" : "False";
        case Form::Time: return writeTime(std::get<Timestamp>(value));
        case Form::Text: break;
    }
    return std::get<std::string>(value);
}

}  // namespace

// A refused value leaves the earlier one in place. Bounds apply only to doubles, and an unset
// value is refused, so it cannot be used to clear an attribute.
bool AttributeValues::set(std::string_view name, Value value) {
    const std::size_t index = find(name);
    if (index == _values.size() || isUnset(value)) return false;
    const double* number = std::get_if<double>(&value);
    if (number && !_rules[index].accepts(*number)) return false;
    _values[index] = std::move(value);
    return true;
}

bool AttributeValues::isEmpty() const {
    return std::ranges::all_of(_values, isUnset);
}

void AttributeValues::clear() {
    std::ranges::fill(_values, Value());
}

// Values are merged: attributes that the element lacks, or whose text is refused, keep what they
// had.
void AttributeValues::read(const XmlElement& element) {
    for (const auto& [name, text] : element.getAttributes()) {
        if (knows(name)) set(name, readValue(_rules[find(name)].form, text));
    }
}

// Fails on a required attribute without a value. Attributes written before the failure stay in the
// element.
bool AttributeValues::write(XmlElement& element) const {
    for (std::size_t index = 0; index < _values.size(); ++index) {
        const AttributeRule& rule = _rules[index];
        const Value& value = _values[index];
        const bool isDone = isUnset(value)
                                ? rule.presence == Presence::Optional
                                : element.setAttribute(rule.name, writeValue(rule, value));
        if (!isDone) return false;
    }
    return true;
}

std::size_t AttributeValues::find(std::string_view name) const {
    return std::ranges::find(_rules, _rules + _values.size(), name, &AttributeRule::name) - _rules;
}

// Leaving out an absent number counts as success; false means that the record refused the value.
bool setUnlessAbsent(AttributeValues& record, const char* name, double value, double absent) {
    return value == absent || std::isnan(value) || record.set(name, value);
}

bool getFromRecord(const std::vector<AttributeValues>& records, unsigned int index,
                   const char* name, double& value) {
    return index < records.size() && records[index].get(name, value);
}

// Stops at the first record that fails, whose child element has by then been appended to `parent`.
// An empty list succeeds.
bool writeRecords(XmlElement& parent, const char* name,
                  const std::vector<AttributeValues>& records) {
    return std::ranges::all_of(records, [&](const AttributeValues& record) {
        XmlElement child = parent.appendElement(name);
        return record.write(child);
    });
}

// `absent` stands in only for a missing attribute, not for one whose text is no number.
double numberOr(const std::map<std::string, std::string>& attributes, const char* name,
                double absent) {
    const auto attribute = attributes.find(name);
    return attribute == attributes.end() ? absent : readNumber(attribute->second);
}

}  // namespace quarnel::codecs::cot
