/*
 * Describes one graphic segment: its identification, levels, location, bounds and color. The field
 * table is handled in two ranges, because the security and encryption fields stand between SNAME
 * and SFMT in the record. The extended subheader data comes last, through Subheader.
 */
#include "quarnel/nitf/GraphicSubheader.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {

// The rows stand in the order of the record, since write() and read() name only the first and last
// field of each range. A new field must go at its place in the file.
constinit const FieldRow GraphicSubheader::FIELDS[] = {
    {SY, marker("SY")},
    {SID, upTo(10).initially("0")},
    {SNAME, upTo(20)},
    {SFMT, upTo(1).paddedWith('\0').initially("C")},
    {SSTRUCT, exactly(13).initially("0000000000000")},
    {SDLVL, number(3, 1, 999).initially("1")},
    {SALVL, number(3, 0, 998)},
    {SLOC_ROW, coordinate()},
    {SLOC_COLUMN, coordinate()},
    {SBND1_ROW, coordinate()},
    {SBND1_COLUMN, coordinate()},
    {SCOLOR, oneOf(1, "C|M").reads("C|M").initially("C")},
    {SBND2_ROW, coordinate()},
    {SBND2_COLUMN, coordinate()},
    {SRES2, exactly(2).initially("00")},
};

GraphicSubheader::GraphicSubheader() : _fields(FIELDS) {
    setExtendedSubheaderDataLengthOverflow(9741);
}

void GraphicSubheader::resize() {
    _fields.resize();
    Header::resize();
}

void GraphicSubheader::write(FieldWriter& out) const {
    _fields.write(out, SY, SNAME);
    Header::write(out);
    writeEncryption(out);
    _fields.write(out, SFMT, SRES2);
    Subheader::write(out);
}

// Must mirror write() call for call, as each read begins where the one before it stopped.
void GraphicSubheader::read(FieldReader& in) {
    _fields.read(in, SY, SNAME);
    Header::read(in);
    readEncryption(in);
    _fields.read(in, SFMT, SRES2);
    Subheader::read(in);
}

}  // namespace quarnel::nitf
