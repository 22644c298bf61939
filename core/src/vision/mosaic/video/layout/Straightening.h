#pragma once

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

// Choosing the plane of a mosaic that has no metadata. A set holds the frame-to-mosaic homography
// of each frame, and comes back normalised.
namespace Tarrow {

/// The mean of (r - 1)², where r >= 1 is the factor by which a member grows or shrinks the area of
/// the rectangle; `kInfiniteCost` when one crosses the horizon.
double ScaleDistortionCost(int x, int y, int width, int height, const Homographies& set);

/// Expresses the set in the plane of the first frame that gives the least cost. False, with the
/// set unchanged, when every choice crosses the horizon.
bool ChooseReferenceFrame(const FrameRect& rect, int& index, double& cost, Homographies& set);

/// Turns the camera `K` by `b` radians about its horizontal axis, then by `a` about its vertical.
void ApplyVirtualRotation(double a, double b, const tnl_matrix_3x3& K, Homographies& set);
/// Applies the rotation and focal length, out of a grid, that give the least cost. This takes the
/// slant out of a mosaic whose reference frame is oblique.
void RectifyByVirtualRotation(const FrameRect& rect, Homographies& set);

/// Turns the mosaic in its plane, by a multiple of 5 degrees, to the flattest bounding box.
void MinimiseMosaicHeight(const FrameRect& rect, Homographies& set);

}  // namespace Tarrow
