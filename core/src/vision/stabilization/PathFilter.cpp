#include "core/src/vision/stabilization/PathFilter.h"

#include <algorithm>
#include <numbers>

namespace quarnel::vision::stabilization {
namespace {

/// The gains below are those of video with so many frames a second, or fewer.
constexpr double kUsualFrameRate = 30;
/// High enough to stay near the path, and low enough to take out the shake.
constexpr double kBriskGain = 0.6;
constexpr double kOffsetGain = 0.02;
constexpr double kFreedomGain = 0.2;
constexpr double kRestGain = 0.1;
/// Low enough that a sway is not taken for a pan.
constexpr double kSpeedGain = 0.1;
constexpr double kPaceGain = 0.1;
constexpr double kSlowingGain = 0.2;
/// The view starts to give way so far before the largest correction, as a share of the width.
constexpr double kBrakingDistance = 0.1;
constexpr unsigned int kFramesToSettle = 100;
/// The largest correction, as a share of the width, at which the view may lock.
constexpr double kSettledCorrection = 0.05;

double reach(const Motion& motion) {
    return std::max(std::abs(motion.x), std::abs(motion.y));
}

template <typename Value>
void approach(Value& value, const Value& target, double gain) {
    value += gain * (target - value);
}

/// The gain that lags for as long in frames that follow each other `haste` times as quickly.
double slowed(double gain, double haste) {
    return gain / (gain + haste * (1 - gain));
}

/// By how much `lag` exceeds what it may be. That grows ever more like `lag` itself.
double excessOf(double lag, double limit, double brakingDistance) {
    const double free = limit - brakingDistance;
    const double beyond = std::abs(lag) - free;
    if (beyond <= 0) return 0;
    return std::copysign(beyond - brakingDistance * std::tanh(beyond / brakingDistance), lag);
}

}  // namespace

void PathFilter::advance(const Motion& step, const Settings& settings) {
    const double haste = std::max(settings.frameRate / kUsualFrameRate, 1.0);
    const double base = slowed(std::max(1 - settings.strength, 0.001), haste);
    const bool isCalm =
        _calmFrames > kFramesToSettle && reach(_correction) < kSettledCorrection * settings.width;
    _settled = settings.lock && (_settled || isCalm);
    double freedom = _settled ? 0 : 1;
    for (double& stage : _freedom) {
        approach(stage, freedom, slowed(kFreedomGain, haste));
        freedom = stage;
    }

    const double brisk = std::max(base, slowed(kBriskGain, haste));
    const Motion before = _brisk.back();
    const Motion nearby = follow(_brisk, {brisk, brisk});
    approach(_speed, {nearby.x - before.x, nearby.y - before.y}, slowed(kSpeedGain, haste));
    approach(_lastingSpeed, _speed, slowed(kSpeedGain, haste));
    for (Motion& stage : _smooth) {
        stage.x += freedom * _pace.x;
        stage.y += freedom * _pace.y;
    }
    const Homography fromView = undo(follow(_smooth, {freedom * base, base}));
    const Homography path = motionToMatrix(_path) * motionToMatrix(step);
    _path = matrixToMotion(path);

    const Motion deviation = matrixToMotion(fromView * path);
    const double offsetGain = slowed(kOffsetGain, haste);
    if (settings.recentre) {
        approach(_offset.x, deviation.x, offsetGain);
        approach(_offset.y, deviation.y, offsetGain);
    }
    approach(_offset.angle, deviation.angle, offsetGain);
    const Homography toView = undo(_offset) * fromView;
    _correction = matrixToMotion(toView * path);

    ++_calmFrames;
    if (reach(_correction) >= settings.maximumCorrection * settings.width) {
        _calmFrames = 0;
        _settled = false;
    }
    const double lagWithoutPace = cv::norm(_pace) * std::size(_smooth) / base;
    if (lagWithoutPace > kSettledCorrection * settings.width) _calmFrames = 0;
    const Motion lag = matrixToMotion(toView * motionToMatrix(nearby));
    keepPace(giveWay(lag, settings, slowed(kRestGain, haste)), haste);
}

auto PathFilter::follow(Stages& stages, const Gains& gains) const -> const Motion& {
    const Motion* input = &_path;
    for (Motion& stage : stages) {
        approach(stage.x, input->x, gains.translation);
        approach(stage.y, input->y, gains.translation);
        stage.angle +=
            gains.rotation * std::remainder(input->angle - stage.angle, 2 * std::numbers::pi);
        input = &stage;
    }
    return stages.back();
}

double PathFilter::giveWay(const Motion& lag, const Settings& settings, double restGain) {
    const double limit = settings.maximumCorrection * settings.width;
    const double brakingDistance = std::min(limit / 2, kBrakingDistance * settings.width);
    const auto reduce = [&](double& correction, double lag, double& rest) {
        approach(rest, correction - lag, restGain);
        const double limitOfLag = std::max(limit - std::abs(rest), brakingDistance);
        const double excess = excessOf(lag, limitOfLag, brakingDistance);
        correction -= _freedom.back() * excess;
        return std::min(std::abs(excess) / brakingDistance, 1.0);
    };
    const double across = reduce(_correction.x, lag.x, _rest.x);
    const double down = reduce(_correction.y, lag.y, _rest.y);
    const double radius = settings.width / 2;  // So far does a turn move the picture's sides.
    double turn = radius * _correction.angle;
    reduce(turn, radius * lag.angle, _rest.angle);
    _correction.angle = turn / radius;
    return std::max(across, down);
}

void PathFilter::keepPace(double need, double haste) {
    approach(_pace, _lastingSpeed, slowed(kPaceGain * need, haste));
    if (_pace == cv::Point2d()) return;
    const double slowing = std::clamp(1 - _speed.dot(_pace) / _pace.dot(_pace), 0.0, 1.0);
    _pace *= 1 - slowed(kSlowingGain * slowing * slowing, haste);
}

}  // namespace quarnel::vision::stabilization
