/*
 * Resamples the chunks into the region's coordinates, so that a pixel position means the same spot
 * in each of them. The size, the homographies and the chunks must be set first, with one
 * homography per chunk in the same order.
 */
#include "core/src/vision/superresolution/lorim/FrameWarper.h"

#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/imagecore/warp/tic_warp.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace Lorim {
namespace {

bool Covers(const tic_colour_image& chunk, const tnl_vector_2& point) {
    return point.x() >= 0 && point.y() >= 0 && point.x() <= chunk.width() - 1 &&
           point.y() <= chunk.height() - 1;
}

}  // namespace

std::vector<int> FrameWarper::Warp(std::vector<tic_colour_image>& warped) const {
    warped.assign(_chunks.size(), {});
    std::vector<int> missed;
    if (!QUARNEL_CHECK_AS(_homographies.size() == _chunks.size(),
                          "m_Homographies.size() == m_Chunks.size()")) {
        return missed;
    }

    const tnl_vector_2 centre(_width / 2, _height / 2);
    for (int i = 0; i < std::ssize(_chunks); ++i) {
        const tnl_matrix_3x3 toRegion = _homographies[i].inverse();
        // A singular homography inverts to infinities or NaN. An empty chunk covers no point,
        // since its largest coordinate would be -1.
        if (!toRegion.allFinite() || !Covers(_chunks[i], tmv_transfer(_homographies[i], centre))) {
            missed.push_back(i);
            continue;
        }
        warped[i].resize(_width, _height);
        tic_warp_projective_8u_C3(_chunks[i], _chunks[i].bounds(), warped[i], warped[i].bounds(),
                                  tic_motion_model_projective(toRegion), tic_cubic);
    }
    return missed;
}

}  // namespace Lorim
