/*
 * Wraps each job in a packaged task, whose future keeps what the job throws from escaping on a
 * worker, and runs on the calling thread whatever the pool does not take.
 */
#include "core/src/vision/superresolution/ParallelJobs.h"

#include <algorithm>
#include <future>
#include <vector>

#include "quarnel/base/ThreadPool.h"

namespace quarnel::vision {
namespace {

struct Task : ThreadTask {
    void run() override { work(); }

    std::packaged_task<void()> work;
};

}  // namespace

void runParallelJobs(std::size_t count, unsigned int threads,
                     const std::function<void(std::size_t)>& job) {
    std::vector<Task> tasks(count);
    std::vector<std::future<void>> outcomes;
    for (std::size_t i = 0; i < count; ++i) {
        tasks[i].work = std::packaged_task<void()>([&job, i] { job(i); });
        outcomes.push_back(tasks[i].work.get_future());
    }
    {
        ThreadPool pool;
        const auto workers = static_cast<unsigned int>(std::min<std::size_t>(threads, count));
        const bool hasWorkers = workers > 0 && pool.start(workers, workers);
        for (Task& task : tasks) {
            if (!hasWorkers || !pool.add(&task, /*force*/ true)) task.run();
        }
        // Waits for all before any get may throw, because unwinding would destroy tasks that
        // workers are still using.
        for (const auto& outcome : outcomes) outcome.wait();
    }
    for (auto& outcome : outcomes) outcome.get();
}

}  // namespace quarnel::vision
