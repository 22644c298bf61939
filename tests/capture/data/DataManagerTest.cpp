/*
 * Checks the manager's editing and query methods on the project tables: sequences, sensors,
 * detections, tracks, points, 3D points, poses and names. The tests write through the manager or
 * straight into the database and read back through the manager, so both have to agree on the same
 * tables. Rows refer to each other by id and a reference may lead nowhere, for instance a track to
 * a detection that was not added. Change counts, the log and Undo serve as witnesses that a
 * refused call changed nothing or that a larger edit was one step.
 */
#include <random>

#include "tests/capture/data/Project.h"

namespace Fenra {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;
using testing::Pair;

constexpr Point2DIndex k0{0}, k1{1}, k2{2}, k3{3};

// Making y twice x gives the two coordinates different values, so a swapped or stale position
// shows up.
VBlob_V3 Blob(float x, std::uint8_t method = EDetectionMethodBlobDetector) {
    return {.x = x, .y = 2 * x, .DetectionMethod = method};
}

VPoint3DData At(double x) {
    VPoint3DData data;
    data.Point = {x, 0, 0};
    return data;
}

TEST_F(Project, OnlyTheFirstSequenceGivesIndices) {
    // Frames 5 and 6 exist, but in a second sequence, so they are treated below like an unknown or
    // invalid id: no index and no next frame.
    database->GetSequences().add_next({Frame(5), Frame(6)});
    EXPECT_EQ(manager->FrameIndexFromId(Frame(2)), 2u);
    for (const FrameId outside : {FrameId(99), Frame(5), FrameId()}) {
        EXPECT_FALSE(manager->FrameIndexFromId(outside));
        EXPECT_FALSE(manager->GetNextFrameId(outside).IsValid());
    }
    EXPECT_EQ(manager->OffsetFrameId(Frame(1), 3), Frame(4));
    // From index 1 in a sequence of five, 4 is one step past the end and -2 one before the start.
    // The int limits check that index plus offset cannot wrap into a valid range.
    for (const int offset : {4, -2, INT_MAX, INT_MIN}) {
        EXPECT_FALSE(manager->OffsetFrameId(Frame(1), offset).IsValid());
    }
    EXPECT_FALSE(manager->SetCurrentFrameIndex(5));
    EXPECT_TRUE(manager->SetCurrentFrameIndex(4));
    EXPECT_EQ(manager->GetCurrentFrameId(), Frame(4));

    std::int64_t first = -1, last = -1;
    // Just the first frame of the fallback range is set; the range then runs to the last index, 4.
    manager->GetAppData()->m_FallbackFrameRangeFirst = 2;
    EXPECT_TRUE(manager->GetWorkingFrameRange(first, last));
    EXPECT_THAT(std::pair(first, last), Pair(2, 4));

    database->Clear();
    EXPECT_FALSE(manager->GetWorkingFrameRange(first, last));
    EXPECT_FALSE(manager->GetCurrentFrameId().IsValid());
    EXPECT_EQ(manager->GetImageWidth(), 0u);
}

TEST_F(Project, DescribesSensorsAndPicksAStructure) {
    EXPECT_EQ(manager->SensorIndexFromId(kRight), 1u);
    // An unknown sensor is answered with the index 1000 and not with an error, so callers must
    // compare before they use it.
    EXPECT_EQ(manager->SensorIndexFromId(SensorId(0)), 1000u);
    EXPECT_FALSE(manager->SensorIdFromIndex(2).IsValid());
    EXPECT_EQ(manager->GetSensorLabel(kLeft), "channel:2");
    EXPECT_EQ(manager->GetSensorLabel(kRight), "anon");
    EXPECT_EQ(manager->GetImageHeight(), 720u);

    // The choice depends on how many structures there are: none gives an invalid id, a single one
    // is picked, and with two the global id is returned. An id set in the app data goes before all
    // this.
    EXPECT_FALSE(manager->GetCurrentStructureId().IsValid());
    const StructureId only = manager->AddStructure("caddy");
    EXPECT_EQ(manager->GetCurrentStructureId(), only);
    manager->AddStructure("another");
    EXPECT_EQ(manager->GetCurrentStructureId(), GlobalStructureId);
    manager->GetAppData()->m_CurrentStructureId = StructureId(7);
    EXPECT_EQ(manager->GetCurrentStructureId(), StructureId(7));
}

TEST_F(Project, NumbersDetectionsWithinEachImage) {
    manager->AddDetections(Frame(0), kRight, {Blob(9), Blob(9)});
    manager->AddDetections(Frame(1), kRight, {Blob(9)});
    manager->AddDetections(Frame(1), kLeft, {Blob(0), Blob(1), Blob(2)});
    EXPECT_EQ(manager->AddDetection(Frame(1), kLeft, Blob(3)), k3);
    // Removal takes ids in any order and passes over 8, which does not exist, without logging.
    // Just k1 is left.
    manager->RemoveDetections(Frame(1), kLeft, {k2, k3, k0, Point2DIndex(8)});
    // The new number is one above the highest that remains: 1 + 1 = 2. It neither fills the gap at
    // 0 nor continues from the removed 3.
    EXPECT_EQ(manager->AddDetection(Frame(1), kLeft, Blob(4)), k2);
    EXPECT_THAT(manager->GetDetectionsForImage(Frame(1), kLeft),
                ElementsAre(Pair(k1, Blob(1)), Pair(k2, Blob(4))));
    EXPECT_THAT(log.texts(), IsEmpty());

    // Editing does not create: k0 was removed, so the call fails and the list stays as it was.
    EXPECT_FALSE(manager->EditDetection(Frame(1), kLeft, k0, Blob(5)));
    manager->SetDetectionsForImage(Frame(1), kLeft, {{k3, Blob(6)}});
    EXPECT_THAT(manager->GetDetectionList(Frame(1), kLeft), ElementsAre(Blob(6)));
    // Setting the list replaced that one image. Two detections in frame 0 and one in frame 1 on
    // the right sensor remain beside the new one.
    EXPECT_EQ(database->GetDetections().size(), 4u);
}

TEST_F(Project, LinksPointsToDetections) {
    const PointId seen = manager->AddPoint();
    const PointId lost = manager->AddPoint();
    manager->AddDetections(Frame(1), kLeft, {Blob(5), Blob(6)});
    // Edit needs an existing track, whereas Set creates one.
    EXPECT_FALSE(manager->EditTrackData(seen, Frame(1), kLeft, k1));
    // The image has detections k0 and k1, so this track refers to nothing. The point still counts
    // as tracked below, but yields no position and no detection.
    manager->SetTrackData(lost, Frame(1), kLeft, k3);
    manager->SetTrackData(seen, Frame(1), kLeft, k1);

    EXPECT_THAT(manager->GetTrackedPointIdsForImage(Frame(1), kLeft), ElementsAre(seen, lost));
    std::map<PointId, TVector2> positions;
    manager->GetTrackedPositionsForImage(Frame(1), kLeft, positions);
    EXPECT_THAT(positions, ElementsAre(Pair(seen, TVector2{6, 12})));
    TDetectionMap detections;
    manager->GetTrackedDetections(Frame(1), kLeft, detections);
    EXPECT_THAT(detections, ElementsAre(Key(k1)));
    // The map still holds k1 from the call before; finding k0 alone shows that the output is
    // replaced and not added to.
    manager->GetUntrackedDetections(Frame(1), kLeft, detections);
    EXPECT_THAT(detections, ElementsAre(Key(k0)));

    VBlob_V3 blob;
    // A plain integer selects the overload that takes a frame index; the line below passes a frame
    // id.
    EXPECT_TRUE(manager->GetTrackedDetection(seen, kLeft, blob, std::uint64_t{1}));
    EXPECT_FALSE(manager->GetTrackedDetection(lost, kLeft, blob, Frame(1)));
    // One tracked frame out of five.
    EXPECT_EQ(manager->GetTrackCoverage(seen, kLeft), 0.2);
    EXPECT_FALSE(manager->RemoveTrackData(seen, kRight, Frame(1)));
    EXPECT_TRUE(manager->RemoveTrackData(seen, kLeft, Frame(1)));
    EXPECT_FALSE(manager->IsDetectionTracked(Frame(1), kLeft, k1));
}

TEST_F(Project, APointsTracksInAFrameAreThoseThatAWalkFinds) {
    // The fixed seed keeps the run repeatable with a given compiler. The order in which arguments
    // are evaluated is unspecified, so another compiler may draw different tracks, which the
    // comparison tolerates.
    std::mt19937 random(1);
    const auto anySensor = [&] {
        // The first of the five values is 0 * 3 - 3, which wraps to 4294967293. Sensor ids near
        // the upper limit are thereby covered beside 0, 3, 6 and 9.
        return SensorId(static_cast<std::uint32_t>(random() % 5 * 3 - 3));
    };
    for (int i = 0; i < 300; ++i) {
        const PointId point(random() % 6);
        manager->SetTrackData(point, Frame(random() % 5), anySensor(), Point2DIndex(random()));
        manager->RemoveTrackData(point, anySensor(), Frame(random() % 5));
    }
    // Point 6 and frame 5 are beyond what was drawn above, so the comparison includes points and
    // frames without tracks.
    for (std::uint64_t i = 0; i < 7 * 6; ++i) {
        const PointId point(i % 7);
        const FrameId frame = Frame(i / 7);
        std::vector<std::pair<SensorId, Point2DIndex>> walked;
        // The slow way to the answer: go through the point's rows and keep those of the frame.
        // Comparing vectors also fixes the order of the result.
        for (const auto& row :
             database->GetTrackData().rows.index<tdb::second>().equal_range(point)) {
            if (row.first().Frame == frame) walked.emplace_back(row.first().Sensor, row.value);
        }
        EXPECT_EQ(manager->GetTrackDataListForPointAtFrame(frame, point), walked);
    }
}

TEST_F(Project, PointsGetGroupsColoursAndUniqueNames) {
    const PointId first = manager->AddPoint();
    const PointId second = manager->AddPoint();
    {
        // The inner scope closes the compound edit before Undo is called, so the removal is a
        // finished step that can be taken back.
        const VScopedCompoundEdit edit(manager, "Remove a point");
        manager->GetDatabase()->GetPoints().remove(first);
    }
    manager->GetDatabase()->Undo();
    EXPECT_THAT(manager->GetPointsOfMotionGroup(FaceMotionGroupId), ElementsAre(first, second));
    EXPECT_EQ(manager->GetMotionGroupName(FaceMotionGroupId), "Face");
    EXPECT_EQ(std::ranges::max(manager->GetPointColour(first)), 1.0);

    // No point was added under this id. Colour and name still have defaults, and once its
    // properties have been fetched the colour agrees with them.
    const PointId bare(42);
    EXPECT_THAT(manager->GetPointColour(bare), ElementsAre(0, 1, 0));
    EXPECT_EQ(manager->GetPointName(bare, true), "Point:42");
    const VPointIdProperties made = manager->GetPointProperties(bare);
    EXPECT_EQ(manager->GetPointColour(bare), made.Color);

    EXPECT_TRUE(manager->SetPointName(first, "nose"));
    const TChangeCounts named = manager->GetAllChangeCounts();
    // Giving a point the name it already has succeeds without a change, and a name taken by
    // another point is refused. The change counts stay equal through both calls.
    EXPECT_TRUE(manager->SetPointName(first, "nose"));
    EXPECT_FALSE(manager->SetPointName(second, "nose"));
    EXPECT_EQ(manager->GetAllChangeCounts(), named);
    EXPECT_THAT(log.texts(), ElementsAre("The name [nose] is already assigned"));
}

TEST_F(Project, MergingPrefersDetectedToPredictedAndOtherwiseTheTarget) {
    const PointId source = manager->AddPoint();
    const PointId target = manager->AddPoint();
    // Detected and predicted differ in their order from frame to frame. Source tracks k0 and
    // target k1, so frame 1 favours the source, frame 2 the target, and frame 3 is a tie with both
    // detected.
    const VBlob_V3 predicted = Blob(1, EDetectionMethodAppearancePredicted);
    manager->AddDetections(Frame(1), kLeft, {Blob(0), predicted});
    manager->AddDetections(Frame(2), kLeft, {predicted, Blob(0)});
    manager->AddDetections(Frame(3), kLeft, {Blob(0), Blob(1)});
    for (const int i : {0, 1, 2, 3}) manager->SetTrackData(source, Frame(i), kLeft, k0);
    for (const int i : {1, 2, 3}) manager->SetTrackData(target, Frame(i), kLeft, k1);
    auto& scores = database->GetTargetTrackScores();
    scores.add({source, kLeft, Frame(0)}, 0.1);
    scores.add({source, kLeft, Frame(1)}, 0.2);
    scores.add({target, kLeft, Frame(1)}, 0.3);
    manager->SetPointName(source, "chin");

    const PointId brim = manager->AddPoint();
    // A point with a head bar entry cannot be merged away. Nor can a point be merged into itself
    // or into an unknown one, and none of these attempts may touch a table.
    database->GetHeadBarPoints().add(brim, {});
    const TChangeCounts before = manager->GetAllChangeCounts();
    EXPECT_FALSE(manager->MergePoints(brim, target));
    EXPECT_FALSE(manager->MergePoints(source, source));
    EXPECT_FALSE(manager->MergePoints(source, PointId(999)));
    EXPECT_EQ(manager->GetAllChangeCounts(), before);

    EXPECT_TRUE(manager->MergePoints(source, target));
    std::map<FrameId, Point2DIndex> tracks;
    manager->GetTrackDataForPointOnSensor(target, kLeft, tracks);
    // Frame 0 had a track of the source alone, which moves over. Frame 1 takes the detected k0,
    // frame 2 keeps the detected k1, and the tie in frame 3 goes to the target.
    EXPECT_THAT(tracks, ElementsAre(Pair(Frame(0), k0), Pair(Frame(1), k0), Pair(Frame(2), k1),
                                    Pair(Frame(3), k1)));
    // Scores do not follow the choice of track: in frame 1 the target keeps its own 0.3 although
    // the track now comes from the source. The source's 0.1 fills frame 0, where the target had
    // none.
    EXPECT_THAT(scores.values(), ElementsAre(0.1, 0.3));
    EXPECT_FALSE(manager->IsValidPointId(source));
    EXPECT_EQ(manager->GetPointName(manager->GetPointIds().back(), false), "chin");
}

TEST_F(Project, TheGlobalStructureGathersTheOthersInOneStep) {
    const PointId point = manager->AddPoint();
    const StructureId first = manager->AddStructure("first");
    const StructureId second = manager->AddStructure("second");
    // The second structure covers frames 0, 1 and 3, the first just frame 1. Where they overlap
    // the earlier structure wins, so frame 1 ends up with At(1).
    for (const int i : {0, 1, 3}) manager->AddPoint3D(second, Frame(i), point, At(2));
    manager->AddPoint3D(first, Frame(1), point, At(1));
    manager->SetCameraPose(kLeft, second, StaticPoseFrameId, VPose().R, {});

    manager->AddGlobalStructure();
    // Repeating the call adds no undo step, since the single Undo below takes back the whole
    // global structure.
    manager->AddGlobalStructure();
    // Frame 2 has no point, so the track splits into two segments, and coverage is 3 / 5 = 0.6.
    EXPECT_THAT(manager->GetPoint3DSegments(point),
                ElementsAre(ElementsAre(Pair(Frame(0), At(2).Point), Pair(Frame(1), At(1).Point)),
                            ElementsAre(Key(Frame(3)))));
    EXPECT_EQ(manager->GetPoint3DCoverage(point), 0.6);
    EXPECT_TRUE(manager->HasStaticCameraPose(kLeft, GlobalStructureId));

    database->Undo();
    EXPECT_THAT(manager->GetStructureIds(), ElementsAre(first, second));
    EXPECT_EQ(database->GetPoints3D().size(), 4u);
}

TEST_F(Project, Edits3DPointsOnlyWhereTheyExist) {
    const PointId point(7);
    VPoint3DData data = At(1);
    data.TimelyMetrics.m_Ellipseness = 0.5;
    EXPECT_FALSE(manager->SetPoint3D(GlobalStructureId, Frame(0), point, {}));
    EXPECT_FALSE(manager->RemovePoint3D(GlobalStructureId, Frame(0), point));
    EXPECT_FALSE(manager->EditPoint3D(GlobalStructureId, Frame(0), point, data));
    EXPECT_TRUE(manager->AddPoint3D(GlobalStructureId, Frame(0), point, data));
    EXPECT_FALSE(manager->AddPoint3D(GlobalStructureId, Frame(0), point, data));
    // Three calls failed on the absent point but the log has one line for them, so a return value
    // of false is not necessarily logged.
    EXPECT_THAT(log.texts(), ElementsAre("Point 7 does not exist in frame 100",
                                         "Point 7 already exists in frame 100"));

    data.Point = {4, 5, 6};
    // Setting the position leaves the rest of the row alone: the metric 0.5 given when the point
    // was added is still there.
    EXPECT_TRUE(manager->SetPoint3D(GlobalStructureId, Frame(0), point, data.Point));
    EXPECT_EQ(manager->GetPoints3DDataForFrame(Frame(0), GlobalStructureId).at(0).value, data);
}

TEST_F(Project, HeadBarPointsFollowTheirGroup) {
    const StructureId structure = GlobalStructureId;
    const PointId point = database->GetPoints().add_next(manager->GetBrimMotionGroup());
    database->GetHeadBarPoints().add(point, {1, 0, 0});
    // This stored position is a decoy: a head bar point gets its position from its group's pose,
    // so 99 must not show up below.
    manager->AddPoint3D(structure, Frame(1), point, At(99));
    // A quarter turn about z followed by a shift: the local (1, 0, 0) turns into (0, 1, 0) and
    // ends at (10, 21, 30).
    const TMatrix4 turned{{{0, -1, 0, 10}, {1, 0, 0, 20}, {0, 0, 1, 30}, {0, 0, 0, 1}}};
    manager->SetMotionGroupPose(BrimMotionGroupId, structure, Frame(1), turned);
    manager->SetMotionGroupPose(BrimMotionGroupId, structure, Frame(2), turned);
    // Poses in two frames share one transform row instead of adding one per frame.
    EXPECT_THAT(database->GetTransforms().values(), ElementsAre(VTransform{"Unnamed", 1, -1}));

    VPoint3DData data;
    // Frame 0 has no pose for the group, so the point's local position is returned unchanged.
    EXPECT_TRUE(manager->GetPoint3DData(structure, Frame(0), point, data));
    EXPECT_THAT(data.Point, ElementsAre(1, 0, 0));
    EXPECT_EQ(data.Type, 3);

    std::map<PointId, TVector3> positions;
    manager->GetPointPositionsForFrame(structure, Frame(1), positions, true);
    EXPECT_THAT(positions, ElementsAre(Pair(point, TVector3{10, 21, 30})));

    // A track on the left sensor alone is enough for the query on that sensor, but not for the one
    // that asks for both.
    manager->SetTrackData(point, Frame(0), kLeft, k0);
    EXPECT_THAT(manager->GetHeadBarPointsTrackedOnSensor(kLeft, Frame(0)), ElementsAre(point));
    EXPECT_THAT(manager->GetHeadBarPointsTrackedOnAllSensors({kLeft, kRight}, Frame(0)), IsEmpty());
}

TEST_F(Project, AStructureHasOneStabilizationTransform) {
    const VTransformPose moved{.t = {1, 2, 3}};
    manager->SetStabilizationPose(GlobalStructureId, Frame(0), {});
    // The second call replaces the pose of the frame and reuses the transform. A frame without a
    // pose reads as the default one.
    manager->SetStabilizationPose(GlobalStructureId, Frame(0), moved);
    EXPECT_EQ(manager->GetStabilizationPose(GlobalStructureId, Frame(0)), moved);
    EXPECT_EQ(manager->GetStabilizationPose(GlobalStructureId, Frame(1)), VTransformPose());
    EXPECT_THAT(database->GetTransforms().values(),
                ElementsAre(VTransform{"Stabilization", 1, -1}));
}

}  // namespace
}  // namespace Fenra
