#include "core/src/vision/stabilization/PathFollower.h"

#include <algorithm>

namespace quarnel::vision::stabilization {
namespace {

constexpr double kOffsetGain = 0.02;
constexpr double kPanGain = 0.2;

}  // namespace

cv::Point2d PathFollower::follow(const cv::Point2d& camera, const Settings& settings) {
    _pan += kPanGain * (camera - _camera - _pan);
    cv::Point2d input = _camera;
    _camera = camera;
    if (settings.hold) return _view;

    for (cv::Point2d& stage : _stages) {
        stage += settings.gain * (input - stage);
        input = stage;
    }
    if (settings.recentre) _offset += kOffsetGain * (camera - _stages.back() - _offset);

    // The view takes on what it lacks of the pan's speed by the fourth power of its lag: next to
    // nothing near the camera, and all of it at the limit.
    const cv::Point2d alone = _stages.back() + _offset;
    const cv::Point2d lacking = _pan - (alone - _view);
    const cv::Point2d lag = (camera - alone) / settings.limit;
    const double square = lag.dot(lag);
    cv::Point2d help = std::min(square, 1 / square) * std::max(0.0, lag.dot(lacking)) * lag;
    const cv::Point2d rest = camera - alone - help;
    const double distance = cv::norm(rest);
    if (distance > settings.limit) help += rest * (1 - settings.limit / distance);
    for (cv::Point2d& stage : _stages) stage += help;
    return _view = alone + help;
}

}  // namespace quarnel::vision::stabilization
