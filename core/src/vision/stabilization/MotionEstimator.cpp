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
/// In grey levels. An alignment that ran out of iterations may leave so much.
constexpr double kMostUnfinishedError = 12;
/// A scene is the same if so large a share of its corners moved as one.
constexpr double kSameScene = 0.4;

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
    return {peak, scale * cv::Point2d(static_cast<int>(column) - middle.getX(),
                                      static_cast<int>(row) - middle.getY())};
}

std::optional<Motion> MotionEstimator::estimate(const Rectangle& region, double leastCorrelation) {
    const Placement placement = placeMiddle();
    const auto ground = _ground.find(region, placement.way);
    const bool isSameScene =
        placement.correlation >= leastCorrelation || (ground && ground->share >= kSameScene);
    if (!isSameScene) return std::nullopt;
    const auto toPrevious = ground ? ground->toPrevious : align(region);
    if (!toPrevious) return std::nullopt;

    const double x = _size.getWidth() / 2.0;
    const double y = _size.getHeight() / 2.0;
    Motion motion = matrixToMotion(translation(-x, -y) * *toPrevious * translation(x, y));
    if (_tracker.getMotionModel() == KLTTracker::TRANSLATION) motion.angle = 0;
    return motion;
}

std::optional<Homography> MotionEstimator::align(const Rectangle& region) {
    Homography toPrevious;
    const KLTTracker::ResultEnum result =
        _tracker.track(toPrevious, Homography(), _current, region, _previous, {0, 0, _size});
    const bool isUsable =
        result == KLTTracker::SUCCESS || (result == KLTTracker::MAXIMUM_ITERATIONS &&
                                          _tracker.getRMSError() <= kMostUnfinishedError);
    if (!isUsable) return std::nullopt;
    return toPrevious;
}

}  // namespace quarnel::vision::stabilization
