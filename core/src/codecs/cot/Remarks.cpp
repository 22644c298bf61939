#include "quarnel/codecs/cot/Remarks.h"

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/Getters.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kRemarks[] = {
    {"source",  Text},
    {"time",    Time},
    {"to",      Text},
    {"version", Version},
};
// clang-format on

}  // namespace

Remarks::Remarks() : TypedElement("remarks", AttributeValues(kRemarks)) {}

bool Remarks::getRemark(std::string& text) const {
    return getText(_remark, text);
}

bool Remarks::setRemark(const std::string& text) {
    _remark = text;
    return true;
}

bool Remarks::readContent(const XmlElement& element) {
    return element.readText(_remark);
}

bool Remarks::writeContent(XmlElement& element) const {
    return !_remark || element.appendText(*_remark);
}

}  // namespace quarnel::codecs::cot
