#pragma once

#include <vector>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/numerics/tnl_matrix.h"

/// Tracks points from one frame to the next by the pyramidal method of Lucas and Kanade.
class tic_multiscale_lucas_kanade_ipp {
public:
    /// Shares the pixels of the earlier and the later frame, which must be equally large.
    void set_pyramids(const tic_grey_pyramid& pyr1, const tic_grey_pyramid& pyr2) {
        m_pyr1 = pyr1;
        m_pyr2 = pyr2;
    }

    /// The side of the square window, in pixels; at least 3.
    void set_window_size(int size) { m_window_size = size; }
    int window_size() const { return m_window_size; }
    /// A level's search ends with a step shorter than this, in pixels.
    void set_threshold(float threshold) { m_threshold = threshold; }
    void set_max_iterations(int iterations) { m_max_iterations = iterations; }
    /// Saves time where few points are sought, which would not tell a change anyway.
    void set_exposure_constant(bool constant) { m_is_exposure_constant = constant; }

    /// Positions are in the pixels of level 0. The search starts at `predicted`, or, if that is
    /// empty, at `points1`. An error is the mean absolute difference of the two windows.
    ///
    /// Without points the outputs are left alone. Pyramids of unequal depth, or predictions of
    /// another number, fail a check. Then, and with unusable settings, no point is found.
    void track(const std::vector<tnl_vector_2>& points1, const std::vector<tnl_vector_2>& predicted,
               std::vector<tnl_vector_2>& points2, std::vector<bool>& found,
               std::vector<float>& errors) const;

private:
    tic_grey_pyramid m_pyr1;
    tic_grey_pyramid m_pyr2;
    int m_window_size = 11;
    float m_threshold = 0.0001F;
    int m_max_iterations = 50;
    bool m_is_exposure_constant = false;
};
