#pragma once

#include <vector>

#include "core/src/vision/tracking/klt/MotionModel.h"

namespace quarnel::vision {

/// The Gauss-Newton iterations of `KLTTracker` on one level. The derivatives are the template's,
/// so they and the Hessian are found once (Baker and Matthews, "Lucas-Kanade 20 Years On").
class LevelAlignment {
public:
    /// A region of a borrowed float image.
    struct Window {
        const Matrix<float>* pixels;
        Rectangle region;
    };

    struct Problem {
        Window pattern;
        Window target;
        Window mask;  ///< `pixels` is null without one.
        KLTTracker::MotionModelEnum model;
        unsigned int maximumIterations;
        int outlierThreshold;
        double initialEstimateWeight;
    };

    /// `residual` is left holding the last error image. `scratch` grows as needed.
    LevelAlignment(const Problem& problem, Matrix<float>& residual, std::vector<float>& scratch);

    /// Refines `estimate`, which is in the level's coordinates.
    KLTTracker::ResultEnum run(Homography& estimate);

    unsigned int getIterations() const { return _iterations; }
    double getRMSError() const { return _rmsError; }

private:
    /// hessian * step = -gradient
    struct System {
        Matrix<double> hessian;
        std::vector<double> gradient;
        double cost = 0;
    };

    bool borrowImages();
    bool computeSteepestDescentImages();
    bool computeHessian();
    bool applyMask(Matrix<float>& values) const;
    bool resampleTarget(const Homography& warp);
    bool computeResidual(const Homography& warp);
    void addPrior(System& system, const Homography& drift) const;
    /// `drift` is the warp relative to the initial one.
    bool findStep(MotionModel::Parameters& step, const Homography& warp, const Homography& drift);

    const Problem& _problem;
    const MotionModel* _model;
    const unsigned int _width;
    const unsigned int _height;
    Matrix<float>& _residual;
    std::vector<float>& _scratch;
    // These lie in the scratch memory.
    Matrix<float> _leftMinusRight;
    Matrix<float> _lowerMinusUpper;
    std::vector<Matrix<float>> _steepestDescent;

    Matrix<double> _hessian;
    unsigned int _iterations = 0;
    double _rmsError = 0;
};

}  // namespace quarnel::vision
