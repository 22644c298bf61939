#include "quarnel/codecs/cot/Polyline.h"

#include <cmath>

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {
namespace {

using enum Form;

constexpr AttributeRule kPolyline[] = {{"level", Integer}, {"closed", Truth}};

constexpr AttributeRule kVertex[] = {
    {"lat", Number, within90}, {"lon", Number, within180}, {"hae", Number}};

}  // namespace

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

}  // namespace quarnel::codecs::cot
