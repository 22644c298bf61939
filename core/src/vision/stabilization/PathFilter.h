#pragma once

#include "core/src/vision/stabilization/Motion.h"
#include "core/src/vision/stabilization/PathFollower.h"

namespace quarnel::vision::stabilization {

/// Smooths the camera's path.
class PathFilter {
public:
    struct Settings {
        double strength;
        double maximumCorrection;  ///< As a share of `width`.
        double width;              ///< Of the working image.
        bool lock;  ///< Or else a lasting lag of the smoothed position is worked off.
    };

    /// `step` maps the new frame to the one before.
    void advance(const Motion& step, const Settings& settings);
    /// Maps the latest frame to the smoothed view.
    const Motion& correction() const { return _correction; }

private:
    Motion _path;
    Motion _correction;
    PathFollower _position;
    PathFollower _angle;
    unsigned int _calmFrames = 0;
    bool _settled = false;
};

}  // namespace quarnel::vision::stabilization
