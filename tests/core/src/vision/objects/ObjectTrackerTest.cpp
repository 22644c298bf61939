/*
 * Tests a tracker of textured objects on drawn scenes where the true position is known. The
 * fixture's start() gives tracker and object a first frame and a region, and errorAfter() then
 * advances them by one call and returns the distance from the truth in pixels. Both carry state
 * from call to call, so frames have to come in order, and a new sequence begins with another
 * start().
 */
#include "quarnel/vision/ObjectTracker.h"

#include <gtest/gtest.h>

#include "tests/core/src/vision/objects/SpriteScene.h"

namespace quarnel::vision {
namespace {

using test::SpriteScene;

class ObjectTrackerTest : public testing::Test {
protected:
    void start(const Point<double>& centre, bool difference = false, bool registration = false) {
        ASSERT_TRUE(tracker.initialize(scene.with(centre), difference, registration));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre), 1));
    }

    double errorAfter(const Image& frame, const Point<double>& truth, unsigned int skipped = 0) {
        EXPECT_TRUE(tracker.track(object, frame, skipped));
        return (object.getPosition() - truth).getLength();
    }

    SpriteScene scene;
    ObjectTracker tracker;
    TexturedObject object;
};

TEST_F(ObjectTrackerTest, FollowsASpriteInEveryMode) {
    struct Mode {
        const char* name;
        bool difference;
        bool registration;
        bool similarity;
    };
    for (const Mode& mode :
         {Mode{"plain", false, false, false}, Mode{"similarity", false, false, true},
          Mode{"difference", true, false, false}, Mode{"registered", true, true, false}}) {
        start(SpriteScene::path(0), mode.difference, mode.registration);
        object.setUseSimilarityTransform(mode.similarity);
        double worst = 0;
        for (int i = 0; i < 100; ++i) {
            // Only the registered mode moves the ground, by one pixel a frame; in the others it
            // stays where start() drew it.
            scene.ground(100 + (mode.registration ? i : 0));
            const Point<double> truth = SpriteScene::path(i);
            // The similarity mode also turns the sprite, by 0.3 degrees a frame, up to 29.7 at the
            // last.
            worst = std::max(worst,
                             errorAfter(scene.draw(truth, mode.similarity ? i * 0.3 : 0), truth));
            EXPECT_TRUE(object.isTracked()) << mode.name << ' ' << i;
        }
        RecordProperty(mode.name, std::to_string(worst));
        EXPECT_LT(worst, 5) << mode.name;
        const Point<double> step = SpriteScene::path(99) - SpriteScene::path(98);
        EXPECT_LT((object.getMotionVector() - step).getLength(), 1) << mode.name;
    }
}

TEST_F(ObjectTrackerTest, CoastsWhileBlindAndFindsTheObjectAgain) {
    const auto path = [](int frame) { return Point<double>(60 + 3 * frame, 150); };
    start(path(0));
    for (int i = 0; i < 30; ++i) errorAfter(scene.with(path(i)), path(i));

    const test::GreyFrame cloud(Size(400, 300), [](int, int) { return 255; });
    errorAfter(cloud, path(30));
    // Three frames are skipped, so the estimate has to reach x = 60 + 3 * 34 = 162 by
    // extrapolation alone. The searching count is still only 2 afterwards, as it counts calls and
    // not frames.
    EXPECT_LT(errorAfter(cloud, path(34), 3), 6);
    EXPECT_FALSE(object.isTracked());
    EXPECT_EQ(object.getSearchingCount(), 2U);

    // The object returns 8 pixels off its old path, more than the limit of 5, so coasting along
    // that path would not pass.
    const Point<double> aside(0, 8);
    for (int i = 35; i < 38; ++i) errorAfter(scene.with(path(i) + aside), {});
    EXPECT_LT(errorAfter(scene.with(path(38) + aside), path(38) + aside), 5);
    EXPECT_TRUE(object.isTracked());
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(ObjectTrackerTest, RejectsACornerThatCannotBeTrackedBack) {
    // Forwards, a faint dot "is found" in a blank frame; backwards there is nothing to track.
    const auto dot = [](double contrast) {
        return test::GreyFrame(Size(64, 64), [=](int x, int y) {
            return 100 + contrast * std::exp(-(std::pow(x - 32, 2) + std::pow(y - 32, 2)) / 6);
        });
    };
    ASSERT_TRUE(tracker.initialize(dot(30), false, false));
    object.initialize(Rectangle(22, 22, Size(20, 20)), 1);
    for (int i = 0; i < 3; ++i) errorAfter(dot(30), {});
    ASSERT_TRUE(object.isTracked());
    errorAfter(dot(0), {});
    EXPECT_FALSE(object.isTracked());
}

TEST_F(ObjectTrackerTest, DoesNotGoAlongWithWhatHidTheObject) {
    const auto errorWith = [&](unsigned int occlusionFrames) {
        const Point<double> home(200, 150);
        start(home);
        object.setNumberOcclusionDetectionFrames(occlusionFrames);
        for (int i = 0; i < 20; ++i) errorAfter(scene.with(home), home);
        // Other ground hides the sprite, and then drifts away with the track.
        for (int i = 0; i < 25; ++i) errorAfter(scene.ground(200 - 2 * i, 20), home);
        for (int i = 0; i < 3; ++i) errorAfter(scene.with(home), home);
        return errorAfter(scene.with(home), home);
    };
    EXPECT_LT(errorWith(45), 5);
    EXPECT_LT(errorWith(0), 5);
}

TEST_F(ObjectTrackerTest, TracksTheOthersWhenOneObjectIsUnusable) {
    const Point<double> centre(100, 100);
    EXPECT_FALSE(tracker.track(object, scene.with(centre), 0));
    start(centre);
    EXPECT_FALSE(tracker.track({}, scene.with(centre), 0));
    EXPECT_FALSE(tracker.track(object, Image(), 0));

    TexturedObject unset;
    TexturedObject outside;
    outside.initialize(Rectangle(390, -30, Size(40, 40)), 2);
    TexturedObject empty;
    empty.initialize(Rectangle(50, 50, Size()), 3);
    TexturedObject endless;  // As from a negative width.
    endless.initialize(Rectangle(50, 50, Size(-40U, 40)), 4);
    for (int i = 0; i < 5; ++i) {
        // The call reports failure because of the unusable entries, but the valid object at the
        // end of the list is still tracked: in the fifth frame it stands at 100 + 2 * 4 = 108.
        EXPECT_FALSE(tracker.track({&unset, nullptr, &outside, &empty, &endless, &object},
                                   scene.with(centre + Point<double>(2 * i, 0)), {0, 0}));
    }
    EXPECT_NEAR(object.getPosition().getX(), 108, 2);
    // This frame is too small to hold the object at x = 108. The call succeeds all the same; the
    // loss shows only in isTracked().
    EXPECT_TRUE(tracker.track(object, test::GreyFrame(Size(64, 64), std::plus()), 0));
    EXPECT_FALSE(object.isTracked());
}

}  // namespace
}  // namespace quarnel::vision
