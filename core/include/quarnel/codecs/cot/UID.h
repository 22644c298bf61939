#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "uid": other identifiers of the object, each an attribute named after its kind. Writes nothing
/// while it has none; of two with one name, the later is written.
/// Reading an element of another name succeeds and changes nothing.
class QUARNEL_API UID : public TypedElement<Detail> {
public:
    UID();

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    bool addAttribute(const std::string& name, const std::string& value);
    unsigned int getNumberOfAttributes() const {
        return static_cast<unsigned int>(_identifiers.size());
    }
    bool getAttributeName(std::string& name, unsigned int index) const;
    bool getAttributeValue(std::string& value, unsigned int index) const;

private:
    struct Identifier {
        std::string name;
        std::string value;
    };

    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override { _identifiers.clear(); }
    bool isEmpty() const override { return _identifiers.empty(); }

    std::vector<Identifier> _identifiers;
};

}  // namespace quarnel::codecs::cot
