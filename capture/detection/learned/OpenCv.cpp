#include "capture/detection/learned/OpenCv.h"

#include <mutex>
#include <opencv2/core.hpp>
#include <stdexcept>

namespace Blob {

void PrepareOpenCvFor(const cv::Mat& image) {
    static std::once_flag once;
    std::call_once(once, [] { cv::setNumThreads(0); });
    if (!image.empty() && (image.type() != CV_8UC1 || image.dims != 2)) {
        throw std::invalid_argument("Blob detection needs an 8-bit grey image");
    }
}

}  // namespace Blob
