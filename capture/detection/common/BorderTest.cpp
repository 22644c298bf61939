#include "capture/detection/common/BorderTest.h"

#include <bit>
#include <cstring>

namespace Blob {
namespace {

// Sixteen neighbouring windows are tested at once, in the vectors that every 64-bit processor has.
// Nearly all fall at the first group, so wider ones would gain little.
constexpr int kLanes = 16;
using Lanes = std::uint8_t __attribute__((vector_size(kLanes)));

Lanes Load(const std::uint8_t* pixels) {
    Lanes lanes;
    std::memcpy(&lanes, pixels, sizeof lanes);
    return lanes;
}

/// 255 in the lanes where a <= b, and 0 in the others.
Lanes AtMost(Lanes a, Lanes b) {
    return std::bit_cast<Lanes>(a <= b);
}

bool Any(Lanes lanes) {
    const auto halves = std::bit_cast<std::array<std::uint64_t, 2>>(lanes);
    return (halves[0] | halves[1]) != 0;
}

/// Non-zero for the windows that pass. Bright centres are made dark by inverting every pixel.
inline Lanes TestWindows(const BorderTest& test, const std::uint8_t* topLeft,
                         std::ptrdiff_t rowStep) {
    const Lanes zero{};
    const Lanes invert = test.darkCentre ? zero : ~zero;
    const Lanes centre = Load(topLeft + kWindowCentre * rowStep + kWindowCentre) ^ invert;
    const Lanes raised = centre + test.margin;
    const Lanes limit = raised | ~AtMost(centre, raised);  // saturates at 255

    Lanes passing = ~zero;
    Lanes total = zero;
#pragma GCC unroll 5
    for (const auto& group : kBorderGroups) {
        Lanes failures = zero;
#pragma GCC unroll 8
        for (const auto [x, y] : group) {
            failures -= AtMost(Load(topLeft + y * rowStep + x) ^ invert, limit);
        }
        total += failures;
        passing &=
            AtMost(failures, zero + test.allowedPerGroup) & AtMost(total, zero + test.allowedInAll);
        if (!Any(passing)) break;
    }
    return passing;
}

void AppendPassing(Lanes passing, int firstColumn, int count, std::vector<int>& columns) {
    if (!Any(passing)) return;
    for (int lane = 0; lane < count; ++lane) {
        if (passing[lane]) columns.push_back(firstColumn + lane);
    }
}

}  // namespace

void BorderTest::ScanRow(const std::uint8_t* row, std::ptrdiff_t rowStep, int count,
                         std::vector<int>& columns) const {
    columns.clear();
    const BorderTest test = *this;
    int x = 0;
    for (; x + kLanes <= count; x += kLanes) {
        AppendPassing(TestWindows(test, row + x, rowStep), x, kLanes, columns);
    }
    if (x >= count) return;

    // The last windows are copied out, so that no load reaches past the image.
    constexpr int kTailStep = kLanes + kWindowSide;
    std::array<std::uint8_t, kTailStep * kWindowSide> tail{};
    for (int y = 0; y < kWindowSide; ++y) {
        std::memcpy(&tail[y * kTailStep], row + y * rowStep + x, count - x + kWindowSide - 1);
    }
    AppendPassing(TestWindows(test, tail.data(), kTailStep), x, count - x, columns);
}

int BorderTest::CountFailures(const std::uint8_t* topLeft, std::ptrdiff_t rowStep) const {
    const int centre = topLeft[kWindowCentre * rowStep + kWindowCentre];
    int failures = 0;
    for (const auto& group : kBorderGroups) {
        for (const auto [x, y] : group) {
            const int difference = topLeft[y * rowStep + x] - centre;
            failures += (darkCentre ? difference : -difference) <= margin;
        }
    }
    return failures;
}

}  // namespace Blob
