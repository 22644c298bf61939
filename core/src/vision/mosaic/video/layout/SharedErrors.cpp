/*
 * Explains what the frames show by a few causes, such as a wrong heading, height or tilt, for each
 * focal length of a fixed grid. signsByCause turns causes into the signs that the caller's normal
 * equations are written in, and changesBySign turns signs into changes of a frame. The constructor
 * rates each lens by how well the footprints suit it; explain() adds the cost of the best causes
 * under that lens, takes the cheapest pair and widens its doubt by what the other lenses would
 * have said. Costs are twice a negative log likelihood, up to a constant, so they can be added.
 */
#include "core/src/vision/mosaic/video/layout/SharedErrors.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "libs/numerics/tnl_median.h"

namespace Tarrow {
namespace {

enum ECause {
    EHeading,
    EHeight,
    EAngleOfView,
    ETiltX,
    ETiltY,
    EGroundSlopeEast,
    EGroundSlopeSouth,
    EDelay,
    ECauseCount
};
using Causes = tnl_vector_fixed<ECauseCount>;
using CauseMatrix = tnl_matrix_fixed<ECauseCount, ECauseCount>;
using SignByCause = tnl_matrix_fixed<ESignCount, ECauseCount>;

/// What the metadata of small aircraft errs by where it errs, in radians, seconds or as a share.
const Causes kOrdinaryErrors{0.1, 0.1, 0.05, 0.03, 0.03, 0.03, 0.03, 0.5};
/// In metres, as where heights above the sea and above the ellipsoid are mixed up.
constexpr double kHeightError = 10;
/// Most errors are a tenth of that. One large error is likelier than several that make up for it.
constexpr double kSmallShare = 0.1;
// For the heading, the small scale is 0.01 and the large one 0.3 radians. An error of 0.3 costs
// log(901) = 6.8 by the first and 1 by the second, which outgrows the logarithm only for errors
// several times larger.
constexpr double kLargeShare = 3;

Causes ordinaryErrors(double height) {
    Causes errors = kOrdinaryErrors;
    // A fixed error in metres weighs more near the ground: at a height of 100 m the share is
    // hypot(0.1, 0.1) = 0.14, at 20 m it is 0.51.
    errors[EHeight] = std::hypot(errors[EHeight], kHeightError / height);
    return errors;
}

SignByCause signsByCause(double focalLength) {
    SignByCause signs = SignByCause::Zero();
    signs(EHeadingSign, EHeading) = signs(EHeightSign, EHeight) = 1;
    signs(EGrowthSign, EAngleOfView) = 1;
    // A camera that looks elsewhere moves the picture and also slants it.
    signs(EShiftXSign, ETiltX) = signs(EShiftYSign, ETiltY) = focalLength;
    signs(ESlantXSign, ETiltX) = signs(ESlantYSign, ETiltY) = -1 / focalLength;
    // changesBySign multiplies the ground slants by the focal length, which this division cancels.
    signs(EGroundSlantEastSign, EGroundSlopeEast) = 1 / focalLength;
    signs(EGroundSlantSouthSign, EGroundSlopeSouth) = 1 / focalLength;
    signs(EDelaySign, EDelay) = 1;
    return signs;
}

/// How far the footprints are from what a camera without distortion sees of a plane.
double misfitOf(const Homographies& footprints, double focalLength) {
    const Eigen::DiagonalMatrix<double, 3> toRay(1 / focalLength, 1 / focalLength, 1);
    std::vector<double> misfits;
    for (const Homography& H : footprints) {
        // The columns show how the ground's two axes look to the camera. Without distortion they
        // are perpendicular and equally long, which gives 0. Perpendicular ones of lengths 1 and
        // 1.1 give 0.21 / 2.21 = 0.095.
        const Homography rays = toRay * H.inverse();
        const tnl_vector_3 east = rays.col(0), south = rays.col(1);
        const double e = east.squaredNorm(), s = south.squaredNorm();
        misfits.push_back(std::hypot(2 * east.dot(south), e - s) / (e + s));
    }
    // The median keeps a few wild footprints from deciding on the lens.
    return tnl_median(std::move(misfits));
}

struct Explanation {
    Causes causes = Causes::Zero();
    CauseMatrix doubt;
    double rarity = 0;
    double cost = 0;
};

/// By iteratively reweighted least squares.
Explanation explainBy(const SignByCause& signs, const Causes& ordinary,
                      const SignMatrix& information, const Signs& pull) {
    constexpr int kRounds = 20;
    const CauseMatrix normal = signs.transpose() * information * signs;
    const Causes side = signs.transpose() * pull;
    const Causes small = (kSmallShare * ordinary).cwiseAbs2();
    const Causes large = (kLargeShare * ordinary).cwiseAbs2();
    const auto solve = [&](const Causes& weights) -> CauseMatrix {
        return (normal + CauseMatrix(weights.asDiagonal())).inverse();
    };

    Explanation result;
    // The doubt comes from errors of ordinary size and is not updated in the rounds below. Their
    // weights would make a cause that ends near 0 look far more certain than it is.
    result.doubt = solve(ordinary.cwiseAbs2().cwiseInverse());
    result.causes = result.doubt * side;
    for (int round = 0; round < kRounds; ++round) {
        const Causes squares = result.causes.cwiseAbs2();
        // The weights are the slope of the rarity below, divided by twice the cause. For the
        // heading, a cause of 0 is held by 1 / 0.0001 + 1 / 0.09, about 10011, and one of 0.3 by
        // only about 22. So a cause that has grown is let go, while the small ones are pressed
        // towards 0.
        result.causes = solve((small + squares).cwiseInverse() + large.cwiseInverse()) * side;
    }
    const Causes squares = result.causes.cwiseAbs2();
    result.rarity =
        squares.cwiseQuotient(small).array().log1p().sum() + squares.cwiseQuotient(large).sum();
    // The squared residuals without their constant part, which is the same for every lens and so
    // does not affect the comparison.
    result.cost = result.causes.dot(normal * result.causes - 2 * side) + result.rarity;
    return result;
}

}  // namespace

ChangeBySign changesBySign(const Homography& toGround, const FrameChange& perSecond,
                           double focalLength) {
    const Eigen::DiagonalMatrix<double, 3> toPicture(focalLength, focalLength, 1);
    const Eigen::DiagonalMatrix<double, 3> toRay(1 / focalLength, 1 / focalLength, 1);
    const tnl_vector_3 down = (toPicture * toGround.row(2).transpose()).normalized();
    const Homography groundToRay = toRay * toGround.inverse();
    const auto inPicture = [&](const Homography& ofRays) {
        return growthOfChange(Homography::Identity(), toPicture * ofRays * toRay);
    };
    const auto slantTowards = [&](int axis) -> FrameChange {
        // The ground's axis as the camera sees it. The product with `down` moves a ray along the
        // vertical in proportion to how far it points that way, as a slope does.
        const tnl_vector_3 direction = groundToRay.col(axis).normalized();
        return focalLength * inPicture(down * direction.transpose());
    };

    ChangeBySign changes = ChangeBySign::Zero();
    changes.col(EHeadingSign) = inPicture(tnl_cross_matrix(down));
    changes.col(EHeightSign) = inPicture(-down * down.transpose());
    changes(EGrowth, EGrowthSign) = 1;
    changes(EShiftX, EShiftXSign) = changes(EShiftY, EShiftYSign) = 1;
    changes(ESlantX, ESlantXSign) = changes(ESlantY, ESlantYSign) = 1;
    changes.col(EGroundSlantEastSign) = slantTowards(0);
    changes.col(EGroundSlantSouthSign) = slantTowards(1);
    changes.col(EDelaySign) = -perSecond;
    return changes;
}

ErrorExplainer::ErrorExplainer(const Homographies& footprints, double metres) : _metres(metres) {
    constexpr double kWidest = 0.7, kLongest = 15, kStep = 1.1;
    constexpr double kUsual = 1.3, kSpread = 1.5;  // The latter is that of the logarithm.
    constexpr double kUsualMisfit = 0.003;
    const double count = std::min(20.0, static_cast<double>(footprints.size()));
    // Equal ratios from 0.7 to 14.8 widths make 33 lenses.
    for (double f = kWidest; f < kLongest; f *= kStep) {
        const double rarity = std::log(f / kUsual) / kSpread;
        // The floor keeps the logarithm finite for a perfect fit. Well above it, halving the
        // misfit lowers the cost by 2 * 20 * log(2) = 28 from 20 frames on; more frames add no
        // weight.
        const double misfit = std::hypot(misfitOf(footprints, f), kUsualMisfit);
        _lenses.push_back({f, rarity * rarity + 2 * count * std::log(misfit)});
    }
}

SharedErrors ErrorExplainer::explainNothing() const {
    const Lens& lens = *std::ranges::min_element(_lenses, {}, &Lens::cost);
    SharedErrors result;
    result.focalLength = lens.focalLength;
    result.rarity = lens.cost;
    return result;
}

SharedErrors ErrorExplainer::explain(const SignMatrix& information, const Signs& pull) const {
    std::vector<Explanation> explanations;
    for (const Lens& lens : _lenses) {
        explanations.push_back(explainBy(signsByCause(lens.focalLength),
                                         ordinaryErrors(lens.focalLength * _metres), information,
                                         pull));
        explanations.back().cost += lens.cost;
    }
    const auto best = std::ranges::min_element(explanations, {}, &Explanation::cost);
    const Causes& causes = best->causes;

    SharedErrors result;
    result.focalLength = _lenses[best - explanations.begin()].focalLength;
    result.heading = causes[EHeading];
    result.tilt = std::hypot(causes[ETiltX], causes[ETiltY]);
    result.growth = causes[EHeight] + causes[EAngleOfView];
    result.delay = causes[EDelay];
    result.signs = signsByCause(result.focalLength) * causes;
    // Leaves out how well the causes fit the frames, which `cost` includes.
    result.rarity = best->rarity + _lenses[best - explanations.begin()].cost;

    double total = 0;
    for (std::size_t i = 0; i < _lenses.size(); ++i) {
        const Explanation& other = explanations[i];
        // Relative to the best, whose likelihood is 1, so the exponential cannot overflow and
        // `total` is at least 1. A lens that costs 2 more counts exp(-1) = 0.37.
        const double likelihood = std::exp((best->cost - other.cost) / 2);
        const SignByCause signs = signsByCause(_lenses[i].focalLength);
        // Where lenses disagree about the signs, the squared distance from the chosen ones adds to
        // the doubt that each lens has by itself.
        const Signs apart = signs * other.causes - result.signs;
        result.doubt +=
            likelihood * (signs * other.doubt * signs.transpose() + apart * apart.transpose());
        total += likelihood;
    }
    result.doubt /= total;
    return result;
}

}  // namespace Tarrow
