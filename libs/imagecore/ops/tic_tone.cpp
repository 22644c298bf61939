/*
 * Counts pixel values, builds tone tables from the counts or from a gain and an offset, and maps
 * pixels through them. Two templates do the pixel work for the pixel types and channel counts in
 * use. They check rectangles and table lengths once, before their loops, which then index without
 * checks. Automatic levels chain the three stages: a histogram of one rectangle gives a table,
 * which is applied to another.
 */
#include "libs/imagecore/ops/tic_tone.h"

#include <array>
#include <cmath>
#include <numeric>
#include <span>

#include "libs/imagecore/ops/tic_histogram_cleaning.h"
#include "libs/imagecore/tic_truncate.h"

namespace {

constexpr int kLevels = 256;
// One entry for each value that T can hold, 256 or 65536, so a pixel can index a histogram or a
// checked table directly.
template <class T>
constexpr std::size_t kValues = std::size_t{1} << (8 * sizeof(T));

void require_inside(const tic_image_base& image, const tic_rectangle<int>& rect) {
    if (!image.bounds().contains(rect)) throw tic_exception("The rectangle leaves the image");
}

template <class T, int planes>
std::vector<tic_histogram> count(const tic_image<T, planes>& image,
                                 const tic_rectangle<int>& rect) {
    require_inside(image, rect);
    std::vector<tic_histogram> histograms(planes, tic_histogram(kValues<T>));
    const std::ptrdiff_t step = image.x_step();
    for (int y = rect.y0; y < rect.y1; ++y) {
        const T* pixel = image.row(y) + rect.x0 * step;
        for (int x = 0, width = rect.width(); x < width; ++x) {
            for (int c = 0; c < planes; ++c) ++histograms[c][pixel[x * step + c]];
        }
    }
    return histograms;
}

// Only `rect` of `dst` is written, at the same coordinates as in `src`. Each output depends on the
// one value at its own place, which is read before the write, so source and destination may be the
// same image.
template <class T, int planes>
void look_up(const std::array<std::span<const std::uint8_t>, std::size_t{planes}> tables,
             const tic_image<T, planes>& src, tic_image<std::uint8_t, planes>& dst,
             const tic_rectangle<int>& rect) {
    require_inside(src, rect);
    require_inside(dst, rect);
    for (const auto& table : tables) {
        if (table.size() < kValues<T>) throw tic_exception("The table is too short");
    }
    const std::ptrdiff_t src_step = src.x_step(), dst_step = dst.x_step();
    for (int y = rect.y0; y < rect.y1; ++y) {
        const T* from = src.row(y);
        std::uint8_t* to = dst.row(y);
        for (int x = rect.x0, end = rect.x1; x < end; ++x) {
            for (int c = 0; c < planes; ++c) {
                to[x * dst_step + c] = tables[c][from[x * src_step + c]];
            }
        }
    }
}

// The comparison is strict, so a limit of 0 skips empty levels and stops at the first one with
// pixels. With 5 pixels at level 10 and 5 at level 20, a limit of 5 gives 20. `otherwise` is
// returned when the sum never passes the limit, as with a fraction of 1 or an empty histogram.
int first_exceeding(const tic_histogram& bins, float limit, int otherwise) {
    std::int64_t sum = 0;
    for (int level = 0; level < kLevels; ++level) {
        sum += bins[level];
        if (static_cast<float>(sum) > limit) return level;
    }
    return otherwise;
}

/// The exponent that takes `mean` to `target`; 1 where there is none.
double gamma_for(double mean, float target) {
    if (!(mean > 0 && target > 0)) return 1;
    // Solves mean ^ gamma = target: a mean of 0.25 and a target of 0.5 give 0.5. A mean of 1
    // divides by zero, which ends at the lower limit, or as NaN when the target is 1 too.
    const double gamma = std::log(target) / std::log(mean);
    return std::isnan(gamma) ? 1 : std::clamp(gamma, 0.2, 1.5);
}

}  // namespace

tic_lut tic_gain_offset_lut(double gain, double offset) {
    tic_lut table(kLevels);
    for (int v = 0; v < kLevels; ++v) {
        // With gain 1.5 and offset 10, level 101 becomes 162, and level 200 would pass 255 and is
        // held there.
        table[v] = std::clamp(tic_truncate(v * gain + 0.5 + offset), 0, 255);
    }
    return table;
}

tic_lut tic_auto_levels_lut(float low_fraction, float high_fraction, float target,
                            const tic_histogram& histogram) {
    constexpr int kNarrowest = 16;
    if (histogram.size() < kLevels) throw tic_exception("The histogram is too short");
    // Cleaning works on a copy and comes before the total is taken, so the quantiles and the mean
    // count only the levels that remain.
    tic_histogram bins(histogram.begin(), histogram.begin() + kLevels);
    tic_clear_extremes_and_peak(bins);
    const double total = std::accumulate(bins.begin(), bins.end(), 0.0);
    int low = first_exceeding(bins, static_cast<float>(total) * low_fraction, 0);
    int high = first_exceeding(bins, static_cast<float>(total) * high_fraction, kLevels - 1);
    // Levels 100 and 104 become 94 and 110. This also catches quantiles in the wrong order and
    // keeps the range below from being 0. An end may fall outside 0 ... 255, which the clamp in
    // the final loop allows for.
    if (high - low < kNarrowest) {
        const double middle = (low + high) * 0.5;
        low = static_cast<int>(middle - kNarrowest / 2);
        high = static_cast<int>(middle + kNarrowest / 2);
    }

    double moment = 0;
    for (int level = 0; level < kLevels; ++level) {
        moment += static_cast<double>(level) * bins[level];
    }
    const double range = high - low;
    // The mean is expressed on the stretched scale: 100 between 50 and 250 is 0.25. An empty
    // histogram has no mean, and keeps the linear stretch from 0 to 255.
    const double gamma =
        total > 0 ? gamma_for((tic_truncate(moment / total) - low) / range, target) : 1;

    tic_lut table(kLevels);
    for (int level = 0; level < kLevels; ++level) {
        const double t = std::clamp((level - low) / range, 0.0, 1.0);
        table[level] = static_cast<std::uint8_t>(std::pow(t, gamma) * 255);
    }
    return table;
}

tic_histogram tic_histogram_8u_C1(const tic_grey_image& image, const tic_rectangle<int>& rect) {
    return count(image, rect).front();
}

std::vector<tic_histogram> tic_histogram_8u_C3(const tic_colour_image& image,
                                               const tic_rectangle<int>& rect) {
    return count(image, rect);
}

tic_histogram tic_histogram_16u_C1(const tic_ushort_image& image, const tic_rectangle<int>& rect) {
    return count(image, rect).front();
}

void tic_apply_lut_8u_C1(const tic_lut& table, const tic_grey_image& src, tic_grey_image& dst,
                         const tic_rectangle<int>& rect) {
    look_up({table}, src, dst, rect);
}

void tic_apply_lut_8u_C3(const tic_lut& table, const tic_colour_image& src, tic_colour_image& dst,
                         const tic_rectangle<int>& rect) {
    look_up({table, table, table}, src, dst, rect);
    dst.reformat(src);
}

void tic_apply_luts_8u_C3(const std::vector<tic_lut>& tables, const tic_colour_image& src,
                          tic_colour_image& dst, const tic_rectangle<int>& rect) {
    if (tables.size() < 3) throw tic_exception("Three tables are needed");
    look_up({tables[0], tables[1], tables[2]}, src, dst, rect);
}

void tic_apply_lut_16u_to_8u(const tic_lut& table, const tic_ushort_image& src, tic_grey_image& dst,
                             const tic_rectangle<int>& rect) {
    look_up({table}, src, dst, rect);
}

void tic_auto_levels_8u(const tic_grey_image& src, tic_grey_image& dst,
                        const tic_rectangle<int>& histogram_rect, const tic_rectangle<int>& rect,
                        float low_fraction, float high_fraction, float target) {
    // The table is complete before the first pixel is written, so working in place does not
    // disturb the histogram even when the two rectangles overlap.
    const tic_histogram histogram = tic_histogram_8u_C1(src, histogram_rect);
    tic_apply_lut_8u_C1(tic_auto_levels_lut(low_fraction, high_fraction, target, histogram), src,
                        dst, rect);
}
