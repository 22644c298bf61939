#pragma once

#include <vector>

#include "core/src/vision/superresolution/lorim/Conventions.h"

namespace Lorim {

/// Warps chunks onto the region, with cubic interpolation.
class FrameWarper {
public:
    /// Of the region.
    void SetSize(int width, int height) {
        _width = width;
        _height = height;
    }
    void SetHomographies(const std::vector<tnl_matrix_3x3>& maps) { _homographies = maps; }
    void SetChunks(const std::vector<tic_colour_image>& chunks) { _chunks = chunks; }

    /// Makes an image of each chunk, black where the chunk does not reach. Returns the positions of
    /// the chunks that miss the region's centre; their images are empty.
    std::vector<int> Warp(std::vector<tic_colour_image>& warped) const;

private:
    int _width = 0;
    int _height = 0;
    std::vector<tnl_matrix_3x3> _homographies;
    std::vector<tic_colour_image> _chunks;
};

}  // namespace Lorim
