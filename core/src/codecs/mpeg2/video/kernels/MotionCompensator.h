#pragma once

#include <array>
#include <cstdint>
#include <utility>

namespace quarnel::codecs::mpeg2 {

/// Predicts blocks 8 or 16 samples wide at half-sample precision, in plain arithmetic (ISO/IEC
/// 13818-2, 7.6.4). `copy` stores the prediction; `average` takes its mean with the destination,
/// rounding up. A half-sample case reads one more column or line.
class MotionCompensator {
public:
    using Out = std::uint8_t*;
    using In = const std::uint8_t*;
    using Kernel = void (*)(Out to, In from, int stride, int rows);

    /// A prediction index is a half-sample case, plus `kNarrow` for a width of 8.
    static constexpr int kFull = 0, kHalfX = 1, kHalfY = 2, kHalfXY = 3, kNarrow = 4;
    /// By prediction index.
    using Kernels = std::array<Kernel, 8>;
    /// Those that copy, and those that average.
    using KernelSet = std::array<Kernels, 2>;

    MotionCompensator();
    virtual ~MotionCompensator() = default;

    /// For inner loops, which need no check of the index.
    const Kernels& kernels(bool average) const { return _kernels[average]; }

    /// An unknown index does nothing.
    void predict(unsigned index, Out to, In from, int stride, int rows) const;
    void predictAverage(unsigned index, Out to, In from, int stride, int rows) const;

    void copyFull8(Out to, In from, int stride, int rows) const {
        predict(kFull + kNarrow, to, from, stride, rows);
    }
    void copyFull16(Out to, In from, int stride, int rows) const {
        predict(kFull, to, from, stride, rows);
    }
    void averageFull8(Out to, In from, int stride, int rows) const {
        predictAverage(kFull + kNarrow, to, from, stride, rows);
    }
    void averageFull16(Out to, In from, int stride, int rows) const {
        predictAverage(kFull, to, from, stride, rows);
    }
    void copyHalfX8(Out to, In from, int stride, int rows) const {
        predict(kHalfX + kNarrow, to, from, stride, rows);
    }
    void copyHalfX16(Out to, In from, int stride, int rows) const {
        predict(kHalfX, to, from, stride, rows);
    }
    void averageHalfX8(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfX + kNarrow, to, from, stride, rows);
    }
    void averageHalfX16(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfX, to, from, stride, rows);
    }
    void copyHalfY8(Out to, In from, int stride, int rows) const {
        predict(kHalfY + kNarrow, to, from, stride, rows);
    }
    void copyHalfY16(Out to, In from, int stride, int rows) const {
        predict(kHalfY, to, from, stride, rows);
    }
    void averageHalfY8(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfY + kNarrow, to, from, stride, rows);
    }
    void averageHalfY16(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfY, to, from, stride, rows);
    }
    void copyHalfXY8(Out to, In from, int stride, int rows) const {
        predict(kHalfXY + kNarrow, to, from, stride, rows);
    }
    void copyHalfXY16(Out to, In from, int stride, int rows) const {
        predict(kHalfXY, to, from, stride, rows);
    }
    void averageHalfXY8(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfXY + kNarrow, to, from, stride, rows);
    }
    void averageHalfXY16(Out to, In from, int stride, int rows) const {
        predictAverage(kHalfXY, to, from, stride, rows);
    }

protected:
    explicit MotionCompensator(const KernelSet& kernels) : _kernels(kernels) {}

private:
    KernelSet _kernels;
};

/// Tabulates `Block<average, width, half-sample case>::predict`.
template <template <bool, int, int> class Block>
constexpr MotionCompensator::KernelSet tabulateKernels() {
    const auto kind = []<bool Average, int... Case>(std::bool_constant<Average>,
                                                    std::integer_sequence<int, Case...>) {
        return MotionCompensator::Kernels{Block<Average, 16, Case>::predict...,
                                          Block<Average, 8, Case>::predict...};
    };
    constexpr std::make_integer_sequence<int, 4> kCases;
    return {kind(std::false_type(), kCases), kind(std::true_type(), kCases)};
}

/// The same samples, from the processor's vector unit.
class IntelIPPMotionCompensator : public MotionCompensator {
public:
    IntelIPPMotionCompensator();
};

class MotionCompensatorFactory {
public:
    virtual ~MotionCompensatorFactory() = default;

    /// The fastest implementation, for the caller to delete; null when memory is short.
    MotionCompensator* allocate() const;
};

}  // namespace quarnel::codecs::mpeg2
