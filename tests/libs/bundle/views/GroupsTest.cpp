/*
 * Checks how each kind of parameter group turns cameras, points and lenses into a flat vector of
 * numbers and back. Most tests put a group into a parameter array, read or set the vector, and
 * compare the objects that the array then returns. Setting parameters changes the objects at once,
 * while commit may choose a new base for them but must not move them. The last test evaluates the
 * lenses directly.
 */
#include <gmock/gmock.h>

#include "libs/bundle/tbl_lens_pinhole.h"
#include "libs/bundle/tbl_parameter_array.h"
#include "libs/bundle/views/tbl_camera_groups.h"
#include "libs/bundle/views/tbl_lens_ravell.h"
#include "libs/bundle/views/tbl_point_groups.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;
using Points = std::vector<tnl_vector_3>;

tnl_vector parametersOf(const tbl_parameter_array_base& array) {
    tnl_vector x(array.n_parameters());
    array.get_parameters(x);
    return x;
}

tnl_vector_3 pointOf(const tbl_parameter_array<tbl_X>& array, int i) {
    return array.get(i).head<3>() / array.get(i).w();
}

TEST(CameraGroups, HomographiesIgnoreTheirScale) {
    const tnl_matrix_3x3 H{{1, 2, 0}, {0, -4, 1}, {0, 0, 1}};
    tbl_group_H group({H, 5 * H});
    tbl_parameter_array<tbl_P> array(&group);
    EXPECT_LT(difference(parametersOf(array).head(9), parametersOf(array).tail(9)), 1e-15);
    tbl_P P;
    array.get(P, 1);
    // The homography is divided by its coefficient of largest magnitude, sign included. That is -4
    // here, so H and 5 * H are stored alike.
    EXPECT_LT(difference(P.leftCols<3>(), H / -4), 1e-15);
    EXPECT_TRUE(P.col(3).isZero(0));
    EXPECT_THROW(group.block_index(2), tnl_exception);
}

TEST(CameraGroups, RotationsRebaseWithoutMovingAndCentresAreConditioned) {
    // The real part of the quaternion comes last, and its length of 2 is normalised away.
    tbl_group_R rotations({tbl_R{0, 0, 0, 2}});
    tbl_parameter_array<tbl_R> array(&rotations);
    array.set_parameters(tnl_vector_3(0.2, 0, 0));
    array.commit();
    // Commit takes the rotation into the base, so the parameters return to zero while the rotation
    // stays. A turn of 0.2 gives a quaternion with the half angle 0.1.
    EXPECT_TRUE(parametersOf(array).isZero(0));
    EXPECT_LT(
        difference(array.get(0).as_vector(), tnl_vector_4(-std::sin(0.1), 0, 0, std::cos(0.1))),
        1e-15);

    // The mean (10, 1.5, 0) is taken off and the rest divided by 2, the largest offset: (8 - 10) /
    // 2 = -1 and (1 - 1.5) / 2 = -0.25.
    tbl_group_t centres({tbl_t(8, 1, 0), tbl_t(12, 2, 0)});
    EXPECT_LT(difference(parametersOf(tbl_parameter_array<tbl_t>(&centres)),
                         tnl_vector{{-1, -0.25, 0, 1, 0.25, 0}}),
              1e-15);
}

TEST(CameraGroups, ShareAFocalLengthOrALens) {
    tnl_matrix_3x3 K{{1000, 2, 30}, {0, 1100, 40}, {0, 0, 1}};
    tbl_group_K_const_f shared(K, 2);
    tbl_group_K_fixed fixed(std::vector{K});
    tbl_parameter_array<tbl_K> array(&shared);
    array.add_group(&fixed);
    array.set_parameters(tnl_vector::Constant(1, 500));
    tnl_matrix_3x3 read;
    array.get(read, 1);
    // The one parameter is the first focal length. The second keeps its ratio, 1100 / 1000 * 500 =
    // 550, and skew and principal point do not change.
    EXPECT_LT(difference(read, tnl_matrix{{500, 2, 30}, {0, 550, 40}, {0, 0, 1}}), 1e-12);
    array.get(read, 2);
    EXPECT_EQ(read, K);
    // Entries below the diagonal must be exactly zero; even 1e-12 is refused.
    K(2, 1) = 1e-12;
    EXPECT_THROW(tbl_group_K_const_f(K, 1), tnl_exception);
    EXPECT_THROW(tbl_group_K_fixed(K, 1), tnl_exception);

    tbl_lens_pinhole pinhole;
    tbl_group_lens_const ideal(&pinhole, 3);
    EXPECT_EQ(ideal.n_shared_blocks(), 0);
    EXPECT_THAT(ideal.shared_block_sizes(), ElementsAre(0));
    EXPECT_THROW(ideal.shared_block_index(3), tnl_exception);
    EXPECT_THROW(ideal.set_shared_parameters(tnl_vector::Zero(1)), tnl_exception);
}

TEST(PointGroups, PivotOnTheFirstLargestCoefficient) {
    // The plane gives the coordinate with the largest coefficient in terms of the others. Here
    // that is w: z - 5w = 0 makes w = 0.2 z. In the next case 1 and -1 tie, and the first, x, is
    // chosen.
    EXPECT_EQ(difference(plane_basis({0, 0, 1, -5}),
                         tnl_matrix{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0.2}}),
              0);
    EXPECT_EQ(difference(plane_basis({1, -1, 0, 0}),
                         tnl_matrix{{1, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}),
              0);
}

TEST(PointGroups, AreNumberedInTurnAndFollowTheirPlane) {
    // The second point lies off the plane z = 5, and the group only keeps positions on it.
    tbl_group_X_known_plane_normal ground(Points{{1, 2, 5}, {3, 4, 7}}, {0, 0, 2, -10});
    tbl_group_X_at_infty sky(Points{{0, 0, 3}});
    tbl_parameter_array<tbl_X> array(&ground);
    array.add_group(&sky);
    // Two points come first, then the plane's single offset, then the point at infinity. The
    // offset is therefore parameter 6, and setting it to -6 lifts the ground to z = 6.
    EXPECT_THAT(array.block_sizes(), ElementsAre(3, 3, 1, 3));
    EXPECT_EQ(array.shared_parameter_offset(1), 6);
    EXPECT_EQ(array.parameter_offset(2), 7);
    EXPECT_EQ(ground.plane(), tnl_vector_4(0, 0, 1, -5));
    EXPECT_LT(difference(pointOf(array, 0), tnl_vector_3(1, 2, 5)), 1e-12);
    EXPECT_EQ(array.get(2), tbl_X(0, 0, 1, 0));

    tnl_vector x = parametersOf(array);
    x[6] = -6;
    array.set_parameters(x);
    EXPECT_NEAR(pointOf(array, 1).z(), 6, 1e-12);
}

TEST(PointGroups, DoNotJumpWhenTheOffsetBecomesTheLargestCoefficient) {
    tbl_group_X_known_plane_normal ground(Points{{10, 20, 0}}, {0, 0, 1, 0});
    tbl_parameter_array<tbl_X> array(&ground);
    tnl_vector x = parametersOf(array);
    // An offset of 1.5 exceeds the normal's coefficient 1, so a fresh choice of pivot would now
    // fall on w. The stored coordinates belong to the old pivot, and the point must stay at z =
    // -1.5 both before and after commit.
    x[3] = 1.5;
    array.set_parameters(x);
    EXPECT_LT(difference(pointOf(array, 0), tnl_vector_3(10, 20, -1.5)), 1e-12);
    array.commit();
    EXPECT_LT(difference(pointOf(array, 0), tnl_vector_3(10, 20, -1.5)), 1e-12);
}

TEST(Lenses, DivideByTheRadius) {
    const tbl_lens_ravell lens(2, 3, 0.1);
    const tnl_vector_3 point(2, -4, 2);
    // The point projects to (1, -2). The lens divides by 1 + 0.1 * (2 * 1 + 3 * 4) = 2.4 and then
    // subtracts what was seen.
    EXPECT_LT(difference(lens.residual(point, {1, 0}), tnl_vector_2(1 / 2.4 - 1, -2 / 2.4)), 1e-15);
    const auto residual = [&](const tnl_vector& x) { return tnl_vector(lens.residual(x, {1, 0})); };
    EXPECT_LT(difference(lens.point_jacobian(point, {1, 0}), centralDifferences(residual, point)),
              1e-9);
    EXPECT_EQ(tbl_lens_pinhole().residual({2, 4, 2}, {1, 1}), tnl_vector_2(0, 1));
}

}  // namespace
}  // namespace quarnel::test
