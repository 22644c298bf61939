#pragma once

#include <optional>

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "remarks": free text about the event. Writes nothing while no value is set. Reading fails for
/// an element with more than one child node.
class QUARNEL_API Remarks : public TypedElement<Detail> {
public:
    Remarks();

    bool getSource(std::string& value) const { return _values.get("source", value); }
    bool setSource(const std::string& value) { return _values.set("source", value); }

    bool getTime(Timestamp& value) const { return _values.get("time", value); }
    bool setTime(const Timestamp& value) { return _values.set("time", value); }

    bool getTo(std::string& value) const { return _values.get("to", value); }
    bool setTo(const std::string& value) { return _values.set("to", value); }

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    bool getRemark(std::string& text) const;
    bool setRemark(const std::string& text);

private:
    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    void clearContent() override { _remark.reset(); }
    bool isEmpty() const override { return _values.isEmpty() && !_remark; }

    std::optional<std::string> _remark;
};

}  // namespace quarnel::codecs::cot
