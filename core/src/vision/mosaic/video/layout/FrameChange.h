#pragma once

#include <Eigen/Geometry>

#include "core/src/vision/mosaic/video/support/Homographies.h"

namespace Tarrow {

/// A small change of a frame by a homography, in widths of the frame and about its centre.
enum EChange { EShiftX, EShiftY, EGrowth, ETurn, ESlantX, ESlantY, EStretch, EShear, EChangeCount };
using FrameChange = tnl_vector_fixed<EChangeCount>;
/// By the changes that it makes of small ones.
using ChangeMap = tnl_matrix_fixed<EChangeCount, EChangeCount>;

inline Homography unitScaled(const Homography& H) {
    return H / H(2, 2);
}

/// What `change` adds to the unit matrix.
inline Homography generatorOf(const FrameChange& c) {
    return Homography{{c[EGrowth] + c[EStretch], c[EShear] - c[ETurn], c[EShiftX]},
                      {c[EShear] + c[ETurn], c[EGrowth] - c[EStretch], c[EShiftY]},
                      {c[ESlantX], c[ESlantY], 0}};
}

inline Homography homographyOf(const FrameChange& change) {
    return Homography::Identity() + generatorOf(change);
}

/// How the change that a unit-scaled homography makes grows where `derivative` is added to that.
inline FrameChange growthOfChange(const Homography& H, const Homography& derivative) {
    const Homography G = derivative - H * derivative(2, 2);
    return FrameChange{G(0, 2), G(1, 2), (G(0, 0) + G(1, 1)) / 2, (G(1, 0) - G(0, 1)) / 2,
                       G(2, 0), G(2, 1), (G(0, 0) - G(1, 1)) / 2, (G(0, 1) + G(1, 0)) / 2};
}

/// How the image of `place` under `H` moves where `derivative` is added to that.
inline tnl_vector_2 moveOf(const tnl_vector_2& place, const Homography& H,
                           const Homography& derivative) {
    const tnl_vector_3 image = H * place.homogeneous();
    const tnl_vector_3 growth = derivative * place.homogeneous();
    return (growth.head<2>() - growth.z() * image.hnormalized()) / image.z();
}

inline FrameChange changeOf(const Homography& H) {
    return growthOfChange(Homography::Identity(), unitScaled(H));
}

}  // namespace Tarrow
