/*
 * Lets one loop serve integer and float pixels: it adds in the type from `sum_type`, then calls
 * `shifted`, whose overload for that sum drops the low bits or, for float, does nothing.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <type_traits>

// The arithmetic that the image operations share.
namespace tip_detail {

/// Integers are summed unsigned, so that overflow wraps.
template <class Tap>
using sum_type = std::conditional_t<std::is_integral_v<Tap>, std::uint32_t, float>;

// The cast comes before the shift so that the sign survives: 2^32 - 12 is read as -12 and shifts
// by 1 to -6.
inline std::int32_t shifted(std::uint32_t sum, int shift) {
    return static_cast<std::int32_t>(sum) >> shift;
}

inline std::uint16_t shifted(std::uint16_t sum, int shift) {
    return static_cast<std::uint16_t>(sum >> shift);
}

inline float shifted(float sum, int /*shift*/) {
    return sum;
}

inline void require(bool condition, const char* complaint) {
    if (!condition) throw std::invalid_argument(complaint);
}

inline void check_shift(int shift) {
    require(shift >= 0 && shift < 32, "tip_ops: a shift lies in 0..31");
}

inline int kernel_radius(std::size_t taps) {
    require(taps % 2 == 1, "tip_ops: a kernel has an odd number of taps");
    return static_cast<int>(taps / 2);
}

}  // namespace tip_detail
