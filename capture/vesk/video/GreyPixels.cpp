/*
 * Takes the first byte of each three-byte pixel with Highway: foreach_target compiles the loop
 * once for each instruction set, and the outer function calls the best one that the processor
 * supports.
 */
#include "capture/vesk/video/GreyPixels.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "capture/vesk/video/GreyPixels.cpp"
#include <hwy/foreach_target.h>  // must precede highway.h

#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace VideoDecoding::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

void CopyFirstOfThree(const std::uint8_t* pixels, std::uint8_t* grey, std::size_t count) {
    const hn::ScalableTag<std::uint8_t> bytes;
    const std::size_t lanes = hn::Lanes(bytes);
    std::size_t done = 0;
    // Only whole vectors go through here, so no load or store passes the end of a buffer: of 20
    // pixels, 16 lanes take 16 and the loop below takes 4.
    for (; done + lanes <= count; done += lanes) {
        hn::Vec<decltype(bytes)> first, second, third;
        hn::LoadInterleaved3(bytes, pixels + 3 * done, first, second, third);
        hn::StoreU(first, bytes, grey + done);
    }
    for (; done < count; ++done) grey[done] = pixels[3 * done];
}

}  // namespace VideoDecoding::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace VideoDecoding {

HWY_EXPORT(CopyFirstOfThree);

void CopyFirstOfThree(const std::uint8_t* pixels, std::uint8_t* grey, std::size_t count) {
    HWY_DYNAMIC_DISPATCH(CopyFirstOfThree)(pixels, grey, count);
}

}  // namespace VideoDecoding
#endif
