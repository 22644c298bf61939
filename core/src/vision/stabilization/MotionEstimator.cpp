#include "core/src/vision/stabilization/MotionEstimator.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/image/Planes.h"
#include "quarnel/vision/ImageCorrelator.h"

namespace quarnel::vision::stabilization {
namespace {

constexpr unsigned int kLevels = 3;
constexpr unsigned int kIterations = 10;
/// In grey levels.
constexpr int kOutlierThreshold = 25;
/// How far, as a share of its width, a scene may move between frames and stay the same.
constexpr double kSceneReach = 0.2;
/// The shift in pixels up to which an alignment that starts from rest needs no help.
constexpr double kSurelyFollowed = 8;
/// An alignment that ends farther from its start, in pixels, has gone astray.
constexpr double kLongestWay = 12;
/// In grey levels. An alignment that ran out of iterations may leave so much.
constexpr double kMostUnfinishedError = 12;
/// Placing a frame's middle on the coarsest level may be out by this many pixels, if it correlates
/// at least so well there.
constexpr double kPlacementError = 6;
constexpr double kClearCorrelation = 0.8;
/// A scene is the same if so large a share of its corners moved as one, by more pixels than a
/// measurement may be out. Across a cut only burned-in text agrees as well, and it stands still.
constexpr double kSceneShare = 0.2;
constexpr double kSceneMove = 0.5;
/// Burned-in text covers less of a picture.
constexpr double kStillSceneShare = 0.4;
/// A caller who wants images to correlate better than this wants more of the corners to agree, too.
constexpr double kUsualThreshold = 0.8;

/// A frame so wide that the margins would take all its rows keeps a third of them.
Rectangle middleOf(const Size& size) {
    const int width = size.getWidth();
    const int height = size.getHeight();
    const int across = static_cast<int>(kSceneReach * width);
    const int down = 2 * across < height ? across : height / 3;
    return {across, down, Size(width - 2 * across, height - 2 * down)};
}

}  // namespace

bool MotionEstimator::initialize(KLTTracker::MotionModelEnum model) {
    if (!_tracker.initialize(model, kIterations)) return false;
    _tracker.setOutlierThreshold(kOutlierThreshold);
    return true;
}

bool MotionEstimator::push(const Image& working) {
    std::swap(_previous, _current);
    _size = working.getSize();
    _ground.push(working);
    return _current.buildGaussianPyramid(working, kLevels);
}

auto MotionEstimator::placeMiddle() const -> Placement {
    const Image* previous = nullptr;
    const Image* current = nullptr;
    if (!_previous.getImage(previous, kLevels - 1) || !_current.getImage(current, kLevels - 1)) {
        return {};
    }
    const Rectangle whole = planes::bounds(*previous);
    const Rectangle middle = middleOf(whole.getSize());

    constexpr auto kMetric = ImageCorrelator::CORRELATION_COEFFICIENT;
    Matrix<float> scores;
    unsigned int row = 0;
    unsigned int column = 0;
    float peak = 0;
    if (!ImageCorrelator::computeCorrelationScores(scores, *previous, whole, *current, middle,
                                                   kMetric, ImageCorrelator::VALID) ||
        !ImageCorrelator::findCorrelationPeak(row, column, peak, scores, kMetric)) {
        return {};
    }
    const double scale = _current.getScaleFactor(0, kLevels - 1);
    return {peak, scale * (static_cast<int>(column) - middle.getX()),
            scale * (static_cast<int>(row) - middle.getY())};
}

std::optional<Motion> MotionEstimator::estimate(const Rectangle& region,
                                                const Rectangle& surroundings,
                                                const Placement& placement, double missed) {
    const auto ground = _ground.find(region, surroundings);
    if (missed > 0 && !(ground && isOfThisScene(*ground, missed))) return std::nullopt;
    const auto toPrevious = ground ? ground->toPrevious : alignAll(region, placement);
    if (!toPrevious) return std::nullopt;

    const auto [x, y] = std::pair(getMiddle().getX(), getMiddle().getY());
    Motion motion = matrixToMotion(translation(-x, -y) * *toPrevious * translation(x, y));
    if (_tracker.getMotionModel() == KLTTracker::TRANSLATION) motion.angle = 0;
    return motion;
}

std::optional<Homography> MotionEstimator::alignAll(const Rectangle& region,
                                                    const Placement& placement) {
    std::optional<Alignment> best = align(region, Homography());
    if (std::hypot(placement.x, placement.y) > kSurelyFollowed) {
        const auto other = align(region, translation(placement.x, placement.y));
        if (!best || (other && other->error < best->error)) best = other;
        if (best && !agrees(*best, placement)) best.reset();
    }
    if (!best) return std::nullopt;
    return best->toPrevious;
}

bool MotionEstimator::isOfThisScene(const GroundFlow::Ground& ground, double missed) const {
    const double way = (ground.toPrevious * getMiddle() - getMiddle()).getLength();
    const double share = way >= kSceneMove ? kSceneShare : kStillSceneShare;
    const double strictness = std::max(0.0, (missed - kUsualThreshold) / (1 - kUsualThreshold));
    return ground.share > share + strictness * (1 - share);
}

bool MotionEstimator::agrees(const Alignment& alignment, const Placement& placement) const {
    const Point<double> placed = getMiddle() + Point<double>(placement.x, placement.y);
    return placement.correlation < kClearCorrelation ||
           (alignment.toPrevious * getMiddle() - placed).getLength() <= kPlacementError;
}

auto MotionEstimator::align(const Rectangle& region, const Homography& start)
    -> std::optional<Alignment> {
    Homography toPrevious;
    const KLTTracker::ResultEnum result =
        _tracker.track(toPrevious, start, _current, region, _previous, {0, 0, _size});
    const Point<double> middle = region.getCenter();
    const double way = (toPrevious * middle - start * middle).getLength();
    const double error = _tracker.getRMSError();
    const bool isUsable =
        result == KLTTracker::SUCCESS ||
        (result == KLTTracker::MAXIMUM_ITERATIONS && error <= kMostUnfinishedError);
    if (!isUsable || way > kLongestWay) return std::nullopt;
    return Alignment{toPrevious, error};
}

}  // namespace quarnel::vision::stabilization
