/*
 * Checks the project's camera mathematics against figures that a Python script obtains from
 * OpenCV. While the fixture is constructed, Calibrate sends one set of parameters to the script
 * and stores the same set in the project, so both sides describe the same camera. The tests then
 * compare projection, epipolar geometry, lens correction and recovered poses with the stored
 * views.
 */
#include <sstream>

#include "capture/project/EigenViews.h"
#include "capture/subject/geometry/RadialDistortion.h"
#include "tests/capture/data/Project.h"
#include "tests/support/Process.h"

namespace Fenra {
namespace {

constexpr StructureId kRig{0};
constexpr TVector3 kPoint{30, -20, 15};

/// Both cameras are posed for all frames, and OpenCV says where they see `kPoint`.
class Cameras : public Project {
protected:
    struct VView {
        VCameraPose Pose;
        Eigen::Vector2d Ideal;
        Eigen::Vector2d ThroughPolynomial;
    };

    VView Calibrate(SensorId sensor, const std::string& rotationVector, const TVector3& centre) {
        std::ostringstream arguments;
        // The vertical focal length follows from the aspect ratio. The other figures must equal
        // those passed to SetCameraIntrinsics below, or the comparison means nothing.
        arguments << "1000 " << 1000 / manager->GetAspectRatio(sensor) << " 640 360 2e-7 3e-13 "
                  << rotationVector << ' ' << AsEigen(centre) << ' ' << AsEigen(kPoint);
        std::istringstream answer(quarnel::test::runPython("tests/capture/data/project_points.py",
                                                           quarnel::test::words(arguments.str())));
        VView view;
        view.Pose.t = centre;
        // The script answers with the rotation matrix row by row, then two pixel positions; they
        // must be read in this order.
        for (TVector3& row : view.Pose.R) answer >> row[0] >> row[1] >> row[2];
        answer >> view.Ideal[0] >> view.Ideal[1] >> view.ThroughPolynomial[0] >>
            view.ThroughPolynomial[1];
        manager->SetCameraIntrinsics(sensor, 1000, {640, 360}, {640, 360}, {2e-7, 3e-13});
        manager->SetCameraPose(sensor, kRig, StaticPoseFrameId, view.Pose.R, centre);
        return view;
    }

    // These initializers already use `manager`, so the base class must have made it by then.
    const VView left = Calibrate(kLeft, "0.1 -0.3 0.2", {-60, 5, -200});
    const VView right = Calibrate(kRight, "-0.2 0.4 1.5", {70, -10, -180});
};

TEST_F(Cameras, ProjectAsOpenCvDoes) {
    const TMatrix3x4 P = manager->GetCameraAt(kLeft, Frame(3), kRig);
    const Eigen::Vector3d image = AsEigen(P) * Eigen::Vector4d(kPoint[0], kPoint[1], kPoint[2], 1);
    EXPECT_LT((image.head<2>() / image[2] - left.Ideal).norm(), 1e-9);

    TMatrix3 F;
    ASSERT_TRUE(manager->GetFundamentalMatrix(kLeft, kRight, Frame(3), kRig, F));
    const Eigen::Vector3d line = AsEigen(F) * image;
    // `line` is where the second camera must see the point. Dividing by the length of its normal
    // turns the residual into a distance in pixels.
    EXPECT_NEAR((line.head<2>().dot(right.Ideal) + line[2]) / line.head<2>().norm(), 0, 1e-6);

    CorePandrelTypesUtils::VRadialDistortion lens;
    ASSERT_TRUE(manager->GetSensorCalibration(kRight, lens));
    Eigen::Vector2d corrected;
    lens.Correct(right.Ideal[0], right.Ideal[1], corrected[0], corrected[1]);
    EXPECT_LT((corrected - right.ThroughPolynomial).norm(), 1e-9);
}

TEST_F(Cameras, APoseIsRecoveredFromAMatrixOfAnyScaleForItsFrameAlone) {
    const TMatrix3x4 P = manager->GetCameraAt(kRight, Frame(0), kRig);
    VCameraPose found;
    // A projection matrix is defined only up to a factor, so neither its sign nor its size may
    // change the pose.
    for (const double scale : {1.0, -1e9, 1e-6}) {
        ASSERT_TRUE(
            manager->SetCameraPoseFromMatrix(kLeft, kRig, Frame(1), ToArray(scale * AsEigen(P))));
        ASSERT_TRUE(manager->FindCameraPose(kLeft, kRig, Frame(1), found.R, found.t));
        EXPECT_TRUE(IsNearlyEqual(found, right.Pose)) << scale;
    }
    // A zero matrix holds no pose and is refused. Frame 2 still answers with the pose set for all
    // frames, so frame 1's own pose has not spread either.
    EXPECT_FALSE(manager->SetCameraPoseFromMatrix(kLeft, kRig, Frame(2), {}));
    ASSERT_TRUE(manager->FindCameraPose(kLeft, kRig, Frame(2), found.R, found.t));
    EXPECT_EQ(found, left.Pose);

    TMatrix3 F;
    database->GetSensors().edit(kLeft, {"no aspect ratio"});
    EXPECT_FALSE(manager->GetFundamentalMatrix(kLeft, kRight, Frame(0), kRig, F));
    EXPECT_FALSE(manager->HasCameraPose(kLeft, GlobalStructureId, Frame(0)));
}

}  // namespace
}  // namespace Fenra
