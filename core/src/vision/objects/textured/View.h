#pragma once

#include <vector>

#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// After which an object is known well. The first views show the ground in its box as well.
inline constexpr int kFewestViews = 8;

/// Samples `side` x `side` pixels of a region of `size` at `placement`, of which the middle counts
/// most. The dot product of two views is their likeness, up to 1, whatever the light.
std::vector<double> viewOf(const Image& frame, const Placement& placement, const Size& size,
                           int side);

/// The likeness of a region to what is `remembered` of it, by as much as lies in the frame. 0 if
/// that is less than half.
double likenessTo(const std::vector<double>& remembered, const Image& frame,
                  const Placement& placement, const Size& size, int side);

/// Takes a `share` of a newer view into a remembered one.
void renew(std::vector<double>& remembered, const std::vector<double>& view, double share);

/// Gives a corner the view of its patch as its descriptor. `angle` is that of the object.
void describe(Feature& corner, const Image& frame, double angle);

/// Moves a corner by up to a pixel to where it looks most as `remembered`, and describes it by what
/// was remembered, which follows its view slowly. Gives the difference of the two.
double settle(Feature& corner, const std::vector<double>& remembered, const Image& frame,
              double angle);

}  // namespace quarnel::vision::objects
