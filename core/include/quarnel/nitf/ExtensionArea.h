#pragma once

#include <string>
#include <vector>

#include "quarnel/nitf/Header.h"
#include "quarnel/nitf/TaggedRecordExtension.h"

namespace quarnel::nitf {

/// The place of a header's extensions: a length and, unless that is 0, the number of the segment
/// that holds their overflow, then the extensions. Applications reach it through the headers.
class QUARNEL_API ExtensionArea {
public:
    static constexpr unsigned int MAXIMUM_LENGTH = 99999;

    void setLimit(unsigned int limit) { _limit = limit; }
    void setLength(unsigned int length) { _length = length; }
    unsigned int getLength() const { return _length; }
    unsigned int getCount() const { return static_cast<unsigned int>(_extensions.size()); }

    std::string getOverflowText() const { return _overflow.c_str(); }
    unsigned int getOverflow() const;
    bool setOverflow(unsigned int segment);

    Header::StatusEnum insert(const TaggedRecordExtension* extension);
    bool get(TaggedRecordExtension& out, unsigned int index) const;
    bool replace(const TaggedRecordExtension& extension, unsigned int index);

    void write(FieldWriter& out) const;
    /// Fails `in` unless readable extensions fill the stated length exactly.
    void read(FieldReader& in);

private:
    unsigned int _limit = MAXIMUM_LENGTH;
    unsigned int _length = 0;
    std::string _overflow = "000";
    std::vector<TaggedRecordExtension> _extensions;
};

}  // namespace quarnel::nitf
