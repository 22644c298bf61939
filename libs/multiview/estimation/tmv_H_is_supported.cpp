#include "libs/multiview/estimation/tmv_H_is_supported.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <cmath>

#include "libs/multiview/solvers/tmv_H_information.h"

namespace {

using Information = tmv_H_information;

/// The corners of the rectangle around all points, and of the same widened so that it reaches as
/// far from the inliers' centre as they spread.
struct Picture {
    Picture(tmv_homogeneous_points points, const tmv_spread& inliers) {
        tnl_vector_2 low = inliers.centroid, high = low;
        for (const tnl_vector_3& point : points) {
            const tnl_vector_2 place = tmv_dehomogenize(point);
            if (!place.allFinite()) continue;
            low = low.cwiseMin(place);
            high = high.cwiseMax(place);
        }
        matched = cornersOf(low, high);
        const tnl_vector_2 reach(inliers.radius, inliers.radius);
        whole = cornersOf(low.cwiseMin(inliers.centroid - reach),
                          high.cwiseMax(inliers.centroid + reach));
    }

    static std::vector<tnl_vector_3> cornersOf(const tnl_vector_2& low, const tnl_vector_2& high) {
        return {{low.x(), low.y(), 1},
                {high.x(), low.y(), 1},
                {low.x(), high.y(), 1},
                {high.x(), high.y(), 1}};
    }

    std::vector<tnl_vector_3> matched, whole;
};

double worstVariance(const Information& information, tmv_homogeneous_points places) {
    Information::matrix covariance;
    if (!information.get_covariance(covariance)) return HUGE_VAL;
    double worst = 0;
    for (const tnl_vector_3& place : places) {
        const double variance = information.variance_at(place, covariance);
        if (!(variance <= worst)) worst = variance;
    }
    return std::isnan(worst) ? HUGE_VAL : worst;
}

/// The points on which the homography depends most, of which the first does so more than others.
std::vector<tnl_vector_3> mostInfluential(tmv_homogeneous_points points,
                                          const Information& information) {
    constexpr std::size_t kEnough = 7;  // More agree by chance only among very many mismatches.
    Information::matrix covariance;
    if (!information.get_covariance(covariance)) return {};
    std::vector<std::pair<double, std::size_t>> influences;
    for (std::size_t i = 0; i < points.size(); ++i) {
        influences.emplace_back(-information.variance_at(points[i], covariance), i);
    }
    const auto end = influences.begin() + std::min(kEnough, influences.size());
    std::partial_sort(influences.begin(), end, influences.end());
    std::vector<tnl_vector_3> chosen;
    for (auto i = influences.begin(); i != end; ++i) chosen.push_back(points[i->second]);
    return chosen;
}

double logRootOfDeterminant(const Information::matrix& matrix) {
    const Information::matrix factor = matrix.llt().matrixL();
    return factor.diagonal().array().log().sum();
}

/// How many other choices of `count` matches, which `rest` leaves free to start and end anywhere,
/// would agree with it and with each other as well as those that made it `all`.
double countRivals(const Information& all, const Information& rest, int count, int inliers,
                   tmv_homogeneous_points others, double squaredRange, double chance) {
    // What is known without any match: images lie in the picture.
    const Information::matrix prior =
        (chance / inliers * all.inverse_covariance().diagonal()).asDiagonal();
    const Information::matrix known = rest.inverse_covariance() + prior;
    const Information::matrix covariance = known.llt().solve(Information::matrix::Identity());
    const auto free = std::ranges::count_if(others, [&](const tnl_vector_3& point) {
        return !(rest.variance_at(point, covariance) < squaredRange);
    });
    const double choices =
        std::exp(std::lgamma(free + count + 1) - std::lgamma(free + 1) - std::lgamma(count + 1));
    const double gain =
        logRootOfDeterminant(all.inverse_covariance() + prior) - logRootOfDeterminant(known);
    return (choices - 1) * std::exp(count * std::log(chance) + gain);
}

}  // namespace

bool tmv_H_is_supported(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        const std::vector<bool>& inliers, const tnl_matrix_3x3& H, double threshold,
                        const std::function<double()>& chance) {
    // Of the inliers' spread.
    constexpr double kMostUncertainty = 0.055, kLittle = 0.01;
    constexpr double kMostRivals = 1.2;
    std::vector<tnl_vector_3> from, to, others;
    double squaredErrors = 0;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        if (!inliers[i]) {
            others.push_back(points1[i]);
            continue;
        }
        from.push_back(points1[i]);
        to.push_back(points2[i]);
        squaredErrors +=
            (tmv_transfer(H, tmv_dehomogenize(from.back())) - tmv_dehomogenize(to.back()))
                .squaredNorm();
    }
    const int size = static_cast<int>(from.size()), surplus = 2 * size - Information::kParameters;
    if (surplus <= 0) return others.empty();

    const double squaredError = squaredErrors / surplus;
    const double squaredReach = std::pow(tmv_spread_of(to).radius, 2);
    const Picture picture(points1, tmv_spread_of(from));
    const auto isCertain = [&](const Information& information, tmv_homogeneous_points places,
                               double part) {
        return worstVariance(information, places) * squaredError < part * part * squaredReach;
    };
    const Information all(from, H);
    if (!isCertain(all, picture.whole, kMostUncertainty)) {
        // Callers that know of no mismatch may ask for nothing beside the matches.
        return others.empty() && isCertain(all, picture.matched, kLittle);
    }
    if (others.empty()) return true;

    Information rest = all;
    int removed = 0;
    for (const tnl_vector_3& point : mostInfluential(from, all)) {
        rest.remove(point);
        ++removed;
        if (isCertain(rest, picture.whole, kMostUncertainty)) continue;
        return countRivals(all, rest, removed, size, others, 2 * threshold / squaredError,
                           chance()) < kMostRivals;
    }
    return true;
}
