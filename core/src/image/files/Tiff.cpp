// TIFF, through libtiff.

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/image/files/TiffFile.h"
#include "core/src/image/files/TiffReader.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {
namespace {

using namespace imagefiles;
using namespace std::string_view_literals;

/// By `Image::TIFFCompressionEnum`.
constexpr unsigned int kCompressions[] = {COMPRESSION_NONE, COMPRESSION_LZW, COMPRESSION_DEFLATE,
                                          COMPRESSION_JPEG};

// The `sv` suffix keeps the zero bytes in the literals. As plain C strings they would end at the
// first zero and not match.
bool startsTiff(bytes::ByteReader& input) {
    const std::string_view start = input.text(4);
    return start == "II*\0"sv || start == "MM\0*"sv ||  // and files of more than 4 GiB
           start == "II+\0"sv || start == "MM\0+"sv;
}

bool decode(Image& image, bytes::ByteReader& input) {
    // Takes all that is left, since a TIFF does not mark its end and its directory may lie
    // anywhere in it.
    return readTiff(image, input.bytes(input.remaining()));
}

bool encode(Bytes& out, const Image& source, Image::TIFFCompressionEnum compression) {
    const bool isGrey = source.getColorSpace() == Image::GREYSCALE;
    const SourceRows rows(source, isGrey                           ? Image::GREYSCALE
                                  : source.getBytesPerPixel() == 4 ? Image::RGBA32
                                                                   : Image::RGB24);
    // Tested before `compression` is used as an index into the table.
    if (compression >= std::size(kCompressions) || !rows) return false;
    const Image& image = rows.image();
    // Pictures with alpha get LZW instead of JPEG. This has to come before the fields and the
    // predictor, which go by the final choice.
    if (image.hasAlpha() && compression == Image::JPEG) compression = Image::LZW;

    TiffMemory file;
    TiffFile tiff = openTiff(file, "w");
    if (!tiff) return false;
    // The values are `unsigned int` because `TIFFSetField` takes variable arguments, where fields
    // of 16 bits are passed in that width too.
    const std::pair<ttag_t, unsigned int> fields[] = {
        {TIFFTAG_IMAGEWIDTH, image.getWidth()},
        {TIFFTAG_IMAGELENGTH, image.getHeight()},
        {TIFFTAG_BITSPERSAMPLE, 8},
        {TIFFTAG_SAMPLESPERPIXEL, image.getBytesPerPixel()},
        {TIFFTAG_PHOTOMETRIC, isGrey ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB},
        {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
        {TIFFTAG_COMPRESSION, kCompressions[compression]},
    };
    for (const auto& [tag, value] : fields) TIFFSetField(tiff.get(), tag, value);
    // The predictor is a field of the codec, so libtiff knows it only after the compression is
    // set. The value 2 stores differences between neighbouring pixels.
    if (compression == Image::LZW) TIFFSetField(tiff.get(), TIFFTAG_PREDICTOR, 2);
    // This field takes a count and a pointer, so it does not fit the table above. It says that the
    // colours are not multiplied by the alpha.
    const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
    if (image.hasAlpha()) TIFFSetField(tiff.get(), TIFFTAG_EXTRASAMPLES, 1, &alpha);
    // The default follows from the length of a row and the codec, so the fields above must be set
    // already.
    TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tiff.get(), 0));

    Bytes row(planes::rowLength(image));
    // The result of each write is not needed here, since errors arrive through the handler in
    // `isDamaged`, which ends the loop.
    for (unsigned int y = 0; y < image.getHeight() && !file.isDamaged; ++y) {
        std::copy_n(rows.fromTop(y), row.size(), row.data());  // The predictor changes it.
        TIFFWriteScanline(tiff.get(), row.data(), y, 0);
    }
    // Closing can still write and fail. The output may therefore be moved, and `isDamaged` judged,
    // only after this.
    tiff.reset();  // writes the directory
    out = std::move(file.output);
    return !file.isDamaged;
}

}  // namespace

bool Image::readTIFF(Buffer& buffer) {
    constexpr unsigned int kStartLength = 4;
    if (!decodeFrom(buffer, startsTiff, kStartLength)) return false;
    buffer.reset();  // The file's offsets count from the start of the contents.
    return decodeFrom(buffer, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::readTIFF(const std::string& fileName) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::writeTIFF(Buffer& buffer, TIFFCompressionEnum compression) const {
    return encodeInto(buffer, [&](Bytes& out) { return encode(out, *this, compression); });
}

bool Image::writeTIFF(const std::string& fileName, TIFFCompressionEnum compression) const {
    return encodeInto(fileName, [&](Bytes& out) { return encode(out, *this, compression); });
}

}  // namespace quarnel
