/*
 * Feeds a PathFilter with the motion of a camera, frame by frame, and checks the correction it
 * answers with. The filter adds the steps up itself and keeps its state between calls, so a test
 * can go through a still spell, a pan and a stop with one filter. A correction is how far the
 * camera has run ahead of the smoothed path; what the viewer sees is the camera's path less the
 * correction. Most tests bound that remainder or the correction, with and without the lock.
 */
#include "core/src/vision/stabilization/PathFilter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace quarnel::vision::stabilization {
namespace {

constexpr PathFilter::Settings kSmooth{0.9, 0.2, 256, false};
constexpr PathFilter::Settings kLock{0.9, 0.2, 256, true};

// Repeats one step and returns the correction after the last. The filter is not reset, so
// successive calls continue the same path.
Motion after(PathFilter& filter, int frames, const Motion& step,
             const PathFilter::Settings& settings) {
    for (int i = 0; i < frames; ++i) filter.advance(step, settings);
    return filter.correction();
}

TEST(PathFilter, LagsByFourStagesUnlessItRecentres) {
    // Each stage lags by (1 - gain) / gain frames, and the first is fed a frame late.
    PathFilter lagging;
    // A gain of 1/19 gives the 18 frames per stage, 73 frames in all, so the correction settles at
    // 0.2 * 73 = 14.6. That stays below the limit of 0.2 * 256 = 51.2, which would otherwise cut
    // it.
    EXPECT_NEAR(after(lagging, 800, {0.2, 0, 0}, kLock).x, 0.2 * (4 * 18 + 1), 1e-6);
    PathFilter recentring;
    // Without recentring this pan would settle at 0.5 * 73 = 36.5.
    EXPECT_NEAR(after(recentring, 800, {0.5, 0, 0}, kSmooth).x, 0, 1e-4);
}

// The camera sways once a second.
TEST(PathFilter, TakesOutShakeAtAnyFrameRate) {
    for (const double frameRate : {10, 30, 60}) {
        PathFilter filter;
        // The position of the camera, whose period is one second at any rate: 10 frames at 10 per
        // second, 60 at 60. Nothing handed to the filter tells it the rate.
        const auto swayAt = [&](double frame) {
            return 5 * std::sin(2 * std::numbers::pi * frame / frameRate);
        };
        double most = 0;
        for (int i = 1; i <= 10 * frameRate; ++i) {
            const double left =
                swayAt(i) - after(filter, 1, {swayAt(i) - swayAt(i - 1), 0, 0}, kSmooth).x;
            // Only the last of ten seconds counts, when the filter has settled.
            if (i > 9 * frameRate) most = std::max(most, std::abs(left));
        }
        EXPECT_LT(most, 1) << frameRate;
    }
}

// Such as that of a drone that follows something, of which 5 frames a second are recorded.
TEST(PathFilter, FollowsAnyPanWithinTheLimit) {
    for (const auto& settings : {kSmooth, kLock}) {
        for (const double speed : {1, 4, 16, 50}) {
            PathFilter filter;
            for (int i = 0; i < 200; ++i) {
                // Even at speed 1 the plain lag would be 73, so the limit of 51.2 has work to do
                // at all four speeds.
                ASSERT_LT(std::abs(after(filter, 1, {0, speed, 0}, settings).y), 0.2 * 256 + 1e-6)
                    << speed;
            }
        }
    }
}

// As the camera does: it takes some frames to be as fast as that, and to stop.
TEST(PathFilter, TheViewFollowsAFastPanWithoutJerks) {
    for (const auto& settings : {kSmooth, kLock}) {
        for (const double fastest : {3.0, 5.0, 8.0, 12.0}) {
            PathFilter filter;
            double hardest = 0;
            double speed = 0;
            double lag = 0;
            for (int i = 0; i < 200; ++i) {
                // The pan starts after frame 20, is at full speed from 30 to 90 and has stopped by
                // 100. Frame 25 moves at half speed: min(5, 75) / 10.
                const double step =
                    fastest * std::clamp(std::min(i - 20, 100 - i) / 10.0, 0.0, 1.0);
                const double correction = after(filter, 1, {step, 0, 0}, settings).x;
                // The view moves by the step less what the correction grew in this frame.
                const double viewSpeed = step - (correction - lag);
                hardest = std::max(hardest, std::abs(viewSpeed - speed));
                speed = viewSpeed;
                lag = correction;
                // Wider than the 51.2 of a steady pan, as the correction may overshoot for a while
                // when the speed changes.
                EXPECT_LT(std::abs(correction), 0.3 * 256) << fastest;
            }
            EXPECT_LT(hardest, 0.4 * fastest) << fastest;
        }
    }
}

TEST(PathFilter, ALockedViewComesToRestWithTheCamera) {
    for (const double speed : {2.0, 4.0, 8.0}) {
        PathFilter filter;
        after(filter, 150, {}, kLock);
        after(filter, 90, {speed, 0, 0}, kLock);
        double furthest = 0;
        for (int i = 0; i < 150; ++i) {
            // A negative correction means that the view has run on past the place where the camera
            // stopped.
            furthest = std::max(furthest, -after(filter, 1, {}, kLock).x);
        }
        EXPECT_LT(furthest, 15) << speed;
    }
}

TEST(PathFilter, TakesOutStrongShake) {
    for (const auto& settings : {kSmooth, kLock}) {
        for (const double width : {20, 40}) {
            PathFilter filter;
            double travel = 0;
            double travelLeft = 0;
            double correction = 0;
            for (int i = 1; i <= 300; ++i) {
                const double step = width * (std::sin(0.4 * i) - std::sin(0.4 * (i - 1)));
                const double before = correction;
                correction = after(filter, 1, {step, 0, 0}, settings).x;
                // The first 100 frames settle the filter. They still update the correction, so the
                // next difference is taken from the right value.
                if (i <= 100) continue;
                travel += std::abs(step);
                travelLeft += std::abs(step - correction + before);
            }
            EXPECT_LT(travelLeft, 0.15 * travel) << width;
        }
    }
}

TEST(PathFilter, GivesWayToAFastRoll) {
    PathFilter filter;
    double largest = 0;
    for (int i = 0; i < 100; ++i) {
        largest = std::max(largest, std::abs(after(filter, 1, {0, 0, 0.05}, kSmooth).angle));
    }
    EXPECT_LT(largest, 2 * 0.2 * 1.25);  // Of the width to either side, and not 0.05 * 37.
}

TEST(PathFilter, LocksAfterACalmSpellUntilTheLimit) {
    PathFilter filter;
    after(filter, 150, {}, kLock);
    // Once locked, the view does not move, and the correction is the whole path: 500 * 0.1 = 50,
    // just under 51.2. The lag alone would be 7.3.
    EXPECT_NEAR(after(filter, 500, {0.1, 0, 0}, kLock).x, 50, 1e-4);
    // Another 100 frames would bring it to 60, beyond the limit, so the lock must have given way.
    EXPECT_LT(after(filter, 100, {0.1, 0, 0}, kLock).x, 25);
}

TEST(PathFilter, FollowsARollThroughHalfATurn) {
    PathFilter filter;
    // Taken in radians, the roll stands at 5 here and reaches 12 below, passing an odd number of
    // half turns at 9.42. An angle that wrapped there without care would make the correction jump
    // by a whole turn.
    after(filter, 500, {0, 0, 0.01}, kSmooth);
    for (int i = 0; i < 700; ++i) {
        ASSERT_NEAR(after(filter, 1, {0, 0, 0.01}, kSmooth).angle, 0, 1e-3) << i;
    }
}

}  // namespace
}  // namespace quarnel::vision::stabilization
