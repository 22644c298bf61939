// How the rigid tracker chooses among the peaks of the correlation.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Look.h"
#include "quarnel/vision/Rigid2DObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// What a candidate keeps of its score when correlating backwards leads elsewhere.
constexpr double kFailedCheck = 0.75;
/// In pixels of the pictures that are compared.
constexpr int kBackwardMargin = 3;

double absoluteAngle(const Vector& a, const Vector& b) {
    const double angle = std::atan2(a.getY(), a.getX()) - std::atan2(b.getY(), b.getX());
    return std::abs(std::remainder(angle, 2 * std::numbers::pi));
}

/// Takes a part of a grey frame, so many times smaller.
void cut(const Image& frame, const Rectangle& region, int shrinkage, Image& picture) {
    picture.setColorSpace(Image::GREYSCALE);
    picture.setSize(Size(region.getWidth() / shrinkage, region.getHeight() / shrinkage));
    cv::Mat pixels = planes::view(picture);
    const cv::Rect source(region.getX(), region.getY(), pixels.cols * shrinkage,
                          pixels.rows * shrinkage);
    cv::resize(planes::view(frame)(source), pixels, pixels.size(), 0, 0, cv::INTER_AREA);
}

struct Peak {
    Vector shift;
    float correlation;
};

/// Seeks a region of one frame in an area of another, in smaller pictures if the region is large.
/// The best places come first, and none if that fails.
std::vector<Peak> seek(ImageCorrelator& correlator, const Image& from, const Rectangle& region,
                       const Image& to, const Rectangle& area, unsigned int count, int separation) {
    if (!planes::contains(from, region) || !planes::contains(to, area)) return {};
    const int shrinkage = Look::shrinkageFor(region.getSize());
    Image pattern, place;
    cut(from, region, shrinkage, pattern);
    cut(to, area, shrinkage, place);
    std::vector<Homography> shifts;
    std::vector<float> correlations;
    if (correlator.correlate(pattern, planes::bounds(pattern), place) != ImageCorrelator::SUCCESS ||
        !correlator.getBestResults(shifts, correlations, count, separation / shrinkage)) {
        return {};
    }
    const Vector apart(area.getX() - region.getX(), area.getY() - region.getY());
    std::vector<Peak> peaks;
    for (std::size_t i = 0; i < shifts.size(); ++i) {
        const Vector shift(shifts[i](0, 2), shifts[i](1, 2));
        peaks.push_back({apart + shift * shrinkage, correlations[i]});
    }
    return peaks;
}

}  // namespace

/// The expected position if no peak scores, as for an object as bright as the ground. Nothing if
/// the correlation fails.
auto Rigid2DObjectTracker::choosePeak(Rigid2DObject& object, const Image& frame,
                                      const Search& search) -> std::optional<Candidate> {
    const Rectangle& pattern = object._template.region;
    const int separation =
        toPixel(std::min(pattern.getWidth(), pattern.getHeight()) * PEAK_OVERLAP_ALLOWANCE);
    // A vehicle that is just driving into the picture may begin with a box that sticks out.
    const Rectangle visible = pattern.intersection(planes::bounds(*object._templateImage));
    const std::vector<Peak> peaks = seek(_correlator, *object._templateImage, visible, frame,
                                         object._searchRegion, MAXIMUM_CANDIDATES, separation);
    if (peaks.empty()) return std::nullopt;

    Candidate best{object._expectedPosition, {.forwardBackward = 1}};
    double bestRejected = 0;
    object._rejectedPosition = {-1, -1};
    for (const Peak& peak : peaks) {
        if (peak.correlation / peaks[0].correlation < MINIMUM_CORRELATION_RATIO) break;
        Candidate candidate =
            assess(object, object._template.anchor + peak.shift, peak.correlation, search);
        if (candidate.total >= _settings.confidenceThreshold &&
            forwardBackwardError(object, frame, candidate.position) > 0.25 * areaOf(pattern)) {
            if (candidate.total > bestRejected) {
                bestRejected = candidate.total;
                object._rejectedPosition = candidate.position;
            }
            candidate.scores.forwardBackward = kFailedCheck;
            candidate.total *= kFailedCheck;
        }
        if (candidate.total > best.total) best = candidate;
    }
    return best;
}

auto Rigid2DObjectTracker::assess(const Rigid2DObject& object, const Vector& position,
                                  double correlation, const Search& search) const -> Candidate {
    const Vector diagonal(search.region.getWidth(), search.region.getHeight());
    const double distance = std::sqrt(squaredDistance(object._expectedPosition, position) /
                                      diagonal.dot(diagonal) / 15);
    const double angle =
        absoluteAngle(object._course.velocity, position - object._course.lastMeasured);
    const double turn = search.headingTolerance >= 0.01 ? angle / search.headingTolerance / 4 : 0;

    const Rigid2DObject::Scores scores{
        .position = std::clamp(1 - distance * _settings.positionWeight, 0.5, 1.0),
        .heading = std::clamp(1 - turn * _settings.headingWeight, 0.5, 1.0),
        .correlation = std::clamp(1 - (1 - correlation) * _settings.correlationWeight, 0.0, 1.0),
        .forwardBackward = 1};
    return {position, scores, scores.heading * scores.position * scores.correlation};
}

/// The squared distance from the object at which the template image shows what `frame` shows at
/// `position`; 0 where that cannot be told.
double Rigid2DObjectTracker::forwardBackwardError(const Rigid2DObject& object, const Image& frame,
                                                  const Vector& position) {
    const Rigid2DObject::Template& pattern = object._template;
    const Vector uncorrected = position - pattern.correction;
    const Size size = pattern.region.getSize();
    const Rectangle patch(truncateTo<int>(uncorrected.getX() - size.getWidth() / 2.0),
                          truncateTo<int>(uncorrected.getY() - size.getHeight() / 2.0), size);

    Rectangle window = centredOn(uncorrected, object._searchRegion.getSize());
    const int margin = kBackwardMargin * Look::shrinkageFor(size);
    Rectangle home = pattern.region;
    home.grow(margin);
    Point<int> corners[4];
    home.getCorners(corners);
    for (const Point<int>& corner : corners) window.include(corner);

    const std::vector<Peak> back = seek(_correlator, frame, patch, *object._templateImage,
                                        window.intersection(planes::bounds(frame)), 1, 0);
    if (back.empty()) return 0;
    const Vector shift = back[0].shift;
    // An object that was out of sight need not be found at its old place: only what has stood
    // still counts against it.
    const bool isSearching = object._course.searchingCount > 0 || object._course.moveCount == 0;
    if (isSearching && (shift - pattern.correction).getLength() > margin) return 0;
    return squaredDistance(position + shift, pattern.anchor);
}

}  // namespace quarnel::vision
