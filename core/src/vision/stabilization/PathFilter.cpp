#include "core/src/vision/stabilization/PathFilter.h"

#include <algorithm>
#include <numbers>

namespace quarnel::vision::stabilization {
namespace {

constexpr double kGainStep = 0.9;
constexpr double kOffsetGain = 0.02;
constexpr unsigned int kFramesToSettle = 100;
/// The largest correction, as a share of the width, at which the view may lock.
constexpr double kSettledCorrection = 0.05;

double baseGain(double strength) {
    return std::max(1 - strength, 0.001);
}

double reach(const Motion& motion) {
    return std::max(std::abs(motion.x), std::abs(motion.y));
}

void approach(double& value, double target, double gain) {
    value += gain * (target - value);
}

}  // namespace

PathFilter::PathFilter(double strength) : _gains{baseGain(strength), baseGain(strength)} {}

void PathFilter::advance(const Motion& step, const Settings& settings) {
    const double base = baseGain(settings.strength);
    const double limit = settings.width * settings.maximumCorrection;
    const Gains entry = _gains;

    if (settings.lock && entry.translation == base && _calmFrames > kFramesToSettle &&
        reach(correction()) < kSettledCorrection * settings.width) {
        _settled = true;
    }
    if (_settled) _gains = {0, base};

    const bool isLoosened = entry.translation > base;
    if (isLoosened) {
        _gains = {std::max(entry.translation * kGainStep, base),
                  std::max(entry.rotation * kGainStep, base)};
    }
    const State next = pass(step, settings.recentre);
    if (reach(next.correction) < limit) {
        if (!isLoosened || reach(next.correction) >= limit / 4) ++_calmFrames;
        _state = next;
        return;
    }

    _gains = {std::clamp(entry.translation / kGainStep, base, 1.0),
              std::clamp(entry.rotation / kGainStep, base, 1.0)};
    _state = pass(step, settings.recentre);
    _calmFrames = 0;
    _settled = false;
}

auto PathFilter::pass(const Motion& step, bool recentre) const -> State {
    State next = _state;
    Motion smoothed = _state.path;
    for (Motion& stage : next.stages) {
        approach(stage.x, smoothed.x, _gains.translation);
        approach(stage.y, smoothed.y, _gains.translation);
        stage.angle +=
            _gains.rotation * std::remainder(smoothed.angle - stage.angle, 2 * std::numbers::pi);
        smoothed = stage;
    }

    const Homography path = motionToMatrix(_state.path) * motionToMatrix(step);
    const Homography toSmoothed = undo(smoothed) * path;
    const Motion deviation = matrixToMotion(toSmoothed);
    if (recentre) {
        approach(next.offset.x, deviation.x, kOffsetGain);
        approach(next.offset.y, deviation.y, kOffsetGain);
    }
    approach(next.offset.angle, deviation.angle, kOffsetGain);

    next.correction = matrixToMotion(undo(next.offset) * toSmoothed);
    next.path = matrixToMotion(path);
    return next;
}

}  // namespace quarnel::vision::stabilization
