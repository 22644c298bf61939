#pragma once

#include <array>

#include "core/src/vision/stabilization/Motion.h"

namespace quarnel::vision::stabilization {

/// Smooths the camera's path by four first-order low-pass filters in a row, which give way while
/// the correction that they ask for is too large.
class PathFilter {
public:
    struct Settings {
        double strength;
        double maximumCorrection;  ///< As a share of `width`.
        double width;              ///< Of the working image.
        bool lock;
        bool recentre;  ///< Whether a lasting lag of the smoothed position is worked off.
    };

    /// Starts at rest.
    explicit PathFilter(double strength = 0);

    /// `step` maps the new frame to the one before.
    void advance(const Motion& step, const Settings& settings);
    /// Maps the latest frame to the smoothed view.
    const Motion& correction() const { return _state.correction; }

private:
    /// How much of its input a stage takes on in one frame.
    struct Gains {
        double translation;
        double rotation;
    };

    struct State {
        Motion path;
        std::array<Motion, 4> stages;
        Motion offset;  ///< The slow mean of the path's deviation from the last stage.
        Motion correction;
    };

    State pass(const Motion& step, bool recentre) const;

    State _state;
    Gains _gains;
    unsigned int _calmFrames = 0;
    bool _settled = false;
};

}  // namespace quarnel::vision::stabilization
