/*
 * Finds the rotation and translation that best map one point set onto another in the least-squares
 * sense. A fit centres copies of both sets, gets the rotation from a singular value decomposition
 * of their covariance, then derives the translation from the centroids and measures what is left.
 * Small helpers supply centroids, medians and a frame built from two directions.
 */
#include "libs/bundle/rigid/tbl_rigid_fit.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <limits>

#include "libs/numerics/tnl_median.h"
#include "libs/numerics/tnl_svd.h"

namespace {

tbl_point_list centred_on(const tnl_vector_3& centre, tbl_point_span points) {
    tbl_point_list centred(points.begin(), points.end());
    tbl_subtract_point(centre, centred);
    return centred;
}

}  // namespace

tnl_vector_3 tbl_centroid(tbl_point_span points) {
    tnl_vector_3 sum = tnl_vector_3::Zero();
    for (const tnl_vector_3& point : points) sum += point;
    return sum / static_cast<double>(points.size());
}

// The offset is taken by value, so it may be an element of `points` without changing midway.
void tbl_subtract_point(tnl_vector_3 offset, tbl_point_list& points) {
    for (tnl_vector_3& point : points) point -= offset;
}

double tbl_median(std::span<const double> values) {
    if (values.empty() || std::ranges::any_of(values, [](double v) { return std::isnan(v); })) {
        return std::numeric_limits<double>::quiet_NaN();
    }
    return tnl_mean_median(std::vector(values.begin(), values.end()));
}

tnl_matrix_3x3 tbl_canonical_frame(const tnl_vector_3& d1, const tnl_vector_3& d2) {
    // Equals d1 (d1 . d2) - d2 |d1|^2, the part of d2 across d1, reversed: (1, 0, 0) and (1, 1, 0)
    // give (0, -1, 0). It is zero for collinear directions, and the division below then gives NaN.
    const tnl_vector_3 away = d1.cross(d1.cross(d2));
    const tnl_vector_3 u = d1 / d1.norm();
    const tnl_vector_3 v = away / away.norm();
    tnl_matrix_3x3 frame;
    frame << u.transpose(), v.transpose(), u.cross(v).transpose();
    return frame;
}

void tbl_rigid_rotation(tbl_point_span from, tbl_point_span to, tnl_matrix_3x3& R) {
    tnl_require(from.size() == to.size());
    tnl_matrix_3x3 covariance = tnl_matrix_3x3::Zero();
    for (std::size_t i = 0; i < from.size(); ++i) covariance += to[i] * from[i].transpose();
    // Leans an undetermined fit towards the identity.
    covariance.diagonal().array() += 100 * std::numeric_limits<double>::epsilon();

    const tnl_svd_fixed<double, 3> svd(covariance);
    tnl_matrix_3x3 V = svd.V();
    // A negative determinant would make R a reflection. Flipping the last column costs the least
    // fit provided that the singular values come in descending order.
    if (svd.U().determinant() * V.determinant() < 0) V.col(2) *= -1;
    R = svd.U() * V.transpose();
}

double tbl_rigid_fit(tnl_vector_3& t, tnl_matrix_3x3& R, tbl_point_span from, tbl_point_span to) {
    const tnl_vector_3 from_centre = tbl_centroid(from);
    const tnl_vector_3 to_centre = tbl_centroid(to);
    tbl_rigid_rotation(centred_on(from_centre, from), centred_on(to_centre, to), R);
    t = to_centre - R * from_centre;

    double squares = 0;
    // `to` can be indexed by the size of `from` because the rotation step has already thrown on
    // unequal sizes.
    for (std::size_t i = 0; i < from.size(); ++i) {
        squares += (R * from[i] + t - to[i]).squaredNorm();
    }
    return std::sqrt(squares / static_cast<double>(from.size()));
}

double tbl_rigid_fit_self_check() {
    tbl_point_list from, to;
    // Both lines use the same distances along unit directions, so an exact motion exists. The turn
    // about the line is undetermined but does not affect the residual.
    for (const double s : {0.0, 0.5, 0.7, 0.123, 1.3423, 1.94, 1.35, 2.3876, 4.345}) {
        from.push_back(s * tnl_vector_3(0.4, 0.6754, -0.2678).normalized());
        to.push_back(s * tnl_vector_3(0.768, 0.54, 2.438).normalized() + tnl_vector_3(3, 5, 7));
    }
    tnl_vector_3 t;
    tnl_matrix_3x3 R;
    return tbl_rigid_fit(t, R, from, to);
}
