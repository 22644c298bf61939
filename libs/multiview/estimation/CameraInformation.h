#pragma once

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/tmv_homogeneous.h"

/// What known points tell about the camera that was fitted to them.
class CameraInformation {
public:
    enum Estimated { kRotation, kRotationAndFocalLength, kRotationAndCentre };

    /// The points' errors have the standard deviations `sigma`.
    CameraInformation(const tmv_camera& P, Estimated estimated, tmv_points_3d X,
                      std::span<const double> sigma);

    /// How many numbers were estimated.
    int parameters() const { return static_cast<int>(_information.rows()); }
    /// The variance, along both axes together, of where the camera shows what lies as far off as
    /// the points and should appear at `x`. Infinite where the points leave the camera open.
    double varianceAt(const tnl_vector_2& x) const;

private:
    static constexpr int kMostParameters = 6;
    using Jacobian = Eigen::Matrix<double, 2, Eigen::Dynamic, 0, 2, kMostParameters>;

    /// The image's change with each parameter. `local` is in camera axes.
    Jacobian jacobian(const tnl_vector_3& local) const;

    DecomposedP _camera;
    Estimated _estimated;
    double _depth = 0;  ///< On average.
    Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, kMostParameters, kMostParameters>
        _information;
};
