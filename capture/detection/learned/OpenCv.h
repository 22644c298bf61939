#pragma once

namespace cv {
class Mat;
}

namespace Blob {

/// Throws std::invalid_argument unless `image` is empty or has one 8-bit channel. The first call
/// also switches OpenCV's thread pool off, as the detectors bring their own threads.
void PrepareOpenCvFor(const cv::Mat& image);

}  // namespace Blob
