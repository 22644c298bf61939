/*
 * Two vector kernels, a matrix product and a windowed sum rounded to 16 bits. Highway's
 * foreach_target includes this source again for further targets, so both are compiled once per
 * instruction set, each in its own namespace. combineRows and applyWindow sit in the part compiled
 * once and pick the version for the processor at run time.
 */
#include "core/src/codecs/mpeg2/audio/FilterKernels.h"

#undef HWY_TARGET_INCLUDE
// Has to name this very source, or the kernels are not compiled for the other targets.
#define HWY_TARGET_INCLUDE "core/src/codecs/mpeg2/audio/FilterKernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::codecs::mpeg2::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// At most 8 doubles make 64 bytes, the alignment of SubbandSamples, which the aligned loads and
// stores rely on. The lane count also divides 32 evenly.
constexpr hn::CappedTag<double, 8> kDoubles;
constexpr std::size_t kLanes = hn::MaxLanes(kDoubles);
/// A row stays in registers while it is summed.
constexpr std::size_t kVectors = kSubbands / kLanes;
using Row = hn::Vec<decltype(kDoubles)>[kVectors];

HWY_INLINE auto load(const SubbandSamples& row, std::size_t vector) {
    return hn::Load(kDoubles, &row[vector * kLanes]);
}

}  // namespace

void combine(const double* weights, std::span<const SubbandSamples> rows,
             std::span<SubbandSamples> sums) {
    // Each sum takes the next rows.size() weights, so 4 rows and 2 sums use 8. A sum is stored
    // before the next is computed, so sums must not overlap rows.
    for (SubbandSamples& result : sums) {
        Row sum;
        for (auto& part : sum) part = hn::Zero(kDoubles);
        for (const SubbandSamples& row : rows) {
            const auto weight = hn::Set(kDoubles, *weights++);
            for (std::size_t v = 0; v < kVectors; ++v) {
                sum[v] = hn::MulAdd(weight, load(row, v), sum[v]);
            }
        }
        for (std::size_t v = 0; v < kVectors; ++v) hn::Store(sum[v], kDoubles, &result[v * kLanes]);
    }
}

void window(std::span<const SubbandSamples> weights, const SubbandSamples* const* values,
            std::int16_t* sound, std::size_t stride) {
    Row sum;
    for (auto& part : sum) part = hn::Zero(kDoubles);
    for (const SubbandSamples& weight : weights) {
        // Steps one pointer per row of weights, so values needs as many pointers as weights has
        // rows.
        const SubbandSamples& row = **values++;
        for (std::size_t v = 0; v < kVectors; ++v) {
            sum[v] = hn::MulAdd(load(weight, v), load(row, v), sum[v]);
        }
    }

    constexpr hn::Rebind<std::int32_t, decltype(kDoubles)> kIntegers;
    std::int32_t whole[kSubbands];
    for (std::size_t v = 0; v < kVectors; ++v) {
        // The conversion below cuts off the fraction, so a half is added with the sum's own sign:
        // 2.5 becomes 3 and -2.5 becomes -3.
        const auto rounded = hn::Add(sum[v], hn::CopySignToAbs(hn::Set(kDoubles, 0.5), sum[v]));
        // Limits before narrowing, so a sum of 40000 gives 32767 instead of wrapping.
        const auto limited =
            hn::Min(hn::Max(rounded, hn::Set(kDoubles, -32768)), hn::Set(kDoubles, 32767));
        hn::StoreU(hn::DemoteTo(kIntegers, limited), kIntegers, &whole[v * kLanes]);
    }
    for (std::size_t i = 0; i < kSubbands; ++i) {
        sound[i * stride] = static_cast<std::int16_t>(whole[i]);
    }
}

}  // namespace quarnel::codecs::mpeg2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::codecs::mpeg2 {

// Builds the table of compiled versions from which the dispatch below chooses.
HWY_EXPORT(combine);
HWY_EXPORT(window);

void combineRows(const double* weights, std::span<const SubbandSamples> rows,
                 std::span<SubbandSamples> sums) {
    HWY_DYNAMIC_DISPATCH(combine)(weights, rows, sums);
}

void applyWindow(std::span<const SubbandSamples> weights, const SubbandSamples* const* values,
                 std::int16_t* sound, std::size_t stride) {
    HWY_DYNAMIC_DISPATCH(window)(weights, values, sound, stride);
}

}  // namespace quarnel::codecs::mpeg2
#endif
