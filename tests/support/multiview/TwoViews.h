#pragma once

#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace quarnel::test {

/// Random points and their exact images in K [I | 0] and K R [I | -C], about 1000 x 750 pixels.
struct TwoViews {
    /// A longer focal length, in pixels, moves the points away and keeps their images in place.
    TwoViews(unsigned seed, int count, double focalLength = 900);

    /// With another second camera.
    void moveTo(const tnl_matrix_3x3& rotation, const tnl_vector_3& centre);

    tnl_matrix_3x3 essential() const;
    tnl_matrix_3x3 fundamental() const;
    /// The image points with K^-1 applied.
    std::vector<tnl_vector_2> ideal(tmv_points_2d x) const;

    tnl_matrix_3x3 K, R;
    tnl_vector_3 C;
    tmv_camera P0, P1;
    std::vector<tnl_vector_3> X;
    std::vector<tnl_vector_2> x0, x1;
};

/// Matches under `H` in a frame of 1280 x 720 pixels, with Gaussian noise in both images. The first
/// `outliers` of every ten end at a random place.
struct PlanarMatches {
    PlanarMatches(unsigned seed, int count, const tnl_matrix_3x3& H, double noise, int outliers);

    /// The largest distance between the images of a frame's corner under `estimate` and under H.
    double cornerError(const tnl_matrix_3x3& estimate) const;

    tnl_matrix_3x3 H;
    std::vector<tnl_vector_3> first, second;
};

/// The distance between two matrices at unit norm, whatever their signs.
double differenceUpToScale(const tnl_matrix& a, const tnl_matrix& b);

/// A point in each row.
tnl_matrix rowsOf(tmv_points_2d points);
tnl_matrix rowsOf(tmv_points_3d points);

}  // namespace quarnel::test
