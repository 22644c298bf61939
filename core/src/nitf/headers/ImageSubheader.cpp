/*
 * Holds the subheader of an image segment and converts it to and from its record. The main fields
 * are handled in ranges, broken up by the security fields, the entries of each band and the
 * user-defined extensions. Two forms of the record exist, which differ in the rate code of
 * unmasked or masked data and in the number of look-up tables stored; `_hasStandardForm` selects
 * one for reading and writing. A reader tries the object's present form first and falls back to
 * the standard one if something is left over.
 */
#include "quarnel/nitf/ImageSubheader.h"

#include <cmath>
#include <utility>

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::nitf {
namespace {

constexpr unsigned int kMostComments = 9;

/// In degrees: 0.1 mm on the ground. Without it, rounding takes a second from half of all angles
/// that are whole seconds.
constexpr double kRounding = 1e-9;

/// Degrees, minutes, seconds and the hemisphere's letter.
std::string formatAngle(double angle, unsigned int degreesWidth, char positive, char negative) {
    int degrees = 0;
    int minutes = 0;
    double seconds = 0;
    ConversionUtilities::convertDecimalDegreesToDegreesMinutesSeconds(std::abs(angle) + kRounding,
                                                                      degrees, minutes, seconds);
    return formatInteger(degrees, degreesWidth) + formatInteger(minutes, 2) +
           formatFixed(std::trunc(seconds), 2, 0) + (angle < 0 ? negative : positive);
}

}  // namespace

// The order is that of the record, and conditional fields depend on others that stand before them:
// the corners on ICORDS, each comment on NICOM, COMRAT on IC, and XBANDS on NBANDS. A condition
// can thus be decided while reading.
constinit const FieldRow ImageSubheader::FIELDS[] = {
    {IM, marker("IM")},
    {IID1, upTo(10).initially("0")},
    {IDATIM, exactly(14)},
    {TGTID, exactly(17).paddedWith(' ')},
    {IID2, upTo(80)},
    {ISORCE, upTo(42)},
    {NROWS, number(8, 1, 99999999)},
    {NCOLS, number(8, 1, 99999999)},
    {PVTYPE, oneOf(3, "INT|B|SI|R|C").initially("INT")},
    {IREP, oneOf(8, "MONO|RGB|RGB/LUT|MULTI|NODISPLY|NVECTOR|POLAR|VPH|YCbCr601").initially("RGB")},
    {ICAT, upTo(8).initially("VIS")},
    {ABPP, number(2, 1, 96).initially("8")},
    {PJUST, oneOf(1, "R|L").initially("R")},
    {ICORDS, oneOf(1, "|U|G|N|S|D")},
    {IGEOLO1, exactly(15).unless(ICORDS, " ")},
    {IGEOLO2, exactly(15).unless(ICORDS, " ")},
    {IGEOLO3, exactly(15).unless(ICORDS, " ")},
    {IGEOLO4, exactly(15).unless(ICORDS, " ")},
    {NICOM, count(1, 0, 9)},
    {ICOM1, upTo(80).whenAtLeast(NICOM, "1")},
    {ICOM2, upTo(80).whenAtLeast(NICOM, "2")},
    {ICOM3, upTo(80).whenAtLeast(NICOM, "3")},
    {ICOM4, upTo(80).whenAtLeast(NICOM, "4")},
    {ICOM5, upTo(80).whenAtLeast(NICOM, "5")},
    {ICOM6, upTo(80).whenAtLeast(NICOM, "6")},
    {ICOM7, upTo(80).whenAtLeast(NICOM, "7")},
    {ICOM8, upTo(80).whenAtLeast(NICOM, "8")},
    {ICOM9, upTo(80).whenAtLeast(NICOM, "9")},
    {IC, oneOf(2, "NC|NM|C1|C3|C4|C5|C6|C7|C8|I1|M1|M3|M4|M5|M6|M7|M8").initially("NC")},
    {COMRAT, upTo(4).unless(IC, "NC")},
    {NBANDS, count(1, 1, 9)},
    {XBANDS, count(5, 10, 99999).when(NBANDS, "0")},
    {ISYNC, number(1, 0, 9)},
    {IMODE, oneOf(1, "B|P|R|S").initially("P")},
    {NBPR, number(4, 1, 9999).initially("1")},
    {NBPC, number(4, 1, 9999).initially("1")},
    {NPPBH, number(4, 0, 8192).initially("1")},
    {NPPBV, number(4, 0, 8192).initially("1")},
    {NBPP, number(2, 1, 96).initially("8")},
    {IDLVL, number(3, 1, 999).initially("1")},
    {IALVL, number(3, 0, 998)},
    {ILOC_ROW, coordinate()},
    {ILOC_COLUMN, coordinate()},
    {IMAG, upTo(4).initially("1.0 ")},
};

// One such row is kept for each band. NELUT is present only if NLUTS is at least 1, and the bytes
// of the tables follow these fields.
constinit const FieldRow ImageSubheader::BAND_FIELDS[] = {
    {IREPBAND, upTo(2)},
    {ISUBCAT, upTo(6)},
    {IFC, exactly(1).initially("N")},
    {IMFLT, exactly(3).paddedWith(' ')},
    {NLUTS, count(1, 0, 4)},
    {NELUT, count(5, 1, 65536).whenAtLeast(NLUTS, "1")},
};

ImageSubheader::Band::Band() : fields(BAND_FIELDS) {}

ImageSubheader::ImageSubheader() : _fields(FIELDS) {
    setExtendedSubheaderDataLengthOverflow(ExtensionArea::MAXIMUM_LENGTH);
    _fields.store(IDATIM, currentDateAndTime());
    // Gives the image its three bands and ends with resize(), so the constructor need not call
    // that itself.
    setColorFormat(Image::BGR24);
}

bool ImageSubheader::setImageComment(unsigned int index, const std::string& text) {
    // Comments are numbered from 0, so index 2 means ICOM3. This relies on the nine identifiers
    // being consecutive.
    return index < kMostComments && _fields.set(ICOM1 + index, text);
}

std::string ImageSubheader::getImageComment(unsigned int index) const {
    return index < kMostComments ? _fields.getText(ICOM1 + index) : "";
}

bool ImageSubheader::setImageGeographicLocation(const std::string& first, const std::string& second,
                                                const std::string& third,
                                                const std::string& fourth) {
    // Works on a copy, so that a refused corner leaves all four as they were.
    FieldSet changed = _fields;
    if (!changed.set(IGEOLO1, first) || !changed.set(IGEOLO2, second) ||
        !changed.set(IGEOLO3, third) || !changed.set(IGEOLO4, fourth)) {
        return false;
    }
    _fields = std::move(changed);
    return true;
}

void ImageSubheader::getImageGeographicLocation(std::string& first, std::string& second,
                                                std::string& third, std::string& fourth) const {
    first = _fields.getText(IGEOLO1);
    second = _fields.getText(IGEOLO2);
    third = _fields.getText(IGEOLO3);
    fourth = _fields.getText(IGEOLO4);
}

std::string ImageSubheader::getImageGeographicLocation() const {
    std::string corners;
    // Relies on the four identifiers being consecutive, as the comments do.
    for (unsigned int id = IGEOLO1; id <= IGEOLO4; ++id) corners += _fields.getText(id);
    return corners;
}

// Gives the 15 characters that one corner takes: 40.5 and -75.25 become 403000N0751500W.
std::string ImageSubheader::convert(double latitude, double longitude) {
    return formatAngle(latitude, 2, 'N', 'S') + formatAngle(longitude, 3, 'E', 'W');
}

Header::StatusEnum ImageSubheader::insert(const TaggedRecordExtension* extension,
                                          HeaderTypeEnum area) {
    switch (area) {
        case USER_DEFINED_IMAGE_DATA: return _userDefined.insert(extension);
        case EXTENDED_SUBHEADER_DATA: return Subheader::insert(extension);
    }
    return STATUS_INVALID;
}

// The standard form leaves out COMRAT for NM, masked but uncompressed data, while the other form
// has it. For NC the field table itself leaves it out.
bool ImageSubheader::hasRateCode() const {
    return !_hasStandardForm || _fields.getBytes(IC) != "NM";
}

void ImageSubheader::resize() {
    _fields.resize();
    for (Band& band : _bands) band.fields.resize();
    Header::resize();
}

void ImageSubheader::write(FieldWriter& out) const {
    _fields.write(out, IM, IID2);
    Header::write(out);
    writeEncryption(out);
    // The range ends before COMRAT when there is no rate code.
    _fields.write(out, ISORCE, hasRateCode() ? COMRAT : IC);
    _fields.write(out, NBANDS, XBANDS);
    for (const Band& band : _bands) {
        band.fields.write(out);
        std::string tables(band.tables.begin(), band.tables.end());
        // Entries may be dropped from one table, but would shift those that follow it.
        const std::size_t length = tablesLength(band);
        // Outside the standard form only the first table is kept: of 768 bytes with NELUT 256, the
        // first 256 remain. A band that declares no tables writes none, whatever bytes it still
        // holds.
        if (!_hasStandardForm || length == 0) tables = tables.substr(0, length);
        out.text(tables, length);
    }
    _fields.write(out, ISYNC, IMAG);
    _userDefined.write(out);
    Subheader::write(out);
}

void ImageSubheader::read(FieldReader& in) {
    // The first attempt uses up the input, so the starting point is kept for a second one.
    const FieldReader start = in;
    readInPresentForm(in);
    // A wrong choice of form shifts the fields that follow, so anything but blanks at the end
    // calls for the other attempt.
    if (in.hasOnlyBlanks()) return;
    *this = ImageSubheader();
    // Set after the reset, which would otherwise undo it. The reset also removes values left by
    // the first attempt.
    _hasStandardForm = true;
    in = start;
    readInPresentForm(in);
}

// Reads the record in the form that `_hasStandardForm` selects. The order must match write().
void ImageSubheader::readInPresentForm(FieldReader& in) {
    _fields.read(in, IM, IID2);
    Header::read(in);
    readEncryption(in);
    _fields.read(in, ISORCE, IC);
    // IC has to be read before this, because hasRateCode() looks at it.
    if (hasRateCode()) _fields.read(in, COMRAT, COMRAT);
    _fields.read(in, NBANDS, XBANDS);
    _bands.clear();
    // Stops as soon as the reader fails, so that a false count of up to 99999 bands does not fill
    // the list with empty entries.
    while (in.ok() && _bands.size() < countBands()) {
        Band& band = _bands.emplace_back();
        band.fields.read(in);
        // The length depends on NLUTS and NELUT, so the band's fields must be read before its
        // tables.
        const auto tables = in.bytes(tablesLength(band));
        band.tables.assign(tables.begin(), tables.end());
    }
    _fields.read(in, ISYNC, IMAG);
    _userDefined.read(in);
    Subheader::read(in);
}

}  // namespace quarnel::nitf
