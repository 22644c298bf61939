#include "quarnel/codecs/cot/FlowTags.h"

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/Getters.h"
#include "core/src/codecs/cot/ValueText.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

}  // namespace

FlowTags::FlowTags()
    : TypedElement("_flow-tags_", AttributeValues(kVersionOnly), OtherElements::Ignored) {}

bool FlowTags::addAttribute(const std::string& name, const Timestamp& time) {
    _tags.push_back({name, time});
    return true;
}

bool FlowTags::getAttributeName(std::string& name, unsigned int index) const {
    return getField(_tags, index, &Tag::name, name);
}

bool FlowTags::getAttributeTimestamp(Timestamp& time, unsigned int index) const {
    return getField(_tags, index, &Tag::time, time);
}

bool FlowTags::readContent(const XmlElement& element) {
    for (const auto& [name, text] : element.getAttributes()) {
        if (!_values.knows(name)) addAttribute(name, readTime(text));
    }
    return true;
}

bool FlowTags::writeContent(XmlElement& element) const {
    return std::ranges::all_of(
        _tags, [&](const Tag& tag) { return element.setAttribute(tag.name, writeTime(tag.time)); });
}

}  // namespace quarnel::codecs::cot
