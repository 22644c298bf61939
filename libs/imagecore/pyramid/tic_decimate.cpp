/*
 * Repeats one smoothing and halving step, `tic_reduce`, until the wanted level is reached.
 * `tic_decimate` allocates each level to the size that `halved` gives, which is the size
 * `tic_reduce` insists on.
 */
#include "libs/imagecore/pyramid/tic_decimate.h"

#include <algorithm>

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"

namespace {

// Rounding up takes 5 to 3, 2 and then 1, where it stays, so a size never reaches 0.
tic_ipp_size halved(const tic_image_base& image) {
    return {(image.width() + 1) / 2, (image.height() + 1) / 2};
}

}  // namespace

void tic_reduce(const tic_image_base& src, tic_image_base half) {
    if (half.ipp_size() != halved(src) || half.pixel_type() != src.pixel_type() ||
        tic_elements_per_pixel(half.format()) != tic_elements_per_pixel(src.format())) {
        throw tic_exception("The level does not suit the one before it");
    }
    tic_detail::check_unless_empty(tic_ipp::pyr_down(src, half));
}

void tic_decimate(const tic_image_base& src, int levels, tic_image_base& dst) {
    if (levels <= 0) return src.copy_to(dst);
    const bool is_handled = src.pixel_type() == tic_8u || src.pixel_type() == tic_32f;
    if (!QUARNEL_CHECK_AS(is_handled, "!\"Unhandled image type\"")) return;
    if (tic_elements_per_pixel(src.format()) > 3) {
        throw tic_exception("Invalid plane count for specified pixel format");
    }
    constexpr int last_useful_level = 31;  // any image has come down to one pixel by then
    levels = std::min(levels, last_useful_level);
    tic_image_base current = src;
    // Only the last level is written to `dst`; earlier ones go to a temporary. `current` must take
    // hold of its pixels before `between` is destroyed at the end of the pass.
    for (int level = 1; level <= levels; ++level) {
        tic_image_base between;
        tic_image_base& next = level == levels ? dst : between;
        next.allocate(halved(current).width, halved(current).height, current.format(),
                      current.pixel_type());
        tic_reduce(current, next);
        current = next;
    }
}
