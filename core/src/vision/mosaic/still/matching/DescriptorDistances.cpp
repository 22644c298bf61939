/*
 * Computes squared distances between byte descriptors with SIMD. Highway compiles `measure` once
 * for each instruction set, and `measureDistances` calls the one that suits the running processor.
 * Results follow the order of `others`, so `distances` needs room for as many.
 */
#include "core/src/vision/mosaic/still/matching/DescriptorDistances.h"

#undef HWY_TARGET_INCLUDE
// Highway includes the file again by this path, so the two must change together.
#define HWY_TARGET_INCLUDE "core/src/vision/mosaic/still/matching/DescriptorDistances.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::vision::sim::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

void measure(const tic_descriptor& descriptor, std::span<const tic_descriptor> others,
             int* distances) {
    constexpr hn::CappedTag<std::int16_t, 32> kShorts;
    constexpr hn::Repartition<std::int32_t, decltype(kShorts)> kSums;
    constexpr hn::Rebind<std::uint8_t, decltype(kShorts)> kBytes;
    for (const tic_descriptor& other : others) {
        auto even = hn::Zero(kSums), odd = even;
        // Whole vectors are read, so the descriptor length must be a multiple of the lane count,
        // which is at most 32.
        for (std::size_t i = 0; i < tic_descriptor_length; i += hn::Lanes(kShorts)) {
            const auto difference =
                hn::Sub(hn::PromoteTo(kShorts, hn::LoadU(kBytes, descriptor.data() + i)),
                        hn::PromoteTo(kShorts, hn::LoadU(kBytes, other.data() + i)));
            // Differences reach 255 and their squares 65025, too much for 16 signed bits, hence
            // the wider sums. How they are split between `even` and `odd` depends on the target;
            // only the total counts.
            even = hn::ReorderWidenMulAccumulate(kSums, difference, difference, even, odd);
        }
        *distances++ = hn::GetLane(hn::SumOfLanes(kSums, hn::Add(even, odd)));
    }
}

}  // namespace quarnel::vision::sim::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::vision::sim {

HWY_EXPORT(measure);

void measureDistances(const tic_descriptor& descriptor, std::span<const tic_descriptor> others,
                      int* distances) {
    HWY_DYNAMIC_DISPATCH(measure)(descriptor, others, distances);
}

}  // namespace quarnel::vision::sim
#endif
