#pragma once

#include <algorithm>
#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/estimation/CameraInformation.h"
#include "libs/multiview/estimation/RobustSearch.h"

/// The camera of one image from points with known world positions, some of them wrong.
///
/// The intrinsics must be given. With a location as well, only the orientation is estimated, and on
/// request the focal length. The best sample's camera is fitted again to all inliers. Each object
/// draws the same sequence of samples, over all its runs.
class ResectionRANSAC : private RobustSearch {
public:
    /// Forgets all that was set; the results stay.
    void reset() { m_problem = {}; }

    /// 100 at first.
    void setMaxIterations(int iterations) { m_problem.maxIterations = iterations; }
    /// Copies the image points, the world points, and each image point's standard deviation.
    void setCorrespondences(tmv_points_2d x, tmv_points_3d X, std::span<const double> sigma);
    void setIntrinsics(const tnl_matrix_3x3& K);
    void setLocation(const tnl_vector_3& C);
    void setRefineFocalLength(bool refine) { m_problem.refineFocalLength_ = refine; }

    /// False, with the results unchanged, for fewer than ten correspondences; also, after a failed
    /// assertion, for unequal lists or settings that are incomplete. False, with no inliers and a
    /// zero camera, when no more points agree on any camera than mismatches do by chance, and when
    /// those that agree lie so close together, or so nearly on a line, that elsewhere in the
    /// picture the camera may be off by more than a hundredth of its width.
    bool run();

    const tmv_camera& getCamera() const { return m_camera; }
    /// In ascending order.
    void getInliers(std::vector<int>& inliers) const { inliers = inlierList(); }
    int getInlierCount() const { return numInliers(); }
    double getInlierFraction() const { return inlierShare(); }
    /// The RMS error of an inlier's coordinate, in pixels.
    double getResidual() const { return m_residual; }
    /// The sum of the truncated squared errors, in units of sigma squared. 1e8 without a camera.
    double getCost() const { return std::min(bestCost(), 1e8); }
    int getIterations() const { return numSamples(); }
    int getCandidates() const { return numModels(); }

private:
    struct Problem {
        int maxIterations = 100;
        std::vector<tnl_vector_2> x;
        std::vector<tnl_vector_3> X;
        std::vector<double> sigma;
        bool haveIntrinsics_ = false;
        tnl_matrix_3x3 K = tnl_matrix_3x3::Identity();
        bool haveLocation_ = false;
        tnl_vector_3 C = tnl_vector_3::Zero();
        bool refineFocalLength_ = false;
    };

    int size() const { return static_cast<int>(m_problem.x.size()); }
    bool canRun() const;
    void fitTo(const Indices& chosen) override;
    bool refits() const override { return true; }
    int samplesFor(double inliers) const override;
    void computeCandidates(const Indices& sample, std::vector<tmv_camera>& candidates) const;
    tmv_camera cameraAtLocation(tmv_points_2d x, tmv_points_3d X, tnl_matrix_3x3 K) const;
    tmv_camera cameraThrough(const Indices& chosen) const;
    double residual() const;
    /// By how much image point `i` misses the projection of world point `j`.
    double squaredError(const tmv_camera& P, int i, int j) const;
    bool isCredible() const;
    bool isDetermined() const;
    CameraInformation::Estimated estimated() const;

    Problem m_problem;
    tmv_camera m_camera = tmv_camera::Zero();
    double m_residual = 0;
};
