/*
 * Splits camera matrices into calibration, rotation and centre, then multiplies the parts together
 * again to see that nothing but scale was lost. The first test works on a batch and compares its
 * factors with SciPy's; the second gives the calibration and expects a yes or no answer. Bad input
 * throws in the batch form and returns false in the other.
 */
#include <gmock/gmock.h>

#include "libs/bundle/factorisation/tbl_camera_factors.h"
#include "libs/bundle/tbl_rotation.h"
#include "tests/support/multiview/TwoViews.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

TEST(CameraFactors, AgreeWithSciPyAndComposeAgain) {
    const TwoViews s(1, 0);
    // Factors must not depend on the scale or sign of a camera, hence 3 and -1e9. Composing cannot
    // bring that scale back, so the comparison below ignores it.
    const std::vector<tmv_camera> Ps{3 * s.P1, -1e9 * s.P1, s.P0};
    std::vector<tnl_matrix_3x3> Ks;
    std::vector<tbl_R> qs;
    std::vector<tnl_vector_3> Cs;
    decompose_cameras(Ps, Ks, qs, Cs);
    const auto scipy = reference("camera_factors", {Ps[0]});
    EXPECT_LT(difference(Ks[0], scipy[0]), 1e-8);
    EXPECT_LT(difference(tbl_rotation_matrix(qs[0]), scipy[1]), 1e-8);
    EXPECT_LT(difference(Cs[0], scipy[2]), 1e-8);
    for (int i = 0; i < 3; ++i) {
        EXPECT_LT(differenceUpToScale(compose_cameras(Ks, qs, Cs)[i], Ps[i]), 1e-12);
    }
    EXPECT_LT(difference(compose_cameras_shared_K(s.K, qs, Cs)[0], s.P1), 1e-9);
    EXPECT_THROW(compose_cameras({}, qs, Cs), tnl_exception);

    const tmv_camera singular{{1, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 1, 1}};
    for (const tmv_camera& P : {singular, tmv_camera(tmv_camera::Zero())}) {
        EXPECT_THROW(decompose_cameras({&P, 1}, Ks, qs, Cs), tnl_exception);
        // A failed call leaves the three earlier results in place.
        EXPECT_EQ(Ks.size(), 3);
    }
}

TEST(CameraFactors, WithAKnownCalibrationTellARotation) {
    const TwoViews s(2, 0);
    tbl_R q;
    tnl_vector_3 C;
    EXPECT_TRUE(decompose_camera_known_K_quaternion(-2 * s.P1, s.K, q, C));
    EXPECT_LT(difference(tbl_rotation_matrix(q), s.R) + difference(C, s.C), 1e-12);
    EXPECT_FALSE(decompose_camera_known_K_quaternion(s.P1, tnl_matrix_3x3::Identity(), q, C));
    EXPECT_FALSE(decompose_camera_known_K_quaternion(tmv_camera::Zero(), s.K, q, C));
}

}  // namespace
}  // namespace quarnel::test
