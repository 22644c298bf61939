#pragma once

#include "core/src/vision/objects/rigid/Box.h"
#include "core/src/vision/objects/rigid/View.h"

namespace quarnel::vision::objects {

/// In pixels around the box: what `outline` needs to see.
constexpr int kSurroundings = 4;

/// The region with what it cuts off from an object that it holds too tightly: how much farther the
/// object goes on at both ends. It is looked at in a picture that is `shrinkage` times smaller.
Rectangle completed(const Image& frame, const Rectangle& region, int shrinkage);

/// Tells the object in `box` from the ground there, and from others that reach into it: the fourth
/// value of each colour becomes how surely it belongs to the object, from 0 to 1.
void outline(View& shown, const Box& box);

}  // namespace quarnel::vision::objects
