/*
 * Checks an SFMEngine on exact tracks, where the true camera of each frame and the true ground of
 * each track are known. The fixture films all frames first and then gives the engine pointers to
 * the tracks and the geodesy. A test adds keys, seeds landmarks from the ground of one key, and
 * only then resects others, solves cameras between them or adjusts the whole. Cameras that come
 * out are judged by projecting the true ground, not the engine's own landmarks.
 */
#include "core/src/vision/georegistration/structure/SFMEngine.h"

#include <gmock/gmock.h>

#include "libs/multiview/geometry/CameraUtils.h"
#include "tests/core/src/vision/georegistration/keyframes/TrackedScene.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace quarnel::vision {
namespace {

using testing::ElementsAre;

struct SFMEngineTest : testing::Test, TrackedScene {
    SFMEngineTest() {
        // Filming in order from 0 makes the index into sightings equal to the frame number, which
        // errorOf relies on.
        for (int frame = 0; frame <= 21; ++frame) sightings.push_back(film(frame));
        sfm.setImageSize(kWidth, kHeight, 16.0 / 9);
        sfm.setTrackSet(&tracks);
        sfm.setGeodesy(&geodesy);
        sfm.setFeatureNoiseSigma(2);
        sfm.setTiePointImageSigma(1);
    }

    // The position is fixed at the truth, while rotation and intrinsics are only priors. An
    // azimuth error therefore enters as a wrong prior that the engine is free to correct.
    void addKey(int frame, double azimuthError = 0) {
        Pose pose = poseAt(frame);
        pose.azimuth += azimuthError;
        sfm.addKey(frame);
        sfm.setKeyCamera(frame, cameraOf(pose));
        sfm.setKeyFixedCamera(frame, cameraOf(pose), SFMEngine::kPosition);
        sfm.setKeyPriorCamera(frame, cameraOf(pose), SFMEngine::kIntrinsics | SFMEngine::kRotation);
    }

    /// In pixels.
    double errorOf(const tmv_camera& camera, int frame) const {
        // Takes the worst point rather than the mean, so that a camera that fits only part of the
        // image does not pass.
        double worst = 0;
        for (const auto& [pixel, ground] : sightings[frame]) {
            worst = std::max(worst, (tmv_project(camera, earthCentred(ground)) - pixel).norm());
        }
        return worst;
    }

    std::vector<std::vector<Sighting>> sightings;
    SFMEngine sfm;
    std::vector<int> ids;
    std::vector<tmv_camera> cameras;
    test::RecordedFailures failures;
};

TEST_F(SFMEngineTest, SeedsOnlyWhatIsNewAndPrunesWhatOneKeyAloneSees) {
    addKey(0);
    sfm.seedLandmarksFromGround(0);
    const int seeded = sfm.getStatistics().count;
    EXPECT_GT(seeded, 80);
    sfm.seedLandmarksFromGround(0);
    EXPECT_EQ(sfm.getStatistics().count, 0);
    EXPECT_EQ(sfm.getStatistics().ratio, 1);

    addKey(20, 3);
    ASSERT_TRUE(sfm.resectKey(20));
    // Counts the landmarks that the resection used, which are those that key 20 shares with key 0.
    // Pruning to two keys must leave exactly these.
    const int shared = sfm.getStatistics().count;
    sfm.getKeyCameras(ids, cameras);
    EXPECT_LT(errorOf(cameras[1], 20), 0.2);
    EXPECT_LT(sfm.pruneLandmarks(2), 0.1);
    EXPECT_EQ(sfm.getStatistics().count, shared);
    EXPECT_LT(shared, seeded);
}

TEST_F(SFMEngineTest, SeedsAsHighOverTheTerrainAsTheLandmarksLie) {
    RaisedHills terrain;
    terrain.metres = 0;
    geodesy.setDigitalElevationModel(&terrain);
    sfm.setGeodesy(&geodesy);
    addKey(0);
    sfm.seedLandmarksFromGround(0);
    addKey(20);
    // Lifts the terrain under the engine between two seedings. The new landmarks must follow the
    // height of the old ones, or those of the two keys would disagree by 300 m in the camera of
    // frame 10, which lies between them.
    terrain.metres = 300;
    sfm.seedLandmarksFromGround(20);
    EXPECT_GT(sfm.getStatistics().count, 10);

    tmv_camera camera;
    sfm.setArbitraryCameraFixed(cameraOf(poseAt(10)), SFMEngine::kPosition);
    ASSERT_TRUE(sfm.solveArbitraryCamera(10, camera));
    EXPECT_EQ(sfm.getStatistics().ratio, 1);
}

TEST_F(SFMEngineTest, TiePointsPullTheStructureIntoPlaceAndGoWithTheirKey) {
    sfm.setPriorSigmas(0.5, {10, 10, 10});
    sfm.setHeightPriorSigma(5);
    // Seeds from a camera that is one degree off in azimuth, so that the structure starts out
    // turned about the true position. The other keys are then resected to this wrong structure.
    addKey(0, 1);
    sfm.seedLandmarksFromGround(0);
    for (const int frame : {20, 10}) {
        addKey(frame, 1);
        ASSERT_TRUE(sfm.resectKey(frame));
    }
    // Only key 10 gets tie points. Key 0 can come right only through the landmarks that link the
    // keys.
    for (const auto& [pixel, ground] : sightings[10]) {
        sfm.addTiePoint(10, pixel, earthCentred(ground));
    }
    ASSERT_TRUE(sfm.bundleAdjust());
    ASSERT_TRUE(sfm.bundleAdjust());
    sfm.getKeyCameras(ids, cameras);
    // The keys were added as 0, 20, 10 but come back sorted, so that cameras[0] is that of frame
    // 0.
    ASSERT_THAT(ids, ElementsAre(0, 10, 20));
    EXPECT_LT(errorOf(cameras[0], 0), 0.3);
    EXPECT_GT(sfm.getAdjustmentSummary().rmsTiePoints, 0);

    sfm.removeKey(10);
    ASSERT_TRUE(sfm.bundleAdjust());
    EXPECT_EQ(sfm.getAdjustmentSummary().rmsTiePoints, 0);
    EXPECT_THAT(failures.expressions, ElementsAre());
}

TEST_F(SFMEngineTest, CovarianceIsWhatTheGeometryPredicts) {
    tnl_matrix_4x4 covariance;
    tmv_camera camera;
    addKey(0);
    sfm.seedLandmarksFromGround(0);
    sfm.setArbitraryCameraFixed(cameraOf(poseAt(1)), SFMEngine::kPosition);
    // There is no covariance before the arbitrary camera has been solved.
    EXPECT_FALSE(sfm.computeArbitraryCameraCovariance(1, 1, 1, covariance));
    ASSERT_TRUE(sfm.solveArbitraryCamera(1, camera));
    EXPECT_LT(errorOf(camera, 1), 0.2);

    const DecomposedP parts = CameraUtils::DecomposeP(camera);
    ASSERT_TRUE(sfm.computeArbitraryCameraCovariance(3, 0, 0, covariance));
    // The deviation is an angle in radians, and times the focal length it gives back the 3 pixels
    // put in.
    EXPECT_NEAR(std::sqrt(covariance(1, 1)) * parts.K(0, 0), 3, 0.1);
    // A shift of the ground to the north turns a camera that looks east about its y axis.
    const auto& middle = sightings[1][sightings[1].size() / 2];
    ASSERT_TRUE(sfm.computeArbitraryCameraCovariance(0, 10, 0, covariance));
    // Here the angle times the distance to the ground in mid-image gives back the shift of 10 m.
    EXPECT_NEAR(std::sqrt(covariance(2, 2)) * (earthCentred(middle.ground) - parts.C).norm(), 10,
                1);
}

TEST_F(SFMEngineTest, ReportsWhatItCannotDo) {
    EXPECT_FALSE(sfm.bundleAdjust());
    addKey(0);
    EXPECT_FALSE(sfm.resectKey(0));
    sfm.addKey(0);
    sfm.removeKey(1);
    // Gives the next resection landmarks, so that it gets past the check that stopped the first
    // one and fails on the fixed rotation instead.
    sfm.seedLandmarksFromGround(0);
    sfm.setKeyFixedCamera(0, cameraOf(poseAt(0)), SFMEngine::kRotation);
    EXPECT_FALSE(sfm.resectKey(0));
    EXPECT_THAT(failures.expressions,
                ElementsAre("!keys_.empty()", "landmarks_.size() != 0", "!\"Zoiks\"", "!\"Zoiks\"",
                            "!\"Unhandled case\""));
}

}  // namespace
}  // namespace quarnel::vision
