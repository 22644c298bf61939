#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "shape": the outline of the object, as shape models. Writes nothing while it has none. Reading
/// keeps what `Ellipse`, `Polyline` and `DXF` understand.
class QUARNEL_API Shape : public TypedElement<Detail> {
public:
    Shape();

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    /// Keeps the model's present text. False when the model cannot be written.
    bool add(ShapeModel& model) { return _models.add(model); }
    unsigned int getNumberOfShapeModels() const { return _models.size(); }
    bool getShapeModelName(std::string& name, unsigned int index) const {
        return _models.getName(name, index);
    }
    /// Appends the text, for the `read` of the model's class.
    bool getShapeModelXML(Buffer& xml, unsigned int index) const {
        return _models.getXML(xml, index);
    }

private:
    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override { _models.clear(); }
    bool isEmpty() const override { return _models.size() == 0; }

    FragmentList _models;
};

}  // namespace quarnel::codecs::cot
