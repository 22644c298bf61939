#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"
#include "libs/imagecore/tic_image.h"

// What the whole-image operations share.
namespace tic_detail {

/// Throws for a primitive's refusal, unless there just were no pixels to work on.
inline void check_unless_empty(int status) {
    if (status != tic_ipp_bad_size && status != tic_ipp_null_pointer) tic_ipp_check(status);
}

/// `image` as the type that an operation reads row by row. The copy keeps the pixels alive when the
/// same image is also an output.
template <class Image>
Image operand(const tic_image_base& image) {
    const Image typed = image;
    if (!typed.empty() && !typed.has_adjacent_pixels()) tic_ipp_check(tic_ipp_bad_step);
    return typed;
}

inline void require_same_size(const tic_image_base& a, const tic_image_base& b) {
    if (a.ipp_size() != b.ipp_size()) throw tic_exception("The images differ in size");
}

/// Sizes `dst` like `src`, and runs a primitive's operation from the one to the other.
template <class Source, class Operation>
void apply(Operation operation, const tic_image_base& src, tic_image_base& dst, auto... more) {
    const auto pixels = operand<Source>(src);
    dst.resize(pixels.width(), pixels.height());
    check_unless_empty(operation(pixels, dst, more...));
}

}  // namespace tic_detail
