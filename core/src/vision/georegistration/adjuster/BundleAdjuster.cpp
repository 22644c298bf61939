/*
 * Collects cameras, points, observations and priors into one problem, refines it by least squares
 * and reports how well it fits before and after. Cameras must be set before observations and tie
 * points are added, as these are checked against the cameras and stored relative to their
 * principal points. Solving first validates every index, then minimises a shifted and scaled copy,
 * and writes the result back into the same problem. The getters therefore return the refined
 * values, and a further solve starts from them.
 */
#include "core/src/vision/georegistration/adjuster/BundleAdjuster.h"

#include <algorithm>
#include <cmath>

#include "core/src/vision/georegistration/adjuster/Minimise.h"
#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "libs/numerics/timing/Timer.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision {
namespace {

using Halvor::BundleProblem;
using Halvor::TermKind;

// Compared with the squared norm of a residual, so a point is an inlier while each of its
// observations stays below a norm of 3.
constexpr double kInlierSquare = 9;

Halvor::Vector3 toArray(const tnl_vector_3& v) {
    return {v.x(), v.y(), v.z()};
}

tnl_vector_3 fromArray(const Halvor::Vector3& v) {
    return {v[0], v[1], v[2]};
}

// The problem keeps the scalar part first, while the library's vector has it last.
Halvor::Quaternion toQuaternion(const tnl_matrix_3x3& R) {
    const tnl_vector_4 q = QuaternionFromR3x3(R);
    return {q.w(), q.x(), q.y(), q.z()};
}

// Normalised first, so that the length of q does not affect the rotation.
tnl_matrix_3x3 toRotation(const Halvor::Quaternion& q) {
    return R3x3FromQuaternion(tnl_vector_4(q[1], q[2], q[3], q[0]).normalized());
}

template <class List>
bool isIndexOf(int index, const List& list) {
    // A negative index becomes a huge value in the cast and is rejected as well.
    return static_cast<std::size_t>(index) < list.size();
}

template <class Measure>
double median(const std::vector<BundleProblem::Point>& points, Measure measure) {
    std::vector<double> values;
    for (const auto& point : points) values.push_back(measure(fromArray(point.position)));
    return tnl_mean_median(std::move(values));
}

/// Takes v to (v + shift) scale.
struct Similarity {
    tnl_vector_3 shift;
    double scale;

    // Solving w = (v + shift) scale for v gives (w - shift scale) / scale. With a shift of -10 and
    // a scale of 0.5, 14 goes to 2, and the inverse, with a shift of 5 and a scale of 2, takes 2
    // back to 14.
    Similarity inverse() const { return {-shift * scale, 1 / scale}; }

    // Everything that has a position must move together, or the projections would change.
    // Rotations and focal lengths are unaffected by a shift and a uniform scale, so they stay.
    void apply(BundleProblem& problem) const {
        const auto move = [&](Halvor::Vector3& v) { v = toArray((fromArray(v) + shift) * scale); };
        for (auto& camera : problem.cameras) move(camera.centre);
        for (auto& point : problem.points) move(point.position);
        for (auto& point : problem.tiePoints) move(point.position);
        for (auto& prior : problem.heightPriors) {
            prior.mean = (prior.mean + shift.z()) * scale;
            // A length, so it is scaled but not shifted. This keeps its ratio to a height error
            // the same.
            prior.sigma *= scale;
        }
    }
};

/// Brings the points to the origin, and to a median distance of 1 from it.
Similarity normalisationOf(const std::vector<BundleProblem::Point>& points) {
    tnl_vector_3 shift;
    for (int k = 0; k < 3; ++k) shift[k] = -median(points, [&](const auto& X) { return X[k]; });
    const double spread = median(points, [&](const auto& X) { return (X + shift).norm(); });
    return {shift, spread > 0 ? 1 / spread : 1};
}

// Takes a squared norm and lets it grow only linearly beyond the threshold; the two branches meet
// at a * a. If a were 2, a norm of 5 would cost 2 * 2 * 5 - 4 = 16 instead of 25.
double huber(double square) {
    constexpr double a = Halvor::kHuberThreshold;
    return square <= a * a ? square : 2 * a * std::sqrt(square) - a * a;
}

/// How well a problem's unknowns meet its terms.
class Fit {
public:
    // Evaluates every term once and keeps only the sums, not the problem, so a fit taken before
    // solving still holds the old figures afterwards.
    explicit Fit(BundleProblem& problem) : _worstSquare(problem.points.size()) {
        problem.forEachTerm([&]<class Functor>(TermKind kind, int index, bool robust,
                                               const Functor& functor, const auto&... blocks) {
            tnl_vector_fixed<Functor::kSize> residual;
            functor(blocks.data()..., residual.data());
            const double square = residual.squaredNorm();
            Sums& sums = _sums[static_cast<int>(kind)];
            ++sums.count;
            sums.cost += robust ? huber(square) : square;
            sums.largest = std::max(sums.largest, residual.cwiseAbs().maxCoeff());
            // Tie points have a numbering of their own, so their terms must not be entered here,
            // where the index is that of an adjusted point.
            if (kind == TermKind::Observation) {
                _worstSquare[index] = std::max(_worstSquare[index], square);
            }
        });
    }

    // A single infinite or undefined residual spoils the sum of its kind, so checking the sums
    // covers all terms.
    bool isFinite() const {
        return std::ranges::all_of(_sums, [](const Sums& s) { return std::isfinite(s.cost); });
    }
    // A point without observations keeps a worst square of 0 and so counts as explained.
    bool explains(int point) const { return _worstSquare[point] < kInlierSquare; }

    // The mean is taken over terms, not over their components, and uses the damped cost of robust
    // ones. Costs of 9 and 16 give sqrt(25 / 2), about 3.54. The maximum is the largest single
    // component, without damping. A kind without terms gives 0 for both.
    void get(TermKind kind, double& rms, double& max) const {
        const Sums& sums = _sums[static_cast<int>(kind)];
        rms = sums.count ? std::sqrt(sums.cost / sums.count) : 0;
        max = sums.largest;
    }

private:
    struct Sums {
        int count = 0;
        double cost = 0;
        double largest = 0;
    };

    // Indexed by the kind's value, so no kind may be numbered above Bias.
    std::array<Sums, static_cast<int>(TermKind::Bias) + 1> _sums;
    std::vector<double> _worstSquare;
};

/// Works on a copy, so that `problem` changes only for a usable solution. True at the least cost.
bool minimiseNormalised(BundleProblem& problem, BundleAdjusterReport& report) {
    const Similarity normalisation = normalisationOf(problem.points);
    BundleProblem copy = problem;
    normalisation.apply(copy);
    // A start whose cost is not finite is turned down before the minimiser sees it.
    if (!Fit(copy).isFinite()) return false;
    const Halvor::Outcome outcome = Halvor::minimise(copy, report);
    if (outcome == Halvor::Outcome::Unusable) return false;
    normalisation.inverse().apply(copy);
    problem = std::move(copy);
    // A usable solution that has not settled is kept in the problem, although the result is false.
    return outcome == Halvor::Outcome::Settled;
}

// Both fits are of the problem in the caller's coordinates, not of the normalised copy.
void reportFits(const Fit& before, const Fit& after, BundleAdjusterReport& r) {
    before.get(TermKind::Observation, r.rmsObservationsInitial, r.maxObservationsInitial);
    before.get(TermKind::Focal, r.rmsFocalPriorsInitial, r.maxFocalPriorsInitial);
    before.get(TermKind::Angle, r.rmsAnglePriorsInitial, r.maxAnglePriorsInitial);
    before.get(TermKind::Height, r.rmsHeightPriorsInitial, r.maxHeightPriorsInitial);
    before.get(TermKind::TiePoint, r.rmsTiePointsInitial, r.maxTiePointsInitial);
    after.get(TermKind::Observation, r.rmsObservationsFinal, r.maxObservationsFinal);
    after.get(TermKind::Focal, r.rmsFocalPriorsFinal, r.maxFocalPriorsFinal);
    after.get(TermKind::Angle, r.rmsAnglePriorsFinal, r.maxAnglePriorsFinal);
    after.get(TermKind::Height, r.rmsHeightPriorsFinal, r.maxHeightPriorsFinal);
    after.get(TermKind::TiePoint, r.rmsTiePointsFinal, r.maxTiePointsFinal);
}

template <class Priors, class Targets>
bool areOnVariables(const Priors& priors, const Targets& targets) {
    return std::ranges::all_of(priors, [&](const auto& prior) {
        // The index is tested first, so that a bad one is never used to look up the target.
        return isIndexOf(prior.index, targets) && !targets[prior.index].isFixed;
    });
}

bool areInRange(const std::vector<BundleProblem::Observation>& observations,
                const std::vector<BundleProblem::Camera>& cameras,
                const std::vector<BundleProblem::Point>& points) {
    return std::ranges::all_of(observations, [&](const auto& seen) {
        return isIndexOf(seen.camIdx, cameras) && isIndexOf(seen.ptIdx, points);
    });
}

}  // namespace

// Splits each matrix into focal lengths, principal point, centre and rotation. The zoom starts at
// 0, which stands for a factor of exp(0) = 1 on both focal lengths. If the sizes differ, the
// earlier cameras stay.
void BundleAdjuster::setCameras(const std::vector<tmv_camera>& P,
                                const std::vector<State>& isFixed) {
    const std::size_t N = P.size();
    if (!QUARNEL_CHECK(isFixed.size() == N)) return;
    _problem.cameras.clear();
    for (std::size_t n = 0; n < N; ++n) {
        const auto [K, R, C] = CameraUtils::DecomposeP(P[n]);
        _problem.cameras.push_back({K(0, 0),
                                    K(1, 1),
                                    K(0, 2),
                                    K(1, 2),
                                    toArray(C),
                                    toQuaternion(R),
                                    {0.0},
                                    isFixed[n] == kFixed});
    }
}

void BundleAdjuster::setPoints(const std::vector<tnl_vector_3>& X,
                               const std::vector<State>& isFixed) {
    const std::size_t N = X.size();
    if (!QUARNEL_CHECK(isFixed.size() == N)) return;
    _problem.points.clear();
    for (std::size_t n = 0; n < N; ++n) {
        _problem.points.push_back({toArray(X[n]), isFixed[n] == kFixed});
    }
}

// Replaces the earlier priors as a whole. The indices are not checked until solve, so priors may
// be set before the cameras they refer to; the same holds for angle and height priors.
void BundleAdjuster::setFocalPriors(const std::vector<int>& camIdx,
                                    const std::vector<double>& meanFx,
                                    const std::vector<double>& sigma, bool useRobustLoss) {
    const std::size_t N = camIdx.size();
    if (!QUARNEL_CHECK(N == meanFx.size()) || !QUARNEL_CHECK(N == sigma.size())) return;
    _problem.focalPriors.clear();
    for (std::size_t n = 0; n < N; ++n) {
        _problem.focalPriors.push_back({camIdx[n], meanFx[n], sigma[n], useRobustLoss});
    }
}

void BundleAdjuster::setAnglePriors(const std::vector<int>& camIdx,
                                    const std::vector<tnl_matrix_3x3>& mean,
                                    const std::vector<tnl_vector_3>& sigma_AzElRo,
                                    bool useRobustLoss) {
    const std::size_t N = camIdx.size();
    if (!QUARNEL_CHECK(N == mean.size()) || !QUARNEL_CHECK(N == sigma_AzElRo.size())) return;
    _problem.anglePriors.clear();
    for (std::size_t n = 0; n < N; ++n) {
        _problem.anglePriors.push_back(
            {camIdx[n], toQuaternion(mean[n]), toArray(sigma_AzElRo[n]), useRobustLoss});
    }
}

void BundleAdjuster::setHeightPriors(const std::vector<int>& ptIdx, const std::vector<double>& mean,
                                     const std::vector<double>& sigma, bool useRobustLoss) {
    const std::size_t N = ptIdx.size();
    if (!QUARNEL_CHECK(N == mean.size()) || !QUARNEL_CHECK(N == sigma.size())) return;
    _problem.heightPriors.clear();
    for (std::size_t n = 0; n < N; ++n) {
        _problem.heightPriors.push_back({ptIdx[n], mean[n], sigma[n], useRobustLoss});
    }
}

void BundleAdjuster::setTiePoints(const std::vector<int>& camIdx,
                                  const std::vector<tnl_vector_2>& xy,
                                  const std::vector<tnl_vector_3>& X, double sigma,
                                  bool useRobustLoss) {
    if (!QUARNEL_CHECK(camIdx.size() == xy.size()) || !QUARNEL_CHECK(camIdx.size() == X.size())) {
        return;
    }
    // All cameras are checked before anything is cleared, so one bad index leaves the earlier tie
    // points in place.
    for (const int camera : camIdx) {
        if (!QUARNEL_CHECK_AS(isIndexOf(camera, _problem.cameras), "camIdx[n] < K_.size()")) return;
    }
    _problem.tiePoints.clear();
    _problem.tieObservations.clear();
    for (int n = 0; n < std::ssize(X); ++n) {
        // Marked as fixed, since the position is given and only the cameras may adapt to it. Each
        // observation gets its own point, with the same index n.
        _problem.tiePoints.push_back({toArray(X[n]), true});
        _problem.tieObservations.push_back(observe(camIdx[n], n, xy[n], sigma, useRobustLoss));
    }
}

// Adds to the earlier observations, unlike the setters, which replace. The camera and the point
// must already be set, or the observation is dropped.
void BundleAdjuster::addObservation(int camIdx, int ptIdx, const tnl_vector_2& xy, double sigma,
                                    bool useRobustLoss) {
    if (QUARNEL_CHECK_AS(isIndexOf(camIdx, _problem.cameras), "camIdx < K_.size()") &&
        QUARNEL_CHECK_AS(isIndexOf(ptIdx, _problem.points), "ptIdx < X_.size()")) {
        _problem.observations.push_back(observe(camIdx, ptIdx, xy, sigma, useRobustLoss));
    }
}

// Subtracts the principal point, so an x of 700 with a cx of 640 is stored as 60. The camera index
// must have been checked by the caller.
BundleProblem::Observation BundleAdjuster::observe(int camIdx, int ptIdx, const tnl_vector_2& xy,
                                                   double sigma, bool useRobustLoss) const {
    const auto& camera = _problem.cameras[camIdx];
    return {camIdx, ptIdx, xy.x() - camera.cx, xy.y() - camera.cy, sigma, useRobustLoss};
}

// Observations were in range when they were added, but the cameras or points may have been
// replaced by fewer since. Priors are checked here for the first time, and each must belong to a
// camera or point that is free to move.
bool BundleAdjuster::hasValidTerms() const {
    const BundleProblem& p = _problem;
    return QUARNEL_CHECK(areInRange(p.observations, p.cameras, p.points)) &&
           QUARNEL_CHECK(areInRange(p.tieObservations, p.cameras, p.tiePoints)) &&
           QUARNEL_CHECK_AS(areOnVariables(p.focalPriors, p.cameras),
                            "isFixedCam_[ focalPriorCamIdx_[n] ] == kVariable && "
                            "\"Attempt to attach prior to fixed parameter block\"") &&
           QUARNEL_CHECK_AS(areOnVariables(p.anglePriors, p.cameras),
                            "isFixedCam_[ anglePriorCamIdx_[n] ] == kVariable && "
                            "\"Attempt to attach prior to fixed parameter block\"") &&
           QUARNEL_CHECK_AS(areOnVariables(p.heightPriors, p.points),
                            "isFixedPt_[ heightPriorPtIdx_[n] ] == kVariable && "
                            "\"Attempt to attach prior to fixed parameter block\"");
}

// Returns true only if the minimiser settled. Once the terms are valid, the report and the inlier
// flags are filled even when it did not; if no usable solution was found, both fits describe the
// unchanged problem. With invalid terms the report is left empty and the flags keep their earlier
// values.
bool BundleAdjuster::solve() {
    const Timer timer(true);
    _report = {};
    if (!hasValidTerms()) return false;

    const Fit before(_problem);
    const bool solved = minimiseNormalised(_problem, _report);
    const Fit after(_problem);
    reportFits(before, after, _report);

    _isInlierPt.clear();
    for (int n = 0; n < std::ssize(_problem.points); ++n) {
        // A fixed point counts as an inlier however badly its observations fit.
        _isInlierPt.push_back(_problem.points[n].isFixed || after.explains(n));
        _report.numInlierPoints += _isInlierPt.back();
    }
    // Three inliers among four points give 0.75. The lower bound of 1 makes the fraction 0 when
    // there are no points.
    _report.inlierFraction = _report.numInlierPoints / std::max(1.0, 1.0 * _isInlierPt.size());
    _report.totalTimeMs = timer.elapsed_ms();
    return solved;
}

void BundleAdjuster::getCameras(std::vector<tmv_camera>& P) const {
    P.clear();
    for (const auto& camera : _problem.cameras) {
        // One factor for both focal lengths keeps their ratio, and the exponential keeps it
        // positive: a zoom of 0.1 turns 1000 into about 1105. The principal point is not scaled.
        const double s = std::exp(camera.zoom[0]);
        const tnl_matrix_3x3 K{
            {s * camera.fx, 0, camera.cx}, {0, s * camera.fy, camera.cy}, {0, 0, 1}};
        P.push_back(
            CameraUtils::ComposeP(K, toRotation(camera.rotation), fromArray(camera.centre)));
    }
}

// The flags come from the last solve with valid terms, so they match the points only if these have
// not been replaced since.
void BundleAdjuster::getPoints(std::vector<tnl_vector_3>& X, std::vector<bool>& isInlier) const {
    X.clear();
    for (const auto& point : _problem.points) X.push_back(fromArray(point.position));
    isInlier = _isInlierPt;
}

}  // namespace quarnel::vision
