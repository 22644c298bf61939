#pragma once

#include <array>
#include <opencv2/core.hpp>

namespace quarnel::vision::stabilization {

/// Moves a view smoothly along a camera's path, by four first-order low-pass filters in a row.
/// Where these would lag far behind, the view is carried along with the camera's pan.
class PathFollower {
public:
    struct Settings {
        double gain;    ///< How much of its input a filter takes on in a frame.
        double limit;   ///< The largest distance from the camera.
        bool recentre;  ///< Whether a lasting lag is worked off.
        bool hold;      ///< Whether the view stays where it is.
    };

    /// Takes the camera's next position, and gives the view's.
    cv::Point2d follow(const cv::Point2d& camera, const Settings& settings);

private:
    cv::Point2d _camera;
    cv::Point2d _pan;  ///< The camera's mean speed, without the shake.
    std::array<cv::Point2d, 4> _stages;
    cv::Point2d _offset;  ///< The slow mean of the camera's distance from the last stage.
    cv::Point2d _view;
};

}  // namespace quarnel::vision::stabilization
