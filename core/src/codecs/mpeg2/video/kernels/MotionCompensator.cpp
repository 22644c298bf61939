/*
 * Predicts blocks one sample at a time with a single four-point formula, tabulated by half-sample
 * case and width as the base class's kernels, while the factory hands out the vector subclass.
 */
#include "core/src/codecs/mpeg2/video/kernels/MotionCompensator.h"

#include <new>

namespace quarnel::codecs::mpeg2 {
namespace {

template <bool Average, int Width, int Case>
struct PlainBlock {
    static void predict(std::uint8_t* to, const std::uint8_t* from, int stride, int rows) {
        // Along an axis without a half sample, each sample counts twice.
        const int right = Case & MotionCompensator::kHalfX ? 1 : 0;
        const int down = Case & MotionCompensator::kHalfY ? stride : 0;
        for (int y = 0; y < rows; ++y) {
            for (int i = y * stride; i < y * stride + Width; ++i) {
                // With a half sample to the right only, this is (2a + 2b + 2) >> 2, which equals
                // (a + b + 1) >> 1, so 3 and 4 give 4; with none it gives back the sample itself.
                const int sample =
                    (from[i] + from[i + right] + from[i + down] + from[i + down + right] + 2) >> 2;
                to[i] = Average ? (to[i] + sample + 1) >> 1 : sample;
            }
        }
    }
};

}  // namespace

MotionCompensator::MotionCompensator() : _kernels(tabulateKernels<PlainBlock>()) {}

void MotionCompensator::predict(unsigned index, Out to, In from, int stride, int rows) const {
    // The index is unsigned, so this one comparison also turns away a negative value converted to
    // it.
    if (index < kernels(false).size()) kernels(false)[index](to, from, stride, rows);
}

void MotionCompensator::predictAverage(unsigned index, Out to, In from, int stride,
                                       int rows) const {
    if (index < kernels(true).size()) kernels(true)[index](to, from, stride, rows);
}

MotionCompensator* MotionCompensatorFactory::allocate() const {
    return new (std::nothrow) IntelIPPMotionCompensator;
}

}  // namespace quarnel::codecs::mpeg2
