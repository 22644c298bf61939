#pragma once

#include "libs/bundle/tbl_prior.h"

namespace quarnel::vision::sim {

/// Keeps the points of the ground near a plane of fixed normal: rigidly where the tie points agree
/// on level ground, and hardly where they show hills. Without it, views that look straight down
/// leave open whether the ground is bent or the lens.
class Relief final : public tbl_prior_impl {
public:
    /// The scene's first points are the ground's; its cameras are that far above the plane.
    Relief(const tbl_scene_euclidean* scene, int pointCount, int viewCount,
           const tnl_vector_4& plane, double cameraHeight);

    /// Moves the plane to the middle of the points. `usualError` is that of the tie points, in
    /// image widths. The first one, while all points are still on the plane, tells how uneven the
    /// ground is; the last ones, how well the tie points know it.
    void update(double usualError);

    /// The plane about which the points lie now, which may slope against the one they were kept
    /// near.
    tnl_vector_4 fitPlane() const;
    /// The standard deviation of the ground's height.
    double getSpread() const { return _spread; }

    int n_residuals() const override { return _pointCount; }
    void compute_residuals(tnl_vector_view residuals) override;
    std::vector<int> elements_of_kind_4(int residual) const override { return {residual}; }
    void jacobian_of_kind_4(int residual, Eigen::Ref<tnl_matrix> rows) override;

private:
    /// Above the plane.
    double getHeight(int point) const;

    int _pointCount;
    int _viewCount;
    tnl_vector_4 _plane;
    double _cameraHeight;
    double _spread = 0;
    double _levelError = 0;
    double _stiffness = 0;
};

}  // namespace quarnel::vision::sim
