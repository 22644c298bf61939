/*
 * Checks a tracker of rigid objects against drawn sprites whose true place is known to a fraction
 * of a pixel. start() gives the tracker its first frame and the object its box, and errorAt()
 * draws the next frame, tracks the object in it and returns the error in pixels. Position, motion
 * and searching count build up in the object over the calls, so several tests run a few plain
 * frames before the event they are about.
 */
#include <gtest/gtest.h>

#include "quarnel/vision/Rigid2DObjectTracker.h"
#include "tests/core/src/vision/objects/SpriteScene.h"

namespace quarnel::vision {
namespace {

using test::SpriteScene;
using Vector = Point<double>;

class RigidTrackerTest : public testing::Test {
protected:
    void start(const Vector& centre) {
        ASSERT_TRUE(tracker.initialize(scene.with(centre)));
        ASSERT_TRUE(object.initialize(SpriteScene::regionAt(centre), 1));
    }

    double errorAt(const Vector& truth) {
        EXPECT_TRUE(tracker.track(object, scene.with(truth), 1));
        return (object.getPosition() - truth).getLength();
    }

    SpriteScene scene;
    Rigid2DObjectTracker tracker;
    Rigid2DObject object;
};

TEST_F(RigidTrackerTest, FollowsASpriteAndSoDoesACopy) {
    start(SpriteScene::path(0));
    std::optional<Rigid2DObject> copy;
    double worst = 0;
    for (int i = 1; i <= 100; ++i) {
        // The copy is taken before frame 90 is tracked, so both go through the last 11 frames.
        // Until then the list holds a null entry, which the tracker has to accept.
        if (i == 90) copy.emplace(object);
        ASSERT_TRUE(tracker.track({copy ? &*copy : nullptr, &object},
                                  scene.with(SpriteScene::path(i)), 1.0));
        worst = std::max(worst, (object.getPosition() - SpriteScene::path(i)).getLength());
        ASSERT_EQ(object.getSearchingCount(), 0U) << i;
    }
    RecordProperty("worst", std::to_string(worst));
    EXPECT_LT(worst, 2);
    // The copy's points begin anew, and the object's stay with what they showed at first.
    EXPECT_LT((copy->getPosition() - object.getPosition()).getLength(), 0.1);
    EXPECT_NEAR(object.getTrackConfidence(),
                object.getPositionScore() * object.getHeadingScore() *
                    object.getCorrelationScore() * object.getFBScore() * object.getLKScore(),
                1e-12);
}

TEST_F(RigidTrackerTest, CoastsOverAGapInAGrowingRegion) {
    const auto path = [](int frame) { return Vector(60 + 4 * frame, 150); };
    start(path(0));
    errorAt(path(1));
    EXPECT_EQ(object.getROI(), Rectangle(0, 0, Size(400, 300)));
    for (int i = 2; i < 10; ++i) errorAt(path(i));

    const test::GreyFrame cloud(Size(400, 300), [](int, int) { return 200; });
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(tracker.track(object, cloud, 1));
    EXPECT_EQ(object.getSearchingCount(), 3U);
    EXPECT_LT((object.getPosition() - path(12)).getLength(), 0.5);

    // The sprite comes back over 20 pixels from the extrapolated place, so the small error shows
    // that it was found again and not merely predicted.
    EXPECT_LT(errorAt(path(13) + Vector(5, 20)), 0.5);
    // The motion of 4 pixels and 1.5 sides of 48 add up to 76, and 2.5 times that is 190.
    EXPECT_NEAR(object.getROI().getWidth(), 2.5 * (4 + 1.5 * SpriteScene::kSide), 1);
    EXPECT_EQ(object.getSearchingCount(), 0U);
}

TEST_F(RigidTrackerTest, DoubtsATwinThatWasThereBefore) {
    const Vector home(100, 150);
    const Vector twin(160, 150);
    scene.with(home);
    ASSERT_TRUE(tracker.initialize(scene.draw(twin, 3)));
    object.initialize(SpriteScene::regionAt(home), 1);
    // The sprite jumps 70 pixels while its twin, 60 pixels from the old place, stays put. The twin
    // is nearer, but it was already there in the first frame, and is expected as the rejected
    // position.
    scene.with(home + Vector(0, 70), 1);
    ASSERT_TRUE(tracker.track(object, scene.draw(twin, 3), 1));
    EXPECT_LT((object.getFBRejectPosition() - twin).getLength(), 1);
    EXPECT_LT((object.getPosition() - home - Vector(0, 70)).getLength(), 1);
}

TEST_F(RigidTrackerTest, TakesTheCamerasMotionFromTheCaller) {
    start({100, 150});
    for (int i = 1; i < 4; ++i) errorAt({100.0 + i, 150});
    // From (103, 150) the shift leads to (193, 110), and one more step of the object's own to
    // (194, 110). Its motion has to stay near (1, 0), so the shift must not count as movement.
    object.correctPosition({90, -40});
    EXPECT_LT(errorAt({194, 110}), 0.5);
    EXPECT_LT((object.getMotionVector() - Vector(1, 0)).getLength(), 0.5);
}

TEST_F(RigidTrackerTest, CoastsOutOfTheFrame) {
    start({330, 150});
    for (int i = 1; i < 30; ++i) errorAt({330.0 + 6 * i, 150});
    // The true centre ends at 330 + 6 * 29 = 504. From frame 16 on, no part of the sprite is left
    // within the width of 400, so the last 14 positions can only be extrapolated.
    EXPECT_GT(object.getSearchingCount(), 10U);
    EXPECT_GT(object.getPosition().getX(), 450);
}

// At 4 pixels a frame a right angle tells little of a large object's heading, and more of a small
// one's, but no more than if it were 16 pixels wide.
TEST_F(RigidTrackerTest, JudgesATurnByTheObjectsSize) {
    // The sidestep is half the side, but no less than 8. The turn of pi / 2 divided by it gives
    // scores of about 0.935 for the large object and 0.804 for the small one.
    for (const auto& [side, sidestep] : {std::pair(48U, 24), std::pair(10U, 8)}) {
        start({100, 150});
        object.initialize(SpriteScene::regionAt({100, 150}, 0, Size(side, side)), 1);
        errorAt({104, 150});
        errorAt({104, 154});
        // The small one's place errs by a pixel.
        EXPECT_NEAR(object.getHeadingScore(), 1 - std::numbers::pi / 2 / sidestep, 0.04) << side;
    }
}

TEST_F(RigidTrackerTest, GoesOnWhereTheVideoRepeatsAFrame) {
    const auto path = [](int frame) { return Vector(60 + 8 * frame, 150); };
    start(path(0));
    for (int i = 1; i < 30; ++i) {
        // Integer division holds each place for three frames: 3, 4 and 5 all show path(3). The
        // sprite thus stands still twice and then jumps 24 pixels.
        EXPECT_LT(errorAt(path(i / 3 * 3)), 0.5) << i;
        EXPECT_EQ(object.getSearchingCount(), 0U) << i;
    }
}

// Nearly all of the second box lies outside.
TEST_F(RigidTrackerTest, TakesABoxThatReachesBeyondThePicture) {
    const Rectangle first(5, 100, Size(20, 20));
    const Rectangle second(-19, 100, Size(20, 20));
    ASSERT_TRUE(tracker.initialize(scene.with({15, 110})));
    object.initialize(first, 1);
    Rigid2DObject other;
    for (int i = 1; i < 10; ++i) {
        if (i == 5) other.initialize(second, 2);
        std::list<Rigid2DObject*> objects{&object};
        if (i >= 5) objects.push_back(&other);
        tracker.track(objects, scene.with({15.0 + i, 110}), 1);
        EXPECT_LT((object.getPosition() - Vector(15 + i, 110)).getLength(), 1) << i;
    }
}

TEST_F(RigidTrackerTest, AListStopsAtItsFirstFailure) {
    const Vector home(100, 150);
    EXPECT_FALSE(tracker.track(object, scene.with(home), 1));
    start(home);
    const Image& moved = scene.with({105, 150});
    Rigid2DObject unset;
    EXPECT_TRUE(tracker.track(object, moved, 0));
    EXPECT_FALSE(tracker.track(object, moved, NAN));
    EXPECT_FALSE(tracker.track({&object}, moved, {1, 1}));
    // The unset object comes first and ends the call, so the valid one behind it keeps its place
    // although the frame shows it 5 pixels further on.
    EXPECT_FALSE(tracker.track({&unset, &object}, moved, 1));
    EXPECT_EQ(object.getPosition(), home);
}

}  // namespace
}  // namespace quarnel::vision
