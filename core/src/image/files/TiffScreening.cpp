/*
 * Judges a TIFF by its tags, without decoding pixels, before anything larger is allocated for it.
 * isLoadableTiff checks the layout and size of the first picture and follows its chain of
 * thumbnails, while lacksPixels compares the extent of each strip or tile with the length of the
 * file. Each opens the file anew, so they can be called in either order.
 */
#include "core/src/image/files/TiffScreening.h"

#include <algorithm>

#include "core/src/image/files/TiffFile.h"

namespace quarnel::imagefiles {
namespace {

/// A blank page that is coded as a fax takes next to nothing.
constexpr std::uint64_t kPixelsOfPage = 1 << 25;
/// Deflate expands a byte into at most 1032 (RFC 1951: 258 bytes for two bits).
constexpr std::uint64_t kMaxExpansion = 1032;

struct ColorModel {
    std::uint16_t photometric;
    unsigned int fewestSamples;
    unsigned int mostSamples;
};

// The counts include extra samples such as alpha, hence up to 4 for grey and RGB. A photometric
// value that isn't listed is refused.
constexpr ColorModel kColorModels[] = {
    {PHOTOMETRIC_MINISWHITE, 1, 4}, {PHOTOMETRIC_MINISBLACK, 1, 4}, {PHOTOMETRIC_PALETTE, 1, 2},
    {PHOTOMETRIC_RGB, 3, 4},        {PHOTOMETRIC_SEPARATED, 4, 4},  {PHOTOMETRIC_YCBCR, 3, 3},
    {PHOTOMETRIC_CIELAB, 3, 3},     {PHOTOMETRIC_ICCLAB, 3, 3},
};

bool hasLoadableLayout(TIFF* tiff) {
    const unsigned int samples = field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL);
    const unsigned int bits = field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE);
    const ColorModel* model = std::ranges::find(
        kColorModels, field<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC), &ColorModel::photometric);
    if (model == std::end(kColorModels) || samples < model->fewestSamples ||
        samples > model->mostSamples) {
        return false;
    }
    // A single sample may have any format. Below 8 bits it must be declared contiguous, though
    // separate planes would mean the same for one sample.
    if (samples == 1) {
        return bits >= 8 || field<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG;
    }
    const auto format = field<std::uint16_t>(tiff, TIFFTAG_SAMPLEFORMAT);
    return (bits == 8 || bits == 16) &&
           (format == SAMPLEFORMAT_UINT || format == SAMPLEFORMAT_VOID);
}

/// Grey or colours without bits between the samples, which never reach FreeImage.
bool hasPackedSamples(TIFF* tiff) {
    const unsigned int bits = field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE);
    const unsigned int samples = field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL);
    const auto format = field<std::uint16_t>(tiff, TIFFTAG_SAMPLEFORMAT);
    const auto photometric = field<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC);
    // The comparison admits both kinds of grey and RGB, whose values are 0 to 2, and shuts out
    // palettes, which are 3.
    return bits > 8 && bits < 16 && photometric <= PHOTOMETRIC_RGB &&
           samples >= (photometric == PHOTOMETRIC_RGB ? 3 : 1) && samples <= 4 &&
           (format == SAMPLEFORMAT_UINT || format == SAMPLEFORMAT_VOID);
}

bool hasPlausibleSize(TIFF* tiff, std::size_t fileLength) {
    const std::uint64_t bits = field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL) *
                               field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE);
    // The second figure is the number of pixels that one byte of the file may stand for: 1032 * 8
    // / 24 = 344 for 24-bit colour, 8256 for one bit. At least one bit is assumed, to avoid a
    // division by zero.
    const PixelBudget budget{kPixelsOfPage, kMaxExpansion * 8 / std::max<std::uint64_t>(bits, 1)};
    const auto fits = [&](ttag_t width, ttag_t height) {
        return budget.allows(field<std::uint32_t>(tiff, width), field<std::uint32_t>(tiff, height),
                             fileLength);
    };
    // Tiles are checked as well because they are decoded whole: a tiny picture can declare an
    // enormous tile.
    return fits(TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH) &&
           fits(TIFFTAG_TILEWIDTH, TIFFTAG_TILELENGTH);
}

/// The most bytes that a strip or tile can need, since some writers overstate the last strip's.
std::uint64_t mostBytesOf(TIFF* tiff, std::uint32_t index) {
    // Compressed data has no such bound, so the declared length stands.
    if (field<std::uint16_t>(tiff, TIFFTAG_COMPRESSION) != COMPRESSION_NONE) return UINT64_MAX;
    if (TIFFIsTiled(tiff)) return TIFFTileSize64(tiff);
    const std::uint32_t height = std::max(field<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH), 1U);
    const std::uint32_t rows =
        std::clamp(field<std::uint32_t>(tiff, TIFFTAG_ROWSPERSTRIP), 1U, height);
    // With 100 rows in strips of 30 there are 4 strips, and the last has 100 - 3 * 30 = 10 rows.
    // The remainder restarts the count in each plane, so strip 7 is a last one too. Clamping the
    // rows beforehand rules out a division by zero.
    const std::uint32_t stripsInPlane = (height - 1) / rows + 1;
    return TIFFVStripSize64(tiff, std::min(rows, height - index % stripsInPlane * rows));
}

}  // namespace

bool isLoadableTiff(ByteSpan file) {
    TiffInput input{file};
    const TiffFile tiff = openTiff(input);
    if (!tiff) return false;
    if (hasPackedSamples(tiff.get())) return hasPlausibleSize(tiff.get(), file.size());
    // A picture's first sub-directory is loaded with it, as its thumbnail, and so on down.
    constexpr int kDeepestThumbnail = 3;
    // Each level must pass the same checks. The limit also ends a chain that leads back to itself:
    // a sub-directory below the third thumbnail makes the file unloadable.
    for (int depth = 0; depth <= kDeepestThumbnail; ++depth) {
        if (!hasLoadableLayout(tiff.get()) || !hasPlausibleSize(tiff.get(), file.size())) {
            return false;
        }
        std::uint16_t count = 0;
        const toff_t* offsets = nullptr;
        if (!TIFFGetField(tiff.get(), TIFFTAG_SUBIFD, &count, &offsets) || count == 0) return true;
        if (!TIFFSetSubDirectory(tiff.get(), offsets[0])) return false;
    }
    return false;
}

// False for a file that can't be opened, so it doesn't vouch for the file.
bool lacksPixels(ByteSpan file) {
    TiffInput input{file};
    const TiffFile tiff = openTiff(input);
    if (!tiff) return false;
    const std::uint32_t count =
        TIFFIsTiled(tiff.get()) ? TIFFNumberOfTiles(tiff.get()) : TIFFNumberOfStrips(tiff.get());
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint64_t start = TIFFGetStrileOffset(tiff.get(), i);
        const std::uint64_t length = std::min<std::uint64_t>(TIFFGetStrileByteCount(tiff.get(), i),
                                                             mostBytesOf(tiff.get(), i));
        // Comparing the start first keeps the subtraction from wrapping, and no sum can overflow.
        // In a file of 1000 bytes, 200 bytes from 900 on exceed the 100 that are left.
        if (start > file.size() || length > file.size() - start) return true;
    }
    return false;
}

}  // namespace quarnel::imagefiles
