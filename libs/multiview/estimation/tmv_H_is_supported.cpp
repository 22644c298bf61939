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
    Picture(tmv_points_2d places, const tmv_spread& inliers) {
        tnl_vector_2 low = inliers.centroid, high = low;
        for (const tnl_vector_2& place : places) {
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
    influences.reserve(points.size());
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

/// The odds that the `count` matches on which a homography rests, and without which the `rest`
/// leave much open, are mismatches. As many of these as of all matches lie there, and each must
/// agree with `rest` and with the others as well as those that made it `all`.
double oddsOfMismatches(const Information& all, const Information& rest, int count, double size,
                        double mismatches, double chance) {
    // What is known without any match: images lie in the picture.
    const Information::matrix prior =
        (chance / size * all.inverse_covariance().diagonal()).asDiagonal();
    const double gain = logRootOfDeterminant(all.inverse_covariance() + prior) -
                        logRootOfDeterminant(rest.inverse_covariance() + prior);
    return std::exp(count * std::log(mismatches / size * chance) + gain);
}

}  // namespace

bool tmv_H_is_supported(tmv_points_2d points1, tmv_points_2d points2,
                        const std::vector<bool>& inliers, const tnl_matrix_3x3& H,
                        const std::function<double()>& chance) {
    // Of the inliers' spread.
    constexpr double kMostUncertainty = 0.055, kMostAmongMatches = 0.035;
    constexpr double kMostOdds = 0.35;
    const auto size = std::ranges::count(inliers, true);
    std::vector<tnl_vector_3> from;
    std::vector<tnl_vector_2> to;
    from.reserve(size);
    to.reserve(size);
    double squaredErrors = 0;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        if (!inliers[i]) continue;
        from.push_back(tmv_homogenize(points1[i]));
        to.push_back(points2[i]);
        squaredErrors += (tmv_transfer(H, points1[i]) - points2[i]).squaredNorm();
    }
    const bool allAgree = from.size() == points1.size();
    const int surplus = 2 * static_cast<int>(size) - Information::kParameters;
    if (surplus <= 0) return allAgree;

    const double squaredError = squaredErrors / surplus;
    const double squaredReach = std::pow(tmv_spread_of(to).radius, 2);
    const Picture picture(points1, tmv_spread_of(from));
    const auto isCertain = [&](const Information& information, tmv_homogeneous_points places,
                               double part) {
        return worstVariance(information, places) * squaredError < part * part * squaredReach;
    };
    const Information all(from, H);
    if (!isCertain(all, picture.whole, kMostUncertainty)) {
        // Where all but stray errors agree, callers may ask for nothing beside the matches.
        const bool nearlyAllAgree = 20 * (points1.size() - from.size()) <= points1.size();
        return nearlyAllAgree && isCertain(all, picture.matched, kMostAmongMatches);
    }
    if (allAgree) return true;

    Information rest = all;
    int removed = 0;
    for (const tnl_vector_3& point : mostInfluential(from, all)) {
        rest.remove(point);
        ++removed;
        if (isCertain(rest, picture.whole, kMostUncertainty)) continue;
        return oddsOfMismatches(all, rest, removed, size, points1.size() - size, chance()) <
               kMostOdds;
    }
    return true;
}
