// Warping, resizing and blending.

#include <algorithm>
#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>
#include <opencv2/imgproc/hal/hal.hpp>
#include <optional>

#include "core/src/image/PlaneViews.h"
#include "libs/checks/Guarded.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel {
namespace {

// The comparisons are exact and h is not normalised first, so a diagonal of 2, 2, 2 counts as
// Perspective although it moves nothing. NaN in the last row also gives Perspective; NaN on the
// diagonal above it fails the > 0 tests and gives Affine.
ImageSupplement::WarpMode classify(const vision::Homography& h) {
    using Mode = ImageSupplement::WarpMode;
    if (h(2, 0) != 0 || h(2, 1) != 0 || h(2, 2) != 1) return Mode::Perspective;
    // A mirror image is no resize: it would come out a pixel off.
    const bool isResize = h(0, 1) == 0 && h(1, 0) == 0 && h(0, 0) > 0 && h(1, 1) > 0;
    return isResize ? Mode::ScaleAndShift : Mode::Affine;
}

/// One dimension of a resize.
struct Axis {
    unsigned int length;
    double factor;

    /// Nothing for a factor that is not positive, or that gives too many pixels.
    static std::optional<Axis> scaled(unsigned int sourceLength, double factor) {
        // Adding a half before the cast truncates rounds halves up: 3 pixels at 1.5 give 5.0, so
        // 5. A small factor can give 0, as 5 at 0.05 gives 0.75; scale() rejects that later
        // through isEmpty.
        const double length = sourceLength * factor + 0.5;
        // The negated form also turns away NaN, for which both comparisons are false. It has to
        // come before the cast, because converting a double that the integer cannot hold is
        // undefined.
        if (!(factor > 0 && length < std::numeric_limits<int>::max())) return std::nullopt;
        return Axis{static_cast<unsigned int>(length), factor};
    }

    // Rounds down to whole chroma samples and recomputes the factor, so that the picture is
    // squeezed and not cropped. 101 pixels at 0.5 give 51, which becomes 50 with a factor of
    // 50/101. A length of 1 becomes 0, which scale() must still catch.
    void makeEven(unsigned int sourceLength) {
        if (length % 2 != 0) {
            --length;
            factor = static_cast<double>(length) / sourceLength;
        }
    }
};

/// OpenCV writes `from * factor` samples with halves rounded to even, whatever room it is given.
/// This is the nearest factor with which that makes `to`.
double fittingFactor(int from, int to, double factor) {
    // Just under a half, so that neither limit lands on a tie. For 3 to 5 at 1.5 the product 4.5
    // would round to 4; the lower limit raises it to 4.500001, which rounds to 5.
    constexpr double kAlmostHalf = 0.499999;
    return std::clamp(factor, (to - kAlmostHalf) / from, (to + kAlmostHalf) / from);
}

/// `cv::resize` would derive the factors from the rounded size.
void resize(const cv::Mat& source, cv::Mat destination, double factorX, double factorY) {
    cv::hal::resize(source.type(), source.data, source.step, source.cols, source.rows,
                    destination.data, destination.step, destination.cols, destination.rows,
                    fittingFactor(source.cols, destination.cols, factorX),
                    fittingFactor(source.rows, destination.rows, factorY), cv::INTER_LINEAR);
}

// The destination must have its final shape already. Chroma planes use the same factors as luma,
// and fittingFactor absorbs what the halved sizes round away.
void resizePlanes(Image& destination, const Image& source, double factorX, double factorY) {
    for (unsigned int plane = 0; plane < source.getNumberOfPlanes(); ++plane) {
        const cv::Mat to = planes::view(destination, plane);
        if (planes::hasFiller(source)) {
            // Resizing straight into the destination would overwrite the fourth byte of its
            // pixels, so the result takes a detour and only three channels are copied over.
            const cv::Mat resized(to.size(), to.type());
            resize(planes::view(source), resized, factorX, factorY);
            planes::copyColors(resized, to);
        } else {
            resize(planes::view(source, plane), to, factorX, factorY);
        }
    }
}

// Size is left out on purpose of the comparison: insert() accepts different sizes, and
// alphaBlend() adds its own size check.
bool isAlike(const Image& first, const Image& second) {
    return first.getColorSpace() == second.getColorSpace() &&
           first.getOrigin() == second.getOrigin();
}

}  // namespace

// The regions are not checked here; Image::insert does that before it calls.
KernelStatus ImageSupplement::insert(Image& destination, const Rectangle& destinationRegion,
                                     const Image& source, const Rectangle& sourceRegion,
                                     const vision::Homography& transform) {
    return warp(destination, destinationRegion, source, sourceRegion, transform,
                classify(transform));
}

bool Image::insert(Image& destination, const Rectangle& destinationRegion,
                   const Rectangle& sourceRegion, const vision::Homography& transform,
                   bool clearFirst) const {
    // All of this is tested before the first write, so a refusal here leaves the destination as it
    // was, even with clearFirst.
    if (!isAlike(destination, *this) || planes::isEmpty(*this) || planes::isEmpty(destination) ||
        !planes::contains(*this, sourceRegion) ||
        !planes::contains(destination, destinationRegion)) {
        return false;
    }
    // Clearing or writing the destination would destroy source pixels still to be read. The call
    // goes on from a copy, whose address differs, so it recurses just once.
    if (&destination == this) {
        Image before;
        return copy(before) &&
               before.insert(destination, destinationRegion, sourceRegion, transform, clearFirst);
    }
    if (clearFirst) destination.clear(destinationRegion);
    return ImageSupplement::insert(destination, destinationRegion, *this, sourceRegion,
                                   transform) == KernelStatus::Ok;
}

bool Image::insert(Image& destination, const Rectangle& destinationRegion,
                   const Rectangle& sourceRegion, const Matrix<double>& transform,
                   bool clearFirst) const {
    // Two rows of three are the least that describe an affine map.
    if (transform.getNumberOfRows() < 2 || transform.getNumberOfColumns() < 3) return false;
    vision::Homography homography;
    homography.setValues(transform);
    return insert(destination, destinationRegion, sourceRegion, homography, clearFirst);
}

bool Image::insert(Image& destination, const vision::Homography& transform, bool clearFirst) const {
    return insert(destination, planes::bounds(destination), planes::bounds(*this), transform,
                  clearFirst);
}

bool Image::insert(Image& destination, const Matrix<double>& transform, bool clearFirst) const {
    return insert(destination, planes::bounds(destination), planes::bounds(*this), transform,
                  clearFirst);
}

bool Image::insert(Image& destination, double x, double y, double angle, double scale,
                   bool clearFirst) const {
    // The off-diagonal terms are exactly 0 for angle 0, but a full turn leaves a sine of about
    // -2.4e-16. Since classify() compares exactly, such a residue is not taken for a plain resize.
    const double cosine = scale * std::cos(angle);
    const double sine = scale * std::sin(angle);
    const double rows[2][3] = {{cosine, -sine, x}, {sine, cosine, y}};
    vision::Homography transform;
    return transform.setValues(rows, 2) && insert(destination, transform, clearFirst);
}

bool Image::scale(Image& destination, double factor) const {
    return scale(destination, factor, factor);
}

bool Image::scale(Image& destination, double factorX, double factorY) const {
    std::optional<Axis> x = Axis::scaled(_width, factorX);
    std::optional<Axis> y = Axis::scaled(_height, factorY);
    if (!x || !y || planes::isEmpty(*this)) return false;
    // Compared before the lengths are made even, so an unchanged odd size is still copied whole.
    // 100 pixels at 1.004 give 100.9, hence 100, and no resampling takes place.
    if (Size(x->length, y->length) == getSize()) return copy(destination);
    // shape() below would change the very image whose pixels and size are still needed.
    if (&destination == this) {
        return planes::inPlace(destination,
                               [&](Image& result) { return scale(result, factorX, factorY); });
    }
    const planes::Subsampling chromaShift = planes::subsampling(_colorSpace, 1);
    if (chromaShift.x != 0) x->makeEven(_width);
    if (chromaShift.y != 0) y->makeEven(_height);
    const Size size(x->length, y->length);
    // Without subsampling, plane 1 is computed as large as the image, so this only matters for
    // YUV: a YUV420 image one pixel wide has 1 >> 1 = 0 chroma columns and nothing to resize from.
    const bool hasChroma = planes::width(*this, 1) > 0 && planes::height(*this, 1) > 0;
    // The order matters: the destination is reshaped only once the request is known to be
    // possible, and its planes are viewed only after they have their new size.
    return hasChroma && !planes::isEmpty(size) &&
           planes::shape(destination, size, _colorSpace, _origin) &&
           checks::guarded([&] { resizePlanes(destination, *this, x->factor, y->factor); });
}

// Unlike scale(), this never shapes the destination: it must already match this image in size,
// colour space and origin. An empty region is refused, not treated as a blend that has nothing to
// do.
bool Image::alphaBlend(Image& destination, const Image& other, const Rectangle& region,
                       AlphaBlendOperationEnum operation) const {
    const auto matches = [&](const Image& image) {
        return isAlike(image, *this) && image.getSize() == getSize();
    };
    return hasAlpha() && matches(other) && matches(destination) && operation <= XOR &&
           planes::contains(*this, region) && !planes::isEmpty(region.getSize()) &&
           ImageUtilities::alphaBlend(destination, *this, other, region, operation);
}

}  // namespace quarnel
