// The robust cost and the priors, on a model whose figures can be worked out by hand.
#include <gmock/gmock.h>

#include <sstream>

#include "libs/bundle/tbl_bundler.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;

template <class T>
struct TwoCameras : tbl_parameter_group<T> {
    int size() const override { return 2; }
};

/// One point that is free in x and y, and starts at the origin.
struct PlanarPoint : tbl_uniform_group<tbl_X, 2> {
    // Three of the four homogeneous coordinates could move in general; here block(0) fills x and y
    // while z stays 0 and w stays 1, so the 4 by 2 Jacobian is the identity with two zero rows
    // below.
    PlanarPoint() : tbl_uniform_group(1) {}
    void get_values(std::span<tbl_X> out) const override { out[0] << block(0), 0, 1; }
    void get_jacobians(std::span<tnl_matrix> out) const override { out[0].setIdentity(4, 2); }
};

struct PlanarScene {
    tnl_vector_2 position() const { return Xs.get(0).head<2>(); }

    TwoCameras<tbl_K> K;
    TwoCameras<tbl_R> R;
    TwoCameras<tbl_t> t;
    PlanarPoint X;
    // Each array is built from the address of a group above it, and the scene from the addresses
    // of the arrays. Members are constructed in the order of their declaration, so this order must
    // stay.
    tbl_parameter_array<tbl_K> Ks{&K};
    tbl_parameter_array<tbl_R> Rs{&R};
    tbl_parameter_array<tbl_t> ts{&t};
    tbl_parameter_array<tbl_X> Xs{&X};
    tbl_scene_euclidean scene{&Ks, &Rs, &ts, &Xs};
};

/// Every camera sees the point at its own x and y.
struct Offsets : tbl_reprojection {
    Offsets(PlanarScene& planar, const tbl_track_set& seen)
        : tbl_reprojection(&planar.scene, &seen), world(planar) {
        // One block row for each observation and one block column for the single point. The
        // residual is the position less the observation, so its derivative is the identity
        // wherever the point is. The blocks filled here therefore stay right, and compute_jacobian
        // can be empty.
        _jacobian = std::make_shared<tbl_block_matrix>(seen.n_observations(), 1);
        for (int i = 0; i < seen.n_observations(); ++i) {
            _jacobian->add_block(tnl_matrix_2x2::Identity(), i, 0);
        }
        _jacobian->finalise();
    }

    void compute_residuals() override {
        for (std::size_t i = 0; i < _residuals.size(); ++i) {
            _residuals[i] = world.position() - observations()[i].position;
        }
    }
    void compute_jacobian() override {}

    const PlanarScene& world;
};

/// Pulls the point's x to 10.
struct Pull : tbl_prior_impl {
    using tbl_prior_impl::tbl_prior_impl;
    int n_residuals() const override { return 1; }
    void compute_residuals(tnl_vector_view r) override {
        r[0] = scene().point_array().get(0).x() - 10;
    }
    std::vector<int> elements_of_kind_4(int) const override { return {0}; }
    // The residual x - 10 has derivative 1 in x and does not depend on y, so only the first column
    // is written.
    void jacobian_of_kind_4(int, Eigen::Ref<tnl_matrix> rows) override { rows(0, 0) = 1; }
};

/// Under a threshold of 2: the residual (1, 0) with weight 4, and the outlier (3, 4) with 0.25.
class RobustCost : public testing::Test {
protected:
    static tbl_track_set observe() {
        tbl_track_set seen;
        // With the point at the origin, the observations (-1, 0) and (-3, -4) leave residuals of
        // length 1 and 5, one on each side of the threshold of 2.
        seen.add_track({{-1, 0}, {-3, -4}}, {0, 1}, {4, 0.25}, 2.0);
        return seen;
    }

    PlanarScene planar;
    tbl_track_set tracks = observe();
    Offsets term{planar, tracks};
};

TEST_F(RobustCost, GrowsLinearlyBeyondTheThreshold) {
    double cost = 0;
    tnl_vector gradient(2), column(2);
    tnl_implicit_matrix<double> hessian;
    tbl_diagonal_blocks blocks;
    term.cost_gradient_and_hessian(cost, gradient, hessian, blocks);
    // The inlier costs 4 * 1 = 4. The outlier costs 0.25 * 2 * (2 * 5 - 2) = 4 as well. The
    // threshold is compared with the length 5 before weighting; with the weighted length 2.5 the
    // figure would differ.
    EXPECT_DOUBLE_EQ(cost, 4 + 0.25 * 2 * (2 * 5 - 2));
    // An inlier adds twice its weight times its residual, here (8, 0). For the outlier that factor
    // shrinks by threshold over length: 2 * 0.25 * 2 / 5 = 0.2.
    EXPECT_LT(difference(gradient, tnl_vector_2(8 + 0.2 * 3, 0.2 * 4)), 1e-14);

    // An outlier's cost is linear along its direction, whatever its weight. It keeps a hundredth of
    // the curvature there, so that no step is endless.
    const tnl_matrix direction{{0.6 * 0.6, 0.6 * 0.8}, {0.6 * 0.8, 0.8 * 0.8}};
    const tnl_matrix expected = 8.2 * tnl_matrix::Identity(2, 2) - 0.99 * 0.2 * direction;
    EXPECT_LT(difference(blocks.at(0), expected), 1e-14);
    // With a single point the whole Hessian is one block, so multiplying by the second unit vector
    // must give that block's second column.
    hessian->mult(tnl_vector_2(0, 1), column);
    EXPECT_LT(difference(column, expected.col(1)), 1e-14);
}

TEST_F(RobustCost, StatisticsTellInliersFromOutliers) {
    // The robust cost 8 is divided by the sum of the weights, 4 + 0.25. The largest residuals are
    // lengths times the root of the weight: 0.5 * 5 = 2.5 and 2 * 1 = 2. Asking for 9 returns just
    // the two there are, largest first.
    EXPECT_DOUBLE_EQ(term.rms(), std::sqrt(8 / 4.25));
    EXPECT_EQ(term.inlier_rms(), 2);
    EXPECT_EQ(term.inlier_fraction(), 0.5);
    EXPECT_EQ(term.max_residual(), 2.5);
    std::vector<double> largest;
    term.largest_residuals(largest, 9);
    EXPECT_THAT(largest, ElementsAre(2.5, 2));

    std::vector<bool> inliers;
    term.track_inliers(inliers, 0);
    EXPECT_THAT(inliers, ElementsAre(true, false));
    // The track's own figures leave the weight out: the length is 1 here, where inlier_rms gives
    // 2.
    EXPECT_EQ(term.track_inlier_rms(0), 1);
    tnl_vector_2 worst;
    term.track_worst_inlier_residual(worst, 0);
    EXPECT_EQ(worst, tnl_vector_2(1, 0));

    std::ostringstream table;
    term.write_residual_table(table);
    EXPECT_EQ(table.str(),
              "Rx_0,Ry_0,Obsx_0,Obsy_0,Rx_1,Ry_1,Obsx_1,Obsy_1,\n1,0,-1,0,3,4,-3,-4,\n");
}

TEST_F(RobustCost, TheLeastSquaresViewFollowsNewWeightsAndIgnoresThresholds) {
    tracks.set_track_weights(0, {4, 9});
    // The refused call must leave the earlier weights whole. Had its first weight been stored, the
    // residuals below would begin with 1 instead of 2.
    EXPECT_THROW(tracks.set_track_weights(0, {1, -1}), tnl_exception);
    term.update_weights();

    tnl_vector residuals, product(4);
    tnl_implicit_matrix<double> jacobian;
    tbl_diagonal_blocks blocks;
    term.weighted_normal_blocks(residuals, jacobian, blocks);
    // Rows are scaled by the root of the weight: 2 * (1, 0) and 3 * (3, 4). The second is far
    // beyond the threshold and still counts in full. The block is 4 + 9 = 13 times the identity,
    // without the factor 2 of the robust Hessian.
    EXPECT_THAT(residuals, ElementsAre(2, 0, 9, 12));
    jacobian->mult(tnl_vector_2(1, 10), product);
    EXPECT_THAT(product, ElementsAre(2, 20, 3, 30));
    EXPECT_EQ(blocks.at(0), 13 * tnl_matrix::Identity(2, 2));
}

TEST(Prior, ShiftsTheAdjustmentByItsWeight) {
    PlanarScene planar;
    tbl_track_set tracks;
    tracks.add_track({{1, 2}, {3, 4}}, {0, 1});
    Offsets term(planar, tracks);
    Pull pull(&planar.scene);
    tbl_prior prior(&pull);
    tbl_bundler bundler(&planar.scene, &tracks, &term);
    bundler.add_prior(&prior, 4);
    while (!bundler.iterate()) {
    }

    // (x - 1)^2 + (x - 3)^2 + 4 (x - 10)^2 / 2 is least at 6.
    EXPECT_LT(difference(planar.position(), tnl_vector_2(6, 3)), 1e-6);
    EXPECT_EQ(bundler.status(), tbl_bundler::converged);
    std::ostringstream report;
    bundler.print_report(report);
    // At the start the observations cost 1 + 4 + 9 + 16 = 30 and the prior 4 * 100 / 2 = 200. At
    // (6, 3) they cost 25 + 1 + 1 + 1 + 8 = 36 and 4 * 16 / 2 = 32.
    EXPECT_THAT(report.str(), testing::HasSubstr("total cost = 230 -> 68 (162)\n"
                                                 "     (reprojection = 30 -> 36)\n"
                                                 "           (priors = 200 -> 32)\n"));
    EXPECT_THROW(bundler.add_prior(&prior, 1), tnl_exception);
}

}  // namespace
}  // namespace quarnel::test
