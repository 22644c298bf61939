/*
 * Describes the text subheader as one table of fields and moves it to and from the file. Writing
 * and reading take the same steps in the same order, and a change to one needs the same change in
 * the other. TXTFMT goes separately because the parts of Header and the encryption field stand
 * before it.
 */
#include "quarnel/nitf/TextSubheader.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {

constinit const FieldRow TextSubheader::FIELDS[] = {
    {TE, marker("TE")},
    {TEXTID, upTo(7).initially("0")},
    {TXTALVL, number(3, 0, 998)},
    {TXTDT, exactly(14)},
    {TXTITL, upTo(80)},
    {TXTFMT, oneOf(3, "MTF|STA|UT1|U8S").reads("MTF|STA|UC2|UT1|U8S").initially("STA")},
};

TextSubheader::TextSubheader() : _fields(FIELDS) {
    setExtendedSubheaderDataLengthOverflow(9717);
    // The table gives TXTDT no initial value, so the current time fills it.
    _fields.store(TXTDT, currentDateAndTime());
    resize();
}

void TextSubheader::resize() {
    _fields.resize();
    Header::resize();
}

void TextSubheader::write(FieldWriter& out) const {
    _fields.write(out, TE, TXTITL);
    Header::write(out);
    writeEncryption(out);
    _fields.write(out, TXTFMT, TXTFMT);
    Subheader::write(out);
}

void TextSubheader::read(FieldReader& in) {
    _fields.read(in, TE, TXTITL);
    Header::read(in);
    readEncryption(in);
    _fields.read(in, TXTFMT, TXTFMT);
    Subheader::read(in);
}

}  // namespace quarnel::nitf
