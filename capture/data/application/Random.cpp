/*
 * Draws single random values, and vectors of them through one helper, from an engine that the
 * caller owns. Each draw builds its distribution afresh, so nothing but the engine carries over
 * between calls, and the same seed and order of calls repeat the same values. There is no lock, so
 * threads that share an engine must take turns.
 */
#include "capture/data/application/Random.h"

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace Fenra {
namespace {

template <class T, class Draw>
std::vector<T>& Fill(std::vector<T>& values, unsigned count, Draw draw) {
    values.resize(count);
    std::ranges::generate(values, draw);
    return values;
}

}  // namespace

void InitRandomEngine(std::mt19937& engine) {
    engine.seed(static_cast<std::uint32_t>(std::time(nullptr)));
}

int RandomInt(std::mt19937& engine, int low, int high) {
    return low < high ? std::uniform_int_distribution(low, high)(engine) : low;
}

float RandomUnitFloat(std::mt19937& engine) {
    return static_cast<float>(std::uniform_real_distribution<double>()(engine));
}

float RandomNormalFloat(std::mt19937& engine, float mean, float deviation) {
    // Scaling a standard normal value by hand allows a deviation of 0, which
    // std::normal_distribution does not.
    return static_cast<float>(mean + deviation * std::normal_distribution<double>()(engine));
}

std::vector<int>& RandomInts(std::mt19937& engine, std::vector<int>& values, int low, int high,
                             unsigned count) {
    return Fill(values, count, [&] { return RandomInt(engine, low, high); });
}

std::vector<float>& RandomUnitFloats(std::mt19937& engine, std::vector<float>& values,
                                     unsigned count) {
    return Fill(values, count, [&] { return RandomUnitFloat(engine); });
}

std::vector<float>& RandomNormalFloats(std::mt19937& engine, std::vector<float>& values, float mean,
                                       float deviation, unsigned count) {
    return Fill(values, count, [&] { return RandomNormalFloat(engine, mean, deviation); });
}

}  // namespace Fenra
