#pragma once

#include <opencv2/core.hpp>

#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// From the pixels of a grey frame to those of the one before, which showed the scene `shift`
/// farther back, unless the camera turned or zoomed.
cv::Matx33d toBefore(const Image& before, const Image& now, const cv::Point& shift);

}  // namespace quarnel::vision::objects
