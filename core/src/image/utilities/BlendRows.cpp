/*
 * Blends rows of four-byte pixels with Highway, which compiles the middle part of the file once
 * per instruction set. The entry point, compiled once, picks the variant that suits the running
 * processor. That variant turns the operation into a pair of shares, then handles whole vectors
 * and finally the leftover pixels one by one, with the same arithmetic for both. The operation
 * must be a valid index into the rule table, since nothing here checks it.
 */
#include "core/src/image/utilities/BlendRows.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it must go on naming this
// very file.
#define HWY_TARGET_INCLUDE "core/src/image/utilities/BlendRows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::blending::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

/// An image's share in a Porter-Duff operation, out of 255: `base` plus `slope` times the other
/// image's alpha.
struct Share {
    float base;
    float slope;
};

// With the other image's alpha at 100, kInsideOther gives 100 and kOutsideOther gives 155.
constexpr Share kNone{0, 0}, kAll{255, 0}, kInsideOther{0, 1}, kOutsideOther{255, -1};

struct Rule {
    Share first;
    Share second;
};

// Indexed directly by the operation, so the order must follow the enumeration.
constexpr Rule kRules[] = {
    {kAll, kOutsideOther},           // OVER
    {kInsideOther, kNone},           // IN
    {kOutsideOther, kNone},          // OUT
    {kInsideOther, kOutsideOther},   // ATOP
    {kOutsideOther, kOutsideOther},  // XOR
};

/// Blends a vector of pixels. No sum exceeds 255^3, which a float holds exactly.
template <class Words>
HWY_INLINE void blendPixels(Words words, std::uint8_t* out, const std::uint8_t* first,
                            const std::uint8_t* second, const Rule& rule) {
    const hn::Rebind<float, Words> floats;
    constexpr std::size_t kBytes = 4 * hn::MaxLanes(Words());
    std::int32_t pixels[3][kBytes / 4];
    // Both inputs are read in full before anything is stored, which is what allows `out` to be one
    // of them.
    hwy::CopyBytes<kBytes>(first, pixels[0]);
    hwy::CopyBytes<kBytes>(second, pixels[1]);
    const auto a = hn::LoadU(words, pixels[0]);
    const auto b = hn::LoadU(words, pixels[1]);

    const auto channel = [&](auto values, int index) HWY_ATTR {
        // The lanes are signed, so the shift drags copies of the sign bit down when alpha is 128
        // or more; the mask removes them.
        return hn::ConvertTo(floats,
                             hn::And(hn::ShiftRightSame(values, 8 * index), hn::Set(words, 255)));
    };
    const auto weight = [&](auto own, auto other, Share share) HWY_ATTR {
        // The image's own alpha times its share, at most 255 * 255. Alpha is thus already part of
        // the weight.
        return hn::Mul(channel(own, 3), hn::MulAdd(channel(other, 3), hn::Set(floats, share.slope),
                                                   hn::Set(floats, share.base)));
    };
    const auto weightA = weight(a, b, rule.first);
    const auto weightB = weight(b, a, rule.second);

    // This reciprocal gives the exact quotient, rounded down, for every such sum.
    const auto scale = hn::Set(floats, 1.0f / (255 * 255));
    // For OVER, take value 200 with alpha 128 over value 100 with alpha 255. The weights are 128 *
    // 255 = 32640 and 255 * 127 = 32385, the sum is 9766500, and dividing by 65025 gives 150.
    const auto mix = [&](auto valueA, auto valueB, int index) HWY_ATTR {
        const auto sum = hn::MulAdd(valueA, weightA, hn::Mul(valueB, weightB));
        return hn::ShiftLeftSame(hn::ConvertTo(words, hn::Mul(sum, scale)), 8 * index);
    };
    // Alpha goes through the same formula with 255 as its value, because the weights already hold
    // each image's alpha.
    auto result = mix(hn::Set(floats, 255), hn::Set(floats, 255), 3);
    for (int index = 0; index < 3; ++index) {
        result = hn::Or(result, mix(channel(a, index), channel(b, index), index));
    }
    hn::StoreU(result, words, pixels[2]);
    hwy::CopyBytes<kBytes>(pixels[2], out);
}

}  // namespace

void blend(std::uint8_t* out, const std::uint8_t* first, const std::uint8_t* second,
           std::size_t count, Image::AlphaBlendOperationEnum operation) {
    constexpr hn::ScalableTag<std::int32_t> kMany;
    constexpr std::size_t kStep = 4 * hn::MaxLanes(kMany);
    const Rule rule = kRules[operation];
    std::size_t at = 0;
    // Counts in bytes. With four lanes a step is 16 bytes, so a row of 7 pixels takes one vector
    // pass and three single ones.
    for (; at + kStep <= 4 * count; at += kStep) {
        blendPixels(kMany, out + at, first + at, second + at, rule);
    }
    for (; at < 4 * count; at += 4) {
        blendPixels(hn::CappedTag<std::int32_t, 1>(), out + at, first + at, second + at, rule);
    }
}

}  // namespace quarnel::blending::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::blending {

HWY_EXPORT(blend);

void blendRow(std::uint8_t* out, const std::uint8_t* first, const std::uint8_t* second,
              std::size_t count, Image::AlphaBlendOperationEnum operation) {
    HWY_DYNAMIC_DISPATCH(blend)(out, first, second, count, operation);
}

}  // namespace quarnel::blending
#endif
