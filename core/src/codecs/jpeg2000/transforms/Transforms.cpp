/*
 * Holds the sample arithmetic behind the entropy decoder, vectorized with Highway: dequantization,
 * inverse wavelet and component transforms, and final rounding and clamping. Everything up to
 * HWY_AFTER_NAMESPACE is compiled once for each instruction set, and the functions at the end
 * choose among the results at run time. Buffers are of int throughout, but on the irreversible
 * path they hold the bits of floats from scaleRow until finishRow converts them back. All stages
 * for a tile must therefore be given the same kind of transform.
 */
#include "core/src/codecs/jpeg2000/transforms/Transforms.h"

#include <algorithm>

#include "libs/memory/HugePages.h"

#undef HWY_TARGET_INCLUDE
// Highway includes the file named here again for each target, so the path has to follow if this
// file moves.
#define HWY_TARGET_INCLUDE "core/src/codecs/jpeg2000/transforms/Transforms.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::codecs::jpeg2000::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

/// Calls `work(tag, index)` for whole vectors, and then for single samples.
template <class Work>
HWY_INLINE void forEachVector(std::size_t count, Work work) {
    // With 8 lanes and 19 samples, two whole vectors are followed by three single samples. No
    // access goes past `count`, so rows need no padding.
    constexpr hn::ScalableTag<int> kMany;
    std::size_t i = 0;
    for (; i + hn::Lanes(kMany) <= count; i += hn::Lanes(kMany)) work(kMany, i);
    for (; i < count; ++i) work(hn::CappedTag<int, 1>(), i);
}

template <class Ints>
HWY_INLINE auto loadFloats(Ints ints, const int* from) {
    // Reinterprets the bits without converting the numbers, as the int buffer already holds
    // floats.
    return hn::BitCast(hn::Rebind<float, Ints>(), hn::LoadU(ints, from));
}

template <class Ints, class Vector>
HWY_INLINE void storeFloats(Vector values, Ints ints, int* to) {
    hn::StoreU(hn::BitCast(ints, values), ints, to);
}

template <class Ints>
HWY_INLINE auto constant(Ints, float value) {
    return hn::Set(hn::Rebind<float, Ints>(), value);
}

/// A filter is a gain for each half and lifting steps, of which the even ones change the low-pass
/// half. This is F.3.8.1.
struct Reversible {
    static constexpr int kSteps = 2;

    static float gain(bool, std::size_t) { return 1; }
    static void scale(int*, std::size_t, float) {}

    static void lift(int step, int* target, const int* before, const int* after,
                     std::size_t count) {
        forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
            const auto sum = hn::Add(hn::LoadU(d, before + i), hn::LoadU(d, after + i));
            // Step 0 takes a quarter of the neighbours' sum off the low pass, and step 1 adds half
            // of it to the high pass. Neighbours 3 and 4 give -((7 + 2) >> 2) = -2 and 7 >> 1 = 3.
            // The shifts round down for negative sums too, which lossless reconstruction depends
            // on.
            const auto change = step == 0 ? hn::Neg(hn::ShiftRight<2>(hn::Add(sum, hn::Set(d, 2))))
                                          : hn::ShiftRight<1>(sum);
            hn::StoreU(hn::Add(hn::LoadU(d, target + i), change), d, target + i);
        });
    }

    /// F.3.7, for a signal that is one high-pass sample.
    static void restoreLone(int* samples, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) samples[i] /= 2;
    }
};

/// F.3.8.2. The step sizes leave out the factor 2 of each high pass, so it stands here.
struct Irreversible {
    static constexpr int kSteps = 4;
    static constexpr float kK = 1.230174104914001f;
    // The lifting weights of the forward 9-7 filter with their signs reversed and the last one
    // first, since the inverse undoes the steps backwards.
    static constexpr float kWeights[] = {-0.443506852043971f, -0.882911075530934f,
                                         0.052980118572961f, 1.586134342059924f};

    static float gain(bool highPass, std::size_t length) {
        // A single sample passes through unfiltered, so it is not scaled either.
        return length == 1 ? 1 : highPass ? 2 / kK : kK;
    }

    static void scale(int* samples, std::size_t count, float factor) {
        forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
            storeFloats(hn::Mul(loadFloats(d, samples + i), constant(d, factor)), d, samples + i);
        });
    }

    static void lift(int step, int* target, const int* before, const int* after,
                     std::size_t count) {
        forEachVector(count, [=, weight = kWeights[step]](auto d, std::size_t i) HWY_ATTR {
            const auto sum = hn::Add(loadFloats(d, before + i), loadFloats(d, after + i));
            storeFloats(hn::MulAdd(sum, constant(d, weight), loadFloats(d, target + i)), d,
                        target + i);
        });
    }

    // A lone high-pass sample has to be halved, which the factor 2 missing from its step size has
    // already done.
    static void restoreLone(int*, std::size_t) {}
};

/// The low-pass or the high-pass samples of a row.
struct Half {
    int* samples;
    std::size_t count;
    bool leads;  ///< The row starts with one of these.
};

/// Each sample of `target` lies between two of `other`, which is mirrored at the row's ends.
template <class Filter>
void liftHalf(int step, const Half& target, const Half& other) {
    // `other` must not be empty. A target that leads has no left neighbour for its first sample
    // and uses the right one twice; the last sample may lack a right one likewise. Of 5 samples
    // starting with a low one, the 3 low ones split into 1 + 1 + 1 and the 2 high ones into 0 + 2
    // + 0.
    const std::size_t first = target.leads;
    const std::size_t inner = other.count - 1;
    const int* last = other.samples + inner;
    Filter::lift(step, target.samples, other.samples, other.samples, first);
    Filter::lift(step, target.samples + first, other.samples, other.samples + 1, inner);
    Filter::lift(step, target.samples + first + inner, last, last, target.count - first - inner);
}

void interleave(int* out, const Half& leading, const Half& trailing) {
    forEachVector(trailing.count, [=](auto d, std::size_t i) HWY_ATTR {
        hn::StoreInterleaved2(hn::LoadU(d, leading.samples + i), hn::LoadU(d, trailing.samples + i),
                              d, out + 2 * i);
    });
    // The leading half has at most one sample more, which is the last of an odd row.
    if (leading.count > trailing.count) out[2 * trailing.count] = leading.samples[trailing.count];
}

/// Uses up `halves`. `gain` is that of the vertical filter to come.
template <class Filter>
void synthesizeRow(int* out, int* halves, const Area& level, float gain) {
    const std::size_t width = level.width();
    // Low-pass samples sit at even coordinates, not at even offsets in the row. From x = 3 to 8
    // there are 4 - 2 = 2 of them, at 4 and 6, and the row starts with a high one.
    const std::size_t lowCount = ceilShift(level.x1, 1) - ceilShift(level.x0, 1);
    const Half low{halves, lowCount, level.x0 % 2 == 0};
    const Half high{halves + lowCount, width - lowCount, !low.leads};
    // Both directions' gains go into one factor, which saves a second pass over the samples.
    Filter::scale(low.samples, low.count, gain * Filter::gain(false, width));
    Filter::scale(high.samples, high.count, gain * Filter::gain(true, width));
    if (width == 1) {
        Filter::restoreLone(high.samples, high.count);
    } else {
        for (int step = 0; step < Filter::kSteps; step += 2) {
            liftHalf<Filter>(step, low, high);
            liftHalf<Filter>(step + 1, high, low);
        }
    }
    interleave(out, low.leads ? low : high, low.leads ? high : low);
}

/// The vertical steps trail the rows one behind the other, so that each row is in the cache for
/// all.
template <class Filter>
void synthesize(int* out, int* subbands, std::size_t stride, const Area& level) {
    const std::int64_t height = level.height();
    const std::int64_t lowRows = ceilShift(level.y1, 1) - ceilShift(level.y0, 1);
    const auto isHigh = [&](std::int64_t y) { return (level.y0 + y) % 2 == 1; };
    const auto row = [&](std::int64_t y) {
        // Mirrors the rows at both ends: row -1 is row 1, and the row after the last is the last
        // but one. This needs a height of at least 2, which the lifting loop checks.
        return out + stride * (y < 0 ? 1 : y == height ? y - 2 : y);
    };

    // The extra rounds bring in no new rows and let the trailing steps reach the bottom.
    for (std::int64_t y = 0; y < height + Filter::kSteps; ++y) {
        if (y < height) {
            // The input has all low rows above all high rows. Dividing y by 2 gives the index
            // within either group, whichever of them comes first.
            int* halves = subbands + stride * (y / 2 + (isHigh(y) ? lowRows : 0));
            synthesizeRow<Filter>(row(y), halves, level, Filter::gain(isHigh(y), height));
        }
        for (int step = 0; step < Filter::kSteps && height > 1; ++step) {
            // Each step runs one row behind the one before it, so both neighbours have been
            // through the previous step. With an even y0, round 5 lifts rows 4, 3, 2 and 1 by
            // steps 0 to 3. The steps must run in ascending order within a round, or a row would
            // be changed too early for its neighbour.
            const std::int64_t at = y - 1 - step;
            if (at < 0 || at >= height || isHigh(at) != (step % 2 == 1)) continue;
            Filter::lift(step, row(at), row(at - 1), row(at + 1), level.width());
        }
    }
    if (height == 1 && isHigh(0)) Filter::restoreLone(out, level.width());
}

}  // namespace

void synthesizeLevel(int* out, int* subbands, std::size_t stride, const Area& level,
                     bool reversible) {
    (reversible ? synthesize<Reversible> : synthesize<Irreversible>)(out, subbands, stride, level);
}

void halveRow(int* out, const int* in, std::size_t count) {
    forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
        const auto value = hn::LoadU(d, in + i);
        // The sign bit spreads to -1 for negative values, so subtracting it adds 1 before the
        // shift and rounds towards zero: -5 becomes -2, just as 5 becomes 2.
        hn::StoreU(hn::ShiftRight<1>(hn::Sub(value, hn::BroadcastSignBit(value))), d, out + i);
    });
}

void scaleRow(int* out, const int* in, std::size_t count, float stepSize) {
    forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
        const auto value = hn::ConvertTo(hn::Rebind<float, decltype(d)>(), hn::LoadU(d, in + i));
        storeFloats(hn::Mul(value, constant(d, stepSize)), d, out + i);
    });
}

void inverseRCT(int* first, int* second, int* third, std::size_t count) {
    forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
        const auto u = hn::LoadU(d, second + i), v = hn::LoadU(d, third + i);
        // All three inputs are loaded before the first store, because the results replace them.
        // For 100, 8 and -4, green is 100 - (4 >> 2) = 99, red 95 and blue 107.
        const auto green = hn::Sub(hn::LoadU(d, first + i), hn::ShiftRight<2>(hn::Add(u, v)));
        hn::StoreU(hn::Add(v, green), d, first + i);
        hn::StoreU(green, d, second + i);
        hn::StoreU(hn::Add(u, green), d, third + i);
    });
}

void inverseICT(int* first, int* second, int* third, std::size_t count) {
    forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
        const auto y = loadFloats(d, first + i), cb = loadFloats(d, second + i),
                   cr = loadFloats(d, third + i);
        const auto partGreen = hn::MulAdd(cb, constant(d, -0.34413f), y);
        storeFloats(hn::MulAdd(cr, constant(d, 1.402f), y), d, first + i);
        storeFloats(hn::MulAdd(cr, constant(d, -0.71414f), partGreen), d, second + i);
        storeFloats(hn::MulAdd(cb, constant(d, 1.772f), y), d, third + i);
    });
}

void finishRow(int* out, const int* in, std::size_t count, bool reversible, int halfRange,
               int offset) {
    forEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
        const auto value =
            reversible ? hn::LoadU(d, in + i)
                       : hn::ConvertTo(d, hn::Add(loadFloats(d, in + i), constant(d, 0.5f)));
        // Clamping comes before the offset: with 8 unsigned bits the range is -128 to 127, and
        // adding 128 makes it 0 to 255.
        const auto clamped = hn::Clamp(value, hn::Set(d, -halfRange), hn::Set(d, halfRange - 1));
        hn::StoreU(hn::Add(clamped, hn::Set(d, offset)), d, out + i);
    });
}

}  // namespace quarnel::codecs::jpeg2000::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::codecs::jpeg2000 {

// These tables list each function's version for every compiled target. They may exist only once,
// hence the HWY_ONCE around this part.
HWY_EXPORT(synthesizeLevel);
HWY_EXPORT(halveRow);
HWY_EXPORT(scaleRow);
HWY_EXPORT(inverseRCT);
HWY_EXPORT(inverseICT);
HWY_EXPORT(finishRow);

void dequantize(int* out, const int* coefficients, std::size_t count,
                Header::TransformEnum transform, float stepSize) {
    // Both branches drop the factor 2 of the doubled coefficients: halveRow divides by it, and the
    // step size was halved when the subband was set up.
    if (transform == Header::REVERSIBLE_5_3) {
        HWY_DYNAMIC_DISPATCH(halveRow)(out, coefficients, count);
    } else {
        HWY_DYNAMIC_DISPATCH(scaleRow)(out, coefficients, count, stepSize);
    }
}

void inverseWavelet(std::vector<int>& samples, std::vector<int>& scratch,
                    std::span<const Area> levels, Header::TransformEnum transform) {
    // The first level is the lowest resolution and is ready as it is, so with fewer than two there
    // is nothing to combine.
    if (levels.size() < 2 || samples.empty()) return;
    // Old contents of the right size may stay, since each level writes its rows before it reads
    // them.
    if (scratch.size() != samples.size()) assignZeros(scratch, samples.size());
    // All levels share the full width as their stride, so smaller ones occupy the upper left
    // corner of the same plane.
    const std::size_t stride = levels.back().width();
    for (const Area& level : levels.subspan(1)) {
        HWY_DYNAMIC_DISPATCH(synthesizeLevel)
        (scratch.data(), samples.data(), stride, level, transform == Header::REVERSIBLE_5_3);
        if (&level == &levels.back()) break;
        for (std::int64_t y = 0; y < level.height(); ++y) {
            // The result becomes the low-pass quadrant of the next level, whose other quadrants
            // already lie around it. The last level has no successor and is swapped in without a
            // copy.
            std::copy_n(&scratch[y * stride], level.width(), &samples[y * stride]);
        }
    }
    samples.swap(scratch);
}

void inverseComponentTransform(int* first, int* second, int* third, std::size_t count,
                               Header::TransformEnum transform) {
    if (transform == Header::REVERSIBLE_5_3) {
        HWY_DYNAMIC_DISPATCH(inverseRCT)(first, second, third, count);
    } else {
        HWY_DYNAMIC_DISPATCH(inverseICT)(first, second, third, count);
    }
}

void finishSamples(int* out, const int* samples, std::size_t count, Header::TransformEnum transform,
                   unsigned int depth, bool isSigned) {
    const int halfRange = 1 << (depth - 1);
    HWY_DYNAMIC_DISPATCH(finishRow)
    (out, samples, count, transform == Header::REVERSIBLE_5_3, halfRange, isSigned ? 0 : halfRange);
}

void assignZeros(std::vector<int>& samples, std::size_t count) {
    // Emptying the vector first spares reserve from copying old samples. The request for huge
    // pages comes before resize because writing the zeros is what first touches new memory.
    samples.clear();
    samples.reserve(count);
    preferHugePages(samples.data(), count * sizeof(int));
    samples.resize(count);
}

}  // namespace quarnel::codecs::jpeg2000
#endif
