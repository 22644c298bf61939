// ImageUtilities: grey levels, statistics and peaks.

#include <cmath>
#include <cstdint>

#include "core/src/image/kernels/RegionKernels.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/image/utilities/Pixels.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel {
namespace {

// YUV images are weighed straight from their samples, without a detour through RGB.
double weighPixel(const Image& image, int x, int y, const double* weights) {
    double grey = 0;
    if (image.isYUV()) {
        Image::convertYUVToGrayscale(grey, pixels::sample(image, 0, x, y),
                                     pixels::sample(image, 1, x, y), pixels::sample(image, 2, x, y),
                                     weights);
    } else {
        const pixels::Rgba pixel = pixels::read(image, x, y);
        Image::convertRGBToGrayscale(grey, pixel[0], pixel[1], pixel[2], weights);
    }
    return grey;
}

/// Steps from the region's corner by the plane's subsampling.
double meanOfPlane(const Image& image, unsigned int plane, const Rectangle& region) {
    const planes::Subsampling shift = planes::subsampling(image.getColorSpace(), plane);
    // A 32-bit sum could overflow after about 16.8 million samples of 255.
    std::uint64_t sum = 0;
    std::uint64_t count = 0;
    // Each step moves by one sample of the plane. With a shift of 1 both ways, a 4 x 4 region
    // contributes 4 samples. The region must not be empty, or the count stays 0; mean checks this.
    for (int y = region.getY(); y < region.getTop(); y += 1 << shift.y) {
        for (int x = region.getX(); x < region.getRight(); x += 1 << shift.x, ++count) {
            sum += pixels::sample(image, plane, x, y);
        }
    }
    return static_cast<double>(sum) / static_cast<double>(count);
}

/// The least-squares quadratic through a 3 x 3 grid: its value and derivatives at the centre.
struct Quadratic {
    double centre, dx, dy, dxx, dxy, dyy;

    explicit Quadratic(const double v[3][3]) {
        const auto row = [&](int r) { return v[r][0] + v[r][1] + v[r][2]; };
        const auto column = [&](int c) { return v[0][c] + v[1][c] + v[2][c]; };
        const double corners = v[0][0] + v[0][2] + v[2][0] + v[2][2];
        const double sides = v[0][1] + v[1][0] + v[1][2] + v[2][1];
        // The weights 5, 2 and -1 add up to 9 over the grid, so a flat grid returns its own level.
        // The fitted centre generally differs from the middle sample, as all nine take part.
        centre = (5 * v[1][1] + 2 * sides - corners) / 9;
        dx = (column(2) - column(0)) / 6;
        dy = (row(2) - row(0)) / 6;
        // The second difference averaged over three rows. It is the full second derivative, which
        // is why `at` halves it. For 10 - x^2 - y^2 the column sums are 25, 28 and 25, giving -2.
        dxx = (column(0) - 2 * column(1) + column(2)) / 3;
        dxy = (v[0][0] - v[2][0] - v[0][2] + v[2][2]) / 4;
        dyy = (row(0) - 2 * row(1) + row(2)) / 3;
    }

    double at(double x, double y) const {
        return centre + dx * x + dy * y + dxx * x * x / 2 + dxy * x * y + dyy * y * y / 2;
    }
};

}  // namespace

bool ImageUtilities::toGreyscale(Image& destination, const Image& source, const double* weights) {
    if (destination.getColorSpace() != Image::GREYSCALE || !weights ||
        destination.getSize() != source.getSize() || !pixels::exist(source)) {
        return false;
    }
    // Grey levels are copied as they are; the weights are not applied, though they must still be
    // given.
    if (source.getColorSpace() == Image::GREYSCALE) return copy(destination, source);
    // RGB results are rounded to nearest and YUV results truncated: 99.7 becomes 100 in the first
    // case and 99 in the second.
    const double rounding = source.isYUV() ? 0 : 0.5;
    pixels::forEach(planes::bounds(source), [&](int x, int y) {
        planes::row(destination, y)[x] =
            truncateTo<unsigned char>(weighPixel(source, x, y, weights) + rounding);
    });
    return true;
}

bool ImageUtilities::getLuminosityHistogram(int* counters, const Image& image) {
    if (!counters || image.getColorSpace() != Image::GREYSCALE || !pixels::exist(image)) {
        return false;
    }
    // The caller provides room for 256 counters. Earlier counts are discarded, so histograms of
    // several images do not add up.
    std::fill_n(counters, 256, 0);
    // Goes row by row through planes::row, so bytes between the end of one row and the start of
    // the next are not counted.
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        std::for_each_n(planes::row(image, y), image.getWidth(),
                        [&](unsigned char level) { ++counters[level]; });
    }
    return true;
}

bool ImageUtilities::mean(double* means, const Image& image, const Rectangle& region) {
    if (!means || !pixels::exist(image) || !planes::contains(image, region) ||
        planes::isEmpty(region.getSize())) {
        return false;
    }
    // Outside the RGB family the three means are those of the planes, in plane order.
    if (image.isRGB()) return RegionKernels::getRegionMeans(means, image, region);
    for (unsigned int plane = 0; plane < 3; ++plane) {
        means[plane] = meanOfPlane(image, plane, region);
    }
    return true;
}

bool ImageUtilities::fft(Matrix<double>& result, const Image& image) {
    Matrix<double> levels;
    return image.toMatrix(levels) && levels.fft(result);
}

bool ImageUtilities::toMatrix(Matrix<float>& matrix, const Image& image) {
    // The overload with weights does not resize, so for packed colour the matrix must already have
    // the image's shape. The other paths below set the dimensions themselves.
    if (planes::isPackedColor(image)) return toMatrix(matrix, image, planes::kLumaWeights);
    if (planes::isEmpty(image)) return matrix.setDimensions(0, 0);
    if (!matrix.setDimensions(image.getHeight(), image.getWidth())) return false;
    // Reads the first plane alone, so chroma plays no part.
    elements::forEach(matrix, [&](auto y, auto x) { matrix(y, x) = planes::row(image, y)[x]; });
    return true;
}

bool ImageUtilities::toMatrix(Matrix<float>& matrix, const Image& image, const double* weights) {
    // Grey images are refused here, as there is nothing to weigh; the overload without weights
    // takes them.
    if (image.getColorSpace() == Image::GREYSCALE || !weights || !pixels::exist(image) ||
        !elements::hasShape(matrix, image.getHeight(), image.getWidth())) {
        return false;
    }
    elements::forEach(matrix, [&](int y, int x) {
        matrix(y, x) = static_cast<float>(weighPixel(image, x, y, weights));
    });
    return true;
}

bool ImageUtilities::subpixelMaxima(double& x, double& y, double& peak, const double grid[3][3]) {
    const Quadratic fit(grid);
    const auto determinant = static_cast<float>(fit.dyy * fit.dxx - fit.dxy * fit.dxy);
    // At a negative determinant the fit is a saddle: the middle sample is reported and the call
    // succeeds. Zero or not-a-number gives the same outputs but false.
    if (!(determinant > 0)) {
        x = y = 0;
        peak = grid[1][1];
        return determinant < 0;
    }
    // Solves for the point where both slopes vanish. For 10 - (x - 0.25)^2 - y^2, dx is 0.5, dxx
    // and dyy are -2 and the determinant is 4, so the offset is 2 * 0.5 / 4 = 0.25.
    const auto xOffset = static_cast<float>((fit.dxy * fit.dy - fit.dyy * fit.dx) / determinant);
    const auto yOffset = static_cast<float>((fit.dxy * fit.dx - fit.dxx * fit.dy) / determinant);
    // An extremum outside the grid is not supported by the samples. The negated test also catches
    // not-a-number. Here x and y keep the caller's values and only the peak is cleared.
    if (!(std::abs(xOffset) <= 1 && std::abs(yOffset) <= 1)) {
        peak = 0;
        return false;
    }
    x = xOffset;
    y = yOffset;
    peak = fit.at(x, y);
    return true;
}

}  // namespace quarnel
