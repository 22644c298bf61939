/*
 * Turns 64 coefficients into 8 x 8 samples with code that Highway compiles once per processor
 * target. A transform first packs the rows, two at a time, into 16-bit pairs, then combines these
 * into lines from the top and bottom towards the middle, and at last zeroes the block. The
 * constructor picks the kernels of the best target once, and later calls go through the stored
 * pointers. A block with only a first coefficient can skip both passes when it is added.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "core/src/codecs/mpeg2/video/kernels/IDCT.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "core/src/codecs/mpeg2/video/kernels/VectorIDCT.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::codecs::mpeg2::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// Both passes are matrix products made of one instruction, which multiplies pairs of 16-bit values
// and adds each pair's products. A lane is a column of the block throughout, so nothing is
// transposed, and every processor gives the same samples.

constexpr int kBasisBits = 15;
constexpr int kGuardBits = 4;  // of fraction, between the passes
constexpr int kRowShift = kBasisBits - kGuardBits;
constexpr int kColumnShift = kBasisBits + kGuardBits;

/// The weight of a frequency in sample `x`: cos((2x + 1) * frequency * pi / 16) / 2.
constexpr int basis(int frequency, int x) {
    constexpr int kCosines[] = {16384, 16069, 15137, 13623, 11585, 9102, 6270, 3196, 0};
    if (frequency == 0) return kCosines[4];
    // A full circle is 32 steps of pi / 16, and the cosine's symmetry lets nine values serve all
    // angles: frequency 3 in sample 2 gives 15, hence -kCosines[1], or -16069.
    const int turn = (2 * x + 1) * frequency % 32;
    const int angle = std::min(turn, 32 - turn);
    return angle <= 8 ? kCosines[angle] : -kCosines[16 - angle];
}

constexpr std::int32_t pairOf(int low, int high) {
    // The mask keeps the sign bits of a negative low half out of the high one: pairOf(-1, 2) is
    // 0x0002FFFF.
    return high << 16 | (low & 0xFFFF);
}

/// For the frequencies 2k and 2k + 1, their weights in each sample.
alignas(32) constexpr auto kRowWeights = [] {
    std::array<std::array<std::int32_t, 8>, 4> weights{};
    for (int k = 0; k < 4; ++k) {
        for (int x = 0; x < 8; ++x) weights[k][x] = pairOf(basis(2 * k, x), basis(2 * k + 1, x));
    }
    return weights;
}();

constexpr hn::CappedTag<std::int32_t, 8> kSums;
constexpr hn::Rebind<std::uint8_t, decltype(kSums)> kSamples;
using Sums = hn::Vec<decltype(kSums)>;

#if HWY_TARGET == HWY_SCALAR

HWY_INLINE Sums multiplyPairs(Sums a, Sums b) {
    const std::int32_t x = hn::GetLane(a), y = hn::GetLane(b);
    return hn::Set(kSums, std::int16_t(x) * std::int16_t(y) + (x >> 16) * (y >> 16));
}

#else

HWY_INLINE Sums multiplyPairs(Sums a, Sums b) {
    constexpr hn::Repartition<std::int16_t, decltype(kSums)> kWords;
    Sums spill = hn::Zero(kSums);
    // The products of a pair may be split between the result and `spill`, in a way that depends on
    // the target; RearrangeToOddPlusEven brings each pair's sum back to its own lane.
    const Sums sums = hn::ReorderWidenMulAccumulate(kSums, hn::BitCast(kWords, a),
                                                    hn::BitCast(kWords, b), hn::Zero(kSums), spill);
    return hn::RearrangeToOddPlusEven(sums, spill);
}

#endif

/// The columns from `x` on of one transformed row, rounded but not yet shifted.
HWY_INLINE Sums transformRow(const std::int16_t* row, std::size_t x) {
    Sums sum = hn::Set(kSums, 1 << (kRowShift - 1));
    for (int k = 0; k < 4; ++k) {
        std::int32_t pair;
        // On a little-endian processor the even frequency lands in the low half, as in
        // kRowWeights. All lanes get the same pair, since the columns share the row's
        // coefficients.
        std::memcpy(&pair, row + 2 * k, sizeof pair);
        sum =
            hn::Add(sum, multiplyPairs(hn::Set(kSums, pair), hn::Load(kSums, &kRowWeights[k][x])));
    }
    return sum;
}

/// Two transformed rows, paired for the column pass.
template <int Low, int High>
struct RowPair {
    Sums pairs;

    HWY_INLINE RowPair(const std::int16_t* block, std::size_t x) {
        const Sums low = hn::ShiftRight<kRowShift>(transformRow(block + 8 * Low, x));
        // Shifting left by 5 equals shifting right by 11 and then left by 16, which puts the
        // result straight into the high half; the mask below drops the fraction left under it.
        const Sums high = hn::ShiftLeft<16 - kRowShift>(transformRow(block + 8 * High, x));
        const Sums lowHalf = hn::Set(kSums, 0xFFFF);
        pairs = hn::Or(hn::And(lowHalf, low), hn::AndNot(lowHalf, high));
    }

    /// What both add to line `y`.
    HWY_INLINE Sums shareOf(int y) const {
        return multiplyPairs(pairs, hn::Set(kSums, pairOf(basis(Low, y), basis(High, y))));
    }
};

template <bool Add>
HWY_INLINE void storeLine(Sums samples, std::uint8_t* destination) {
    if (Add) samples = hn::Add(samples, hn::PromoteTo(kSums, hn::LoadU(kSamples, destination)));
    hn::StoreU(hn::DemoteTo(kSamples, samples), kSamples, destination);
}

template <bool Add>
void transform(std::int16_t* block, std::uint8_t* destination, int stride) {
    for (std::size_t x = 0; x < 8; x += hn::Lanes(kSums)) {
        const RowPair<0, 4> rows04(block, x);
        const RowPair<2, 6> rows26(block, x);
        const RowPair<1, 3> rows13(block, x);
        const RowPair<5, 7> rows57(block, x);
        // With block[0] = 64 alone, the row pass gives (64 * 11585 + 1024) >> 11 = 362 and this
        // one (362 * 11585 + 262144) >> 19 = 8, which is 64 / 8.
        const Sums rounding = hn::Set(kSums, 1 << (kColumnShift - 1));
#pragma GCC unroll 4
        for (int y = 0; y < 4; ++y) {
            // Even frequencies have the same weight in lines y and 7 - y, and odd ones the
            // opposite weight, so one set of shares gives two lines. The rounding sits in the even
            // half to reach both.
            const Sums even = hn::Add(hn::Add(rows04.shareOf(y), rounding), rows26.shareOf(y));
            const Sums odd = hn::Add(rows13.shareOf(y), rows57.shareOf(y));
            storeLine<Add>(hn::ShiftRight<kColumnShift>(hn::Add(even, odd)),
                           destination + y * stride + x);
            storeLine<Add>(hn::ShiftRight<kColumnShift>(hn::Sub(even, odd)),
                           destination + (7 - y) * stride + x);
        }
    }
    constexpr hn::CappedTag<std::int16_t, 16> kCoefficients;
#pragma GCC unroll 8
    // This waits for the column loop to end, since each turn of it reads all eight rows again.
    for (std::size_t i = 0; i < 64; i += hn::Lanes(kCoefficients)) {
        hn::StoreU(hn::Zero(kCoefficients), kCoefficients, block + i);
    }
}

void addFlat(int value, std::uint8_t* destination, int stride) {
    constexpr hn::CappedTag<std::uint8_t, 8> kLine;
    // At least one of the two is zero: -20 gives a rise of 0 and a fall of 20, and a sample of 10
    // ends at 0. Clamping to 255 loses nothing, as that already saturates any sample.
    const auto rise = hn::Set(kLine, std::clamp(value, 0, 255));
    const auto fall = hn::Set(kLine, std::clamp(-value, 0, 255));
    for (int y = 0; y < 8; ++y, destination += stride) {
        for (std::size_t x = 0; x < 8; x += hn::Lanes(kLine)) {
            const auto line = hn::LoadU(kLine, destination + x);
            hn::StoreU(hn::SaturatedSub(hn::SaturatedAdd(line, rise), fall), kLine,
                       destination + x);
        }
    }
}

}  // namespace

IntelIPPIDCT::Kernels transformKernels() {
    return {transform<false>, transform<true>, addFlat};
}

}  // namespace quarnel::codecs::mpeg2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::codecs::mpeg2 {

HWY_EXPORT(transformKernels);

IntelIPPIDCT::IntelIPPIDCT() : _kernels(HWY_DYNAMIC_DISPATCH(transformKernels)()) {}

bool IntelIPPIDCT::prepareScanTables(std::uint8_t*, std::uint8_t*) {
    return true;
}

void IntelIPPIDCT::transformCopy(std::int16_t* block, std::uint8_t* destination, int stride) {
    _kernels.copy(block, destination, stride);
}

void IntelIPPIDCT::transformAdd(int last, std::int16_t* block, std::uint8_t* destination,
                                int stride) {
    // A first coefficient of 99 is flat and adds (99 + 4) >> 3 = 12 everywhere; 100 lies half-way
    // and takes the full transform.
    if (isFlat(last, block)) {
        _kernels.addFlat(takeFlatValue(block), destination, stride);
    } else {
        _kernels.add(block, destination, stride);
    }
}

}  // namespace quarnel::codecs::mpeg2
#endif
