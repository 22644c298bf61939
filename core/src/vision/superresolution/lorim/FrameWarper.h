#pragma once

#include <vector>

#include "core/src/vision/superresolution/lorim/Conventions.h"

namespace Lorim {

/// Warps chunks onto the region, with cubic interpolation.
class FrameWarper {
public:
    /// Of the region.
    void SetSize(int width, int height) {
        m_Width = width;
        m_Height = height;
    }
    void SetHomographies(const std::vector<tnl_matrix_3x3>& maps) { m_Homographies = maps; }
    void SetChunks(const std::vector<tic_colour_image>& chunks) { m_Chunks = chunks; }

    /// Makes an image of each chunk, black where the chunk does not reach. Returns the positions of
    /// the chunks that miss the region's centre; their images are empty.
    std::vector<int> Warp(std::vector<tic_colour_image>& warped) const;

private:
    int m_Width = 0;
    int m_Height = 0;
    std::vector<tnl_matrix_3x3> m_Homographies;
    std::vector<tic_colour_image> m_Chunks;
};

}  // namespace Lorim
