#pragma once

#include <cstddef>
#include <functional>

namespace quarnel::vision::sim {

using LoopBody = std::function<void(std::size_t index)>;
/// Calls a body for every index below a count, perhaps on several threads, and waits. It may drop
/// calls once the job is aborted.
using ParallelLoop = std::function<void(std::size_t count, const LoopBody& body)>;

inline void runInOrder(std::size_t count, const LoopBody& body) {
    for (std::size_t index = 0; index < count; ++index) body(index);
}

}  // namespace quarnel::vision::sim
