#include "capture/detection/common/ParallelFor.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <thread>
#include <utility>
#include <vector>

namespace Blob {
namespace {

/// 0 on a thread that shares the cores with no other.
thread_local std::size_t t_Share = 0;

}  // namespace

std::size_t AvailableThreads() {
    static const std::size_t cores = std::max(1u, std::thread::hardware_concurrency());
    return t_Share != 0 ? t_Share : cores;
}

ThreadShare::ThreadShare(std::size_t threads, std::size_t ways)
    : m_Previous(std::exchange(t_Share, std::max<std::size_t>(1, threads / ways))) {}

ThreadShare::~ThreadShare() {
    t_Share = m_Previous;
}

void ParallelFor(std::size_t count, bool parallel, const LoopBody& body) {
    if (count == 0) return;
    const std::size_t available = AvailableThreads();
    const std::size_t workers = parallel ? std::min(count, available) : 1;
    std::atomic<std::size_t> next = 0;
    const auto work = [&](std::size_t worker) {
        const ThreadShare share(available, workers);
        for (std::size_t index = next++; index < count; index = next++) body(index, worker);
    };

    // These futures wait for their threads when they are destroyed, also by an exception.
    std::vector<std::future<void>> others;
    for (std::size_t worker = 1; worker < workers; ++worker) {
        others.push_back(std::async(std::launch::async, work, worker));
    }
    work(0);
    for (std::future<void>& other : others) other.get();
}

}  // namespace Blob
