#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/ValueText.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/codecs/cot/FlowTags.h"
#include "quarnel/codecs/cot/Image.h"
#include "quarnel/codecs/cot/Link.h"
#include "quarnel/codecs/cot/Remarks.h"
#include "quarnel/codecs/cot/Sensor.h"
#include "quarnel/codecs/cot/Track.h"
#include "quarnel/codecs/cot/UID.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

// clang-format off
constexpr AttributeRule kLink[] = {
    required("relation", Text),
    required("uid",      Text),
    required("type",     Text),
    {"url",              Text},
    {"remarks",          Text},
    {"mime",             Text},
    {"version",          Version},
};

constexpr AttributeRule kSensor[] = {
    {"azimuth",   Number, bearing},
    {"elevation", Number, within90},
    {"roll",      Number, halfTurn},
    {"fov",       Number, bearing},
    {"vfov",      Number, bearing},
    {"north",     Number, bearing},
    {"range",     Number, notNegative},
    {"type",      Text},
    {"model",     Text},
    {"version",   ShortNumber},
};

constexpr AttributeRule kTrack[] = {
    required("course", Number, bearing),
    required("speed",  Number, notNegative),
    {"slope",          Number, within90},
    {"eCourse",        Number},
    {"eSpeed",         Number},
    {"eSlope",         Number},
    {"version",        Version},
};

constexpr AttributeRule kRemarks[] = {
    {"source",  Text},
    {"time",    Time},
    {"to",      Text},
    {"version", Version},
};

constexpr AttributeRule kImage[] = {
    required("mime",  Text),
    {"mimecsv",       Text},
    {"type",          Text},
    {"source",        Text},
    {"url",           Text},
    {"reason",        Text},
    {"quality",       Text},
    {"georegistered", Truth},
    {"analysis",      Truth},
    {"resolution",    Number},
    {"fov",           Number, bearing},
    {"north",         Number, bearing},
    {"size",          Unsigned},
    {"width",         Unsigned},
    {"height",        Unsigned},
    {"bands",         Integer},
    {"version",       Version},
};
// clang-format on

constexpr const char* kJpegType = "image/jpeg";

bool getText(const std::optional<std::string>& stored, std::string& text) {
    if (stored) text = *stored;
    return stored.has_value();
}

template <class Entry, class T>
bool getField(const std::vector<Entry>& entries, unsigned int index, T Entry::*field, T& value) {
    if (index >= entries.size()) return false;
    value = entries[index].*field;
    return true;
}

}  // namespace

Link::Link() : TypedElement("link", AttributeValues(kLink)) {}

Sensor::Sensor() : TypedElement("sensor", AttributeValues(kSensor)) {}

Track::Track() : TypedElement("track", AttributeValues(kTrack)) {}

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

Image::Image() : TypedElement("image", AttributeValues(kImage)) {}

bool Image::getImage(std::string& text) const {
    return getText(_picture, text);
}

bool Image::setImage(const std::string& text) {
    _picture = text;
    return true;
}

bool Image::getImage(quarnel::Image& frame) const {
    std::string type;
    Buffer jpeg;
    return _picture && getMIME(type) && type == kJpegType &&
           ConversionUtilities::convertBase64ToBinary(jpeg, *_picture) &&
           frame.readJPEG(jpeg, jpeg.getLength());
}

bool Image::setImage(const quarnel::Image& frame) {
    Buffer jpeg(16384);
    std::string text;
    return frame.writeJPEG(jpeg, quarnel::Image::QUALITY_BEST) &&
           ConversionUtilities::convertBinaryToBase64(text, jpeg, " ") && setImage(text) &&
           setMIME(kJpegType);
}

bool Image::readContent(const XmlElement& element) {
    return element.readText(_picture);
}

bool Image::writeContent(XmlElement& element) const {
    return !_picture || element.appendText(*_picture);
}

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
