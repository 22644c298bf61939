#pragma once

#include <exception>
#include <new>
#include <type_traits>

namespace quarnel::checks {

/// Gives what `work` returns or, if it throws, `failure`. Containers, OpenCV and other libraries
/// throw where they lack memory, and no exception may leave the SDK.
template <typename Work, typename Result>
Result guarded(Work work, Result failure) {
    try {
        return work();
    } catch (const std::exception&) {
        return failure;
    }
}

/// The same, telling a lack of memory from other failures.
template <typename Work, typename Result>
Result guarded(Work work, Result outOfMemory, Result failure) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return outOfMemory;
    } catch (const std::exception&) {
        return failure;
    }
}

/// The same with an empty or false result for a failure. Work without a result gives whether it
/// came to its end.
template <typename Work>
auto guarded(Work work) {
    using Result = std::invoke_result_t<Work>;
    if constexpr (std::is_void_v<Result>) {
        return guarded([&] { return work(), true; }, false);
    } else {
        return guarded(work, Result());
    }
}

}  // namespace quarnel::checks
