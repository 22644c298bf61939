#pragma once

#include <string>

#include "quarnel/nitf/FieldSet.h"
#include "quarnel/nitf/TaggedRecordExtension.h"

namespace quarnel::nitf {

/// What the extensions with known fields share.
///
/// A setter of a text refuses one shorter than the field. Otherwise it stores as many characters as
/// the field holds, *also when they are not valid*, and returns whether they are. Parsing likewise
/// keeps the fields that it rejects. `isValid` asks only that every field present has its width.
class QUARNEL_API TypedExtension : public TaggedRecordExtension {
public:
    bool isValid() const override;
    /// Appends the whole record or nothing.
    bool getData(Buffer& out) const override;
    /// Of a record of variable length: 0 while it cannot be written.
    unsigned int getDataLength() const override;

protected:
    /// Records outside the given lengths are refused unread.
    TypedExtension(const std::string& identifier, unsigned int shortest, unsigned int longest);
    /// The subclass copies its fields, complete or not, so nothing goes through the bytes.
    TypedExtension(const TypedExtension& other);
    TypedExtension& operator=(const TypedExtension&) { return *this; }

    bool update(const std::string& identifier, Buffer& data, unsigned int length) override;

private:
    virtual void format(FieldWriter& out) const = 0;
    virtual bool parse(FieldReader& in) = 0;

    unsigned int _shortest;
    unsigned int _longest;
};

}  // namespace quarnel::nitf
