#pragma once

#include <vector>

#include "core/src/vision/georegistration/adjuster/BundleAdjusterReport.h"
#include "core/src/vision/georegistration/adjuster/BundleProblem.h"
#include "libs/multiview/camera_matrix.h"

namespace quarnel::vision {

/// Refines points, and the rotations and focal lengths of cameras whose centres are known.
///
/// Set the cameras and the points first. Each setter replaces what it set before. Lists of unequal
/// length and indices out of range are reported as failed assertions, and change nothing.
class BundleAdjuster {
public:
    enum State : int { kFixed = 0, kVariable = 1 };

    void clear() { *this = {}; }

    /// Any skew is dropped.
    void setCameras(const std::vector<tmv_camera>& P, const std::vector<State>& isFixed);
    void setPoints(const std::vector<tnl_vector_3>& X, const std::vector<State>& isFixed);

    // Priors, for variable cameras and points only.

    /// In pixels.
    void setFocalPriors(const std::vector<int>& camIdx, const std::vector<double>& meanFx,
                        const std::vector<double>& sigma, bool useRobustLoss);
    /// Rotations from the world to the camera, and radians.
    void setAnglePriors(const std::vector<int>& camIdx, const std::vector<tnl_matrix_3x3>& mean,
                        const std::vector<tnl_vector_3>& sigma_AzElRo, bool useRobustLoss);
    /// Lets all the angle priors be off by one and the same turn of the world.
    void setEstimateAngleBias(bool estimate) { _problem.estimateAngleBias = estimate; }
    /// Of the third coordinate.
    void setHeightPriors(const std::vector<int>& ptIdx, const std::vector<double>& mean,
                         const std::vector<double>& sigma, bool useRobustLoss);

    /// The pixels `xy` show the known points `X`.
    void setTiePoints(const std::vector<int>& camIdx, const std::vector<tnl_vector_2>& xy,
                      const std::vector<tnl_vector_3>& X, double sigma, bool useRobustLoss);
    void addObservation(int camIdx, int ptIdx, const tnl_vector_2& xy, double sigma,
                        bool useRobustLoss);

    /// Goes on from where the last call ended. False when the least cost is not reached: cameras
    /// and points are then the best so far, or as they were where no usable solution is found, such
    /// as when mismatches make a focal length a hundred times as short or as long. What takes part
    /// in no term stays where it is.
    bool solve();

    const BundleAdjusterReport& getReport() const { return _report; }
    void getCameras(std::vector<tmv_camera>& P) const;
    /// An inlier is fixed, or has all its observations within three standard deviations.
    void getPoints(std::vector<tnl_vector_3>& X, std::vector<bool>& isInlier) const;

private:
    Halvor::BundleProblem::Observation observe(int camIdx, int ptIdx, const tnl_vector_2& xy,
                                               double sigma, bool useRobustLoss) const;
    bool hasValidTerms() const;

    Halvor::BundleProblem _problem;
    std::vector<bool> _isInlierPt;
    BundleAdjusterReport _report;
};

}  // namespace quarnel::vision
