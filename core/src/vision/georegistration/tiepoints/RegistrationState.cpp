/*
 * Turns a pose into a pixel homography, appends the measured shift, carries both between pyramid
 * levels, and draws one image into another through such a map.
 */
#include "core/src/vision/georegistration/tiepoints/RegistrationState.h"

#include <Eigen/Geometry>
#include <cmath>

namespace quarnel::vision::tiepoints {

tnl_matrix_3x3 CameraPair::homography(const Pose& pose) const {
    const tnl_matrix_3x3 rotation = (Eigen::AngleAxisd(pose.azimuth, tnl_vector_3::UnitY()) *
                                     Eigen::AngleAxisd(-pose.elevation, tnl_vector_3::UnitX()) *
                                     Eigen::AngleAxisd(-pose.roll, tnl_vector_3::UnitZ()))
                                        .toRotationMatrix();
    tnl_matrix_3x3 intrinsic = reference;
    for (int axis = 0; axis < 2; ++axis) {
        intrinsic(axis, axis) *= pose.scale;
        // The rotation would move the principal point by this much, so it is taken off beforehand.
        // The focal length must be scaled first: at 1000 pixels, an azimuth of 0.1 gives 1000 *
        // tan(0.1), about 100.3 pixels.
        intrinsic(axis, 2) -= intrinsic(axis, axis) * rotation(axis, 2) / rotation(2, 2);
    }
    return intrinsic * rotation * inverseFrame;
}

tnl_matrix_3x3 RegistrationState::transform() const {
    return tnl_matrix_3x3{{1, 0, translation.x()}, {0, 1, translation.y()}, {0, 0, 1}} * homography;
}

void RegistrationState::rescale(int levels) {
    const double factor = std::ldexp(1.0, levels);
    // Together with the next line this is S H S^-1 for S = diag(factor, factor, 1). One level up
    // doubles the offsets, halves the perspective terms and leaves the upper left 2 x 2 block as
    // it was.
    homography.topRows<2>() *= factor;
    homography.leftCols<2>() /= factor;
    translation *= factor;
}

void warpOnto(tic_image_base& destination, const tic_rectangle<int>& box, double background,
              const tic_image_base& source, const tnl_matrix_3x3& sourceToDestination,
              imagecore::Interpolation interpolation) {
    // Has to come before the warp, which draws over it.
    destination.view(box.x0, box.y0, box.width(), box.height()).fill(background);
    imagecore::Projection projection;
    std::copy_n(sourceToDestination.data(), projection.size(), projection.begin());
    imagecore::warp(destination, box, source, source.bounds(), projection, {interpolation});
}

}  // namespace quarnel::vision::tiepoints
