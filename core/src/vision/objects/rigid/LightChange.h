#pragma once

#include "core/src/vision/objects/rigid/Similarity.h"
#include "core/src/vision/objects/rigid/View.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// What brings the `next` frame into the light of the `last` one, as most of the ground tells it.
/// The `camera` has moved the picture meanwhile. Both are `RGB24` or `RGBA32`.
objects::Tone lightChange(const Image& last, const Image& next, const objects::Similarity& camera);

/// Whether a thermal camera has changed over from white for what is hot to black, or back. Both are
/// `GREYSCALE`.
bool isReversed(const Image& last, const Image& next);
/// Makes a picture its own negative.
void reverse(Image& picture);

}  // namespace quarnel::vision
