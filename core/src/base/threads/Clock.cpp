/*
 * Counts milliseconds on a clock that setting the time does not move; the count wraps after about
 * 49.7 days.
 */
#include "quarnel/base/Clock.h"

#include <chrono>

namespace quarnel {

namespace {

std::chrono::milliseconds sinceStart() {
    using std::chrono::steady_clock;
    static const auto start = steady_clock::now();
    return std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start);
}

// Fixes the start at load instead of at the first request.
[[maybe_unused]] const auto kStartedAtLoad = sinceStart();

}  // namespace

unsigned int Clock::getTicks() {
    return static_cast<unsigned int>(sinceStart().count());
}

}  // namespace quarnel
