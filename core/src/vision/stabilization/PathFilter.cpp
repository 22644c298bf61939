#include "core/src/vision/stabilization/PathFilter.h"

#include <algorithm>
#include <cmath>

namespace quarnel::vision::stabilization {
namespace {

constexpr unsigned int kFramesToSettle = 100;
/// The largest correction, as a share of the width, at which the view may lock.
constexpr double kSettledCorrection = 0.05;

}  // namespace

void PathFilter::advance(const Motion& step, const Settings& settings) {
    const Motion moved = matrixToMotion(motionToMatrix(_path) * motionToMatrix(step));
    _path = {moved.x, moved.y, _path.angle + step.angle};  // Beyond half a turn, too.

    // From all at strength 0 to about half of what a high one leaves: slow shake at 60 frames a
    // second needs so much smoothing.
    const double gain = std::max((1 - settings.strength) / (1 + settings.strength), 0.001);
    const double limit = settings.maximumCorrection * settings.width;
    const double radius = settings.width / 2;  // So far does a turn move the picture's sides.
    const double distance = std::hypot(_correction.x, _correction.y);
    const bool isCalm =
        _calmFrames > kFramesToSettle && distance < kSettledCorrection * settings.width;
    _settled = settings.lock && (_settled || isCalm);

    const cv::Point2d position =
        _position.follow({_path.x, _path.y}, {gain, limit, !settings.lock, _settled});
    const cv::Point2d turned = _angle.follow({radius * _path.angle, 0}, {gain, limit, true, false});
    _correction =
        matrixToMotion(undo({position.x, position.y, turned.x / radius}) * motionToMatrix(_path));
    ++_calmFrames;
    // The view gives way at the limit, so that no correction exceeds it.
    if (std::hypot(_correction.x, _correction.y) >= 0.999 * limit) {
        _calmFrames = 0;
        _settled = false;
    }
}

}  // namespace quarnel::vision::stabilization
