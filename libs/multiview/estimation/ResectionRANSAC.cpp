#include "libs/multiview/estimation/ResectionRANSAC.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"
#include "libs/multiview/estimation/Chance.h"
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
constexpr int kMostRefits = 20;
constexpr double kNearMiss = 9;
constexpr int kImprovements = 50;

}  // namespace

void ResectionRANSAC::setCorrespondences(tmv_points_2d x, tmv_points_3d X,
                                         std::span<const double> sigma) {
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
    start();
    std::vector<tmv_camera> candidates;
    for (; m_iterations < iterationLimit(); ++m_iterations) {
        trySample(size(), candidates);
        m_candidates += static_cast<int>(candidates.size());
    }
    improveBest(candidates);
    refitToInliers();
    if (!isBeyondChance() || !isDetermined()) {
        m_best = {};
        m_inlierFraction = 0;
        return false;
    }
    for (int i = 0; i < size(); ++i) {
        if (m_best.isInlier[i]) m_inliers.push_back(i);
    }
    return true;
}

bool ResectionRANSAC::canRun() const {
    const Problem& p = m_problem;
    return QUARNEL_CHECK_AS(p.haveIntrinsics_, "haveIntrinsics_") &&
           QUARNEL_CHECK_AS(p.haveLocation_ || !p.refineFocalLength_,
                            "haveLocation_ || !refineFocalLength_") &&
           size() >= kLeastCorrespondences &&
           QUARNEL_CHECK(p.X.size() == p.x.size() && p.sigma.size() >= p.x.size());
}

void ResectionRANSAC::start() {
    m_order.resize(size());
    std::iota(m_order.begin(), m_order.end(), 0);
    m_sampler.shuffle_front(m_order, size());
    m_best = {};
    m_fitted.clear();
    m_inliers.clear();
    m_inlierFraction = 0;
    m_iterations = 0;
    m_candidates = 0;
}

void ResectionRANSAC::trySample(int pool, std::vector<tmv_camera>& candidates) {
    m_sampler.shuffle_front(std::span(m_order).first(pool), sampleSize());
    computeCandidates(candidates);
    for (const tmv_camera& P : candidates) score(P, std::span(m_order).first(sampleSize()));
}

// Among many mismatches, the best sample may hold one that all but fits. Its inliers are mostly
// matches, and samples of those come closer to the truth.
void ResectionRANSAC::improveBest(std::vector<tmv_camera>& candidates) {
    for (int i = 0; i < kImprovements; ++i) {
        if (m_best.count <= sampleSize() || 2 * m_best.count > size()) return;
        std::ranges::partition(m_order, [&](int point) { return m_best.isInlier[point]; });
        trySample(m_best.count, candidates);
    }
}

void ResectionRANSAC::computeCandidates(std::vector<tmv_camera>& candidates) const {
    std::array<tnl_vector_2, 3> x;
    std::array<tnl_vector_3, 3> X;
    for (int i = 0; i < 3; ++i) {
        x[i] = m_problem.x[m_order[i]];
        X[i] = m_problem.X[m_order[i]];
    }
    if (m_problem.haveLocation_) {
        candidates.assign(
            1, cameraAtLocation(std::span(x).first(2), std::span(X).first(2), m_problem.K));
        return;
    }
    const tnl_matrix_3x3 inverseK = m_problem.K.inverse();
    for (tnl_vector_2& point : x) point = tmv_transfer(inverseK, point);
    CameraPose3ptAlgo::ComputePoses(x, X, candidates);
    for (tmv_camera& pose : candidates) pose = m_problem.K * pose;
}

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

void ResectionRANSAC::refitToInliers() {
    if (m_best.count == 0) return;
    // The sample was free of cost while samples competed; now its points count like all others.
    const tmv_camera best = m_best.camera;
    m_best.cost = HUGE_VAL;
    score(best, {});
    // A sample's errors grow away from its points. Fits to its inliers find most of the matches
    // that it leaves out, and one to all that are near finds the rest.
    for (const double reach : {1.0, kNearMiss}) {
        double bound = reach * kThreshold;
        for (int round = 0; round < kMostRefits && refitWithin(bound); ++round) bound = kThreshold;
    }
}

bool ResectionRANSAC::refitWithin(double bound) {
    std::vector<int> chosen;
    for (int i = 0; i < size(); ++i) {
        if (squaredError(m_best.camera, i, i) < bound) chosen.push_back(i);
    }
    if (chosen == m_fitted) return false;
    m_fitted = std::move(chosen);
    const double cost = m_best.cost;
    score(cameraThrough(m_fitted), {});
    return m_best.cost < cost;
}

tmv_camera ResectionRANSAC::cameraThrough(std::span<const int> chosen) const {
    std::vector<tnl_vector_2> x;
    std::vector<tnl_vector_3> X;
    std::vector<double> sigma;
    for (const int i : chosen) {
        x.push_back(m_problem.x[i]);
        X.push_back(m_problem.X[i]);
        sigma.push_back(m_problem.sigma[i]);
    }
    if (m_problem.haveLocation_) {
        return cameraAtLocation(
            x, X,
            m_problem.refineFocalLength_ ? CameraUtils::DecomposeP(m_best.camera).K : m_problem.K);
    }
    const tmv_camera pose = m_problem.K.inverse() * m_best.camera;
    tnl_matrix_3x3 R = pose.leftCols<3>();
    tnl_vector_3 C = -R.transpose() * pose.col(3);
    ResectioningUtils::RefinePose(x, X, sigma, m_problem.K, R, C);
    return CameraUtils::ComposeP(m_problem.K, R, C);
}

// Any sample has its camera, and chance adds some points, the more the longer the lists.
bool ResectionRANSAC::isBeyondChance() const {
    const double repeated = repetition();
    const int places = static_cast<int>(size() / repeated) - sampleSize();
    const int hits = static_cast<int>(m_best.count / repeated) - sampleSize();
    if (hits <= 0) return false;
    const auto error = [this](int i, int j) { return squaredError(m_best.camera, i, j); };
    // Where most agree, a few pairs show that not even one mismatch in five would.
    constexpr double kHighChance = 0.2;
    constexpr int kFewPairs = 1000, kManyPairs = 6000;
    const int pairs =
        IsBeyondChance(hits, places, kHighChance, m_candidates) ? kFewPairs : kManyPairs;
    return IsBeyondChance(
        hits, places, ChanceOfMismatch(size(), error, kThreshold, HUGE_VAL, pairs), m_candidates);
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
    for (int i = 0; i < size(); ++i) {
        if (!m_best.isInlier[i]) continue;
        half = half.cwiseMax((m_problem.x[i] - middle).cwiseAbs());
        points.push_back(m_problem.X[i]);
        sigmas.push_back(m_problem.sigma[i]);
        squares += squaredError(m_best.camera, i, i);
    }
    const CameraInformation information(m_best.camera, estimated(), points, sigmas);
    const double noise =
        std::max(kLeastNoise, squares / (2.0 * points.size() - information.parameters()));
    const tnl_vector_2 falling(half.x(), -half.y());
    const auto isHeldAt = [&](const tnl_vector_2& corner) {
        const double doubt = std::sqrt(noise * information.varianceAt(middle + corner));
        return doubt <= kMostDoubt * 2 * half.x();
    };
    return isHeldAt(half) && isHeldAt(-half) && isHeldAt(falling) && isHeldAt(-falling);
}

CameraInformation::Estimated ResectionRANSAC::estimated() const {
    if (!m_problem.haveLocation_) return CameraInformation::kRotationAndCentre;
    return m_problem.refineFocalLength_ ? CameraInformation::kRotationAndFocalLength
                                        : CameraInformation::kRotation;
}

double ResectionRANSAC::repetition() const {
    std::vector<tnl_vector_2> inliers;
    std::vector<double> sigmas;
    for (int i = 0; i < size(); ++i) {
        if (m_best.count == 0 || !m_best.isInlier[i]) continue;
        inliers.push_back(m_problem.x[i]);
        sigmas.push_back(m_problem.sigma[i]);
    }
    if (inliers.empty()) return 1;
    const double reach = std::sqrt(kThreshold) * tnl_median(sigmas);
    return static_cast<double>(inliers.size()) / std::max(CountPlaces(inliers, reach), 1);
}

/// In units of the point's variance.
double ResectionRANSAC::squaredError(const tmv_camera& P, int i, int j) const {
    return (m_problem.x[i] - tmv_project(P, m_problem.X[j])).squaredNorm() /
           (m_problem.sigma[i] * m_problem.sigma[i]);
}

void ResectionRANSAC::score(const tmv_camera& P, std::span<const int> sample) {
    if (!P.allFinite()) return;
    m_trial.camera = P;
    m_trial.isInlier.assign(size(), false);
    for (const int i : sample) m_trial.isInlier[i] = true;
    m_trial.count = static_cast<int>(sample.size());
    m_trial.cost = 0;

    double squares = 0;
    for (int i = 0; i < size() && m_trial.cost < m_best.cost; ++i) {
        if (m_trial.isInlier[i]) continue;
        const double weighted = squaredError(P, i, i);
        if (weighted < kThreshold) {
            m_trial.isInlier[i] = true;
            ++m_trial.count;
            m_trial.cost += weighted;
            squares += weighted * m_problem.sigma[i] * m_problem.sigma[i];
        } else {
            m_trial.cost += kThreshold;
        }
    }
    if (m_trial.cost >= m_best.cost) return;
    m_trial.residual = std::sqrt(squares / m_trial.count / 2);
    std::swap(m_best, m_trial);
    m_inlierFraction = static_cast<double>(m_best.count) / size();
}

int ResectionRANSAC::iterationLimit() const {
    if (m_best.count == size()) return 0;
    if (m_best.count < size() / 10) return m_problem.maxIterations;
    const double samples =
        std::log(kRisk) / std::log1p(-std::pow(m_inlierFraction, sampleSize())) * kMargin;
    return static_cast<int>(std::min<double>(m_problem.maxIterations, samples));
}
