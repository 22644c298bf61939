/*
 * Gathers statistics for each pixel over a video's frames and reads picture borders and overlays
 * from them. One accumulator keeps the brightest values, and judges rows and columns by their
 * medians. The other counts how often a pixel stands out above its local mean, and turns the
 * counts into a mask. Both let the first frame set the size, and raise their count only once a
 * frame has been taken in.
 */
#include "libs/imagecore/ops/tic_accumulators.h"

#include <opencv2/imgproc.hpp>

#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/primitives/tic_ipp_arithmetic.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"
#include "libs/numerics/tnl_median.h"

using namespace tic_detail;
using tic_ipp::mat;

namespace {

/// The first frame decides the size of the statistics.
void admit(const tic_grey_image& frame, int count, tic_grey_image& statistics) {
    if (count == 0) statistics = tic_grey_image(frame.width(), frame.height());
    require_same_size(frame, statistics);
}

int upper_median(const tic_grey_image& line) {
    // A column's pixels lie a row apart in the image, but the median needs them in one run.
    const tic_grey_image copy = line.clone();
    return tnl_median(std::vector(copy.data(), copy.data() + copy.size()));
}

/// The first and the last of `count` lines that are not dark, looking a quarter in from each end.
std::pair<int, int> bright_span(int count, const auto& is_dark) {
    const int quarter = static_cast<int>(count * 0.25);
    const int three_quarters = static_cast<int>(count * 0.75);
    int first = 0, last = count - 1;
    while (first < quarter && is_dark(first)) ++first;
    while (last > three_quarters && is_dark(last)) --last;
    // Of 100 lines with 10 dark ones at each end, this gives 10 and 89. A search that runs to its
    // limit, 25 or 75, found no end to the dark, and gives 0 or 100.
    return {first < quarter ? first : 0, last > three_quarters ? last : count};
}

int margin_of(int size) {
    // Two pixels is as far as a 5 x 5 window reaches, so around an inner pixel it stays within the
    // frame.
    return std::max(static_cast<int>(size * 0.05 + 0.5), 2);
}

}  // namespace

void tic_max_accumulator::add(const tic_grey_image& frame) {
    admit(frame, m_count, m_max);
    check_unless_empty(tic_ipp::attempt({frame, m_max}, [&] {
        cv::Mat brightest = mat(m_max);
        cv::max(mat(frame), brightest, brightest);
    }));
    ++m_count;
}

tic_rectangle<int> tic_max_accumulator::active_area() const {
    if (m_max.empty()) return m_max.bounds();
    const int width = m_max.width(), height = m_max.height();
    const auto [left, right] = bright_span(
        width, [&](int x) { return upper_median(m_max.view(x, 0, 1, height)) < m_threshold; });
    const auto [top, bottom] = bright_span(
        height, [&](int y) { return upper_median(m_max.view(0, y, width, 1)) < m_threshold; });
    return tic_rectangle<int>::from_corners(left, top, right, bottom);
}

void tic_overlay_accumulator::add(const tic_grey_image& frame) {
    constexpr int kMostFrames = 256;
    // A pixel hit in all 256 frames saturates at 255, still above the highest limit that `mask`
    // uses, 192.
    if (m_count == kMostFrames) return;
    admit(frame, m_count, m_hits);
    const int mx = margin_of(frame.width()), my = margin_of(frame.height());
    const cv::Rect inner(mx, my, frame.width() - 2 * mx, frame.height() - 2 * my);
    // A frame of 4 x 4 or less has no inner part, but is still counted.
    if (!inner.empty()) {
        tic_ipp_check(tic_ipp::attempt({frame}, [&] {
            const cv::Mat pixels = mat(frame)(inner), hits = mat(m_hits)(inner);
            cv::Mat mean, excess;
            cv::blur(pixels, mean, {5, 5});
            // Saturates at 0, so pixels darker than their surroundings never count: 200 over a
            // mean of 120 leaves 80, while 40 leaves 0.
            cv::subtract(pixels, mean, excess);
            // Adds 1 only where the excess passes the threshold. `hits` shares the pixels of
            // `m_hits`, which is thereby updated in place.
            cv::add(hits, 1, hits, excess > (m_threshold & 0xFF));
        }));
    }
    ++m_count;
}

bool tic_overlay_accumulator::mask(tic_grey_image& dst) const {
    constexpr int kLeastFrames = 20;
    constexpr int kGrowth = 5;
    if (m_count < kLeastFrames) return false;
    dst.resize(m_hits.width(), m_hits.height());
    // After 20 frames the limit is 15: a pixel with 15 hits is overlay, one with 14 is not.
    const int limit = static_cast<int>(m_count * 0.75);
    check_unless_empty(tic_ipp::compare_constant(m_hits, limit, dst, tic_ipp_less));
    // Erosion reads one pixel beyond its area, hence the rim that is left out. Each pass spreads
    // the zeros by one pixel.
    const tic_grey_image inner = dst.view_if_inside(1, 1, dst.width() - 2, dst.height() - 2);
    for (int i = 0; i < kGrowth; ++i) check_unless_empty(tic_ipp::erode3x3(inner, inner));
    return true;
}
