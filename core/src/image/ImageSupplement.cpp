/*
 * Turns off OpenCV's own threading, once however often it is called.
 */
#include "core/src/image/ImageSupplement.h"

#include <mutex>
#include <opencv2/core/utility.hpp>

namespace quarnel {

void ImageSupplement::initializeIPP() {
    static std::once_flag once;
    std::call_once(once, [] { cv::setNumThreads(0); });
}

}  // namespace quarnel
