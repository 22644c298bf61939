#include "core/src/vision/georegistration/metadata/SteppedValue.h"

#include <algorithm>
#include <cmath>

namespace quarnel::vision {
namespace {

/// Larger changes are jumps, not steps. In metres, nearly.
constexpr double kCoarsestStep = 250;
/// Rounded values may have been rounded once more, more finely.
constexpr double kStepTolerance = 0.02;

}  // namespace

void SteppedValue::push(std::uint64_t time, double value) {
    if (!_steps.empty() && time <= _steps.back().last) return;
    if (!_steps.empty() && value == _steps.back().value) {
        _steps.back().last = time;
    } else {
        _steps.push_back({time, time, value});
    }
}

bool SteppedValue::isRounded() const {
    const auto changeAt = [&](std::size_t i) {
        return std::abs(_steps[i].value - _steps[i - 1].value);
    };
    double least = kCoarsestStep;
    for (std::size_t i = 1; i < _steps.size(); ++i) least = std::min(least, changeAt(i));

    int single = 0, several = 0;
    for (std::size_t i = 1; i < _steps.size(); ++i) {
        if (_steps[i - 1].first == _steps[i - 1].last) continue;
        ++(changeAt(i) < (1 + kStepTolerance) * least ? single : several);
    }
    return single >= several;
}

double SteppedValue::valueAt(std::uint64_t time) const {
    auto step = std::ranges::upper_bound(_steps, time, {}, &Step::first);
    if (step != _steps.begin()) --step;
    double value = step->value;
    if (step != _steps.begin()) value += shiftTowards(*(step - 1), *step, time);
    if (step + 1 != _steps.end()) value += shiftTowards(*(step + 1), *step, time);
    return value;
}

// The way to the neighbouring value takes as long as the shorter of both steps, so that what stands
// still after a move stays.
double SteppedValue::shiftTowards(const Step& neighbour, const Step& step,
                                  std::uint64_t time) const {
    const double change = neighbour.value - step.value;
    if (step.first == step.last || std::abs(change) > kCoarsestStep) return 0;
    const bool isLater = neighbour.first > step.first;
    const double gap = isLater ? neighbour.first - step.last : step.first - neighbour.last;
    const double toEdge = gap / 2 + (isLater ? step.last - time : time - step.first);
    const double shorter = gap + std::min(step.last - step.first, neighbour.last - neighbour.first);
    return std::max(0.0, 1 - 2 * toEdge / shorter) * change / 2;
}

void SteppedValue::discardBefore(std::uint64_t time) {
    while (_steps.size() > 1 && _steps[1].first < time) _steps.pop_front();
}

}  // namespace quarnel::vision
