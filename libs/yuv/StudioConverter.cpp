/*
 * Converts planar video of several matrices and ranges to BT.601 in studio range. The constructor
 * folds the change of matrix and of range into one set of fixed-point factors, and convert()
 * applies them row by row through the functions of StudioRows. Because a change of matrix makes
 * luma depend on chroma, each chroma row leaves luma offsets behind that the luma rows beside it
 * then add.
 */
#include "libs/yuv/StudioConverter.h"

#include <cmath>
#include <vector>

namespace quarnel::yuv {
namespace {

/// The shares of red and blue in luma, from which the whole matrix follows.
struct Weights {
    double red;
    double blue;

    double green() const { return 1 - red - blue; }
    /// How much redder, or bluer, than its luma a colour is for each unit of Cr, or of Cb.
    double redStep() const { return 2 * (1 - red); }
    double blueStep() const { return 2 * (1 - blue); }
};

constexpr Weights kBT601{0.299, 0.114};

Weights weightsOf(int matrix) {
    switch (matrix) {
        case Coding::BT709: return {0.2126, 0.0722};
        case Coding::FCC: return {0.3, 0.11};
        case Coding::SMPTE240M: return {0.212, 0.087};
        case Coding::BT2020: return {0.2627, 0.0593};
        default: return kBT601;
    }
}

std::int16_t factor(double value) {
    // Thirteen fractional bits leave room for values below 4 in size. A gain of 219 / 255 becomes
    // 7035.
    return static_cast<std::int16_t>(std::lround(8192 * value));
}

SampleMatrix matrixFrom(const Coding& coding) {
    const Weights old = weightsOf(coding.matrix);
    // A grey has no chroma in either coding, so luma matters to luma only.
    const double lumaFromCb =
        old.blueStep() * (kBT601.blue - kBT601.green() * old.blue / old.green());
    // One unit of Cr makes red larger by redStep, and green must fall by red / green of that to
    // hold the old luma. Weighing both changes by BT.601 gives the shift of the new luma, which is
    // zero if the old matrix is BT.601 too.
    const double lumaFromCr = old.redStep() * (kBT601.red - kBT601.green() * old.red / old.green());
    // Full range spreads luma and chroma over 255 steps, studio range over 219 and 224.
    const double lumaScale = coding.isFullRange ? 219.0 / 255 : 1;
    const double chromaScale = coding.isFullRange ? 224.0 / 255 : 1;
    // Dividing by the step turns a difference between blue and luma into Cb. That difference is
    // the old step less what the new luma has gained, hence the subtractions below.
    const double toCb = chromaScale / kBT601.blueStep();
    const double toCr = chromaScale / kBT601.redStep();
    // The offset starts from a chroma sample but is added to luma, whose scale is 219 steps to
    // chroma's 224.
    const double toLuma = chromaScale * 219 / 224;
    return {.lumaGain = factor(lumaScale),
            .black = static_cast<std::int16_t>(coding.isFullRange ? 16 : 0),
            .toLuma = {factor(toLuma * lumaFromCb), factor(toLuma * lumaFromCr)},
            .toCb = {factor(toCb * (old.blueStep() - lumaFromCb)), factor(toCb * -lumaFromCr)},
            .toCr = {factor(toCr * -lumaFromCb), factor(toCr * (old.redStep() - lumaFromCr))}};
}

}  // namespace

Coding Coding::of(int matrix, bool isFullRange, unsigned int width, unsigned int height) {
    switch (matrix) {
        case BT709:
        case FCC:
        case BT601:
        case SMPTE240M:
        case BT2020: return {matrix, isFullRange};
        // Has the same weights as BT601; under one number, isStudio601() recognises both.
        case BT470BG: return {BT601, isFullRange};
        case BT2020_CONSTANT: return {BT2020, isFullRange};
        default: return {width >= 1280 || height > 576 ? BT709 : BT601, isFullRange};
    }
}

StudioConverter::StudioConverter(const Coding& coding) : _matrix(matrixFrom(coding)) {}

void StudioConverter::convert(const Planes<const std::uint8_t>& from,
                              const Planes<std::uint8_t>& to, std::size_t width, std::size_t height,
                              ChromaShift chroma) const {
    const auto row = [](const auto& planes, int plane, std::size_t y) {
        // The signed product lets a negative stride walk upwards through memory.
        return planes.first[plane] + static_cast<std::ptrdiff_t>(y) * planes.strides[plane];
    };
    std::vector<std::int8_t> lumaOffsets(width);
    for (std::size_t y = 0; y < height; ++y) {
        const std::size_t chromaY = y >> chroma.y;
        // True for the first luma row of each chroma row. With a vertical shift of 1, row 0
        // converts chroma and fills the offsets, and row 1 uses them again. Chroma has to come
        // first, as the luma row reads what it leaves.
        if (chromaY << chroma.y == y) {
            convertChromaRow(_matrix, row(from, 1, chromaY), row(from, 2, chromaY),
                             row(to, 1, chromaY), row(to, 2, chromaY), lumaOffsets.data(),
                             width >> chroma.x, chroma.x != 0);
        }
        convertLumaRow(_matrix, row(from, 0, y), lumaOffsets.data(), row(to, 0, y), width);
    }
}

}  // namespace quarnel::yuv
