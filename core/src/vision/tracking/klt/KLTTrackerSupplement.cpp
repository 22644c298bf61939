/*
 * Gives the tracker its float-matrix operations with a plain true or false as outcome. Most
 * methods hand their arguments to ImageSupplement and reduce the status they get to a bool; the
 * Sobel filters and the norm run OpenCV on views of the matrices, and two others go through them
 * element by element. The methods are independent of each other and keep no state between calls,
 * so the caller owns all matrices and the order of work.
 */
#include "core/src/vision/tracking/klt/KLTTrackerSupplement.h"

#include <numbers>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/MatrixViews.h"
#include "core/src/image/matrix/Elements.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using Floats = Matrix<float>;

// Callers learn only that an operation failed, not why, since every status but Ok becomes false.
bool isOk(KernelStatus status) {
    return status == KernelStatus::Ok;
}

// The orders are xOrder along x and 1 - xOrder along y, so exactly one direction is
// differentiated, and sign turns the result round. The sizes must agree because OpenCV writes
// through a view of the destination, which cannot change its shape. Without BORDER_ISOLATED the
// filter sees real neighbours outside the region, and repeats elements only at the edge of the
// source matrix itself.
bool sobel(Floats& destination, const Rectangle& destinationRegion, const Floats& source,
           const Rectangle& sourceRegion, int xOrder, double sign) {
    return destination.isReal() && source.isReal() &&
           destinationRegion.getSize() == sourceRegion.getSize() &&
           elements::contains(destination, destinationRegion) &&
           elements::contains(source, sourceRegion) && checks::guarded([&] {
               cv::Sobel(elements::view(source)(planes::toRect(sourceRegion)),
                         elements::view(destination)(planes::toRect(destinationRegion)), CV_32F,
                         xOrder, 1 - xOrder, 3, sign, 0, cv::BORDER_REPLICATE);
           });
}

}  // namespace

KLTTrackerSupplement::KLTTrackerSupplement() {
    ImageSupplement::initializeIPP();
}

// KLTTracker::initialize refuses to start when this is false.
bool KLTTrackerSupplement::isOptimized() {
    return ImageSupplement::isOptimized();
}

bool KLTTrackerSupplement::warpAffine(Floats& destination, const Rectangle& destinationRegion,
                                      const Floats& source, const Rectangle& sourceRegion,
                                      const Homography& transform) {
    return isOk(ImageSupplement::warpAffineRegion(destination, destinationRegion, source,
                                                  sourceRegion, transform));
}

// Takes radians, while the rotation beneath wants degrees and the angle ahead of the shifts: a
// quarter turn of pi / 2 is passed on as 90.
bool KLTTrackerSupplement::shiftAndRotate(Floats& destination, const Rectangle& destinationRegion,
                                          const Floats& source, const Rectangle& sourceRegion,
                                          double xShift, double yShift, double radians) {
    return isOk(ImageSupplement::rotateRegion(destination, destinationRegion, source, sourceRegion,
                                              radians * 180 / std::numbers::pi, xShift, yShift));
}

// A resize by a factor of 1 along both axes, which leaves just the shift.
bool KLTTrackerSupplement::shiftOnly(Floats& destination, const Rectangle& destinationRegion,
                                     const Floats& source, const Rectangle& sourceRegion,
                                     double xShift, double yShift) {
    return isOk(ImageSupplement::resizeShiftRegion(destination, destinationRegion, source,
                                                   sourceRegion, 1, 1, xShift, yShift));
}

bool KLTTrackerSupplement::getAffineBound(Rectangle& bound, const Rectangle& region,
                                          const Homography& transform) {
    return isOk(ImageSupplement::getAffineBound(bound, region, transform));
}

// otherRegion is set against the whole of matrix, so the two must have the same size.
bool KLTTrackerSupplement::inPlaceSubtract(Floats& matrix, const Floats& other,
                                           const Rectangle& otherRegion) {
    return isOk(
        ImageSupplement::subtractInPlace(matrix, elements::bounds(matrix), other, otherRegion));
}

bool KLTTrackerSupplement::imageMultiply(Floats& result, const Floats& a, const Floats& b) {
    return isOk(ImageSupplement::multiply(result, a, b));
}

bool KLTTrackerSupplement::imageMultiply(Floats& matrix, const Floats& other) {
    return isOk(ImageSupplement::multiplyInPlace(matrix, other));
}

// Each corner is the upper left element of the block in its own matrix, so the block may lie at
// different places in the two.
bool KLTTrackerSupplement::imageMultiply(Floats& matrix, const Floats& other, const Size& size,
                                         const Corner& corner, const Corner& otherCorner) {
    return isOk(ImageSupplement::multiplyInPlace(matrix, other, size, corner, otherCorner));
}

// The result takes its new dimensions before the factors are read, so it should be a matrix of its
// own.
bool KLTTrackerSupplement::imageMultiply(Floats& result, const Floats& a, const Floats& b,
                                         const Size& size, const Corner& aCorner,
                                         const Corner& bCorner) {
    return result.setDimensions(size.getHeight(), size.getWidth()) &&
           isOk(ImageSupplement::multiply(result, a, b, size, aCorner, bCorner, {}));
}

// The matrix is both the first operand and the destination. That works because each element
// depends only on the elements at its own position.
bool KLTTrackerSupplement::addProduct(Floats& matrix, const Floats& a, const Floats& b) {
    const auto accumulate = [](float sum, float x, float y) { return sum + x * y; };
    return matrix.isReal() && elements::mapScalars(matrix, accumulate, matrix, a, b);
}

// Both tests look at the original value, so a replaced one is not tested again. With low 0,
// lowValue 5, high 3 and highValue 3, the value -1 becomes 5 and not 3. NaN fails both comparisons
// and stays.
bool KLTTrackerSupplement::thresholdLTValGTVal(Floats& matrix, float low, float lowValue,
                                               float high, float highValue) {
    const auto replace = [=](float value) {
        const float raised = value < low ? lowValue : value;
        return value > high ? highValue : raised;
    };
    return matrix.isReal() && elements::mapScalars(matrix, replace, matrix);
}

// The root of the sum of squares: elements 3 and 4 give 5. Callers that want the sum itself must
// square it again.
bool KLTTrackerSupplement::normL2(double& norm, const Floats& matrix) {
    return matrix.isReal() && checks::guarded([&] { norm = cv::norm(elements::view(matrix)); });
}

// The sign of -1 reverses OpenCV's right minus left. Values that rise by 1 per column give -8, as
// the weights 1, 2 and 1 meet a difference of 2.
bool KLTTrackerSupplement::sobelVertical(Floats& destination, const Rectangle& destinationRegion,
                                         const Floats& source, const Rectangle& sourceRegion) {
    return sobel(destination, destinationRegion, source, sourceRegion, 1, -1);
}

// Here OpenCV's own direction is kept, so values that rise by 1 per row give 8.
bool KLTTrackerSupplement::sobelHorizontal(Floats& destination, const Rectangle& destinationRegion,
                                           const Floats& source, const Rectangle& sourceRegion) {
    return sobel(destination, destinationRegion, source, sourceRegion, 0, 1);
}

bool KLTTrackerSupplement::scaleToRange(Floats& matrix, const Image& grey, const Rectangle& region,
                                        float low, float high) {
    return isOk(ImageSupplement::scaleToRange(matrix, grey, region, low, high));
}

bool KLTTrackerSupplement::scaleToRange(Floats& matrix, const Mask& mask, const Rectangle& region,
                                        float low, float high) {
    return isOk(ImageSupplement::scaleToRange(matrix, mask, region, low, high));
}

bool KLTTrackerSupplement::imageRamp(Floats& matrix, float offset, float slope, bool alongX,
                                     bool alongY) {
    return isOk(ImageSupplement::ramp(matrix, offset, slope, alongX, alongY));
}

}  // namespace quarnel::vision
