#include "core/src/vision/stabilization/PanFollower.h"

#include <algorithm>
#include <cmath>

#include "core/src/vision/stabilization/Gains.h"

namespace quarnel::vision::stabilization {
namespace {

/// High enough to notice a pan at once, and low enough to take out the jitter between frames.
constexpr double kCameraGain = 0.8;
/// Low enough that a sway is not taken for a pan.
constexpr double kPanGain = 0.05;
/// The share of its distance from where it should be that the view makes up for in a frame.
constexpr double kReturnGain = 0.035;
/// The view may be so far beyond the limit, or ahead of the camera, for a while; as shares of the
/// limit.
constexpr double kLeeway = 0.5;
/// The view keeps still for sways that turn back within so many limits from it.
constexpr double kSwayReach = 2.5;
/// Where sways turned is known for so many frames, and up to twice as many.
constexpr double kSwayFrames = 30;
/// A sway may turn so much later than the last ones, as a share of their width.
constexpr double kSwaySlack = 0.05;
/// Gentle is what takes the view from rest to half the limit in so many frames.
constexpr double kGentleFrames = 20;
/// The view takes on another speed in no fewer frames.
constexpr double kLeastFrames = 2;

/// By how much to change speed in this frame, so that a distance that shrinks by `closing` a frame
/// does not use up the `room`. Nothing is done as long as a gentle change will do later.
double changeFor(double closing, double room, const PanFollower::Settings& settings) {
    if (closing <= 0) return 0;
    const double most = closing / (kLeastFrames * settings.haste);
    if (room <= 0) return most;
    const double frames = kGentleFrames * settings.haste;
    const double gentle = settings.limit / (frames * frames);
    return std::clamp(closing * closing / (2 * room) - gentle, 0.0, most);
}

/// By how much a view must slow down that has `room` until it is too far ahead of the camera.
double brakeFor(double speed, double cameraSpeed, double room,
                const PanFollower::Settings& settings) {
    return changeFor(speed - std::max(cameraSpeed, 0.0), room, settings);
}

}  // namespace

double PanFollower::follow(Sight seen, const Settings& settings) {
    watch(seen.cameraStep, settings.haste);
    seen.lag -= _jitter;
    const double distance = std::abs(seen.lag);
    if (settings.hold || (_help == 0 && distance <= settings.limit)) {
        _speed = seen.viewStep;
        _help = 0;
        return 0;
    }

    _speed = coast(seen, settings);
    const double toCamera = std::copysign(1, seen.lag);
    const double leeway = kLeeway * settings.limit;
    const double hurry = changeFor(toCamera * (_cameraSpeed - _speed),
                                   settings.limit + leeway - distance, settings) -
                         slowingAhead(toCamera, seen, settings);
    const double brake =
        brakeFor(-toCamera * _speed, -toCamera * _cameraSpeed, leeway - distance, settings);
    _speed += toCamera * std::max(hurry, brake);
    _help = _speed - seen.viewStep;
    return _help;
}

void PanFollower::watch(double cameraStep, double haste) {
    _jitter += cameraStep;
    _cameraSpeed = slowed(kCameraGain, haste) * _jitter;
    _jitter -= _cameraSpeed;
    approach(_panSpeed, _cameraSpeed, slowed(kPanGain, haste));

    _sway += _cameraSpeed - _panSpeed;
    if (++_recentFrames > kSwayFrames * haste) {
        _recentFrames = 0;
        const double slack = kSwaySlack * (_recentSways.high - _recentSways.low);
        _earlierSways = {_recentSways.low - slack, _recentSways.high + slack};
        _recentSways = {_sway, _sway};
    }
    _recentSways.low = std::min(_recentSways.low, _sway);
    _recentSways.high = std::max(_recentSways.high, _sway);
}

/// The speed of a view that needs help. It takes on that of the pan, not of each sway, and stops
/// behind the camera unless it may pass.
double PanFollower::coast(const Sight& seen, const Settings& settings) const {
    const double way = std::copysign(1, _help == 0 ? seen.lag : _help);
    const double behind = way * seen.lag;
    const double tooFar = settings.recentre ? behind / 2 : behind - settings.limit;
    double speed = way * _speed;
    approach(speed, way * _panSpeed + kReturnGain / settings.haste * tooFar,
             slowed(kPanGain, settings.haste));
    const double room = behind + (settings.recentre ? kLeeway * settings.limit : 0);
    speed -= brakeFor(speed, way * _cameraSpeed, room, settings);
    return way * std::max(speed, way * seen.viewStep);
}

/// By how much in this frame the camera will slow down by itself on its way. A pan leads to new
/// places, but a sway turns where the last ones did.
double PanFollower::slowingAhead(double way, const Sight& seen, const Settings& settings) const {
    const double end = way > 0 ? std::max(_recentSways.high, _earlierSways.high)
                               : -std::min(_recentSways.low, _earlierSways.low);
    const double left = end - way * _sway;
    const double speed = way * (_cameraSpeed - _panSpeed);
    const bool isFarOut = way * seen.lag + left > kSwayReach * settings.limit;
    return speed <= 0 || left <= 0 || isFarOut ? 0 : speed * speed / (2 * left);
}

}  // namespace quarnel::vision::stabilization
