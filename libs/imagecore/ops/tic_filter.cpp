/*
 * Smooths images with a fixed 5 x 5 kernel and fills masked holes by linear interpolation.
 * Smoothing runs row by row from a source that must stay unchanged, so it copies the image first
 * when source and destination start at the same address. Hole filling views rows and columns alike
 * as a strided line, and makes a full pass over the rows before the one over the columns, which
 * blends with its results.
 */
#include "libs/imagecore/ops/tic_filter.h"

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/ops/tic_crop.h"

namespace {

template <class T>
void smooth_row(const tic_image<T>& src, int y, T* __restrict out) {
    // The sum of all 25 weights: 30 for each outer column, 128 for each inner one and 255 for the
    // middle. Integers get half of it added before the division, so a flat area of 100 gives
    // (57100 + 285) / 571 = 100.
    constexpr int kTotal = 571;
    const T *a = src.row(y - 2), *b = src.row(y - 1), *c = src.row(y), *d = src.row(y + 1),
            *e = src.row(y + 2);
    const auto column = [=](int x, int outer, int inner, int centre) {
        return outer * (a[x] + e[x]) + inner * (b[x] + d[x]) + centre * c[x];
    };
    for (int x = 2, end = src.width() - 2; x < end; ++x) {
        const auto sum = column(x - 2, 2, 7, 12) + column(x - 1, 7, 31, 52) +
                         column(x, 12, 52, 127) + column(x + 1, 7, 31, 52) +
                         column(x + 2, 2, 7, 12);
        out[x] = static_cast<T>((sum + (std::is_integral_v<T> ? kTotal / 2 : 0)) / kTotal);
    }
}

template <class T>
void gauss5x5(const tic_image<T>& image, tic_image<T>& dst) {
    const bool in_place = image.address(0, 0) == dst.address(0, 0);
    const auto src = in_place ? image.clone() : tic_detail::operand<tic_image<T>>(image);
    dst.resize(src.width(), src.height());
    tic_clear_border(dst, 2, 2, src.width() - 2, src.height() - 2);
    for (int y = 2; y < src.height() - 2; ++y) smooth_row(src, y, dst.row(y));
}

/// How far from a run of holes the pixels lie that it is interpolated from.
constexpr int kReach = 3;

/// A row or a column of an image, and of its mask.
struct line {
    std::uint8_t* pixels;
    std::ptrdiff_t pixel_step;
    const std::uint8_t* mask;
    std::ptrdiff_t mask_step;
    int channels;

    /// `old_share` is the weight of what the pixels hold.
    void interpolate(int start, int end, double old_share) const {
        for (int c = 0; c < channels; ++c) {
            const float from = pixels[start * pixel_step + c], to = pixels[end * pixel_step + c];
            for (int k = start + 1; k < end; ++k) {
                const float t = static_cast<float>(k - start) / static_cast<float>(end - start);
                std::uint8_t& value = pixels[k * pixel_step + c];
                value = static_cast<std::uint8_t>(old_share * value +
                                                  (1 - old_share) * (from + t * (to - from)));
            }
        }
    }

    // A run is filled when the first intact pixel after it is met, so one still open at `end` is
    // left alone. A single hole at 13 is closed at k = 14 and calls interpolate(10, 16), which
    // rewrites 11 to 15 and leaves both anchors as they are.
    void repair(int begin, int end, std::uint8_t intact, double old_share) const {
        int first_hole = -1;
        for (int k = begin; k < end; ++k) {
            const bool is_hole = mask[k * mask_step] != intact;
            if (is_hole && first_hole < 0) first_hole = k;
            if (is_hole || first_hole < 0) continue;
            interpolate(first_hole - kReach, k - 1 + kReach, old_share);
            first_hole = -1;
        }
    }
};

}  // namespace

void tic_gauss5x5_8u(const tic_grey_image& src, tic_grey_image& dst) {
    gauss5x5(src, dst);
}

void tic_gauss5x5_32f(const tic_float_image& src, tic_float_image& dst) {
    gauss5x5(src, dst);
}

void tic_fill_masked_runs(tic_image_base& image, const tic_grey_image& mask, std::uint8_t value,
                          const tic_rectangle<int>& rect) {
    if (image.pixel_type() != tic_8u) throw tic_exception("Failed cast");
    if (!QUARNEL_CHECK(image.bounds().contains(rect) && mask.bounds().contains(rect))) return;
    // The margin keeps both anchors of every run inside `rect`. A rectangle too small for it
    // leaves nothing to scan.
    const tic_rectangle<int> scan = rect.grown(-kReach);
    for (int y = scan.y0; y < scan.y1; ++y) {
        const line row{image.address(0, y), image.pixel_step(), mask.row(y), mask.pixel_step(),
                       image.channels()};
        row.repair(scan.x0, scan.x1, value, 0);
    }
    for (int x = scan.x0; x < scan.x1; ++x) {
        const line column{image.address(x, 0), image.stride(), mask.address(x, 0), mask.stride(),
                          image.channels()};
        // The mask has not changed, so the same holes are found again. A hole that the rows set to
        // 130 and whose column ramp gives 150 ends at 140.
        column.repair(scan.y0, scan.y1, value, 0.5);
    }
}
