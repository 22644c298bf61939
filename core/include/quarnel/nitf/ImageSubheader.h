#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "quarnel/image/Image.h"
#include "quarnel/nitf/Subheader.h"

namespace quarnel::nitf {

/// The subheader of an image segment. At first it has the bands B, G and R, and the present time in
/// UTC as its date.
///
/// It has two forms in a file. The standard's has NLUTS tables of NELUT bytes for a band, and no
/// COMRAT after the compression "NM"; this library's has one table whatever NLUTS says, and that
/// COMRAT. Both are read. A subheader keeps the form in which it came, and a new one has the
/// second.
class QUARNEL_API ImageSubheader : public Subheader {
public:
    enum HeaderTypeEnum : unsigned int { USER_DEFINED_IMAGE_DATA = 0, EXTENDED_SUBHEADER_DATA = 1 };
    enum JPEGColorFormatEnum : unsigned int { MONOCHROME = 0, RGB = 1, YCBCR601 = 2 };

    ImageSubheader();

    /// IID1: at most 10 characters.
    bool setImageID1(const std::string& text) { return _fields.set(IID1, text); }
    std::string getImageID1() const { return _fields.getText(IID1); }
    /// IDATIM: exactly 14 characters.
    bool setImageDateAndTime(const std::string& text) { return _fields.set(IDATIM, text); }
    std::string getImageDateAndTime() const { return _fields.getText(IDATIM); }
    /// TGTID: exactly 17 characters.
    bool setTargetID(const std::string& text) { return _fields.set(TGTID, text); }
    std::string getTargetID() const { return _fields.getText(TGTID); }
    /// IID2: at most 80 characters.
    bool setImageID2(const std::string& text) { return _fields.set(IID2, text); }
    std::string getImageID2() const { return _fields.getText(IID2); }
    /// ISORCE: at most 42 characters.
    bool setImageSource(const std::string& text) { return _fields.set(ISORCE, text); }
    std::string getImageSource() const { return _fields.getText(ISORCE); }
    /// NROWS: 1 to 99999999.
    bool setNumberOfSignificantRowsInImage(unsigned int value) { return _fields.set(NROWS, value); }
    unsigned int getNumberOfSignificantRowsInImage() const { return _fields.getNumber(NROWS); }
    /// NCOLS: 1 to 99999999.
    bool setNumberOfSignificantColumnsInImage(unsigned int value) {
        return _fields.set(NCOLS, value);
    }
    unsigned int getNumberOfSignificantColumnsInImage() const { return _fields.getNumber(NCOLS); }
    /// PVTYPE: INT, B, SI, R or C.
    bool setPixelValueType(const std::string& text) { return _fields.set(PVTYPE, text); }
    std::string getPixelValueType() const { return _fields.getText(PVTYPE); }
    /// IREP: MONO, RGB, RGB/LUT, MULTI, NODISPLY, NVECTOR, POLAR, VPH or YCbCr601.
    bool setImageRepresentation(const std::string& text) { return _fields.set(IREP, text); }
    std::string getImageRepresentation() const { return _fields.getText(IREP); }
    /// ICAT: at most 8 characters.
    bool setImageCategory(const std::string& text) { return _fields.set(ICAT, text); }
    std::string getImageCategory() const { return _fields.getText(ICAT); }
    /// ABPP: 1 to 96.
    bool setActualBitsPerPixelPerBand(unsigned int value) { return _fields.set(ABPP, value); }
    unsigned int getActualBitsPerPixelPerBand() const { return _fields.getNumber(ABPP); }
    /// PJUST: R or L.
    bool setPixelJustification(const std::string& text) { return _fields.set(PJUST, text); }
    std::string getPixelJustification() const { return _fields.getText(PJUST); }
    /// ICORDS: U, G, N, S, D or empty.
    bool setImageCoordinateSystem(const std::string& text) { return _fields.set(ICORDS, text); }
    std::string getImageCoordinateSystem() const { return _fields.getText(ICORDS); }
    /// NICOM: 0 to 9.
    bool setNumberOfImageComments(unsigned int value) { return _fields.set(NICOM, value); }
    unsigned int getNumberOfImageComments() const { return _fields.getNumber(NICOM); }
    /// IC: NC, NM, C1, C3, C4, C5, C6, C7, C8, I1, M1, M3, M4, M5, M6, M7 or M8.
    bool setImageCompression(const std::string& text) { return _fields.set(IC, text); }
    std::string getImageCompression() const { return _fields.getText(IC); }
    /// COMRAT: at most 4 characters.
    bool setCompressionRateCode(const std::string& text) { return _fields.set(COMRAT, text); }
    std::string getCompressionRateCode() const { return _fields.getText(COMRAT); }
    /// ISYNC: 0 to 9.
    bool setImageSyncCode(unsigned int value) { return _fields.set(ISYNC, value); }
    unsigned int getImageSyncCode() const { return _fields.getNumber(ISYNC); }
    /// IMODE: B, P, R or S.
    bool setImageMode(const std::string& text) { return _fields.set(IMODE, text); }
    std::string getImageMode() const { return _fields.getText(IMODE); }
    /// NBPR: 1 to 9999.
    bool setNumberOfBlocksPerRow(unsigned int value) { return _fields.set(NBPR, value); }
    unsigned int getNumberOfBlocksPerRow() const { return _fields.getNumber(NBPR); }
    /// NBPC: 1 to 9999.
    bool setNumberOfBlocksPerColumn(unsigned int value) { return _fields.set(NBPC, value); }
    unsigned int getNumberOfBlocksPerColumn() const { return _fields.getNumber(NBPC); }
    /// NPPBH: 0 to 8192.
    bool setNumberOfPixelsPerBlockHorizontal(unsigned int value) {
        return _fields.set(NPPBH, value);
    }
    unsigned int getNumberOfPixelsPerBlockHorizontal() const { return _fields.getNumber(NPPBH); }
    /// NPPBV: 0 to 8192.
    bool setNumberOfPixelsPerBlockVertical(unsigned int value) { return _fields.set(NPPBV, value); }
    unsigned int getNumberOfPixelsPerBlockVertical() const { return _fields.getNumber(NPPBV); }
    /// NBPP: 1 to 96.
    bool setNumberOfBitsPerPixelPerBand(unsigned int value) { return _fields.set(NBPP, value); }
    unsigned int getNumberOfBitsPerPixelPerBand() const { return _fields.getNumber(NBPP); }
    /// IDLVL: 1 to 999.
    bool setDisplayLevel(unsigned int value) { return _fields.set(IDLVL, value); }
    unsigned int getDisplayLevel() const { return _fields.getNumber(IDLVL); }
    /// IALVL: 0 to 998.
    bool setAttachmentLevel(unsigned int value) { return _fields.set(IALVL, value); }
    unsigned int getAttachementLevel() const { return _fields.getNumber(IALVL); }
    /// IMAG: at most 4 characters.
    bool setImageMagnification(const std::string& text) { return _fields.set(IMAG, text); }
    std::string getImageMagnification() const { return _fields.getText(IMAG); }
    /// ILOC: each -9999 to 99999. The text is the ten characters of the file.
    bool setImageLocation(int row, int column) {
        return _fields.setLocation(ILOC_ROW, row, column);
    }
    void getImageLocation(int& row, int& column) const {
        _fields.getLocation(ILOC_ROW, row, column);
    }
    std::string getImageLocation() const { return _fields.getLocation(ILOC_ROW); }
    /// ICOM: `index` is 0 to 8, and the text at most 80 characters. The number of comments stays.
    bool setImageComment(unsigned int index, const std::string& text);
    std::string getImageComment(unsigned int index) const;

    /// IGEOLO, which any coordinate system but a blank one needs: four corners of 15 characters,
    /// clockwise from the first row's first column.
    bool setImageGeographicLocation(const std::string& first, const std::string& second,
                                    const std::string& third, const std::string& fourth);
    void getImageGeographicLocation(std::string& first, std::string& second, std::string& third,
                                    std::string& fourth) const;
    std::string getImageGeographicLocation() const;
    /// A corner for the coordinate system "G": 12.5 and -77.25 give "123000N0771500W". Seconds are
    /// truncated.
    static std::string convert(double latitude, double longitude);

    // ---- Bands, counted from 0 ----

    /// NBANDS: 1 to 9. The bands that remain keep their fields.
    bool setNumberOfBands(unsigned int count);
    /// 0 in a file with more than nine.
    unsigned int getNumberOfBands() const { return _fields.getNumber(NBANDS); }
    /// XBANDS: 10 to 99999. It counts only while NBANDS is 0.
    bool setNumberOfMultiSpectralBands(unsigned int count);
    unsigned int getNumberOfMultiSpectralBands() const { return _fields.getNumber(XBANDS); }

    /// IREPBAND: at most 2 characters.
    bool setBandRepresentation(unsigned int band, const std::string& text) {
        return band < _bands.size() && _bands[band].fields.set(IREPBAND, text);
    }
    std::string getBandRepresentation(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getText(IREPBAND) : "";
    }
    /// ISUBCAT: at most 6 characters.
    bool setBandSubcategory(unsigned int band, const std::string& text) {
        return band < _bands.size() && _bands[band].fields.set(ISUBCAT, text);
    }
    std::string getBandSubcategory(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getText(ISUBCAT) : "";
    }
    /// IFC: exactly 1 character.
    bool setBandImageFilterCondition(unsigned int band, const std::string& text) {
        return band < _bands.size() && _bands[band].fields.set(IFC, text);
    }
    std::string getBandImageFilterCondition(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getText(IFC) : "";
    }
    /// IMFLT: exactly 3 characters.
    bool setBandStandardImageFilterCode(unsigned int band, const std::string& text) {
        return band < _bands.size() && _bands[band].fields.set(IMFLT, text);
    }
    std::string getBandStandardImageFilterCode(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getText(IMFLT) : "";
    }
    /// NLUTS: 0 to 4.
    bool setBandNumberOfLUTS(unsigned int band, unsigned int value) {
        return band < _bands.size() && _bands[band].fields.set(NLUTS, value);
    }
    unsigned int getBandNumberOfLUTS(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getNumber(NLUTS) : 0;
    }
    /// NELUT: 1 to 65536.
    bool setBandNumberOfLUTEntries(unsigned int band, unsigned int value) {
        return band < _bands.size() && _bands[band].fields.set(NELUT, value);
    }
    unsigned int getBandNumberOfLUTEntries(unsigned int band) const {
        return band < _bands.size() ? _bands[band].fields.getNumber(NELUT) : 0;
    }
    /// LUTD: NELUT bytes, or all NLUTS tables one after the other in the standard's form.
    bool setBandDataOfTheLUT(unsigned int band, const std::vector<unsigned char>& data);
    std::vector<unsigned char> getBandDataOfTheLUT(unsigned int band) const;

    // ---- Extensions ----

    /// Stores a copy. An area holds 99,999 bytes, its overflow field included.
    StatusEnum insert(const TaggedRecordExtension* extension, HeaderTypeEnum area);
    /// These behave like the members of `Subheader` for the other area.
    bool setUserDefinedOverflow(unsigned int segment) { return _userDefined.setOverflow(segment); }
    unsigned int getUserDefinedOverflow() const { return _userDefined.getOverflow(); }
    unsigned int getUserDefinedImageDataLength() const { return _userDefined.getLength(); }
    unsigned int getUserDefinedImageDataTRECount() const { return _userDefined.getCount(); }
    bool getUserDefinedImageData(TaggedRecordExtension& out, unsigned int index) const {
        return _userDefined.get(out, index);
    }

    /// Appends a baseline JPEG stream with NITF's application segment in place of JFIF's.
    static bool writeJPEG(Buffer& out, const Image& image, Image::JPEGQualityEnum quality);

private:
    template <class>
    friend struct Segment;
    friend struct ImageSegment;

    enum FieldEnum : unsigned int {
        IM,
        IID1,
        IDATIM,
        TGTID,
        IID2,
        ISORCE,
        NROWS,
        NCOLS,
        PVTYPE,
        IREP,
        ICAT,
        ABPP,
        PJUST,
        ICORDS,
        IGEOLO1,
        IGEOLO2,
        IGEOLO3,
        IGEOLO4,
        NICOM,
        ICOM1,
        ICOM2,
        ICOM3,
        ICOM4,
        ICOM5,
        ICOM6,
        ICOM7,
        ICOM8,
        ICOM9,
        IC,
        COMRAT,
        NBANDS,
        XBANDS,
        ISYNC,
        IMODE,
        NBPR,
        NBPC,
        NPPBH,
        NPPBV,
        NBPP,
        IDLVL,
        IALVL,
        ILOC_ROW,
        ILOC_COLUMN,
        IMAG
    };
    static const FieldRow FIELDS[];

    enum BandFieldEnum : unsigned int { IREPBAND, ISUBCAT, IFC, IMFLT, NLUTS, NELUT };
    static const FieldRow BAND_FIELDS[];

    struct Band {
        Band();

        FieldSet fields;
        std::vector<unsigned char> tables;
    };

    /// Describes one block of that size, or is false.
    bool setSize(unsigned int width, unsigned int height);
    void setColorFormat(Image::ColorSpaceEnum colorSpace);
    void setColorFormat(JPEGColorFormatEnum format);
    void setBands(const std::string& representation, const std::vector<std::string>& bands);
    /// NBANDS or XBANDS.
    unsigned int countBands() const;

    bool hasRateCode() const;
    /// What NLUTS and NELUT call for.
    std::size_t tablesLength(const Band& band) const;

    void resize();
    void write(FieldWriter& out) const;
    /// `in` must end with the subheader, which is what tells the forms apart.
    void read(FieldReader& in);
    void readInPresentForm(FieldReader& in);

    FieldSet _fields;
    std::vector<Band> _bands;
    ExtensionArea _userDefined;
    bool _hasStandardForm = false;
};

}  // namespace quarnel::nitf
