#pragma once

#include <algorithm>
#include <climits>

namespace quarnel {

static_assert(sizeof(long) == sizeof(long long), "both travel as eight bytes");

/// The most that the `int` result of one transfer can report.
constexpr unsigned int kLargestTransfer = INT_MAX;

template <class Byte, class Step>
bool transferAll(Byte* data, unsigned int length, Step step) {
    while (length > 0) {
        const int moved = step(data, std::min(length, kLargestTransfer));
        if (moved < 0 || static_cast<unsigned int>(moved) > length) return false;
        data += moved;
        length -= static_cast<unsigned int>(moved);
    }
    return true;
}

}  // namespace quarnel
