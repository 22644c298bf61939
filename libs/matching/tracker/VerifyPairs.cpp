/*
 * Picks the point pairs that move as one model. `verifyPairs` builds a `PairVerifier` for a single
 * call and takes the path of the chosen model. Each path first lets RANSAC fill `_inliers` through
 * `findSupport`. With too little support that list is the answer; otherwise a model fitted to the
 * inliers judges all pairs again, so a pair that RANSAC turned down can come back.
 */
#include "libs/matching/tracker/VerifyPairs.h"

#include "libs/checks/Check.h"
#include "libs/matching/ransac/RANSACModels.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/multiview/solvers/EpipolarLinearAlgo.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"

namespace Tessel {

namespace {

using Points = std::vector<tnl_vector_2>;

constexpr double kConfidence = 0.99;

// Feature i is point i, which lets inlier indices serve directly as indices into the point lists.
FeatureSetPtr asFeatures(const Points& points) {
    auto features = std::make_shared<FeatureSet>();
    for (const tnl_vector_2& point : points) {
        features->addFeature(FeaturePoint::onLevel(0, point.x(), point.y()));
    }
    return features;
}

// Holds references to its arguments, so it must not outlive them.
class PairVerifier {
public:
    PairVerifier(const Points& m0, const Points& m1, const TrackerParams& params)
        : _m0(m0), _m1(m1), _params(params) {}

    std::vector<int> byHomography() {
        RANSACHomography ransac;
        // Four pairs fix a homography: each gives two equations for its eight degrees of freedom.
        if (!findSupport(ransac, 4)) return _inliers;
        const MultiView::HomographyTransferDistance distance(
            ransac.isFittedToInliers()
                ? ransac.bestHomography()
                : HomographyLinearAlgo::ComputeDLT(inliersOf(_m0), inliersOf(_m1)));
        return pairsBelow(distance,
                          MultiView::HomographyInlierThreshold(kConfidence, _params.ransacSigma));
    }

    std::vector<int> byEpipolarGeometry() {
        RANSACEpipolar ransac;
        // The linear solution for a fundamental matrix needs eight pairs.
        return findSupport(ransac, 8) ? refitFundamental(ransac) : _inliers;
    }

    std::vector<int> byLowParallax(double maxParallax) {
        RANSACLowParallax ransac;
        ransac.setMaxParallax(maxParallax);
        if (!findSupport(ransac, 8)) return _inliers;
        std::vector<int> pairs = refitFundamental(ransac);
        const tnl_matrix_3x3 H = ransac.bestHomography();
        // The epipolar test only measures the distance from a line, so a point may slide far along
        // it and still pass. This bounds the slide: at a width of 640 and a fraction of 0.05, a
        // point may lie at most 32 pixels from where the homography puts it.
        std::erase_if(
            pairs, [&](int i) { return (_m1[i] - tmv_transfer(H, _m0[i])).norm() > maxParallax; });
        return pairs;
    }

private:
    /// Fills `_inliers`. True when they are enough for a second fit.
    bool findSupport(RANSACBase& ransac, int neededForFit) {
        const auto matches = std::make_shared<MatchSet2View>(asFeatures(_m0), asFeatures(_m1));
        for (int i = 0; i < std::ssize(_m0); ++i) matches->addMatch({i, i});
        ransac.setMatches(matches);
        ransac.setSigma(_params.ransacSigma);
        ransac.setMaxIterations(_params.ransacMaxIterations);
        ransac.setIterationFactor(_params.ransacIterationFactor);
        ransac.findInliers();
        ransac.getInliers(_inliers);
        // Exact limits pass here, while the pipeline's own checks ask for more. By default 75
        // inliers of 100 earn a second fit, but the frame fails unless that fit wins another pair.
        // `neededForFit` matters only when `minTracks` is set below it.
        return ransac.numInliers() >= std::max(_params.minTracks, neededForFit) &&
               float(ransac.numInliers()) / _m0.size() >= _params.minInlierFraction;
    }

    std::vector<int> refitFundamental(const RANSACEpipolar& ransac) const {
        const MultiView::EpipolarSampsonDistance distance(
            ransac.isFittedToInliers()
                ? ransac.bestFundamental()
                : EpipolarLinearAlgo::ComputeF(inliersOf(_m0), inliersOf(_m1)));
        return pairsBelow(distance,
                          MultiView::EpipolarInlierThreshold(kConfidence, _params.ransacSigma));
    }

    Points inliersOf(const Points& points) const {
        Points chosen;
        for (const int i : _inliers) chosen.push_back(points[i]);
        return chosen;
    }

    // Goes by index, so the result ascends, as the binary search in `checkLongBaseline` requires.
    std::vector<int> pairsBelow(const auto& distance, double threshold) const {
        std::vector<int> pairs;
        for (int i = 0; i < std::ssize(_m0); ++i) {
            if (distance(_m0[i], _m1[i]) < threshold) pairs.push_back(i);
        }
        return pairs;
    }

    const Points& _m0;
    const Points& _m1;
    const TrackerParams& _params;
    std::vector<int> _inliers;
};

}  // namespace

std::vector<int> verifyPairs(const Points& m0, const Points& m1, int model,
                             const TrackerParams& params, int imageWidth) {
    // Turning empty input away here also keeps `findSupport` from dividing by zero.
    if (!QUARNEL_CHECK(m0.size() == m1.size()) || m0.empty()) return {};
    PairVerifier verifier(m0, m1, params);
    switch (model) {
        case kLowParallax: return verifier.byLowParallax(imageWidth * params.parallaxFraction);
        case kEpipolar: return verifier.byEpipolarGeometry();
        // Unknown values are treated as a homography too.
        default: return verifier.byHomography();
    }
}

}  // namespace Tessel
