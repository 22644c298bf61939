#include "core/src/vision/stabilization/PathFilter.h"

#include <algorithm>
#include <numbers>

#include "core/src/vision/stabilization/Gains.h"

namespace quarnel::vision::stabilization {
namespace {

constexpr double kOffsetGain = 0.02;
constexpr double kFreedomGain = 0.2;
constexpr unsigned int kFramesToSettle = 100;
/// The largest correction, as a share of the width, at which the view may lock.
constexpr double kSettledCorrection = 0.05;

double reach(const Motion& motion) {
    return std::max(std::abs(motion.x), std::abs(motion.y));
}

/// Moves `value` by `step`, but not past `end`.
void moveUpTo(double end, double& value, double step) {
    value += std::clamp(end - value, std::min(step, 0.0), std::max(step, 0.0));
}

}  // namespace

void PathFilter::advance(const Motion& step, const Settings& settings) {
    const double haste = std::max(settings.frameRate / kUsualFrameRate, 1.0);
    const double base = slowed(std::max(1 - settings.strength, 0.001), haste);
    const double settledReach = kSettledCorrection * settings.width;
    const bool isCalm = _calmFrames > kFramesToSettle && reach(_correction) < settledReach;
    _settled = settings.lock && (_settled || isCalm);
    double freedom = _settled ? 0 : 1;
    for (double& stage : _freedom) {
        approach(stage, freedom, slowed(kFreedomGain, haste));
        freedom = stage;
    }

    smooth({freedom * base, base});
    const Motion pathBefore = _path;
    _path = matrixToMotion(motionToMatrix(_path) * motionToMatrix(step));
    recentre(slowed(kOffsetGain, haste), settings.recentre);
    _correction = seenFromView(_path);

    ++_calmFrames;
    if (reach(_correction) >= settings.maximumCorrection * settings.width) {
        _calmFrames = 0;
        _settled = false;
    }
    const Motion help = this->help(pathBefore, settings, haste);
    const double lagWithoutHelp = reach(help) * std::size(_stages) / base;
    if (lagWithoutHelp > settledReach) _calmFrames = 0;
    carry(help);
    _correction = seenFromView(_path);
    _view = view();
}

void PathFilter::smooth(const Gains& gains) {
    const Motion* input = &_path;
    for (Motion& stage : _stages) {
        approach(stage.x, input->x, gains.translation);
        approach(stage.y, input->y, gains.translation);
        stage.angle +=
            gains.rotation * std::remainder(input->angle - stage.angle, 2 * std::numbers::pi);
        input = &stage;
    }
}

void PathFilter::recentre(double gain, bool position) {
    const Motion deviation = matrixToMotion(undo(_stages.back()) * motionToMatrix(_path));
    if (position) {
        approach(_offset.x, deviation.x, gain);
        approach(_offset.y, deviation.y, gain);
    }
    approach(_offset.angle, deviation.angle, gain);
}

Motion PathFilter::help(const Motion& pathBefore, const Settings& settings, double haste) {
    const Motion cameraBefore = seenFromView(pathBefore);
    const Motion viewBefore = seenFromView(_view);
    const auto sightOf = [&](double Motion::*part, double scale) -> PanFollower::Sight {
        const double lag = _correction.*part;
        return {scale * lag, scale * (lag - cameraBefore.*part), -scale * viewBefore.*part};
    };
    const double limit = settings.maximumCorrection * settings.width;
    const double radius = 0.6 * settings.width;  // So far does a turn move the picture's corners.
    const PanFollower::Settings turning{limit, true, haste, false};
    const PanFollower::Settings shifting{limit, settings.recentre, haste, _settled};
    return {_across.follow(sightOf(&Motion::x, 1), shifting),
            _down.follow(sightOf(&Motion::y, 1), shifting),
            _turning.follow(sightOf(&Motion::angle, radius), turning) / radius};
}

/// A stage that got past the camera's path would go on to draw the view past it.
void PathFilter::carry(const Motion& help) {
    const Motion way =
        matrixToMotion(motionToMatrix({0, 0, view().angle}) * translation(help.x, help.y));
    for (Motion& stage : _stages) {
        if (&stage == &_stages.back()) break;
        moveUpTo(_path.x, stage.x, way.x);
        moveUpTo(_path.y, stage.y, way.y);
        moveUpTo(_path.angle, stage.angle, help.angle);
    }
    _stages.back().x += way.x;
    _stages.back().y += way.y;
    _stages.back().angle += help.angle;
}

Motion PathFilter::view() const {
    return matrixToMotion(motionToMatrix(_stages.back()) * motionToMatrix(_offset));
}

Motion PathFilter::seenFromView(const Motion& place) const {
    return matrixToMotion(undo(view()) * motionToMatrix(place));
}

}  // namespace quarnel::vision::stabilization
