#include "capture/tracking/matching/PatchMoments.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "capture/tracking/matching/PatchMoments.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace Fenra::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::CappedTag<std::int16_t, kNarrowestPatch> kPixels;
constexpr hn::Repartition<std::int32_t, decltype(kPixels)> kSums;
using Pixels = hn::Vec<decltype(kPixels)>;

/// A sum of products.
struct VTotal {
    HWY_INLINE void Add(Pixels x, Pixels y) {
        even = hn::ReorderWidenMulAccumulate(kSums, x, y, even, odd);
    }
    HWY_INLINE double Get() const { return hn::GetLane(hn::SumOfLanes(kSums, hn::Add(even, odd))); }

    hn::Vec<decltype(kSums)> even, odd;
};

/// Goes down the patches in strips as wide as a vector.
VPatchMoments Measure(const ByteImage& first, const ByteImage& second) {
    constexpr int kMostRows = 1 << 11;  // in which a strip's squares add up within 32 bits
    const int lanes = static_cast<int>(hn::Lanes(kPixels)), width = first.width();
    const Pixels one = hn::Set(kPixels, 1);
    const VTotal none{hn::Zero(kSums), hn::Zero(kSums)};
    VPatchMoments moments;
    for (int top = 0; top < first.height(); top += kMostRows) {
        const int bottom = std::min(first.height(), top + kMostRows);
        for (int left = 0; left < width; left += lanes) {
            // The last strip begins within the one before.
            const int start = std::min(left, width - lanes);
            const auto isCounted = hn::FirstN(kPixels, left - start);
            VTotal a = none, b = none, aa = none, bb = none, ab = none;
            for (int y = top; y < bottom; ++y) {
                const auto load = [&](const ByteImage& patch) HWY_ATTR {
                    constexpr hn::Rebind<std::uint8_t, decltype(kPixels)> kBytes;
                    const auto bytes = hn::LoadU(kBytes, patch.row(y) + start);
                    return hn::IfThenZeroElse(isCounted, hn::PromoteTo(kPixels, bytes));
                };
                const Pixels p = load(first), q = load(second);
                a.Add(p, one);
                b.Add(q, one);
                aa.Add(p, p);
                bb.Add(q, q);
                ab.Add(p, q);
            }
            moments.a += a.Get();
            moments.b += b.Get();
            moments.aa += aa.Get();
            moments.bb += bb.Get();
            moments.ab += ab.Get();
        }
    }
    return moments;
}

}  // namespace
}  // namespace Fenra::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Fenra {

HWY_EXPORT(Measure);

VPatchMoments MeasurePatches(const ByteImage& first, const ByteImage& second) {
    return HWY_DYNAMIC_DISPATCH(Measure)(first, second);
}

}  // namespace Fenra
#endif
