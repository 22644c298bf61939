/*
 * Predicts a block in vertical strips one vector wide, and forms half samples from byte averages,
 * with a correction where averaging twice would round up twice. When it interpolates vertically, a
 * strip carries the line above along instead of loading it again. The kernels of the best target
 * reach the base class through its protected constructor, after which calls need no further
 * dispatch.
 */
#include "core/src/codecs/mpeg2/video/kernels/MotionCompensator.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "core/src/codecs/mpeg2/video/kernels/VectorMotionCompensator.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::codecs::mpeg2::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

template <bool Average, int Width, int Case>
class VectorBlock {
public:
    static void predict(std::uint8_t* to, const std::uint8_t* from, int stride, int rows) {
        for (std::size_t x = 0; x < Width; x += hn::Lanes(kTag)) {
            // With a constant count the lines are unrolled, and no loop exit is mispredicted.
            if (rows == Width) [[likely]] {
                predictColumns(to + x, from + x, stride, Width);
            } else {
                predictColumns(to + x, from + x, stride, rows);
            }
        }
    }

private:
    static constexpr bool kHalfX = Case & MotionCompensator::kHalfX;
    static constexpr bool kHalfY = Case & MotionCompensator::kHalfY;
    static constexpr hn::CappedTag<std::uint8_t, Width> kTag{};
    using Samples = hn::Vec<decltype(kTag)>;

    /// One line, interpolated horizontally.
    struct Line {
        Samples mean;
        Samples roundedUp;  ///< In the lowest bit.
    };

    static HWY_INLINE Line loadLine(const std::uint8_t* from) {
        const Samples left = hn::LoadU(kTag, from);
        if (!kHalfX) return {left, hn::Zero(kTag)};
        const Samples right = hn::LoadU(kTag, from + 1);
        // The lowest bit of the XOR is set where left + right is odd, which is where AverageRound
        // has rounded up.
        return {hn::AverageRound(left, right), hn::Xor(left, right)};
    }

    /// A mean of two means is one too high where it rounds up and either of them has too.
    static HWY_INLINE Samples between(const Line& upper, const Line& lower) {
        const Samples mean = hn::AverageRound(upper.mean, lower.mean);
        if (!kHalfX) return mean;
        // For 0 and 1 above 0 and 0, the means are 1 and 0 and their mean is 1, but (0 + 1 + 0 + 0
        // + 2) >> 2 is 0, so 1 comes off.
        const Samples excess =
            hn::And(hn::Or(upper.roundedUp, lower.roundedUp), hn::Xor(upper.mean, lower.mean));
        return hn::Sub(mean, hn::And(excess, hn::Set(kTag, 1)));
    }

    static HWY_INLINE void predictColumns(std::uint8_t* to, const std::uint8_t* from,
                                          std::ptrdiff_t stride, int rows) {
        Line upper = loadLine(from);
        // From here on the loop reads the lower line of each pair, hence rows + 1 lines in all;
        // without a vertical half sample it reads the predicted lines themselves.
        if (kHalfY) from += stride;
#pragma GCC unroll 16
        for (int y = 0; y < rows; ++y, to += stride, from += stride) {
            const Line line = loadLine(from);
            Samples samples = kHalfY ? between(upper, line) : line.mean;
            if (Average) samples = hn::AverageRound(samples, hn::LoadU(kTag, to));
            hn::StoreU(samples, kTag, to);
            upper = line;
        }
    }
};

}  // namespace

MotionCompensator::KernelSet predictionKernels() {
    return tabulateKernels<VectorBlock>();
}

}  // namespace quarnel::codecs::mpeg2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::codecs::mpeg2 {

HWY_EXPORT(predictionKernels);

IntelIPPMotionCompensator::IntelIPPMotionCompensator()
    : MotionCompensator(HWY_DYNAMIC_DISPATCH(predictionKernels)()) {}

}  // namespace quarnel::codecs::mpeg2
#endif
