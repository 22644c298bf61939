/*
 * Lets a stage run on real threads and keeps its messages and progress for a test to inspect.
 * `log` takes a lock, as bodies run by `forEach` may report at the same time; `setProgress` takes
 * none and has to be called from one thread at a time.
 */
#pragma once

#include <atomic>
#include <future>
#include <mutex>
#include <vector>

#include "core/src/vision/mosaic/still/stage/StageContext.h"

namespace quarnel::test {

/// Stands in for the mosaic engine, and records what a stage reports.
class TestStageContext : public vision::sim::StageContext {
public:
    // Counts down with each call: from 2, the first two calls return false and the third true.
    bool isAborted() const override { return --checksBeforeAbort < 0; }
    void log(Severity severity, const std::string&, const std::string&,
             const std::string& message) const override {
        const std::lock_guard lock(_mutex);
        (severity == Severity::Info ? infos : problems) += message + '\n';
    }
    void setProgress(double value) override { progress.push_back(value); }
    int getNumberOfThreads() const override { return threads; }

    void forEach(std::size_t count, const std::function<void(std::size_t)>& body) override {
        std::atomic<std::size_t> next = 0;
        std::vector<std::future<void>> workers(threads);
        for (std::future<void>& worker : workers) {
            // Workers draw from one counter, so no index runs twice and the order is not fixed.
            // `get` rethrows what a body throws.
            worker = std::async(std::launch::async, [&] {
                for (std::size_t index = next++; index < count; index = next++) body(index);
            });
        }
        for (std::future<void>& worker : workers) worker.get();
    }

    int threads = 3;
    mutable std::atomic<long> checksBeforeAbort = 1L << 60;
    /// One message a line.
    mutable std::string infos;
    mutable std::string problems;
    std::vector<double> progress;

private:
    mutable std::mutex _mutex;
};

}  // namespace quarnel::test
