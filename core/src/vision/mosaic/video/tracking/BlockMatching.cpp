/*
 * Finds where blocks of one picture lie in another by correlating their fine detail. Each block is
 * searched for over the whole area, and its best place is then refined to a fraction of a pixel.
 * Block and place go into two feature sets in step, so that equal indices make a pair.
 */
#include "core/src/vision/mosaic/video/tracking/BlockMatching.h"

#include <opencv2/imgproc.hpp>

namespace Tarrow {
namespace {

/// A picture without its light and shade; 0 where `mask` is not 255.
cv::Mat detailOf(const cv::Mat& image, const cv::Mat& mask) {
    // The difference of two blurs: the wide one takes out slow changes of brightness, the narrow
    // one damps noise of single pixels.
    cv::Mat detail, light;
    image.convertTo(detail, CV_32F);
    cv::GaussianBlur(detail, light, {}, 4);
    cv::GaussianBlur(detail, detail, {}, 1);
    detail -= light;
    if (!mask.empty()) detail.setTo(0, mask != 255);
    return detail;
}

/// Where the parabola through a peak and its neighbours is highest, from that peak.
float summit(float before, float peak, float after) {
    // For 0.6, 0.9 and 0.8 the curvature is -0.4 and the result -0.2 / -0.8 = 0.25, towards the
    // higher neighbour. A flat top gives 0.
    const float curvature = before - 2 * peak + after;
    return curvature < 0 ? (before - after) / (2 * curvature) : 0;
}

}  // namespace

Tessel::MatchSet2ViewPtr matchBlocks(const cv::Mat& a, const cv::Mat& b, const cv::Rect& area,
                                     const cv::Mat& mask, int level) {
    constexpr int kBlocksAcross = 5;
    constexpr int kLeastSize = 8;
    const cv::Mat usable = mask.empty() ? mask : mask(area);
    const cv::Mat from = detailOf(a(area), usable), to = detailOf(b(area), usable);
    const auto blocks = std::make_shared<Tessel::FeatureSet>();
    const auto places = std::make_shared<Tessel::FeatureSet>();
    const auto matches = std::make_shared<Tessel::MatchSet2View>(blocks, places);

    // Blocks overlap by half: a width of 200 gives blocks of 40 every 20 pixels, hence 9 across.
    const int size = area.width / kBlocksAcross, step = size / 2;
    if (size < kLeastSize) return matches;
    const cv::Point2f centre = cv::Point2f(area.tl()) + cv::Point2f(size - 1, size - 1) / 2;
    cv::Mat likeness;
    for (int y = 0; y + size <= area.height; y += step) {
        for (int x = 0; x + size <= area.width; x += step) {
            cv::matchTemplate(to, from({x, y, size, size}), likeness, cv::TM_CCORR_NORMED);
            cv::Point best;
            cv::minMaxLoc(likeness, nullptr, nullptr, nullptr, &best);
            const cv::Rect inside(1, 1, likeness.cols - 2, likeness.rows - 2);
            // A peak on the rim lacks a neighbour for the parabola, and the true one may lie
            // outside.
            if (!inside.contains(best)) continue;
            const auto at = [&](int dx, int dy) {
                return likeness.at<float>(best.y + dy, best.x + dx);
            };
            blocks->addFeature(Tessel::FeaturePoint::onLevel(level, x + centre.x, y + centre.y));
            places->addFeature(Tessel::FeaturePoint::onLevel(
                level, best.x + summit(at(-1, 0), at(0, 0), at(1, 0)) + centre.x,
                best.y + summit(at(0, -1), at(0, 0), at(0, 1)) + centre.y));
            matches->addMatch({matches->numMatches(), matches->numMatches()});
        }
    }
    return matches;
}

}  // namespace Tarrow
