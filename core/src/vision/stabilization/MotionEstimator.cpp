#include "core/src/vision/stabilization/MotionEstimator.h"

#include <utility>

#include "core/src/image/Planes.h"
#include "quarnel/vision/ImageCorrelator.h"

namespace quarnel::vision::stabilization {
namespace {

constexpr unsigned int kLevels = 3;
constexpr unsigned int kIterations = 10;
/// Both in grey levels.
constexpr int kOutlierThreshold = 25;
constexpr double kMaximumUnconvergedError = 12;
/// How far, as a share of its width, a scene may move between frames and stay the same.
constexpr double kSceneReach = 0.2;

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
    return _current.buildGaussianPyramid(working, kLevels);
}

bool MotionEstimator::isSceneChange(double threshold) const {
    const Image* previous = nullptr;
    const Image* current = nullptr;
    if (!_previous.getImage(previous, kLevels - 1) || !_current.getImage(current, kLevels - 1)) {
        return true;
    }
    const Rectangle whole = planes::bounds(*previous);
    const Rectangle middle = middleOf(whole.getSize());

    constexpr auto kMetric = ImageCorrelator::CORRELATION_COEFFICIENT;
    Matrix<float> scores;
    unsigned int row = 0;
    unsigned int column = 0;
    float peak = 0;
    return !ImageCorrelator::computeCorrelationScores(scores, *previous, whole, *current, middle,
                                                      kMetric, ImageCorrelator::VALID) ||
           !ImageCorrelator::findCorrelationPeak(row, column, peak, scores, kMetric) ||
           peak < threshold;
}

std::optional<Motion> MotionEstimator::estimate(const Rectangle& region) {
    Homography toPrevious;
    const KLTTracker::ResultEnum result =
        _tracker.track(toPrevious, Homography(), _current, region, _previous, {0, 0, _size});
    const bool isAccepted =
        result == KLTTracker::SUCCESS || (result == KLTTracker::MAXIMUM_ITERATIONS &&
                                          _tracker.getRMSError() <= kMaximumUnconvergedError);
    if (!isAccepted) return std::nullopt;

    const double x = _size.getWidth() / 2.0;
    const double y = _size.getHeight() / 2.0;
    return matrixToMotion(translation(-x, -y) * toPrevious * translation(x, y));
}

}  // namespace quarnel::vision::stabilization
