/*
 * Supplies the models for the search: a homography, an epipolar relation, and an epipolar relation
 * whose matches must also lie near a homography. Each fits matrices to a sample, wraps them in a
 * weighted error and offers that to keepBest. The matrix is stored only when the offer wins, so it
 * belongs to the same hypothesis as the error and the inliers kept by the base.
 */
#include "libs/matching/ransac/RANSACModels.h"

#include <Eigen/LU>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/multiview/estimation/tmv_H_is_supported.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/multiview/solvers/Epipolar7ptAlgo.h"
#include "libs/multiview/solvers/EpipolarLinearAlgo.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"

namespace Tessel {

namespace {

constexpr double kConfidence = 0.95;
// Shrinking both axes to a thousandth is just at this limit.
constexpr double kLeastAreaRatio = 1e-6;

/// By how much `H` enlarges a small area at `x`; negative where it mirrors. The sign of the
/// determinant alone would tell neither when the image's origin lies above the horizon.
double AreaRatio(const tnl_matrix_3x3& H, const tnl_vector_2& x) {
    // The cube makes the result independent of the scale of H: doubling H multiplies both
    // determinant and cube by eight. A plain enlargement by 2 gives 4.
    return H.determinant() / std::pow(H.row(2).dot(tmv_homogenize(x)), 3);
}

std::vector<tnl_matrix_3x3> FundamentalMatrices(const std::vector<tnl_vector_2>& a,
                                                const std::vector<tnl_vector_2>& b) {
    // More than seven pairs give one matrix. Seven can leave several that fit equally, and the
    // callers try each.
    if (a.size() > 7) return {EpipolarLinearAlgo::ComputeF(a, b)};
    return Epipolar7ptAlgo::ComputeF(a, b);
}

}  // namespace

double RANSACHomography::inlierThreshold(double sigma) const {
    return MultiView::HomographyInlierThreshold(kConfidence, sigma);
}

void RANSACHomography::fitSample(const Points& a, const Points& b) {
    // A ratio that is not a number also fails the negated comparison below, so such an H is
    // replaced as well.
    tnl_matrix_3x3 H = HomographyLinearAlgo::ComputeDLT(a, b);
    // Degenerate samples, and mirror images, which no camera motion gives.
    if (!(AreaRatio(H, a[0]) >= kLeastAreaRatio)) H.setIdentity();

    const MultiView::HomographyTransferDistance transfer(H);
    // The lambda holds the distance by value because the base keeps a copy of it after this call
    // has returned.
    if (keepBest([transfer](const Pair& pair) { return pair.weight * transfer(pair.a, pair.b); })) {
        _bestHomography = H;
    }
}

bool RANSACHomography::isCredible() const {
    // Support is required in any case. After that a majority of inliers is enough, and only
    // without one does the test against chance decide.
    return tmv_H_is_supported(pointsA(), pointsB(), inlierMask(), _bestHomography) &&
           (areMostInliers(countPlaces()) || isBeyondChance());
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

bool RANSACLowParallax::initialize() {
    // Zero, a negative value and NaN all fail here, and the search then gets no matches.
    return QUARNEL_CHECK_AS(_maxParallax > 0, "m_maxParallax > 0");
}

void RANSACLowParallax::fitSample(const Points& a, const Points& b) {
    const tnl_matrix_3x3 H = HomographyLinearAlgo::ComputeDLT(a, b);
    const MultiView::HomographyTransferDistance transfer(H);
    for (const tnl_matrix_3x3& F : FundamentalMatrices(a, b)) {
        const MultiView::EpipolarSampsonDistance sampson(F);
        // The bound is squared to compare with a squared distance: a parallax of 5 pixels gives
        // 25. That distance is left unweighted, so the limit is the same for features of every
        // scale.
        const auto error = [=, bound = _maxParallax * _maxParallax](const Pair& pair) {
            const bool near = transfer(pair.a, pair.b) < bound;
            // A match too far from the homography gets an infinite error, however close it lies to
            // its epipolar line.
            return near ? pair.weight * sampson(pair.a, pair.b) : HUGE_VAL;
        };
        if (keepBest(error)) {
            _bestFundamental = F;
            _bestHomography = H;
        }
    }
}

}  // namespace Tessel
