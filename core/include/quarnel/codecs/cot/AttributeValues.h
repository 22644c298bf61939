#pragma once

#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "quarnel/base/Timestamp.h"

namespace quarnel::codecs::cot {

struct AttributeRule;
class XmlElement;

/// The typed values of an element's attributes, each set or unset, under a table of rules.
class QUARNEL_API AttributeValues {
public:
    using Value =
        std::variant<std::monostate, std::string, double, int, unsigned int, bool, Timestamp>;

    /// The rules are borrowed for good.
    template <std::size_t Count>
    explicit AttributeValues(const AttributeRule (&rules)[Count]) : _rules(rules), _values(Count) {}

    /// False, with `value` untouched, while the attribute is unset.
    template <class T>
    bool get(std::string_view name, T& value) const {
        const std::size_t index = find(name);
        const T* stored = index < _values.size() ? std::get_if<T>(&_values[index]) : nullptr;
        if (stored) value = *stored;
        return stored != nullptr;
    }

    /// False, with nothing changed, for a value outside the attribute's bounds.
    bool set(std::string_view name, Value value);

    /// Whether there is a rule for this attribute.
    bool knows(std::string_view name) const { return find(name) < _values.size(); }
    bool isEmpty() const;
    void clear();

    /// Takes the attributes that it knows and whose values are in bounds.
    void read(const XmlElement& element);
    /// False when a required attribute is unset.
    bool write(XmlElement& element) const;

private:
    std::size_t find(std::string_view name) const;

    const AttributeRule* _rules;
    std::vector<Value> _values;  ///< One for each rule.
};

}  // namespace quarnel::codecs::cot
