#pragma once

#include <string>

#include "quarnel/nitf/ExtensionSegmentSubheader.h"

namespace quarnel::nitf {

/// The subheader of a data extension segment (DES).
class QUARNEL_API DataExtensionSegmentSubheader : public ExtensionSegmentSubheader {
public:
    DataExtensionSegmentSubheader();

    /// DESID: at most 25 characters.
    bool setUniqueDESTypeIdentifier(const std::string& text) { return setTypeIdentifier(text); }
    std::string getUniqueDESTypeIdentifier() const { return getTypeIdentifier(); }

    /// Says that the segment holds the extensions for which another header had no room. `type`
    /// names that area (XHD, UDHD, IXSHD, UDID, SXSHD or TXSHD), or is empty to take this back;
    /// `item`, up to 999, is the number of its segment. Other readers also expect the identifier
    /// "TRE_OVERFLOW".
    bool setOverflowed(const std::string& type, unsigned int item);
    bool isOverflow() const { return _isOverflow; }
    std::string getOverflowedHeaderType() const { return _overflow.getText(DESOFLW); }
    unsigned int getOverflowedItem() const { return _overflow.getNumber(DESITEM); }

private:
    template <class>
    friend struct Segment;

    enum FieldEnum : unsigned int { DESOFLW, DESITEM };
    static const FieldRow FIELDS[];

    void resize();
    void write(FieldWriter& out) const;
    void read(FieldReader& in);

    bool _isOverflow = false;
    FieldSet _overflow;
};

}  // namespace quarnel::nitf
