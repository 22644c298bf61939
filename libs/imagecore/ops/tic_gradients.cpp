/*
 * Computes derivatives of an image and turns a pair of them into length and angle. The Sobel
 * methods share one template that takes the order of the derivative along each axis, and the
 * forward differences share another. The polar step treats the image it is called on as the
 * horizontal derivative and its argument as the vertical one. Its 16-bit form runs the float form
 * on converted copies and then packs the results into fixed point.
 */
#include <cmath>

#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/ops/Polar.h"
#include "libs/imagecore/ops/tic_crop.h"

using namespace tic_detail;

namespace {

/// Weights of three neighbours, by the order of the derivative.
constexpr int kSobelTaps[3][3] = {{1, 2, 1}, {-1, 0, 1}, {1, -2, 1}};

/// Written out because most calls are for small patches, where OpenCV's set-up costs more than the
/// work.
template <int XOrder, int YOrder, class From, class To>
void derive(const tic_image<From>& src, tic_image<To>& dst) {
    // The kernel is the product of a vertical and a horizontal set of three weights, so each
    // column is summed first and the three sums are then combined. On a ramp rising by 1 per
    // pixel, the first derivative is 2 * (1 + 2 + 1) = 8. From 8-bit pixels no result exceeds 2040
    // in size, which fits 16 bits. `dst` must not share pixels with `src`, whose row y is read
    // again for row y + 1.
    const int width = src.width(), height = src.height();
    dst.resize(width, height);
    tic_clear_border(dst, 1, 1, width - 1, height - 1);
    constexpr const int *kAcross = kSobelTaps[XOrder], *kDown = kSobelTaps[YOrder];
    for (int y = 1; y < height - 1; ++y) {
        const From *above = src.row(y - 1), *level = src.row(y), *below = src.row(y + 1);
        const auto column = [=](int x) {
            return kDown[0] * above[x] + kDown[1] * level[x] + kDown[2] * below[x];
        };
        To* out = dst.row(y);
        for (int x = 1; x < width - 1; ++x) {
            out[x] = static_cast<To>(kAcross[0] * column(x - 1) + kAcross[1] * column(x) +
                                     kAcross[2] * column(x + 1));
        }
    }
}

template <class From, class To>
void subtract_neighbours(const tic_image<From>& src, tic_image<To>& dx, tic_image<To>& dy) {
    const int width = src.width(), height = src.height();
    dx.resize(width, height);
    dy.resize(width, height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const From here = src(x, y);
            // The last column has no right neighbour and the last row none below, so their
            // differences are 0. The source pixels are read before either output is written at (x,
            // y), and no later step reads (x, y) again.
            const To right = x + 1 < width ? src(x + 1, y) - here : 0;
            dy(x, y) = y + 1 < height ? src(x, y + 1) - here : 0;
            dx(x, y) = right;
        }
    }
}

}  // namespace

void tic_image_base::sobel(tic_short_image& dx, tic_short_image& dy) const {
    const auto src = operand<tic_grey_image>(*this);
    derive<1, 0>(src, dx);
    derive<0, 1>(src, dy);
}

void tic_image_base::sobel(tic_float_image& dx, tic_float_image& dy) const {
    const auto src = operand<tic_float_image>(*this);
    derive<1, 0>(src, dx);
    derive<0, 1>(src, dy);
}

void tic_image_base::sobel_second(tic_short_image& dxx, tic_short_image& dyy,
                                  tic_short_image& dxy) const {
    const auto src = operand<tic_grey_image>(*this);
    derive<2, 0>(src, dxx);
    derive<0, 2>(src, dyy);
    derive<1, 1>(src, dxy);
}

void tic_image_base::forward_differences(tic_short_image& dx, tic_short_image& dy) const {
    subtract_neighbours(tic_grey_image(*this), dx, dy);
}

void tic_image_base::forward_differences(tic_float_image& dx, tic_float_image& dy) const {
    subtract_neighbours(tic_float_image(*this), dx, dy);
}

void tic_image_base::magnitude_orientation(const tic_float_image& dy, tic_float_image& magnitude,
                                           tic_float_image& orientation) const {
    const auto across = operand<tic_float_image>(*this), down = operand<tic_float_image>(dy);
    // The loop below walks both inputs by the width and height of this image.
    require_same_size(across, down);
    magnitude.resize(m_width, m_height);
    orientation.resize(m_width, m_height);
    for (int y = 0; y < m_height; ++y) {
        to_polar(across.row(y), down.row(y), magnitude.row(y), orientation.row(y), m_width);
    }
}

void tic_image_base::magnitude_orientation(const tic_short_image& dy, tic_short_image& magnitude,
                                           tic_short_image& orientation) const {
    constexpr float kUnitsPerRadian = 1024;
    tic_float_image lengths, angles;
    tic_short_image(*this).cast<float>().magnitude_orientation(dy.cast<float>(), lengths, angles);
    magnitude.resize(m_width, m_height);
    orientation.resize(m_width, m_height);
    for (int y = 0; y < m_height; ++y) {
        for (int x = 0; x < m_width; ++x) {
            // Two components of 30000 have a length of about 42426, more than 16 bits hold, so
            // lengths stop at 32767. Angles are stored in steps of 1/1024 radian: 1.5 becomes
            // 1536.
            magnitude(x, y) =
                static_cast<std::int16_t>(std::lrint(std::min(lengths(x, y), 32767.0F)));
            orientation(x, y) =
                static_cast<std::int16_t>(std::lrint(angles(x, y) * kUnitsPerRadian));
        }
    }
}
