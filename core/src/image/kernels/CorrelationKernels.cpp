/*
 * Slides a template over a search region and scores how well it fits at each placement, then finds
 * the best score in the resulting matrix. correlate looks up the metric and the shape of the
 * result, pads the region with black to suit the shape, and has scorePlacements combine OpenCV's
 * covariances with running sums of its own. Distances are best where they are lowest and
 * correlations where they are highest, so the choice between findMinimum and findMaximum depends
 * on the type.
 */
#include "core/src/image/kernels/CorrelationKernels.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/Geometry.h"
#include "core/src/image/matrix/Elements.h"
#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

using Type = CorrelationKernels::CorrelationType;

/// Sums over the pixels of the template or of one window of the search image.
struct Moments {
    double sum;
    double squares;

    /// The sum of the squared differences from the mean; exactly 0 for flat pixels.
    double spread(double count) const { return squares - sum / count * sum; }

    // A sign of -1 takes out what was added before, which lets a window slide without being summed
    // anew.
    void add(const Moments& other, int sign = 1) {
        sum += sign * other.sum;
        squares += sign * other.squares;
    }
};

/// `covariance` is the sum of the products of the differences from the means.
using Metric = double (*)(double covariance, Moments window, Moments pattern, double count);

// Gives back the plain sum of products from the centred one. For a window of 1, 3 and a template
// of 2, 4 the covariance is 2, and 2 + 4 * 6 / 2 = 14 = 1 * 2 + 3 * 4.
double productSum(double covariance, Moments window, Moments pattern, double count) {
    return covariance + window.sum * pattern.sum / count;
}

// Without energy, as with black pixels or, for zero means, flat ones, the score is 0 rather than a
// division by zero. Rounding can push the quotient slightly past 1, hence the clamp.
double normalised(double products, double energy) {
    return energy > 0 ? std::clamp(products / std::sqrt(energy), -1.0, 1.0) : 0;
}

// 0 for equal pixels, and not limited to 1: a template of 3, 4 on black gives 25 / sqrt(1 * 25) =
// 5. The floor of 1 keeps black from dividing by zero, and rounding can't make the distance
// negative.
double squaredDistance(double covariance, Moments window, Moments pattern, double count) {
    const double distance =
        window.squares + pattern.squares - 2 * productSum(covariance, window, pattern, count);
    return std::max(distance, 0.0) /
           std::sqrt(std::max(window.squares, 1.0) * std::max(pattern.squares, 1.0));
}

double crossCorrelation(double covariance, Moments window, Moments pattern, double count) {
    return normalised(productSum(covariance, window, pattern, count),
                      window.squares * pattern.squares);
}

double zeroMeanCorrelation(double covariance, Moments window, Moments pattern, double count) {
    return normalised(covariance, window.spread(count) * pattern.spread(count));
}

enum class Shape { Full, Same, Valid };

struct Method {
    Type type;
    Metric metric;
    Shape shape;
};

constexpr Method kMethods[] = {
    {Type::SquaredDistanceFull, squaredDistance, Shape::Full},
    {Type::SquaredDistanceSame, squaredDistance, Shape::Same},
    {Type::SquaredDistanceValid, squaredDistance, Shape::Valid},
    {Type::CrossCorrelationFull, crossCorrelation, Shape::Full},
    {Type::CrossCorrelationSame, crossCorrelation, Shape::Same},
    {Type::CrossCorrelationValid, crossCorrelation, Shape::Valid},
    {Type::ZeroMeanCorrelationFull, zeroMeanCorrelation, Shape::Full},
    {Type::ZeroMeanCorrelationSame, zeroMeanCorrelation, Shape::Same},
    {Type::ZeroMeanCorrelationValid, zeroMeanCorrelation, Shape::Valid},
};

/// Surrounds the search region with black, so that every placement of the shape lies inside.
cv::Mat pad(const cv::Mat& search, cv::Size pattern, Shape shape) {
    // For a search width of 10 and a template width of 3, Full gives 12 scores, Same 10 and Valid
    // 8. Column 0 has the template's left edge at -2, -1 and 0 respectively, which callers must
    // allow for when they turn a column into a position.
    if (shape == Shape::Valid) return search;
    const cv::Size overhang = pattern - cv::Size(1, 1);
    const cv::Size before = shape == Shape::Full ? overhang : pattern / 2;
    // An even size can't be split evenly: a template 4 wide gets 2 columns before and 1 after, so
    // Same still keeps the size of the region.
    const cv::Size after = shape == Shape::Full ? overhang : overhang - before;
    cv::Mat padded;
    // Without `BORDER_ISOLATED` OpenCV would fill the border with the pixels around the region, as
    // the region is a view into a larger image.
    cv::copyMakeBorder(search, padded, before.height, after.height, before.width, after.width,
                       cv::BORDER_CONSTANT | cv::BORDER_ISOLATED);
    return padded;
}

/// Removing the means first keeps the single-precision sums small, and so accurate.
cv::Mat_<float> covariances(const cv::Mat& search, const cv::Mat& pattern) {
    const auto centred = [](const cv::Mat& pixels) {
        cv::Mat values;
        pixels.convertTo(values, CV_32F, 1, -cv::mean(pixels)[0]);
        return values;
    };
    cv::Mat_<float> result;
    // One mean for the whole search region is enough. The centred template sums to zero, so a
    // constant taken from the window, be it this mean or the window's own, doesn't change the sum
    // of products.
    cv::matchTemplate(centred(search), centred(pattern), result, cv::TM_CCORR);
    return result;
}

/// OpenCV's own normalisations clip the distance at 1 and score a flat template as perfect.
bool scorePlacements(Matrix<float>& scores, const cv::Mat& search, const cv::Mat& pattern,
                     Metric metric) {
    const cv::Mat_<float> covariance = covariances(search, pattern);
    if (!scores.setParameters(covariance.rows, covariance.cols, Matrix<float>::REAL)) return false;
    const Moments ofPattern{cv::sum(pattern)[0], pattern.dot(pattern)};
    // Of each column, over the rows of a window. Sums of whole numbers don't drift.
    std::vector<Moments> columns(search.cols);
    const auto addRow = [&](int y, int sign = 1) {
        const unsigned char* pixels = search.ptr(y);
        for (int x = 0; x < search.cols; ++x) {
            const double pixel = pixels[x];
            columns[x].add({pixel, pixel * pixel}, sign);
        }
    };
    // All rows of the first window but its last. Each round then adds the row that enters and,
    // once its scores are done, removes the one that leaves: with a template of 3 rows, round 0
    // adds row 2 and drops row 0. The columns slide the same way, so the cost of a window's sums
    // doesn't grow with the template.
    for (int y = 0; y < pattern.rows - 1; ++y) addRow(y);
    for (int y = 0; y < covariance.rows; ++y) {
        addRow(y + pattern.rows - 1);
        Moments window{};
        for (int x = 0; x < pattern.cols - 1; ++x) window.add(columns[x]);
        for (int x = 0; x < covariance.cols; ++x) {
            window.add(columns[x + pattern.cols - 1]);
            scores(y, x) = static_cast<float>(
                metric(covariance(y, x), window, ofPattern, pattern.size().area()));
            window.add(columns[x], -1);
        }
        addRow(y, -1);
    }
    return true;
}

// Leaves the outputs alone unless it returns Ok. With a strict order, a later equal score doesn't
// replace the one found first.
template <typename Order>
KernelStatus findFirst(float& value, int& column, int& row, const Matrix<float>& scores,
                       Order order) {
    if (!scores.isReal()) return KernelStatus::Unsupported;
    if (elements::isEmpty(scores)) return KernelStatus::SizeMismatch;
    value = scores(0, 0);
    column = row = 0;
    elements::forEach(scores, [&](int y, int x) {
        // A comparison with NaN is false, so a NaN at the start would never give way; it is
        // replaced by whatever comes next. Later ones can't displace a number.
        if (order(scores(y, x), value) || std::isnan(value)) {
            value = scores(y, x);
            column = x;
            row = y;
        }
    });
    return KernelStatus::Ok;
}

// Scoring reads one byte per pixel, so other colour spaces must be turned away here.
bool isGreyWindow(const Image& image, const Rectangle& region) {
    return image.getColorSpace() == Image::GREYSCALE && geometry::isWindowOf(image, region);
}

}  // namespace

// The template must fit into the search region even for Full and Same, although their padding
// would make room for it.
KernelStatus CorrelationKernels::correlate(Matrix<float>& scores, const Image& searchImage,
                                           const Rectangle& searchRegion,
                                           const Image& templateImage,
                                           const Rectangle& templateRegion, CorrelationType type) {
    const Method* method = std::ranges::find(kMethods, type, &Method::type);
    if (method == std::end(kMethods) || !isGreyWindow(searchImage, searchRegion) ||
        !isGreyWindow(templateImage, templateRegion) ||
        searchRegion.getWidth() < templateRegion.getWidth() ||
        searchRegion.getHeight() < templateRegion.getHeight()) {
        return KernelStatus::Unsupported;
    }
    // Set only by the last step within the guard, so work that breaks off before it counts as a
    // failure.
    bool scored = false;
    checks::guarded([&] {
        const cv::Mat search = planes::view(searchImage)(planes::toRect(searchRegion));
        const cv::Mat pattern = planes::view(templateImage)(planes::toRect(templateRegion));
        scored = scorePlacements(scores, pad(search, pattern.size(), method->shape), pattern,
                                 method->metric);
    });
    return scored ? KernelStatus::Ok : KernelStatus::Unsupported;
}

KernelStatus CorrelationKernels::findMinimum(float& value, int& column, int& row,
                                             const Matrix<float>& scores) {
    return findFirst(value, column, row, scores, std::less());
}

KernelStatus CorrelationKernels::findMaximum(float& value, int& column, int& row,
                                             const Matrix<float>& scores) {
    return findFirst(value, column, row, scores, std::greater());
}

}  // namespace quarnel
