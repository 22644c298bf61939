#pragma once

#include <vector>

#include "quarnel/vision/KLTTracker.h"

namespace quarnel::vision {

/// The parameters of a kind of motion about the template's centre. The first two are the shift.
struct MotionModel {
    using Parameters = std::vector<double>;

    /// How fast a point (x, y) moves along one axis as a parameter grows from 0:
    /// constant + perX * x + perY * y.
    struct Velocity {
        float constant;
        float perX;
        float perY;
    };
    struct Derivative {
        Velocity horizontal;
        Velocity vertical;
    };

    /// Null for a value that names no model.
    static const MotionModel* find(KLTTracker::MotionModelEnum model);

    std::vector<Derivative> derivatives;  ///< One for each parameter.
    Homography (*toWarp)(const Parameters& p);
    /// As many numbers as there are parameters, all 0 for the identity.
    Parameters (*deviation)(const Homography& warp);
};

Homography makeTranslation(double x, double y);

}  // namespace quarnel::vision
