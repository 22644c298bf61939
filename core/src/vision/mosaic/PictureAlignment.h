#pragma once

#include <opencv2/core.hpp>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::mosaic {

struct PictureAlignment {
    tnl_matrix_3x3 H;
    /// The standard deviation of where `H` takes the corners of the region, in pixels: the worst of
    /// them, as the disagreement between parts of the pictures lets one expect. Infinite where they
    /// do not determine `H`.
    double uncertainty = 0;
    /// What else the pictures differ in, as the shift in pixels that would cause it. Parts that a
    /// coder has shifted or mixed all alike show only here.
    double residue = 0;
    double likeness = 0;  ///< The share of their contrast that the pictures have in common.
};

/// What `alignPictures` works in. To take so much memory anew for each frame of a video can cost
/// more than the work.
struct AlignmentBuffers {
    cv::Mat from, alongX, alongY, to, warped;
};

/// Refines `start`, which takes `from` into `to` to within a few pixels, by all pixels of `region`
/// in which `mask` is 255; an empty one leaves out none. It hides the same part of both pictures.
/// All are 8-bit and equally large. Brightness and contrast may differ.
///
/// A coder that saves bits repeats parts of the last picture where they were, whatever the camera
/// does. Such parts count only if there are hardly any others.
PictureAlignment alignPictures(const cv::Mat& from, const cv::Mat& to, const tnl_matrix_3x3& start,
                               const cv::Rect& region, const cv::Mat& mask,
                               AlignmentBuffers& buffers);

/// By how many pixels the ground may move in an 8-bit picture before a coder takes notice.
double hiddenShift(const cv::Mat& image);

}  // namespace quarnel::vision::mosaic
