/*
 * Tests the parts under the bundle adjuster one by one: lenses, cameras, rigid objects, priors,
 * block matrices and PostScript output. Analytic derivatives are compared with central differences
 * of the function they belong to, and rotations and fits with SciPy's results. The matrix tests
 * compare with small dense matrices or with products that can be worked out by hand. The shape and
 * the rotation vector at the top are shared by the tests of rigid objects and priors.
 */
#include <gmock/gmock.h>

#include "libs/bundle/rig/tbl_lens_pandrel.h"
#include "libs/bundle/rig/tbl_rig_groups.h"
#include "libs/bundle/rigid/tbl_group_X_rigid_object.h"
#include "libs/bundle/rigid/tbl_rigid_object.h"
#include "libs/bundle/tbl_bundle_hessian.h"
#include "libs/bundle/tbl_prior.h"
#include "libs/bundle/tbl_pswriter.h"
#include "libs/bundle/tbl_rotation.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

const tbl_point_list kShape = {{0, 0, 1}, {3, 1, 0}, {1, 4, 2}, {-2, 1, 5}, {2, -3, 1}};
const tnl_vector_3 kOmega(0.3, -1.1, 0.7);

TEST(Lenses, JacobiansEqualCentralDifferences) {
    const tnl_matrix_3x3 K{{2, 0, 0.1}, {0, 3, -0.2}, {0, 0, 1}};
    tbl_lens_pandrel plain(0.1, 0.02, false);
    tbl_lens_pandrel_K pixels(K, 0.1, 0.02, false, 2, true, true);
    tbl_lens_pandrel_K_raw_rescaling raw(K, 0.1, 0.02, false, 2, true, true);
    const tnl_vector_3 point(1, -2, 5);
    const tnl_vector_2 seen(0.6, -0.9);
    for (tbl_lens_model* lens : std::vector<tbl_lens_model*>{&plain, &pixels, &raw}) {
        const auto byPoint = [&](const tnl_vector& p) { return lens->residual(p, seen); };
        EXPECT_LT(difference(lens->point_jacobian(point, seen), centralDifferences(byPoint, point)),
                  1e-6);

        tnl_vector x(lens->n_lens_parameters());
        lens->get_lens_parameters(x);
        tnl_matrix jacobian;
        lens->lens_jacobian(point, seen, jacobian);
        // This moves the lens itself and leaves it at the last values tried, so the analytic
        // Jacobian has to be taken first.
        const auto byLens = [&](const tnl_vector& at) {
            lens->set_lens_parameters(at);
            return lens->residual(point, seen);
        };
        EXPECT_LT(difference(jacobian, centralDifferences(byLens, x)), 1e-6);
    }
}

TEST(Camera, PointsNearInfinityHaveNoSayInTheNormalisingTransform) {
    // Divided by their last coordinate, the first two points lie at x = 0 and x = 4. The expected
    // transform, 0.5 * x - 1, takes them to -1 and 1. The other two lie at 1e9 and 1e7 and would
    // swamp the centre and scale if they counted.
    const std::vector<tbl_X> points = {{0, 0, 0, 1}, {8, 0, 0, 2}, {1, 0, 0, 1e-9}, {1e7, 0, 0, 1}};
    tnl_matrix_3x4 expected = 0.5 * tnl_matrix_3x4::Identity();
    expected(0, 3) = -1;
    EXPECT_EQ(tbl_normalising_transform(points), expected);
}

TEST(Camera, ProjectionJacobiansEqualCentralDifferences) {
    const tbl_X X(1, -2, 5, 0.5);
    // Five intrinsics, four rotation numbers and three for the centre. The squares of the rotation
    // numbers add up to 1.98, so the derivative is tested away from unit length too.
    const tnl_vector_fixed<12> x{2, 3, 0.1, -0.2, 0.05, 0.1, 0.5, -0.3, 0.8, 1, 2, -3};
    const auto intrinsics = [](const tnl_vector& v) { return tbl_K{v[0], v[1], v[2], v[3], v[4]}; };
    const auto image = [&](const tnl_vector& v) -> tnl_vector {
        return tbl_camera_matrix(intrinsics(v), tbl_R::from_vector(v.segment<4>(5)), v.tail<3>()) *
               X;
    };
    const tbl_R q = tbl_R::from_vector(x.segment<4>(5));
    const auto d = tbl_projection_jacobians(intrinsics(x), tbl_rotation_matrix(q), x.tail<3>(), X);
    tnl_matrix jacobian(3, 12);
    // The chain rule turns the derivative by the entries of the rotation matrix into one by the
    // four rotation numbers, which gives 5 + 4 + 3 = 12 columns in the order of x.
    jacobian << d.by_intrinsics, d.by_rotation.lazyProduct(tbl_rotation_matrix_derivative(q)),
        d.by_centre;
    EXPECT_LT(difference(jacobian, centralDifferences(image, x)), 1e-6);
}

TEST(RigidObject, RotationsAndFitsEqualSciPys) {
    // Reads the list as five rows of three, which relies on points stored without gaps and on
    // row-major matrices.
    const tnl_matrix source = tnl_matrix::Map(kShape[0].data(), 5, 3);
    // Negating all three coordinates is a reflection, not a rotation, so a fit that does not
    // enforce a proper rotation would return a mirroring matrix here.
    const tnl_matrix target = tnl_matrix::Random(5, 3) - source;  // nearly a mirror image
    const auto expected = reference("rotation_and_fit", {kOmega, source, target});
    EXPECT_LT(difference(tbl_rotation_matrix(tbl_quaternion_from_rotation_vector(kOmega)),
                         expected.at(0)),
              1e-9);

    tbl_point_list to;
    for (int i = 0; i < 5; ++i) to.push_back(target.row(i));
    tnl_vector_3 t;
    tnl_matrix_3x3 R;
    tbl_rigid_fit(t, R, kShape, to);
    EXPECT_LT(difference(R, expected.at(1)), 1e-9);
    EXPECT_LT(tbl_rigid_fit_self_check(), 1e-9);
}

TEST(RigidObject, EstimatesReproduceRigidCopies) {
    tbl_point_list observed, shape, translations;
    tbl_rotation_list rotations;
    // Places two copies of the five points, one shifted only and one also turned, so ten observed
    // points come out.
    tbl_rigid_object_predict(observed, kShape, {{1, 2, 3}, {0, 9, 0}},
                             {{}, tbl_quaternion_from_rotation_vector(kOmega)});
    const tnl_vector_3 last = observed.back();
    EXPECT_NEAR(tbl_rigid_object_fit(translations, rotations, shape, observed, 5), 0, 1e-9);
    tbl_rigid_object_fit_median(translations, rotations, shape, observed, 5);
    EXPECT_LT(difference(observed.back(), last), 1e-9);
    EXPECT_LT(shape[2].y(), 0);
    // Ten points cannot be split into objects of 11, which is reported as -1 and not as an
    // exception.
    EXPECT_EQ(tbl_rigid_object_fit(translations, rotations, shape, observed, 11), -1);
}

template <class T>
struct Constant : tbl_parameter_group<T> {
    int size() const override { return 1; }
};

/// Pulls the x coordinate of each listed point to zero.
struct PointPrior : tbl_prior_impl {
    PointPrior(const tbl_scene_euclidean* s, std::vector<int> p) : tbl_prior_impl(s), points(p) {}
    int n_residuals() const override { return points.size(); }
    void compute_residuals(tnl_vector_view r) override {
        for (int i = 0; i < r.size(); ++i) r[i] = scene().point_array().get(points[i]).x();
    }
    // Says which point residual i depends on. It must agree with compute_residuals, since the
    // gradient is carried to the parameters through this index.
    std::vector<int> elements_of_kind_4(int i) const override { return {points[i]}; }
    // Only the x entry is written, so the other entries must already be zero when the rows are
    // handed in.
    void jacobian_of_kind_4(int, Eigen::Ref<tnl_matrix> rows) override { rows(0, 0) = 1; }
    std::vector<int> points;
};

TEST(Prior, GradientThroughOwnAndSharedBlocksEqualsCentralDifferences) {
    Constant<tbl_K> K;
    Constant<tbl_R> R;
    Constant<tbl_t> t;
    // The fixed point becomes number 0. The object added after it supplies numbers 1 to 5 from its
    // first copy and 6 to 10 from its second.
    tbl_group_X_fixed anchor({{1, 2, 3, 1}});
    tbl_group_X_rigid_object object(kShape, {{1, 2, 3}, {0, 9, 0}},
                                    {{}, tbl_quaternion_from_rotation_vector(kOmega)});
    tbl_parameter_array<tbl_K> Ks(&K);
    tbl_parameter_array<tbl_R> Rs(&R);
    tbl_parameter_array<tbl_t> ts(&t);
    tbl_parameter_array<tbl_X> Xs(&anchor);
    Xs.add_group(&object);
    tbl_scene_euclidean scene(&Ks, &Rs, &ts, &Xs);
    // The scene was built without lenses, so asking for them has to throw.
    EXPECT_THROW(scene.lens_array(), tnl_exception);
    tnl_vector x(scene.n_parameters());
    scene.get_parameters(x);
    EXPECT_THROW(Xs.add_group(&anchor), tnl_exception);

    // The first list takes points from both copies, which have their own poses but share one
    // shape. The second reaches only the fixed point, so its gradient is zero, and the third
    // leaves the prior without residuals.
    for (const std::vector<int>& points : {std::vector{2, 3, 7, 9, 10}, {0}, {}}) {
        PointPrior impl(&scene, points);
        tbl_prior prior(&impl);
        const auto cost = [&](const tnl_vector& at) {
            scene.set_parameters(at);
            return tnl_vector(tnl_vector::Constant(1, prior.cost()));
        };
        const tnl_matrix expected = centralDifferences(cost, x);
        // Besides giving the value, this call puts the scene back at x after the differences have
        // moved it. The gradient call below takes no parameters and works from the scene's state.
        double value = cost(x)[0];
        // Starting from ones shows whether old contents are overwritten and not added to.
        tnl_vector gradient = tnl_vector::Ones(x.size());
        prior.cost_and_gradient(value, gradient);
        EXPECT_LT(difference(gradient.transpose(), expected), 1e-6);
    }
}

TEST(BundleHessian, AddsPriorsAndInvertsItsDiagonal) {
    const tnl_matrix data{{4, 1}, {1, 3}}, row{{1, 2}};
    const auto asOperator = [](const tnl_matrix& M) {
        auto blocks = std::make_shared<tbl_block_matrix>(1, 1);
        blocks->add_block(M, 0, 0);
        blocks->finalise();
        return blocks;
    };
    tbl_bundle_hessian H;
    H.set_reprojection_term(asOperator(data), {data});
    // The prior comes as a Jacobian row with weight 10, together with its diagonal block, the
    // row's outer product. The sum is {{14, 21}, {21, 43}}, which takes (1, 1) to (35, 64).
    H.add_prior_term(10, asOperator(row), {tnl_matrix{{1, 2}, {2, 4}}});
    tnl_vector y(2), back(2);
    H.mult(tnl_vector_2(1, 1), y);
    EXPECT_EQ(y, tnl_vector_2(35, 64));
    // With a single block the block diagonal is the whole matrix, so preconditioning must undo the
    // product exactly.
    H.precondition(y, back);
    EXPECT_LT(difference(back, tnl_vector_2(1, 1)), 1e-12);
}

TEST(BlockMatrix, AgreesWithTheDenseMatrixAndKeepsItsStructure) {
    tnl_matrix dense = tnl_matrix::Random(4, 9);
    // The lower right block is zero and is never added below, so the product must treat an absent
    // block as zeros.
    dense.bottomRightCorner(2, 5).setZero();
    tbl_block_matrix J(2, 2);
    J.add_block(dense.block(0, 0, 2, 4), 0, 0);
    J.add_block(dense.block(0, 4, 2, 5), 0, 1);
    J.add_block(dense.block(2, 0, 2, 4), 1, 0);
    J.finalise();
    tnl_vector x = tnl_vector::Random(9), y(4);
    J.mult(x, y);
    EXPECT_LT(difference(y, dense * x), 1e-14);

    const tnl_matrix W{{2, 1, 0, 0}, {1, 3, 0, 0}, {0, 0, 4, -1}, {0, 0, -1, 5}};
    tbl_diagonal_blocks blocks;
    // The weights are 2x2 blocks along the diagonal, passed as the diagonal and the one above it.
    // The middle entry of the latter is 0, as it would link two separate blocks.
    J.jtwj_diagonal_blocks_2x2(W.diagonal(), W.diagonal(1), blocks);
    const tnl_matrix normal = dense.transpose().lazyProduct(W).eval().lazyProduct(dense);
    EXPECT_LT(difference(blocks[0], normal.topLeftCorner(4, 4)), 1e-13);
    EXPECT_LT(difference(blocks[1], normal.bottomRightCorner(5, 5)), 1e-13);
    J.clear();
    // Clearing keeps the block sizes, so a 4 by 9 matrix is refused where a 2 by 4 one stood.
    EXPECT_THROW(J.add_block(dense, 0, 0), tnl_exception);
}

TEST(BlockMatrix, WritesItsEntriesAndItsStructure) {
    tbl_block_diag_matrix D(2);
    D.set_block(tnl_matrix{{1, 0}, {2.5, 3}}, 0);
    D.set_block(tnl_matrix{{-4}}, 1);
    D.finalise();

    const TemporaryDirectory folder;
    ASSERT_TRUE(D.write_triplets(folder / "entries"));
    // After the line with the size come row, column and value, counted from one. The zero stored
    // inside the first block is left out.
    EXPECT_EQ(readText(folder / "entries"), "3 3 0\n1 1 1\n2 1 2.5\n2 2 3\n3 3 -4\n");
    ASSERT_TRUE(D.write_eps(folder / "structure"));
    EXPECT_THAT(readText(folder / "structure"), testing::HasSubstr("2 2.5 moveto\n2.5 2.5 lineto"));
    EXPECT_FALSE(D.write_triplets(folder / "absent/entries"));
}

TEST(PostScript, CentresTheImageAndPrintsAnyText) {
    TemporaryDirectory folder;
    const std::string name = folder / "plot.eps";
    tbl_pswriter writer;
    writer.set_image_range(0, 0, 10, 10);
    writer.set_paper(tbl_pswriter::a4, tbl_pswriter::portrait);
    // Drawing is refused until a file is open, whereas the range and paper are set beforehand.
    EXPECT_THROW(writer.point(1, 1), tnl_exception);
    writer.open(name);
    writer.text(1, 2, "a) quit");
    ASSERT_TRUE(writer.close());
    const std::string text = readText(name);
    // A4 measures about 595 by 842 points. Margins of 72 leave a width of 451, from 72 to 523; the
    // square image is as high as it is wide and sits in the middle, from about 196 to 646.
    EXPECT_THAT(text, testing::HasSubstr("%%BoundingBox: 72 196 523 646\n"));
    // An unescaped closing bracket would end the PostScript string early and turn the rest of the
    // text into commands.
    EXPECT_THAT(text, testing::HasSubstr(R"( (a\) quit) show)"));
    run({"gs", "-q", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-sDEVICE=nullpage", name});
}

}  // namespace
}  // namespace quarnel::test
