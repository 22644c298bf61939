/*
 * Decodes the first picture of a TIFF sample by sample and writes each as a level into the image.
 * codingOf picks the loader for the sample type, Layout tells which channels count, and
 * forEachSample walks the strips or tiles and hands the samples, widened to double, to a callback.
 * Deep pictures take two such passes over the file: findLevels gathers the range of values, then
 * readSamples places the levels derived from it. CIE L*a*b* skips the first pass and is converted
 * to BGR at the end, once all its channels are in place.
 */
#include "core/src/image/files/TiffSamples.h"

#include <opencv2/core.hpp>

#include <charconv>
#include <iterator>
#include <optional>

#include "core/src/image/Planes.h"
#include "core/src/image/files/FreeImageLibrary.h"
#include "core/src/image/files/GreyLevels.h"
#include "core/src/image/files/TiffFile.h"
#include "core/src/image/files/TiffLab.h"

namespace quarnel::imagefiles {
namespace {

// Relies on libtiff having swapped the decoded samples to the byte order of the machine. A double
// holds the values of all types loaded here exactly, 32-bit integers included.
template <typename Value>
double load(const std::uint8_t* row, std::size_t index) {
    return static_cast<double>(
        bytes::load<Value, std::endian::native>(row + index * sizeof(Value)));
}

double loadHalf(const std::uint8_t* row, std::size_t index) {
    return cv::float16_t::fromBits(
        bytes::load<std::uint16_t, std::endian::native>(row + index * sizeof(std::uint16_t)));
}

/// Of samples without bits between them, the highest bit first.
template <unsigned int bits>
double unpack(const std::uint8_t* row, std::size_t index) {
    // The bytes that hold a part of the sample are joined, the bits after it shifted out and those
    // before it masked. With 12 bits, sample 0 ends at bit 12, so bytes 0 and 1 are joined and
    // shifted by 7 - 19 % 8 = 4. Sample 1 ends at bit 24, and bytes 1 and 2 need no shift. Even 15
    // bits touch no more than three bytes, which fit into the value.
    const std::size_t end = (index + 1) * bits;
    std::uint32_t value = 0;
    for (std::size_t byte = index * bits / 8; byte * 8 < end; ++byte)
        value = value << 8 | row[byte];
    return value >> (7 - (end + 7) % 8) & ((1U << bits) - 1);
}

struct Coding {
    std::uint16_t format;
    unsigned int bits;
    SampleKind kind;
    // The index counts samples from the start of the row, not bytes or pixels.
    double (*load)(const std::uint8_t* row, std::size_t index);

    bool isPacked() const { return bits % 8 != 0; }
};

// A format and width that isn't listed makes codingOf return null, and both entry points then give
// up on the file.
constexpr Coding kCodings[] = {
    {SAMPLEFORMAT_UINT, 8, SampleKind::Unsigned, load<std::uint8_t>},
    {SAMPLEFORMAT_UINT, 9, SampleKind::Unsigned, unpack<9>},
    {SAMPLEFORMAT_UINT, 10, SampleKind::Unsigned, unpack<10>},
    {SAMPLEFORMAT_UINT, 11, SampleKind::Unsigned, unpack<11>},
    {SAMPLEFORMAT_UINT, 12, SampleKind::Unsigned, unpack<12>},
    {SAMPLEFORMAT_UINT, 13, SampleKind::Unsigned, unpack<13>},
    {SAMPLEFORMAT_UINT, 14, SampleKind::Unsigned, unpack<14>},
    {SAMPLEFORMAT_UINT, 15, SampleKind::Unsigned, unpack<15>},
    {SAMPLEFORMAT_UINT, 16, SampleKind::Unsigned, load<std::uint16_t>},
    {SAMPLEFORMAT_UINT, 32, SampleKind::Unsigned, load<std::uint32_t>},
    {SAMPLEFORMAT_INT, 8, SampleKind::Signed, load<std::int8_t>},
    {SAMPLEFORMAT_INT, 16, SampleKind::Signed, load<std::int16_t>},
    {SAMPLEFORMAT_INT, 32, SampleKind::Signed, load<std::int32_t>},
    {SAMPLEFORMAT_IEEEFP, 16, SampleKind::Fraction, loadHalf},
    {SAMPLEFORMAT_IEEEFP, 32, SampleKind::Fraction, load<float>},
    {SAMPLEFORMAT_IEEEFP, 64, SampleKind::Fraction, load<double>},
};

/// Whether it takes a look at all samples to know which are black and white.
bool isDeep(const Coding& coding) {
    // Packed samples don't count as deep although they exceed 8 bits: 12 unsigned bits are placed
    // without a first pass, while 16 unsigned or 8 signed bits need one.
    return (coding.bits > 8 && !coding.isPacked()) || coding.kind != SampleKind::Unsigned;
}

// Voids takes samples at or below this bound for no value. It is -128 for 8 signed bits and -32768
// for 16. Fractions use the limit of float even if they are stored as doubles. Unsigned samples
// can't reach -1, so none is lost.
double lowestOf(const Coding& coding) {
    switch (coding.kind) {
        case SampleKind::Signed: return -std::ldexp(1, static_cast<int>(coding.bits) - 1);
        case SampleKind::Fraction: return -std::numeric_limits<float>::max();
        default: return -1;
    }
}

/// Null where the samples are of another kind.
const Coding* codingOf(TIFF* tiff) {
    auto format = field<std::uint16_t>(tiff, TIFFTAG_SAMPLEFORMAT);
    if (format == SAMPLEFORMAT_VOID) format = SAMPLEFORMAT_UINT;
    const auto bits = field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE);
    const auto* coding = std::ranges::find_if(kCodings, [&](const Coding& candidate) {
        return candidate.format == format && candidate.bits == bits;
    });
    return coding == std::end(kCodings) ? nullptr : coding;
}

/// How the samples of a picture lie in its file.
struct Layout {
    // Members are initialised in this order, and isGrey and isLab are computed from photometric,
    // which must therefore stay ahead of them.
    std::uint32_t width, height;
    std::uint16_t photometric;
    unsigned int samples, colors;
    bool isTiled, hasPlanes, isGrey, isLab, hasAlpha;
    bool hasOtherBand;  ///< Such as the near infrared of aerial photographs.

    explicit Layout(TIFF* tiff)
        : width(field<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH)),
          height(field<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH)),
          photometric(field<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC)),
          samples(field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL)),
          isTiled(TIFFIsTiled(tiff)),
          hasPlanes(field<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE),
          isGrey(photometric <= PHOTOMETRIC_MINISBLACK),
          isLab(photometric == PHOTOMETRIC_CIELAB || photometric == PHOTOMETRIC_ICCLAB) {
        colors = isGrey ? 1 : 3;
        // A sample beyond the colours is either alpha or a band to skip. RGB with an unspecified
        // fourth sample has used() 3, with alpha it has 4.
        const std::optional<std::uint16_t> extra = extraSampleOf(tiff);
        hasOtherBand = samples > colors && extra == EXTRASAMPLE_UNSPECIFIED;
        hasAlpha = samples > colors && extra && !hasOtherBand;
    }

    unsigned int used() const { return colors + hasAlpha; }
};

/// Calls `take(x, y, channel, sample)` for all samples that count. False where one cannot be read.
template <typename Take>
bool forEachSample(TIFF* tiff, const Layout& layout, const Coding& coding, Take take) {
    const std::uint32_t rows = field<std::uint32_t>(tiff, TIFFTAG_ROWSPERSTRIP);
    // A strip is treated as a tile as wide as the picture. The rows per strip are clamped because
    // the tag may exceed the height: 2^32 - 1 rows for a picture of 100 give one block of 100.
    const std::uint32_t blockWidth =
        layout.isTiled ? field<std::uint32_t>(tiff, TIFFTAG_TILEWIDTH) : layout.width;
    const std::uint32_t blockHeight = layout.isTiled
                                          ? field<std::uint32_t>(tiff, TIFFTAG_TILELENGTH)
                                          : std::clamp(rows, 1U, layout.height);
    // The step from pixel to pixel within a row, and the number of channels taken at each. RGB
    // with a band to skip steps by 4 and takes 3. With separate planes both are 1, and the outer
    // loop moves on to the next channel.
    const unsigned int together = layout.hasPlanes ? 1 : layout.samples;
    const unsigned int inBlock = layout.hasPlanes ? 1 : layout.used();
    // Rows start on whole bytes: three grey pixels of 12 bits make 36 bits, and (36 + 7) / 8 gives
    // 5 bytes.
    const std::size_t rowLength = (std::size_t{blockWidth} * together * coding.bits + 7) / 8;
    Bytes block(rowLength * blockHeight);
    const auto length = static_cast<tmsize_t>(block.size());

    // With separate planes a channel is delivered for the whole picture before the next one
    // starts, so `take` can't count on getting a pixel's channels together.
    for (unsigned int plane = 0; plane < (layout.hasPlanes ? layout.used() : 1); ++plane) {
        for (std::uint32_t top = 0; top < layout.height; top += blockHeight) {
            for (std::uint32_t left = 0; left < layout.width; left += blockWidth) {
                const auto sample = static_cast<std::uint16_t>(plane);
                const tmsize_t read =
                    layout.isTiled
                        ? TIFFReadEncodedTile(tiff, TIFFComputeTile(tiff, left, top, 0, sample),
                                              block.data(), length)
                        : TIFFReadEncodedStrip(tiff, TIFFComputeStrip(tiff, top, sample),
                                               block.data(), length);
                if (read < 0) return false;
                // Blocks at the right and bottom edges may reach past the picture, and their
                // padding isn't delivered. At a width of 100 with tiles of 64, the second one ends
                // at 64 + min(64, 36) = 100.
                const std::uint32_t right = left + std::min(blockWidth, layout.width - left);
                const std::uint32_t bottom = top + std::min(blockHeight, layout.height - top);
                for (std::uint32_t y = top; y < bottom; ++y) {
                    const std::uint8_t* row = &block[(y - top) * rowLength];
                    std::size_t pixel = 0;
                    for (std::uint32_t x = left; x < right; ++x, pixel += together) {
                        for (unsigned int i = 0; i < inBlock; ++i) {
                            take(x, y, plane + i, coding.load(row, pixel + i));
                        }
                    }
                }
            }
        }
    }
    return true;
}

/// Tells the samples that stand for places without a value.
class Voids {
public:
    Voids(TIFF* tiff, const Coding& coding) : _lowest(lowestOf(coding)) {
        constexpr ttag_t kNoData = 42113;  // of geographic files
        std::uint32_t length = 0;
        const char* text = nullptr;
        // Text that doesn't start with a number leaves the mark at NaN, which equals no sample.
        if (TIFFGetField(tiff, kNoData, &length, &text))
            std::from_chars(text, text + length, _mark);
    }

    bool contain(double sample) const {
        return !std::isfinite(sample) || sample == _mark || sample <= _lowest;
    }

private:
    double _mark = std::numeric_limits<double>::quiet_NaN();
    double _lowest;  ///< Stands for none in terrain models that have no mark.
};

/// How to show a picture of more than eight bits, or with a sign.
std::optional<PictureLevels> findLevels(TIFF* tiff, const Layout& layout, const Coding& coding,
                                        const Voids& voids) {
    SampleRange colors, alpha;
    const auto add = [&](std::uint32_t, std::uint32_t, unsigned int channel, double sample) {
        // Alpha has a range of its own, so that opacity can't shift that of the colours, which
        // share one. Samples without a value stay out: with a mark of -9999, heights from 100 to
        // 900 give just that range.
        SampleRange& range = channel < layout.colors ? colors : alpha;
        if (voids.contain(sample)) return;
        if (coding.kind == SampleKind::Unsigned) {
            range.addUnsigned(static_cast<std::uint32_t>(sample), coding.bits);
        } else {
            range.add(sample);
        }
    };
    if (!forEachSample(tiff, layout, coding, add)) return std::nullopt;
    return PictureLevels(colors, alpha, layout.isGrey, coding.kind, coding.bits);
}

/// Lightness or one of the two colour axes, whose zero becomes 128.
std::uint8_t labLevel(double sample, unsigned int channel, bool isICC, unsigned int bits) {
    const double full = bits == 8 ? 0x100 : 0x10000;
    const bool isLightness = channel == 0;
    const bool isSigned = !isLightness && !isICC;
    // Moves zero to the middle. With 8 bits, -1 becomes 127 whether it was loaded as -1 (plus 128)
    // or as 255 (minus 128). ICC's axes are stored with the offset already.
    if (isSigned) sample += sample < full / 2 ? full / 2 : -full / 2;
    // White is 255, and of 16 bits 0xFFFF or, in the manner of ICC profiles, 0xFF00.
    const double unit = bits == 8 ? 1 : isLightness && !isICC ? 0x101 : 0x100;
    // The cap matters for 16 bits: 0xFFFF / 0x100 rounds to 256, which a byte can't hold.
    return static_cast<std::uint8_t>(std::min(std::round(sample / unit), 255.0));
}

}  // namespace

// False also where the file can't be opened or its samples have no coding, since readSamples would
// fail on those too.
bool needsSampleReader(ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    const Coding* coding = file ? codingOf(file.get()) : nullptr;
    if (!coding) return false;
    const Layout layout(file.get());
    const bool isRGB = layout.photometric == PHOTOMETRIC_RGB;
    // FreeImage takes any fourth band for alpha.
    return layout.isLab || (coding->isPacked() && (layout.isGrey || isRGB)) ||
           (layout.isGrey && (isDeep(*coding) || layout.samples == 2)) ||
           (layout.hasPlanes && layout.isTiled && (layout.isGrey || isRGB)) ||
           (layout.hasOtherBand && isRGB);
}

// After a failure the image may already have its new size and some of the pixels, as reading can
// break off halfway. A failed first pass leaves it as it was.
bool readSamples(Image& image, ByteSpan tiff, Image::ColorSpaceEnum greySpace) {
    const QuietTiffScope quiet;
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    const Coding* coding = file ? codingOf(file.get()) : nullptr;
    if (!coding) return false;
    const Layout layout(file.get());
    const Voids voids(file.get(), *coding);

    // Empty ranges serve the pictures that need no first pass. Deep L*a*b* is among them, because
    // labLevel scales by fixed units.
    std::optional<PictureLevels> levels(std::in_place, SampleRange(), SampleRange(), false,
                                        coding->kind, coding->bits);
    if (isDeep(*coding) && !layout.isLab) levels = findLevels(file.get(), layout, *coding, voids);
    if (!levels || !image.setParameters({layout.width, layout.height},
                                        layout.hasAlpha ? Image::BGRA32
                                        : layout.isGrey ? greySpace
                                                        : Image::BGR24,
                                        Image::TOP_LEFT)) {
        return false;
    }

    // XOR with 255 turns a level round, 10 into 245. Samples without a value are exempt and come
    // out black either way.
    const int inversion = layout.photometric == PHOTOMETRIC_MINISWHITE ? 255 : 0;
    const bool isICC = layout.photometric == PHOTOMETRIC_ICCLAB;
    // Leaves the fourth byte of `BGRA32` to the alpha channel, which is placed on its own.
    const unsigned int greyBytes = std::min(image.getBytesPerPixel(), 3U);
    const auto place = [&](std::uint32_t x, std::uint32_t y, unsigned int channel, double sample) {
        unsigned char* pixel = planes::at(image, x, y);
        if (channel == layout.colors) {
            pixel[3] = levels->alpha(sample);
        } else if (layout.isGrey) {
            std::fill_n(pixel, greyBytes,
                        voids.contain(sample) ? 0 : levels->colors(sample) ^ inversion);
        } else {
            // Channel 0 goes to byte 2, so red, green and blue end up as BGR. Lightness and the
            // two axes take the same places until the conversion.
            pixel[2 - channel] = layout.isLab ? labLevel(sample, channel, isICC, coding->bits)
                                              : levels->colors(sample);
        }
    };
    // An error that libtiff reported counts as a failure even if no read returned a negative
    // length.
    if (!forEachSample(file.get(), layout, *coding, place) || quiet.hasSeenError()) return false;
    if (layout.isLab) convertLabToBGR(image, whiteOf(file.get()));
    return true;
}

}  // namespace quarnel::imagefiles
