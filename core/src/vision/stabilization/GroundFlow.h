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
    /// Forgets what was seen to move by itself.
    void forget() { _strangeness.release(); }

    /// The similarity that maps the current image into the previous one. Corners all over
    /// `surroundings` tell which of several motions is the camera's, and those in `region` how it
    /// moved exactly. They are sought `offset` from where they were. Nothing if too few agree.
    std::optional<Homography> find(const Rectangle& region, const Rectangle& surroundings,
                                   const Point<double>& offset);

private:
    struct Corner {
        Pair places;
        cv::Point cell;
        double trust;  ///< That it belongs to the ground: 0 to 1.
    };

    /// Makes a picture in which neither brightness nor contrast differs from place to place.
    void evenOut(const cv::Mat& grey, cv::Mat even);
    std::vector<Corner> choose(const Rectangle& surroundings);
    /// Drops the corners that are not found again.
    void follow(std::vector<Corner>& corners, const Point<double>& offset) const;
    std::vector<Pair> groundNear(const cv::Matx33d& transform, const std::vector<Corner>& corners,
                                 const Rectangle& region) const;
    void learn(const cv::Matx33d& transform, const std::vector<Corner>& corners,
               const std::vector<Pair>& ground);

    tic_grey_pyramid _previous;
    tic_grey_pyramid _current;
    cv::Mat _mask;         ///< Of half the size.
    cv::Mat _strangeness;  ///< By cell, how often what is there moved unlike the ground: 0 to 1.
    // Kept for their memory only.
    cv::Mat _means;
    cv::Mat _squares;
    cv::Mat1f _response;
};

}  // namespace quarnel::vision::stabilization
