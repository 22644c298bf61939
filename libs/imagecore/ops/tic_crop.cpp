/*
 * Copies pixel rectangles between images and zeroes what lies outside a rectangle. Both copies
 * reduce their rectangle to two views of equal size and hand them to one row mover, which picks a
 * row order that allows overlap. One copy rejects a rectangle that leaves the source, while the
 * other trims it axis by axis against both images.
 */
#include "libs/imagecore/ops/tic_crop.h"

#include <cstring>

#include "libs/checks/Check.h"

namespace {

/// Between images of one size and pixel layout, which may overlap.
void move_pixels(const tic_image_base& src, const tic_image_base& dst) {
    if (src.empty()) return;
    if (!src.has_adjacent_pixels() || !dst.has_adjacent_pixels() ||
        src.pixel_step() != dst.pixel_step() || src.pixel_type() != dst.pixel_type()) {
        throw tic_exception("Incompatible pixel types");
    }
    // Moving a picture down by one row from the top would overwrite row 1 before it is read, so a
    // destination at the higher address is filled from the last row up. Overlap within a row is
    // left to memmove.
    const bool upwards = std::less()(src.address(0, 0), dst.address(0, 0));
    for (int i = 0; i < src.height(); ++i) {
        const int y = upwards ? src.height() - 1 - i : i;
        std::memmove(dst.address(0, y), src.address(0, y),
                     static_cast<std::size_t>(src.width()) * src.pixel_step());
    }
}

/// What a clipped copy moves along one axis.
struct span {
    span(std::int64_t start, int size, int src_extent, std::int64_t target, int dst_extent) {
        // The limits are in source coordinates, where destination index 0 is -shift. With start
        // -2, size 5, target 1 and both extents 10, shift is 3, begin 0 and end 3, so three pixels
        // go from 0 to 3. A negative size reaches back from start.
        const std::int64_t shift = target - start;
        const auto begin = std::max<std::int64_t>({std::min(start, start + size), 0, -shift});
        const auto end =
            std::min<std::int64_t>({std::max(start, start + size), src_extent, dst_extent - shift});
        if (begin >= end) return;
        from = static_cast<int>(begin);
        to = static_cast<int>(begin + shift);
        length = static_cast<int>(end - begin);
    }

    int from = 0, to = 0, length = 0;
};

}  // namespace

void tic_crop(const tic_image_base& src, int src_x0, int src_y0, int w, int h,
              tic_image_base& dst) {
    if (!QUARNEL_CHECK(src_x0 >= 0 && src_y0 >= 0 && w >= 0 && h >= 0)) return;
    // Subtracting cannot overflow, as src_x0 + w could, because src_x0 is already known not to be
    // negative.
    const bool fits_across = QUARNEL_CHECK_AS(w <= src.width() - src_x0, "src_x0+w <= src.width()");
    const bool fits_down = QUARNEL_CHECK_AS(h <= src.height() - src_y0, "src_y0+h <= src.height()");
    if (!fits_across || !fits_down) return;
    const tic_image_base window = src.view(src_x0, src_y0, w, h);
    if (dst.ipp_size() != window.ipp_size()) dst.resize(w, h);
    move_pixels(window, dst);
}

void tic_copy_rect_clipped(const tic_image_base& src, int x, int y, int w, int h,
                           tic_image_base& dst, int dx, int dy) {
    const span columns(x, w, src.width(), dx, dst.width());
    const span rows(y, h, src.height(), dy, dst.height());
    move_pixels(src.view(columns.from, rows.from, columns.length, rows.length),
                dst.view(columns.to, rows.to, columns.length, rows.length));
}

void tic_clear_border(tic_image_base& image, int x0, int y0, int x1, int y1) {
    const auto kept = tic_rectangle<int>::shared_area({x0, y0, x1, y1}, image.bounds());
    const int width = image.width(), height = image.height();
    image.view(0, 0, width, kept.y0).fill(0);
    image.view(0, kept.y0, kept.x0, kept.height()).fill(0);
    image.view(kept.x1, kept.y0, width - kept.x1, kept.height()).fill(0);
    image.view(0, kept.y1, width, height - kept.y1).fill(0);
}
