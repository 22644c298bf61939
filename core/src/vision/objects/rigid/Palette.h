#pragma once

#include <Eigen/Core>

#include "core/src/vision/objects/rigid/View.h"

namespace quarnel::vision::objects {

/// Which colours something has, wherever on it they are: their mean, and how they vary.
class Palette {
public:
    void add(const Colour& colour, double weight);
    bool isEmpty() const { return _weight == 0; }

    /// The Bhattacharyya distance of the two normal distributions.
    friend double distance(const Palette& a, const Palette& b);

private:
    /// With the noise, which tells plain colours apart no better than that.
    Eigen::Matrix3d covariance() const;

    double _weight = 0;
    Eigen::Vector3d _sum = Eigen::Vector3d::Zero();
    Eigen::Matrix3d _squares = Eigen::Matrix3d::Zero();
};

}  // namespace quarnel::vision::objects
