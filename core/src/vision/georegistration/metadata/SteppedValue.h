#pragma once

#include <cstdint>
#include <deque>

namespace quarnel::vision {

/// A value that changes smoothly, but may be known only in steps, as from text or short integers.
/// Times are in microseconds, and rise.
class SteppedValue {
public:
    void push(std::uint64_t time, double value);
    /// Whether values that repeat mostly change by the smallest step. One that is held between rare
    /// measurements changes by more or less each time.
    bool isRounded() const;
    /// What a rounded value was at the time of a record: half-way to the neighbouring one where it
    /// changes. One that does not repeat stays as it is.
    double valueAt(std::uint64_t time) const;
    /// The last step before `time` stays.
    void discardBefore(std::uint64_t time);
    void clear() { _steps.clear(); }

private:
    /// From its first record to its last.
    struct Step {
        std::uint64_t first, last;
        double value;
    };
    double shiftTowards(const Step& neighbour, const Step& step, std::uint64_t time) const;

    std::deque<Step> _steps;
};

}  // namespace quarnel::vision
