#pragma once

#include <string>

#include "quarnel/nitf/ExtensionArea.h"
#include "quarnel/nitf/Header.h"

namespace quarnel::nitf {

/// The extended subheader data with which image, graphic and text subheaders end.
class QUARNEL_API Subheader : public Header {
public:
    Subheader() { _extended.setLimit(0); }

    /// The number, up to 999, of the data extension segment that holds the extensions for which
    /// there is no room here. Putting them there is the caller's job.
    bool setExtendedSubheaderOverflow(unsigned int index) { return _extended.setOverflow(index); }
    /// As three digits.
    std::string getExtendedSubheaderOverflow() const { return _extended.getOverflowText(); }

    /// The extensions and the overflow field; 0 when there is neither.
    unsigned int getExtendedSubheaderDataLength() const { return _extended.getLength(); }
    unsigned int getExtendedSubheaderDataTRECount() const { return _extended.getCount(); }
    /// Assigns an extension to `out`. True also when a typed `out` refuses it.
    bool getExtendedSubheaderData(TaggedRecordExtension& out, unsigned int index) const {
        return _extended.get(out, index);
    }
    /// Replaces an extension by one that is valid and has room.
    bool setExtendedSubheaderData(const TaggedRecordExtension& extension, unsigned int index) {
        return _extended.replace(extension, index);
    }

protected:
    StatusEnum insert(const TaggedRecordExtension* extension) {
        return _extended.insert(extension);
    }
    /// Both are always true. The second sets the largest length that `insert` allows.
    bool setExtendedSubheaderDataLength(unsigned int length) {
        _extended.setLength(length);
        return true;
    }
    bool setExtendedSubheaderDataLengthOverflow(unsigned int limit) {
        _extended.setLimit(limit);
        return true;
    }
    void write(FieldWriter& out) const { _extended.write(out); }
    void read(FieldReader& in) { _extended.read(in); }

private:
    ExtensionArea _extended;
};

}  // namespace quarnel::nitf
