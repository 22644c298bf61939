#pragma once

#include <opencv2/core.hpp>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/Planes.h"

/// What it takes to run OpenCV on an image's own memory.
namespace quarnel::planes {

/// One plane, sharing its memory. The caller keeps the image's constness.
inline cv::Mat view(const Image& image, unsigned int plane = 0) {
    return cv::Mat(static_cast<int>(height(image, plane)), static_cast<int>(width(image, plane)),
                   CV_8UC(static_cast<int>(image.getBytesPerPixel())),
                   const_cast<unsigned char*>(image.getBaseAddress(plane)), image.getStride(plane));
}

inline cv::Rect toRect(const Rectangle& region) {
    return {region.getX(), region.getY(), static_cast<int>(region.getWidth()),
            static_cast<int>(region.getHeight())};
}

/// Copies the first three bytes of each pixel and leaves a fourth as it is.
inline void copyColors(const cv::Mat& source, cv::Mat destination) {
    if (destination.channels() == 4) {
        cv::mixChannels(source, destination, {0, 0, 1, 1, 2, 2});
    } else {
        source.copyTo(destination);
    }
}

}  // namespace quarnel::planes
