/*
 * Adds an optional pair of fields to the common extension subheader, naming the header area that
 * overflowed into this segment and the item it belongs to. The pair is written between the
 * identification and the user-defined part, and only while the segment is marked as an overflow.
 * Reading has to find out from the next byte whether the pair is there.
 */
#include "quarnel/nitf/DataExtensionSegmentSubheader.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {

constinit const FieldRow DataExtensionSegmentSubheader::FIELDS[] = {
    {DESOFLW, oneOf(6, "XHD|XHD   |IXSHD|IXSHD |SXSHD|SXSHD |TXSHD|TXSHD |UDHD|UDHD  |UDID|UDID  ")
                  .reads("XHD   |IXSHD |SXSHD |TXSHD |UDHD  |UDID  ")
                  .initially("      ")},
    {DESITEM, number(3, 0, 999)},
};

DataExtensionSegmentSubheader::DataExtensionSegmentSubheader()
    : ExtensionSegmentSubheader("DE"), _overflow(FIELDS) {}

// The type is checked first and stored last, so a refused type or item changes nothing. An empty
// type only ends the overflow: the two fields keep their values but are no longer written.
bool DataExtensionSegmentSubheader::setOverflowed(const std::string& type, unsigned int item) {
    if (!type.empty()) {
        if (!_overflow.accepts(DESOFLW, type) || !_overflow.set(DESITEM, item)) return false;
        _overflow.store(DESOFLW, type);
    }
    _isOverflow = !type.empty();
    return true;
}

void DataExtensionSegmentSubheader::resize() {
    _overflow.resize();
    ExtensionSegmentSubheader::resize();
}

void DataExtensionSegmentSubheader::write(FieldWriter& out) const {
    writeIdentification(out);
    if (_isOverflow) _overflow.write(out);
    writeUserDefined(out);
}

void DataExtensionSegmentSubheader::read(FieldReader& in) {
    readIdentification(in);
    // Whatever the identifier says: DESOFLW begins with a letter, and DESSHL with a digit.
    _isOverflow = in.peek() > '9';
    if (_isOverflow) _overflow.read(in);
    readUserDefined(in);
}

}  // namespace quarnel::nitf
