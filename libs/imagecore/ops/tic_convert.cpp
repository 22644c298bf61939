/*
 * Converts images between pixel types, and also thins, crops, splits and merges them. Most members
 * of `tic_image_base` go through `apply`, which reads the image as the type they expect, sizes the
 * output and runs one primitive. The free functions mostly wrap these members to return a new
 * image. Images without pixels pass through the primitives without an error.
 */
#include "libs/imagecore/ops/tic_convert.h"

#include <cstring>
#include <tuple>

#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/primitives/tic_ipp_convert.h"

using namespace tic_detail;

namespace {

// Takes the conversion as a pointer to member, so that one body serves all the wrappers that
// return their result.
template <class Result>
Result converted(const tic_image_base& src, void (tic_image_base::*convert)(Result&) const) {
    Result dst;
    (src.*convert)(dst);
    return dst;
}

/// Ignores what is not a number.
std::pair<float, float> extremes(const tic_float_image& image) {
    // The order of arguments matters below: `std::min` and `std::max` return the first when the
    // comparison with a NaN is false, so `low` and `high` survive it.
    float low = 1e8F, high = -1e8F;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            low = std::min(low, image(x, y));
            high = std::max(high, image(x, y));
        }
    }
    return {low, high};
}

}  // namespace

void tic_image_base::subsample(int step, tic_image_base& dst) const {
    if (step < 1) throw tic_exception("Invalid subsampling step");
    const tic_image_base src = *this;  // `dst` may be this image
    // A width of 10 with step 3 gives 9 / 3 + 1 = 4 columns, from 0, 3, 6 and 9. Size 0 is handled
    // apart, because -1 / 3 + 1 would give 1.
    const auto reduced = [&](int size) { return size > 0 ? (size - 1) / step + 1 : 0; };
    dst.allocate(reduced(m_width), reduced(m_height), m_format, m_pixel_type);
    for (int y = 0; y < dst.height(); ++y) {
        for (int x = 0; x < dst.width(); ++x) {
            // Copies whole pixels as bytes, so it works for every format and pixel type.
            std::memmove(dst.address(x, y), src.address(x * step, y * step), dst.pixel_step());
        }
    }
}

void tic_image_base::convert_to_float(tic_float_image& dst) const {
    apply<tic_grey_image>(tic_ipp::convert, *this, dst);
}

// Unlike `convert_to_float`, this passes a range for the float side. `to_uchar` passes the same 0
// and 1, so the two must be changed together.
void tic_image_base::to_float(tic_float_image& dst) const {
    apply<tic_grey_image>(tic_ipp::scale, *this, dst, 0.0F, 1.0F);
}

void tic_image_base::ushort_to_float(tic_float_image& dst) const {
    apply<tic_ushort_image>(tic_ipp::convert, *this, dst);
}

void tic_image_base::float_to_ushort(tic_ushort_image& dst) const {
    apply<tic_float_image>(tic_ipp::convert, *this, dst);
}

void tic_image_base::to_grey(tic_grey_image& dst) const {
    apply<tic_colour_image>(tic_ipp::rgb_to_gray, *this, dst);
}

void tic_image_base::to_uchar(tic_grey_image& dst) const {
    apply<tic_float_image>(tic_ipp::scale, *this, dst, 0.0F, 1.0F);
}

void tic_image_base::float_to_uchar(tic_grey_image& dst, float low, float high) const {
    const auto src = operand<tic_float_image>(*this);
    dst.resize(m_width, m_height);
    // Equal bounds, such as 0 and 0, ask for the image's own range.
    if (low == high) std::tie(low, high) = extremes(src);
    for (int y = 0; y < m_height; ++y) {
        // Dividing makes `high` exactly 1, which multiplying by a reciprocal may not.
        std::transform(src.row(y), src.row(y) + m_width, dst.row(y), [=](float value) {
            const float t = (value - low) / (high - low);
            // Clamped before the cast, which is undefined for values that do not fit. With bounds
            // 10 and 20, 15 gives 127 and 25 gives 255. NaN fails the comparison and gives 0, as
            // does an image of one value, where t is 0 / 0.
            return static_cast<std::uint8_t>(t > 0 ? std::min(t, 1.0F) * 255 : 0);
        });
    }
}

tic_float_image tic_convert_to_float(const tic_grey_image& src) {
    return converted(src, &tic_image_base::convert_to_float);
}

tic_float_image tic_to_float(const tic_grey_image& src) {
    return converted(src, &tic_image_base::to_float);
}

tic_float_image tic_ushort_to_float(const tic_ushort_image& src) {
    return converted(src, &tic_image_base::ushort_to_float);
}

tic_ushort_image tic_float_to_ushort(const tic_float_image& src) {
    return converted(src, &tic_image_base::float_to_ushort);
}

tic_grey_image tic_to_uchar1(const tic_colour_image& src) {
    return converted(src, &tic_image_base::to_grey);
}

bool tic_crop_to_float(const tic_grey_image& src, const tic_rectangle<int>& rect,
                       tic_float_image& dst, tic_rectangle<int>& dst_rect) {
    // Tested first, so that a refusal leaves both outputs as they were.
    if (!src.bounds().contains(rect)) return false;
    src.view(rect).to_float(dst);
    // These are the bounds of the crop as an image of its own, not `rect`.
    dst_rect = dst.bounds();
    return true;
}

void tic_split_channels(const tic_colour_image& src, tic_grey_image& first, tic_grey_image& second,
                        tic_grey_image& third) {
    // The primitive writes into planes that must already have the size of the source.
    for (tic_grey_image* plane : {&first, &second, &third}) {
        plane->resize(src.width(), src.height());
    }
    check_unless_empty(tic_ipp::split_planes(src, first, second, third));
}

void tic_merge_channels(const tic_grey_image& first, const tic_grey_image& second,
                        const tic_grey_image& third, tic_colour_image& dst) {
    // Both comparisons come before the resize, so a mismatch throws while `dst` is still
    // unchanged.
    require_same_size(first, second);
    require_same_size(first, third);
    dst.resize(first.width(), first.height());
    check_unless_empty(tic_ipp::merge_planes(first, second, third, dst));
}
