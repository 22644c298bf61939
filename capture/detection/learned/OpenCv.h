#pragma once

namespace cv {
class Mat;
}

namespace Blob {

/// Throws std::invalid_argument unless `image` is empty or has one 8-bit channel.
void PrepareOpenCvFor(const cv::Mat& image);

}  // namespace Blob
