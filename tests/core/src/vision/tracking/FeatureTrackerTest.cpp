/*
 * Runs point trackers over photographs warped by a known motion and measures how far each point
 * ends from where that motion takes it. One suite runs on both tracking engines; the rest covers
 * the portable engine's borders and the FeatureTracker class. The order of calls is the same
 * throughout: initialize with a first frame, update with the next one, then track, which moves the
 * features in place from the previous frame to the current one. Lost features stay in their list,
 * marked as not tracked and with a distance of -1, so the lists before and after can be compared
 * pair by pair.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/src/vision/tracking/points/TrackingEngine.h"
#include "quarnel/vision/FeatureDetector.h"
#include "quarnel/vision/FeatureTracker.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using Features = std::list<Feature>;

constexpr TrackingEngine::Limits kLimits{20, 0.01, 25};

/// Corners with windows of two sizes in turn.
Features findCorners(const Image& image, const Rectangle& region) {
    FeatureDetector detector;
    Features corners;
    EXPECT_TRUE(detector.initialize());
    // EXPECT and not ASSERT, because GoogleTest's ASSERT macros return without a value and so do
    // not compile in a function that returns one.
    EXPECT_TRUE(detector.detectCorners(corners, image, region, {5, 5}, 60, 10, 0.5, true));
    for (Feature& corner : corners) {
        // The parity of the ID decides, so one list holds windows of both sizes and a tracker
        // cannot treat the list as uniform.
        corner.setSize(corner.getID() % 2 ? Size(13, 13) : Size(15, 15));
    }
    return corners;
}

/// Sorted; infinite for the lost.
std::vector<double> errorsOf(const Features& before, const Features& after,
                             const Homography& truth) {
    std::vector<double> errors;
    auto start = before.begin();
    for (const Feature& end : after) {
        // Pairs the features by their place in the lists, so this relies on tracking to keep order
        // and length. `truth` must be the motion between the two lists, not the one since the
        // first frame.
        const double error = (truth * start++->getPosition() - end.getPosition()).getLength();
        // Infinity sorts to the end, so a bound on errors[n] says that at least n + 1 features
        // were both kept and close.
        errors.push_back(end.isTracked() ? error : HUGE_VAL);
    }
    std::ranges::sort(errors);
    return errors;
}

// The parameter is a factory function, not an engine, so every test starts with a fresh engine of
// its own.
struct Engine : testing::TestWithParam<std::unique_ptr<TrackingEngine> (*)()> {
    const std::unique_ptr<TrackingEngine> engine = GetParam()();
    const GreyFrame photo{"aero1.jpg"};
    // Must be declared after `photo`, because members are initialised in this order and the
    // corners are found in that picture.
    const Features corners = findCorners(photo, {120, 100, {400, 280}});
};

TEST_P(Engine, FollowsAnAffineWarpOverSeveralFrames) {
    Homography step = test::motionOf(photo, 0.6, 1.005, 4.3, -2.7);
    step(0, 1) += 0.004;
    ASSERT_TRUE(engine->initialize(photo, 3));
    Features features = corners;
    Homography total;
    for (int frame = 0; frame < 3; ++frame) {
        // Each frame is warped from the original photo by the accumulated motion, so the blur of
        // resampling does not add up from frame to frame.
        total = step * total;
        Image colour;
        ASSERT_TRUE(GreyFrame(photo, total).convert(colour, Image::RGB24));
        // The engine started with a grey image and now gets colour. The region begins at column
        // 33, 34 and then 35, so it neither stays put nor keeps an even offset.
        ASSERT_EQ(engine->update(colour, {33 + frame, 27, {571, 421}}),
                  TrackingEngine::Update::Done);
        const Features before = features;
        std::list<double> distances;
        engine->track(features, &distances, {}, kLimits);

        const std::vector<double> errors = errorsOf(before, features, step);
        ASSERT_EQ(distances.size(), 60U);
        EXPECT_LT(errors[53], 0.2) << "nine in ten";
        // Of 60 features, 54 are nine in ten. The test for d >= 0 is needed because the -1 of a
        // lost feature would otherwise pass as a small distance.
        EXPECT_GE(std::ranges::count_if(distances, [](double d) { return d >= 0 && d < 0.2; }), 54);
    }
    EXPECT_TRUE(std::ranges::equal(features, corners, {}, &Feature::getID, &Feature::getID));
}

TEST_P(Engine, StartsAtTheOffsetAndLosesWhatChanged) {
    const Homography jump = test::motionOf(photo, 0, 1, 61, -40);
    ASSERT_TRUE(engine->initialize(photo, 1));
    engine->update(GreyFrame(photo, jump), photo.bounds());
    Features features = corners;
    // The start is half a pixel off the true jump of (61, -40) in each direction, and with one
    // pyramid level the offset has to cover the rest of the way. The check on back() below takes
    // the worst error, so no corner may be lost.
    engine->track(features, nullptr, {60.5, -39.5}, kLimits);
    EXPECT_LT(errorsOf(corners, features, jump).back(), 0.05);
    EXPECT_LT(features.front().getResidue(), 0.5);

    // The features now lie where the jump took them, and the frame that shows them there has
    // become the previous one. A half turn puts other content under them, and the last limit is
    // lowered from 25 to 5 to refuse it.
    engine->update(GreyFrame(photo, test::motionOf(photo, 180, 1, 0, 0)), photo.bounds());
    engine->track(features, nullptr, {}, {20, 0.01, 5});
    EXPECT_TRUE(std::ranges::none_of(features, &Feature::isTracked));
}

TEST_P(Engine, LosesFlatAndStrayFeaturesAndAllBeforeTheSecondFrame) {
    const GreyFrame flat({64, 64}, [](int, int) { return 50; });
    ASSERT_TRUE(engine->initialize(flat, 3));
    // The first pass tracks when only the initial frame is known, the second after an update.
    // Everything must be lost both times.
    for (int frames = 1; frames <= 2; ++frames) {
        // In turn: no texture, a position far outside, a window of one pixel, a window reaching to
        // 62 + 7 = 69 in an image 64 wide, the largest possible window, and a position that is not
        // a number.
        Features features{{30, 30, {9, 9}},   {-500, 1e12, {9, 9}}, {30, 30, {1, 1}},
                          {62, 62, {15, 15}}, {30, 30, {~0U, ~0U}}, {std::nan(""), 3, {9, 9}}};
        std::list<double> distances;
        engine->track(features, &distances, {}, kLimits);
        EXPECT_TRUE(std::ranges::none_of(features, &Feature::isTracked));
        EXPECT_EQ(distances, std::list<double>(6, -1));
        EXPECT_EQ(features.front().getPosition(), Point<double>(30, 30));
        engine->update(flat, flat.bounds());
    }
    EXPECT_FALSE(engine->initialize(flat, 0));
    EXPECT_FALSE(engine->initialize(Image(), 2));
}

INSTANTIATE_TEST_SUITE_P(All, Engine, testing::Values(makeAcceleratedEngine, makePortableEngine));

TEST(PortableEngine, KeepsToItsRegionAndItsFrameSize) {
    const GreyFrame photo("aero1.jpg");
    const auto engine = makePortableEngine();
    ASSERT_TRUE(engine->initialize(photo, 2));
    engine->update(photo, {100, 100, {100, 100}});
    // A window of 9 reaches 4 pixels to each side and has to stay two pixels inside the region,
    // which covers 100 to 199. From 106 it begins at 102 and passes, from 105 at 101 and is lost,
    // and from 193 it ends at 197 and passes.
    Features features{{106, 150, {9, 9}}, {105, 150, {9, 9}}, {193, 193, {9, 9}}};
    engine->track(features, nullptr, {}, kLimits);
    EXPECT_TRUE(
        std::ranges::equal(features, std::array{true, false, true}, {}, &Feature::isTracked));
    EXPECT_EQ(engine->update(GreyFrame({8, 8}, std::plus()), photo.bounds()),
              TrackingEngine::Update::NeedsInitializing);
}

TEST(FeatureTracker, TracksOnlyWhileInitialised) {
    const GreyFrame photo("aero1.jpg");
    const Feature corner = findCorners(photo, {120, 100, {400, 280}}).front();
    Feature feature = corner;
    double distance = 99;
    FeatureTracker tracker;
    EXPECT_FALSE(tracker.update(photo));
    EXPECT_FALSE(tracker.track(feature, distance));
    // An iteration count of ~0U is accepted but reads back as 0, so a usable number is set before
    // tracking.
    ASSERT_TRUE(tracker.initialize(photo, ~0U, 0.01, 20, 3));
    EXPECT_EQ(tracker.getMaximumIterations(), 0U);
    tracker.setMaximumIterations(20);

    ASSERT_TRUE(tracker.update(GreyFrame(photo, test::motionOf(photo, 0, 1, 5.5, 3))));
    ASSERT_TRUE(tracker.track(feature, distance));
    EXPECT_LT((feature.getPosition() - corner.getPosition() - Point(5.5, 3.0)).getLength(), 0.2);
    EXPECT_TRUE(feature.isTracked());
    EXPECT_GE(distance, 0);
    EXPECT_TRUE(distance < 0.1);

    // A frame of another size is no error for the tracker: update and track still return true, and
    // the loss shows in the feature and its distance. track returns false only in the states
    // before initialize and after reset.
    ASSERT_TRUE(tracker.update(GreyFrame({8, 8}, std::plus())));
    ASSERT_TRUE(tracker.track(feature, distance));
    EXPECT_FALSE(feature.isTracked());
    EXPECT_EQ(distance, -1);
    tracker.reset();
    EXPECT_FALSE(tracker.track(feature));
}

TEST(FeatureTracker, FollowsPointsThroughAChangeOfContrast) {
    const GreyFrame photo{"aero1.jpg"};
    const Homography motion = test::motionOf(photo, 0, 1, 3.3, -2.1);
    const GreyFrame moved(photo, motion);
    const Features corners = findCorners(photo, {120, 100, {400, 280}});
    for (const double contrast : {0.15, 0.5}) {
        const GreyFrame darker(photo.getSize(), [&](int x, int y) {
            return contrast * moved.getBaseAddress()[y * moved.getStride() + x];
        });
        FeatureTracker tracker;
        Features features = corners;
        ASSERT_TRUE(tracker.initialize(photo, 20, 0.01, 15, 4));
        ASSERT_TRUE(tracker.update(darker));
        ASSERT_TRUE(tracker.track(features));
        // Demands that 57 corners stay within 0.3 pixels.
        EXPECT_LT(errorsOf(corners, features, motion)[56], 0.3) << contrast;
    }
}

TEST(FeatureTracker, LosesWhatItDoesNotFindInADullPicture) {
    const GreyFrame photo{"aero1.jpg"};
    const auto dull = [](const Image& frame) {
        // The inner lambda holds a reference to the frame, which therefore has to live until the
        // picture has been drawn from it. Greys from 0 to 255 end up between 110 and 135.5.
        return [&frame](int x, int y) {
            return 110 + 0.1 * frame.getBaseAddress()[y * frame.getStride() + x];
        };
    };
    const Features corners = findCorners(photo, {120, 100, {400, 280}});
    // The wrong places in such a picture differ by a few grey levels.
    for (const auto& [turn, right] : {std::pair(0, 55), {180, 0}}) {
        const Homography motion = test::motionOf(photo, turn, 1, 30, 24);
        Features features = corners;
        FeatureTracker tracker;
        ASSERT_TRUE(tracker.initialize(GreyFrame(photo.getSize(), dull(photo)), 20, 0.01, 15, 3));
        const GreyFrame moved(photo, motion);
        ASSERT_TRUE(tracker.update(GreyFrame(photo.getSize(), dull(moved))));
        ASSERT_TRUE(tracker.track(features));
        const std::vector<double> errors = errorsOf(corners, features, motion);
        EXPECT_GE(std::ranges::count_if(errors, [](double e) { return e < 1; }), right);
        // Counts features reported as tracked but more than 3 pixels off. Lost ones are infinite
        // and left out, since giving up is the right answer here: after the half turn none needs
        // to be found, but at most three may be wrong.
        EXPECT_LE(std::ranges::count_if(errors, [](double e) { return e > 3 && e < HUGE_VAL; }), 3);
    }
}

TEST(FeatureTracker, LosesPointsOfAPlainSkyWhoseNoiseChanges) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise(200, 3);
    const auto sky = [&](int, int) { return noise(random); };
    // Both pictures draw from the same running generator, so their noise differs. The fixed seed
    // keeps the test repeatable.
    const GreyFrame before({640, 480}, sky), after({640, 480}, sky);
    Features points;
    // Makes 22 rows of 30 points, 660 in all, so the limit of 6 survivors is about one in a
    // hundred.
    for (int y = 20; y < 460; y += 20) {
        for (int x = 20; x < 620; x += 20) points.emplace_back(x, y, Size(15, 15));
    }
    FeatureTracker tracker;
    ASSERT_TRUE(tracker.initialize(before, 20, 0.01, 15, 4));
    ASSERT_TRUE(tracker.update(after));
    ASSERT_TRUE(tracker.track(points));
    EXPECT_LT(std::ranges::count_if(points, &Feature::isTracked), 7) << "one in a hundred";
}

TEST(FeatureTracker, StaysWithTheSceneInLongPansTurnsAndOrbits) {
    const GreyFrame photo{"graf1.png"};
    Features corners = findCorners(photo, {120, 100, {400, 280}});
    for (Feature& corner : corners) {
        if (corner.getID() % 2) corner.setSize({5, 5});
    }
    for (const auto& [turn, zoom, pan, slant] :
         {std::tuple(0.0, 1.0, 0.2, 1.0), {0.15, 1.002, 0.0, 1.0}, {0.3, 1.0, 0.0, 0.6}}) {
        // Squeezing the height by `slant` after stretching it by the inverse makes a turn look
        // like one seen on a tilted plane. Without a turn the two cancel, so the sequence starts
        // from the untouched photo.
        Homography aslant, upright;
        aslant(1, 1) = slant;
        upright(1, 1) = 1 / slant;
        FeatureTracker tracker;
        Features features = corners;
        ASSERT_TRUE(tracker.initialize(photo, 30, 0.01, 30, 4));
        Homography motion;
        for (int frame = 1; frame <= 100; ++frame) {
            motion = aslant *
                     test::motionOf(photo, turn * frame, std::pow(zoom, frame), pan * frame, 0) *
                     upright;
            ASSERT_TRUE(tracker.update(GreyFrame(photo, motion)));
            ASSERT_TRUE(tracker.track(features));
        }
        // Compares with the corners of the very first frame, so drift over the 100 steps counts in
        // full. By then the cases have panned 20 pixels, turned 15 degrees while growing by
        // 1.002^100 = 1.22, or turned 30 degrees on the tilted plane.
        EXPECT_LT(errorsOf(corners, features, motion)[50], 0.2) << turn << ' ' << slant;
    }
}

}  // namespace
}  // namespace quarnel::vision
