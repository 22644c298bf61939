#include "quarnel/codecs/cot/Encoder.h"

#include "core/src/codecs/cot/BufferText.h"
#include "core/src/codecs/cot/ValueText.h"
#include "core/src/codecs/cot/Xml.h"

namespace quarnel::codecs::cot {
namespace {

constexpr const char* kDeclaration = R"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>)";

const char* writeOperationType(Event::OperationTypeEnum type) {
    switch (type) {
        case Event::NONE: return "";
        case Event::LIVE: return "Live";
        case Event::SIMULATION: return "Simulation";
        case Event::EXERCISE: return "Exercise";
    }
    return "OperationType Error";
}

/// Leaves out those whose text is empty.
bool setAttributes(XmlElement element, const std::map<std::string, std::string>& attributes) {
    return std::ranges::all_of(attributes, [&](const auto& attribute) {
        return attribute.second.empty() || element.setAttribute(attribute.first, attribute.second);
    });
}

bool appendDetails(XmlElement& root, const Event& event) {
    if (event.getNumberOfDetails() == 0) return true;
    Buffer details;
    for (unsigned int index = 0; index < event.getNumberOfDetails(); ++index) {
        if (!event.getDetailXML(details, index)) return false;
    }
    return root.appendParsed("<detail>" + takeText(details) + "</detail>");
}

}  // namespace

bool Encoder::encode(const Event& event, Buffer& xml) const {
    if (event._type.empty() || event._uid.empty() || event._how.empty()) return false;

    const std::map<std::string, std::string> header = {
        {"type", event._type},
        {"uid", event._uid},
        {"how", event._how},
        {"time", writeTime(event._creationTime)},
        {"start", writeTime(event._startTime)},
        {"stale", writeTime(event._staleTime)},
        {"version", writeVersion(event._version)},
        {"opex", writeOperationType(event._operationType)},
        {"qos", event._qualityOfService},
        {"access", event._accessControls},
    };
    const std::map<std::string, std::string> point = {
        {"lat", writeNumber(event._latitude)},
        {"lon", writeNumber(event._longitude)},
        {"hae", writeNumber(event._heightAboveEllipsoid)},
        {"ce", writeFixed(event._circularArea)},
        {"le", writeFixed(event._heightRange)},
    };

    std::optional<XmlElement> root = XmlElement::create("event");
    if (!root || !setAttributes(*root, header) ||
        !setAttributes(root->appendElement("point"), point) || !appendDetails(*root, event)) {
        return false;
    }
    const std::optional<std::string> text = root->toText();
    return text && appendText(xml, kDeclaration + *text);
}

}  // namespace quarnel::codecs::cot
