#pragma once

#include <vector>

#include "libs/bundle/tbl_prior.h"

/// Pulls each camera's centre towards a given position. Residual 3 j + k is the difference of
/// camera j along axis k.
class tbl_prior_approximate_ts : public tbl_prior_impl {
public:
    /// Throws tnl_exception unless there is a position for each camera.
    tbl_prior_approximate_ts(const tbl_scene_euclidean* scene, std::vector<tbl_t> positions);

    int n_residuals() const override { return 3 * scene().n_cameras(); }
    void compute_residuals(tnl_vector_view residuals) override;
    std::vector<int> elements_of_kind_3(int residual) const override { return {residual / 3}; }
    void jacobian_of_kind_3(int residual, Eigen::Ref<tnl_matrix> rows) override;

private:
    std::vector<tbl_t> _positions;
};
