/*
 * Sizes a chain of grey images, each derived from the one before, and copies such a chain level by
 * level.
 */
#include "libs/imagecore/pyramid/tic_scale_pyramid.h"

#include <cmath>

void tic_scale_pyramid::reset(int width, int height, int octaves, int levels_per_octave) {
    if (octaves < 0 || levels_per_octave < 1) throw tic_exception("Invalid number of levels");
    m_n_octaves = octaves;
    m_scale_step = std::exp2(-1.0 / levels_per_octave);
    m_levels.resize(static_cast<std::size_t>(octaves) * levels_per_octave + 1);
    for (tic_grey_image& level : m_levels) {
        level.resize(width, height);
        // Starts from the size already rounded up, so roundings add up: with two levels to an
        // octave, 100 gives 71 and then 51, not 50.
        width = static_cast<int>(std::ceil(width * m_scale_step));
        height = static_cast<int>(std::ceil(height * m_scale_step));
    }
}

void tic_scale_pyramid::copy_to(tic_scale_pyramid& other) const {
    other.m_n_octaves = m_n_octaves;
    other.m_scale_step = m_scale_step;
    other.m_levels.resize(m_levels.size());
    for (int i = 0; i < n_levels(); ++i) m_levels[i].copy_to(other[i]);
}
