#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"

/// Grey images that shrink by a constant factor, several to an octave. Level 0 is the largest.
/// Copies share their pixels.
class tic_scale_pyramid {
public:
    tic_scale_pyramid() = default;
    tic_scale_pyramid(int width, int height, int octaves, int levels_per_octave) {
        reset(width, height, octaves, levels_per_octave);
    }

    /// Sizes `octaves` * `levels_per_octave` + 1 levels, each rounded up, without filling them.
    /// Throws `tic_exception` for negative octaves or fewer than one level to each.
    void reset(int width, int height, int octaves, int levels_per_octave);
    void copy_to(tic_scale_pyramid& other) const;

    int n_octaves() const { return m_n_octaves; }
    int n_levels() const { return static_cast<int>(m_levels.size()); }
    /// The size of a level over that of the one before it.
    double scale_step() const { return m_scale_step; }

    /// Throws std::out_of_range when there is no such level.
    tic_grey_image& operator[](int level) { return m_levels.at(level); }
    const tic_grey_image& operator[](int level) const { return m_levels.at(level); }

private:
    int m_n_octaves = 0;
    double m_scale_step = 1;
    std::vector<tic_grey_image> m_levels;
};
