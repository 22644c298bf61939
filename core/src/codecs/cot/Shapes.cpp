#include <cmath>

#include "core/src/codecs/cot/AttributeRule.h"
#include "core/src/codecs/cot/BufferText.h"
#include "quarnel/codecs/cot/DXF.h"
#include "quarnel/codecs/cot/Ellipse.h"
#include "quarnel/codecs/cot/Polyline.h"
#include "quarnel/codecs/cot/Shape.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

constexpr AttributeRule kDxf[] = {{"level", Integer}};

constexpr AttributeRule kEllipse[] = {
    required("major", Number, notNegative),
    required("minor", Number, notNegative),
    required("angle", Number),
    {"level", Integer},
    {"extrude", Unsigned},
};

constexpr AttributeRule kPolyline[] = {{"level", Integer}, {"closed", Truth}};

constexpr AttributeRule kVertex[] = {
    {"lat", Number, within90}, {"lon", Number, within180}, {"hae", Number}};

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

DXF::DXF() : TypedElement("dxf", AttributeValues(kDxf)) {}

Ellipse::Ellipse() : TypedElement("ellipse", AttributeValues(kEllipse)) {}

Polyline::Polyline()
    : TypedElement("polyline", AttributeValues(kPolyline), OtherElements::Ignored) {
    setClosed(true);
}

bool Polyline::addVertex(double latitude, double longitude, double heightAboveEllipsoid) {
    AttributeValues vertex(kVertex);
    const bool isValid = vertex.set("lat", latitude) && vertex.set("lon", longitude) &&
                         setUnlessAbsent(vertex, "hae", heightAboveEllipsoid, NO_HEIGHT);
    if (isValid) _vertices.push_back(std::move(vertex));
    return isValid;
}

bool Polyline::getVertexLatitude(double& value, unsigned int index) const {
    return getFromRecord(_vertices, index, "lat", value);
}

bool Polyline::getVertexLongitude(double& value, unsigned int index) const {
    return getFromRecord(_vertices, index, "lon", value);
}

bool Polyline::getVertexHeightAboveEllipsoid(double& value, unsigned int index) const {
    return getFromRecord(_vertices, index, "hae", value);
}

bool Polyline::readContent(const XmlElement& element) {
    for (const XmlElement& child : element.getChildren()) {
        if (child.getName() != "vertex") continue;
        // A vertex without a position is refused, rather than put on the equator.
        const auto values = child.getAttributes();
        addVertex(numberOr(values, "lat", NAN), numberOr(values, "lon", NAN),
                  numberOr(values, "hae", NO_HEIGHT));
    }
    return true;
}

bool Polyline::writeContent(XmlElement& element) const {
    return writeRecords(element, "vertex", _vertices);
}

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
