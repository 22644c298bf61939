#pragma once

#include <iosfwd>
#include <memory>
#include <vector>

#include "libs/bundle/tbl_block_matrix.h"
#include "libs/bundle/tbl_scene.h"
#include "libs/bundle/tbl_schur_solver.h"
#include "libs/bundle/tbl_track_set.h"
#include "libs/numerics/tnl_pcg.h"

/// The data term of a bundle adjustment: a weighted Huber cost on the residual of each observation.
///
/// With weight w and threshold c, a residual r costs w |r|^2 as an inlier (c = 0 or |r| < c) and
/// w c (2 |r| - c) as an outlier. A derived class knows the cameras, and fills in the residuals and
/// their Jacobian. A statistic over nothing is not a number.
class tbl_reprojection {
public:
    /// Both are borrowed, and no track may be added later. Throws tnl_exception unless there is one
    /// track for each point.
    tbl_reprojection(tbl_scene* scene, const tbl_track_set* tracks);
    virtual ~tbl_reprojection() = default;

    /// Fills the residuals from the scene's current parameters.
    virtual void compute_residuals() = 0;
    /// Fills the Jacobian, after `compute_residuals` for the same parameters.
    virtual void compute_jacobian() = 0;

    /// How a bundler measures its steps, unless it is told otherwise.
    virtual tnl_step_metric step_metric() const { return tnl_step_metric::euclidean; }

    /// Takes over changed weights from the track set.
    void update_weights();

    // These evaluate the scene afresh. The caller sizes `gradient`.

    void robust_cost(double& cost);
    void cost_and_gradient(double& cost, tnl_vector_view gradient);
    /// The Gauss-Newton `hessian` shares the Jacobian, and holds until that is computed again.
    void cost_gradient_and_hessian(double& cost, tnl_vector_view gradient,
                                   tnl_implicit_matrix<double>& hessian,
                                   tbl_diagonal_blocks& blocks);

    /// The plain least-squares problem: rows scaled by the root of their weight, no thresholds.
    void weighted_residuals(tnl_vector& residuals);
    void weighted_jacobian(tnl_vector& residuals, tnl_implicit_matrix<double>& jacobian);
    void weighted_normal_blocks(tnl_vector& residuals, tnl_implicit_matrix<double>& jacobian,
                                tbl_diagonal_blocks& blocks);

    /// The root of the cost over the total weight.
    double rms() { return rms_of(evaluate()); }
    double rms_of(double cost) const;
    double inlier_rms();
    double inlier_fraction();
    /// The weighted length of the first of the longest residuals.
    double max_residual();
    /// The `count` largest weighted lengths, descending.
    void largest_residuals(std::vector<double>& lengths, int count);

    /// The relative error of `gradient` at `x`, along a fixed pseudo-random direction within a
    /// range of parameters. The scene is left as it was.
    double check_gradient(int first, int count, const tnl_vector& x, const tnl_vector& gradient);

    // These read the last evaluation.

    /// Solves H y = x for the Hessian of that evaluation with its diagonal replaced by `blocks`.
    /// False where `tbl_schur_solver` cannot.
    bool solve_hessian(const tbl_diagonal_blocks& blocks, tnl_const_vector_view x,
                       tnl_vector_view y);

    void track_residuals(std::vector<tnl_vector_2>& residuals, int track) const;
    void track_inliers(std::vector<bool>& inliers, int track) const;
    /// Unweighted.
    double track_inlier_rms(int track) const;
    /// The track's first residual when no inlier has one; zero for an empty track.
    void track_worst_inlier_residual(tnl_vector_2& residual, int track) const;
    /// Comma-separated: a row for each track, with residual and position for each camera.
    /// A residual whose x is exactly 0 shows as unobserved.
    virtual void write_residual_table(std::ostream& stream) const;

protected:
    /// Throws tnl_exception when the track set has grown.
    std::span<const tbl_observation> observations() const;
    /// For each camera, the index of its last observation in `track`, or -1.
    std::vector<int> observations_by_camera(int track) const;
    /// Compares the gradient with central differences in each run of so many parameters.
    bool gradient_agrees(const std::vector<int>& block_sizes);
    const tbl_track_set& tracks() const { return *_tracks; }
    bool is_inlier(int observation) const { return _inliers[observation]; }

    // For the derived class to fill: an entry for each observation, and two rows of the Jacobian.
    std::vector<tnl_vector_3> _camera_points;
    std::vector<tnl_vector_2> _residuals;
    std::shared_ptr<tbl_block_matrix> _jacobian;

private:
    int n_observations() const { return static_cast<int>(_residuals.size()); }
    double evaluate();
    double weighted_length(int observation) const;
    /// The factor that turns a residual into the derivative of its cost.
    double influence(int observation) const;
    /// The second derivative of its cost by a residual, but never quite flat. While most are
    /// outliers, that of the parabola with this slope here and its least value at zero.
    tnl_matrix_2x2 curvature(int observation) const;
    tnl_vector row_weights() const;
    double cost_at(const tnl_vector& x);

    tbl_scene* _scene;
    const tbl_track_set* _tracks;
    std::vector<double> _weights;
    std::vector<double> _thresholds;
    std::vector<bool> _inliers;
    bool _robust = false;
    bool _mostly_outliers = false;
    std::unique_ptr<tbl_schur_solver> _solver;
};
