/*
 * Fills, copies, mirrors and rearranges pixels without changing their meaning. Arguments such as
 * axes, shifts and channel orders are checked first, then `attempt` validates the images and runs
 * the work. OpenCV does most of it, while shifts by fractions of a pixel and channel orders have
 * their own loops in `interpolate` and `reorder`. Destinations are borrowed memory and must
 * already have the fitting size and type.
 */
#include "libs/imagecore/primitives/tic_ipp_copy.h"

#include <algorithm>

#include "libs/imagecore/primitives/Views.h"

namespace tic_ipp {
namespace {

// Blends linearly along x in two neighbouring rows, then between the rows. With dx = 0.25 and dy =
// 0, the neighbours 10 and 20 give 12.5, stored as 13 in 8 bits.
template <class From, class To>
void interpolate(const image& src, const image& dst, float dx, float dy) {
    // A shift of 0 makes the neighbour the pixel itself, so nothing beyond the size of `dst` is
    // read. With a positive shift, `src` needs one more column or row than `dst`.
    const int right = dx > 0, down = dy > 0, width = dst.width();
    for (int y = 0; y < dst.height(); ++y) {
        const auto* upper = reinterpret_cast<const From*>(src.address(0, y));
        const auto* lower = reinterpret_cast<const From*>(src.address(0, y + down));
        auto* out = reinterpret_cast<To*>(dst.address(0, y));
        for (int x = 0; x < width; ++x) {
            const float top = upper[x] + dx * (upper[x + right] - upper[x]);
            const float bottom = lower[x] + dx * (lower[x + right] - lower[x]);
            // The cast cuts off the fraction, so adding a half first rounds integer results.
            out[x] =
                static_cast<To>(top + dy * (bottom - top) + (std::is_integral_v<To> ? 0.5F : 0));
        }
    }
}

/// A source channel that the image lacks is `value` if it is the next one, and else leaves `dst`.
int reorder(const image& src, const image& dst, const int* order, int largest, u8 value) {
    if (!order) return tic_ipp_null_pointer;
    // The bytes of a pixel serve as its number of channels, so this works on 8-bit images, with at
    // most 4 channels in `src`.
    const int from = src.pixel_step(), to = dst.pixel_step();
    // The whole order is checked before a pixel is written, so a bad entry leaves `dst` untouched.
    if (std::any_of(order, order + to, [&](int c) { return c < 0 || c > largest; })) {
        return tic_ipp_bad_argument;
    }
    return attempt({src, dst}, [&] {
        for (int y = 0; y < src.height(); ++y) {
            for (int x = 0; x < src.width(); ++x) {
                // The source pixel is copied over these defaults, so a fourth source channel
                // replaces `value`. With the order 2, 1, 0, 3 and the value 255, the pixel 10, 20,
                // 30 becomes 30, 20, 10, 255. The local copy also lets `src` and `dst` be the same
                // image.
                u8 channels[4] = {0, 0, 0, value};
                std::copy_n(src.address(x, y), from, channels);
                for (int c = 0; c < to; ++c) {
                    if (order[c] < 4) dst.address(x, y)[c] = channels[order[c]];
                }
            }
        }
    });
}

}  // namespace

int set(const pixel& value, const image& dst) {
    if (value.is_null) return tic_ipp_null_pointer;
    // The copied header is not constant and so accepts the assignment, which fills the shared
    // pixels.
    return attempt({dst}, [&] { cv::Mat(mat(dst)) = scalar(value); });
}

int image_ramp(const image& dst, float offset, float slope, int axis) {
    if (axis != 0 && axis != 1) return tic_ipp_bad_argument;
    return attempt({dst}, [&] {
        // Computed in floats and converted at the end, so that values are rounded and saturated:
        // the offset 250 and the slope 2 give 250, 252, 254, 255 in 8 bits. The ramp has one
        // channel, and so must `dst`.
        cv::Mat1f ramp(dst.height(), dst.width());
        for (int y = 0; y < ramp.rows; ++y) {
            for (int x = 0; x < ramp.cols; ++x) ramp(y, x) = offset + slope * (axis == 0 ? x : y);
        }
        ramp.convertTo(mat(dst), mat(dst).type());
    });
}

int copy(const image& src, const image& dst) {
    return attempt({src, dst}, [&] { mat(src).copyTo(mat(dst)); });
}

int copy_masked(const image& src, const image& dst, const u8* mask, int mask_step) {
    // The mask has one byte per pixel of `src`. Where it is 0, `dst` keeps its pixel.
    const image selection = region<1>(mask, mask_step, src.ipp_size());
    return attempt({src, dst, selection}, [&] { mat(src).copyTo(mat(dst), mat(selection)); });
}

int copy_const_border(const image& src, const image& dst, int top, int left, const pixel& value) {
    if (value.is_null) return tic_ipp_null_pointer;
    // Ensures that no border below is negative. The bottom and right ones are what remains: a
    // `dst` 10 high with `top` = 2 and a `src` 5 high leaves 3 rows at the bottom.
    if (top < 0 || left < 0 || dst.height() - top < src.height() ||
        dst.width() - left < src.width()) {
        return tic_ipp_bad_size;
    }
    return attempt({src, dst}, [&] {
        cv::copyMakeBorder(mat(src), mat(dst), top, dst.height() - top - src.height(), left,
                           dst.width() - left - src.width(), cv::BORDER_CONSTANT, scalar(value));
    });
}

int copy_subpix(const image& src, const image& dst, float dx, float dy) {
    if (!(dx >= 0 && dx <= 1 && dy >= 0 && dy <= 1)) return tic_ipp_bad_argument;
    // An 8-bit `dst` implies an 8-bit `src`. A float `dst` takes either type.
    const auto kernel = dst.pixel_type() == tic_8u   ? interpolate<u8, u8>
                        : src.pixel_type() == tic_8u ? interpolate<u8, float>
                                                     : interpolate<float, float>;
    return attempt({src, dst}, [&] { kernel(src, dst, dx, dy); });
}

int mirror(const image& src, const image& dst, int axis) {
    if (axis < 0 || axis > 2) return tic_ipp_bad_argument;
    // OpenCV flips upside down for 0, left to right for 1, and both ways for a negative code.
    return attempt({src, dst}, [&] { cv::flip(mat(src), mat(dst), axis == 2 ? -1 : axis); });
}

int swap_channels(const image& src, const image& dst, const int* order) {
    // The limit admits just the channels that `src` has, so the fill value 0 is never used.
    return reorder(src, dst, order, src.pixel_step() - 1, 0);
}

int swap_and_add_channel(const image& src, const image& dst, const int* order, u8 value) {
    // Without an upper limit, an entry of 4 or more is a valid way to leave that channel of `dst`
    // alone.
    return reorder(src, dst, order, std::numeric_limits<int>::max(), value);
}

int merge_planes(const image& first, const image& second, const image& third, const image& dst) {
    return attempt({first, second, third, dst}, [&] {
        const cv::Mat planes[] = {mat(first), mat(second), mat(third)};
        cv::merge(planes, 3, mat(dst));
    });
}

int split_planes(const image& src, const image& first, const image& second, const image& third) {
    return attempt({src, first, second, third}, [&] {
        // These headers point to the caller's planes. Each must have one channel and the size and
        // depth of `src`, because `cv::split` gives a header that does not fit new memory of its
        // own.
        cv::Mat planes[] = {mat(first), mat(second), mat(third)};
        cv::split(mat(src), planes);
    });
}

}  // namespace tic_ipp
