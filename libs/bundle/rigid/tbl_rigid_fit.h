#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

using tbl_point_list = std::vector<tnl_vector_3>;
using tbl_point_span = std::span<const tnl_vector_3>;

tnl_vector_3 tbl_centroid(tbl_point_span points);
void tbl_subtract_point(tnl_vector_3 offset, tbl_point_list& points);
/// The mean of the middle two for an even count; not a number for none.
double tbl_median(std::span<const double> values);

/// A rotation whose first row lies along `d1`, and whose second points away from `d2` in their
/// plane.
tnl_matrix_3x3 tbl_canonical_frame(const tnl_vector_3& d1, const tnl_vector_3& d2);

/// The proper rotation that best maps the centred points `from` onto the centred points `to`.
/// Throws tnl_exception for sets that differ in size or are not finite.
void tbl_rigid_rotation(tbl_point_span from, tbl_point_span to, tnl_matrix_3x3& R);

/// The motion x -> R x + t that best maps `from` onto `to`, likewise. Returns the RMS residual.
double tbl_rigid_fit(tnl_vector_3& t, tnl_matrix_3x3& R, tbl_point_span from, tbl_point_span to);

/// The RMS residual of a fit between two fixed sets of collinear points, which should vanish.
double tbl_rigid_fit_self_check();
