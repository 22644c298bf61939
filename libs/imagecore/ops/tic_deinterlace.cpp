#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/primitives/tic_ipp_arithmetic.h"

namespace {

/// Rebuilds `count` rows, every second one from `first`, as the mean of the rows around them.
void interpolate_rows(const tic_image_base& image, int first, int count) {
    if (count <= 0 || image.empty()) return;
    if (!image.has_adjacent_pixels()) tic_ipp_check(tic_ipp_bad_step);
    const auto field = [&](int row) {
        return tic_image_base::borrow(image.address(0, row), image.width() * image.pixel_step(),
                                      count, 2 * image.stride());
    };
    tic_ipp_check(tic_ipp::add_scaled(field(first - 1), field(first + 1), field(first), 1));
}

}  // namespace

void tic_image_base::deinterlace(bool keep_even) {
    if (m_pixel_type != tic_8u) throw tic_exception("Failed cast");
    interpolate_rows(*this, keep_even ? 1 : 2, m_height / 2 - 2);
}

void tic_deinterlace(const tic_grey_image& src, bool keep_even, tic_grey_image& dst) {
    if (src.empty()) return dst.resize(src.width(), src.height());
    src.copy_to(dst);
    const int last = dst.height() - 1;
    if (last == 0) return;
    const int first = keep_even ? 1 : 2;
    interpolate_rows(dst, first, (last - first + 1) / 2);
    // A row on the border has one neighbour only.
    if (!keep_even) std::copy_n(dst.row(1), dst.width(), dst.row(0));
    if (last % 2 == first % 2) std::copy_n(dst.row(last - 1), dst.width(), dst.row(last));
}

bool tic_shows_two_fields(const tic_grey_image& frame) {
    std::int64_t betweenFields = 0, withinField = 0;
    for (int y = 2; y + 2 < frame.height(); ++y) {
        const auto* above = frame.row(y - 1);
        const auto* line = frame.row(y);
        const auto* below = frame.row(y + 1);
        const auto* farAbove = frame.row(y - 2);
        const auto* farBelow = frame.row(y + 2);
        int near = 0, far = 0;
        for (int x = 0; x < frame.width(); ++x) {
            near += std::abs(2 * line[x] - above[x] - below[x]);
            far += std::abs(2 * line[x] - farAbove[x] - farBelow[x]);
        }
        betweenFields += near;
        withinField += far;
    }
    return betweenFields > 1.05 * withinField;
}
