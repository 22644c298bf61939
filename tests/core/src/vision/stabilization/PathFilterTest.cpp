#include "core/src/vision/stabilization/PathFilter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace quarnel::vision::stabilization {
namespace {

constexpr PathFilter::Settings kSmooth{0.9, 0.2, 256, false, true};
constexpr PathFilter::Settings kLock{0.9, 0.2, 256, true, false};

Motion after(PathFilter& filter, int frames, const Motion& step,
             const PathFilter::Settings& settings) {
    for (int i = 0; i < frames; ++i) filter.advance(step, settings);
    return filter.correction();
}

TEST(PathFilter, LagsByFourStagesUnlessItRecentres) {
    // Each stage lags by (1 - 0.1) / 0.1 frames, and the first is fed a frame late.
    PathFilter lagging;
    EXPECT_NEAR(after(lagging, 400, {0.5, 0, 0}, kLock).x, 0.5 * (4 * 9 + 1), 1e-6);
    PathFilter recentring;
    EXPECT_NEAR(after(recentring, 1000, {1, 0, 0}, kSmooth).x, 0, 1e-4);
}

TEST(PathFilter, TakesOutTheSameShakeAtAnyFrameRate) {
    for (const double frameRate : {30, 60, 120}) {
        for (const double pan : {0, 80}) {  // Both are for a second; the camera sways once in it.
            PathFilter::Settings settings = kSmooth;
            settings.frameRate = frameRate;
            PathFilter filter;
            const auto swayAt = [&](double frame) {
                return 5 * std::sin(2 * std::numbers::pi * frame / frameRate);
            };
            double least = 10;
            double most = -10;
            for (int i = 1; i <= 10 * frameRate; ++i) {
                const double sway = swayAt(i);
                const double step = pan / frameRate + sway - swayAt(i - 1);
                const double left = sway - after(filter, 1, {step, 0, 0}, settings).x;
                if (i <= 9 * frameRate) continue;
                least = std::min(least, left);
                most = std::max(most, left);
            }
            EXPECT_LT(most - least, 1) << frameRate << ' ' << pan;
        }
    }
}

TEST(PathFilter, GivesWayToAFastPanAndRecovers) {
    PathFilter filter;
    EXPECT_LT(after(filter, 300, {0, 4, 0}, kLock).y, 0.2 * 256);  // Not 4 * 37.
    after(filter, 60, {}, kSmooth);
    const double before = filter.correction().x;
    const double jolted = after(filter, 1, {5, 0, 0}, kLock).x;
    EXPECT_NEAR(jolted - before, 5, 0.01);
    EXPECT_NEAR(after(filter, 3, {}, kLock).x, jolted, 0.05);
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
                const double step =
                    fastest * std::clamp(std::min(i - 20, 100 - i) / 10.0, 0.0, 1.0);
                const double correction = after(filter, 1, {step, 0, 0}, settings).x;
                const double viewSpeed = step - (correction - lag);
                hardest = std::max(hardest, std::abs(viewSpeed - speed));
                speed = viewSpeed;
                lag = correction;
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
            furthest = std::max(furthest, -after(filter, 1, {}, kLock).x);
        }
        EXPECT_LT(furthest, 5) << speed;
    }
}

// Also where it is wider than the limit: it turns back by itself, which a pan doesn't.
TEST(PathFilter, TakesOutStrongShake) {
    for (const auto& settings : {kSmooth, kLock}) {
        for (const double width : {40, 64}) {
            PathFilter filter;
            double travel = 0;
            double travelLeft = 0;
            double correction = 0;
            for (int i = 1; i <= 300; ++i) {
                const double step = width * (std::sin(0.4 * i) - std::sin(0.4 * (i - 1)));
                const double before = correction;
                correction = after(filter, 1, {step, 0, 0}, settings).x;
                if (i <= 100) continue;
                travel += std::abs(step);
                travelLeft += std::abs(step - correction + before);
            }
            EXPECT_LT(travelLeft, 0.1 * travel) << width;
        }
    }
}

// Though the view has to follow it, which else would lag too far behind.
TEST(PathFilter, TakesTheShakeOutOfALongPan) {
    for (const auto& settings : {kSmooth, kLock}) {
        for (const double speed : {2.0, 4.0}) {
            PathFilter calm, shaken;
            double largest = 0;
            for (int i = 1; i <= 200; ++i) {
                const auto swayAt = [](int frame) { return 5 * std::sin(0.3 * frame); };
                const double sway = swayAt(i) - swayAt(i - 1);
                const double followed = after(calm, 1, {0, speed, 0}, settings).y;
                const double left =
                    swayAt(i) - after(shaken, 1, {0, speed + sway, 0}, settings).y + followed;
                if (i > 100) largest = std::max(largest, std::abs(left));
            }
            EXPECT_LT(largest, 1.5) << speed;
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
    EXPECT_NEAR(after(filter, 500, {0.1, 0, 0}, kLock).x, 50, 1e-4);
    EXPECT_LT(after(filter, 100, {0.1, 0, 0}, kLock).x, 10);
}

TEST(PathFilter, FollowsARollThroughHalfATurn) {
    PathFilter filter;
    after(filter, 500, {0, 0, 0.01}, kSmooth);
    for (int i = 0; i < 700; ++i) {
        ASSERT_NEAR(after(filter, 1, {0, 0, 0.01}, kSmooth).angle, 0, 1e-3) << i;
    }
}

}  // namespace
}  // namespace quarnel::vision::stabilization
