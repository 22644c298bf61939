#pragma once

#include <array>
#include <opencv2/core.hpp>

namespace quarnel::vision::stabilization {

/// Moves a view smoothly along a camera's path, by four first-order low-pass filters in a row.
/// Where these would lag too far behind, the view is helped along. It does as a driver does behind
/// another car: it changes its speed as gently as the room between them allows.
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
    void help(const cv::Point2d& lag, const cv::Point2d& speed, double limit);

    cv::Point2d _camera;
    cv::Point2d _cameraSpeed;  ///< Without the shake.
    std::array<cv::Point2d, 4> _stages;
    cv::Point2d _offset;  ///< The slow mean of the camera's distance from the last stage.
    cv::Point2d _view;
    cv::Point2d _help;  ///< By how much more than by itself the view moves in a frame.
};

}  // namespace quarnel::vision::stabilization
