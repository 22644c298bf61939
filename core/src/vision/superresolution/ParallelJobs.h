#pragma once

#include <cstddef>
#include <functional>

namespace quarnel::vision {

/// Runs `job(0)` to `job(count - 1)` on a pool of up to `threads` workers, and returns when all
/// have ended. What the first failing job threw is then thrown again.
void runParallelJobs(std::size_t count, unsigned int threads,
                     const std::function<void(std::size_t)>& job);

}  // namespace quarnel::vision
