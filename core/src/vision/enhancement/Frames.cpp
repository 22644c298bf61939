/*
 * Readies an output image so that an enhancement has only the colours inside its region left to
 * write.
 */
#include "core/src/vision/enhancement/Frames.h"

namespace quarnel::vision::enhancement {

bool prepareOutput(Image& output, const Image& input, const Rectangle& region) {
    if (&output == &input) return true;
    if (!planes::shapeLike(output, input)) return false;
    // The strips below leave out the region itself, so its alpha needs a copy of its own.
    if (input.hasAlpha() && !planes::isEmpty(region.getSize()) &&
        !Image::copyChannel(output, input, Image::ALPHA, region)) {
        return false;
    }

    const unsigned int left = region.getX(), right = left + region.getWidth();
    const unsigned int top = region.getY(), bottom = top + region.getHeight();
    const auto copy = [&](unsigned int x0, unsigned int y0, unsigned int x1, unsigned int y1) {
        const Rectangle strip(static_cast<int>(x0), static_cast<int>(y0), {x1 - x0, y1 - y0});
        return input.copy(output, strip, strip.getPoint());
    };
    // The strips do not overlap. For a region of 30 by 40 at (10, 20) in a 100 by 80 image, they
    // are rows 0 to 19, columns 0 to 9 and 40 to 99 beside the region, and rows 60 to 79.
    return copy(0, 0, input.getWidth(), top) && copy(0, top, left, bottom) &&
           copy(right, top, input.getWidth(), bottom) &&
           copy(0, bottom, input.getWidth(), input.getHeight());
}

}  // namespace quarnel::vision::enhancement
