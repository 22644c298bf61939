#pragma once

#include <random>
#include <vector>

namespace Fenra {

/// Seeds the engine with the calendar time in seconds.
void InitRandomEngine(std::mt19937& engine);

/// Uniform from `low` to `high`, both included. Without a choice it is `low`, and nothing is drawn.
int RandomInt(std::mt19937& engine, int low, int high);

/// Uniform in [0, 1), though rounding can give 1.
float RandomUnitFloat(std::mt19937& engine);
float RandomNormalFloat(std::mt19937& engine, float mean, float deviation);

/// These fill `values` with what `count` single draws would give, and return it.
std::vector<int>& RandomInts(std::mt19937& engine, std::vector<int>& values, int low, int high,
                             unsigned count);
std::vector<float>& RandomUnitFloats(std::mt19937& engine, std::vector<float>& values,
                                     unsigned count);
std::vector<float>& RandomNormalFloats(std::mt19937& engine, std::vector<float>& values, float mean,
                                       float deviation, unsigned count);

}  // namespace Fenra
