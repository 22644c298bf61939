/*
 * Checks the numerical steps behind tracking one at a time: warping, fitting an expression,
 * searching for sightings, triangulating, bundling and rejecting outliers. The plain tests compare
 * with a reference computation, a full search or a formula. Those on the Reconstruction fixture
 * start from two solved frames, spoil a link, blob, pose or point, run a step and measure how near
 * the result comes to the truth. The spoiling has to come before the step, and as the project is
 * shared within a test, later cases mostly use other markers, or undo or overwrite the earlier
 * damage.
 */
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/Bundler.h"
#include "capture/tracking/reconstruction/ExpressionFit.h"
#include "capture/tracking/reconstruction/HeadBarSearch.h"
#include "capture/tracking/reconstruction/OutlierRejection.h"
#include "capture/tracking/reconstruction/RegeneratePoints3D.h"
#include "tests/capture/tracking/SolvedTake.h"
#include "tests/support/numerics/Reference.h"

namespace Fenra {
namespace {

TVector3 Row(const tnl_matrix& points, int row) {
    return {points(row, 0), points(row, 1), points(row, 2)};
}

TEST(ThinPlateSpline, EqualsSciPyEvenWithARepeatedSource) {
    const tnl_matrix sources = 50 * tnl_matrix::Random(40, 3).array() + 200;
    const tnl_matrix destinations = sources + 3 * tnl_matrix::Random(40, 3);
    const tnl_matrix queries = 70 * tnl_matrix::Random(10, 3).array() + 200;
    const tnl_matrix expected =
        quarnel::test::reference("thin_plate_spline", {sources, destinations, queries}).at(0);

    std::vector<VCorrespondence> pairs;
    for (int i = 0; i < 40; ++i) pairs.push_back({Row(sources, i), Row(destinations, i)});
    // The second round has pair 3 twice. Two equal rows make the plain linear system singular, yet
    // the extra pair says nothing new, so the expected values stay the same.
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < queries.rows(); ++i) {
            EXPECT_LT(Distance(WarpByThinPlateSpline(pairs, Row(queries, i)), Row(expected, i)),
                      1e-8);
        }
        pairs.push_back(pairs[3]);
    }
}

TEST(ThinPlateSpline, CarriesAPointAlongWithFlatNeighbours) {
    for (const int dimensions : {0, 1, 2}) {
        // The sources span no more than this many dimensions: with 0 all twelve lie at the origin,
        // with 1 on a line and with 2 in a plane.
        const tnl_matrix axes = tnl_matrix::Random(dimensions, 3);
        const tnl_matrix sources = 40 * tnl_matrix::Random(12, dimensions) * axes;
        std::vector<VCorrespondence> pairs;
        for (int i = 0; i < sources.rows(); ++i) {
            const auto [x, y, z] = Row(sources, i);
            pairs.push_back({{x, y, z}, {x + 1, y + 2, z + 3}});
        }
        // All neighbours move by (1, 2, 3), so the point must too, although flat neighbours leave
        // the affine part of the spline undetermined.
        EXPECT_LT(Distance(WarpByThinPlateSpline(pairs, {5, 6, 7}), {6, 8, 10}), 1e-6)
            << dimensions;
    }
}

TEST(ExpressionFit, FollowsMarkersPastTheirNeighbours) {
    struct VCase {
        int columnsInSight;
        double opening, lips;  // over how many millimetres the jaw's drop begins at the mouth
        int labelled;          // one marker of how many
    };
    // An opening of 18 is two rows of 9, so a dropped marker can lie where another one rested, and
    // taking the nearest place would pick the wrong one.
    for (const auto& [columnsInSight, opening, lips, labelled] :
         {VCase{10, 18, 30, 1}, {9, 6, 30, 1}, {10, 24, 10, 1}, {10, 6, 30, 4}}) {
        // The place given here belongs to no marker and must not draw any towards it.
        std::vector<TVector3> face, expected, places{{35, 60, 4}};
        for (int row = 0; row < 12; ++row) {
            for (int column = 0; column < 10; ++column) {
                const double jitter = std::sin(7.0 * row + 11.0 * column);
                const double x = 10 * column + 5 * (row % 2) + jitter, y = 9 * row - jitter;
                const double reach = x > 20 && x < 75 ? lips : 30;
                // With an opening of 24 and lips of 10, a marker at y = 60 drops the full 24 at
                // the mouth, but 24 * 10 / 30 = 8 beside it.
                const double jaw = opening * std::clamp((y - 50) / reach, 0.0, 1.0);
                const double z = -x * x / 150;
                const TVector3 place{x, y + jaw, z - jaw / 3};
                // A hidden marker gets no entry in places but can still be in face, so its
                // position has to follow from the others. With 9 columns in sight, the whole last
                // column is hidden.
                const bool isHidden = (column == 3 && row == 4) || column >= columnsInSight;
                if (!isHidden) places.push_back(place);
                // Comes after places is filled, so with labelled at 4, 30 markers meet 120 places,
                // 90 of which match none of them.
                if ((10 * row + column) % labelled != 0) continue;
                face.push_back({x, y, z});
                expected.push_back(place);
            }
        }
        const std::vector<TVector3> bent = BendOnto(face, places);
        for (std::size_t i = 0; i < face.size(); ++i) {
            EXPECT_LT(Distance(bent[i], expected[i]), 3) << opening << ": " << i;
        }
    }
}

/// Frames 0 and 1 are solved.
class Reconstruction : public SolvedTake {
protected:
    Reconstruction() { face.solve(*project, 1); }

    // Starts from the true position, so a second call replaces the first offset instead of adding
    // to it. The blobs stay put, which lets a later step find the way back.
    void Displace(int marker, double dx) {
        TVector3 position = face.position(marker, 1);
        position[0] += dx;
        project->SetPoint3D(GlobalStructureId, Frame(1), Point(marker), position);
    }
    void MoveDetection(int marker, int camera, float dy) {
        VBlob_V3 blob = face.view(camera, 1).blobs[marker];
        blob.y += dy;
        project->EditDetection(Frame(1), Sensor(camera), Point2DIndex(marker), blob);
    }
    // Cuts the links of cameras count and up but leaves their blobs, so KeepViews(3, 2) keeps
    // cameras 0 and 1.
    void KeepViews(int marker, int count) {
        for (int camera = count; camera < face.cameras; ++camera) {
            project->RemoveTrackData(Point(marker), Sensor(camera), Frame(1));
        }
    }
    /// As if all of the marker's links were new.
    int Reject(int marker, const VOutlierTests& tests = {}) {
        TFrameLinks added;
        project->GetTrackDataForPointAtFrame(Point(marker), Frame(1), added[Point(marker)]);
        return VOutlierRejection(project).RejectOutliers({Point(marker)}, frames, 1, tests, added);
    }

    const std::vector<FrameId> frames{Frame(0), Frame(1)};
};

TEST_F(Reconstruction, PredictsFromNeighboursAndRobustlyPastAWrongOne) {
    VTPSPredictor predictor(project);
    TVector3 position;
    TVector2 pixel;
    FrameId reference;
    // The 1 is an index into frames and names the frame to predict. The reference handed back is
    // the frame that the prediction came from.
    ASSERT_TRUE(predictor.Predict2D(Point(24), frames, 1, Sensor(3), pixel, reference, 40, true));
    EXPECT_LT(SquaredDistance(pixel, face.view(3, 1).blobs[24].GetCentreD()), 0.1);
    EXPECT_EQ(reference, Frame(0));
    ASSERT_TRUE(predictor.Predict3D(Point(24), frames, 0, position, reference, -1, true));
    EXPECT_EQ(reference, Frame(1));

    // One neighbour that is 10 off pulls the plain prediction away by more than 1, while the
    // RANSAC one below stays within 0.2.
    Displace(25, 10);
    ASSERT_TRUE(predictor.Predict3D(Point(24), frames, 1, position, reference, 40, true));
    EXPECT_GT(Distance(position, face.position(24, 1)), 1);
    // Marker 999 does not exist and is left out of the result instead of failing the call. Marker
    // 24 must equal the single prediction exactly, wrong neighbour included.
    const auto several =
        predictor.Predict3D({Point(24), Point(999), Point(8)}, frames, 1, 40, true);
    ASSERT_EQ(several.size(), 2u);
    EXPECT_EQ(several.at(Point(24)), position);
    ASSERT_TRUE(
        predictor.Predict3DRansac(Point(24), frames, 1, position, reference, 40, 15, 10, 0, true));
    EXPECT_LT(Distance(position, face.position(24, 1)), 0.2);

    EXPECT_FALSE(predictor.Predict3D(Point(999), frames, 1, position, reference, 40, true));
    EXPECT_FALSE(predictor.Predict3D(Point(24), frames, 2, position, reference, 40, true));
    EXPECT_EQ(Median({4, 1, 10, 2}), 3);
}

TEST(Sightings, AreFoundAsByAFullSearchWithoutGoingOverOldFramesAgain) {
    std::vector<bool> seen(200);
    for (const int index : {3, 4, 90, 91, 150}) seen[index] = true;
    for (const bool remember : {false, true}) {
        VSightings<int> sightings;
        sightings.StartPass(remember);
        int looks = 0;
        const auto isSeen = [&](std::size_t index) { return ++looks, seen[index]; };
        for (std::size_t index = 0; index < seen.size(); ++index) {
            // The reverse search starts just before index. A hit at element 4 gives rend - last =
            // 5, hence the -1 below, and no hit gives -1, the same as value_or.
            const auto last = std::find(seen.rend() - index, seen.rend(), true);
            const auto next = std::find(seen.begin() + index + 1, seen.end(), true);
            ASSERT_EQ(sightings.FindEarlier(1, index, isSeen).value_or(-1), seen.rend() - last - 1);
            ASSERT_EQ(sightings.FindLater(1, index, seen.size(), isSeen).value_or(seen.size()),
                      next - seen.begin());
        }
        // Checks both ways: with memory, 200 elements in two directions cost at most 400 looks,
        // and without it they must cost more, which shows that the limit means something.
        EXPECT_EQ(looks <= 2 * std::ssize(seen), remember) << looks;
    }
}

TEST_F(Reconstruction, RegeneratesFromSeveralViewsOrOne) {
    RegeneratePoints3D regenerator(project);
    std::size_t removed = 0;
    const auto regenerate = [&](int marker, int views, double offBy) {
        KeepViews(marker, views);
        Displace(marker, offBy);
        EXPECT_TRUE(
            regenerator.RegeneratePoint(GlobalStructureId, Frame(1), Point(marker), removed));
    };
    // An offset of 9 that has to vanish shows that the position comes from the views and not from
    // the stored point.
    for (const int views : {2, 3, 4}) {
        regenerate(views, views, 9);
        EXPECT_LT(Error(views, 1), 1e-3);
    }
    // One view is too few by default: the call succeeds, but the point is removed.
    regenerate(10, 1, 0);
    EXPECT_FALSE(project->HasPoint3D(GlobalStructureId, Frame(1), Point(10)));

    // With one view allowed, the stored point has to be near already. An offset of 0.4 is
    // corrected, while 0.7 is too far and costs the link. As m_RemoveFailed is false, the point
    // itself stays where it was displaced to.
    regenerator.m_MinViews = 1;
    regenerator.m_RemoveFailed = false;
    regenerate(15, 1, 0.4);
    EXPECT_LT(Error(15, 1), 0.2);
    regenerate(16, 1, 0.7);
    EXPECT_EQ(removed, 1);
    EXPECT_EQ(LinkCount(16, 1), 0);
    EXPECT_NEAR(Error(16, 1), 0.7, 1e-9);

    TVector4 position;
    regenerator.m_CheckReprojectionError = true;
    MoveDetection(20, 0, 9);
    MoveDetection(21, 0, std::nanf(""));
    EXPECT_EQ(regenerator.RegenerateOne(GlobalStructureId, Frame(1), Point(20), position, removed),
              RegeneratePoints3D::EReprojectsBadly);
    EXPECT_EQ(regenerator.RegenerateOne(GlobalStructureId, Frame(1), Point(21), position, removed),
              RegeneratePoints3D::ENotFinite);
}

TEST_F(Reconstruction, BundlesBackToTheTruth) {
    for (const int camera : {0, 1}) {
        project->GetDatabase()->GetCaddyStructures().add(Sensor(camera), GlobalStructureId);
    }
    const std::function<bool()> bundles[] = {
        [&] { return Bundler::BundleFrameUnconstrained(project, Frame(1)); },
        [&] { return Bundler::BundleFrameRigid(project, Frame(1)); },
        [&] { return Bundler::BundleCaddyUnconstrained(project, Frame(1), GlobalStructureId); },
        [&] { return Bundler::BundleCaddyRigid(project, Frame(1), GlobalStructureId); }};
    // Poses and marker 5 are spoilt anew in each round, so no bundle profits from the one before.
    for (const auto& bundle : bundles) {
        VCameraPose pose;
        for (const int camera : {0, 1}) {
            pose = face.view(camera, 1).pose;
            pose.t[1] += 2;
            project->SetCameraPose(Sensor(camera), GlobalStructureId, Frame(1), pose.R, pose.t);
        }
        Displace(5, 1);
        ASSERT_TRUE(bundle());
        project->FindCameraPose(Sensor(1), GlobalStructureId, Frame(1), pose.R, pose.t);
        EXPECT_LT(Distance(pose.t, face.view(1, 1).pose.t), 1e-3);
        EXPECT_LT(Error(5, 1), 1e-3);
    }
}

TEST_F(Reconstruction, BundlesARigFarFromTheOriginToo) {
    // Blobs and rotations can stay as they are, because t is treated as a place in the markers'
    // space and everything shifts together.
    const auto farOff = [](TVector3 position) {
        position[0] += 7500;
        return position;
    };
    for (int marker = 0; marker < face.markers; ++marker) {
        const TVector3 position = farOff(face.position(marker, 1));
        if (marker < face.faceMarkers) {
            project->SetPoint3D(GlobalStructureId, Frame(1), Point(marker), position);
        } else {
            project->GetDatabase()->GetHeadBarPoints().edit(Point(marker), position);
        }
    }
    VCameraPose pose;
    for (int camera = 0; camera < face.cameras; ++camera) {
        pose = face.view(camera, 1).pose;
        pose.t[1] += 2;
        project->SetCameraPose(Sensor(camera), GlobalStructureId, Frame(1), pose.R, farOff(pose.t));
    }
    ASSERT_TRUE(Bundler::BundleFrameRigid(project, Frame(1)));
    project->FindCameraPose(Sensor(1), GlobalStructureId, Frame(1), pose.R, pose.t);
    EXPECT_LT(Distance(pose.t, farOff(face.view(1, 1).pose.t)), 1e-3);
}

TEST_F(Reconstruction, BundlesTheOtherCamerasWhenOneSeesHardlyAnything) {
    std::vector<PointId> points = project->GetTrackedPointIdsForImage(Frame(1), Sensor(3));
    MoveDetection(0, 3, 9);
    // The list shrinks along with the links, so camera 3 is left with one marker in the first
    // round and with none in the second.
    for (const std::size_t left : {1, 0}) {
        for (; points.size() > left; points.pop_back()) {
            project->RemoveTrackData(points.back(), Sensor(3), Frame(1));
        }
        VCameraPose pose = face.view(1, 1).pose;
        pose.t[1] += 2;
        project->SetCameraPose(Sensor(1), GlobalStructureId, Frame(1), pose.R, pose.t);
        Displace(5, 1);
        ASSERT_TRUE(Bundler::BundleFrameUnconstrained(project, Frame(1)));
        EXPECT_LT(Error(5, 1), 1e-3);
        project->FindCameraPose(Sensor(3), GlobalStructureId, Frame(1), pose.R, pose.t);
        // Compared exactly, because a camera with so little to go on must keep its place, while
        // the others still put marker 5 right.
        EXPECT_EQ(pose.t, face.view(3, 1).pose.t);
    }
}

TEST_F(Reconstruction, AFailedBundleWritesNothing) {
    const auto expectRefusal = [&](const char* reason) {
        // Taken after the caller has done its damage, so that the comparison shows writes by the
        // bundle alone.
        const auto before = project->GetAllChangeCounts();
        EXPECT_FALSE(Bundler::BundleFrameRigid(project, Frame(1))) << reason;
        EXPECT_EQ(project->GetAllChangeCounts(), before) << reason;
    };
    VDatabase& database = *project->GetDatabase();
    MoveDetection(3, 0, std::nanf(""));
    expectRefusal("a detection that is no number");
    // Takes the edit back so that the next refusal has one cause, not two.
    database.Undo();
    database.GetCameraIntrinsics().remove(Sensor(2));
    expectRefusal("no intrinsics");
    database.Undo();
    database.GetCameraExtrinsics().remove({{Frame(1), Sensor(3)}, GlobalStructureId});
    expectRefusal("no pose");
    // The pose of camera 3 is still missing here: the rigid bundle refuses that, but the
    // unconstrained one goes ahead.
    EXPECT_TRUE(Bundler::BundleFrameUnconstrained(project, Frame(1)));
}

TEST_F(Reconstruction, AnEvenHeadBarThatIsPartlyHiddenLeavesItsCameraInPlace) {
    const VCameraPose& pose = face.view(0, 0).pose;
    project->SetCameraPose(Sensor(0), GlobalStructureId, Frame(3), pose.R, pose.t);
    for (int dot = 0; dot < 24; ++dot) {
        const int column = dot / 3, row = dot % 3;
        VBlob_V3 blob = face.view(0, 0).blobs[0];
        blob.x = static_cast<float>(300 + 70 * column);
        blob.y = static_cast<float>(100 + 80 * row);
        const PointId point = project->AddHeadBarPoint({17.0 * column, 19.0 * row, 0}, {});
        project->SetTrackData(point, Frame(2), Sensor(0),
                              project->AddDetection(Frame(2), Sensor(0), blob));
        // Frame 3 shows columns 2 to 7 at unchanged pixels. On an even grid these 18 dots would
        // also fit columns 0 to 5 if the camera had moved, so that match has to be turned down.
        if (column > 1) project->AddDetection(Frame(3), Sensor(0), blob);
    }
    AimAtHeadBar(*project, Sensor(0), Frame(2), Frame(3));
    VCameraPose found;
    ASSERT_TRUE(project->FindCameraPose(Sensor(0), GlobalStructureId, Frame(3), found.R, found.t));
    EXPECT_TRUE(IsNearlyEqual(found, pose));
}

TEST_F(Reconstruction, RejectsOutliers) {
    EXPECT_EQ(Reject(1), 0);

    MoveDetection(2, 1, 8);
    EXPECT_EQ(Reject(2), 1);
    EXPECT_FALSE(project->HasTrackData(Point(2), Frame(1), Sensor(1)));

    // With two views there is no telling which one is wrong, so both links go, and the point with
    // them.
    KeepViews(3, 2);
    MoveDetection(3, 1, 8);
    EXPECT_EQ(Reject(3), 2);
    EXPECT_FALSE(project->HasPoint3D(GlobalStructureId, Frame(1), Point(3)));

    // It pulls the position so far that no camera is 5 pixels off.
    KeepViews(4, 3);
    MoveDetection(4, 2, 6);
    std::size_t removed = 0;
    // Stores the position that the three views give together, bad one included. Without this step
    // the point would still be the true one and the bad link easy to spot.
    RegeneratePoints3D(project).RegeneratePoint(GlobalStructureId, Frame(1), Point(4), removed);
    EXPECT_EQ(Reject(4), 1);
    EXPECT_FALSE(project->HasTrackData(Point(4), Frame(1), Sensor(2)));

    // It reprojects well, but its neighbours say that it cannot have come this far.
    TVector3 before = face.position(25, 0);
    before[2] += 8;
    project->SetPoint3D(GlobalStructureId, Frame(0), Point(25), before);
    // Removes nothing, so the next call still finds all four links and drops them once the 3D test
    // is on.
    EXPECT_EQ(Reject(25, {.m_RemoveOutliers3D = false}), 0);
    EXPECT_EQ(Reject(25), 4);

    // Puts marker 40's blob 1.5 pixels from marker 41's. The other two tests are switched off
    // below, so the removal is down to the two blobs lying so close, and the predicted blob itself
    // goes too.
    VBlob_V3 twin = face.view(0, 1).blobs[41];
    twin.x += 1.5f;
    twin.DetectionMethod = EDetectionMethodAppearancePredicted;
    project->EditDetection(Frame(1), Sensor(0), Point2DIndex(40), twin);
    EXPECT_EQ(Reject(40, {.m_RemoveOutliers2D = false, .m_RemoveOutliers3D = false}), 1);
    EXPECT_FALSE(project->GetDetection(Frame(1), Sensor(0), Point2DIndex(40), twin));
}

}  // namespace
}  // namespace Fenra
