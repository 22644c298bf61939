#pragma once

#include <initializer_list>
#include <opencv2/core.hpp>

#include "libs/imagecore/primitives/tic_ipp.h"

// How the primitives hand their pixels to OpenCV.
namespace tic_ipp {

/// Why a primitive cannot work on `pixels`, or 0.
int validate(const image& pixels);

/// Borrows the pixels. As a constant it can be written to, but never reallocated unnoticed.
const cv::Mat mat(const image& pixels);

/// With `margin` more pixels on every side, for the filters that read beyond their region.
inline const cv::Mat mat_with_margin(const image& pixels, int margin) {
    return mat(
        pixels.view(-margin, -margin, pixels.width() + 2 * margin, pixels.height() + 2 * margin));
}

inline cv::Scalar scalar(const pixel& value) {
    return {value.values[0], value.values[1], value.values[2]};
}

/// Runs `work` if all the images are usable.
int attempt(std::initializer_list<image> images, const auto& work) {
    for (const image& pixels : images) {
        if (const int status = validate(pixels)) return status;
    }
    try {
        work();
    } catch (const cv::Exception&) {
        return tic_ipp_failed;
    }
    return tic_ipp_ok;
}

/// The same for work that also writes through `results`.
int attempt(std::initializer_list<image> images, std::initializer_list<const void*> results,
            const auto& work) {
    for (const void* result : results) {
        if (!result) return tic_ipp_null_pointer;
    }
    return attempt(images, work);
}

}  // namespace tic_ipp
