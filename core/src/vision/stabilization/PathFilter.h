#pragma once

#include <array>
#include <opencv2/core.hpp>

#include "core/src/vision/stabilization/Motion.h"

namespace quarnel::vision::stabilization {

/// Smooths the camera's path by four first-order low-pass filters in a row. Where these would ask
/// for too large a correction, the view follows the path more closely, and gathers speed gently.
/// Once it moves as fast as the camera, it need not follow its shake.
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
    using Stages = std::array<Motion, 4>;

    const Motion& follow(Stages& stages, const Gains& gains) const;
    /// Tells how near the view is to its limit: 0 to 1.
    double giveWay(const Motion& lag, const Settings& settings, double restGain);
    /// The more `need`, the sooner the view takes on the camera's speed. It always slows down with
    /// it.
    void keepPace(double need, double haste);

    Motion _path;
    Stages _smooth;
    Stages _brisk;              ///< Smooth enough to show no shake, and never far behind.
    cv::Point2d _speed;         ///< The camera's, smoothed.
    cv::Point2d _lastingSpeed;  ///< Smoothed twice.
    cv::Point2d _pace;          ///< At which the smooth stages are carried along.
    Motion _offset;  ///< The slow mean of the path's deviation from the last smooth stage.
    Motion _rest;    ///< The slow mean of how far the path is from the last brisk stage.
    Motion _correction;
    unsigned int _calmFrames = 0;
    bool _settled = false;
    std::array<double, 2> _freedom{1, 1};  ///< Of the view to move. It falls to 0 while settled.
};

}  // namespace quarnel::vision::stabilization
