#pragma once

#include <vector>

#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// Gives a corner the view of its patch as its descriptor. `angle` is that of the object.
void describe(Feature& corner, const Image& frame, double angle);

/// Moves a corner by up to a pixel to where it looks most as `remembered`, and describes it by what
/// was remembered, which follows its view slowly. Gives the difference of the two.
double settle(Feature& corner, const std::vector<double>& remembered, const Image& frame,
              double angle);

}  // namespace quarnel::vision::objects
