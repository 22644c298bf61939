#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "libs/text/Number.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::vision::ocr {

// Each gives the first of a name, and changes nothing when there is none.

inline bool findAttribute(std::string& value, const ConfigurationFileElement& element,
                          const std::string& name) {
    std::string found;
    if (!element.getAttributeValue(found, name)) return false;
    value = found;
    return true;
}

inline bool findElement(ConfigurationFileElement& child, const ConfigurationFileElement& parent,
                        std::string_view name) {
    for (const auto& element : parent.getChildren()) {
        if (element.getName() != name) continue;
        child = element;
        return true;
    }
    return false;
}

/// What callers see of a list that owns its elements.
template <class Element>
std::list<Element*> borrow(const std::list<std::unique_ptr<Element>>& owners) {
    std::list<Element*> elements;
    for (const auto& owner : owners) elements.push_back(owner.get());
    return elements;
}

/// Reads a decimal number that is the whole text, and otherwise changes nothing. For an unsigned
/// one a minus sign counts modulo 2^32, so that it can lead to the left or upwards.
template <class Number>
bool parse(Number& value, std::string_view text) {
    using Wide = std::conditional_t<std::integral<Number>, std::int64_t, Number>;
    constexpr Wide kLargest = std::numeric_limits<Number>::max();
    constexpr Wide kLeast =
        std::unsigned_integral<Number> ? -kLargest : Wide{std::numeric_limits<Number>::lowest()};

    const auto number = parseNumber<Wide>(text);
    if (!number || !(kLeast <= *number && *number <= kLargest)) return false;
    value = static_cast<Number>(*number);
    return true;
}

}  // namespace quarnel::vision::ocr
