/*
 * Fits six camera parameters so that the reference, warped into the frame's view, matches the
 * frame. The constructor does the work that does not depend on them: it resamples the frame to the
 * reference's intrinsics, whitens and smooths both images, and finds the overlap and its weights.
 * refine() then alternates between numericJacobian() and descend(), which both go through
 * warpedReference() and weightedDifference(). The buffer `_warped` holds the resampled frame at
 * first and each warped reference later, so results are copied out of it before the next warp.
 */
#include "core/src/vision/georegistration/tiepoints/Refinement.h"

#include <Eigen/Cholesky>
#include <Eigen/Geometry>

#include "libs/imagecore/ops/tic_filter.h"
#include "quarnel/base/Math.h"

namespace quarnel::vision::tiepoints {
namespace {

// The order of the entries in Parameters and kDifferenceSteps. kTranslation is the first of two, x
// at 4 and y at 5.
enum Parameter { kAzimuth, kElevation, kRoll, kScale, kTranslation };

constexpr double kDegree = 1 / Math::DEGREES_IN_RADIAN;
constexpr double kDifferenceSteps[] = {0.1 * kDegree, 0.1 * kDegree, 0.05 * kDegree,
                                       1e-4,          0.1,           0.1};
// Marks pixels of the overlap that the warped reference does not cover.
constexpr float kNoData = -1;
constexpr int kMostIterations = 30;
constexpr int kMostDoublings = 100;
constexpr double kFirstDamping = 0.001;
constexpr double kLeastGradient = 0.1;
constexpr double kSmallStepPerPixel = 1e-8;
constexpr int kMostSmallSteps = 3;

tic_float_image featuresOf(const tic_float_image& image, PhaseCorrelator& correlator) {
    tic_float_image smoothed;
    tic_gauss5x5_32f(correlator.whitenImage(image), smoothed);
    return smoothed;
}

/// The frame's place in the reference, less what smoothing spoils; not valid if that is nothing.
tic_rectangle<int> findOverlap(const tic_float_image& reference, const tic_float_image& frame,
                               const tnl_matrix_3x3& alignment) {
    // The image of pixel (0, 0). Intrinsic matrices end in the row 0 0 1, so neither corner needs
    // a division by its third coordinate.
    const tnl_vector_3 first = alignment.col(2);
    const tnl_vector_3 last = alignment * tnl_vector_3(frame.width() - 1, frame.height() - 1, 1);
    // Must precede the casts below, since converting NaN to int is undefined.
    if (!first.allFinite() || !last.allFinite()) return {};
    const auto within = [](double position, int length) {
        return static_cast<int>(std::clamp<double>(position, 0, length));
    };
    const int width = reference.width(), height = reference.height();
    // The 5 x 5 smoothing reaches 2 pixels, so that margin goes on each side. Corners at x = 10.7
    // and 200.3 leave the columns from 12 up to, but not including, 198.
    return tic_rectangle<int>::shared_area(
        reference.bounds(),
        {within(std::trunc(first.x()) + 2, width), within(std::trunc(first.y()) + 2, height),
         within(last.x() - 2, width), within(last.y() - 2, height)});
}

/// 1 in the middle and 0 at the edges, row by row.
Eigen::ArrayXd parabolicWindow(int width, int height) {
    const auto parabola = [](int i, int length) { return 1 - std::pow(2.0 * i / length - 1, 2); };
    Eigen::ArrayXd window(width * height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            window[y * width + x] = parabola(y, height) * parabola(x, width);
        }
    }
    return window;
}

/// The least-squares d of [J; damping diag(column norms of J)] d = [r; 0], from J^T J and J^T r.
/// Scaling the columns to unit length keeps these normal equations well conditioned.
tnl_vector_fixed<6> solveDampedStep(const tnl_matrix_fixed<6, 6>& normal,
                                    const tnl_vector_fixed<6>& gradient, double damping) {
    // The inverse column norms of J. The diagonal must be positive, which descend() checks before
    // it calls.
    const tnl_vector_fixed<6> scaling = normal.diagonal().cwiseSqrt().cwiseInverse();
    tnl_matrix_fixed<6, 6> scaled = scaling.asDiagonal() * normal * scaling.asDiagonal();
    // The scaled diagonal is all ones, so a damping of 0.001 makes it 1.000001, nearly a
    // Gauss-Newton step, while a large damping shortens the step towards zero.
    scaled.diagonal().array() += damping * damping;
    return scaling.cwiseProduct(scaled.ldlt().solve(scaling.cwiseProduct(gradient)));
}

}  // namespace

Refinement::Refinement(const tic_float_image& reference, const tic_float_image& frame,
                       const CameraPair& cameras, PhaseCorrelator& correlator)
    : _cameras(cameras), _warped(reference.width(), reference.height()) {
    const tnl_matrix_3x3 alignment = cameras.reference * cameras.inverseFrame;
    _alignedToFrame = alignment.inverse();
    _overlap = findOverlap(reference, frame, alignment);
    // The features and weights stay empty then, and refine() leaves the state alone.
    if (!_overlap.valid) return;

    _referenceFeatures = featuresOf(reference, correlator);
    warpOnto(_warped, _warped.bounds(), 0, frame, alignment, imagecore::Interpolation::Cubic);
    // Whitening needs the whole image, so the overlap is cut out afterwards. The reference's
    // features stay whole, because trial warps may reach beyond the overlap.
    _frameFeatures = overlapOf(featuresOf(_warped, correlator));
    _weights = parabolicWindow(_overlap.width(), _overlap.height());
}

void Refinement::refine(RegistrationState& state, const ScaleBounds& scaleBounds) {
    if (!_overlap.valid) return;
    // Grows with the overlap: 500 x 400 pixels make it 0.002.
    const double smallStep = kSmallStepPerPixel * static_cast<double>(_weights.size());
    Trial current = evaluate(parametersOf(state));
    double damping = kFirstDamping;
    Parameters firstNorms = Parameters::Ones();
    for (int iteration = 0, smallSteps = 0; iteration < kMostIterations; ++iteration) {
        const Jacobian jacobian = numericJacobian(current.parameters);
        if (iteration == 0) firstNorms = jacobian.colwise().norm();

        std::optional<Trial> next = descend(current, jacobian, damping, scaleBounds);
        if (!next) break;
        const Parameters gradient = jacobian.transpose() * next->residuals;
        // Dividing by the first column norms makes radians, scale and pixels comparable. None of
        // them is zero here, as descend() would have given up in the first iteration.
        if (gradient.cwiseQuotient(firstNorms).norm() < kLeastGradient) break;
        // Counts small gains in a row; one larger gain starts the count again.
        smallSteps = current.cost - next->cost < smallStep ? smallSteps + 1 : 0;
        if (smallSteps == kMostSmallSteps) break;
        current = std::move(*next);
        // descend() leaves the damping that worked. If 0.001 and 0.002 fail and 0.004 succeeds,
        // the next iteration starts at 0.002.
        damping /= 2;
    }
    // The peak and its ratio still belong to the old homography, so the caller has to measure them
    // again.
    const RegistrationState refined = stateOf(current.parameters);
    state.pose = refined.pose;
    state.translation = refined.translation;
    state.homography = refined.homography;
}

/// Doubles the damping until a step does not raise the cost.
std::optional<Refinement::Trial> Refinement::descend(const Trial& from, const Jacobian& jacobian,
                                                     double& damping,
                                                     const ScaleBounds& scaleBounds) {
    const tnl_matrix_fixed<6, 6> normal = jacobian.transpose().lazyProduct(jacobian);
    // A zero column means that a parameter moves no residual, so its step is undetermined. Written
    // as a negation, the test rejects NaN as well.
    if (!(normal.diagonal().array() > 0).all()) return std::nullopt;
    Trial trial = from;
    for (int doublings = 0; doublings < kMostDoublings; ++doublings, damping *= 2) {
        Parameters next = from.parameters -
                          solveDampedStep(normal, jacobian.transpose() * trial.residuals, damping);
        if (!next.allFinite()) break;
        // Clamped before the evaluation, so that the cost belongs to the parameters that are kept.
        next[kScale] = scaleBounds.clamp(next[kScale]);
        trial = evaluate(next);
        // A NaN cost fails this comparison and counts as a rejected step.
        if (trial.cost <= from.cost) return trial;
    }
    return std::nullopt;
}

Refinement::Parameters Refinement::parametersOf(const RegistrationState& state) {
    // The names bind in the order of Pose's fields, where scale comes first; in Parameters it is
    // fourth.
    const auto& [scale, azimuth, elevation, roll] = state.pose;
    return Parameters(azimuth, elevation, roll, scale, state.translation.x(),
                      state.translation.y());
}

RegistrationState Refinement::stateOf(const Parameters& parameters) const {
    const Pose pose{parameters[kScale], parameters[kAzimuth], parameters[kElevation],
                    parameters[kRoll]};
    return {.pose = pose,
            .translation = parameters.segment<2>(kTranslation),
            .homography = _cameras.homography(pose)};
}

Eigen::ArrayXd Refinement::warpedReference(const Parameters& parameters) {
    // Goes from the resampled frame back to the original one, and from there to the reference. The
    // warp draws the reference into the resampled frame, so it takes the inverse.
    const tnl_matrix_3x3 alignedToReference = stateOf(parameters).transform() * _alignedToFrame;
    warpOnto(_warped, _overlap, kNoData, _referenceFeatures, alignedToReference.inverse(),
             imagecore::Interpolation::Cubic);
    return overlapOf(_warped);
}

Eigen::ArrayXd Refinement::overlapOf(const tic_float_image& image) const {
    const int width = _overlap.width();
    Eigen::ArrayXd values(width * _overlap.height());
    for (int y = 0; y < _overlap.height(); ++y) {
        std::copy_n(&image(_overlap.x0, _overlap.y0 + y), width, &values[y * width]);
    }
    return values;
}

tnl_vector Refinement::weightedDifference(const Eigen::ArrayXd& a, const Eigen::ArrayXd& b) const {
    // A pixel missing on either side counts as 0. Otherwise the marker would pass for image
    // content, and in the Jacobian the division by a tiny step would magnify it.
    return (a == kNoData || b == kNoData).select(0, (a - b) * _weights);
}

Refinement::Trial Refinement::evaluate(const Parameters& parameters) {
    tnl_vector residuals = weightedDifference(warpedReference(parameters), _frameFeatures);
    const double cost = residuals.norm();
    return {parameters, std::move(residuals), cost};
}

Refinement::Jacobian Refinement::numericJacobian(const Parameters& parameters) {
    Jacobian jacobian(_weights.size(), 6);
    for (int i = 0; i < 6; ++i) {
        const Parameters step = kDifferenceSteps[i] * Parameters::Unit(i);
        // The residual is the warped reference less the fixed frame features, so the frame cancels
        // out of this central difference. One Jacobian costs twelve warps.
        const Eigen::ArrayXd ahead = warpedReference(parameters + step);
        const Eigen::ArrayXd behind = warpedReference(parameters - step);
        jacobian.col(i) = weightedDifference(ahead, behind) / (2 * kDifferenceSteps[i]);
    }
    return jacobian;
}

}  // namespace quarnel::vision::tiepoints
