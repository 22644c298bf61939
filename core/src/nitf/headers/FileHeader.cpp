/*
 * Builds and parses the header at the start of a file: its identification, the security fields, a
 * table of subheader and data lengths for each kind of segment, and two areas of extensions. The
 * lengths of the header and of the whole file are not stored but computed from these tables and
 * areas whenever they are needed. Segments must therefore be registered with their final lengths
 * before the header is written. Reading follows the same order of fields as writing.
 */
#include "quarnel/nitf/FileHeader.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr unsigned int kFileLengthWidth = 12;
constexpr unsigned int kHeaderLengthWidth = 6;
constexpr unsigned int kCountWidth = 3;

struct Widths {
    unsigned int subheader;
    unsigned int data;
};

/// Of the lengths of each kind of segment.
constexpr Widths kWidths[] = {{6, 10}, {4, 6}, {4, 5}, {4, 9}, {4, 7}};

// Counts decimal digits: 999999 fits a width of 6 and 1000000 does not.
bool fits(std::uint64_t value, unsigned int width) {
    return std::to_string(value).size() <= width;
}

}  // namespace

// The background color gives its length explicitly because it consists of zero bytes, which would
// otherwise end the text at once.
constinit const FieldRow FileHeader::FIELDS[] = {
    {FHDR, exactly(9).initially("NITF02.10")},
    {CLEVEL, number(2, 1, 99).initially("3")},
    {STYPE, exactly(4).initially("BF01")},
    {OSTAID, between(1, 10).initially("0")},
    {FDT, exactly(14)},
    {FTITLE, upTo(80)},
    {FSCOP, number(5, 0, 99999)},
    {FSCPYS, number(5, 0, 99999)},
    {FBKGC, exactly(3).initially({"\0\0\0", 3})},
    {ONAME, upTo(24)},
    {OPHONE, upTo(18)},
    {NUMX, exactly(3).initially("000")},
};

FileHeader::FileHeader() : _fields(FIELDS) {
    // The date cannot be part of the constant table, so each new header takes the current time
    // here.
    _fields.store(FDT, currentDateAndTime());
    resize();
}

bool FileHeader::setFileBackgroundColor(unsigned char red, unsigned char green,
                                        unsigned char blue) {
    const unsigned char color[] = {red, green, blue};
    // Built from a range and not from a C string, so that a color component of zero does not cut
    // the text short.
    return _fields.set(FBKGC, std::string(std::begin(color), std::end(color)));
}

void FileHeader::getFileBackgroundColor(unsigned char& red, unsigned char& green,
                                        unsigned char& blue) const {
    FieldReader color(_fields.getBytes(FBKGC));
    red = color.u8();
    green = color.u8();
    blue = color.u8();
}

unsigned int FileHeader::getNITFFileHeaderLength() const {
    unsigned int length =
        MINIMAL_FILE_HEADER_LENGTH + _userDefined.getLength() + _extended.getLength();
    for (const KindEnum kind : {IMAGE, GRAPHIC, TEXT, DES, RES}) {
        // Each segment adds one pair of lengths to the header. Two images and one text add 2 * (6
        // + 10) + (4 + 5) = 41 bytes.
        length += countOf(kind) * (kWidths[kind].subheader + kWidths[kind].data);
    }
    return length;
}

std::uint64_t FileHeader::getFileLength() const {
    std::uint64_t length = getNITFFileHeaderLength();
    for (const std::vector<Lengths>& table : _segments) {
        // The lengths in the table cover the segments only; the header's own length is already in
        // the sum.
        for (const Lengths& segment : table) length += segment.subheader + segment.data;
    }
    return length;
}

Header::StatusEnum FileHeader::insert(const TaggedRecordExtension* extension, HeaderTypeEnum area) {
    switch (area) {
        case USER_DEFINED_HEADER_DATA: return _userDefined.insert(extension);
        case EXTENDED_HEADER_DATA: return _extended.insert(extension);
    }
    return STATUS_INVALID;
}

bool FileHeader::insertSegmentInformation(KindEnum kind, std::uint64_t subheaderLength,
                                          std::uint64_t dataLength) {
    // The count is tested as it would be after the insertion, so the 1000th segment of a kind is
    // refused. Every test comes before the table is touched.
    if (!fits(countOf(kind) + 1, kCountWidth) || !fits(subheaderLength, kWidths[kind].subheader) ||
        !fits(dataLength, kWidths[kind].data)) {
        return false;
    }
    // The cast loses nothing, because the subheader length has just been held to six digits at
    // most.
    _segments[kind].push_back({static_cast<unsigned int>(subheaderLength), dataLength});
    return true;
}

// The index must belong to an existing segment. Later segments move down by one, which changes
// their indices.
void FileHeader::removeSegmentInformation(KindEnum kind, unsigned int index) {
    _segments[kind].erase(_segments[kind].begin() + index);
}

void FileHeader::resize() {
    _fields.resize();
    Header::resize();
}

void FileHeader::write(FieldWriter& out) const {
    _fields.write(out, FHDR, FTITLE);
    Header::write(out);
    _fields.write(out, FSCOP, FSCPYS);
    writeEncryption(out);
    _fields.write(out, FBKGC, OPHONE);
    out.count(getFileLength(), kFileLengthWidth);
    out.count(getNITFFileHeaderLength(), kHeaderLengthWidth);
    // The order of the kinds is the order in the file. It must match the loops in read() and
    // getNITFFileHeaderLength().
    for (const KindEnum kind : {IMAGE, GRAPHIC, TEXT, DES, RES}) {
        // NUMX lies between the graphic and the text tables, so it has to be handled inside the
        // loop.
        if (kind == TEXT) _fields.write(out, NUMX, NUMX);
        out.count(countOf(kind), kCountWidth);
        for (const Lengths& segment : _segments[kind]) {
            out.count(segment.subheader, kWidths[kind].subheader);
            out.count(segment.data, kWidths[kind].data);
        }
    }
    _userDefined.write(out);
    _extended.write(out);
}

void FileHeader::read(FieldReader& in) {
    _fields.read(in, FHDR, FTITLE);
    Header::read(in);
    _fields.read(in, FSCOP, FSCPYS);
    readEncryption(in);
    _fields.read(in, FBKGC, OPHONE);
    in.skip(kFileLengthWidth + kHeaderLengthWidth);  // Both follow from the rest.
    for (const KindEnum kind : {IMAGE, GRAPHIC, TEXT, DES, RES}) {
        if (kind == TEXT) _fields.read(in, NUMX, NUMX);
        // Sizes the table to the count in the file, which discards surplus entries of an earlier
        // header; the loop then overwrites the rest.
        _segments[kind].resize(in.count(kCountWidth));
        for (Lengths& segment : _segments[kind]) {
            segment.subheader = static_cast<unsigned int>(in.count(kWidths[kind].subheader));
            segment.data = in.count(kWidths[kind].data);
        }
    }
    _userDefined.read(in);
    _extended.read(in);
}

}  // namespace quarnel::nitf
