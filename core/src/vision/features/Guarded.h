#pragma once

#include <exception>

namespace quarnel::vision {

/// Gives what `work` returns, or `failure` if it throws, as containers and OpenCV do when they lack
/// memory.
template <typename Work, typename Result = bool>
Result guarded(Work work, Result failure = false) {
    try {
        return work();
    } catch (const std::exception&) {
        return failure;
    }
}

}  // namespace quarnel::vision
