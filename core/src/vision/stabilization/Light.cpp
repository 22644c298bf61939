#include "core/src/vision/stabilization/Light.h"

#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>
#include <utility>

namespace quarnel::vision::stabilization {
namespace {

/// In grey levels: by how much a pixel may differ in the right light.
constexpr float kNoise = 1.3F;
constexpr double kMostGain = 2;
constexpr int kRounds = 2;
/// By chance, some other contrast always makes a few more pixels alike. A true one makes so many
/// times as many alike.
constexpr float kClearLead = 1.05F;

/// 1 for a pixel that is as it was, and about 0 for one that differs by more than usual.
float likeness(float miss, float usual) {
    const float part = 1 / (1 + miss * miss / (4 * usual * usual));
    return part * part * part * part;
}

float countAlike(const Light& light, const std::vector<Change>& changes) {
    float count = 0;
    for (const Change& change : changes) count += likeness(light.missOf(change), kNoise);
    return count;
}

float medianOf(std::vector<float> values) {
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

/// Gives the pixels that suit `light` the mean and the deviation that they had.
Light improve(const Light& light, const std::vector<Change>& changes) {
    std::vector<float> misses;
    for (const Change& change : changes) misses.push_back(std::abs(light.missOf(change)));
    const float usual = std::max(medianOf(std::move(misses)), kNoise);

    double count = 0;
    cv::Vec2d means;
    cv::Vec2d squares;
    for (const Change& change : changes) {
        const double weight = likeness(light.missOf(change), usual);
        const cv::Vec2d values(change.before, change.now);
        count += weight;
        means += weight * values;
        squares += weight * values.mul(values);
    }
    means /= count;
    // Never 0, or noise would tell the contrast of even ground.
    const cv::Vec2d variances = squares / count - means.mul(means) + cv::Vec2d(1, 1);
    const double gain =
        std::clamp(std::sqrt(variances[0] / variances[1]), 1 / kMostGain, kMostGain);
    return {static_cast<float>(gain), static_cast<float>(means[0] - gain * means[1])};
}

}  // namespace

Light findLight(const std::vector<Change>& changes, float gain) {
    if (changes.empty()) return {gain, 0};
    std::vector<float> steps;
    for (const Change& change : changes) steps.push_back(change.before - gain * change.now);
    return {gain, medianOf(std::move(steps))};
}

float findGain(const std::vector<Change>& changes) {
    if (changes.empty()) return 1;
    const Light sameContrast = findLight(changes, 1);
    Light light = sameContrast;
    for (int round = 0; round < kRounds; ++round) light = improve(light, changes);
    const float enough = kClearLead * countAlike(sameContrast, changes);
    return countAlike(light, changes) > enough ? light.gain : 1;
}

}  // namespace quarnel::vision::stabilization
