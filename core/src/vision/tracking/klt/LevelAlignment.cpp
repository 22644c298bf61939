/*
 * Aligns template and target on one pyramid level by Gauss-Newton steps. run takes the derivatives
 * from the template alone, so they and the Hessian are computed once, and each step only resamples
 * the target, compares it and solves a small linear system. Afterwards hasConverged and isCertain
 * judge the result from what run left behind, while correlate compares the pictures afresh and can
 * also serve an object on which run was not called. Positions are relative to the centre of the
 * template's region throughout. The working images share one scratch buffer that belongs to the
 * caller.
 */
#include "core/src/vision/tracking/klt/LevelAlignment.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/MatrixViews.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/vision/tracking/klt/KLTTrackerSupplement.h"
#include "core/src/vision/tracking/klt/PatchComparison.h"
#include "libs/memory/HugePages.h"

namespace quarnel::vision {
namespace {

using Operations = KLTTrackerSupplement;
using Parameters = MotionModel::Parameters;

// The 3 x 3 Sobel weights turn a slope of 1 per pixel into 8, and this turns it back into 1.
constexpr float kSobelScale = 1.0F / 8;
// Iteration ends once the length of the parameter step is no greater than this.
constexpr double kConvergedStep = 1e-4;
// Taken to both sides of zero for the central differences in addPrior.
constexpr double kDifferenceStep = 1e-5;
/// If the other parameters make one this many times less certain, it is lost in rounding errors.
constexpr double kMaximumVarianceInflation = 1e5;
/// Errors are limited to this many times their mean, or passers-by would take the picture along.
constexpr double kOutlier = 2;
/// The template is divided into so many parts along its longer side, which should agree.
constexpr int kPartsAlong = 8;
/// In pixels. With more, a corner is often several pixels out.
constexpr double kMostUncertainty = 0.5;
// isCertain refuses a result whose overlap, as PatchComparison gives it, is smaller.
constexpr double kLeastOverlap = 0.5;
/// The side of the patches by which pictures are recognised.
constexpr int kSmallPatch = 8;

double dot(const Matrix<float>& a, const Matrix<float>& b) {
    return elements::view(a).dot(elements::view(b));
}

double dot(const Parameters& a, const Parameters& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

// The product of the diagonal elements tells how much a parameter's variance grows because the
// others are unknown too, whatever the parameter's unit. It is 1 for an independent parameter; for
// a Hessian with rows 1, 0.9 and 0.9, 1 it is 1 / (1 - 0.81), about 5.3. The negated test also
// refuses NaN.
bool invertWellPosed(Matrix<double>& inverse, const Matrix<double>& hessian) {
    if (!hessian.invert(inverse, 0)) return false;
    for (unsigned int i = 0; i < hessian.getNumberOfRows(); ++i) {
        const double inflation = hessian(i, i) * inverse(i, i);
        if (!(inflation > 0 && inflation < kMaximumVarianceInflation)) return false;
    }
    return true;
}

}  // namespace

LevelAlignment::LevelAlignment(const Problem& problem, Matrix<float>& residual,
                               std::vector<float>& scratch)
    : _problem(problem),
      _model(MotionModel::find(problem.model)),
      _width(problem.pattern.region.getWidth()),
      _height(problem.pattern.region.getHeight()),
      _residual(residual),
      _scratch(scratch) {}

KLTTracker::ResultEnum LevelAlignment::run(Homography& estimate) {
    const Window& pattern = _problem.pattern;
    // A side of 2 or less would leave no inner pixels, and derivatives exist only there.
    if (!_model || _width <= 2 || _height <= 2 ||
        !elements::contains(*pattern.pixels, pattern.region)) {
        return KLTTracker::PROCESSING_FAILURE;
    }
    if (!_residual.setToZeros(_height, _width) || !borrowImages()) {
        return KLTTracker::ALLOCATION_FAILURE;
    }
    // The Hessian is made of the steepest descent images, so they come first.
    if (!computeSteepestDescentImages() || !computeHessian()) return KLTTracker::PROCESSING_FAILURE;

    // The warp takes positions relative to the template's centre to the target.
    Homography warp = centred(estimate);
    // Multiplied by the current warp, this gives the drift from the initial estimate, which is the
    // identity at first.
    Homography undoInitial;
    if (!warp.invert(undoInitial)) return KLTTracker::INVALID_INITIAL_ESTIMATE;

    Parameters step;
    // The body runs at least once, even if the maximum of iterations is 0.
    do {
        if (!findStep(step, warp, undoInitial * warp)) return KLTTracker::PROCESSING_FAILURE;
        warp.compose(_model->toWarp(step));
        // Keeps the farthest corner movement of the last two steps, from which hasConverged judges
        // how fast they shrink.
        _previousReach = std::exchange(_reach, std::ranges::max(cornerWays(step)));
        ++_iterations;
    } while (std::sqrt(dot(step, step)) > kConvergedStep &&
             _iterations < _problem.maximumIterations);

    // Takes the centring back, so that the estimate again applies to positions in the level's
    // picture.
    const Point<double> centre = pattern.region.getCenter();
    estimate = warp * makeTranslation(-centre.getX(), -centre.getY());
    return KLTTracker::SUCCESS;
}

bool LevelAlignment::hasConverged() const {
    constexpr double kNegligible = 0.01;
    // Steps shrink by about the same factor each.
    const double shrinkage = _iterations > 1 ? _reach / _previousReach : 0.5;
    return _reach <= kNegligible || _reach * shrinkage < 1 - shrinkage;
}

/// By the covariance that White's estimator gives for errors that depend on each other within a
/// part.
bool LevelAlignment::isCertain() const {
    Matrix<double> inverse;
    if (_overlap < kLeastOverlap || !invertWellPosed(inverse, _hessian)) return false;
    // Rounded up, so the longer side has at most 8 parts: 100 pixels make parts of 13.
    const int side = (static_cast<int>(std::max(_width, _height)) + kPartsAlong - 1) / kPartsAlong;
    const cv::Mat residual = elements::view(_residual);
    std::array<double, 4> variances{};
    for (int y = 0; y < residual.rows; y += side) {
        for (int x = 0; x < residual.cols; x += side) {
            // Parts at the right and lower edges are cut to what is left of the picture.
            const cv::Rect part = cv::Rect(x, y, side, side) & cv::Rect({}, residual.size());
            Parameters pull, step;
            for (const Matrix<float>& image : _steepestDescent) {
                pull.push_back(elements::view(image)(part).dot(residual(part)));
            }
            // The step that this part's errors alone would cause. If the parts disagree, these are
            // large although they nearly cancel out in the sum.
            if (!inverse.multiply(step, pull)) return false;
            const std::array<double, 4> ways = cornerWays(step);
            // Squares add up over the parts for each corner. Eight parts that each move a corner
            // by 0.1 pixels give 0.28, which is certain enough; at 0.2 they give 0.57, which is
            // not.
            for (int i = 0; i < 4; ++i) variances[i] += ways[i] * ways[i];
        }
    }
    return std::sqrt(std::ranges::max(variances)) < kMostUncertainty;
}

// Needs a model that run has accepted. The resampled target goes over the horizontal derivatives,
// which are of no more use once the steepest descent images exist, so the residual stays as run
// left it. A failure counts as a correlation of 0 and thus misses either bar in descend.
double LevelAlignment::correlate(const Homography& estimate) {
    Matrix<float>& target = _leftMinusRight;
    if (!borrowImages() || !resampleTarget(target, centred(estimate))) return 0;
    return PatchComparison(patternPixels(), elements::view(target), elements::view(_weights),
                           kSmallPatch)
        .getCorrelation();
}

cv::Mat LevelAlignment::patternPixels() const {
    const auto& [pixels, region] = _problem.pattern;
    return elements::view(*pixels)(planes::toRect(region));
}

// With a centre of 50, 40 the result takes 0, 0 to where the estimate takes 50, 40. The
// derivatives in computeSteepestDescentImages count from the same centre.
Homography LevelAlignment::centred(const Homography& estimate) const {
    const Point<double> centre = _problem.pattern.region.getCenter();
    return estimate * makeTranslation(centre.getX(), centre.getY());
}

// Turns a step whose parameters have different units into pixels, by how far it moves each corner
// of the template.
std::array<double, 4> LevelAlignment::cornerWays(const Parameters& step) const {
    const Homography warp = _model->toWarp(step);
    std::array<double, 4> ways;
    for (int i = 0; i < 4; ++i) {
        // i % 2 picks left or right and the integer division i / 2 picks upper or lower, so i = 1
        // is the upper right corner.
        const Point<double> corner((i % 2 - 0.5) * _width, (i / 2 - 0.5) * _height);
        ways[i] = (warp * corner - corner).getLength();
    }
    return ways;
}

bool LevelAlignment::borrowImages() {
    _steepestDescent.resize(_model->derivatives.size());
    // Three images are always needed, and one more for each parameter: 100 x 80 pixels with 2
    // parameters take 8000 * 5 = 40,000 floats. The buffer only grows.
    const std::size_t area = std::size_t{_width} * _height;
    if (const std::size_t room = area * (3 + _steepestDescent.size()); _scratch.size() < room) {
        _scratch.clear();  // What the level before left there is not worth copying.
        _scratch.reserve(room);
        // Asked for between reserve and resize, while the new memory is still unwritten. The
        // resize stays within the reserved room, so the address remains valid.
        preferHugePages(_scratch.data(), room * sizeof(float));
        _scratch.resize(room);
    }
    float* next = _scratch.data();
    const auto borrow = [&](Matrix<float>& image) {
        // Hands out the current block and moves next on to the one after it, so the images never
        // overlap.
        return image.assignReference(std::exchange(next, next + area), _height, _width,
                                     Matrix<float>::REAL);
    };
    if (!borrow(_leftMinusRight) || !borrow(_lowerMinusUpper) || !borrow(_weights) ||
        !std::ranges::all_of(_steepestDescent, borrow)) {
        return false;
    }
    // The outermost pixels have no derivatives.
    _weights.clear();
    elements::view(_weights)(
        cv::Rect(1, 1, static_cast<int>(_width) - 2, static_cast<int>(_height) - 2)) = 1;
    return applyMask(_weights);
}

/// How each pixel changes with each parameter; 0 on the outermost pixels, which thus take no part.
bool LevelAlignment::computeSteepestDescentImages() {
    const Window& pattern = _problem.pattern;
    const Rectangle inner(1, 1, Size(_width - 2, _height - 2));
    // One pixel inside the pattern, so that the filter's reach of one element ends at the
    // pattern's own edge.
    const Rectangle source(pattern.region.getX() + 1, pattern.region.getY() + 1, inner.getSize());
    _leftMinusRight.clear();
    _lowerMinusUpper.clear();
    if (!Operations::sobelVertical(_leftMinusRight, inner, *pattern.pixels, source) ||
        !Operations::sobelHorizontal(_lowerMinusUpper, inner, *pattern.pixels, source)) {
        return false;
    }
    for (std::size_t parameter = 0; parameter < _steepestDescent.size(); ++parameter) {
        // Tells how far a pixel moves along each axis per unit of this parameter, as a linear
        // function of its position.
        const auto [horizontal, vertical] = _model->derivatives[parameter];
        for (unsigned int row = 0; row < _height; ++row) {
            // Measured from the centre: in 80 rows, row 0 is at -40 and row 40 at 0.
            const float y = row - _height / 2.0F;
            const float* minusGx = _leftMinusRight.getRowAddress(row);
            const float* gy = _lowerMinusUpper.getRowAddress(row);
            float* out = _steepestDescent[parameter].getRowAddress(row);
            for (int i = 0, width = static_cast<int>(_width); i < width; ++i) {
                const float x = i - width / 2.0F;
                const float u = horizontal.constant + horizontal.perX * x + horizontal.perY * y;
                const float v = vertical.constant + vertical.perX * x + vertical.perY * y;
                // The first image holds left minus right, the negative of the slope along x, hence
                // the minus sign.
                out[i] = (gy[i] * v - minusGx[i] * u) * kSobelScale;
            }
        }
        cv::Mat image = elements::view(_steepestDescent[parameter]);
        // Uses the same weights and patch size as the comparison in computeResidual, so that
        // derivatives and errors are treated alike.
        PatchComparison::removeMeans(image, elements::view(_weights), _problem.patch);
    }
    return true;
}

bool LevelAlignment::computeHessian() {
    const auto count = static_cast<unsigned int>(_steepestDescent.size());
    _hessian.setToZeros(count, count);
    Matrix<float>& weighted = _residual;  // Not needed before the first iteration.
    for (unsigned int i = 0; i < count; ++i) {
        // The mask goes into only one factor of each product. The gradient follows the same rule,
        // as there only the residual is masked; masking both factors would square the weights.
        if (!_steepestDescent[i].copy(weighted) || !applyMask(weighted)) return false;
        // The matrix is symmetric, so each pair is computed once and stored twice.
        for (unsigned int j = i; j < count; ++j) {
            _hessian(i, j) = _hessian(j, i) = dot(weighted, _steepestDescent[j]);
        }
    }
    return true;
}

bool LevelAlignment::applyMask(Matrix<float>& values) const {
    const Window& mask = _problem.mask;
    const Operations::Corner corner(mask.region.getX(), mask.region.getY());
    // Without a mask the values stay as they are and this succeeds. Otherwise the block has the
    // template's size and begins at the corner of the mask's window.
    return !mask.pixels ||
           Operations::imageMultiply(values, *mask.pixels, Size(_width, _height), {}, corner);
}

bool LevelAlignment::resampleTarget(Matrix<float>& out, const Homography& warp) const {
    Homography toTemplate;
    if (!warp.invert(toTemplate)) return false;
    // The inverse leads to positions relative to the centre; half the size is added because
    // elements are counted from the upper left corner.
    toTemplate = makeTranslation(_width / 2.0, _height / 2.0) * toTemplate;
    double x = 0;
    double y = 0;
    toTemplate.getTranslation(x, y);

    const Rectangle whole = elements::bounds(out);
    const auto& [pixels, region] = _problem.target;
    // Pictures lie between 0 and 1, so -1 marks elements for which the target has no pixel, as the
    // resampling leaves those untouched.
    elements::view(out).setTo(-1);
    // Translation and rigid motion need no general affine warp, only a shift and, for the latter,
    // an angle.
    switch (_problem.model) {
        case KLTTracker::TRANSLATION:
            return Operations::shiftOnly(out, whole, *pixels, region, x, y);
        case KLTTracker::RIGID:
            return Operations::shiftAndRotate(out, whole, *pixels, region, x, y,
                                              std::atan2(toTemplate(0, 1), toTemplate(0, 0)));
        default: return Operations::warpAffine(out, whole, *pixels, region, toTemplate);
    }
}

bool LevelAlignment::computeResidual(const Homography& warp) {
    if (!resampleTarget(_residual, warp)) return false;
    cv::Mat residual = elements::view(_residual);
    // Must be built while residual still holds the resampled target, because the subtraction then
    // overwrites it.
    const PatchComparison comparison(patternPixels(), residual, elements::view(_weights),
                                     _problem.patch);
    comparison.subtractFirst(residual);
    _overlap = comparison.getOverlap();
    // Without overlap there is nothing to compare, and this has to be known before the division by
    // the seen weight.
    if (_overlap == 0 || !applyMask(_residual)) return false;

    const double meanError = cv::norm(residual, cv::NORM_L1) / comparison.getSeenWeight();
    // Larger errors are clipped and not dropped, so they still pull, but with limited force. A
    // mean error of 0.03 gives a limit of 0.06; a threshold of 51 grey levels replaces it by 0.2.
    auto limit = static_cast<float>(kOutlier * meanError);
    if (_problem.outlierThreshold > 0) limit = _problem.outlierThreshold / 255.0F;
    return Operations::thresholdLTValGTVal(_residual, -limit, -limit, limit, limit);
}

/// Penalises the deviation of `drift` from the identity.
void LevelAlignment::addPrior(System& system, const Homography& drift) const {
    // Grows with the square of the area: a weight of 0.5 on 100 x 80 pixels gives 4000 squared, or
    // 16 million.
    const double strength = std::pow(_problem.initialEstimateWeight * _width * _height, 2);
    const Parameters deviation = _model->deviation(drift);
    const auto count = static_cast<unsigned int>(deviation.size());
    // The deviation that would result if one more step changed a single parameter by amount.
    const auto nudged = [&](unsigned int parameter, double amount) {
        Parameters step(count);
        step[parameter] = amount;
        return _model->deviation(drift * _model->toWarp(step));
    };
    std::vector<Parameters> slopes;
    for (unsigned int i = 0; i < count; ++i) {
        Parameters& slope = slopes.emplace_back(nudged(i, kDifferenceStep));
        const Parameters before = nudged(i, -kDifferenceStep);
        for (unsigned int k = 0; k < count; ++k) {
            // Slope of deviation k with respect to step parameter i. The difference over both
            // sides cancels the second-order error.
            slope[k] = (slope[k] - before[k]) / (2 * kDifferenceStep);
        }
    }
    // Cost, gradient and Hessian take the penalty in the same least-squares form as the picture
    // errors, so a single solution balances the two.
    system.cost += strength * dot(deviation, deviation);
    for (unsigned int i = 0; i < count; ++i) {
        system.gradient[i] += strength * dot(slopes[i], deviation);
        for (unsigned int j = 0; j < count; ++j) {
            system.hessian(i, j) += strength * dot(slopes[i], slopes[j]);
        }
    }
}

bool LevelAlignment::findStep(Parameters& step, const Homography& warp, const Homography& drift) {
    double norm = 0;
    // Everything below depends on the residual for the current warp, so this comes first.
    if (!computeResidual(warp) || !Operations::normL2(norm, _residual)) return false;
    System system{_hessian, {}, norm * norm};
    for (const Matrix<float>& image : _steepestDescent) {
        system.gradient.push_back(dot(image, _residual));
    }
    if (_problem.initialEstimateWeight > 0) addPrior(system, drift);
    // In grey levels, over the template's whole area: a cost of 80 on 100 x 80 pixels gives 0.1 *
    // 255 = 25.5. It includes the penalty, if there is one, and describes the warp before this
    // step.
    _rmsError = std::sqrt(system.cost / _width / _height) * 255;

    Matrix<double> inverse;
    if (!invertWellPosed(inverse, system.hessian)) return false;
    // The step goes against the gradient, towards a smaller cost.
    inverse *= -1;
    return inverse.multiply(step, system.gradient);
}

}  // namespace quarnel::vision
