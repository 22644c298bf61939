// Statistics, spectra and matrices of grey levels.

#include <algorithm>
#include <array>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/Planes.h"
#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

/// Calls `visit(x, y, r, g, b)` for every pixel, row by row.
template <typename Visit>
void forEachColor(const Image& image, Visit visit) {
    const unsigned int width = image.getWidth();
    const unsigned int bytes = image.getBytesPerPixel();
    const unsigned int red = image.getRedOffset();
    const unsigned int green = image.getGreenOffset();
    const unsigned int blue = image.getBlueOffset();
    // The test of the width keeps an image without planes from being asked for a row address.
    for (unsigned int y = 0; y < image.getHeight() && width > 0; ++y) {
        const unsigned char* pixel = planes::row(image, y);
        if (image.isRGB()) {
            for (unsigned int x = 0; x < width; ++x, pixel += bytes) {
                visit(x, y, pixel[red], pixel[green], pixel[blue]);
            }
            continue;
        }
        for (unsigned int x = 0; x < width; ++x) {
            unsigned char r, g, b;
            // Chroma is looked up by pixel position, since several pixels may share one sample.
            Image::convertYUVToRGB(r, g, b, pixel[x], planes::sampleOfPixel(image, 1, x, y),
                                   planes::sampleOfPixel(image, 2, x, y));
            visit(x, y, r, g, b);
        }
    }
}

/// `image` itself where its first plane holds grey levels, else `converted`; null on failure.
const Image* withGreyPlane(const Image& image, Image& converted) {
    if (planes::isEmpty(image)) return nullptr;
    // Grey and planar images need no conversion, as their first plane is already brightness. The
    // result points to one of the two arguments, so both must outlive its use.
    if (!planes::isPackedColor(image)) return &image;
    return image.toGreyscale(converted) ? &converted : nullptr;
}

template <typename T>
bool shapeMatrix(Matrix<T>& matrix, const Image& image) {
    // Rows come from the height and columns from the width, so a matrix cell is addressed as (y,
    // x).
    return checks::guarded(
        [&] { return matrix.setParameters(image.getHeight(), image.getWidth(), Matrix<T>::REAL); });
}

template <typename T>
bool copyFirstPlane(Matrix<T>& matrix, const Image& image) {
    if (!shapeMatrix(matrix, image)) return false;
    for (unsigned int y = 0; y < image.getHeight() && image.getWidth() > 0; ++y) {
        std::copy_n(planes::row(image, y), image.getWidth(), matrix.getRowAddress(y));
    }
    return true;
}

}  // namespace

// The average position weighted by brightness, cut to whole pixels. A black or empty image gives
// (0, 0) and still returns true.
bool Image::getCentroid(Point<unsigned int>& centroid) const {
    // Whole thousandths of a grey level sum exactly, so a lone pixel is found where it is.
    __extension__ using Sum = unsigned __int128;
    Sum total = 0;
    Sum momentX = 0;
    Sum momentY = 0;
    forEachColor(*this, [&](std::uint64_t x, std::uint64_t y, unsigned int r, unsigned int g,
                            unsigned int b) {
        // The weights add up to 1000, so white counts 255000. A lone white pixel at x = 7 gives 7
        // * 255000 / 255000 = 7. The coordinates arrive as 64-bit values because at x = 20000 the
        // product already exceeds 32 bits.
        const unsigned int intensity = 299 * r + 587 * g + 114 * b;
        total += intensity;
        momentX += x * intensity;
        momentY += y * intensity;
    });
    // Avoids a division by zero if nothing is bright.
    total = std::max<Sum>(total, 1);
    centroid = Point<unsigned int>(static_cast<unsigned int>(momentX / total),
                                   static_cast<unsigned int>(momentY / total));
    return true;
}

// Gives the share of pixels at each level, so the 256 entries add up to 1 but for rounding. With 3
// of 4 pixels at level 10, entry 10 is 0.75. Empty images are refused, so the divisor is not 0.
bool Image::getNormalizedLuminosityHistogram(double histogram[256]) const {
    Image converted;
    const Image* grey = withGreyPlane(*this, converted);
    if (!grey || !histogram) return false;
    std::array<std::size_t, 256> counts{};
    for (unsigned int y = 0; y < _height; ++y) {
        std::for_each_n(planes::row(*grey, y), _width,
                        [&](unsigned char level) { ++counts[level]; });
    }
    // Converted before multiplying, as the product of two `unsigned int` could wrap.
    const double pixels = static_cast<double>(_width) * _height;
    std::ranges::transform(counts, histogram,
                           [&](std::size_t count) { return static_cast<double>(count) / pixels; });
    return true;
}

// YUV goes through RGB, so its levels come from weighted colours and not from the luma plane as in
// `toMatrix`.
bool Image::fft(Matrix<double>& spectrum) const {
    if (planes::isEmpty(*this)) return false;
    if (isYUV()) {
        Image colors;
        return convert(colors, RGB24) && colors.fft(spectrum);
    }
    return checks::guarded([&] {
        // Kept in the supplement, so that its memory can serve the next call.
        Matrix<double>& levels = supplement().fftInput;
        return toMatrix(levels) && levels.fft(spectrum);
    });
}

bool Image::toMatrix(Matrix<double>& matrix) const {
    return isYUV() ? copyFirstPlane(matrix, *this) : toMatrix(matrix, planes::kLumaWeights);
}

// Works on unrounded weighted sums. Grey images are copied as they are, but the weights must be
// valid even though they are not used.
bool Image::toMatrix(Matrix<double>& matrix, const double weights[3]) const {
    if (!planes::areValidWeights(weights)) return false;
    if (_colorSpace == GREYSCALE) return copyFirstPlane(matrix, *this);
    if (!shapeMatrix(matrix, *this)) return false;
    forEachColor(*this, [&matrix, red = weights[0], green = weights[1], blue = weights[2]](
                            unsigned int x, unsigned int y, int r, int g, int b) {
        matrix.getRowAddress(y)[x] = red * r + green * g + blue * b;
    });
    return true;
}

bool Image::toMatrix(Matrix<float>& matrix) const {
    return isYUV() ? copyFirstPlane(matrix, *this) : toMatrix(matrix, planes::kLumaWeights);
}

// Goes through a grey image, so unlike the `double` version it yields whole levels only.
bool Image::toMatrix(Matrix<float>& matrix, const double weights[3]) const {
    if (_colorSpace == GREYSCALE) {
        return planes::areValidWeights(weights) && copyFirstPlane(matrix, *this);
    }
    Image grey;
    return toGreyscale(grey, weights) && copyFirstPlane(matrix, grey);
}

// `copyChannel` does not shape its destination, so the samples get their size first. Grey, planar
// and empty images fail there.
bool Image::toMatrix(Matrix<float>& matrix, ChannelEnum channel) const {
    Image samples;
    return samples.setParameters(getSize(), GREYSCALE, TOP_LEFT) && getChannel(samples, channel) &&
           copyFirstPlane(matrix, samples);
}

// Each cell holds the sum of all levels, scaled to 0 to 1, from the first pixel to its own, both
// included. For 2 x 2 white pixels the rows are 1, 2 and 2, 4.
bool Image::toSummedAreaTable(Matrix<double>& table) const {
    Image converted;
    const Image* grey = withGreyPlane(*this, converted);
    if (!grey || !shapeMatrix(table, *this)) return false;
    for (unsigned int y = 0; y < _height; ++y) {
        const unsigned char* levels = planes::row(*grey, y);
        const double* above = y > 0 ? table.getRowAddress(y - 1) : nullptr;
        double* sums = table.getRowAddress(y);
        std::uint64_t rowSum = 0;
        for (unsigned int x = 0; x < _width; ++x) {
            rowSum += levels[x];
            // The row's running sum stays an exact integer and is scaled only here. Adding the
            // cell above brings in all earlier rows, so rows must be filled in order.
            sums[x] = static_cast<double>(rowSum) * (1.0 / 255) + (above ? above[x] : 0);
        }
    }
    return true;
}

}  // namespace quarnel
