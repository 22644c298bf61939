#include "quarnel/codecs/cot/UID.h"

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/Getters.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

}  // namespace

UID::UID() : TypedElement("uid", AttributeValues(kVersionOnly), OtherElements::Ignored) {}

bool UID::addAttribute(const std::string& name, const std::string& value) {
    _identifiers.push_back({name, value});
    return true;
}

bool UID::getAttributeName(std::string& name, unsigned int index) const {
    return getField(_identifiers, index, &Identifier::name, name);
}

bool UID::getAttributeValue(std::string& value, unsigned int index) const {
    return getField(_identifiers, index, &Identifier::value, value);
}

bool UID::readContent(const XmlElement& element) {
    for (const auto& [name, value] : element.getAttributes()) {
        if (!_values.knows(name)) addAttribute(name, value);
    }
    return true;
}

bool UID::writeContent(XmlElement& element) const {
    return std::ranges::all_of(_identifiers, [&](const Identifier& identifier) {
        return element.setAttribute(identifier.name, identifier.value);
    });
}

}  // namespace quarnel::codecs::cot
