/*
 * Checks callback groups, signals that hand callbacks to postal services, a collapser and a
 * thread-backed service. Callbacks mostly append letters to a shared string, so its final value
 * shows which ones ran and in what order. Jobs given to the manual service wait in a queue until
 * the test runs them, which makes the order repeatable. Tests with real threads wait on a stop, a
 * future or a destructor before they read the results.
 */
#include <gmock/gmock.h>

#include <deque>
#include <future>

#include "capture/notification/AsioPostalService.h"
#include "capture/notification/DispatchCollapser.h"
#include "capture/notification/MultiCallbackPostal.h"
#include "capture/utils/WorkerThread.h"
#include "tests/support/log/LogCapture.h"

namespace NotificationSystem {
namespace {

using Collapser = VDispatchCollapserDontDispatchIfAnotherQueued;
using Signal = VMultiCallbackPostal<void()>;

/// A service whose jobs run when the test says so.
struct ManualService : Zelm::IPostalService {
    void Post(const std::function<void()>& job, std::int64_t reserved) override {
        jobs.push_back(job);
        lastReserved = reserved;
    }
    void RunAll() {
        // The running job stays at the front until it returns, and appending to a deque leaves
        // references to its elements valid. A job may therefore post another one, which this same
        // loop also runs.
        for (; !jobs.empty(); jobs.pop_front()) jobs.front()();
    }

    std::deque<std::function<void()>> jobs;
    std::int64_t lastReserved = 0;
};

/// A callback that runs `action` when its last copy is destroyed.
std::function<void()> OnDestruction(std::function<void()> action) {
    // A shared_ptr calls its deleter even when the pointer it holds is null, so the guard needs no
    // real object. Calling the function itself does nothing.
    return [guard = std::shared_ptr<void>(nullptr, [action](void*) { action(); })] {};
}

// Throwing this from a callback unsubscribes that callback and does not reach whoever fired the
// group.
void Leave() {
    throw Zelm::VDeregisterWeakCallbackException();
}

class Notification : public testing::Test {
protected:
    std::function<void()> Note(char letter) {
        return [this, letter] { calls += letter; };
    }

    /// Gives a caller that should be waiting the time to run ahead.
    std::function<void()> Slowly(char letter) {
        return [this, letter] {
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
            calls += letter;
        };
    }

    // Has no lock, so a test that uses worker threads must wait for them before reading it.
    std::string calls;
    std::shared_ptr<ManualService> service = std::make_shared<ManualService>();
};

TEST_F(Notification, AFiringWorksOnTheCallbacksThatItStartedWith) {
    VMultiCallback<void()> group;
    EXPECT_FALSE(group());
    // Captured by reference below because the handle is known only after the first callback has
    // been added.
    CallbackHandle later{};
    group.Add([&] {
        group.Remove(later);
        group.Add(Note('c'));
        Leave();
    });
    later = group.Add(Note('b'));
    EXPECT_TRUE(group());
    EXPECT_EQ(calls, "b");
    EXPECT_TRUE(group());
    // The first firing still ran 'b' although it had just been removed, and left out the new 'c'.
    // The second runs only 'c', giving "b" + "c".
    EXPECT_EQ(calls, "bc");
    EXPECT_EQ(group.Count(), 1u);
}

TEST_F(Notification, AnExceptionEndsTheFiringAndRemovesNobody) {
    Signal signal;
    signal.Add(Note('p'), service);
    signal.Add(Leave);
    signal.Add(Note('a'));
    // An empty std::function throws bad_function_call when called, which cuts the firing short
    // before 'b'.
    signal.Add(Signal::Callback());
    signal.Add(Note('b'));
    EXPECT_THROW(signal(), std::bad_function_call);
    EXPECT_EQ(calls, "a");
    // Even the callback that asked to leave is still counted, because the exception skipped the
    // removal.
    EXPECT_EQ(signal.Count(), 5u);
    // 'p' was added first but never queued: posting comes after the direct callbacks have
    // succeeded.
    EXPECT_TRUE(service->jobs.empty());
}

TEST_F(Notification, AStaleNameStaysTakenAndNeverRemovesANewerCallback) {
    VMultiCallback<void()> group;
    EXPECT_TRUE(group.Add(Leave, "name"));
    EXPECT_FALSE(group());
    EXPECT_FALSE(group.Add(Note('x'), "name"));
    group.Add(Note('a'));
    // Frees the name left behind by the departed callback. 'a', added in the meantime, must
    // survive this, as the "ab" below confirms.
    EXPECT_TRUE(group.Remove("name"));
    EXPECT_FALSE(group.Remove("name"));
    EXPECT_TRUE(group.Add(Note('b'), "name"));
    group();
    EXPECT_EQ(calls, "ab");

    Signal signal;
    EXPECT_TRUE(signal.Add(Leave, "name"));
    signal.Clear();
    EXPECT_TRUE(signal.Add(Leave, "name")) << "names go with their group";
    EXPECT_TRUE(signal.Remove("name"));
}

TEST_F(Notification, SynchronousSubscribersComeFirstAndEachServiceGetsOneJob) {
    Signal signal(service);
    signal.Add(Note('a'));
    signal.Add(Note('b'), service);
    // Adds 's' only if nothing has been queued yet, which proves that it runs before the posting.
    signal.AddSynchronous([&] { calls += service->jobs.empty() ? 's' : '!'; });
    EXPECT_TRUE(signal());
    EXPECT_EQ(service->jobs.size(), 1u);
    service->RunAll();
    EXPECT_EQ(calls, "sab");
}

TEST_F(Notification, RemoveWithdrawsAQueuedCallbackButClearDoesNot) {
    Signal signal;
    const CallbackHandle handle = signal.Add(Note('a'), service);
    signal();
    signal.Remove(handle);
    // Only the fixture's pointer is left, so neither the signal nor the queued job still holds the
    // service.
    EXPECT_EQ(service.use_count(), 1);
    signal.Add(Note('b'), service);
    signal();
    signal.Clear();
    EXPECT_FALSE(signal());
    service->RunAll();
    EXPECT_EQ(calls, "b");
}

TEST_F(Notification, DestructorsMayComeBackToTheirOwner) {
    Signal signal;
    // 'd' is added only once the nested add and remove have returned, so each 'd' marks a
    // completed re-entry. Holding a non-recursive lock while destroying a callback would deadlock
    // here.
    const auto reenter = [&] { signal.Remove(signal.Add(Note('x'))), calls += 'd'; };
    signal.Remove(signal.Add(OnDestruction(reenter)));
    signal.Add(OnDestruction(reenter), "name");
    signal.Remove("name");
    signal.Add(OnDestruction(reenter));
    signal.Clear();

    auto owned = std::make_shared<ManualService>();
    owned->Post(OnDestruction(reenter), 0);
    // The signal receives the last reference, so removing the callback destroys the service, its
    // queued job and the guard inside that job.
    const CallbackHandle handle = signal.Add(Note('x'), std::move(owned));
    signal.Remove(handle);

    const auto collapser = Collapser::Create(service);
    collapser->Post(OnDestruction([&] { collapser->Post(Note('c')); }));
    // Replacing the pending callback destroys it, and its destructor posts 'c', which replaces 'x'
    // in turn.
    collapser->Post(Note('x'));
    service->RunAll();
    EXPECT_EQ(calls, "ddddc");
}

TEST_F(Notification, PostalCallbacksRunOnTheWorkerWithCopies) {
    const auto worker = std::make_shared<VAsioPostalService>("AsioPostalService", 0);
    VMultiCallbackPostal<void(int, const std::string&)> signal;
    signal.Add(
        [&](int number, const std::string& text) {
            calls = UtilsThreading::GetCurrentThreadName() + text + std::to_string(number);
        },
        worker);
    std::string text = " as fired ";
    signal(7, text);
    // The job is still queued, as the worker has no threads yet. It must hold its own copy of the
    // text to print the old value.
    text = "changed";
    EXPECT_TRUE(worker->Start(1));
    EXPECT_TRUE(worker->Stop());
    EXPECT_EQ(calls, "AsioPostalService0 as fired 7");
}

TEST_F(Notification, JobsDoNotOutliveTheirSignal) {
    const auto worker = std::make_shared<VAsioPostalService>("Worker", 1);
    auto signal = std::make_unique<Signal>();
    std::promise<void> started;
    signal->Add(Note('q'), service);
    signal->Add(
        [&] {
            started.set_value();
            Slowly('r')();
        },
        worker);
    (*signal)();
    // Without this wait the reset could withdraw 'r' before it began, leaving the string empty.
    started.get_future().wait();
    // Blocks until the running 'r' has finished, while the queued 'q' turns into a job that does
    // nothing.
    signal.reset();
    service->RunAll();
    EXPECT_EQ(calls, "r");
}

TEST_F(Notification, SubscribingAndRemovingInsideCallbacksIsSafeAcrossThreads) {
    const auto workers = std::make_shared<VAsioPostalService>("Worker", 2);
    Signal signal;
    std::atomic<int> count = 0;
    const auto churn = [&] {
        signal.Remove(signal.Add([] {}, workers));
        signal.Add(Leave);
        ++count;
    };
    signal.Add(churn);
    signal.Add(churn, workers);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            for (int n = 0; n < 200; ++n) signal();
        });
    }
    // Joins the firing threads first, so that nothing is posted after the stop below has drained
    // the queue.
    threads.clear();
    workers->Stop();
    // 3 threads x 200 firings x 2 subscriptions of churn = 1200.
    EXPECT_EQ(count, 1200);
}

TEST_F(Notification, ACollapserRunsOnlyTheLastOfABurst) {
    EXPECT_EQ(Collapser::Create(nullptr), nullptr);
    auto collapser = Collapser::Create(service);
    for (const char letter : {'a', 'b', 'c'}) collapser->Post(Note(letter), 42);
    EXPECT_EQ(service->lastReserved, 42);
    service->RunAll();

    collapser->Post(Note('x'));
    // An empty callback replaces 'x' and cancels it, and running the job does not throw.
    collapser->Post({});
    service->RunAll();

    // 'd' must still run after the test's only pointer to the collapser is gone. RunAll catches
    // nothing, so the exception has to be absorbed inside the posted job.
    collapser->Post([&] { collapser->Post(Note('d')), collapser.reset(), Leave(); });
    service->RunAll();
    EXPECT_EQ(calls, "cd");
}

TEST_F(Notification, AServiceDrainsOnStopAndKeepsJobsForTheNextStart) {
    const quarnel::test::LogCapture log;
    {
        VAsioPostalService worker("Worker", 1);
        EXPECT_FALSE(worker.Start(1));
        worker.Post(Note('a'));
        worker.Post([] { throw std::runtime_error("boom"); });
        worker.Post(Leave);
        worker.Post([&] { worker.Post(Note('b')); });
        EXPECT_TRUE(worker.Stop());
        EXPECT_FALSE(worker.Stop());
        worker.Post(Note('c'));
        // Starting with zero threads is refused, and the waiting 'c' stays queued for the next
        // start.
        EXPECT_FALSE(worker.Start(0));
        EXPECT_FALSE(worker.IsRunning());
        EXPECT_EQ(calls, "ab");
        EXPECT_TRUE(worker.Start(3));
        EXPECT_TRUE(worker.Stop());
        // Posted while stopped and never followed by a start, so the destructor discards it.
        worker.Post(Note('x'));
    }
    EXPECT_EQ(calls, "abc");
    // Exactly one entry: the runtime error is logged, the request to leave is not.
    EXPECT_THAT(log.texts(), testing::ElementsAre(testing::HasSubstr("boom")));
}

TEST_F(Notification, StartWaitsForAStopThatIsUnderWay) {
    VAsioPostalService worker("Worker", 1);
    worker.Post(Slowly('a'));
    worker.Post(Note('b'));
    const std::jthread stopper([&] { worker.Stop(); });
    while (worker.IsRunning()) std::this_thread::yield();
    // IsRunning turns false while the slow 'a' is still being drained, so Start has to block until
    // 'b' is done too.
    EXPECT_TRUE(worker.Start(1));
    EXPECT_EQ(calls, "ab");
}

TEST_F(Notification, DestructionWaitsForAJobThatIsStoppingTheService) {
    {
        VAsioPostalService workers("Worker", 2);
        workers.Post(Slowly('a'));
        // The second thread stops the service while the first is still inside 'a', so the
        // destructor has to wait for 'a'.
        workers.Post([&] { workers.Stop(); });
        while (workers.IsRunning()) std::this_thread::yield();
    }
    EXPECT_EQ(calls, "a");
}

TEST_F(Notification, AJobMayStopOrDestroyItsOwnService) {
    auto workers = std::make_shared<VAsioPostalService>("Worker", 3);
    std::promise<bool> stopped;
    workers->Post([&] { stopped.set_value(workers->Stop()); });
    EXPECT_TRUE(stopped.get_future().get());

    std::promise<void> released;
    // Shared with the job, so the promise outlives a set_value that is still returning when the
    // test's wait ends.
    const auto destroyed = std::make_shared<std::promise<void>>();
    auto done = destroyed->get_future();
    ASSERT_TRUE(workers->Start(3));
    workers->Post([&workers, go = released.get_future().share(), destroyed] {
        // Holds the job back until Post has returned, otherwise the service could be destroyed
        // during that call.
        go.wait();
        // Destroys the service from one of its own threads. The job uses its captures afterwards,
        // so it must outlive the service.
        workers.reset();
        destroyed->set_value();
    });
    released.set_value();
    done.wait();
}

}  // namespace
}  // namespace NotificationSystem
