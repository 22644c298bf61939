/*
 * Gives typed access to the attributes of one relation, over the value table that the base class
 * reads, writes and clears. Each accessor pair reaches the table by attribute name and passes its
 * result straight back. The class does not count as empty when nothing is set, so writing a new
 * object fails instead of giving no text.
 */
#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "link": a relation to another object. Writing needs the relation, the uid and the type.
class QUARNEL_API Link : public TypedElement<Detail> {
public:
    // The base has no default constructor, so this one must hand it the element name and the
    // attribute table.
    Link();

    bool getRelation(std::string& value) const { return _values.get("relation", value); }
    bool setRelation(const std::string& value) { return _values.set("relation", value); }

    bool getUID(std::string& value) const { return _values.get("uid", value); }
    bool setUID(const std::string& value) { return _values.set("uid", value); }

    bool getType(std::string& value) const { return _values.get("type", value); }
    bool setType(const std::string& value) { return _values.set("type", value); }

    bool getURL(std::string& value) const { return _values.get("url", value); }
    bool setURL(const std::string& value) { return _values.set("url", value); }

    bool getRemarks(std::string& value) const { return _values.get("remarks", value); }
    bool setRemarks(const std::string& value) { return _values.set("remarks", value); }

    bool getMIME(std::string& value) const { return _values.get("mime", value); }
    bool setMIME(const std::string& value) { return _values.set("mime", value); }

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }
};

}  // namespace quarnel::codecs::cot
