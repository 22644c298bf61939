#pragma once

#include <optional>

#include "core/src/vision/georegistration/tiepoints/PhaseCorrelator.h"
#include "core/src/vision/georegistration/tiepoints/RegistrationState.h"

namespace quarnel::vision::tiepoints {

/// Polishes a registration by Levenberg-Marquardt steps on the difference between the smoothed,
/// phase-only images.
class Refinement {
public:
    /// `correlator` whitens the images.
    Refinement(const tic_float_image& reference, const tic_float_image& frame,
               const CameraPair& cameras, PhaseCorrelator& correlator);

    /// Changes the pose, the translation and the homography. It ends with what it has when a step
    /// is not determined or a residual not finite.
    void refine(RegistrationState& state, const ScaleBounds& scaleBounds);

private:
    /// Azimuth, elevation, roll, scale, and the two translations.
    using Parameters = tnl_vector_fixed<6>;
    using Jacobian = Eigen::Matrix<double, Eigen::Dynamic, 6>;

    struct Trial {
        Parameters parameters;
        tnl_vector residuals;
        double cost;
    };

    static Parameters parametersOf(const RegistrationState& state);
    RegistrationState stateOf(const Parameters& parameters) const;

    /// The reference as the frame's camera would see it, over the overlap.
    Eigen::ArrayXd warpedReference(const Parameters& parameters);
    Eigen::ArrayXd overlapOf(const tic_float_image& image) const;
    tnl_vector weightedDifference(const Eigen::ArrayXd& a, const Eigen::ArrayXd& b) const;
    Trial evaluate(const Parameters& parameters);
    Jacobian numericJacobian(const Parameters& parameters);
    std::optional<Trial> descend(const Trial& from, const Jacobian& jacobian, double& damping,
                                 const ScaleBounds& scaleBounds);

    CameraPair _cameras;
    tnl_matrix_3x3 _alignedToFrame;  ///< The frame is resampled to the reference's intrinsics.
    tic_rectangle<int> _overlap;
    tic_float_image _referenceFeatures;
    tic_float_image _warped;
    Eigen::ArrayXd _frameFeatures;
    Eigen::ArrayXd _weights;
};

}  // namespace quarnel::vision::tiepoints
