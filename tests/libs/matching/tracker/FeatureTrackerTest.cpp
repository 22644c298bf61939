/*
 * Runs the feature tracker on synthetic film: a photograph is warped by a known camera for each
 * frame, noise is added, and the tracker writes its points into a track set. The fixture numbers
 * the frames and turns each returned state into a letter, so a test can compare a whole sequence
 * with a string. Accuracy is judged by carrying points from one frame to another with the known
 * cameras. Further tests drive a single pipeline with falsified tracks, and check level selection,
 * the printed statistics and pair verification on their own.
 */
#include "libs/matching/tracker/FeatureTracker.h"

#include <gmock/gmock.h>

#include <Eigen/LU>
#include <span>

#include "libs/matching/tracker/VerifyPairs.h"
#include "libs/numerics/tnl_median.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/photos/Photographs.h"

namespace Tessel {
namespace {

using namespace quarnel::test;
using testing::IsEmpty;
using testing::StartsWith;

constexpr int kWidth = 384, kHeight = 288;

/// From a photograph into the frame of a camera that sways, rolls and zooms.
tnl_matrix_3x3 cameraAt(int frame) {
    // The sideways sway of 45 pixels has a period of about 126 frames, so it moves the picture by
    // at most 45 / 20 = 2.25 pixels a frame.
    const double t = frame / 20.0;
    return translation(-128, -96) * similarity(4 * std::sin(0.7 * t), 1 + 0.05 * std::sin(0.4 * t),
                                               {320, 240},
                                               {45 * std::sin(t), 25 * std::sin(1.3 * t)});
}

/// One that turns by a degree a frame, as below an orbiting aircraft.
tnl_matrix_3x3 orbitingCameraAt(int frame) {
    // The pivot (320, 240) lands on (192, 144), the middle of the view, so the picture turns about
    // its own centre.
    return translation(-128, -96) * similarity(frame, 1, {320, 240}, {0, 0});
}

/// Films a photograph, with sensor noise, for a tracker.
class FeatureTrackerTest : public testing::Test {
protected:
    // A failed ASSERT leaves just this function, not the test that called it. Tests change params
    // before the call, and may call it again to set the tracker up anew.
    void start() { ASSERT_TRUE(tracker.initialize(params, &tracks)); }

    tic_grey_image view(const tnl_matrix_3x3& camera) {
        tic_grey_image image = warped(photograph, camera, params.width, params.height);
        for (std::uint8_t& pixel : std::span(image.data(), image.size())) {
            // Noise from -3 to 3. The cast keeps the sum a signed int, so a dark pixel can fall
            // below zero and be clamped to 0.
            pixel = std::clamp(pixel + int(random() % 7) - 3, 0, 255);
        }
        return image;
    }

    /// The first view, in which what `part` shows has moved to the right, or more than the `rest`.
    tic_grey_image stillButFor(const tic_rectangle<int>& part, double pixels, double rest = 0) {
        const tic_grey_image image = view(translation(rest, 0) * cameraAt(0));
        // The patch shares its pixels with the image, so copying into it changes the image that is
        // returned.
        tic_grey_image patch = image.view(part);
        view(translation(pixels, 0) * cameraAt(0)).view(part).copy_to(patch);
        return image;
    }

    /// The states of the next frames, a letter each: Boot, start, Tracking or - for a skip.
    std::string show(const tic_grey_image& image) {
        // The state serves as index into the letters, which therefore have to stay in the order of
        // the enumeration. The frame number advances on a skip too.
        return {"BsT-"[tracker.processFrame(next++, image)]};
    }
    std::string film(int frames) {
        std::string states;
        while (frames--) states += show(view(cameraAt(next)));
        return states;
    }

    std::vector<TrackPoint> pointsOn(int frame) {
        std::vector<TrackPoint> points;
        tracks.getPoints(frame, 1, points);
        return points;
    }

    /// The median distance of the common tracks' motion from the camera's.
    double errorBetween(int from, int to, tnl_matrix_3x3 (*camera)(int) = cameraAt) {
        // Element i of both lists belongs to the same track.
        std::vector<TrackPoint> a, b;
        tracks.getMatches(from, to, 2, a, b);
        EXPECT_GT(a.size(), 25u) << from << " to " << to;
        // Goes back from the first view to the photograph and from there into the second view.
        const tnl_matrix_3x3 motion = camera(to) * camera(from).inverse();
        std::vector<float> errors;
        for (std::size_t i = 0; i < a.size(); ++i) {
            errors.push_back(
                (mapPoint(motion, {a[i].x, a[i].y}) - tnl_vector_2(b[i].x, b[i].y)).norm());
        }
        return tnl_mean_median(errors);
    }

    RecordedFailures failures;
    tic_grey_image photograph = greyPhotograph("aero1.jpg");
    // Seeded by default and made anew for each test, so the noise doesn't depend on which tests
    // ran before.
    std::minstd_rand random;
    FeatureTracker::Params params{.width = kWidth, .height = kHeight};
    // Declared before the tracker, which is given a pointer to it, so it is destroyed after the
    // tracker.
    TrackSet tracks;
    FeatureTracker tracker;
    int next = 0;
};

TEST_F(FeatureTrackerTest, TracksThreeHundredFramesAndRecoversFromACut) {
    start();
    EXPECT_EQ(film(2), "Bs");
    int died = 0;
    while (next < 300) {
        // Each frame has to be tracked on the first try; one skip ends the test and prints the
        // statistics.
        ASSERT_EQ(film(1), "T") << toString(tracker.primary().statistics());
        ASSERT_LT(errorBetween(next - 2, next - 1), 0.3);
        // The count is per frame, so it is summed here. Up to frame 150 no track may have died.
        died += tracker.primary().statistics().died;
        ASSERT_TRUE(next > 150 || died == 0);
    }
    // Of some 150 tracks old enough, half would be culled in 150 frames.
    EXPECT_TRUE(died > 25 && died < 130) << died;
    const auto isOld = [&](const TrackPoint& p) { return tracks.getTrackLength(p.id) > 200; };
    EXPECT_GT(std::ranges::count_if(pointsOn(299), isOld), 25);
    EXPECT_EQ(tracks.getStatistics().numBreaks, 0);

    photograph = greyPhotograph("graf1.png");
    // After the cut the old tracks match nothing. Eleven frames are skipped until the standby has
    // built up tracks of its own in the new scene and takes over.
    EXPECT_EQ(film(25), "-----------TTTTTTTTTTTTTT");
    EXPECT_LT(errorBetween(300, 301), 0.3);  // the standby's frames were filled in
    EXPECT_LT(errorBetween(305, 324), 0.5);  // and its tracks go on
    // No track spans the cut, which counts as one break.
    EXPECT_EQ(tracks.getStatistics().numBreaks, 1);
    EXPECT_THAT(failures.expressions, IsEmpty());
}

TEST_F(FeatureTrackerTest, StaysWithTheSceneWhileThePictureTurns) {
    start();
    while (next < 46) show(view(orbitingCameraAt(next)));
    EXPECT_LT(errorBetween(0, 45, orbitingCameraAt), 0.5);
    const auto isCentral = [](const TrackPoint& p) {
        // Within 22 pixels of the pivot a degree moves a point by less than 0.4 pixels. Such
        // points hardly move in the picture but belong to the scene and must be kept.
        return std::hypot(p.x - 192, p.y - 144) < 22;
    };
    EXPECT_GT(std::ranges::count_if(pointsOn(45), isCentral), 2);
}

TEST_F(FeatureTrackerTest, PointsDoNotRunAheadOfASlowPan) {
    photograph = greyPhotograph("graf1.png");
    start();
    while (next < 100) show(view(translation(-100 - 0.2 * next, -96)));
    std::vector<TrackPoint> before, after;
    tracks.getMatches(0, 99, 2, before, after);
    ASSERT_GT(after.size(), 50U);
    double ahead = 0;
    for (std::size_t i = 0; i < after.size(); ++i) {
        // A signed mean, in which random errors cancel and a steady drift remains. The scene moves
        // 0.2 * 99 = 19.8 pixels to the left, and the points may differ from that by 0.03 on
        // average.
        ahead += (before[i].x - after[i].x - 0.2 * 99) / after.size();
    }
    EXPECT_LT(std::abs(ahead), 0.03);
}

TEST_F(FeatureTrackerTest, EveryModelBridgesLostFramesAndBearsAStillCamera) {
    for (const int model : {kHomography, kLowParallax, kEpipolar}) {
        params.verifyModel = model;
        // The models share one track set, so it is emptied and the numbering begins again at 0.
        tracks.clear();
        next = 0;
        start();
        const tic_grey_image black(kWidth, kHeight);
        std::string states = show(black);
        states += film(3);
        states += show(black);  // within the boot time: starts over
        states += film(13);
        // Five lost frames in a row, numbers 18 to 22. By now the boot time is over, so they are
        // skipped and tracking resumes instead of starting again.
        for (int i = 0; i < 5; ++i) states += show(black);
        states += film(2);
        EXPECT_EQ(states, "BBsTBBsTTTTTTTTTTT-----TT") << model;
        // Frame 17 is the last before the gap and 24 the last after it, so the tracks must have
        // come through the gap.
        EXPECT_LT(errorBetween(17, 24), 0.3);
        EXPECT_THAT(pointsOn(20), IsEmpty());

        const tic_grey_image frozen = view(cameraAt(next));
        // A still camera gives no motion or parallax to fit a model to, and no model may fail on
        // that.
        for (int i = 0; i < 14; ++i) EXPECT_EQ(show(frozen), "T") << model << ' ' << i;
        EXPECT_GT(tracker.primary().statistics().longBaselineFraction, 0.95);
        next += 105;  // more than `maxFrameGap`
        EXPECT_EQ(show(frozen), "B");
    }
    EXPECT_THAT(failures.expressions, IsEmpty());
}

TEST_F(FeatureTrackerTest, TheCoarseShiftCarriesItOverJumps) {
    // The whole struct is replaced, so settings not named here return to their defaults.
    params = {.width = 320, .height = 240, .explicitLevels = 1, .numLevels = 3, .finestLevel = 1};
    start();
    std::string states;
    // The steps are +26, -24 and +26. Since the direction reverses each time, carrying on the
    // previous motion would point the wrong way.
    for (const double x : {0, 26, 2, 28}) states += show(view(translation(x - 150, -150)));
    EXPECT_EQ(states, "BsTT");
    std::vector<TrackPoint> a, b;
    tracks.getMatches(2, 3, 2, a, b);
    ASSERT_FALSE(a.empty());
    // Between frames 2 and 3 x goes from 2 to 28. The points are on level 1, yet their positions
    // are in full-size pixels.
    EXPECT_NEAR(b[0].x - a[0].x, 26, 0.3);
    EXPECT_EQ(b[0].level, 1);
}

TEST_F(FeatureTrackerTest, APointMustReturnToWhereItCameFrom) {
    // The two images are made once, so both runs see the same noise and differ only in the limit.
    const tic_grey_image first = view(cameraAt(0)), second = view(cameraAt(1));
    const auto follow = [&] {
        start();
        show(first);
        show(second);
        return tracker.primary().statistics();
    };
    const TrackingStats lenient = follow();
    EXPECT_LT(lenient.lkLostFraction, 0.1);
    // With the median error of the first run as the limit, about half of the points have to exceed
    // it.
    params.lkMaxForwardBackward = lenient.lkForwardBackward;  // the median
    EXPECT_NEAR(follow().lkLostFraction, 0.5, 0.06);
}

TEST_F(FeatureTrackerTest, TheShortBaselineDropsWhatJumps) {
    start();
    const tic_rectangle<int> vehicle(150, 110, 230, 180);
    const auto onVehicle = [&](const TrackPoint& p) {
        // Shrunk by 14 pixels, because a point near the edge sees both the vehicle and its
        // surroundings.
        return vehicle.grown(-14).contains(p.x, p.y);
    };
    // The vehicle stands still for three frames and jumps by 5 pixels on frame 3. The frame itself
    // must not be skipped, since most of the picture agrees.
    for (const double jump : {0, 0, 0, 5}) EXPECT_NE(show(stillButFor(vehicle, jump)), "-");
    EXPECT_GT(std::ranges::count_if(pointsOn(2), onVehicle), 3);
    EXPECT_EQ(std::ranges::count_if(pointsOn(3), onVehicle), 0);
}

TEST_F(FeatureTrackerTest, ParallaxIsAllowedOnlyAcrossASkippedFrame) {
    const tic_rectangle<int> ridge(0, 95, kWidth, 195);
    for (const auto& [model, expected] : {std::pair(kHomography, "--"), {kLowParallax, "-T"}}) {
        params.verifyModel = model;
        start();
        for (int i = 0; i < 10; ++i) show(stillButFor(ridge, 0));
        std::string states;
        // The ridge moves by 12 pixels and the rest by 6. Both frames show the same shift against
        // the last tracked one, so what sets the second apart is the skip before it. The
        // homography refuses both; the low-parallax model takes the second.
        for (int i = 0; i < 2; ++i) states += show(stillButFor(ridge, 12, 6));
        EXPECT_EQ(states, expected);
    }
}

TEST_F(FeatureTrackerTest, TheStandbyFillsInOnlyFromTheLastWrittenFrameOn) {
    start();
    film(10);
    photograph = greyPhotograph("graf1.png");
    // Writes an empty frame 14 ahead of the tracker, which is only at frame 10.
    tracks.push(14, {});
    EXPECT_EQ(film(13), "-----------TT");
    // When the standby takes over at frame 21 it fills in frame 14 and later ones. Frames 10 to 13
    // lie before the last written one and stay empty.
    EXPECT_THAT(pointsOn(13), IsEmpty());
    EXPECT_LT(errorBetween(14, 22), 0.5);
    EXPECT_THAT(failures.expressions, IsEmpty());
}

TEST_F(FeatureTrackerTest, TheLongBaselineDropsWhatCreeps) {
    start();
    const tic_rectangle<int> vehicle(150, 110, 230, 180);
    const auto onVehicle = [&](int frame) {
        return std::ranges::count_if(pointsOn(frame), [&](const TrackPoint& p) {
            return vehicle.grown(-14).contains(p.x, p.y) && p.id < 300;
        });
    };
    for (int frame = 0; frame < 11; ++frame) {
        // Each step of 0.6 pixels is small enough to pass from frame to frame, but by frame 10 the
        // vehicle is 6 pixels from where it began, and there the comparison over a long baseline
        // drops its points.
        EXPECT_NE(show(stillButFor(vehicle, 0.6 * frame)), "-");
    }
    EXPECT_GT(onVehicle(9), 3);
    EXPECT_EQ(onVehicle(10), 0);
}

TEST_F(FeatureTrackerTest, DropsSymbolsThatAreBurnedInAsSoonAsTheSceneMoves) {
    for (const int speed : {1, 3}) {
        tracks.clear();
        next = 0;
        start();
        // Dark squares of 12 pixels, repeated every 24, in the upper part of the picture. They
        // stay in place while the photograph moves beneath them.
        const auto isBurnedIn = [](int x, int y) { return y < 160 && x % 24 < 12 && y % 24 < 12; };
        while (next < 60) {
            tic_grey_image image = view(translation(-20 - speed * next, -120));
            for (int y = 0; y < kHeight; ++y) {
                for (int x = 0; x < kWidth; ++x) {
                    if (isBurnedIn(x, y)) image(x, y) = 16;
                }
            }
            show(image);
        }
        std::vector<TrackPoint> before, after;
        tracks.getMatches(next - 11, next - 1, 2, before, after);
        int held = 0;
        // Over these ten frames the scene moves 10 * speed pixels. A point that moved less than
        // half of that is taken to have held on to a symbol.
        for (std::size_t i = 0; i < after.size(); ++i) held += before[i].x - after[i].x < 5 * speed;
        EXPECT_GT(after.size(), 50u);
        EXPECT_LT(held, after.size() / 10.0) << speed;
    }
}

TEST_F(FeatureTrackerTest, ALongBaselineWithoutInliersRejectsTheFrame) {
    params.maxFeatures = 100;
    TrackingPipeline pipeline;
    FeatureDetectorShiTomasi detector;
    tic_multiscale_lucas_kanade_ipp lk;
    pipeline.initialize(params, tracks, detector, lk);
    pipeline.setRegion(FeatureTracker::defaultRegion(kWidth, kHeight));
    const auto pyramid = tic_make_dyadic_pyramid(view(cameraAt(0)), 2);
    // The same pyramid each time, so the points stand still and the short baseline has nothing to
    // object to.
    for (int frame = 0; frame < 10; ++frame) pipeline.step(frame, pyramid);

    // The same tracks, but on the first frame nowhere, and more that are too young to be judged.
    TrackSet falsified;
    for (int frame = 0; frame < 10; ++frame) {
        std::vector<TrackPoint> points = pointsOn(frame);
        for (TrackPoint& point : points) {
            point.id |= 0x80000000;
            // Moves the start of each track far away, so that no motion from frame 0 to frame 10
            // fits the model, while frames 9 and 10 agree.
            if (frame == 0) point.x = point.y = -100;
        }
        falsified.push(frame, points);
    }
    pipeline.setTrackSet(falsified);
    // Good agreement with the previous frame is not enough: the frame is rejected because the long
    // baseline has no inliers.
    EXPECT_EQ(pipeline.step(10, pyramid), SKIP);
    EXPECT_GT(pipeline.statistics().shortBaselineInliers, 90);
    EXPECT_EQ(pipeline.statistics().longBaselineInliers, 0);
}

TEST_F(FeatureTrackerTest, KeyFramesTopUpAwayFromLiveTracks) {
    struct Case {
        double speed;
        float minDecay;
        const char* cause;
    };
    // Each case lets one cause come first. The slow pan loses little and runs into the frame gap.
    // The fast one loses tracks, and with a minimum decay of 0 that cause is out of the way, so
    // the overlap decides.
    for (const Case c : {Case{0.5, 0.8f, "frame gap 31 > 30"},
                         {6, 0.8f, "track decay 0.7"},
                         {6, 0, "overlap 0.7"}}) {
        params.keyFrameMinDecay = c.minDecay;
        tracks.clear();
        next = 0;
        start();
        const auto pan = [&] { return show(view(translation(-20 - c.speed * next, -120))); };
        pan();
        // The first frame has no tracks yet, which is a cause of its own.
        EXPECT_EQ(tracker.primary().keyFrameCause(), "no active tracks");
        do {
            ASSERT_NE(pan(), "-");
        } while (tracker.primary().keyFrameCause().empty() && next < 40);
        EXPECT_THAT(tracker.primary().keyFrameCause(), StartsWith(c.cause));

        // The frame that called for new points so far holds just the tracks that reached it. The
        // points added to it are written once the following frame has been tracked, so it is read
        // again after another pan, now as next - 2.
        const auto live = pointsOn(next - 1);
        pan();
        const auto all = pointsOn(next - 2);
        EXPECT_GT(all.size(), live.size());
        float nearest = kWidth;
        // The added points come after the live ones in the list.
        for (const TrackPoint& added : std::span(all).subspan(live.size())) {
            for (const TrackPoint& old : live) {
                // The larger of the two axis distances, so the spacing of about 9 pixels describes
                // a square around each live track.
                nearest = std::min(nearest,
                                   std::max(std::abs(added.x - old.x), std::abs(added.y - old.y)));
            }
        }
        EXPECT_NEAR(nearest, 9, 2);
    }
}

TEST_F(FeatureTrackerTest, KeepsToMaskAndRegionAtWhateverLevel) {
    params.maxFeatures = 40;
    start();
    tic_grey_image mask(kWidth, kHeight);
    mask.view(120, 0, kWidth - 120, kHeight).fill(255);
    // A mask that doesn't have the size of the frame is refused.
    EXPECT_FALSE(tracker.setMask(mask.view(0, 0, 10, 10)));
    EXPECT_TRUE(tracker.setMask(mask));
    params.explicitLevels = params.finestLevel = 1;
    params.numLevels = 2;
    // The mask was set before this second start and still has to hold after it.
    start();
    // Reaches beyond the frame on the right; the points must still keep 32 pixels away from the
    // frame's left, top and right border.
    tracker.setRegion({0, 0, 1000, 220});
    EXPECT_EQ(film(2), "Bs");
    for (const TrackPoint& point : pointsOn(0)) {
        // The mask begins at 120, but on level 1 a pixel covers two, so 118 is allowed.
        EXPECT_GE(point.x, 118);
        EXPECT_TRUE(point.x < kWidth - 32);
        EXPECT_GE(point.y, 32);
        EXPECT_TRUE(point.y < 220);
    }

    tracker.reset();
    EXPECT_EQ(film(2), "Bs");
    // Reset lifts both mask and region, so points turn up to the left of 100 and below 220. Frame
    // numbers go on, which makes frame 2 the first one after it.
    EXPECT_LT(std::ranges::min(pointsOn(2), {}, &TrackPoint::x).x, 100);
    EXPECT_GT(std::ranges::max(pointsOn(2), {}, &TrackPoint::y).y, 220);
    // Lies wholly within the 32-pixel margin, so no point can be placed and the tracker boots
    // again.
    tracker.setRegion({0, 0, 20, 20});
    EXPECT_EQ(film(1), "B");
    EXPECT_EQ(tracker.primary().statistics().lkLostFraction, 1);
    EXPECT_THAT(failures.expressions, IsEmpty());
}

TEST_F(FeatureTrackerTest, DeinterlacingIgnoresTheSecondField) {
    params.deinterlace = true;
    start();
    for (int frame = 0; frame < 4; ++frame) {
        tic_grey_image image = view(cameraAt(frame));
        for (int y = 1; y < kHeight; y += 2) {
            // Passed by reference, because generate_n copies its generator: a copy would fill each
            // row with the same bytes and leave `random` where it was.
            std::generate_n(image.row(y), kWidth, std::ref(random));
        }
        EXPECT_EQ(show(image), std::string(1, "BsTT"[frame]));
    }
    EXPECT_LT(errorBetween(2, 3), 0.3);
}

TEST_F(FeatureTrackerTest, RefusesUnusableSettingsAndFrames) {
    using Params = FeatureTracker::Params;
    const tic_grey_image image = view(cameraAt(0));
    EXPECT_FALSE(tracker.initialize(params, nullptr));
    for (const Params& unusable : {Params{.width = 640}, Params{640, 480, false, 30, 3},
                                   Params{.width = 640, .height = 480, .explicitLevels = 1}}) {
        EXPECT_FALSE(tracker.initialize(unusable, &tracks));
    }
    EXPECT_EQ(tracker.processFrame(0, image), SKIP);
    start();
    EXPECT_EQ(tracker.processFrame(0, image.view(0, 0, 99, 99)), SKIP);
    // Frame numbers have to rise: 5 is taken once, refused when it is repeated, and followed by 6.
    EXPECT_EQ(tracker.processFrame(5, image), BOOT);
    EXPECT_EQ(tracker.processFrame(5, image), SKIP);
    EXPECT_EQ(tracker.processFrame(6, image), STRT);
    // Seven calls were refused above but three failures recorded, so some refusals are silent.
    EXPECT_EQ(failures.expressions.size(), 3u);

    // Pictures too small for some or all points. The states are not checked; the calls just have
    // to return.
    for (const int size : {1, 20, 65}) {
        ASSERT_TRUE(tracker.initialize({.width = size, .height = size}, &tracks));
        for (int i = 10; i < 13; ++i) tracker.processFrame(i, image.view(0, 0, size, size));
    }
}

TEST(FeatureTracker, ChoosesLevelsFromTheWidth) {
    // The finest level does not rise steadily with the width: 640 starts on level 1, but 656 on
    // level 0. The height stays the same throughout.
    const int widthFinestAndCount[][3] = {{100, 0, 1},  {640, 1, 3},  {656, 0, 3}, {1280, 1, 4},
                                          {1440, 2, 5}, {1920, 2, 5}, {2560, 2, 5}};
    TrackSet tracks;
    FeatureTracker tracker;
    for (const auto& [width, finest, count] : widthFinestAndCount) {
        tracker.initialize({.width = width, .height = 100}, &tracks);
        EXPECT_EQ(std::pair(tracker.params().finestLevel, tracker.params().numLevels),
                  std::pair(finest, count));
    }
}

TEST(TrackingStats, PrintsOneLine) {
    // Four fields are set here; the others show their defaults, such as frame -1.
    EXPECT_EQ(toString(TrackingStats{.gap = 7, .decay = 0.25f, .overlap = 0.5f, .msTotal = 12}),
              "frm   -1  act    0  add    0 1.000   corr 0.000   LKrms  0.000 LKfb 0.000 "
              "LKfl 1.000   MSAC1    0 0.000   MSAC2    0 0.000   died  0   gap   7 ovlp 0.500 "
              "dcy 0.250   msec 12.000");
    EXPECT_EQ(toString(STRT), "STRT");
}

TEST(VerifyPairs, EachModelAdmitsItsOwnParallax) {
    std::vector<tnl_vector_2> m0, m1;
    std::minstd_rand random;
    // In turn: on the ground, low relief, a tower, and a mismatch off the epipolar line.
    for (const auto& [count, dx, dy] :
         {std::tuple(70, 0, 0), std::tuple(22, 8, 0), std::tuple(4, 60, 0), std::tuple(4, 0, 9)}) {
        for (int i = 0; i < count; ++i) {
            m0.emplace_back(random() % 640, random() % 480);
            // The extra shift grows with i, from 8 to 16.4 pixels for the low relief, so the group
            // does not move as one plane would. All shifts but those of the mismatches are
            // horizontal, which puts these 9 pixels off their epipolar lines.
            m1.push_back(m0.back() + tnl_vector_2(30 + dx * (1 + i / 20.0), dy));
        }
    }
    // The 70 points on the ground are 0.7 of the 100, which is enough for the homography at a
    // minimum of 0.6.
    const TrackerParams params{.minInlierFraction = 0.6f};
    for (const auto& [model, count] :
         {std::pair(kHomography, 70), {kLowParallax, 92}, {kEpipolar, 96}}) {
        const std::vector<int> inliers = verifyPairs(m0, m1, model, params, 640);
        // The groups come in order, so 70, 70 + 22 = 92 and 92 + 4 = 96 inliers that end at index
        // count - 1 are exactly the groups that the model admits.
        EXPECT_EQ(std::pair(int(inliers.size()), inliers.back()), std::pair(count, count - 1));
    }
}

}  // namespace
}  // namespace Tessel
