#include "quarnel/base/ConfigurationFileElement.h"

#include <algorithm>

namespace quarnel {

void ConfigurationFileElement::reset() {
    *this = {};
}

bool ConfigurationFileElement::getValue(std::string& value) const {
    if (_value) value = *_value;
    return _value.has_value();
}

bool ConfigurationFileElement::setValue(const std::string& value) {
    if (!_elements.empty()) return false;
    _value = value;
    return true;
}

bool ConfigurationFileElement::addElement(const ConfigurationFileElement& child) {
    if (_value) return false;
    _elements.push_back(child);
    return true;
}

void ConfigurationFileElement::addAttribute(const std::string& name, const std::string& value) {
    _attributes.emplace_back(name, value);
}

std::string ConfigurationFileElement::getAttributeValue(const std::string& name) const {
    std::string value;
    getAttributeValue(value, name);
    return value;
}

bool ConfigurationFileElement::getAttributeValue(std::string& value,
                                                 const std::string& name) const {
    const auto attribute = std::ranges::find(_attributes, name, &Attributes::value_type::first);
    const bool found = attribute != _attributes.end();
    value = found ? attribute->second : std::string();
    return found;
}

}  // namespace quarnel
