/*
 * Sorts points into square parts of the plane and draws each sample from different parts. The
 * constructor fills the parts, and empty ones are not kept. Ask isNeeded() before draw(), which
 * does not check that there are enough parts.
 */
#include "libs/multiview/estimation/SpreadSampler.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>

SpreadSampler::SpreadSampler(tmv_points_2d points, int sampleSize) : m_sampleSize(sampleSize) {
    constexpr double kSide = 0.5;  // Of a part, over the points' RMS distance from their centre.
    const auto [centre, radius] = tmv_spread_of(points);
    std::map<std::pair<double, double>, std::vector<int>> parts;
    for (int i = 0; i < std::ssize(points); ++i) {
        const tnl_vector_2 place = (points[i] - centre) / (kSide * radius);
        // For a radius of 100 a part is 50 wide, and an offset of (-20, 70) falls into part (-1,
        // 1). If all points coincide, 0/0 leaves no parts.
        if (place.allFinite()) parts[{std::floor(place.x()), std::floor(place.y())}].push_back(i);
    }
    for (auto& [place, members] : parts) m_parts.push_back(std::move(members));
}

bool SpreadSampler::isNeeded() const {
    constexpr std::size_t kShortList = 100;
    std::vector<std::size_t> sizes;
    for (const std::vector<int>& part : m_parts) sizes.push_back(part.size());
    std::ranges::sort(sizes, std::greater());
    const auto total = std::accumulate(sizes.begin(), sizes.end(), std::size_t{0});
    // Rounded down: of eight parts the two fullest count, of three none.
    const auto fullest =
        std::accumulate(sizes.begin(), sizes.begin() + sizes.size() / 4, std::size_t{0});
    return std::ssize(sizes) >= m_sampleSize && (total < kShortList || 2 * fullest > total);
}

void SpreadSampler::draw(std::vector<int>& sample) {
    sample.clear();
    for (int i = 0; i < m_sampleSize; ++i) {
        // Parts before i are already used, so the swap partner comes from i on.
        std::swap(m_parts[i], m_parts[m_random.next(i, std::ssize(m_parts))]);
        sample.push_back(m_parts[i][m_random.next(0, std::ssize(m_parts[i]))]);
    }
}
