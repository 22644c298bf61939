/*
 * Checks that a job pool runs each index once, lets jobs start runs of their own, and drops the
 * waiting jobs after an exception or an abort.
 */
#include <gmock/gmock.h>

#include <thread>

#include "core/src/base/threads/JobPool.h"

namespace quarnel {
namespace {

TEST(JobPool, RunsEveryJobOnceEvenWithinJobsAndReportsOnTheCallersThread) {
    JobPool pool;
    ASSERT_TRUE(pool.start(3));
    std::vector<int> calls(400);
    std::vector<double> reports;
    const auto caller = std::this_thread::get_id();
    // Slot 4 * i + k belongs to one inner job alone, so plain ints suffice, provided run() returns
    // only after the nested runs have ended.
    pool.run(
        100, [&](std::size_t i) { pool.run(4, [&](std::size_t k) { ++calls[4 * i + k]; }); },
        [&](double done) {
            EXPECT_EQ(std::this_thread::get_id(), caller);
            reports.push_back(done);
        });
    EXPECT_THAT(calls, testing::Each(1));
    EXPECT_TRUE(std::ranges::is_sorted(reports));
    EXPECT_EQ(reports.back(), 1);
}

TEST(JobPool, AnExceptionOrAnAbortDropsTheJobsThatWait) {
    std::atomic<bool> isAborted = false;
    JobPool pool(isAborted);
    ASSERT_TRUE(pool.start(3));
    std::atomic<int> calls = 0;
    const auto fail = [&](std::size_t) { throw std::length_error(std::to_string(++calls)); };
    EXPECT_THROW(pool.run(1000, fail), std::length_error);
    pool.run(1000, [&](std::size_t) { isAborted = ++calls > 0; });
    // The count carries over from the failing run, so 6 leaves room for three started jobs in each
    // run of 1000.
    EXPECT_LE(calls, 6);
}

}  // namespace
}  // namespace quarnel
