// The members of `ImageSubheader` that describe the bands and the pixels.

#include "quarnel/nitf/ImageSubheader.h"

namespace quarnel::nitf {

// NBANDS has a single digit, so 0 there means that the number of bands is in XBANDS, which starts
// at 10.
unsigned int ImageSubheader::countBands() const {
    return getNumberOfBands() != 0 ? getNumberOfBands() : getNumberOfMultiSpectralBands();
}

bool ImageSubheader::setNumberOfBands(unsigned int count) {
    if (!_fields.set(NBANDS, count)) return false;
    // Existing bands keep their fields and tables; only those beyond the new count are dropped,
    // and added ones start with default values.
    _bands.resize(countBands());
    return true;
}

bool ImageSubheader::setNumberOfMultiSpectralBands(unsigned int count) {
    if (!_fields.set(XBANDS, count)) return false;
    // The size follows countBands(), so XBANDS has no effect on it while NBANDS is not 0.
    _bands.resize(countBands());
    return true;
}

std::size_t ImageSubheader::tablesLength(const Band& band) const {
    const std::size_t tables = band.fields.getNumber(NLUTS);
    // The standard form holds every table, the other form just one. With NLUTS 3 and NELUT 256
    // that is 768 bytes against 256. Without tables the length is 0 in both.
    return (_hasStandardForm || tables == 0 ? tables : 1) * band.fields.getNumber(NELUT);
}

// The data must have exactly the length that follows from the band's present fields, so the
// numbers of tables and entries have to be set beforehand.
bool ImageSubheader::setBandDataOfTheLUT(unsigned int band,
                                         const std::vector<unsigned char>& data) {
    if (band >= _bands.size()) return false;
    const std::size_t length =
        _hasStandardForm ? tablesLength(_bands[band]) : getBandNumberOfLUTEntries(band);
    if (data.size() != length) return false;
    _bands[band].tables = data;
    return true;
}

std::vector<unsigned char> ImageSubheader::getBandDataOfTheLUT(unsigned int band) const {
    return band < _bands.size() ? _bands[band].tables : std::vector<unsigned char>();
}

bool ImageSubheader::setSize(unsigned int width, unsigned int height) {
    // MIL-STD-2500C writes 0000 for a single block that is larger than the field allows.
    if (!_fields.set(NPPBH, width)) _fields.store(NPPBH, 0);
    if (!_fields.set(NPPBV, height)) _fields.store(NPPBV, 0);
    // The image is treated as one single block, whatever its size.
    _fields.store(NBPR, 1);
    _fields.store(NBPC, 1);
    // Only the image's own size decides the result. A width of 10000 exceeds the 8192 that NPPBH
    // can hold, so NPPBH becomes 0, but the width is still accepted in NCOLS.
    return _fields.set(NCOLS, width) && _fields.set(NROWS, height);
}

// The bands are named in the order of the color space's channels, so BGR24 starts with B. Formats
// with a fourth channel are declared as MULTI, with M for alpha and a space for an unused channel.
// Other color spaces leave the header as it is.
void ImageSubheader::setColorFormat(Image::ColorSpaceEnum colorSpace) {
    switch (colorSpace) {
        case Image::RGB24: return setBands("RGB", {"R", "G", "B"});
        case Image::RGB32: return setBands("MULTI", {"R", "G", "B", " "});
        case Image::RGBA32: return setBands("MULTI", {"R", "G", "B", "M"});
        case Image::BGR24: return setBands("RGB", {"B", "G", "R"});
        case Image::BGR32: return setBands("MULTI", {"B", "G", "R", " "});
        case Image::BGRA32: return setBands("MULTI", {"B", "G", "R", "M"});
        case Image::GREYSCALE: return setBands("MONO", {" "});
        default: return;
    }
}

void ImageSubheader::setColorFormat(JPEGColorFormatEnum format) {
    switch (format) {
        case MONOCHROME: return setColorFormat(Image::GREYSCALE);
        case RGB: return setColorFormat(Image::RGB24);
        case YCBCR601: return setBands("YCbCr601", {"Y", "Cb", "Cr"});
    }
}

void ImageSubheader::setBands(const std::string& representation,
                              const std::vector<std::string>& bands) {
    setImageRepresentation(representation);
    // Has to come first: the loop below needs an entry in `_bands` for each name.
    setNumberOfBands(static_cast<unsigned int>(bands.size()));
    for (unsigned int band = 0; band < bands.size(); ++band) {
        setBandRepresentation(band, bands[band]);
        // A look-up table would colour pixels that it was not made for.
        _bands[band].fields.store(NLUTS, 0);
        _bands[band].fields.store(NELUT, 0);
        _bands[band].tables.clear();
    }
    // The number of bands and their tables have changed, so the lengths are worked out anew.
    resize();
}

}  // namespace quarnel::nitf
