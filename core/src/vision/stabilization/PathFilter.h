#pragma once

#include <array>

#include "core/src/vision/stabilization/Motion.h"
#include "core/src/vision/stabilization/PanFollower.h"

namespace quarnel::vision::stabilization {

/// Smooths the camera's path by four first-order low-pass filters in a row. Where these would ask
/// for too large a correction, they are carried after the camera.
class PathFilter {
public:
    struct Settings {
        double strength;
        double maximumCorrection;  ///< As a share of `width`.
        double width;              ///< Of the working image.
        bool lock;
        bool recentre;  ///< Whether a lasting lag of the smoothed position is worked off.
        double frameRate = 30;
    };

    /// `step` maps the new frame to the one before.
    void advance(const Motion& step, const Settings& settings);
    /// Maps the latest frame to the smoothed view.
    const Motion& correction() const { return _correction; }

private:
    /// How much of its input a stage takes on in one frame.
    struct Gains {
        double translation;
        double rotation;
    };

    void smooth(const Gains& gains);
    void recentre(double gain, bool position);
    /// By how much further than the smooth stages alone the view must move.
    Motion help(const Motion& pathBefore, const Settings& settings, double haste);
    void carry(const Motion& help);
    Motion view() const;
    Motion seenFromView(const Motion& place) const;

    Motion _path;
    std::array<Motion, 4> _stages;
    Motion _offset;  ///< The slow mean of the path's deviation from the last stage.
    Motion _view;    ///< As of the latest frame.
    Motion _correction;
    PanFollower _across;
    PanFollower _down;
    PanFollower _turning;
    unsigned int _calmFrames = 0;
    bool _settled = false;
    std::array<double, 2> _freedom{1, 1};  ///< Of the view to move. It falls to 0 while settled.
};

}  // namespace quarnel::vision::stabilization
