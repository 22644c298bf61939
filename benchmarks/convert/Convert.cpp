// YUV420 to BGR24 at 1920 x 1080 on one thread, against libswscale.

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "benchmarks/support/Bench.h"
#include "quarnel/image/Image.h"
#include "tests/support/Files.h"

using quarnel::Image;

namespace {

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;
constexpr int kFrames = 20;

// Compares the images byte by byte in memory order, so both must have the same size, format,
// stride and row order.
int largestDifference(const Image& first, const Image& second) {
    int largest = 0;
    const unsigned char* other = second.getBaseAddress();
    for (const unsigned char* byte = first.getBaseAddress(); byte != first.getEndAddress();
         ++byte) {
        largest = std::max(largest, std::abs(*byte - *other++));
    }
    return largest;
}

}  // namespace

int main() {
    const quarnel::Size size(kWidth, kHeight);
    Image source, ours, theirs;
    // Equal sizes on both sides leave only the colour conversion to do. The context is null on
    // failure, which is checked below.
    const std::unique_ptr<SwsContext, decltype(&sws_freeContext)> scaler(
        sws_getContext(kWidth, kHeight, AV_PIX_FMT_YUV420P, kWidth, kHeight, AV_PIX_FMT_BGR24,
                       SWS_BILINEAR, nullptr, nullptr, nullptr),
        sws_freeContext);
    // A full plane of luma and two quarter planes of chroma: 1920 x 1080 x 3 / 2 = 3,110,400
    // bytes.
    quarnel::test::Bytes frame = quarnel::test::randomBytes(kWidth * kHeight * 3 / 2, 1);
    for (std::uint8_t& sample : frame) {
        // Keeps the random samples within the nominal range of video luma, 16 to 235.
        sample = std::clamp<std::uint8_t>(sample, 16, 235);
    }
    // The source must be read before it can be converted. This first conversion also sets up
    // `ours` before the timing starts, while `theirs` needs its memory now because libswscale
    // writes into what it is given.
    if (!scaler || !source.readYU12(frame.data(), kWidth, size) ||
        !source.convert(ours, Image::BGR24) ||
        !theirs.setParameters(size, Image::BGR24, Image::TOP_LEFT)) {
        std::fputs("convert: cannot set the frames up\n", stderr);
        return 1;
    }

    // libswscale takes up to four planes; YUV420 has three, so the last entry stays null with a
    // stride of 0.
    const std::uint8_t* planes[4] = {};
    int strides[4] = {};
    for (unsigned int plane = 0; plane < 3; ++plane) {
        planes[plane] = source.getBaseAddress(plane);
        strides[plane] = static_cast<int>(source.getStride(plane));
    }
    std::uint8_t* const out[4] = {theirs.getBaseAddress()};
    const int outStrides[4] = {static_cast<int>(theirs.getStride())};

    const quarnel::bench::Timing timing = quarnel::bench::compare(
        [&] {
            for (int i = 0; i < kFrames; ++i) {
                source.convert(ours, Image::BGR24);
            }
        },
        [&] {
            for (int i = 0; i < kFrames; ++i) {
                sws_scale(scaler.get(), planes, strides, 0, kHeight, out, outStrides);
            }
        },
        15);
    // Both images still hold the output of their last conversion, so the difference is taken
    // outside the timed runs. A run converts 20 frames: 0.04 s makes 2 ms a frame.
    quarnel::bench::report(
        "convert", timing.ratio(), "%.2f ms a frame, libswscale %.2f ms, largest difference %d",
        timing.ours * 1e3 / kFrames, timing.peer * 1e3 / kFrames, largestDifference(ours, theirs));
}
