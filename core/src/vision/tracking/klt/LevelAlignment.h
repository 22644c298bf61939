#pragma once

#include <array>
#include <opencv2/core.hpp>
#include <vector>

#include "core/src/vision/tracking/klt/MotionModel.h"

namespace quarnel::vision {

/// The Gauss-Newton iterations of `KLTTracker` on one level. The derivatives are the template's,
/// so they and the Hessian are found once (Baker and Matthews, "Lucas-Kanade 20 Years On"). What a
/// change of light explains is left out patch by patch.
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
        int patch;  ///< The side of a patch of even light, in pixels.
    };

    /// `residual` is left holding the last error image. `scratch` grows as needed.
    LevelAlignment(const Problem& problem, Matrix<float>& residual, std::vector<float>& scratch);

    /// Refines `estimate`, which is in the level's coordinates.
    KLTTracker::ResultEnum run(Homography& estimate);

    unsigned int getIterations() const { return _iterations; }
    double getRMSError() const { return _rmsError; }
    /// Whether more iterations would move no corner of the template by a pixel.
    bool hasConverged() const;
    /// Whether the template's parts agree on where its corners are.
    bool isCertain() const;
    /// Of template and target under `estimate`, from -1 to 1, whatever the light.
    double correlate(const Homography& estimate);

private:
    /// hessian * step = -gradient
    struct System {
        Matrix<double> hessian;
        std::vector<double> gradient;
        double cost = 0;
    };

    cv::Mat patternPixels() const;
    /// From the template's middle to the target.
    Homography centred(const Homography& estimate) const;
    /// How far a step moves each of the template's corners.
    std::array<double, 4> cornerWays(const MotionModel::Parameters& step) const;

    bool borrowImages();
    bool computeSteepestDescentImages();
    bool computeHessian();
    bool applyMask(Matrix<float>& values) const;
    /// Pixels outside the target's region become negative.
    bool resampleTarget(Matrix<float>& out, const Homography& warp) const;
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
    Matrix<float> _weights;  ///< Of the pixels that take part.
    std::vector<Matrix<float>> _steepestDescent;

    Matrix<double> _hessian;
    unsigned int _iterations = 0;
    double _rmsError = 0;
    double _overlap = 0;        ///< The share of the template that the target shows.
    double _reach = 0;          ///< The longest way of a corner in the last step,
    double _previousReach = 0;  ///< and in the one before.
};

}  // namespace quarnel::vision
