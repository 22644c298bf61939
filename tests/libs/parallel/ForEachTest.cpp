/*
 * Checks that forEach calls its body once for each index, even in nested loops, reports progress
 * on the caller's thread, and drops waiting calls after an exception or an abort.
 */
#include "libs/parallel/ForEach.h"

#include <gmock/gmock.h>

#include <thread>

namespace quarnel::parallel {
namespace {

TEST(ForEach, CallsEachIndexOnceEvenWithinLoopsAndReportsOnTheCallersThread) {
    // One slot for each pair of 100 outer and 4 inner indices, so threads never share a counter.
    std::vector<int> calls(400);
    std::vector<double> reports;
    const auto caller = std::this_thread::get_id();
    const auto outer = [&](std::size_t i) {
        EXPECT_EQ(availableThreads(), 1);
        forEach(4, 3, [&](std::size_t k) { ++calls[4 * i + k]; });
    };
    const auto report = [&](double done) {
        EXPECT_EQ(std::this_thread::get_id(), caller);
        reports.push_back(done);
    };
    forEach(100, 3, outer, {.report = report});
    EXPECT_THAT(calls, testing::Each(1));
    EXPECT_TRUE(std::ranges::is_sorted(reports));
    EXPECT_EQ(reports.back(), 1);
}

TEST(ForEach, AnExceptionOrAnAbortDropsTheCallsThatWait) {
    std::atomic<bool> isAborted = false;
    std::atomic<int> calls = 0;
    const auto fail = [&](std::size_t) { throw std::length_error(std::to_string(++calls)); };
    EXPECT_THROW(forEach(1000, 3, fail), std::length_error);
    forEach(1000, 3, [&](std::size_t) { isAborted = ++calls > 0; }, {.isAborted = &isAborted});
    // In each loop at most three calls can be under way before the stop is seen: 3 + 3 = 6.
    EXPECT_LE(calls, 6);
}

}  // namespace
}  // namespace quarnel::parallel
