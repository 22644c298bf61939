// PNG, through libpng. It reports errors by a long jump, so no object with a destructor may be
// made between a `setjmp` and a call into the library.

#include <png.h>

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"

namespace quarnel {
namespace {

using namespace imagefiles;

// libpng's own handlers print.
[[noreturn]] void jumpQuietly(png_structp png, png_const_charp) {
    // The jump lands in the `setjmp` of `read` or `write`, which then return false. libpng
    // requires that an error handler does not return.
    png_longjmp(png, 1);
}

void ignoreWarning(png_structp, png_const_charp) {}

constexpr std::size_t kSignatureLength = 8;
/// Deflate expands a byte into at most 1032 (RFC 1951: 258 bytes for two bits).
constexpr std::uint64_t kMaxExpansion = 1032;

// Owns libpng's two structures for one picture. They are made with the object, before `read` sets
// its jump target, so the destructor frees them however `read` ends, a long jump included.
class PngReader {
public:
    ~PngReader() { png_destroy_read_struct(&_png, &_info, nullptr); }

    bool read(Image& image, bytes::ByteReader& input) {
        // `_info` is null if either structure could not be made, so this one test covers both.
        if (!_info) return false;
        if (setjmp(png_jmpbuf(_png)) != 0) return false;
        png_set_read_fn(_png, &input, readBytes);
        png_read_info(_png, _info);
        const unsigned int width = png_get_image_width(_png, _info);
        const unsigned int height = png_get_image_height(_png, _info);
        const std::uint64_t bits = png_get_bit_depth(_png, _info) * png_get_channels(_png, _info);
        // The second number is how many pixels a byte of input can yield at most. For RGB of 8
        // bits, `bits` is 24 and that is 1032 * 8 / 24 = 344. The test comes before the picture
        // gets its size, so that a tiny file cannot claim a huge one.
        if (!PixelBudget{0, kMaxExpansion * 8 / bits}.allows(width, height, input.size())) {
            return false;
        }
        // libpng takes requests for conversions between `png_read_info` and
        // `png_read_update_info`, which works out the row length that results.
        const Image::ColorSpaceEnum space = requestChannels();
        const int passes = png_set_interlace_handling(_png);
        png_read_update_info(_png, _info);
        // libpng writes as many bytes per row as `png_get_rowbytes` says. Any other length than
        // the picture's own would overrun its rows or leave them partly unset.
        if (!image.setParameters(Size(width, height), space, Image::TOP_LEFT) ||
            png_get_rowbytes(_png, _info) != planes::rowLength(image)) {
            return false;
        }
        // An interlaced file comes in several passes over the same rows, each adding pixels to
        // what the earlier ones left there. Without interlacing there is one pass.
        for (int pass = 0; pass < passes; ++pass) {
            for (unsigned int y = 0; y < image.getHeight(); ++y) {
                png_read_row(_png, planes::row(image, y), nullptr);
            }
        }
        png_read_end(_png, _info);
        return true;
    }

private:
    // If the input ends early, the error raised here jumps back into `read`.
    static void readBytes(png_structp png, png_bytep data, std::size_t length) {
        auto& input = *static_cast<bytes::ByteReader*>(png_get_io_ptr(png));
        std::ranges::copy(input.bytes(length), data);
        if (!input.ok()) png_error(png, "Read Error");
    }

    /// Asks for the channels of a colour space, in bytes.
    Image::ColorSpaceEnum requestChannels() {
        // Samples of 16 bits keep their high byte. Grey with alpha becomes RGBA, as none of the
        // spaces returned here holds just those two channels.
        png_set_strip_16(_png);
        switch (png_get_color_type(_png, _info)) {
            case PNG_COLOR_TYPE_GRAY: png_set_expand_gray_1_2_4_to_8(_png); return Image::GREYSCALE;
            case PNG_COLOR_TYPE_PALETTE:
                png_set_palette_to_rgb(_png);  // with alpha if a colour has some
                return png_get_valid(_png, _info, PNG_INFO_tRNS) ? Image::RGBA32 : Image::RGB24;
            case PNG_COLOR_TYPE_RGB: return Image::RGB24;
            case PNG_COLOR_TYPE_GRAY_ALPHA: png_set_gray_to_rgb(_png); return Image::RGBA32;
            default: return Image::RGBA32;
        }
    }

    png_structp _png =
        png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, jumpQuietly, ignoreWarning);
    // Has to be declared after `_png`, from which it is made.
    png_infop _info = png_create_info_struct(_png);
};

/// Walks the chunks up to the last.
std::optional<std::uint64_t> measure(ByteSpan start) {
    constexpr std::size_t kSignatureLength = 8;
    constexpr std::size_t kChecksumLength = 4;
    // 0 means that this is no PNG, while `nullopt` means that the bytes ended before the last
    // chunk did.
    if (png_sig_cmp(start.data(), 0, kSignatureLength) != 0) return 0;
    bytes::ByteReader reader(start);
    reader.skip(kSignatureLength);
    while (reader.ok()) {
        // A chunk is its length, a name of four bytes, the data and a checksum. The length counts
        // the data alone: for `IEND` it is 0, and 0 + 4 bytes are still to be skipped. A file cut
        // inside that checksum is not yet whole.
        const std::size_t length = reader.u32();
        const bool isLast = reader.text(4) == "IEND";
        if (reader.skip(length + kChecksumLength) && isLast) return reader.position();
    }
    return std::nullopt;
}

// Counterpart of `PngReader`, with the same ownership and the same way out on errors.
class PngWriter {
public:
    ~PngWriter() { png_destroy_write_struct(&_png, &_info); }

    bool write(Bytes& out, const SourceRows& rows) {
        if (!_info) return false;
        if (setjmp(png_jmpbuf(_png)) != 0) return false;
        const Image& image = rows.image();
        // The empty flush function replaces libpng's default, which would take the pointer to
        // `out` for a C stream.
        png_set_write_fn(_png, &out, writeBytes, [](png_structp) {});
        png_set_IHDR(_png, _info, image.getWidth(), image.getHeight(), 8, colorType(image),
                     PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
        png_write_info(_png, _info);
        // The header promises three channels where the picture has no alpha, so the fourth byte in
        // memory has to be dropped. Both this and the swap of red and blue are requested after the
        // header is written and before the first row.
        if (planes::hasFiller(image)) png_set_filler(_png, 0, PNG_FILLER_AFTER);
        if (image.getRedOffset() != 0) png_set_bgr(_png);
        for (unsigned int y = 0; y < image.getHeight(); ++y) png_write_row(_png, rows.fromTop(y));
        png_write_end(_png, _info);
        return true;
    }

private:
    static void writeBytes(png_structp png, png_bytep data, std::size_t length) {
        // A failed `append` becomes an error of libpng's, which ends `write` with false.
        if (!append(*static_cast<Bytes*>(png_get_io_ptr(png)), data, length)) {
            png_error(png, "Write Error");
        }
    }

    static int colorType(const Image& image) {
        if (image.getColorSpace() == Image::GREYSCALE) return PNG_COLOR_TYPE_GRAY;
        return image.hasAlpha() ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB;
    }

    png_structp _png =
        png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, jumpQuietly, ignoreWarning);
    png_infop _info = png_create_info_struct(_png);
};

// The length is tested first because `png_sig_cmp` reads eight bytes. libpng reads the signature
// again itself, so the input must still stand before it when `read` starts.
bool decode(Image& image, bytes::ByteReader& input) {
    return input.remaining() >= kSignatureLength &&
           png_sig_cmp(input.rest().data(), 0, kSignatureLength) == 0 &&
           PngReader().read(image, input);
}

bool encode(Bytes& out, const Image& image) {
    // PNG has no YUV, so such pictures are converted to RGB. Others keep their colour space, and
    // `write` adapts the order of channels.
    const SourceRows rows(image, image.isYUV() ? Image::RGB24 : image.getColorSpace());
    return rows && PngWriter().write(out, rows);
}

}  // namespace

bool Image::readPNG(Buffer& buffer) {
    return decodeFrom(buffer, measure,
                      [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::readPNG(const std::string& fileName) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::writePNG(Buffer& buffer) const {
    return encodeInto(buffer, [&](Bytes& out) { return encode(out, *this); });
}

bool Image::writePNG(const std::string& fileName) const {
    return encodeInto(fileName, [&](Bytes& out) { return encode(out, *this); });
}

}  // namespace quarnel
