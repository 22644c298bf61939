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
    /// What comes next is another scene.
    void forget() { _ground.forget(); }

    /// Makes the current image the previous one, and takes a new one.
    bool push(const Image& working);
    /// Where the middle of the current image best fits into the previous one, to a few pixels.
    struct Placement {
        double correlation = 0;
        double x = 0;
        double y = 0;
    };
    Placement placeMiddle() const;
    /// What maps `region` of the current image into the previous one. What `surroundings` shows
    /// helps to tell the camera's motion from that of things in the picture. Where the images
    /// seem to show different scenes, only ground that is surely found again tells otherwise;
    /// `missed` is then the correlation that they should have reached, and else 0.
    std::optional<Motion> estimate(const Rectangle& region, const Rectangle& surroundings,
                                   const Placement& placement, double missed);

private:
    struct Alignment {
        Homography toPrevious;
        double error;
    };
    bool isOfThisScene(const GroundFlow::Ground& ground, double missed) const;
    /// Or whether the placement is too vague to tell.
    bool agrees(const Alignment& alignment, const Placement& placement) const;
    std::optional<Alignment> align(const Rectangle& region, const Homography& start);
    /// For pictures without corners.
    std::optional<Homography> alignAll(const Rectangle& region, const Placement& placement);

    Point<double> getMiddle() const { return {_size.getWidth() / 2.0, _size.getHeight() / 2.0}; }

    GroundFlow _ground;
    KLTTracker _tracker;
    ImagePyramid _previous;
    ImagePyramid _current;
    Size _size;
};

}  // namespace quarnel::vision::stabilization
