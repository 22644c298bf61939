/*
 * Exercises semaphores, threads, the thread pool and the clock trigger under real concurrency.
 * Where order matters it is forced with semaphores: a Gate holds a worker inside run() until the
 * test opens it, so the queue can be inspected without a race. Other states are polled with
 * waitFor(), which has no time limit, so a state that never comes shows as a hang and not as a
 * failed expectation. Tasks go to the pool by pointer and stay owned by the test, which declares
 * them before the pool so that they outlive it.
 */
#include <gtest/gtest.h>

#include <sys/resource.h>
#include <chrono>
#include <functional>
#include <future>
#include <latch>
#include <thread>

#include "quarnel/base/Clock.h"
#include "quarnel/base/ClockTrigger.h"
#include "quarnel/base/SemaphoreLock.h"
#include "quarnel/base/Thread.h"
#include "quarnel/base/ThreadPool.h"

namespace quarnel {
namespace {

void waitFor(const std::function<bool()>& condition) {
    while (!condition()) Thread::sleep(1);
}

struct Task : ThreadTask {
    explicit Task(std::function<void()> body = [] {}) : work(std::move(body)) {}

    void run() override {
        work();
        // Counted after work() returns, so a body that still blocks does not show up as a finished
        // run.
        ++runs;
    }

    std::function<void()> work;
    std::atomic<int> runs = 0;
};

/// Keeps a worker busy until it is opened.
struct Gate : ThreadTask {
    void run() override {
        entered.unlock();
        open.lock();
    }

    // Returns only once a worker is inside run(), so from then on the gate is out of the queue and
    // one thread is taken.
    void occupy(ThreadPool& pool) {
        ASSERT_TRUE(pool.add(this, true));
        entered.lock();
    }

    Semaphore entered{0, 1};
    Semaphore open{0, 1};
};

TEST(Semaphore, CountsWithinItsLimits) {
    // The initial 5 is cut to the limit of 2, which is why unlock() finds no room.
    Semaphore semaphore(5, 2);
    EXPECT_FALSE(semaphore.unlock());
    EXPECT_TRUE(semaphore.tryLock());
    {
        // With false the constructor takes no permit. One permit is free before this block and
        // exactly one must be free after it: lock(5) below finds it, then tryLock() finds none.
        SemaphoreLock lock(semaphore, false);
        EXPECT_TRUE(lock.unlock());
        EXPECT_TRUE(lock.pulse(0));
        EXPECT_TRUE(lock.lock(0));
        EXPECT_FALSE(semaphore.lock(0));
        // The semaphore is empty here, so this times out. If the temporary released a permit it
        // never got, the last tryLock() would succeed.
        EXPECT_FALSE(SemaphoreLock(semaphore, false).lock(5));
    }
    EXPECT_TRUE(semaphore.lock(5));
    EXPECT_FALSE(semaphore.tryLock());
}

TEST(Semaphore, ExcludesAndLosesNoSignal) {
    constexpr int kPairs = 3;
    constexpr int kRounds = 20'000;
    Semaphore mutex(1, 1);
    // All rounds together signal 60,000 times, far below the limit, so no unlock() is refused for
    // lack of room.
    Semaphore items(0, 1'000'000);
    int consumed = 0;
    {
        std::vector<std::jthread> threads;
        for (int pair = 0; pair < kPairs; ++pair) {
            threads.emplace_back([&] {
                // The consumers share one semaphore and each takes 20,000 permits, so it does not
                // matter whose producer signalled. A lost signal would leave one of them blocked
                // and the joining at the end of the block would hang.
                for (int i = 0; i < kRounds && items.lock(); ++i) {
                    const SemaphoreLock lock(mutex);
                    // A plain int on purpose: only the mutex keeps increments from getting lost.
                    ++consumed;
                }
            });
            threads.emplace_back([&] {
                for (int i = 0; i < kRounds; ++i) items.unlock();
            });
        }
    }
    EXPECT_EQ(consumed, kPairs * kRounds);
    EXPECT_FALSE(items.tryLock());
}

TEST(Thread, IsActiveWhileItRunsAndCanRunAgain) {
    struct : Thread {
        void run() override { release.lock(); }
        Semaphore release{0, 1};
    } thread;
    // Priorities end at 7. A refused start must leave the object usable for the loop below.
    EXPECT_FALSE(thread.start(8, 0));
    for (const unsigned int priority : {0, 1, 7}) {
        ASSERT_TRUE(thread.start(priority, 65'536));
        EXPECT_FALSE(thread.start(0, 0));
        unsigned long id = 0;
        unsigned int reported = 0;
        EXPECT_TRUE(thread.getThreadID(id));
        EXPECT_TRUE(thread.getPriority(reported));
        // 0 asks for the default, which is reported as 4.
        EXPECT_EQ(reported, priority == 0 ? 4 : priority);
        // On Linux a nice value belongs to a thread, so the thread's ID works here; the lowest
        // priority, 1, maps to 19, the weakest nice value.
        EXPECT_TRUE(priority != 1 || getpriority(PRIO_PROCESS, id) == 19);
        thread.release.unlock();
        thread.waitUntilInactive();
        EXPECT_FALSE(thread.getThreadID(id));
    }
}

TEST(Thread, HasEndedForTheSystemTooWhenItsObjectGoes) {
    static std::atomic<bool> cleaned;
    // Reset by hand because a static keeps its value when the test is repeated in one process.
    cleaned = false;
    struct SlowToClean {
        ~SlowToClean() {
            Thread::sleep(50);
            cleaned = true;
        }
    };
    struct Worker : Thread {
        // The thread_local is destroyed after run() has returned, which keeps the system's thread
        // alive for a while longer. The Worker's destructor has to wait for that as well, or
        // cleaned would still be false below.
        void run() override { thread_local const SlowToClean local; }
    };
    {
        Worker worker;
        ASSERT_TRUE(worker.start());
        worker.waitUntilInactive();
    }
    EXPECT_TRUE(cleaned);
}

TEST(Thread, DoesNotKeepAProgramFromEnding) {
    struct Worker : Thread {
        void run() override {
            running.unlock();
            while (true) sleep(1000);
        }
        Semaphore running{0, 1};
    };
    const auto endWhileOneRuns = [] {
        // Should exit() hang, the alarm kills the child process, and the expected exit code 0 is
        // missed.
        alarm(10);
        // Being static, the worker is destroyed within std::exit() while its run() is still
        // looping, and that destructor must come to an end all the same.
        static Worker worker;
        worker.start();
        worker.running.lock();
        std::exit(0);
    };
    EXPECT_EXIT(endWhileOneRuns(), testing::ExitedWithCode(0), "");
}

TEST(ThreadPool, RunsEveryTaskOnceWhileItIsResized) {
    std::vector<Task> tasks(4000);
    ThreadPool pool;
    pool.setThreadExpiration(1);
    ASSERT_TRUE(pool.start(0, 4));
    {
        const std::jthread paced([&] {
            for (std::size_t i = 0; i < tasks.size(); i += 2) {
                EXPECT_TRUE(pool.addWhenEmptyQueue(&tasks[i]));
            }
        });
        for (std::size_t i = 1; i < tasks.size(); i += 2) {
            EXPECT_TRUE(pool.add(&tasks[i], true));
            // Moves the limit between 1 and 5 while tasks flow: i = 505 gives 1, i = 909 gives 5.
            if (i % 101 == 0) pool.setMaximumThreadCount(1 + i % 5);
        }
    }
    waitFor([&] { return pool.isIdle(); });
    for (const Task& task : tasks) ASSERT_EQ(task.runs, 1);
    // With a minimum of 0 and a short expiration, the idle threads must go away by themselves.
    waitFor([&] { return pool.getActiveThreadCount() == 0; });
    EXPECT_TRUE(pool.stop());
    EXPECT_TRUE(pool.isStopped());
}

TEST(ThreadPool, GrowsForABurstAndShrinksOnRequest) {
    std::latch together(3);
    // No run gets past the latch until three are in it, so one task, added three times, proves
    // that three threads run at once.
    Task meet([&] { together.arrive_and_wait(); });
    ThreadPool pool;
    ASSERT_TRUE(pool.start(1, 3));
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(pool.add(&meet, false));
    waitFor([&] { return pool.isIdle(); });
    EXPECT_EQ(pool.getIdleThreadCount(), 3u);
    pool.setMaximumThreadCount(1);
    EXPECT_EQ(pool.getThreadCount(), 1u);
}

TEST(ThreadPool, QueuesBehindABusyWorker) {
    for (const auto type : {ThreadPool::FIFO, ThreadPool::LIFO}) {
        std::string order;
        Task a([&] { order += 'a'; }), b([&] { order += 'b'; }), c([&] { order += 'c'; });
        Gate gate;
        ThreadPool pool;
        ASSERT_TRUE(pool.start(1, 1, type));
        gate.occupy(pool);
        EXPECT_FALSE(pool.isIdle());
        // Without permission to queue, a task is refused when no thread is free or can be created.
        EXPECT_FALSE(pool.add(&a, false));
        EXPECT_TRUE(pool.addWhenEmptyQueue(&a, 0));
        EXPECT_TRUE(pool.add(&b, true));
        EXPECT_TRUE(pool.add(&c, true));
        // The queue now holds a, b and c, so waiting for it to empty times out. Removing b leaves
        // a and c, which come out as "ac" or "ca"; the gate is already running and can't be
        // removed.
        EXPECT_FALSE(pool.addWhenEmptyQueue(&a, 5));
        EXPECT_TRUE(pool.remove(&b));
        EXPECT_FALSE(pool.remove(&gate));
        gate.open.unlock();
        waitFor([&] { return pool.isIdle(); });
        EXPECT_EQ(order, type == ThreadPool::FIFO ? "ac" : "ca");
    }
}

TEST(ThreadPool, StopWakesProducersAndTheDestructorWaits) {
    Gate gate;
    Task dropped;
    auto pool = std::make_unique<ThreadPool>();
    ASSERT_TRUE(pool->start(1, 1));
    gate.occupy(*pool);
    pool->add(&dropped, true);
    auto producer = std::async([&] { return pool->addWhenEmptyQueue(&dropped); });
    // Gives the producer time to block on the full queue, so that stop() has someone to wake.
    Thread::sleep(20);
    // The gate still holds the worker, so stop() reports failure, and the pool can't be started
    // again. The queued task is discarded all the same.
    EXPECT_FALSE(pool->stop());
    EXPECT_FALSE(producer.get());
    EXPECT_FALSE(pool->start(1, 1));

    auto destruction = std::async([&] { pool.reset(); });
    EXPECT_EQ(destruction.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    gate.open.unlock();
    destruction.get();
    EXPECT_EQ(dropped.runs, 0);
}

// Only lower bounds, which no load on the machine can break.
TEST(ClockTrigger, KeepsOrDropsMissedPeriods) {
    for (const bool catchUp : {true, false}) {
        ClockTrigger trigger(10, catchUp);
        const unsigned int start = Clock::getTicks();
        trigger.wait();
        Thread::sleep(35);
        trigger.wait();
        if (catchUp) {
            // The first wait ends at about 10 and the sleep at 45. The next period was due at 20,
            // so the trigger is 25 late, or 2.5 periods of 10.
            EXPECT_GE(trigger.getPeriodsBehind(), 2.5);
        } else {
            EXPECT_GE(Clock::getTicks() - start, 40u);
        }
    }
}

}  // namespace
}  // namespace quarnel
