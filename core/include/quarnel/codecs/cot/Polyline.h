#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "polyline" within a shape. Writes nothing while it has no vertex.
/// Reading an element of another name succeeds and changes nothing.
class QUARNEL_API Polyline : public TypedElement<ShapeModel> {
public:
    Polyline();

    bool getLevel(int& value) const { return _values.get("level", value); }
    bool setLevel(int value) { return _values.set("level", value); }

    /// True in a new polyline; unset after `clear`.
    bool getClosed(bool& value) const { return _values.get("closed", value); }
    bool setClosed(bool value) { return _values.set("closed", value); }

    /// This, or NaN, stands for a height that is not given.
    static constexpr double NO_HEIGHT = -9999999;

    /// The latitude lies in [-90, 90] and the longitude in [-180, 180]; the height is in metres.
    bool addVertex(double latitude, double longitude, double heightAboveEllipsoid = NO_HEIGHT);
    unsigned int getNumberOfVertices() const { return static_cast<unsigned int>(_vertices.size()); }
    bool getVertexLatitude(double& value, unsigned int index) const;
    bool getVertexLongitude(double& value, unsigned int index) const;
    bool getVertexHeightAboveEllipsoid(double& value, unsigned int index) const;

private:
    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override { _vertices.clear(); }
    bool isEmpty() const override { return _vertices.empty(); }

    std::vector<AttributeValues> _vertices;
};

}  // namespace quarnel::codecs::cot
