/*
 * Tracks a face whose true positions, blobs and pictures are known, and compares what the tracker
 * stored with that truth. A typical test first changes the project, by adding detections, blanking
 * pictures or loading detector models, then calls Track and reads links, 3D points and log
 * messages back. Tracking carries on from a solved neighbouring frame, so a test that starts at
 * frame 1 leans on the solved frame 0. The project and the log live through a whole test, so
 * messages of earlier calls are still there when later ones are checked.
 */
#include "capture/tracking/OnlineTracker.h"

#include <cmath>

#include "capture/detection/BlobDetectorParameters.h"
#include "capture/project/PropertyManager.h"
#include "capture/tracking/TakeCheck.h"
#include "tests/capture/tracking/SolvedTake.h"

namespace Fenra {
namespace {

using testing::Contains;
using testing::HasSubstr;

class OnlineTracker : public SolvedTake {
protected:
    void Detect(int first, int last) {
        for (int frame = first; frame <= last; ++frame) {
            face.detect(*project, frame, /*noise=*/0.1f);
        }
    }

    // Works on whatever project points to at the time of the call, so a test that replaces the
    // project must do so first.
    VOnlineTracker Tracker() { return VOnlineTracker(project, /*i_ForROMInitialisation=*/false); }

    /// Predicted positions look valid, so it is the links that are counted.
    void ExpectTracked(int first, int last) {
        double visible = 0, linked = 0, positions = 0, squaredErrors = 0;
        for (int frame = first; frame <= last; ++frame) {
            for (int marker = 0; marker < face.markers; ++marker) {
                if (face.occlusion.hides(marker, frame)) continue;
                // A visible marker is owed one link per camera. With 4 cameras, 50 markers over 2
                // frames make 400, of which 392 must be linked to reach 0.98.
                visible += face.cameras;
                linked += CheckLinks(marker, frame);
                // Markers from faceMarkers up belong to the head bar, which has no position of its
                // own per frame, so their links count but their positions do not.
                if (marker >= face.faceMarkers) continue;
                ++positions;
                squaredErrors += std::pow(Error(marker, frame), 2);
            }
        }
        const double rms = std::sqrt(squaredErrors / positions);
        EXPECT_GE(linked / visible, 0.98);
        EXPECT_LT(rms, 0.2);
        RecordProperty("linked", std::to_string(linked / visible));
        RecordProperty("rms", std::to_string(rms));
    }

    /// Returns the number of links to a detector's blobs.
    int CheckLinks(int marker, int frame) {
        int links = 0;
        for (int camera = 0; camera < face.cameras; ++camera) {
            VBlob_V3 blob;
            if (!project->GetTrackedDetection(Point(marker), Sensor(camera), blob, Frame(frame))) {
                continue;
            }
            const VBlob_V3& truth = face.view(camera, frame).blobs[marker];
            // The distance is squared, so the limit is one pixel. Predicted blobs have to meet it
            // too, although they are not counted below.
            EXPECT_LT(SquaredDistance(blob.GetCentreD(), truth.GetCentreD()), 1)
                << "marker " << marker << ", frame " << frame << ", camera " << camera;
            // Adds 1 for a detector's blob and 0 for a predicted one, so four links of which one
            // is predicted give 3.
            links += blob.IsDetected();
        }
        return links;
    }
};

TEST_F(OnlineTracker, FollowsTheFaceForwardsAndRecoversAHiddenMarker) {
    // If the face hardly moved, a tracker that left everything in place would pass, so the take
    // must first show real movement.
    ASSERT_GT(Distance(face.position(0, 0), face.position(0, 15)), 5);
    Detect(1, kLastFrame);
    VOnlineTracker tracker = Tracker();
    ASSERT_TRUE(tracker.Track({}, 1, -1));
    // Both passes are counted, the second with one frame fewer: a last frame of 30 would give 30 +
    // 29 = 59.
    EXPECT_EQ(tracker.GetNumFramesTracked(), 2 * kLastFrame - 1);
    ExpectTracked(1, kLastFrame);
    EXPECT_THAT(log.texts(), testing::IsEmpty());

    // While hidden, the marker has no links but keeps a stored position, marked as predicted and
    // close to the truth. All four links must be back on the first frame after.
    for (int frame = face.occlusion.first; frame <= face.occlusion.last; ++frame) {
        EXPECT_EQ(LinkCount(kHiddenMarker, frame), 0);
        EXPECT_EQ(Stored(kHiddenMarker, frame).Type, kPredictedPointType);
        EXPECT_LT(Error(kHiddenMarker, frame), 0.3);
    }
    EXPECT_EQ(LinkCount(kHiddenMarker, face.occlusion.last + 1), 4);
    EXPECT_EQ(LinkCount(kHiddenMarker, kLastFrame), 4);
}

TEST_F(OnlineTracker, FollowsTheFaceBackwards) {
    // A new project has no solved frame, so solving the last one leaves that as the only start.
    // The fixture's own project has frame 0 solved, at the wrong end for this direction.
    project = face.makeProject(kLastFrame + 1);
    face.solve(*project, kLastFrame);
    Detect(0, kLastFrame - 1);
    ASSERT_TRUE(Tracker().Track({}, kLastFrame - 1, -1, {}, ETrackBackwards));
    ExpectTracked(0, kLastFrame - 1);
}

TEST_F(OnlineTracker, DetectsOnDemand) {
    UseEmbeddedBlobModels(*project->GetPropertyManager());
    // No blobs were added, so the tracker has to run the detector itself. Frame 4 stays empty
    // because the range ends at 3.
    ASSERT_TRUE(Tracker().Track({}, 1, 3));
    ExpectTracked(1, 3);
    EXPECT_THAT(log.texts(), testing::IsEmpty());
    EXPECT_EQ(project->GetDetectionList(Frame(3), Sensor(0)).size(), face.markers);
    EXPECT_TRUE(project->GetDetectionList(Frame(4), Sensor(0)).empty());
}

TEST_F(OnlineTracker, FailsWhereItCannotDetect) {
    // Frame 3 has neither blobs nor models to find them with. The call fails there, but the links
    // made in frame 2 stay.
    Detect(1, 2);
    EXPECT_FALSE(Tracker().Track({}, 1, 3)) << "there are no models";
    EXPECT_THAT(log.texts(), Contains(HasSubstr("Failed to open detector file")));
    EXPECT_EQ(LinkCount(0, 2), 4);
    EXPECT_EQ(LinkCount(0, 3), 0);
}

TEST_F(OnlineTracker, StartsFromASourceFrame) {
    Detect(4, 4);
    VOnlineTracker tracker(project, /*i_ForROMInitialisation=*/true);
    // Frames 1 to 3 are not solved, so the start has to be named: frame 0 instead of the frame
    // before, 3.
    ASSERT_TRUE(tracker.Track({}, 4, 1, {}, ETrackForwards, Frame(0), /*i_SameGroupOnly=*/true));
    ExpectTracked(4, 4);
}

TEST_F(OnlineTracker, FindsUndetectedMarkersByAppearanceAndDropsUnusedBlobs) {
    const VBlob_V3 stray{.x = 5, .y = 5, .DetectionMethod = EDetectionMethodAddedByUser};
    for (int camera = 0; camera < face.cameras; ++camera) {
        std::vector<VBlob_V3> blobs = face.view(camera, 1).blobs;
        // Takes the place of marker 7's blob in every camera, so the tracker has no detection to
        // link and must look for the marker in the picture.
        blobs[7] = stray;
        project->AddDetections(Frame(1), Sensor(camera), blobs);
    }
    ASSERT_TRUE(Tracker().Track({}, 1, 1));

    ASSERT_EQ(LinkCount(7, 1), 4);
    for (const auto& [sensor, blob] : project->GetDetectionsOfPointAtFrame(Frame(1), Point(7))) {
        EXPECT_TRUE(blob.IsAppearancePredicted());
        EXPECT_EQ(blob.LocalizationStatus, ELocalizationStatusDetected);
        EXPECT_THAT(project->GetDetectionList(Frame(1), sensor), testing::Not(Contains(stray)));
    }
    EXPECT_LT(Error(7, 1), 0.1);
}

TEST_F(OnlineTracker, ForcingEndsOnTheDetectorsBlobs) {
    Detect(1, 2);
    // Forcing doubles the distance, which must not reach the next, identical marker.
    VOnlineTracker tracker(project, {.TrackingDistance = 17, .TryAndForceTrackingResult = true});
    ASSERT_TRUE(tracker.Track({}, 1, 2));
    for (int marker = 0; marker < face.faceMarkers; ++marker) {
        // LinkCount would not do here, because it would also accept a forced link to a predicted
        // blob.
        EXPECT_EQ(CheckLinks(marker, 2), 4) << marker;
    }
}

TEST_F(OnlineTracker, ReplacesPredictedBlobsWithinTwoPixelsOfRealOnes) {
    face.solve(*project, 1);
    // The offsets lie on either side of the two pixel limit: marker 8 must return to its real
    // blob, while marker 9 must stay on the predicted one.
    for (const auto& [marker, offset] : {std::pair{8, 1.9f}, {9, 2.1f}}) {
        VBlob_V3 blob = face.view(0, 1).blobs[marker];
        blob.x += offset;
        blob.DetectionMethod = EDetectionMethodAppearancePredicted;
        project->SetTrackData(Point(marker), Frame(1), Sensor(0),
                              project->AddDetection(Frame(1), Sensor(0), blob));
    }
    ASSERT_TRUE(Tracker().Track({}, 1, 1));
    EXPECT_EQ(CheckLinks(8, 1), 4);
    EXPECT_FALSE(project->IsDetectionTracked(Frame(1), Sensor(0), Point2DIndex(9)));
    // Two predicted blobs were added and marker 8's was dropped again, which leaves one more than
    // there are markers.
    EXPECT_EQ(project->GetDetectionList(Frame(1), Sensor(0)).size(), face.markers + 1);
}

TEST_F(OnlineTracker, TracksASubsetOnOneSensorWithoutMovingCameras) {
    face.solve(*project, 1);
    project->RemovePoint3D(GlobalStructureId, Frame(1), Point(25));
    for (int camera = 0; camera < 4; ++camera) {
        project->RemoveTrackData(Point(25), Sensor(camera), Frame(1));
    }
    const auto posesBefore = project->GetCameraExtrinsicsChangeCount();
    // The last argument lists the sensors to leave out: with 0, 1 and 3 named, the one link that
    // comes back is on sensor 2.
    ASSERT_TRUE(Tracker().Track({}, 1, 1, {Point(25)}, ETrackForwards, {}, false,
                                {Sensor(0), Sensor(1), Sensor(3)}));
    EXPECT_EQ(project->GetCameraExtrinsicsChangeCount(), posesBefore);
    EXPECT_EQ(LinkCount(25, 1), 1);
    EXPECT_TRUE(project->HasTrackData(Point(25), Frame(1), Sensor(2)));
    EXPECT_NE(Stored(25, 1).Type, kPredictedPointType);
    EXPECT_LT(Error(25, 1), 0.1);
}

TEST_F(OnlineTracker, GoesOnWithThreeSensorsAnEmptyImageAndNonsense) {
    project->GetDatabase()->GetSensors().remove(Sensor(1));
    project->SetImage({Frame(2), Sensor(2)}, {});
    Detect(1, 4);
    const float nan = std::nanf("");
    for (const VBlob_V3 blob : {VBlob_V3{nan, nan, nan, nan}, {1e30f, -1e30f, 1e30f, 1e30f}}) {
        project->AddDetection(Frame(1), Sensor(0), blob);
    }
    ASSERT_TRUE(Tracker().Track({}, 1, 4));
    // This message gives ids, in which Frame(2) is 102 and Sensor(2) is 12, whereas the summary
    // checked next gives the frame's index, 2.
    EXPECT_THAT(log.texts(), Contains("No detections found on frame [102] sensor [12]"));
    EXPECT_THAT(log.texts().back(), HasSubstr("lacks [1] of [4] pictures, first at frame [2]."));
    // Three sensors are left, and one of them has no picture in frame 2, so two links are the most
    // there can be.
    EXPECT_EQ(LinkCount(20, 2), 2);
    EXPECT_EQ(CheckLinks(20, 3), 3) << "the second pass fills in the frame after the gap";
}

TEST_F(OnlineTracker, TellsMarkersApartThatMovedFarWhileAllCamerasDroppedFrames) {
    constexpr int kNext = 12;
    // With frames 1 to 11 blank in every camera, the last known positions are twelve frames old
    // when the markers reappear.
    for (int frame = 1; frame < kNext; ++frame) {
        for (int camera = 0; camera < face.cameras; ++camera) {
            project->SetImage({Frame(frame), Sensor(camera)}, {});
        }
    }
    Detect(kNext, kNext + 1);
    ASSERT_TRUE(Tracker().Track({}, 1, kNext + 1));
    ExpectTracked(kNext, kNext + 1);
}

TEST_F(OnlineTracker, NamesTheCamerasThatStopShowingMarkers) {
    UseEmbeddedBlobModels(*project->GetPropertyManager());
    const ByteImage& picture = face.view(0, 0).image;
    // It has the full size because an empty image would count as a missing picture, not as one
    // that shows no markers.
    const ByteImage dark(picture.width(), picture.height());
    // Cameras 0 to 2 go dark in frames 2 and 3, and all four in frame 4. The first call therefore
    // names three cameras, each with 2 of 3 frames.
    for (const auto& [frame, cameras] : {std::pair(2, 3), {3, 3}, {4, 4}}) {
        for (int camera = 0; camera < cameras; ++camera) {
            project->SetImage({Frame(frame), Sensor(camera)}, dark);
        }
    }
    EXPECT_TRUE(Tracker().Track({}, 1, 3));
    EXPECT_THAT(log.texts(),
                testing::ElementsAreArray(std::vector(
                    3, HasSubstr("of its markers in [2] of [3] frames, first in frame [2]."))));
    EXPECT_TRUE(Tracker().Track({}, 4, 1));
    // The first call's messages are still in the log but speak of [3] frames, so these four
    // matches come from the second call.
    EXPECT_THAT(log.texts(),
                Contains(HasSubstr("in [1] of [1] frames, first in frame [4].")).Times(4));
}

TEST_F(OnlineTracker, FailsWhereAWholeTakeShowsNoMarkers) {
    project = face.makeProject(3);
    face.solve(*project, 0);
    UseEmbeddedBlobModels(*project->GetPropertyManager());
    const ByteImage& picture = face.view(0, 0).image;
    for (const int frame : {1, 2}) {
        for (int camera = 0; camera < face.cameras; ++camera) {
            project->SetImage({Frame(frame), Sensor(camera)}, {picture.width(), picture.height()});
        }
    }
    // A blank frame passes when it is asked for alone. The same pictures are a failure once the
    // range covers the rest of the take.
    EXPECT_TRUE(Tracker().Track({}, 1, 1));
    EXPECT_FALSE(Tracker().Track({}, 1, -1));
    EXPECT_THAT(log.texts(), Contains(HasSubstr("The pictures show no markers.")));
}

TEST_F(OnlineTracker, NamesTheCamerasInWhichTheDetectorMissesMarkers) {
    Detect(1, 1);
    for (int marker = 0; marker < face.markers; marker += 4) {
        project->RemoveDetections(Frame(1), Sensor(2), {Point2DIndex(marker)});
    }
    EXPECT_TRUE(Tracker().Track({}, 1, 1));
    EXPECT_THAT(log.texts(), Contains(HasSubstr("markers were detected. Do the BlobParameters")));
}

TEST_F(OnlineTracker, NamesTheCamerasInWhichTheDetectorMissedMarkersAtTheStart) {
    for (int marker = 0; marker < face.markers; marker += 3) {
        VBlob_V3 blob = face.view(2, 0).blobs[marker];
        // The links of frame 0 stay, but every third blob of camera 2 now counts as predicted.
        // Frame 1 is detected in full, so the warning has to come from the starting frame.
        blob.DetectionMethod = EDetectionMethodAppearancePredicted;
        project->EditDetection(Frame(0), Sensor(2), Point2DIndex(marker), blob);
    }
    Detect(1, 1);
    EXPECT_TRUE(Tracker().Track({}, 1, 1));
    EXPECT_THAT(log.texts(), Contains(HasSubstr("markers were detected. Do the BlobParameters")));
}

TEST_F(OnlineTracker, WarnsWhereTheCamerasDisagreeOnTheMarkers) {
    // The quiet frame has to come first, because the log keeps its messages and a warning about
    // frame 2 would spoil the check on frame 1.
    for (const auto& [frame, noise] : {std::pair(1, 0.1f), {2, 0.6f}}) {
        face.detect(*project, frame, noise);
        EXPECT_TRUE(Tracker().Track({}, frame, 1));
        const auto isWarned = Contains(HasSubstr("The cameras disagree by ["));
        EXPECT_EQ(testing::Matches(isWarned)(log.texts()), noise > 0.5f);
    }
}

TEST_F(OnlineTracker, TellsMarkersTakenForNeighboursFromHiddenOnesWhereAllPicturesAreThere) {
    constexpr double kHalfWayToTheNext = 6.5;  // millimetres
    face.solve(*project, 1);
    VMissingPictures pictures;
    // The last value is a running total. The third case adds a missing picture to the same tally,
    // which can explain why the markers are lost, so the total stays at 1.
    for (const auto& [offset, isMissing, warningsSoFar] :
         {std::tuple(0.0, false, 0), {kHalfWayToTheNext, false, 1}, {kHalfWayToTheNext, true, 1}}) {
        for (const int marker : {20, 21}) {
            for (int camera = 0; camera < face.cameras; ++camera) {
                project->RemoveTrackData(Point(marker), Sensor(camera), Frame(1));
            }
            const TVector3& place = face.position(marker, 1);
            project->GetDatabase()->GetPoints3D().edit(
                {Frame(1), GlobalStructureId, Point(marker)},
                {.Point = {place[0], place[1] + offset, place[2]}, .Type = kPredictedPointType});
        }
        pictures.Count({Frame(1), Sensor(0)}, isMissing);
        WarnOfConfusedMarkers(*project, pictures, Frame(0), {Frame(1)});
        EXPECT_THAT(log.texts(),
                    Contains(HasSubstr("taken for their neighbours")).Times(warningsSoFar));
    }
}

TEST_F(OnlineTracker, RefusesWhatItCannotTrack) {
    const auto before = project->GetAllChangeCounts();
    constexpr int kMost = std::numeric_limits<int>::max();
    // Starting at 16, 18 frames would end at 33 forwards and at -1 backwards. With kMost twice,
    // adding start and count in int would overflow.
    for (const auto& [start, count] :
         {std::pair{-1, 1}, {31, -1}, {1, 0}, {1, -2}, {16, 18}, {kMost, kMost}, {-kMost, -1}}) {
        for (const int direction : {ETrackForwards, ETrackBackwards}) {
            EXPECT_FALSE(Tracker().Track({}, start, count, {}, direction)) << start << ' ' << count;
        }
    }
    EXPECT_FALSE(Tracker().Track({}, 0, -1));
    EXPECT_THAT(log.texts().back(), HasSubstr("No points to track."));
    EXPECT_EQ(project->GetAllChangeCounts(), before);

    for (int camera = 0; camera < face.cameras; ++camera) {
        project->SetImage({Frame(1), Sensor(camera)}, {});
    }
    EXPECT_FALSE(Tracker().Track({}, 1, 1));
    EXPECT_THAT(log.texts().back(), HasSubstr("There are no pictures."));
    // The old snapshot still serves, because setting the pictures above does not show in the
    // change counts.
    EXPECT_EQ(project->GetAllChangeCounts(), before);

    Detect(5, 5);
    // Frame 5 has blobs, but the frame it would start from, 4, has not been solved.
    EXPECT_FALSE(Tracker().Track({}, 5, 1));
    EXPECT_EQ(log.texts().back(), "No camera pose from frame [104], sensor [10]");

    project->GetDatabase()->GetSensors().add(Sensor(4), {});
    EXPECT_FALSE(Tracker().Track({}, 1, 1));
    EXPECT_THAT(log.texts().back(), HasSubstr("more than [4] sensors"));
}

TEST_F(OnlineTracker, StopsWhenCancelled) {
    struct VImpatientUser : tmv_progress_base {
        void update(double, const std::string& message) override { m_Messages.push_back(message); }
        void update(double) override {}
        // Turns true once frame 2 has been announced. That frame is still finished, but frame 3 is
        // not begun. Updates without a message are ignored so that they cannot upset this count.
        bool is_cancelled() override { return m_Messages.size() == 2; }
        std::vector<std::string> m_Messages;
    } user;
    Detect(1, 3);
    EXPECT_FALSE(Tracker().Track(user.sub_progress(0, 1), 1, 3));
    EXPECT_THAT(user.m_Messages,
                testing::ElementsAre("Tracking Frame 1 ->", "Tracking Frame 2 ->"));
    EXPECT_EQ(LinkCount(0, 2), 4);
    EXPECT_EQ(LinkCount(0, 3), 0);
}

TEST_F(OnlineTracker, ReadsItsParameters) {
    const auto& properties = project->GetPropertyManager();
    properties->SetValue("TrackingParameters.PatchMatchSize", 2.5);
    properties->SetValue("TrackingParameters.TPSPredictionDistance", 40.0);
    VTrackingParameters parameters;
    ReadTrackingParameters(properties, parameters, /*i_ForROMInitialisation=*/true);
    EXPECT_EQ(parameters.TrackingDistance, 50);
    EXPECT_EQ(parameters.HeadBarTrackingDistance, 30);
    EXPECT_EQ(parameters.TPSPredictionDistance, 40);
    // The 2.5 set above is not taken as it stands: the size comes out as 15 and one message is
    // logged, while the distance of 40 passes without one.
    EXPECT_EQ(parameters.PatchMatchSize, 15);
    EXPECT_EQ(log.texts().size(), 1);
}

}  // namespace
}  // namespace Fenra
