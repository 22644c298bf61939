#pragma once

#include <array>
#include <cstdint>

inline constexpr int tic_max_orientations = 4;
inline constexpr int tic_descriptor_length = 128;

/// A corner on one level of a pyramid.
struct tic_keypoint {
    /// In the pixels of level 0.
    double x = 0;
    double y = 0;
    double scale = 0;  ///< 2^level.
    int level = 0;
    /// In the pixels of `level`.
    double level_x = 0;
    double level_y = 0;
    double response = 0;
    int n_orientations = 0;
    /// Directions of the dominant gradients in radians, from x towards y, in [-pi, pi).
    std::array<double, tic_max_orientations> orientations{};

    bool operator==(const tic_keypoint&) const = default;
};

/// Compared by Euclidean distance.
using tic_descriptor = std::array<std::uint8_t, tic_descriptor_length>;

/// A keypoint with a descriptor for each of its orientations.
struct tic_feature : tic_keypoint {
    std::array<tic_descriptor, tic_max_orientations> descriptors{};

    bool operator==(const tic_feature&) const = default;
};
