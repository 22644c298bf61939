/*
 * Measures the ellipse of a blob near each candidate box. A margin-widened region is cut from the
 * image, blurred and handed to GrowRegion, whose mask and threshold select and weight the pixels
 * for the moments. Mean and covariance of those pixels give centre, axes and angle, which are then
 * moved from region to image coordinates. Duplicates are removed in a separate step on the
 * finished list.
 */
#include "capture/detection/learned/EllipseFitter.h"

#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <optional>

#include "capture/detection/common/DuplicateGrid.h"
#include "capture/detection/learned/RegionGrowth.h"
#include "libs/parallel/ForEach.h"

namespace Blob {
namespace {

constexpr double kRadiansPerDegree = std::numbers::pi / 180;
constexpr float kSigmasPerAxis = 4.5f;

/// Sums over a region's pixels, each weighted by how far it lies beyond the threshold.
struct Moments {
    std::int64_t w = 0, x = 0, y = 0, xx = 0, yy = 0, xy = 0;
};

Moments MeasureMoments(const cv::Mat1b& blurred, const GrownRegion& region, bool isBlack) {
    // An empty mask gives empty bounds, so all sums stay zero and EllipseFromMoments reports a
    // failure.
    const cv::Rect bounds = cv::boundingRect(region.mask);
    Moments sums;
    for (int y = bounds.y; y < bounds.br().y; ++y) {
        for (int x = bounds.x; x < bounds.br().x; ++x) {
            const int excess = blurred(y, x) - region.threshold;
            // The weight is positive on the blob's side of the threshold: at threshold 100 a black
            // blob's pixel of 70 weighs 30, and one of 100 or more is skipped.
            const std::int64_t weight = isBlack ? -excess : excess;
            if (!region.mask(y, x) || weight <= 0) continue;
            sums.w += weight;
            sums.x += weight * x;
            sums.y += weight * y;
            sums.xx += weight * x * x;
            sums.yy += weight * y * y;
            sums.xy += weight * x * y;
        }
    }
    return sums;
}

std::optional<RegionEllipse> EllipseFromMoments(const Moments& sums) {
    if (sums.w == 0) return std::nullopt;
    const auto mean = [&](std::int64_t sum) { return static_cast<double>(sum) / sums.w; };
    const double x = mean(sums.x);
    const double y = mean(sums.y);
    const double xy = mean(sums.xy) - x * y;
    // Covariance is the mean of the products less the product of the means, so the order of the
    // pixels does not matter.
    const cv::Matx22d covariance(mean(sums.xx) - x * x, xy, xy, mean(sums.yy) - y * y);
    // A single pixel or a straight line of pixels has no area and a determinant near zero, so no
    // ellipse can be given.
    if (cv::determinant(covariance) < 1e-13) return std::nullopt;

    cv::Vec2d variances;
    cv::Matx22d directions;
    // OpenCV returns the variances in descending order with the directions as rows, so entry 0 is
    // the major axis. A variance of 4 there gives an axis of 4.5 * 2 = 9.
    if (!cv::eigen(covariance, variances, directions) || !(variances[1] > 0)) return std::nullopt;
    const auto axis = [](double variance) {
        return kSigmasPerAxis * static_cast<float>(std::sqrt(variance));
    };
    const double angle = std::atan2(directions(0, 1), directions(0, 0));
    return RegionEllipse{static_cast<float>(x), static_cast<float>(y), axis(variances[0]),
                         axis(variances[1]), static_cast<float>(angle / kRadiansPerDegree)};
}

/// A box's extent with its margins, cut to the image short of the last pixel. May be empty.
cv::Range RegionRange(std::int64_t first, std::int64_t length, std::int64_t margin, int limit) {
    // In 64 bits the sums cannot overflow. For first 10, length 20, margin 20 and limit 100 the
    // range is 0 to 50; a box starting at 200 gives 99 to 99, which is empty.
    const std::int64_t last = std::max(limit - 1, 0);
    const std::int64_t start = std::clamp<std::int64_t>(first - margin, 0, last);
    return {static_cast<int>(start),
            static_cast<int>(std::clamp(first + length + margin, start, last))};
}

FittedEllipse FitCandidate(const cv::Mat& image, const BlobCandidate& box, int margin) {
    const cv::Range columns = RegionRange(box.x, box.width, margin, image.cols);
    const cv::Range rows = RegionRange(box.y, box.height, margin, image.rows);
    const cv::Mat region = columns.empty() || rows.empty() ? cv::Mat() : image(rows, columns);

    FittedEllipse record{.score = box.score, .isBlack = box.isBlack};
    RegionEllipse ellipse;
    double edgeScore = 0;
    record.failed = FitEllipseInRegion(region, box.isBlack, record.threshold, ellipse, edgeScore);
    // The ellipse is relative to the cut region, so the region's corner is added to place it in
    // the image.
    record.x = ellipse.x + static_cast<float>(columns.start);
    record.y = ellipse.y + static_cast<float>(rows.start);
    record.width = ellipse.majorAxis;
    record.height = ellipse.minorAxis;
    record.angle = static_cast<float>(kRadiansPerDegree * ellipse.angleDegrees);
    record.edgeStrength = std::abs(edgeScore);
    return record;
}

}  // namespace

bool FitEllipseInRegion(const cv::Mat& region, bool isBlack, std::int32_t& threshold,
                        RegionEllipse& ellipse, double& edgeScore) {
    PrepareOpenCvFor(region);
    threshold = 0;
    edgeScore = 0;
    // Set before the first return, so that a failed fit still reports the region's middle and the
    // default axes.
    ellipse = {.x = 0.5f * region.cols, .y = 0.5f * region.rows};
    if (region.empty()) return true;

    cv::Mat1b blurred;
    cv::GaussianBlur(region, blurred, {5, 5}, 2, 2);
    // The threshold is found on the blurred pixels, so the moments must weigh those same pixels
    // and not the raw ones.
    const GrownRegion grown = GrowRegion(blurred, isBlack);
    threshold = grown.threshold;
    edgeScore = grown.edgeScore;

    const auto fitted = EllipseFromMoments(MeasureMoments(blurred, grown, isBlack));
    if (fitted) ellipse = *fitted;
    return !fitted;
}

void FitEllipses(const cv::Mat& image, const std::vector<BlobCandidate>& candidates,
                 std::vector<FittedEllipse>& out, std::int32_t margin, bool parallel,
                 bool keepFailed) {
    // Sized before the loop starts, so that each thread writes only its own slot and the results
    // keep the candidates' order.
    out.assign(candidates.size(), {});
    quarnel::parallel::forEach(
        candidates.size(), parallel ? quarnel::parallel::availableThreads() : 1,
        [&](std::size_t i) { out[i] = FitCandidate(image, candidates[i], margin); });
    // Dropping failures shifts later entries, after which an index no longer leads to its
    // candidate.
    if (!keepFailed) std::erase_if(out, [](const FittedEllipse& fit) { return fit.failed; });
}

void SuppressDuplicateEllipses(std::vector<FittedEllipse>& ellipses, double distanceRatio,
                               double sizeRatio) {
    SuppressDuplicates(ellipses, {distanceRatio, sizeRatio}, &FittedEllipse::edgeStrength,
                       [](const FittedEllipse& fit) {
                           return Footprint{fit.x, fit.y, std::max(fit.width, fit.height)};
                       });
}

}  // namespace Blob
