/*
 * Flies a simulated camera over a known scene, feeds its frames to GeoTrackerEngine and compares
 * the metadata that come out with the true poses. A test first changes the settings or the scene
 * and then calls fly(), whose callback may falsify a frame's metadata, add tie points, cut the
 * video or drop the frame. fly() gathers both output queues and the health texts in the fixture,
 * where the expectations read them. Two smaller tests check the overlap estimate and the pacing of
 * health reports without the engine.
 */
#include "core/src/vision/georegistration/keyframes/GeoTrackerEngine.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "core/src/vision/georegistration/keyframes/GeoTrackerUtils.h"
#include "tests/core/src/vision/georegistration/keyframes/TrackedScene.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace quarnel::vision {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Every fourth pair moves its own way, while the other 30 of 40 shift by 160 pixels. Following
// these gives an overlap of 1 - 160 / 640 = 0.75; an average over the pairs would not.
TEST(OverlapTest, FollowsMostOfThePairs) {
    std::vector<tnl_vector_2> before, after;
    for (int i = 0; i < 40; ++i) {
        before.emplace_back(i * 37 % 600, i * 91 % 300);
        after.push_back(before.back() +
                        (i % 4 == 0 ? tnl_vector_2(-i, 7 * i) : tnl_vector_2(160, 0)));
    }
    EXPECT_NEAR(estimateOverlap(640, 360, before, after), 0.75, 1e-9);
    // Nine pairs are too few for an estimate, so the answer is full overlap, although six of them
    // agree on the shift.
    EXPECT_EQ(estimateOverlap(640, 360, std::span(before).first(9), std::span(after).first(9)), 1);
}

/// The window is 50 frames, and the delay 25.
struct GeoTrackerEngineTest : testing::Test, TrackedScene {
    struct Result {
        int frame = 0, quality = 0;
        gis::CameraMetadata metadata;
    };

    // Runs after the body of each test that uses the fixture, while `failures` still exists, and
    // so adds to all of them the demand that no failed check was recorded.
    ~GeoTrackerEngineTest() override { EXPECT_THAT(failures.expressions, ElementsAre()); }

    /// `received` may change a frame's metadata, or drop the frame by returning false.
    void fly(int frames, const std::function<bool(int, Pose&)>& received) {
        // Settings are read here, so a test has to change them before it calls fly(). Calling
        // fly() again starts the same engine anew.
        ASSERT_TRUE(engine.initialize(settings, &corners, &tracks));
        sightings = film(0);
        for (int frame = 0; frame < frames; ++frame) {
            Pose pose = poseAt(frame);
            const bool arrives = received(frame, pose);
            // Filming the next frame comes after the callback, so addTiePoints() there still finds
            // the sightings of its own frame, and a cut() made at frame 30 first shows in frame
            // 31.
            sightings = film(frame + 1);
            // Between records the engine gets the old record again, with its old time and pose,
            // while the frame's own timestamp moves on. What a callback changes in the pose
            // reaches the metadata only on frames that make a record.
            if (frame % framesPerRecord == 0) record = pose.record();
            if (arrives) engine.addFrame(frame, std::llround(pose.seconds * 1e6), record);
            collect();
        }
        // Splits the optimal results into those that came out in flight and those that the flush
        // released.
        beforeFlush = static_cast<int>(optimal.size());
        // The second flush must add nothing; a frame delivered twice would upset the tests that
        // compare whole frame lists or counts.
        engine.flush();
        engine.flush();
        collect();
    }

    void collect() {
        // `r` lives through the whole loop and is refilled by each pop, so it is copied into the
        // list before the next one. The loop ends when the queue has nothing more to give.
        for (Result r; engine.popLowLagMetadata(r.frame, r.metadata, r.quality);) {
            lowLag.push_back(r);
        }
        for (Result r; engine.popOptimalMetadata(r.frame, r.metadata, r.quality);) {
            optimal.push_back(r);
        }
        if (std::vector<std::string> texts; engine.getHealthReport(texts)) {
            health.insert(health.end(), texts.begin(), texts.end());
        }
    }

    // Uses every seventh sighting of the current frame, whatever frame number it is filed under.
    // The sign of `shift` alternates, as i = 0, 7, 14 is even, odd, even, so neighbours are moved
    // apart and no single turn of the camera can explain them.
    void addTiePoints(int frame, double shift = 0) {
        for (std::size_t i = 0; i < sightings.size(); i += 7) {
            const auto& [pixel, ground] = sightings[i];
            engine.addTiePoint(frame, pixel.x() + (i % 2 ? shift : -shift), pixel.y(),
                               ground.getLatitude(), ground.getLongitude(), ground.getAltitude());
        }
    }

    // Keeps the results that share a bit with the mask. The default mask has all bits set, so it
    // still leaves out a result whose quality is 0.
    static std::vector<int> framesOf(const std::vector<Result>& results, int quality = ~0) {
        std::vector<int> frames;
        for (const Result& result : results) {
            if (result.quality & quality) frames.push_back(result.frame);
        }
        return frames;
    }

    GeoTrackerEngine::Settings settings{.frameWidth = kWidth,
                                        .frameHeight = kHeight,
                                        .frameRate = kFrameRate,
                                        .windowSize = 10,
                                        .estimateAngleBias = false};
    GeoTrackerEngine engine;
    int framesPerRecord = 1;
    gis::CameraMetadata record;
    std::vector<Sighting> sightings;  ///< Of the frame that comes next.
    std::vector<Result> lowLag, optimal;
    int beforeFlush = 0;
    std::vector<std::string> health;
    test::RecordedFailures failures;
};

// Two single frames and the stretch from 70 to 130 are missing. Both outputs have to match the
// list of sent frames exactly, which checks order, gaps and duplicates at once.
TEST_F(GeoTrackerEngineTest, DeliversEachFrameOnceDespiteMissingIndices) {
    std::vector<int> sent;
    fly(200, [&](int frame, Pose&) {
        const bool arrives = frame != 40 && frame != 174 && (frame < 70 || frame > 130);
        if (arrives) sent.push_back(frame);
        return arrives;
    });
    EXPECT_EQ(framesOf(lowLag), sent);
    EXPECT_EQ(framesOf(optimal, GeoTrackerEngine::kRegistered), sent);
    // With 200 frames and a delay of 25, results up to frame 174 are due before the flush. Frame
    // 174 was dropped, and 175 is the first one that the flush gives.
    EXPECT_EQ(optimal[beforeFlush].frame, 175);
    EXPECT_TRUE(optimal.back().metadata.areFourCornersSet(true));
    // 201 frames were filmed, so old ones must have been removed from the tracks along the way.
    EXPECT_LE(tracks.numFrames(), 102);
}

// Nothing optimal comes out in flight, and the flush gives the last 25 of 60 frames, which are 35
// to 59.
TEST_F(GeoTrackerEngineTest, WithoutOptimalOutputFlushGivesTheFramesWithinTheDelay) {
    settings.optimalOutput = false;
    fly(60, [](int, Pose&) { return true; });
    EXPECT_EQ(beforeFlush, 0);
    ASSERT_EQ(optimal.size(), 25u);
    EXPECT_EQ(optimal.front().frame, 35);
}

TEST_F(GeoTrackerEngineTest, FailedBootsLeaveNothingBehind) {
    // The first ten frames cannot start a run because their rays miss the ground. Frame 10 becomes
    // the sole key frame, and the 50 frames from there on are registered.
    fly(60, [](int frame, Pose& pose) {
        if (frame < 10) pose.altitude = 100;  // under the ground
        return true;
    });
    EXPECT_THAT(health, Contains("Skipping frames due to DEM intersection failure"));
    EXPECT_THAT(framesOf(lowLag, GeoTrackerEngine::kKeyFrame), ElementsAre(10));
    EXPECT_EQ(framesOf(lowLag, GeoTrackerEngine::kRegistered).size(), 50u);
}

// The true elevation is -50. Frame 9 reports -49 and is corrected by -1; frame 10 reports -42, is
// skipped, and gets that same -1, which gives -43.
TEST_F(GeoTrackerEngineTest, SkippedFramesGetTheLastCorrection) {
    settings.minDepressionAngle = 40;
    fly(40, [](int frame, Pose& pose) {
        if (frame == 9) pose.elevation += 1;
        if (frame == 10) pose.elevation += 8;
        return true;
    });
    EXPECT_THAT(health, Contains("Skipping frames due to shallow depression angle"));
    EXPECT_EQ(lowLag[10].quality, GeoTrackerEngine::kPredicted);
    EXPECT_NEAR(Pose::of(lowLag[9].metadata).elevation, -50, 0.01);
    EXPECT_NEAR(Pose::of(lowLag[10].metadata).elevation, -43, 0.01);
}

// The first record is 2 degrees off and has no earlier one to be judged by. By frame 8 the
// estimate must have moved away from it to within 0.2 degrees.
TEST_F(GeoTrackerEngineTest, OutlivesAFirstRecordThatIsOff) {
    fly(18, [](int frame, Pose& pose) {
        if (frame == 0) pose.elevation += 2;
        return true;
    });
    for (int frame = 8; frame < 18; ++frame) {
        EXPECT_NEAR(Pose::of(lowLag[frame].metadata).elevation, -50, 0.2) << frame;
    }
}

// Frame 31 is the first after the cut and cannot be matched to frame 30, so it is merely
// predicted. The new run starts with a key frame at 32.
TEST_F(GeoTrackerEngineTest, ACutStartsANewRun) {
    fly(80, [&](int frame, Pose&) {
        if (frame == 30) cut();
        return true;
    });
    EXPECT_THAT(framesOf(optimal, GeoTrackerEngine::kPredicted), ElementsAre(31));
    EXPECT_THAT(framesOf(lowLag, GeoTrackerEngine::kKeyFrame), ElementsAre(0, 32));
    EXPECT_THAT(health, Contains("Frequent tracking breaks"));
}

TEST_F(GeoTrackerEngineTest, FliesOnBetweenRareRecordsAndThroughACut) {
    framesPerRecord = 10;
    fly(128, [&](int frame, Pose&) {
        if (frame == 67) cut();
        return true;
    });
    for (const Result& result : optimal) {
        // The cut at 67 shows in frame 68. The last record comes with frame 120, and from 123 on
        // the frames are too far past it to be registered. The comparison below works both ways:
        // these frames are predicted and no others are.
        const bool isCut = result.frame == 68, isAfterRecords = result.frame > 122;
        EXPECT_EQ(result.quality == GeoTrackerEngine::kPredicted, isCut || isAfterRecords)
            << result.frame;
        // A ten-millionth of a degree of latitude is about a centimetre on the ground, so
        // positions between records have to follow the course and not repeat the last record.
        EXPECT_NEAR(Pose::of(result.metadata).latitude, poseAt(result.frame).latitude, 1e-7);
    }
    for (const Result& result : lowLag) {  // All but the first, when no course is known
        if (result.frame < 10) continue;
        EXPECT_NEAR(Pose::of(result.metadata).latitude, poseAt(result.frame).latitude, 1e-7);
    }
}

TEST_F(GeoTrackerEngineTest, RecordsFiveSecondsApartRegisterNothingAndSmoothTheMetadata) {
    framesPerRecord = 25;
    fly(200, [](int, Pose& pose) {
        // The azimuth turns by one degree a second, so a record is up to 4.8 degrees out of date
        // before the next one. Staying within 0.3 degrees takes interpolation between records.
        pose.azimuth += pose.seconds;
        return true;
    });
    EXPECT_THAT(framesOf(optimal, GeoTrackerEngine::kRegistered), ElementsAre());
    for (const Result& result : optimal) {
        // The last record comes with frame 175, after which there is nothing to interpolate
        // towards. Results come in frame order, so the loop can stop.
        if (result.frame > 175) break;
        const Pose pose = Pose::of(result.metadata);
        EXPECT_NEAR(pose.azimuth, 90 + pose.seconds, 0.3) << result.frame;
    }
    EXPECT_THAT(health, Contains("Skipping frames due to missing metadata fields"));
}

TEST_F(GeoTrackerEngineTest, TimestampsThatLeapOrFallDoNotHoldThePosition) {
    std::vector<double> times;
    fly(180, [&](int frame, Pose& pose) {
        // Time leaps by almost 1e6 seconds at frame 30, falls back at 31, and falls by 500 at 70.
        // The output must keep these times as sent while the position follows the true course.
        pose.seconds += frame == 30 ? 1e6 : frame < 70 ? 500 : 0;
        times.push_back(pose.seconds);
        return true;
    });
    ASSERT_EQ(framesOf(optimal, GeoTrackerEngine::kRegistered).size(), 180u);
    for (const Result& result : optimal) {
        const Pose pose = Pose::of(result.metadata);
        ASSERT_NEAR(pose.seconds, times[result.frame], 1e-6) << result.frame;
        ASSERT_NEAR(pose.latitude, poseAt(result.frame).latitude, 1e-7) << result.frame;
        ASSERT_NEAR(pose.azimuth, 90, 0.05) << result.frame;
    }
}

TEST_F(GeoTrackerEngineTest, TerrainThatIsOffLeavesTheAnglesAlone) {
    RaisedHills raised;
    geodesy.setDigitalElevationModel(&raised);
    std::minstd_rand random(1);
    fly(200, [&](int, Pose& pose) {
        // The noise has a deviation of 0.3 degrees, so about a third of the raw angles would break
        // the bound of 0.3 that holds for each result below.
        std::normal_distribution<double> noise(0, 0.3);
        pose.azimuth += noise(random);
        pose.elevation += noise(random);
        return true;
    });
    for (const Result& result : optimal) {
        ASSERT_TRUE(result.quality & GeoTrackerEngine::kRegistered);
        const Pose truth = poseAt(result.frame), pose = Pose::of(result.metadata);
        EXPECT_NEAR(pose.azimuth, truth.azimuth, 0.3) << result.frame;
        EXPECT_NEAR(pose.elevation, truth.elevation, 0.3) << result.frame;
    }
}

TEST_F(GeoTrackerEngineTest, BothOutputsMakeUpForLateAngles) {
    fly(200, [&](int frame, Pose& pose) {
        pose.roll = poseAt(frame - 3).roll;  // by up to 0.2 degrees
        return true;
    });
    double worst = 0;
    for (int frame = 100; frame < 200; ++frame) {
        // Both lists can be indexed by frame number because no frame was dropped. The first 100
        // frames are left out to give the estimate time to settle.
        for (const Result& result : {lowLag[frame], optimal[frame]}) {
            worst = std::max(worst, std::abs(Pose::of(result.metadata).roll - poseAt(frame).roll));
        }
    }
    EXPECT_LT(worst, 0.05);
    EXPECT_THAT(health, Contains("Large camera angle discrepancy compared to metadata"));
}

// Doubling the field of view is reported as an angle discrepancy; the milder factors in the next
// test are what bring up the text about the field of view.
TEST_F(GeoTrackerEngineTest, TellsThatTheFieldOfViewIsFarOff) {
    fly(200, [](int, Pose& pose) {
        pose.horizontalFOV *= 2;
        pose.verticalFOV *= 2;
        return true;
    });
    EXPECT_THAT(health, Contains("Large camera angle discrepancy compared to metadata"));
}

TEST_F(GeoTrackerEngineTest, TellsThatTheVideoShowsAnotherFieldOfViewAndGoesOn) {
    weave = 2e-3;
    settings.featureNoiseSigma = 0.2;  // as sharp as in large pictures
    for (const double scale : {1.0, 4.0 / 3, 2.0 / 3}) {
        // The three flights share one fixture, so tracks, low-lag results and texts are emptied
        // before each. Otherwise a warning from one scale would count for the next, and the 150
        // registered frames would add up.
        tracks.clear();
        cut();
        lowLag.clear();
        health.clear();
        fly(150, [&](int, Pose& pose) {
            pose.horizontalFOV *= scale;
            pose.verticalFOV *= scale;
            return true;
        });
        const auto text = "Large FoV discrepancy compared to metadata";
        EXPECT_EQ(std::ranges::count(health, text) > 0, scale != 1) << scale;
        EXPECT_EQ(framesOf(lowLag, GeoTrackerEngine::kRegistered).size(), 150u) << scale;
    }
}

struct ScaleTest : GeoTrackerEngineTest,
                   testing::WithParamInterface<std::tuple<double, double, bool>> {};

TEST_P(ScaleTest, TellsThatTheGroundIsNearerOrFartherThanTheMetadataSay) {
    const auto [fieldOfView, metresTooHigh, isTold] = GetParam();
    settings.windowSize = 30;
    // The scene is seen from the side through a narrow lens, where loose priors would hide it.
    settings.azimuthSigma = settings.elevationSigma = settings.rollSigma = 0.2;
    settings.heightPriorSigma = 2000;
    // The reported field of view changes but the pictures do not. At 1.2 the motion in the picture
    // stands for larger angles, so the ground seems nearer than the metadata say; at 0.8 it seems
    // farther.
    fly(200, [&, scale = fieldOfView, raised = metresTooHigh](int, Pose& pose) {
        pose.horizontalFOV *= scale;
        pose.verticalFOV *= scale;
        pose.altitude += raised;
        return true;
    });
    const auto text = "Large height discrepancy compared to DEM";
    EXPECT_EQ(std::ranges::count(health, text) > 0, isTold);
}

// A height error of 20 metres must pass in silence, while 250 metres, or a field of view wrong by
// a fifth either way, must be told.
INSTANTIATE_TEST_SUITE_P(, ScaleTest,
                         testing::Values(std::tuple(1, 0, false), std::tuple(1, 20, false),
                                         std::tuple(1.2, 0, true), std::tuple(0.8, 0, true),
                                         std::tuple(1, 250, true)));

TEST_F(GeoTrackerEngineTest, IsLevelledByTheStructureAsLastAdjusted) {
    RaisedHills raised;
    geodesy.setDigitalElevationModel(&raised);
    settings.windowSize = 20;
    fly(500, [](int, Pose&) { return true; });
    // Root mean square of the azimuth error around the true 90 degrees, over the whole flight with
    // no frames left out for settling.
    const auto rms = [](const std::vector<Result>& results) {
        double squares = 0;
        for (const Result& result : results) {
            squares += std::pow(Pose::of(result.metadata).azimuth - 90, 2);
        }
        return std::sqrt(squares / results.size());
    };
    EXPECT_LT(rms(optimal), 0.04);
    EXPECT_LT(rms(lowLag), 0.5);
}

TEST_F(GeoTrackerEngineTest, OffALineTheStructureTellsByHowMuchTheAnglesAreOffAlike) {
    // The path has to leave a straight line, since the structure cannot show a common angle error
    // otherwise. No tie points help here: the reported elevation is -48 throughout, and the result
    // has to come back to about -50.
    weave = 2e-3;
    settings.estimateAngleBias = true;
    settings.windowSize = 30;
    fly(250, [](int, Pose& pose) {
        pose.elevation += 2;
        return true;
    });
    for (const Result& result : optimal) {
        if (result.frame < 100) continue;
        EXPECT_NEAR(Pose::of(result.metadata).elevation, -50, 0.8) << result.frame;
        EXPECT_NEAR(Pose::of(result.metadata).azimuth, 90, 0.2) << result.frame;
    }
}

TEST_F(GeoTrackerEngineTest, WhatTiePointsToldOfTheAnglesOutlastsThem) {
    RaisedHills raised;
    raised.metres = 20;
    geodesy.setDigitalElevationModel(&raised);
    settings.estimateAngleBias = true;
    settings.windowSize = 30;
    fly(500, [&](int frame, Pose& pose) {
        pose.azimuth += 1;
        pose.elevation += 1;
        // Tie points stop after frame 90, yet the bias of one degree has to stay removed up to
        // frame 499.
        if (frame % 10 == 0 && frame < 100) addTiePoints(frame);
        return true;
    });
    // Appends the low-lag results so that one loop holds both outputs to the same bounds.
    optimal.insert(optimal.end(), lowLag.begin(), lowLag.end());
    for (const Result& result : optimal) {
        if (result.frame < 50) continue;
        const Pose truth = poseAt(result.frame), pose = Pose::of(result.metadata);
        EXPECT_NEAR(pose.azimuth, truth.azimuth, 0.3) << result.frame;
        EXPECT_NEAR(pose.elevation, truth.elevation, 0.3) << result.frame;
    }
}

TEST_F(GeoTrackerEngineTest, TiePointsRemoveABiasAndGiveACovariance) {
    fly(100, [&](int frame, Pose& pose) {
        pose.azimuth += 1;
        pose.horizontalFOV *= 1.02;
        pose.verticalFOV *= 1.02;
        if (frame % 25 == 7) addTiePoints(frame);
        // Files tie points under frame 3, whose result left the 25-frame delay long before frame
        // 70. They can no longer be used and have to be reported as late.
        if (frame == 70) addTiePoints(3);
        return true;
    });
    // Frame 82 gets tie points too, but with 100 frames the results from 75 on come out through
    // the flush, and it does not carry the mark.
    EXPECT_THAT(framesOf(optimal, GeoTrackerEngine::kTiePoints), ElementsAre(7, 32, 57));
    for (const Result& result : optimal) {
        EXPECT_NEAR(Pose::of(result.metadata).azimuth, 90, 0.05) << result.frame;
        EXPECT_NEAR(Pose::of(result.metadata).horizontalFOV, 20, 0.02) << result.frame;
        EXPECT_TRUE(result.metadata.isCameraCovarianceSet()) << result.frame;
    }
    EXPECT_THAT(health, Contains("Tie-points added too late to be usable"));
    EXPECT_THAT(health, Not(Contains(HasSubstr("discrepancy"))));
}

TEST_F(GeoTrackerEngineTest, WrongTiePointsEndTheRunAndAreForgotten) {
    fly(100, [&](int frame, Pose&) {
        if (frame == 7) addTiePoints(frame, 100);
        return true;
    });
    // One report and one restart, hence two key frames. Had the wrong points been kept, they would
    // break the new run as well or pull the azimuth away from 90.
    EXPECT_THAT(health, Contains("Large tie-point discrepancy").Times(1));
    EXPECT_EQ(framesOf(lowLag, GeoTrackerEngine::kKeyFrame).size(), 2u);
    ASSERT_EQ(framesOf(optimal, GeoTrackerEngine::kRegistered).size(), 100u);
    for (const Result& result : optimal) {
        ASSERT_NEAR(Pose::of(result.metadata).azimuth, 90, 0.05) << result.frame;
    }
}

// The condition is raised on each frame, but the text comes back after more than 100 frames: at
// frame 100 the gap is exactly 100 and not enough, so the report built at 110 carries it. The next
// would be due at 220, after the end.
TEST(HealthRecordTest, ReportsALastingConditionOnlyNowAndThen) {
    HealthRecord record(100);
    std::vector<std::string> texts;
    std::vector<int> reported;
    for (int frame = 0; frame < 200; ++frame) {
        record.setFrame(frame);
        record.raise(HealthRecord::kNormal);
        record.raise(HealthRecord::kBrokenTracks);
        if (frame % 10 == 0) record.buildReport();
        // Skips frames for which no report was built and reports that hold no text, as those built
        // between 10 and 100 do. The normal state adds no text of its own.
        if (!record.getReport(texts) || texts.empty()) continue;
        EXPECT_THAT(texts, ElementsAre("Skipping frames due to broken feature tracks"));
        reported.push_back(frame);
    }
    EXPECT_THAT(reported, ElementsAre(0, 110));
}

}  // namespace
}  // namespace quarnel::vision
