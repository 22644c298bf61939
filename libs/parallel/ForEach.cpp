/*
 * Runs an indexed loop on several threads that draw their indices from one shared counter, so that
 * slow calls do not hold up the rest. The caller works like the others, then waits for them, and
 * it alone reports progress. While a worker runs, it holds a ThreadShare, which caps the loops
 * that its body starts in turn.
 */
#include "libs/parallel/ForEach.h"

#include <algorithm>
#include <future>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace quarnel::parallel {
namespace {

/// 0 on a thread that shares the cores with no other.
thread_local std::size_t ownShare = 0;

}  // namespace

std::size_t availableThreads() {
    static const std::size_t cores = std::max(1u, std::thread::hardware_concurrency());
    return ownShare != 0 ? ownShare : cores;
}

// Eight threads split 3 ways give 2 each. The minimum is 1 because 0 stands for a thread that
// shares with none.
ThreadShare::ThreadShare(std::size_t threads, std::size_t ways)
    : _previous(std::exchange(ownShare, std::max<std::size_t>(1, threads / ways))) {}

ThreadShare::~ThreadShare() {
    ownShare = _previous;
}

void forEach(std::size_t count, std::size_t threads, const LoopBody& body, const Watch& watch) {
    if (count == 0) return;
    if (ownShare != 0) threads = std::min(threads, ownShare);
    const std::size_t workers = std::clamp<std::size_t>(threads, 1, count);
    std::atomic<std::size_t> next = 0;
    std::atomic<std::size_t> finished = 0;
    const auto report = [&] {
        if (watch.report) watch.report(static_cast<double>(finished) / static_cast<double>(count));
    };
    const auto work = [&](bool isCaller) {
        const ThreadShare share(threads, workers);
        try {
            for (std::size_t index = next++; index < count; index = next++) {
                if (watch.isAborted && *watch.isAborted) return;
                body(index);
                ++finished;
                if (isCaller) report();
            }
        } catch (...) {
            // Leaves no index to draw, so the other workers stop after their current call.
            next = count;
            throw;
        }
    };

    // These futures wait for their threads when they are destroyed, also by an exception.
    std::vector<std::future<void>> others;
    try {
        while (others.size() + 1 < workers) {
            others.push_back(std::async(std::launch::async, work, false));
        }
    } catch (const std::system_error&) {
        // The threads that could be started do all the work.
    }
    work(true);
    for (std::future<void>& other : others) other.get();
    // The caller may run out of indices while others still work, so its own last report can fall
    // short of 1.
    if (workers > 1) report();
}

}  // namespace quarnel::parallel
