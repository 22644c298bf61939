/*
 * Refuses images whose pixels are not single bytes in two dimensions, but lets empty ones through.
 */
#include "capture/detection/learned/OpenCv.h"

#include <opencv2/core.hpp>
#include <stdexcept>

namespace Blob {

void PrepareOpenCvFor(const cv::Mat& image) {
    if (!image.empty() && (image.type() != CV_8UC1 || image.dims != 2)) {
        throw std::invalid_argument("Blob detection needs an 8-bit grey image");
    }
}

}  // namespace Blob
