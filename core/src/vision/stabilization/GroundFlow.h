#pragma once

#include <opencv2/core.hpp>
#include <optional>
#include <vector>

#include "core/src/vision/stabilization/GroundMemory.h"
#include "core/src/vision/stabilization/OverlayMemory.h"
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
    void forget() {
        _unquestioned = 0;
        _strangeness.release();
        _memory.forget();
        _overlays.forget();
    }

    struct Ground {
        Homography toPrevious;
        double share;  ///< Of the corners: those that agree.
    };
    /// The similarity that maps the current image into the previous one. Corners all over
    /// `surroundings` tell which of several motions is the camera's, and those in `region` how it
    /// moved exactly. Nothing if too few agree.
    std::optional<Ground> find(const Rectangle& region, const Rectangle& surroundings);

private:
    struct Corner {
        Pair places;
        cv::Point cell;
        double trust;  ///< That it belongs to the ground: 0 to 1.
    };

    /// Where neither the mask nor anything burned in hides the ground. Empty if that is everywhere.
    cv::Mat findVisible() const;
    /// Gives what is hidden the mean of its surroundings: an edge there would stand still, and hold
    /// back the corners near it.
    void paintOver(cv::Mat& picture, const cv::Mat& hidden);
    /// Makes a picture in which neither brightness nor contrast differs from place to place.
    void evenOut(const cv::Mat& grey, cv::Mat even);
    /// By the smaller eigenvalue of what the slopes around each pixel tell.
    void findCorners(const cv::Mat& picture);
    std::vector<Corner> choose(const Rectangle& surroundings);
    /// Those that are found again, when sought `offset` from where they were, from a level on.
    std::vector<Corner> follow(const std::vector<Corner>& corners, const cv::Point2d& offset,
                               int topLevel) const;
    struct Agreement {
        std::vector<Corner> corners;
        cv::Matx33d toPrevious;
        double support;  ///< About as many corners as agree.
    };
    /// The motion that most corners agree on.
    Agreement agreeOn(std::vector<Corner> corners) const;
    std::vector<Pair> groundNear(const cv::Matx33d& transform, const std::vector<Corner>& corners,
                                 const Rectangle& region, double tolerance) const;
    /// Those whose surroundings moved so, too.
    std::vector<Pair> groundOf(const cv::Matx33d& transform,
                               const std::vector<Corner>& corners) const;
    std::vector<cv::Matx33d> findRivals(const cv::Matx33d& transform,
                                        const std::vector<Corner>& corners) const;
    void learn(const cv::Matx33d& transform, const std::vector<Corner>& corners,
               const std::vector<Pair>& ground);

    tic_grey_pyramid _previous;
    tic_grey_pyramid _current;
    GroundMemory _memory;
    OverlayMemory _overlays;
    int _unquestioned = 0;  ///< For so many frames more, corners that agree are believed.
    cv::Mat _mask;          ///< Of half the size.
    cv::Mat _visible;       ///< In the current image, of half the size.
    cv::Mat _strangeness;   ///< By cell, how often what is there moved unlike the ground: 0 to 1.
    // Kept for their memory only.
    cv::Mat _soft;
    cv::Mat _means;
    cv::Mat _squares;
    cv::Mat1s _across;
    cv::Mat1s _down;
    cv::Mat1f _response;
};

}  // namespace quarnel::vision::stabilization
