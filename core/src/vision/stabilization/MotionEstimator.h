#pragma once

#include <optional>

#include "core/src/vision/stabilization/GroundFlow.h"
#include "core/src/vision/stabilization/Motion.h"
#include "quarnel/vision/ImagePyramid.h"
#include "quarnel/vision/KLTTracker.h"

namespace quarnel::vision::stabilization {

/// Measures the motion between consecutive working images.
class MotionEstimator {
public:
    bool initialize(KLTTracker::MotionModelEnum model);
    void setModel(KLTTracker::MotionModelEnum model) { _tracker.setMotionModel(model); }
    bool setMask(const Mask& mask) {
        _ground.setMask(mask);
        return _tracker.setTemplateMask(mask);
    }

    /// Makes the current image the previous one, and takes a new one.
    bool push(const Image& working);
    /// What maps the current image into the previous one, by what `region` shows. Nothing if they
    /// seem to show different scenes: their middles correlate by less than `leastCorrelation`, and
    /// few corners are found again.
    std::optional<Motion> estimate(const Rectangle& region, double leastCorrelation);

private:
    /// Where the middle of the current image best fits into the previous one, to a few pixels.
    struct Placement {
        double correlation = 0;
        cv::Point2d way;
    };
    Placement placeMiddle() const;
    /// For pictures without corners.
    std::optional<Homography> align(const Rectangle& region);

    GroundFlow _ground;
    KLTTracker _tracker;
    ImagePyramid _previous;
    ImagePyramid _current;
    Size _size;
};

}  // namespace quarnel::vision::stabilization
