#include "quarnel/codecs/cot/Shape.h"

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/BufferText.h"
#include "quarnel/codecs/cot/DXF.h"
#include "quarnel/codecs/cot/Ellipse.h"
#include "quarnel/codecs/cot/Polyline.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

/// Adds the element as a `Model` understands it, if it is one.
template <class Model>
void addAs(Shape& shape, const XmlElement& element) {
    Model model;
    Buffer xml;
    if (element.getName() == model.getName() && appendText(xml, element.toText()) &&
        model.read(xml)) {
        shape.add(model);
    }
}

}  // namespace

Shape::Shape() : TypedElement("shape", AttributeValues(kVersionOnly)) {}

bool Shape::readContent(const XmlElement& element) {
    for (const XmlElement& child : element.getChildren()) {
        addAs<Ellipse>(*this, child);
        addAs<Polyline>(*this, child);
        addAs<DXF>(*this, child);
    }
    return true;
}

bool Shape::writeContent(XmlElement& element) const {
    Buffer xml;
    for (unsigned int index = 0; _models.getXML(xml, index); ++index) {
        if (xml.getLength() != 0 && !element.appendParsed(takeText(xml))) return false;
    }
    return true;
}

}  // namespace quarnel::codecs::cot
