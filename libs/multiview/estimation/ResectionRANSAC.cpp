/*
 * Fits a camera to pairs of image and world points that may hold mismatches. run() starts the
 * inherited search, which calls back samplesFor() for its limit and fitTo() for each sample and
 * each refit. fitTo() scores its cameras through keepBest() and stores each new best in m_camera,
 * so that camera and the errors kept by the base class belong together. Refits start from
 * m_camera. After the search two tests may still reject the result, and residual() comes last
 * since it reads what they leave.
 */
#include "libs/multiview/estimation/ResectionRANSAC.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/solvers/CameraPose3ptAlgo.h"
#include "libs/multiview/solvers/ResectioningUtils.h"
#include "libs/numerics/tnl_median.h"

namespace {

constexpr int kLeastCorrespondences = 10;
/// The 0.99 quantile of chi-square with two degrees of freedom, -2 ln 0.01.
constexpr double kThreshold = 9.210340371976184;
/// The chance of drawing no sample of inliers, and a margin for those that noise spoils.
constexpr double kRisk = 0.001;
constexpr double kMargin = 5;

}  // namespace

void ResectionRANSAC::setCorrespondences(tmv_points_2d x, tmv_points_3d X,
                                         std::span<const double> sigma) {
    // canRun() compares these sizes again and also wants a sigma for each image point. A longer
    // list of sigmas passes.
    QUARNEL_CHECK(x.size() == X.size());
    m_problem.x.assign(x.begin(), x.end());
    m_problem.X.assign(X.begin(), X.end());
    m_problem.sigma.assign(sigma.begin(), sigma.end());
}

void ResectionRANSAC::setIntrinsics(const tnl_matrix_3x3& K) {
    m_problem.K = K;
    m_problem.haveIntrinsics_ = true;
}

void ResectionRANSAC::setLocation(const tnl_vector_3& C) {
    m_problem.C = C;
    m_problem.haveLocation_ = true;
}

bool ResectionRANSAC::run() {
    if (!canRun()) return false;
    // With the centre known two points give the rotation; otherwise it takes three for the whole
    // pose. The threshold suits errors divided by the variance: an inlier lies within sqrt(9.21),
    // about 3.03, standard deviations.
    search(size(), m_problem.haveLocation_ ? 2 : 3, kThreshold);
    // The order matters: isCredible() is false without inliers, so isDetermined() does not get an
    // empty list.
    if (!isCredible() || !isDetermined()) {
        forgetBest();
        m_camera.setZero();
    }
    // After forgetBest() the inlier list is empty, which makes this zero and the result false.
    m_residual = residual();
    return numInliers() > 0;
}

bool ResectionRANSAC::canRun() const {
    const Problem& p = m_problem;
    // A focal length can be refined only at a known location, since the fit of a whole pose keeps
    // K as it was set.
    return QUARNEL_CHECK_AS(p.haveIntrinsics_, "haveIntrinsics_") &&
           QUARNEL_CHECK_AS(p.haveLocation_ || !p.refineFocalLength_,
                            "haveLocation_ || !refineFocalLength_") &&
           size() >= kLeastCorrespondences &&
           QUARNEL_CHECK(p.X.size() == p.x.size() && p.sigma.size() >= p.x.size());
}

void ResectionRANSAC::fitTo(const Indices& chosen) {
    std::vector<tmv_camera> candidates;
    // The length of the list tells a sample from a refit. The search refits to more data than a
    // sample holds, and not before there is a best model, so cameraThrough() finds a camera in
    // m_camera.
    if (std::ssize(chosen) == sampleSize()) {
        computeCandidates(chosen, candidates);
    } else {
        candidates.push_back(cameraThrough(chosen));
    }
    for (const tmv_camera& P : candidates) {
        // The camera has to be stored at once, as the next candidate is already compared with this
        // one's cost.
        if (keepBest([&](int i) { return squaredError(P, i, i); })) m_camera = P;
    }
}

void ResectionRANSAC::computeCandidates(const Indices& sample,
                                        std::vector<tmv_camera>& candidates) const {
    std::array<tnl_vector_2, 3> x;
    std::array<tnl_vector_3, 3> X;
    for (std::size_t i = 0; i < sample.size(); ++i) {
        x[i] = m_problem.x[sample[i]];
        X[i] = m_problem.X[sample[i]];
    }
    // Here the sample has two points, and the third element of both arrays is unset. first(2)
    // leaves it out.
    if (m_problem.haveLocation_) {
        candidates.assign(
            1, cameraAtLocation(std::span(x).first(2), std::span(X).first(2), m_problem.K));
        return;
    }
    // The solver gets image points with K taken off, and its poses get K back below. For a focal
    // length of 1000 and a principal point of (500, 400), pixel (700, 400) becomes (0.2, 0). Three
    // points can allow several poses, and fitTo() scores each.
    const tnl_matrix_3x3 inverseK = m_problem.K.inverse();
    for (tnl_vector_2& point : x) point = tmv_transfer(inverseK, point);
    CameraPose3ptAlgo::ComputePoses(x, X, candidates);
    for (tmv_camera& pose : candidates) pose = m_problem.K * pose;
}

// K is a copy, so a change to it here leaves m_problem.K as it was set. The camera is composed
// with the copy.
tmv_camera ResectionRANSAC::cameraAtLocation(tmv_points_2d x, tmv_points_3d X,
                                             tnl_matrix_3x3 K) const {
    tnl_matrix_3x3 R;
    if (m_problem.refineFocalLength_) {
        ResectioningUtils::ResectWithKnownCentre(x, X, K, m_problem.C, K, R);
    } else {
        R = ResectioningUtils::RotationFromCentre(x, X, K, m_problem.C);
    }
    return CameraUtils::ComposeP(K, R, m_problem.C);
}

tmv_camera ResectionRANSAC::cameraThrough(const Indices& chosen) const {
    std::vector<tnl_vector_2> x;
    std::vector<tnl_vector_3> X;
    std::vector<double> sigma;
    for (const int i : chosen) {
        x.push_back(m_problem.x[i]);
        X.push_back(m_problem.X[i]);
        sigma.push_back(m_problem.sigma[i]);
    }
    if (m_problem.haveLocation_) {
        // When the focal length is refined, a refit goes on from that of the best camera and not
        // from the one first set.
        return cameraAtLocation(
            x, X, m_problem.refineFocalLength_ ? CameraUtils::DecomposeP(m_camera).K : m_problem.K);
    }
    const tmv_camera pose = m_problem.K.inverse() * m_camera;
    tnl_matrix_3x3 R = pose.leftCols<3>();
    tnl_vector_3 C = -R.transpose() * pose.col(3);
    ResectioningUtils::RefinePose(x, X, sigma, m_problem.K, R, C);
    return CameraUtils::ComposeP(m_problem.K, R, C);
}

bool ResectionRANSAC::isCredible() const {
    if (numInliers() == 0) return false;
    std::vector<double> sigmas;
    for (const int i : inlierList()) sigmas.push_back(m_problem.sigma[i]);
    // Inliers closer than an inlier's largest error count as one place. A median sigma of 1 pixel
    // gives a reach of about 3 pixels.
    const int places = countPlaces(m_problem.x, std::sqrt(kThreshold) * tnl_median(sigmas));
    const auto error = [this](int i, int j) { return squaredError(m_camera, i, j); };
    // The cheap test comes first; the other has to look at many pairs of an image point and
    // another's world point.
    return areMostInliers(places) || isBeyondChance(places, error, 2);
}

// Inliers in a corner of the picture, or nearly on a line, all but fit many cameras.
bool ResectionRANSAC::isDetermined() const {
    constexpr double kMostDoubt = 0.01;  // Of the picture's width.
    // An exact fit would hide what points on one line leave open.
    constexpr double kLeastNoise = 0.01;
    // The picture begins at its origin, and its middle is the principal point.
    const tnl_vector_2 middle = m_problem.K.topRightCorner<2, 1>();
    tnl_vector_2 half = middle.cwiseAbs();
    std::vector<tnl_vector_3> points;
    std::vector<double> sigmas;
    double squares = 0;
    for (const int i : inlierList()) {
        // Inliers farther out than the supposed border widen the box, so the corners tested
        // enclose them all.
        half = half.cwiseMax((m_problem.x[i] - middle).cwiseAbs());
        points.push_back(m_problem.X[i]);
        sigmas.push_back(m_problem.sigma[i]);
        squares += squaredError(m_camera, i, i);
    }
    const CameraInformation information(m_camera, estimated(), points, sigmas);
    // The mean squared error per degree of freedom: two coordinates for each point, less the
    // parameters fitted. Twelve inliers with a sum of 21 and three parameters give 21 / (24 - 3) =
    // 1.
    const double noise =
        std::max(kLeastNoise, squares / (2.0 * points.size() - information.parameters()));
    const tnl_vector_2 falling(half.x(), -half.y());
    const auto isHeldAt = [&](const tnl_vector_2& corner) {
        const double doubt = std::sqrt(noise * information.varianceAt(middle + corner));
        // For a half width of 500 pixels the limit is 10. A doubt that is NaN fails the
        // comparison, and the camera is rejected.
        return doubt <= kMostDoubt * 2 * half.x();
    };
    return isHeldAt(half) && isHeldAt(-half) && isHeldAt(falling) && isHeldAt(-falling);
}

// This has to agree with what cameraAtLocation() and cameraThrough() really vary, or the doubt is
// worked out for the wrong parameters.
CameraInformation::Estimated ResectionRANSAC::estimated() const {
    if (!m_problem.haveLocation_) return CameraInformation::kRotationAndCentre;
    return m_problem.refineFocalLength_ ? CameraInformation::kRotationAndFocalLength
                                        : CameraInformation::kRotation;
}

/// In units of the point's variance.
double ResectionRANSAC::squaredError(const tmv_camera& P, int i, int j) const {
    // A miss of 6 pixels at a sigma of 2 gives 36 / 4 = 9, just below the threshold.
    return (m_problem.x[i] - tmv_project(P, m_problem.X[j])).squaredNorm() /
           (m_problem.sigma[i] * m_problem.sigma[i]);
}

double ResectionRANSAC::residual() const {
    double squares = 0;
    for (const int i : inlierList()) {
        // Multiplying by the variance turns the error back into squared pixels.
        squares += squaredError(m_camera, i, i) * m_problem.sigma[i] * m_problem.sigma[i];
    }
    // Halved because each inlier has two coordinates: a single one that misses by (3, 4) gives
    // sqrt(25 / 2), about 3.5.
    return std::sqrt(squares / std::max(numInliers(), 1) / 2);
}

int ResectionRANSAC::samplesFor(double inliers) const {
    if (inliers < 0.1) return m_problem.maxIterations;
    // A share of 0.7 and samples of three give ln 0.001 / ln(1 - 0.343), about 16.4, and five
    // times that is 82 samples. At a share of 1 the divisor is minus infinity and the limit 0,
    // which ends the search.
    const double samples = std::log(kRisk) / std::log1p(-std::pow(inliers, sampleSize())) * kMargin;
    return static_cast<int>(std::min<double>(m_problem.maxIterations, samples));
}
