#pragma once

#include <opencv2/core.hpp>
#include <optional>
#include <vector>

#include "core/src/vision/tracking/registration/Consensus.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::stabilization {

/// Finds how the camera moved by the corners that agree on it, whatever else moves in the picture
/// and whatever the light does.
class GroundFlow {
public:
    /// Makes the current image the previous one, and takes a new one.
    void push(const Image& working);
    /// Corners are followed where it is true. As large as the images, or 0 x 0 for none.
    void setMask(const Mask& mask);

    struct Ground {
        Homography toPrevious;
        double share;  ///< Of the corners: those that agree.
    };
    /// The similarity that maps the current image into the previous one, by the corners in `region`
    /// of that. Where they may have moved far, `placed` tells about how far. Nothing if too few
    /// agree.
    std::optional<Ground> find(const Rectangle& region, const cv::Point2d& placed);

private:
    /// Makes a picture in which neither brightness nor contrast differs from place to place.
    void evenOut(const cv::Mat& grey, cv::Mat even);
    std::vector<cv::Point2d> choose(const Rectangle& region);
    /// Those that are found again, when sought `offset` from where they were.
    std::vector<Pair> follow(const std::vector<cv::Point2d>& corners,
                             const cv::Point2d& offset) const;

    tic_grey_pyramid _previous;
    tic_grey_pyramid _current;
    cv::Mat _mask;  ///< Of half the size.
    // Kept for their memory only.
    cv::Mat _soft;
    cv::Mat _means;
    cv::Mat _squares;
    cv::Mat1f _response;
};

}  // namespace quarnel::vision::stabilization
