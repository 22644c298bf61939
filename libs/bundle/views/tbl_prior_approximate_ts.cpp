/*
 * Each residual is a scene translation minus its stored position, so the derivative is constant
 * and no scene value enters it.
 */
#include "libs/bundle/views/tbl_prior_approximate_ts.h"

tbl_prior_approximate_ts::tbl_prior_approximate_ts(const tbl_scene_euclidean* scene,
                                                   std::vector<tbl_t> positions)
    : tbl_prior_impl(scene), _positions(std::move(positions)) {
    // Null is tested first because the count is read through `scene`. Surplus positions are
    // accepted and ignored.
    tnl_require(scene && std::ssize(_positions) >= scene->n_cameras());
}

void tbl_prior_approximate_ts::compute_residuals(tnl_vector_view residuals) {
    tnl_require(residuals.size() == n_residuals());
    for (int j = 0; j < scene().n_cameras(); ++j) {
        residuals.segment<3>(3 * j) = scene().translation_array().get(j) - _positions[j];
    }
}

void tbl_prior_approximate_ts::jacobian_of_kind_3(int residual, Eigen::Ref<tnl_matrix> rows) {
    tnl_require_index(residual, n_residuals());
    tnl_require(rows.rows() == 1 && rows.cols() == 3);
    // Residual 7 is camera 2, axis 1: the row is (0, 1, 0).
    rows.row(0) = tnl_vector_3::Unit(residual % 3);
}
