/*
 * Checks that MediaClock turns 32-bit timestamps into a time that never runs backwards, whether
 * they are reordered, wrap, jump or start again.
 */
#include "core/src/codecs/stream/MediaClock.h"

#include <gtest/gtest.h>

#include <vector>

namespace quarnel::codecs {
namespace {

TEST(MediaClock, GoesOnPastReorderingAWrapAndJumps) {
    constexpr std::uint32_t kLast = UINT32_MAX;
    constexpr std::uint32_t kHour = 3600 * 90000;
    // Time grows only by what exceeds the furthest timestamp: after 1200, 1000 adds nothing and
    // 1300 adds 100. A jump itself adds nothing either, but the ticks after it count.
    const std::pair<std::vector<std::uint32_t>, std::vector<std::int64_t>> cases[] = {
        {{0, 0, 900, 1200, 1000, 1300}, {0, 0, 0, 300, 300, 400}},
        {{kLast - 199, 100, kLast - 99, 0, 400}, {0, 300, 300, 300, 600}},
        {{900, 1200, kHour, kHour + 300, 900, 1200}, {0, 300, 300, 600, 600, 900}},
    };
    for (const auto& [timestamps, expected] : cases) {
        MediaClock clock;
        std::vector<std::int64_t> times;
        for (const std::uint32_t timestamp : timestamps) {
            times.push_back(clock.advance(timestamp).count());
        }
        EXPECT_EQ(times, expected);
    }
}

TEST(MediaClock, TellsAShortClipThatStartsAgainFromReordering) {
    MediaClock clock;
    std::int64_t time = 0;
    for (int picture = 0; picture < 1000; ++picture) {
        time = clock.advance(3600 * (1 + picture % 50)).count();
    }
    // Each of the 20 rounds may lose up to 17 pictures. Taken for reordering, the restarts would
    // leave the time at about 49 pictures.
    EXPECT_NEAR(time / 3600, 1000, 20 * 17);
}

}  // namespace
}  // namespace quarnel::codecs
