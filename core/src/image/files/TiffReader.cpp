/*
 * Decodes the first picture of a TIFF into an `Image`, or tells its size without decoding it.
 * `Layout` reads the fields and decides whether the picture can be read and its size is plausible.
 * `Samples` then decodes the strips or tiles, `Tones` makes bytes of raw samples, and `readTiff`
 * puts these into rows. They are built in this order, since `Tones` may need all samples to find
 * their range, and both keep a reference to the `Layout`. YCbCr leaves this path early, for
 * libtiff's own conversion.
 */
#include "core/src/image/files/TiffReader.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <opencv2/core.hpp>

#include "core/src/image/Planes.h"
#include "core/src/image/files/TiffFile.h"
#include "core/src/image/files/TiffLab.h"

namespace quarnel::imagefiles {
namespace {

/// A field of the current directory; its default, or else 0, where it is absent.
template <typename Value>
Value field(TIFF* tiff, ttag_t tag) {
    // libtiff writes through an untyped pointer, so `Value` has to be exactly the type it keeps
    // for the tag, such as 32 bits for the width and 16 for the number of samples.
    Value value = 0;
    TIFFGetFieldDefaulted(tiff, tag, &value);
    return value;
}

/// Where the file does not say, 0 is black; but white in a fax, whose codecs alone have a mode.
std::uint16_t photometricOf(TIFF* tiff) {
    std::uint16_t photometric = 0;
    int faxMode = 0;
    if (TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric)) return photometric;
    return TIFFGetField(tiff, TIFFTAG_FAXMODE, &faxMode) ? PHOTOMETRIC_MINISWHITE
                                                         : PHOTOMETRIC_MINISBLACK;
}

enum class SampleKind { Unsigned, Signed, Fraction };

/// What the samples of a picture mean, and how they lie in blocks, which are strips or tiles.
struct Layout {
    // Members are initialised in the order of declaration, and some build on others: `kind` needs
    // `format`, and `isGrey` needs `photometric`.
    std::uint32_t width, height;
    std::uint16_t photometric, format, bits, samples, extra = EXTRASAMPLE_UNASSALPHA;
    SampleKind kind;
    bool isTiled, hasPlanes, isGrey, isPalette, isInk, isLab, isStretched, hasAlpha;
    unsigned int colors;
    std::size_t blocks, blockWidth, blockHeight, rowLength;

    explicit Layout(TIFF* tiff)
        : width(field<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH)),
          height(field<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH)),
          photometric(photometricOf(tiff)),
          format(field<std::uint16_t>(tiff, TIFFTAG_SAMPLEFORMAT)),
          bits(field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE)),
          samples(field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL)),
          kind(format == SAMPLEFORMAT_INT      ? SampleKind::Signed
               : format == SAMPLEFORMAT_IEEEFP ? SampleKind::Fraction
                                               : SampleKind::Unsigned),
          isTiled(TIFFIsTiled(tiff)),
          hasPlanes(field<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE),
          isGrey(photometric <= PHOTOMETRIC_MINISBLACK),
          isPalette(photometric == PHOTOMETRIC_PALETTE),
          isInk(photometric == PHOTOMETRIC_SEPARATED),
          isLab(photometric == PHOTOMETRIC_CIELAB || photometric == PHOTOMETRIC_ICCLAB) {
        // From the least sample, which becomes black, to the greatest.
        isStretched = isGrey && (kind != SampleKind::Unsigned || bits >= 16);
        // Samples that make up the colour, without extra ones. The index into a palette counts as
        // one.
        colors = isGrey || isPalette ? 1 : isInk ? 4 : 3;
        std::uint16_t count = 0;
        const std::uint16_t* meanings = nullptr;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &meanings);
        // Without this field `extra` stays at unmultiplied alpha, so a fourth sample that the file
        // does not explain counts as alpha in an RGB picture.
        if (count > 0) extra = meanings[0];
        // Else it is a band such as the near infrared of aerial photographs.
        hasAlpha = samples > colors && extra != EXTRASAMPLE_UNSPECIFIED;

        // With separate planes, libtiff's number covers the blocks of all planes.
        blocks = isTiled ? TIFFNumberOfTiles(tiff) : TIFFNumberOfStrips(tiff);
        blockWidth = isTiled ? field<std::uint32_t>(tiff, TIFFTAG_TILEWIDTH) : width;
        // A file without this field counts as a single strip with a practically endless number of
        // rows, so the height has to limit it.
        blockHeight = isTiled ? field<std::uint32_t>(tiff, TIFFTAG_TILELENGTH)
                              : std::min(field<std::uint32_t>(tiff, TIFFTAG_ROWSPERSTRIP), height);
        // Rows start at whole bytes: 10 pixels of one bit take (10 + 7) / 8 = 2 bytes. In separate
        // planes a row holds one sample per pixel.
        rowLength = (blockWidth * (hasPlanes ? 1 : samples) * bits + 7) / 8;
    }

    bool isReadable() const {
        // A lone grey sample may be signed, a fraction or deep. All other pictures need unsigned
        // samples of up to 16 bits, and `unpack` and the tables of `Tones` rely on that. A depth
        // of 0 bits passes here, but makes `rowLength` 0, which `fits` refuses.
        if (isGrey && samples == 1 && format <= SAMPLEFORMAT_VOID) {
            return kind == SampleKind::Fraction ? bits == 16 || bits == 32 || bits == 64
                                                : bits <= 16 || bits == 32;
        }
        const bool isKnown = photometric <= PHOTOMETRIC_PALETTE || isInk || isLab ||
                             photometric == PHOTOMETRIC_YCBCR;
        return isKnown && (format == SAMPLEFORMAT_UINT || format == SAMPLEFORMAT_VOID) &&
               samples >= colors && samples <= 4 &&
               (isPalette ? bits <= 8 : bits >= 8 && bits <= 16);
    }

    /// Whether a file of that length can plausibly hold so many samples.
    bool fits(std::uint64_t fileLength) const {
        constexpr std::uint64_t kPixelsOfPage = 1 << 25;  // A blank fax takes next to nothing.
        // Deflate expands a byte into at most 1032 (RFC 1951: 258 bytes for two bits).
        constexpr std::uint64_t kMaxExpansion = 1032;
        // Picture of one bit: 4194304 bytes are allowed, plus 1032 for each byte of the file.
        // Dividing by one factor after the other avoids their product, which could overflow. A
        // factor of 0 refuses the picture.
        std::uint64_t most = kPixelsOfPage * samples * bits / 8 + kMaxExpansion * fileLength;
        for (const std::size_t factor : {rowLength, blockHeight, blocks})
            most = factor == 0 ? 0 : most / factor;
        return most > 0;
    }

    /// Where byte `i` of a pixel (blue, green, red, and alpha or black ink) comes from.
    unsigned int channelOf(unsigned int i) const {
        // Byte 3 is sample 1 for grey with alpha and sample 3 for RGB. Ink has four colours, of
        // which black is sample 3 as well. Byte 0 of an RGB picture is sample 2, blue.
        return i == 3 ? std::min(colors, 3U) : colors == 1 ? 0 : 2 - i;
    }
};

/// The samples of a picture, all decoded.
class Samples {
public:
    // Gives each block the same room, so that its number alone tells where it starts, even if the
    // last strip has fewer rows.
    Samples(TIFF* tiff, const Layout& layout)
        : _tiff(tiff),
          _layout(layout),
          _blockLength(layout.rowLength * layout.blockHeight),
          _bytes(layout.blocks * _blockLength + kLookAhead) {
        const auto read = layout.isTiled ? TIFFReadEncodedTile : TIFFReadEncodedStrip;
        // Stops at the first block that cannot be decoded. The caller has to ask `areWhole` before
        // it uses any sample.
        for (std::uint32_t i = 0; i < layout.blocks && _areWhole; ++i) {
            _areWhole =
                read(tiff, i, &_bytes[i * _blockLength], static_cast<tmsize_t>(_blockLength)) >= 0;
        }
    }

    bool areWhole() const { return _areWhole; }

    /// Calls `take(bits)` for one sample of each pixel in row `y`, from left to right.
    template <typename Take>
    void forEach(std::uint32_t y, unsigned int channel, Take take) const {
        const Layout& in = _layout;
        const auto plane = static_cast<std::uint16_t>(in.hasPlanes ? channel : 0);
        const std::size_t block =
            in.isTiled ? TIFFComputeTile(_tiff, 0, y, 0, plane) : TIFFComputeStrip(_tiff, y, plane);
        const std::uint8_t* row = &_bytes[block * _blockLength + y % in.blockHeight * in.rowLength];
        // Indices of samples within a row. For channel 2 of four interleaved samples they are 2,
        // 6, 10 and so on; a separate plane holds nothing but its channel.
        const std::size_t first = in.hasPlanes ? 0 : channel;
        const std::size_t step = in.hasPlanes ? 1 : in.samples;
        // The next tile to the right is the next block, so the same row lies one block length
        // further. At a width of 100 and tiles of 64, the second round takes the remaining 36
        // pixels and leaves out the padding. A strip is as wide as the picture and needs one
        // round.
        for (std::size_t left = 0; left < in.width; left += in.blockWidth, row += _blockLength) {
            const std::size_t end = first + step * std::min(in.blockWidth, in.width - left);
            const auto walk = [&](auto load) {
                for (std::size_t i = first; i < end; i += step) take(load(i));
            };
            switch (in.bits) {
                case 8: walk([&](std::size_t i) { return row[i]; }); break;
                case 16: walk([&](std::size_t i) { return word<std::uint16_t>(row, i); }); break;
                case 32: walk([&](std::size_t i) { return word<std::uint32_t>(row, i); }); break;
                case 64: walk([&](std::size_t i) { return word<std::uint64_t>(row, i); }); break;
                default: walk([&](std::size_t i) { return unpack(row, i * in.bits, in.bits); });
            }
        }
    }

private:
    static constexpr std::size_t kLookAhead = 3;  ///< `unpack` loads four bytes at a time.

    template <typename Word>
    static Word word(const std::uint8_t* row, std::size_t index) {
        // libtiff has already brought the words into the byte order of the machine.
        return bytes::load<Word, std::endian::native>(row + index * sizeof(Word));
    }

    /// Of samples without bits between them, the highest bit first.
    static std::uint32_t unpack(const std::uint8_t* row, std::size_t start, unsigned int bits) {
        // Loads four bytes, shifts out the bits before the sample and then those after it. Sample
        // 1 of 12 bits starts at bit 12: from byte 1, the value goes left by 4 and right by 20. At
        // most 7 + 16 bits are needed, so four bytes suffice.
        return bytes::load<std::uint32_t, std::endian::big>(row + start / 8) << start % 8 >>
               (32 - bits);
    }

    TIFF* _tiff;
    const Layout& _layout;
    std::size_t _blockLength;
    Bytes _bytes;
    bool _areWhole = true;
};

/// Shows samples as bytes.
class Tones {
public:
    // `noDataOf` already uses `_layout`, which therefore has to be declared before `_noData`. For
    // signed samples of 16 bits, `_lowest` is -32768.
    Tones(TIFF* tiff, const Layout& layout, const Samples& samples)
        : _layout(layout),
          _noData(noDataOf(tiff)),
          _lowest(_layout.kind == SampleKind::Signed ? -std::ldexp(1, layout.bits - 1)
                                                     : -std::numeric_limits<float>::max()) {
        // Has to come before the tables, whose tones depend on the range.
        if (layout.isStretched) findRange(samples);
        // Up to 16 bits, each possible sample is converted once, here. Deeper samples have too
        // many values for a table and are converted one by one.
        const std::uint32_t count = _layout.bits > 16 ? 0 : 1 << _layout.bits;
        // Each byte of a pixel has its own table, since the same raw sample can mean different
        // things as colour, lightness or alpha.
        for (unsigned int i = 0; i < 4; ++i) {
            for (std::uint32_t raw = 0; raw < count; ++raw)
                _tables[i].push_back(toneOf(raw, _layout.channelOf(i)));
        }
        std::uint16_t* map[3];  // red, green and blue
        if (!_layout.isPalette || !TIFFGetField(tiff, TIFFTAG_COLORMAP, map, map + 1, map + 2))
            return;
        int shift = 0;  // Some writers give levels of 8 bits instead of 16.
        for (const std::uint16_t* levels : map) {
            // One level above 255 in any of the three maps shows that they use 16 bits, and 65535
            // >> 8 gives 255.
            if (std::any_of(levels, levels + count, [](int level) { return level > 255; }))
                shift = 8;
        }
        for (unsigned int i = 0; i < 3; ++i) {
            // Replaces the tones of the indices by the palette's colours, blue first. Table 3
            // stays as it is, for alpha.
            for (std::uint32_t raw = 0; raw < count; ++raw)
                _tables[i][raw] = static_cast<std::uint8_t>(map[2 - i][raw] >> shift);
        }
    }

    /// For byte `i` of a pixel.
    std::uint8_t operator()(std::uint64_t raw, unsigned int i) const {
        // `isReadable` allows more than 16 bits for a lone grey sample only, so the channel is 0
        // whichever byte is wanted.
        return _layout.bits > 16 ? toneOf(raw, 0) : _tables[i][raw];
    }

private:
    const Layout& _layout;
    double _noData;
    double _lowest;  ///< Stands for no value in terrain models without such a number.
    double _least = 0, _greatest = 255;
    Bytes _tables[4];

    double valueOf(std::uint64_t raw) const {
        const unsigned int unused = 64 - _layout.bits;
        switch (_layout.kind) {
            case SampleKind::Unsigned: return static_cast<double>(raw);
            case SampleKind::Signed:
                // Moves the sign to the top bit and back, which fills the upper bits with it: 0xFF
                // of 8 bits becomes -1.
                return static_cast<double>(static_cast<std::int64_t>(raw << unused) >> unused);
            case SampleKind::Fraction: break;
        }
        if (_layout.bits == 64) return std::bit_cast<double>(raw);
        if (_layout.bits == 32) return std::bit_cast<float>(static_cast<std::uint32_t>(raw));
        return cv::float16_t::fromBits(static_cast<std::uint16_t>(raw));
    }

    /// The number that stands for places without a value, as the samples hold it.
    double noDataOf(TIFF* tiff) const {
        constexpr ttag_t kTag = 42113;  // of geographic files
        // Remains if there is no such field or its text is no number. NaN equals nothing, so then
        // no sample matches it.
        double number = std::numeric_limits<double>::quiet_NaN();
        // A host that uses GDAL has this tag registered for the whole process, as a plain string.
        const TIFFField* const tag = TIFFFindField(tiff, kTag, TIFF_ASCII);
        std::uint32_t length = 0;
        const char* text = nullptr;
        if (!tag) return number;
        // The way the tag was registered decides which arguments libtiff expects: a length and a
        // pointer, or the pointer alone.
        if (TIFFFieldPassCount(tag)) {
            TIFFGetField(tiff, kTag, &length, &text);
        } else if (TIFFGetField(tiff, kTag, &text)) {
            length = static_cast<std::uint32_t>(std::strlen(text));
        }
        std::from_chars(text, text + length, number);
        if (_layout.kind != SampleKind::Fraction || _layout.bits == 64) return number;
        // Rounds the number as the samples were rounded. As a double, 0.1 would not equal a sample
        // of 32 bits that was written as 0.1.
        const auto single = static_cast<float>(number);
        return _layout.bits == 32 ? single : cv::float16_t(single);
    }

    bool isVoid(double sample) const {
        // Pictures that are not stretched have no voids. In the others NaN, infinities, the file's
        // own number and the lowest value count as such.
        return _layout.isStretched &&
               (!std::isfinite(sample) || sample == _noData || sample <= _lowest);
    }

    void findRange(const Samples& samples) {
        double least = std::numeric_limits<double>::infinity(), greatest = -least;
        const auto add = [&](std::uint64_t raw) {
            const double sample = valueOf(raw);
            if (isVoid(sample)) return;
            least = std::min(least, sample);
            greatest = std::max(greatest, sample);
        };
        for (std::uint32_t y = 0; y < _layout.height; ++y) samples.forEach(y, 0, add);
        // With no valid sample, or with all of them equal, the range stays at 0 to 255, so that
        // `stretched` does not divide by zero.
        if (least < greatest) _least = least, _greatest = greatest;
    }

    std::uint8_t stretched(double sample) const {
        // In a range of 100 to 300, a sample of 200 gives 100 * 255 / 200 = 127.5 and is rounded
        // to 128.
        const double level = (sample - _least) * 255 / (_greatest - _least);
        return level > 0 ? static_cast<std::uint8_t>(std::min(level, 255.0) + 0.5) : 0;
    }

    /// Fewer bits get the full range.
    std::uint8_t highByte(std::uint64_t raw) const {
        const unsigned int bits = _layout.bits;
        // Of 4 bits, 5 becomes 5 * 255 / 15 = 85. Of 12 bits, 0xABC becomes 0xAB.
        return static_cast<std::uint8_t>(bits < 8 ? raw * 255 / ((1U << bits) - 1)
                                                  : raw >> (bits - 8));
    }

    /// Lightness or one of the two colour axes, whose zero becomes 128.
    std::uint8_t labLevel(double sample, unsigned int channel) const {
        const bool isICC = _layout.photometric == PHOTOMETRIC_ICCLAB;
        const double full = _layout.bits == 8 ? 0x100 : 0x10000;
        const bool isLightness = channel == 0;
        // Outside the ICC form the axes are signed, but arrive here as unsigned numbers. Of 8
        // bits, 0 becomes 128, and 255, which stands for -1, becomes 127.
        if (!isLightness && !isICC) sample += sample < full / 2 ? full / 2 : -full / 2;
        // White is 255, and of 16 bits 0xFFFF or, in the manner of ICC profiles, 0xFF00.
        const double unit = _layout.bits == 8 ? 1 : isLightness && !isICC ? 0x101 : 0x100;
        return static_cast<std::uint8_t>(std::min(std::round(sample / unit), 255.0));
    }

    std::uint8_t toneOf(std::uint64_t raw, unsigned int channel) const {
        const double sample = valueOf(raw);
        // The sample after the colours is alpha, which is neither stretched nor inverted.
        if (channel == _layout.colors) return highByte(raw);
        if (_layout.isLab) return labLevel(sample, channel);
        // Places without a value are black even where 0 means white, since this comes before the
        // inversion.
        if (isVoid(sample)) return 0;
        const std::uint8_t tone = _layout.isStretched ? stretched(sample) : highByte(raw);
        // Ink and the samples of a fax tell how dark it is.
        const bool isInverted = _layout.photometric == PHOTOMETRIC_MINISWHITE || _layout.isInk;
        return isInverted ? 255 - tone : tone;
    }
};

/// Gives pixels whose colours were multiplied by their alpha their plain ones.
void divideByAlpha(unsigned char* pixel, unsigned int width) {
    for (unsigned int x = 0; x < width; ++x, pixel += 4) {
        const unsigned int alpha = pixel[3];
        // Pixels with an alpha of 0 stay as they are, as there is nothing to divide by. At an
        // alpha of 100, 50 becomes (12750 + 50) / 100 = 128. A colour greater than its alpha would
        // exceed 255 and is cut.
        for (int i = 0; i < 3 && alpha > 0; ++i) {
            pixel[i] =
                static_cast<unsigned char>(std::min((pixel[i] * 255 + alpha / 2) / alpha, 255U));
        }
    }
}

/// Luminance and chrominance, which pixels may share, libtiff turns into colours itself.
bool readYCbCr(Image& image, TIFF* tiff, const Layout& layout, const bool& isDamaged) {
    std::vector<std::uint32_t> pixels(std::size_t{layout.width} * layout.height);
    // Asking for the orientation that the file has keeps libtiff from mirroring anything, so the
    // rows come as they are stored.
    const int asStored = field<std::uint16_t>(tiff, TIFFTAG_ORIENTATION);
    constexpr int kStopOnError = 1;
    if (!TIFFReadRGBAImageOriented(tiff, layout.width, layout.height, pixels.data(), asStored,
                                   kStopOnError) ||
        isDamaged ||
        !image.setParameters({layout.width, layout.height}, Image::BGR24, Image::TOP_LEFT)) {
        return false;
    }
    const std::uint32_t* pixel = pixels.data();
    for (unsigned int y = 0; y < layout.height; ++y) {
        unsigned char* out = planes::row(image, y);
        for (unsigned int x = 0; x < layout.width; ++x, ++pixel, out += 3) {
            out[0] = TIFFGetB(*pixel);
            out[1] = TIFFGetG(*pixel);
            out[2] = TIFFGetR(*pixel);
        }
    }
    return true;
}

}  // namespace

std::optional<Size> sizeOfTiff(ByteSpan file) {
    TiffMemory input{file};
    const TiffFile tiff = openTiff(input, "r");
    if (!tiff) return std::nullopt;
    const Layout layout(tiff.get());
    // The same tests as in `readTiff`, so no size is given for a picture that it would refuse by
    // its layout.
    if (!layout.isReadable() || !layout.fits(file.size())) return std::nullopt;
    return Size(layout.width, layout.height);
}

bool readTiff(Image& image, ByteSpan file, Image::ColorSpaceEnum greySpace) {
    TiffMemory input{file};
    const TiffFile tiff = openTiff(input, "r");
    if (!tiff) return false;
    const Layout layout(tiff.get());
    if (!layout.isReadable() || !layout.fits(file.size())) return false;
    // Pixels may share chrominance here, which the even steps of `Samples` cannot follow.
    if (layout.photometric == PHOTOMETRIC_YCBCR)
        return readYCbCr(image, tiff.get(), layout, input.isDamaged);

    const Samples samples(tiff.get(), layout);
    if (!samples.areWhole() || input.isDamaged) return false;
    const Tones tones(tiff.get(), layout, samples);
    bool isOpaque = true;
    // Looks through the alpha until a row has a pixel that is not opaque. If there is none, the
    // picture gets no alpha channel.
    for (unsigned int y = 0; y < layout.height && layout.hasAlpha && isOpaque; ++y) {
        samples.forEach(y, layout.colors, [&](auto raw) { isOpaque &= tones(raw, 3) == 255; });
    }
    // Up to here, a failure leaves the image unchanged. Transparency needs four bytes per pixel
    // even for grey, while `greySpace` applies to opaque grey pictures.
    if (!image.setParameters({layout.width, layout.height},
                             !isOpaque       ? Image::BGRA32
                             : layout.isGrey ? greySpace
                                             : Image::BGR24,
                             Image::TOP_LEFT)) {
        return false;
    }
    const unsigned int step = image.getBytesPerPixel();
    for (unsigned int y = 0; y < layout.height; ++y) {
        unsigned char* const row = planes::row(image, y);
        for (unsigned int i = 0; i < step; ++i) {
            unsigned char* byte = row + i;
            // Each byte copies the one to its left, so byte 1 takes the tone of byte 0, and byte 2
            // then takes it from byte 1.
            if (layout.isGrey && (i == 1 || i == 2)) {  // the same again
                for (unsigned int x = 0; x < layout.width; ++x, byte += step) *byte = byte[-1];
                continue;
            }
            // Fills one channel of the whole row at a time, since separate planes keep the
            // channels far apart.
            samples.forEach(y, layout.channelOf(i), [&](auto raw) {
                *byte = tones(raw, i);
                byte += step;
            });
        }
        // Darkens the colours by the black ink, whose tone is 255 where there is none: 200 at a
        // tone of 128 becomes 100. The four inks use up the four samples allowed, so there is no
        // alpha and a pixel has three bytes.
        if (layout.isInk) {
            unsigned char* byte = row;
            samples.forEach(y, 3, [&](auto raw) {
                for (int i = 0; i < 3; ++i, ++byte)
                    *byte = static_cast<unsigned char>(*byte * tones(raw, 3) / 255);
            });
        }
        // Needs all four bytes of the pixels, so it follows the loop over the channels. Opaque
        // pictures can do without, as an alpha of 255 changes nothing.
        if (!isOpaque && layout.extra == EXTRASAMPLE_ASSOCALPHA) divideByAlpha(row, layout.width);
    }
    // Until now the rows hold lightness and the two axes in the places of red, green and blue, as
    // the conversion expects them.
    if (layout.isLab) convertLabToBGR(image, whiteOf(tiff.get()));
    return true;
}

}  // namespace quarnel::imagefiles
