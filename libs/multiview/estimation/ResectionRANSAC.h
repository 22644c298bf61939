#pragma once

#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/estimation/CameraInformation.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_random.h"

/// The camera of one image from points with known world positions, some of them wrong.
///
/// The intrinsics must be given. With a location as well, only the orientation is estimated, and on
/// request the focal length. The best sample's camera is fitted again to all inliers. Each object
/// draws the same sequence of samples, over all its runs.
class ResectionRANSAC {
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

    const tmv_camera& getCamera() const { return m_best.camera; }
    /// In ascending order.
    void getInliers(std::vector<int>& inliers) const { inliers = m_inliers; }
    int getInlierCount() const { return m_best.count; }
    double getInlierFraction() const { return m_inlierFraction; }
    /// The RMS error of an inlier's coordinate, in pixels.
    double getResidual() const { return m_best.residual; }
    /// The sum of the truncated squared errors, in units of sigma squared.
    double getCost() const { return m_best.cost; }
    int getIterations() const { return m_iterations; }
    int getCandidates() const { return m_candidates; }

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

    struct Hypothesis {
        tmv_camera camera = tmv_camera::Zero();
        double cost = 1e8;
        double residual = 0;
        int count = 0;
        std::vector<bool> isInlier;
    };

    int size() const { return static_cast<int>(m_problem.x.size()); }
    int sampleSize() const { return m_problem.haveLocation_ ? 2 : 3; }
    bool canRun() const;
    void start();
    /// From the first `pool` points of `m_order`.
    void trySample(int pool, std::vector<tmv_camera>& candidates);
    void improveBest(std::vector<tmv_camera>& candidates);
    void computeCandidates(std::vector<tmv_camera>& candidates) const;
    tmv_camera cameraAtLocation(tmv_points_2d x, tmv_points_3d X, tnl_matrix_3x3 K) const;
    void refitToInliers();
    /// To what the best camera misses by less than `bound`. True when that gives a better one.
    bool refitWithin(double bound);
    tmv_camera cameraThrough(std::span<const int> chosen) const;
    void score(const tmv_camera& P, std::span<const int> sample);
    /// By how much image point `i` misses the projection of world point `j`.
    double squaredError(const tmv_camera& P, int i, int j) const;
    bool isBeyondChance() const;
    bool isDetermined() const;
    CameraInformation::Estimated estimated() const;
    /// How many inliers there are, on average, for each place in the image where some lie.
    double repetition() const;
    int iterationLimit() const;

    Problem m_problem;
    tnl_index_sampler m_sampler;
    std::vector<int> m_order;
    Hypothesis m_best;
    Hypothesis m_trial;
    std::vector<int> m_fitted;  ///< What the last fit was to.
    std::vector<int> m_inliers;
    double m_inlierFraction = 0;
    int m_iterations = 0;
    int m_candidates = 0;
};
