#pragma once

#include "quarnel/codecs/cot/AttributeValues.h"
#include "quarnel/codecs/cot/Detail.h"
#include "quarnel/codecs/cot/ShapeModel.h"

namespace quarnel::codecs::cot {

/// What the classes for known elements share, be they details or shape models.
///
/// Every value starts unset. A getter is false, and leaves its argument alone, while its value is
/// unset or its index is beyond the list. A setter is false, and changes nothing, for a value
/// outside the bounds that it states. Angles are in degrees, and text is UTF-8.
template <class Base>
class QUARNEL_API TypedElement : public Base {
public:
    std::string getName() const override { return _elementName; }
    /// The name is fixed.
    bool setName(const std::string&) override { return false; }

    /// Merges an element into the object: what it lacks, or holds out of bounds, stays as it was,
    /// and lists are appended to. False for malformed XML.
    bool read(Buffer& xml) override;

    /// False while a required value is unset, or when a name or a text cannot stand in XML.
    bool write(Buffer& xml) override;

    bool clear() override;

protected:
    /// What `read` says about an element of another name, which it never takes.
    enum class OtherElements { Refused, Ignored };

    TypedElement(const char* name, AttributeValues values,
                 OtherElements others = OtherElements::Refused)
        : _values(std::move(values)), _elementName(name), _others(others) {}

    // For what an element holds beyond the attributes in its table.
    virtual bool readContent(const XmlElement&) { return true; }
    virtual bool writeContent(XmlElement&) const { return true; }
    virtual void clearContent() {}

    /// An empty object is written as no text at all.
    virtual bool isEmpty() const { return false; }

    AttributeValues _values;

private:
    const char* _elementName;
    OtherElements _others;
};

extern template class TypedElement<Detail>;
extern template class TypedElement<ShapeModel>;

}  // namespace quarnel::codecs::cot
