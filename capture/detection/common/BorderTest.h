#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace Blob {

/// The side of the window that every detector slides over an image, and its middle.
inline constexpr int kWindowSide = 11;
inline constexpr int kWindowCentre = 5;

struct WindowOffset {
    int x;
    int y;
};

/// The 40 pixels of a window's outermost ring, in five groups that each go all the way round.
inline constexpr auto kBorderGroups = [] {
    std::array<std::array<WindowOffset, 8>, 5> groups{};
    groups[0] = {{{0, 0}, {10, 0}, {0, 10}, {10, 10}, {5, 0}, {0, 5}, {10, 5}, {5, 10}}};
    for (int k = 1; k <= 4; ++k) {
        const int m = 10 - k;
        groups[k] = {{{k, 0}, {m, 0}, {0, k}, {0, m}, {k, 10}, {m, 10}, {10, k}, {10, m}}};
    }
    return groups;
}();

/// The cheap first test of a window: does its centre pixel stand out from its border?
struct BorderTest {
    bool darkCentre = true;
    /// A border pixel fails unless it differs from the centre, the right way, by more than this.
    std::uint8_t margin = 0;
    std::uint8_t allowedPerGroup = 8;
    std::uint8_t allowedInAll = 40;

    /// Tests the `count` windows whose top-left pixels are `row[0]` to `row[count - 1]`, and
    /// replaces `columns` by those that pass, in ascending order.
    void ScanRow(const std::uint8_t* row, std::ptrdiff_t rowStep, int count,
                 std::vector<int>& columns) const;

    /// The failing border pixels of one window.
    int CountFailures(const std::uint8_t* topLeft, std::ptrdiff_t rowStep) const;
};

}  // namespace Blob
