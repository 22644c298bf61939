/*
 * Times two pieces of work against each other on a clock that never jumps back, and prints the
 * outcome as one line. The work runs on the calling thread, and an exception from it ends the
 * comparison.
 */
#include "benchmarks/support/Bench.h"

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>

namespace quarnel::bench {

double seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

Timing compare(const std::function<void()>& ours, const std::function<void()>& peer, int rounds) {
    // This is the first round, so the work runs once even if `rounds` is 0.
    Timing best{seconds(ours), seconds(peer)};
    for (int round = 1; round < rounds; ++round) {
        best = {std::min(best.ours, seconds(ours)), std::min(best.peer, seconds(peer))};
    }
    return best;
}

void report(std::string_view name, double ratio, const char* details, ...) {
    std::printf("%.*s ratio=%.2f (", static_cast<int>(name.size()), name.data(), ratio);
    std::va_list arguments;
    va_start(arguments, details);
    std::vprintf(details, arguments);
    va_end(arguments);
    std::puts(")");
}

}  // namespace quarnel::bench
