#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "_flow-tags_": the stages that the event has passed, and when. Writes nothing while it has no
/// tag; of two with one name, the later is written.
/// Reading an element of another name succeeds and changes nothing.
class QUARNEL_API FlowTags : public TypedElement<Detail> {
public:
    FlowTags();

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    bool addAttribute(const std::string& name, const Timestamp& time);
    unsigned int getNumberOfAttributes() const { return static_cast<unsigned int>(_tags.size()); }
    bool getAttributeName(std::string& name, unsigned int index) const;
    bool getAttributeTimestamp(Timestamp& time, unsigned int index) const;

private:
    struct Tag {
        std::string name;
        Timestamp time;
    };

    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override { _tags.clear(); }
    bool isEmpty() const override { return _tags.empty(); }

    std::vector<Tag> _tags;
};

}  // namespace quarnel::codecs::cot
