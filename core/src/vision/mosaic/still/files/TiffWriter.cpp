// Through libtiff, because FreeImage neither writes the GeoTIFF tags nor compresses in parallel.

#include "core/src/vision/mosaic/still/files/TiffWriter.h"

#include <zlib.h>

#include <memory>
#include <vector>

#include "core/src/image/files/TiffFile.h"

namespace quarnel::vision::sim {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr int kRowsPerStrip = 32;
/// How many compressed strips wait in memory.
constexpr int kStripsPerBatch = 128;
/// Beyond this many bytes of pixels, offsets of 32 bits may not do.
constexpr std::uint64_t kLargestClassicTiff = 4'000'000'000;

int samplesPerPixel(const tic_image_base& image) {
    // A colour image has three channels in memory, but the file gets a fourth for alpha, which
    // `convertKeyedRow` adds.
    return image.is_colour() ? 4 : 1;
}

std::size_t rowBytes(const tic_image_base& image) {
    // The length of a row in the file, not in memory: 100 colour pixels of 8 bits take 400 bytes.
    // The cast comes first so that the product is not computed as an `int`.
    return static_cast<std::size_t>(image.width()) * samplesPerPixel(image) *
           tic_element_size(image.pixel_type());
}

// The strips are written raw, so libtiff does not apply these tags itself. Compression, predictor,
// samples and rows per strip must match what `predictStrip` and `deflateRuns` produce.
bool setLayoutTags(TIFF* tiff, const tic_image_base& image) {
    const std::pair<std::uint32_t, int> tags[] = {
        {TIFFTAG_IMAGEWIDTH, image.width()},
        {TIFFTAG_IMAGELENGTH, image.height()},
        {TIFFTAG_BITSPERSAMPLE, 8 * tic_element_size(image.pixel_type())},
        {TIFFTAG_SAMPLESPERPIXEL, samplesPerPixel(image)},
        {TIFFTAG_PHOTOMETRIC, image.is_colour() ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK},
        {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
        {TIFFTAG_ROWSPERSTRIP, kRowsPerStrip},
        {TIFFTAG_COMPRESSION, COMPRESSION_ADOBE_DEFLATE},
        {TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL},
    };
    for (const auto& [tag, value] : tags) {
        if (!TIFFSetField(tiff, tag, value)) return false;
    }
    // This tag takes a count and an array, so it does not fit the table. Unassociated alpha means
    // that the colours are not multiplied by it, so transparent pixels can keep the `hidden`
    // colour.
    const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
    return !image.is_colour() || TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
}

template <class T, std::size_t kCount>
bool setArrayTag(TIFF* tiff, std::uint32_t tag, const char* name, const T (&values)[kCount]) {
    const TIFFDataType type = std::is_same_v<T, double> ? TIFF_DOUBLE : TIFF_SHORT;
    const TIFFFieldInfo field{tag,          TIFF_VARIABLE, TIFF_VARIABLE, type,
                              FIELD_CUSTOM, true,          true,          const_cast<char*>(name)};
    // A tag has to be registered before it can be set. Because the field is declared with a passed
    // count, `TIFFSetField` expects the count as an `int` before the array.
    return TIFFMergeFieldInfo(tiff, &field, 1) == 0 &&
           TIFFSetField(tiff, tag, static_cast<int>(kCount), values);
}

bool setGeoTIFFTags(TIFF* tiff, const tic_image_base& image, const GeoExtent& extent) {
    static constexpr std::uint16_t kKeys[] = {
        1,    1, 0, 5,     // version 1, revision 1.0, five keys
        1024, 0, 1, 2,     // a geographic model
        1025, 0, 1, 1,     // a pixel is an area
        2048, 0, 1, 4326,  // WGS 84
        2052, 0, 1, 9001,  // metres
        2054, 0, 1, 9102,  // degrees
    };
    // Degrees per pixel: one degree across 2,000 pixels gives 0.0005. The third value is for
    // heights, which are not used.
    const double scale[] = {(extent.east - extent.west) / image.width(),
                            (extent.north - extent.south) / image.height(), 0};
    // Ties the raster point 0, 0 to the north-west corner. Rows are then counted southwards,
    // although the scale is positive.
    const double tiePoint[] = {0, 0, 0, extent.west, extent.north, 0};
    return setArrayTag(tiff, 33550, "GeoPixelScale", scale) &&
           setArrayTag(tiff, 33922, "GeoTiePoints", tiePoint) &&
           setArrayTag(tiff, 34735, "GeoKeyDirectory", kKeys);
}

/// The horizontal predictor of TIFF 6.0, section 14.
template <class Sample>
void storeDifferences(const void* row, std::size_t bytes, std::size_t step, void* output) {
    const auto* __restrict from = static_cast<const Sample*>(row);
    auto* __restrict to = static_cast<Sample*>(output);
    std::copy_n(from, step, to);
    // Each sample is stored as its difference from the same channel of the pixel to the left, and
    // the first pixel as it is. With one channel, 10, 12, 11 becomes 10, 2, 255. The wrap is
    // harmless, because the reader's sum wraps as well: 12 + 255 gives 11.
    for (std::size_t i = step; i < bytes / sizeof(Sample); ++i) {
        to[i] = static_cast<Sample>(from[i] - from[i - step]);
    }
}

Bytes predictStrip(const tic_image_base& image, int strip, const TiffOptions& options) {
    const int top = strip * kRowsPerStrip;
    // The last strip may be shorter: 70 rows make strips of 32, 32 and 6.
    const int rows = std::min(kRowsPerStrip, image.height() - top);
    const std::size_t length = rowBytes(image);
    const auto store = image.pixel_type() == tic_16u ? storeDifferences<std::uint16_t>
                                                     : storeDifferences<std::uint8_t>;
    // Both buffers belong to this call, so strips can be prepared in parallel.
    Bytes differences(rows * length), rgba(length);
    for (int y = 0; y < rows; ++y) {
        const std::uint8_t* row = image.address(0, top + y);
        if (image.is_colour()) {
            convertKeyedRow(row, image.width(), options.key, options.hidden, rgba.data());
            row = rgba.data();
        }
        store(row, length, samplesPerPixel(image), &differences[y * length]);
    }
    return differences;
}

/// Empty on failure. Photographs hold no repetitions worth searching for but runs.
Bytes deflateRuns(Bytes input) {
    z_stream stream{};
    // A positive `MAX_WBITS` adds the zlib header and checksum, which this TIFF compression
    // requires.
    if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, MAX_WBITS, MAX_MEM_LEVEL, Z_RLE) != Z_OK) {
        return {};
    }
    // Set up only after a successful start, this ends the stream on each return below.
    const std::unique_ptr<z_stream, decltype(&deflateEnd)> guard(&stream, &deflateEnd);
    Bytes output(deflateBound(&stream, input.size()));
    stream.next_in = input.data();
    stream.avail_in = static_cast<uInt>(input.size());
    stream.next_out = output.data();
    stream.avail_out = static_cast<uInt>(output.size());
    // The output has the size from `deflateBound`, so one call must finish the stream. Anything
    // else is a failure.
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) return {};
    // Copies just the bytes that were written, so a waiting strip does not hold the unused rest of
    // its buffer.
    return {output.data(), stream.next_out};
}

bool writeStrips(TIFF* tiff, const tic_image_base& image, const TiffOptions& options) {
    const int count = (image.height() + kRowsPerStrip - 1) / kRowsPerStrip;
    for (int next = 0; next < count;) {
        // For 300 strips the batches have 128, 128 and 44.
        std::vector<Bytes> batch(std::min(kStripsPerBatch, count - next));
        // Each call fills only its own element, so no lock is needed. `forEach` must not return
        // before all calls have ended, since the loop below reads the batch and changes `next`.
        options.forEach(batch.size(), [&](std::size_t i) {
            batch[i] = deflateRuns(predictStrip(image, next + static_cast<int>(i), options));
        });
        for (Bytes& strip : batch) {
            // The strips are written one after another in order, whichever was compressed first.
            // `next` advances here and not in the head of the outer loop.
            if (strip.empty() ||
                TIFFWriteRawStrip(tiff, next++, strip.data(), std::ssize(strip)) < 0) {
                return false;
            }
        }
    }
    return true;
}

}  // namespace

bool writeGeoTIFF(const std::string& path, const tic_image_base& image,
                  const std::optional<GeoExtent>& extent, const TiffOptions& options) {
    // Also keeps the width and height from being zero when `setGeoTIFFTags` divides by them.
    if (image.empty()) return false;
    bool isDamaged = false;
    // `w8` selects BigTIFF with 64-bit offsets. The uncompressed size decides, as the other is not
    // known yet: 40,000 by 30,000 colour pixels of 8 bits make 4.8 billion bytes and need it,
    // while the same in grey does not.
    const char* mode = rowBytes(image) * image.height() > kLargestClassicTiff ? "w8" : "w";
    const imagefiles::TiffFile tiff(
        TIFFOpenExt(path.c_str(), mode, imagefiles::quietTiffOptions(isDamaged).get()), &TIFFClose);
    // The tags come before the strips, which depend on the layout. The flush is explicit because
    // `TIFFClose` returns nothing, so a late write error would go unnoticed.
    return tiff && setLayoutTags(tiff.get(), image) &&
           (!extent || setGeoTIFFTags(tiff.get(), image, *extent)) &&
           writeStrips(tiff.get(), image, options) && TIFFFlush(tiff.get());
}

}  // namespace quarnel::vision::sim
