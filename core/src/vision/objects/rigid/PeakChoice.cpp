// How the rigid tracker chooses among the peaks of the correlation.

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "quarnel/vision/Rigid2DObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// What a candidate keeps of its score when correlating backwards leads elsewhere.
constexpr double kFailedCheck = 0.75;
/// In pixels.
constexpr unsigned int kBackwardMargin = 3;

/// The squared error at which a candidate is another object: more than half the object's size.
double tolerance(const Rectangle& pattern) {
    return 0.25 * areaOf(pattern);
}

double absoluteAngle(const Vector& a, const Vector& b) {
    const double angle = std::atan2(a.getY(), a.getX()) - std::atan2(b.getY(), b.getX());
    return std::abs(std::remainder(angle, 2 * std::numbers::pi));
}

Vector shiftOf(const Homography& translation) {
    return {translation(0, 2), translation(1, 2)};
}

}  // namespace

/// The total is 0 if no peak scores more. Nothing if the correlation fails.
auto Rigid2DObjectTracker::choosePeak(Rigid2DObject& object, const Image& frame,
                                      const Search& search) -> std::optional<Candidate> {
    const Rectangle& pattern = object._template.region;
    const int separation =
        toPixel(std::min(pattern.getWidth(), pattern.getHeight()) * PEAK_OVERLAP_ALLOWANCE);
    std::vector<Homography> peaks;
    std::vector<float> correlations;
    if (_correlator.correlate(object._templateImage, pattern, frame, object._searchRegion) !=
            ImageCorrelator::SUCCESS ||
        !_correlator.getBestResults(peaks, correlations, MAXIMUM_CANDIDATES, separation) ||
        peaks.empty()) {
        return std::nullopt;
    }

    Candidate best;
    double bestRejected = 0;
    object._rejectedPosition = {-1, -1};
    for (std::size_t i = 0; i < peaks.size(); ++i) {
        if (correlations[i] / correlations[0] < MINIMUM_CORRELATION_RATIO) break;
        Candidate candidate =
            assess(object, object._template.anchor + shiftOf(peaks[i]), correlations[i], search);
        if (candidate.total >= _settings.confidenceThreshold &&
            forwardBackwardError(object, frame, candidate.position) > tolerance(pattern)) {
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
    // Scores fall gently: by an eighth from the middle of the search region to its corners, and by
    // a quarter for a turn that uses up the tolerance.
    const Vector diagonal(search.region.getWidth(), search.region.getHeight());
    const double distance = std::sqrt(squaredDistance(object._expectedPosition, position) /
                                      diagonal.dot(diagonal) / 15);
    const double angle =
        absoluteAngle(object._motionVector, position - object._course.lastMeasured);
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
    // An object that was out of sight need not be found at its old place: only what has stood
    // still counts against it. Its error is at most `farthest`, so that near ones need no search.
    const bool isSearching = object._course.searchingCount > 0 || object._course.moveCount == 0;
    const double farthest =
        (position + pattern.correction - pattern.anchor).getLength() + kBackwardMargin;
    if (isSearching && farthest * farthest < tolerance(pattern.region)) return 0;

    const Vector uncorrected = position - pattern.correction;
    const Size size = pattern.region.getSize();
    const Rectangle patch(truncateTo<int>(uncorrected.getX() - size.getWidth() / 2.0),
                          truncateTo<int>(uncorrected.getY() - size.getHeight() / 2.0), size);

    Rectangle window = centredOn(uncorrected, object._searchRegion.getSize());
    Rectangle home = pattern.region;
    home.grow(kBackwardMargin);
    Point<int> corners[4];
    home.getCorners(corners);
    for (const Point<int>& corner : corners) window.include(corner);

    Homography back;
    float score = 0;
    if (_correlator.correlate(back, score, frame, patch, object._templateImage,
                              window.intersection(planes::bounds(frame))) !=
        ImageCorrelator::SUCCESS) {
        return 0;
    }
    if (isSearching && (shiftOf(back) - pattern.correction).getLength() > kBackwardMargin) return 0;
    return squaredDistance(position + shiftOf(back), pattern.anchor);
}

}  // namespace quarnel::vision
