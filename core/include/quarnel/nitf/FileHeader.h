#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "quarnel/nitf/ExtensionArea.h"
#include "quarnel/nitf/Header.h"

namespace quarnel::nitf {

/// The header of a NITF 2.1 or NSIF 1.0 file. Its date is at first the present time in UTC. `NITF`
/// keeps its tables of segments; the complexity level is never derived from them.
class QUARNEL_API FileHeader : public Header {
public:
    enum HeaderTypeEnum : unsigned int { USER_DEFINED_HEADER_DATA = 0, EXTENDED_HEADER_DATA = 1 };

    static constexpr unsigned int MINIMAL_FILE_HEADER_LENGTH = 388;
    /// What one segment of each kind adds to the header.
    static constexpr unsigned int IMAGE_SEGMENT_INFO_LENGTH = 16;
    static constexpr unsigned int GRAPHIC_SEGMENT_INFO_LENGTH = 10;
    static constexpr unsigned int TEXT_SEGMENT_INFO_LENGTH = 9;
    static constexpr unsigned int DES_INFO_LENGTH = 13;
    static constexpr unsigned int RES_INFO_LENGTH = 11;

    FileHeader();

    /// FHDR: exactly 9 characters.
    bool setFileProfileNameAndVersion(const std::string& text) { return _fields.set(FHDR, text); }
    std::string getFileProfileNameAndVersion() const { return _fields.getText(FHDR); }
    /// CLEVEL: 1 to 99.
    bool setComplexityLevel(unsigned int value) { return _fields.set(CLEVEL, value); }
    unsigned int getComplexityLevel() const { return _fields.getNumber(CLEVEL); }
    /// STYPE.
    std::string getStandardType() const { return _fields.getText(STYPE); }
    /// OSTAID: 1 to 10 characters.
    bool setOriginatingStationID(const std::string& text) { return _fields.set(OSTAID, text); }
    std::string getOriginatingStationID() const { return _fields.getText(OSTAID); }
    /// FDT: exactly 14 characters.
    bool setFileDateAndTime(const std::string& text) { return _fields.set(FDT, text); }
    std::string getDateAndTime() const { return _fields.getText(FDT); }
    /// FTITLE: at most 80 characters.
    bool setFileTitle(const std::string& text) { return _fields.set(FTITLE, text); }
    std::string getFileTitle() const { return _fields.getText(FTITLE); }
    /// FSCOP: 0 to 99999.
    bool setFileCopyNumber(unsigned int value) { return _fields.set(FSCOP, value); }
    unsigned int getFileCopyNumber() const { return _fields.getNumber(FSCOP); }
    /// FSCPYS: 0 to 99999.
    bool setFileNumberOfCopies(unsigned int value) { return _fields.set(FSCPYS, value); }
    unsigned int getFileNumberOfCopies() const { return _fields.getNumber(FSCPYS); }
    /// ONAME: at most 24 characters.
    bool setOriginatorsName(const std::string& text) { return _fields.set(ONAME, text); }
    std::string getOriginatorsName() const { return _fields.getText(ONAME); }
    /// OPHONE: at most 18 characters.
    bool setOriginatorsPhoneNumber(const std::string& text) { return _fields.set(OPHONE, text); }
    std::string getOriginatorsPhoneNumber() const { return _fields.getText(OPHONE); }
    /// NUMX.
    std::string getReservedForFutureUse() const { return _fields.getText(NUMX); }
    bool setFileBackgroundColor(unsigned char red, unsigned char green, unsigned char blue);
    void getFileBackgroundColor(unsigned char& red, unsigned char& green,
                                unsigned char& blue) const;

    // ---- Segments ----

    /// FL and HL as they would be written now, whatever a file said.
    std::uint64_t getFileLength() const;
    unsigned int getNITFFileHeaderLength() const;

    unsigned int getNumberOfImages() const { return countOf(IMAGE); }
    unsigned int getNumberOfGraphics() const { return countOf(GRAPHIC); }
    unsigned int getNumberOfTextFiles() const { return countOf(TEXT); }
    unsigned int getNumberOfDES() const { return countOf(DES); }
    unsigned int getNumberOfRES() const { return countOf(RES); }

    /// The lengths of a segment's subheader and data; 0 for an index past the end.
    unsigned int getImageSubheaderLength(unsigned int index) const {
        return lengthsOf(IMAGE, index).subheader;
    }
    std::uint64_t getImageLength(unsigned int index) const { return lengthsOf(IMAGE, index).data; }
    unsigned int getGraphicSubheaderLength(unsigned int index) const {
        return lengthsOf(GRAPHIC, index).subheader;
    }
    std::uint64_t getGraphicLength(unsigned int index) const {
        return lengthsOf(GRAPHIC, index).data;
    }
    unsigned int getTextSubheaderLength(unsigned int index) const {
        return lengthsOf(TEXT, index).subheader;
    }
    std::uint64_t getTextFileLength(unsigned int index) const {
        return lengthsOf(TEXT, index).data;
    }
    unsigned int getDESSubheaderLength(unsigned int index) const {
        return lengthsOf(DES, index).subheader;
    }
    std::uint64_t getDESDataLength(unsigned int index) const { return lengthsOf(DES, index).data; }
    unsigned int getRESSubheaderLength(unsigned int index) const {
        return lengthsOf(RES, index).subheader;
    }
    std::uint64_t getRESDataLength(unsigned int index) const { return lengthsOf(RES, index).data; }

    // ---- Extensions ----

    /// Stores a copy. An area holds 99,999 bytes, its overflow field included.
    StatusEnum insert(const TaggedRecordExtension* extension, HeaderTypeEnum area);

    /// These and the next behave like the members of `Subheader`.
    bool setUserDefinedOverflow(unsigned int segment) { return _userDefined.setOverflow(segment); }
    unsigned int getUserDefinedOverflow() const { return _userDefined.getOverflow(); }
    unsigned int getUserDefinedHeaderDataLength() const { return _userDefined.getLength(); }
    unsigned int getUserDefinedHeaderDataTRECount() const { return _userDefined.getCount(); }
    bool getUserDefinedHeaderData(TaggedRecordExtension& out, unsigned int index) const {
        return _userDefined.get(out, index);
    }

    bool setExtendedHeaderOverflow(unsigned int segment) { return _extended.setOverflow(segment); }
    unsigned int getExtendedHeaderOverflow() const { return _extended.getOverflow(); }
    unsigned int getExtendedHeaderDataLength() const { return _extended.getLength(); }
    unsigned int getExtendedHeaderDataTRECount() const { return _extended.getCount(); }
    bool getExtendedHeaderData(TaggedRecordExtension& out, unsigned int index) const {
        return _extended.get(out, index);
    }

private:
    friend class NITF;

    enum FieldEnum : unsigned int {
        FHDR,
        CLEVEL,
        STYPE,
        OSTAID,
        FDT,
        FTITLE,
        FSCOP,
        FSCPYS,
        FBKGC,
        ONAME,
        OPHONE,
        NUMX
    };
    static const FieldRow FIELDS[];

    /// In file order.
    enum KindEnum : unsigned int { IMAGE, GRAPHIC, TEXT, DES, RES };

    struct Lengths {
        unsigned int subheader = 0;
        std::uint64_t data = 0;
    };

    unsigned int countOf(KindEnum kind) const {
        return static_cast<unsigned int>(_segments[kind].size());
    }
    Lengths lengthsOf(KindEnum kind, unsigned int index) const {
        return index < countOf(kind) ? _segments[kind][index] : Lengths{};
    }
    /// False when the count or a length would not fit its field.
    bool insertSegmentInformation(KindEnum kind, std::uint64_t subheaderLength,
                                  std::uint64_t dataLength);
    void removeSegmentInformation(KindEnum kind, unsigned int index);
    void clearSegments() { _segments = {}; }

    void resize();
    void write(FieldWriter& out) const;
    void read(FieldReader& in);

    FieldSet _fields;
    std::array<std::vector<Lengths>, 5> _segments;
    ExtensionArea _userDefined;
    ExtensionArea _extended;
};

}  // namespace quarnel::nitf
