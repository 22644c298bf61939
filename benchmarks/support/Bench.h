#pragma once

#include <functional>
#include <string_view>

namespace quarnel::bench {

/// Wall-clock seconds that one call of `work` takes.
double seconds(const std::function<void()>& work);

/// The best time of each side, in seconds.
struct Timing {
    double ours;
    double peer;

    /// Above 1 where we are faster.
    double ratio() const { return peer / ours; }
};

/// Runs both sides in turn, so that a passing load on the machine meets them alike.
Timing compare(const std::function<void()>& ours, const std::function<void()>& peer,
               int rounds = 5);

/// Prints "NAME ratio=R (details)"; `details` is a printf format.
[[gnu::format(printf, 3, 4)]] void report(std::string_view name, double ratio, const char* details,
                                          ...);

/// Keeps the compiler from dropping the work that made `value`.
template <class T>
void keep(const T& value) {
    asm volatile("" : : "g"(&value) : "memory");
}

}  // namespace quarnel::bench
