#include "core/src/vision/mosaic/video/layout/GeoregisteredFit.h"

#include <Eigen/LU>
#include <boost/math/tools/minima.hpp>
#include <numbers>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"

namespace Tarrow {
namespace {

/// Normalised, with a last entry that is not negative.
Homography signNormalised(const Homography& H) {
    return normalised(H(2, 2) < 0 ? Homography(-H) : H);
}

tnl_vector FlattenHomographies(const Homographies& set) {
    tnl_vector x(9 * set.size());
    for (std::size_t k = 0; k < set.size(); ++k) Homography::Map(&x[9 * k]) = set[k];
    return x;
}

Homographies UnflattenHomographies(const tnl_vector& x) {
    Homographies set(x.size() / 9);
    for (std::size_t k = 0; k < set.size(); ++k) set[k] = normalised(Homography::Map(&x[9 * k]));
    return set;
}

/// The part of `gradient` that does not merely change the scale of the unit matrix `X`.
Homography tangential(const Homography& gradient, const Homography& X) {
    return gradient - X * X.cwiseProduct(gradient).sum();
}

/// The squared differences of the unknowns from the metadata and from the registrations.
///
/// An unknown X stands for the homography D X U⁻¹. U has the frame's centre for its origin and its
/// width for a unit, and D does the like on the ground, so that X is close to a rotation.
class CostFunction {
public:
    CostFunction(const Homographies& seeds, const std::vector<MeasuredPair>& pairs,
                 const FrameRect& area, double fittingCoefficient)
        : _frameNormalizer(
              scaleAndShift(area.width(), (area.x0 + area.x1) / 2.0, (area.y0 + area.y1) / 2.0)),
          _fittingCoefficient(fittingCoefficient) {
        const Homography& U = _frameNormalizer;
        // With a unit far from the frames' size, normalising X would hide its scale from the cost.
        const double groundUnit = area.width() * MeanScale(area, seeds);
        for (const Homography& H : seeds) {
            const Homography Q = H * U;
            const Homography D = scaleAndShift(groundUnit, Q(0, 2) / Q(2, 2), Q(1, 2) / Q(2, 2));
            _normalizers.push_back(D);
            _targets.push_back(signNormalised(D.inverse() * Q));
        }
        for (const auto& [a, b, aToB] : pairs) {
            _pairs.push_back({a, b, _normalizers[b].inverse() * _normalizers[a],
                              signNormalised(U.inverse() * aToB * U)});
        }
    }

    const Homographies& targets() const { return _targets; }

    Homography toGround(const Homography& X, int frame) const {
        return normalised(_normalizers[frame] * X * _frameNormalizer.inverse());
    }

    /// At normalised unknowns. Adds the derivatives to `gradient`, unless that is null.
    double EvaluateObjective(const Homographies& X, Homographies* gradient) const {
        return metadataTerm(X, 1 - _fittingCoefficient, gradient) +
               matchTerm(X, _fittingCoefficient, gradient);
    }

private:
    struct Pair {
        int a;
        int b;
        Homography groundAToB;
        Homography measured;
    };

    double metadataTerm(const Homographies& X, double weight, Homographies* gradient) const {
        // A footprint's position is less certain than its shape.
        const Homography squaredWeights{{1, 1, 0.0625}, {1, 1, 0.0625}, {1, 1, 1}};
        double sum = 0;
        for (std::size_t k = 0; k < X.size(); ++k) {
            const Homography error = X[k] - _targets[k];
            const Homography weighted = squaredWeights.cwiseProduct(error);
            sum += weighted.cwiseProduct(error).sum();
            if (gradient) (*gradient)[k] += tangential(2 * weight * weighted, X[k]);
        }
        return weight * sum;
    }

    double matchTerm(const Homographies& X, double weight, Homographies* gradient) const {
        double sum = 0;
        for (const auto& [a, b, groundAToB, measured] : _pairs) {
            const Homography inverseB = X[b].inverse();
            const Homography left = inverseB * groundAToB;
            const Homography product = left * X[a];
            const Homography predicted = normalised(product);
            const Homography error = predicted - measured;
            sum += error.squaredNorm();
            if (!gradient) continue;
            const Homography byProduct = tangential(2 * weight * error, predicted) / product.norm();
            (*gradient)[a] += left.transpose() * byProduct;
            (*gradient)[b] -= inverseB.transpose() * byProduct * product.transpose();
        }
        return weight * sum;
    }

    Homography _frameNormalizer;
    Homographies _normalizers;
    Homographies _targets;
    std::vector<Pair> _pairs;
    double _fittingCoefficient;
};

/// Walks downhill from 0 in growing steps until `f` rises, and has Brent's method search there.
double minimiseAlongLine(const auto& f) {
    constexpr double kFirstStep = 1e-6;
    constexpr double kGrowth = 1 + std::numbers::phi;
    constexpr int kMostSteps = 60;
    constexpr int kBits = 16;

    double before = 0, middle = 0, after = kFirstStep;
    double lowest = f(middle);
    for (int step = 0; step < kMostSteps; ++step) {
        const double value = f(after);
        if (!(value < lowest)) break;
        lowest = value;
        before = std::exchange(middle, after);
        after = middle + kGrowth * (middle - before);
    }

    // Boost's tolerance is partly absolute, so the bracket is scaled to a length of about 1.
    std::uintmax_t iterations = 100;
    const auto [share, value] = boost::math::tools::brent_find_minima(
        [&](double t) { return f(t * after); }, before / after, 1.0, kBits, iterations);
    return value < lowest ? share * after : middle;
}

/// Conjugate gradients after Polak and Ribière, restarted wherever their factor is not positive.
Homographies minimise(const CostFunction& cost) {
    constexpr int kLeastIterations = 102;
    constexpr int kMostIterations = 1000;
    constexpr double kGradientReduction = 1e-4;

    Homographies X = cost.targets();
    tnl_vector gradient, direction;
    double referenceSlope = 0;
    for (int i = 0; i < kMostIterations; ++i) {
        Homographies derivatives(X.size(), Homography::Zero());
        cost.EvaluateObjective(X, &derivatives);
        const tnl_vector previous = std::exchange(gradient, FlattenHomographies(derivatives));
        const double slope = gradient.lpNorm<Eigen::Infinity>();
        if (i == 1) referenceSlope = slope;

        const double beta = i > 0 ? gradient.dot(gradient - previous) / previous.squaredNorm() : 0;
        direction = beta > 0 ? tnl_vector(gradient + beta * direction) : gradient;

        const tnl_vector x = FlattenHomographies(X);
        const auto at = [&](double step) { return UnflattenHomographies(x - step * direction); };
        const double step =
            minimiseAlongLine([&](double s) { return cost.EvaluateObjective(at(s), nullptr); });
        if (step > 0) X = at(step);
        if (i + 1 >= kLeastIterations && !(slope / referenceSlope >= kGradientReduction)) break;
    }
    return X;
}

}  // namespace

void FitKeyFrameHomographies(Homographies& frameToGround, const std::vector<MeasuredPair>& pairs,
                             const FrameRect& activeArea, double fittingCoefficient) {
    if (frameToGround.empty()) return;
    const CostFunction cost(frameToGround, pairs, activeArea, fittingCoefficient);
    const Homographies X = minimise(cost);
    for (int k = 0; k < std::ssize(X); ++k) frameToGround[k] = cost.toGround(X[k], k);
}

}  // namespace Tarrow
