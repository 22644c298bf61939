#include "core/src/vision/stabilization/PathFollower.h"

#include <algorithm>

namespace quarnel::vision::stabilization {
namespace {

constexpr double kOffsetGain = 0.005;
constexpr double kSpeedGain = 0.1;
/// The share of the help that goes on in the next frame.
constexpr double kHelpKept = 0.85;
/// As a share of the limit, so that nothing is divided by 0.
constexpr double kLeastRoom = 0.001;

}  // namespace

cv::Point2d PathFollower::follow(const cv::Point2d& camera, const Settings& settings) {
    _cameraSpeed += kSpeedGain * (camera - _camera - _cameraSpeed);
    cv::Point2d input = _camera;
    _camera = camera;
    if (settings.hold) {
        _help = {};
        return _view;
    }
    for (cv::Point2d& stage : _stages) {
        stage += settings.gain * (input - stage);
        input = stage;
    }
    if (settings.recentre) _offset += kOffsetGain * (camera - _stages.back() - _offset);

    const cv::Point2d alone = _stages.back() + _offset;
    _help *= kHelpKept;
    help(camera - alone - _help, alone - _view + _help, settings.limit);
    const cv::Point2d lag = camera - alone - _help;
    const double distance = cv::norm(lag);
    if (distance > settings.limit) _help += lag * (1 - settings.limit / distance);
    for (cv::Point2d& stage : _stages) stage += _help;
    return _view = alone + _help;
}

/// Changes the help for a view that moves at `speed`, so that the lag does not use up the limit.
void PathFollower::help(const cv::Point2d& lag, const cv::Point2d& speed, double limit) {
    const double distance = cv::norm(lag);
    if (distance == 0) return;
    const cv::Point2d toCamera = lag / distance;
    const double closing = toCamera.dot(_cameraSpeed - speed);
    if (closing <= 0) return;
    const double room = std::max(limit - distance, kLeastRoom * limit);
    _help += toCamera * std::min(closing * closing / room, closing);
}

}  // namespace quarnel::vision::stabilization
