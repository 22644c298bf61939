#include "libs/matching/ransac/RANSACModels.h"

#include <Eigen/LU>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/multiview/estimation/Chance.h"
#include "libs/multiview/estimation/tmv_H_is_supported.h"
#include "libs/multiview/estimation/tmv_drop_strays_H.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/multiview/solvers/Epipolar7ptAlgo.h"
#include "libs/multiview/solvers/EpipolarLinearAlgo.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"

namespace Tessel {

namespace {

constexpr double kConfidence = 0.95;
constexpr double kLeastAreaRatio = 1e-6;

/// By how much `H` enlarges a small area at `x`; negative where it mirrors. The sign of the
/// determinant alone would tell neither when the image's origin lies above the horizon.
double AreaRatio(const tnl_matrix_3x3& H, const tnl_vector_2& x) {
    return H.determinant() / std::pow(H.row(2).dot(tmv_homogenize(x)), 3);
}

std::vector<tnl_matrix_3x3> FundamentalMatrices(const std::vector<tnl_vector_2>& a,
                                                const std::vector<tnl_vector_2>& b) {
    if (a.size() > 7) return {EpipolarLinearAlgo::ComputeF(a, b)};
    return Epipolar7ptAlgo::ComputeF(a, b);
}

}  // namespace

double RANSACHomography::inlierThreshold(double sigma) const {
    return MultiView::HomographyInlierThreshold(kConfidence, sigma);
}

void RANSACHomography::fitSample(const Points& a, const Points& b) {
    tnl_matrix_3x3 H = HomographyLinearAlgo::ComputeDLT(a, b);
    // Degenerate samples, and mirror images, which no camera motion gives.
    if (!(AreaRatio(H, a[0]) >= kLeastAreaRatio)) H.setIdentity();

    const MultiView::HomographyTransferDistance transfer(H);
    if (keepBest([transfer](const Pair& pair) { return pair.weight * transfer(pair.a, pair.b); })) {
        _bestHomography = H;
    }
}

bool RANSACHomography::settle(std::vector<bool>& inliers) const {
    return judge(tmv_settle_H, inliers);
}

bool RANSACHomography::leaveStrays(std::vector<bool>& inliers) const {
    return judge(tmv_drop_strays_H, inliers);
}

bool RANSACHomography::judge(decltype(tmv_settle_H)& rule, std::vector<bool>& inliers) const {
    Points a, b;
    std::vector<double> weights;
    for (const Pair& pair : pairs()) {
        a.push_back(pair.a);
        b.push_back(pair.b);
        weights.push_back(pair.weight);
    }
    return rule(a, b, weights, _bestHomography, inliers);
}

// A few matches that move alike are hardly mismatches, but too few to exclude it. Where most agree,
// and not just one beyond the sample, chance need not be ruled out as surely.
bool RANSACHomography::isCredible(const Evidence& evidence) const {
    const bool agree = areMostInliers();
    const double risk = agree && numInliers() > 5 ? 0.02 : 0.001;
    if (!(agree && evidence.moveAlike()) && !isBeyondChance(evidence, risk)) return false;
    std::vector<tnl_vector_3> a, b;
    for (const Pair& pair : inlierPairs()) {
        a.push_back(tmv_homogenize(pair.a));
        b.push_back(tmv_homogenize(pair.b));
    }
    // One sample may say little that all inliers do.
    tnl_matrix_3x3 H;
    return tmv_H_from_matches(a, b, H) && tmv_H_is_determined(a, b, H) && isSupported(H);
}

bool RANSACHomography::isSupported(const tnl_matrix_3x3& H) const {
    Points a, b;
    for (const Pair& pair : pairs()) {
        a.push_back(pair.a);
        b.push_back(pair.b);
    }
    std::vector<bool> inliers;
    getInlierMask(inliers);
    return tmv_H_is_supported(a, b, inliers, H, [&] {
        const MultiView::HomographyTransferDistance transfer(H);
        const auto error = [&](int i, int j) {
            return pairs()[i].weight * transfer(pairs()[i].a, pairs()[j].b);
        };
        return ChanceOfMismatch(std::ssize(a), error, threshold(),
                                std::sqrt(3 * tmv_squared_width(b)));
    });
}

double RANSACEpipolar::inlierThreshold(double sigma) const {
    return MultiView::EpipolarInlierThreshold(kConfidence, sigma);
}

void RANSACEpipolar::fitSample(const Points& a, const Points& b) {
    for (const tnl_matrix_3x3& F : FundamentalMatrices(a, b)) {
        const MultiView::EpipolarSampsonDistance sampson(F);
        if (keepBest(
                [sampson](const Pair& pair) { return pair.weight * sampson(pair.a, pair.b); })) {
            _bestFundamental = F;
        }
    }
}

std::optional<tnl_matrix_3x3> RANSACEpipolar::findPlane() const {
    RANSACHomography plane;
    giveInliersTo(plane);
    if (!plane.run()) return std::nullopt;
    return plane.bestHomography();
}

bool RANSACLowParallax::initialize() {
    return QUARNEL_CHECK_AS(_maxParallax > 0, "m_maxParallax > 0");
}

void RANSACLowParallax::fitSample(const Points& a, const Points& b) {
    const tnl_matrix_3x3 H = HomographyLinearAlgo::ComputeDLT(a, b);
    const MultiView::HomographyTransferDistance transfer(H);
    for (const tnl_matrix_3x3& F : FundamentalMatrices(a, b)) {
        const MultiView::EpipolarSampsonDistance sampson(F);
        const auto error = [=, bound = _maxParallax * _maxParallax](const Pair& pair) {
            const bool near = transfer(pair.a, pair.b) < bound;
            return near ? pair.weight * sampson(pair.a, pair.b) : HUGE_VAL;
        };
        if (keepBest(error)) {
            _bestFundamental = F;
            _bestHomography = H;
        }
    }
}

}  // namespace Tessel
