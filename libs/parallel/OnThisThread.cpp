#include "libs/parallel/OnThisThread.h"

#include <opencv2/core/utility.hpp>

namespace quarnel::parallel {

// OpenCV runs loops within a loop on one thread.
void onThisThread(const std::function<void()>& work) {
    cv::parallel_for_({0, 1}, [&](const cv::Range&) { work(); });
}

}  // namespace quarnel::parallel
