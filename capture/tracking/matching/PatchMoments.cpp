/*
 * Computes the five sums behind a patch correlation with Highway vector code. The part between the
 * namespace macros is compiled once per instruction set, and `MeasurePatches` calls the variant
 * that suits the processor at run time. The sums come back in the order a, b, aa, bb, ab, which
 * callers unpack by position.
 */
#include "capture/tracking/matching/PatchMoments.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
// `foreach_target.h` includes this path again for each target, so it must follow the file if that
// moves.
#define HWY_TARGET_INCLUDE "capture/tracking/matching/PatchMoments.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace Fenra::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

/// Goes down the patches in strips as wide as a vector.
std::array<double, 5> Measure(const ByteImage& first, const ByteImage& second) {
    // The cap keeps a vector no wider than the narrowest patch, so `width - lanes` below cannot be
    // negative.
    constexpr hn::CappedTag<std::int16_t, kNarrowestPatch> kPixels;
    constexpr hn::Rebind<std::uint8_t, decltype(kPixels)> kBytes;
    constexpr hn::Repartition<std::int32_t, decltype(kPixels)> kSums;
    // A strip of 16 pixels and 2048 rows sums to at most 16 * 2048 * 255 * 255 = 2130739200, just
    // below the signed limit of 2147483647. Twice the rows could overflow.
    constexpr int kMostRows = 1 << 11;  // in which a strip's squares add up within 32 bits
    const int lanes = static_cast<int>(hn::Lanes(kPixels)), width = first.width();
    const auto one = hn::Set(kPixels, 1);
    std::array<double, 5> moments{};
    for (int top = 0; top < first.height(); top += kMostRows) {
        const int bottom = std::min(first.height(), top + kMostRows);
        for (int left = 0; left < width; left += lanes) {
            // The last strip begins within the one before, whose pixels it leaves out.
            const int start = std::min(left, width - lanes);
            // True for the lanes that the strip before has counted, which are then zeroed. At
            // width 20 with 16 lanes the second strip starts at 4 and drops its first 12 pixels.
            const auto isCounted = hn::FirstN(kPixels, left - start);
            hn::Vec<decltype(kSums)> even[5], odd[5];
            for (int i = 0; i < 5; ++i) even[i] = odd[i] = hn::Zero(kSums);
            for (int y = top; y < bottom; ++y) {
                const auto load = [&](const ByteImage& patch) HWY_ATTR {
                    const auto bytes = hn::LoadU(kBytes, patch.row(y) + start);
                    return hn::IfThenZeroElse(isCounted, hn::PromoteTo(kPixels, bytes));
                };
                const auto a = load(first), b = load(second);
                const decltype(a) factors[5][2] = {{a, one}, {b, one}, {a, a}, {b, b}, {a, b}};
                for (int i = 0; i < 5; ++i) {
                    // How products are split between the two accumulators depends on the target;
                    // only their total is used.
                    even[i] = hn::ReorderWidenMulAccumulate(kSums, factors[i][0], factors[i][1],
                                                            even[i], odd[i]);
                }
            }
            for (int i = 0; i < 5; ++i) {
                moments[i] += hn::GetLane(hn::SumOfLanes(kSums, hn::Add(even[i], odd[i])));
            }
        }
    }
    return moments;
}

}  // namespace Fenra::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Fenra {

HWY_EXPORT(Measure);

std::array<double, 5> MeasurePatches(const ByteImage& first, const ByteImage& second) {
    return HWY_DYNAMIC_DISPATCH(Measure)(first, second);
}

}  // namespace Fenra
#endif
