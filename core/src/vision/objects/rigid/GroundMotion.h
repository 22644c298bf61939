#pragma once

#include <opencv2/core.hpp>

#include "core/src/vision/objects/rigid/Similarity.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// How the whole scene moves from one grey frame to the next of the same size: it may also turn and
/// grow. Nothing moves where the frames do not tell.
objects::Similarity groundMotion(const Image& before, const Image& now);

/// The way back as a homography, which also holds where the camera looks at the ground slantwise.
/// Its places count from the middle of the first pixel.
cv::Matx33d toPictureBefore(const Image& before, const Image& now);

}  // namespace quarnel::vision
