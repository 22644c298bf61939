#pragma once

#include <Eigen/Core>

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/base/Rectangle.h"

namespace quarnel::vision::serial {

/// Tells the camera's motion from what a coder does to pictures of dull ground: it shifts whole
/// ones by a pixel or two, and all that are compared with these agree on it. But shifts come and
/// go, while the camera moves on. A Kalman filter weighs the one against the other.
///
/// Maps lead from the last frame taken in to the one before, and are near the identity.
class CameraMotion {
public:
    /// Where the pictures show a frame, with standard deviations in pixels.
    struct Sight {
        tnl_matrix_3x3 map;
        int frames;    ///< Since the one that `map` leads to.
        double error;  ///< Of comparing the pictures.
        double shift;  ///< By which a coder may have shifted the frame's.
    };

    bool isKnown() const { return _covariance(1, 1) < kUnknown; }
    /// Of a frame that comes so many after the last, if the motion goes on.
    tnl_matrix_3x3 expectedMap(int frames) const;

    void takeIn(const Sight& sight, const Rectangle& region);
    /// The same motion, as if the last frame were the first.
    CameraMotion fromHere() const;

    const tnl_matrix_3x3& map() const { return _map; }
    double uncertainty() const { return _uncertainty; }  ///< Of `map`, in pixels.

    /// From where things are in the last frame's picture to where the camera saw them.
    tnl_matrix_3x3 unshift() const;
    double shift() const { return _shift; }  ///< Its size, in pixels.

private:
    void goOn(int frames, double error);

    static constexpr double kUnknown = 1e4;

    tnl_matrix_3x3 _map = tnl_matrix_3x3::Identity();
    tnl_matrix_3x3 _seen = tnl_matrix_3x3::Identity();   ///< The same by the pictures alone.
    tnl_matrix_3x3 _step = tnl_matrix_3x3::Identity();   ///< What each frame adds.
    tnl_matrix_3x3 _meanShift = tnl_matrix_3x3::Zero();  ///< Of the last few pictures.
    double _shift = 0;
    double _uncertainty = 0;

    /// Of the last frame's place and of `_step`, in square pixels.
    Eigen::Matrix2d _covariance = Eigen::Vector2d(0, kUnknown).asDiagonal();
};

}  // namespace quarnel::vision::serial
