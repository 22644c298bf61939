#pragma once

#include <vector>

#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_random.h"

/// Draws samples of points that lie apart. Where most lie close together, as on a ship at sea or
/// along a road, samples drawn among all hardly ever tell of the rest of the picture.
class SpreadSampler {
public:
    SpreadSampler(tmv_points_2d points, int sampleSize);

    /// Whether most points lie in a quarter of the parts, or are too few to tell. False where there
    /// are not enough parts for a sample.
    bool isNeeded() const;
    /// Replaces `sample` by points from different parts, of which each is as likely.
    void draw(std::vector<int>& sample);

private:
    std::vector<std::vector<int>> m_parts;
    int m_sampleSize;
    tnl_index_sampler m_random;
};
