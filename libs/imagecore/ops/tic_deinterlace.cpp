#include <Eigen/LU>

#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/primitives/tic_ipp_arithmetic.h"
#include "libs/numerics/tnl_median.h"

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

// Fields are compared by their differences along the rows, which horizontal stripes do not have.

/// Whether neighbouring rows differ more than those of one field do, as after a fast motion. Those
/// of a progressive picture differ half as much, and those of mere noise equally.
bool rows_alternate(const tic_grey_image& frame) {
    std::int64_t between_fields = 0, within_field = 0;
    for (int y = 2; y + 2 < frame.height(); ++y) {
        const std::uint8_t* rows[5];
        for (int i = 0; i < 5; ++i) rows[i] = frame.row(y - 2 + i);
        int near = 0, far = 0;
        for (int x = 0; x + 2 < frame.width(); ++x) {
            const auto slope = [x](const std::uint8_t* row) { return row[x + 2] - row[x]; };
            const int here = 2 * slope(rows[2]);
            near += std::abs(here - slope(rows[1]) - slope(rows[3]));
            far += std::abs(here - slope(rows[0]) - slope(rows[4]));
        }
        between_fields += near;
        within_field += far;
    }
    return between_fields > 1.05 * within_field;
}

/// How many pixels one field has moved against the other, where that is a few at most: a step of
/// Lucas and Kanade's method in each ninth of the frame, and the median of their lengths.
double field_motion(const tic_grey_image& frame) {
    constexpr int kParts = 3;
    constexpr double kFaint = 4;  // the squared steepness of what may be mere traces of coding
    const int width = frame.width() / 2 - 1, height = frame.height() / 4 - 1;
    if (width < 3 * kParts || height < 3 * kParts) return 0;

    // Of two columns by four rows. Both fields are centred on the same row.
    Eigen::ArrayXXf mean(width, height), change(width, height);
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* rows[5];
        for (int i = 0; i < 5; ++i) rows[i] = frame.row(4 * y + i);
        for (int x = 0; x < width; ++x) {
            const auto slope = [x](const std::uint8_t* row) { return row[2 * x + 2] - row[2 * x]; };
            const int even = slope(rows[0]) + 2 * slope(rows[2]) + slope(rows[4]);
            const int odd = 2 * (slope(rows[1]) + slope(rows[3]));
            mean(x, y) = even + odd;
            change(x, y) = 2 * (odd - even);
        }
    }

    std::vector<double> lengths(kParts * kParts);
    for (int part = 0; part < kParts * kParts; ++part) {
        const int w = width / kParts - 2, h = height / kParts - 2;
        const int x = part % kParts * (w + 2) + 1, y = part / kParts * (h + 2) + 1;
        // By pixels of the frame.
        const auto along = (mean.block(x + 1, y, w, h) - mean.block(x - 1, y, w, h)) / 4;
        const auto down = (mean.block(x, y + 1, w, h) - mean.block(x, y - 1, w, h)) / 8;
        const auto moved = change.block(x, y, w, h);
        const double shared = (along * down).sum();
        const Eigen::Matrix2d normal{{(along.square() + kFaint).sum(), shared},
                                     {shared, (down.square() + kFaint).sum()}};
        const Eigen::Vector2d side((along * moved).sum(), (down * moved).sum());
        lengths[part] = (normal.inverse() * side).norm();
    }
    return tnl_median(std::move(lengths));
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
    constexpr double kLeastMotion = 0.6;  // Less harms a picture less than the loss of a field.
    return rows_alternate(frame) || field_motion(frame) > kLeastMotion;
}

bool tic_interlace_detector::add(const tic_grey_image& frame) {
    constexpr int kSeenInFull = 50;
    constexpr int kLeastRows = 64, kMostBands = 8;
    if (m_interlaced) return true;
    const int bands = std::clamp(frame.height() / kLeastRows, 1, kMostBands);
    const int rows = frame.height() / bands;
    const int first = m_progressive % bands * rows;
    m_interlaced = (m_progressive < kSeenInFull ||
                    tic_shows_two_fields(frame.view(0, first, frame.width(), rows))) &&
                   tic_shows_two_fields(frame);
    ++m_progressive;
    return m_interlaced;
}
