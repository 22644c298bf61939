/*
 * Matches two sets of image points by similarity, looking only near the same position. The short
 * form passes on all indices; the long one puts the second set in a grid, picks for each listed
 * first point its most similar neighbour within the radius, and offers that to a tmv_match_set,
 * whose matches it returns.
 */
#include "libs/multiview/guided/tmv_guided_matches.h"

std::vector<tmv_match> tmv_guided_matches(const tim_similarity_server& server, float min_similarity,
                                          const std::vector<tmv_point_2f>& points1,
                                          const std::vector<tmv_point_2f>& points2, float radius) {
    return tmv_guided_matches(server, min_similarity, points1, tmv_all_indices(points1), points2,
                              tmv_all_indices(points2), radius);
}

std::vector<tmv_match> tmv_guided_matches(const tim_similarity_server& server, float min_similarity,
                                          const std::vector<tmv_point_2f>& points1,
                                          const std::vector<int>& indices1,
                                          const std::vector<tmv_point_2f>& points2,
                                          const std::vector<int>& indices2, float radius) {
    if (points1.empty() || points2.empty()) return {};
    tmv_point_grid grid;
    grid.build(points2, indices2, radius);

    tmv_match_set chosen;
    std::vector<int> candidates;
    for (const int i : indices1) {
        tnl_require_index(i, std::ssize(points1));
        grid.query(points1[i], candidates);
        // Starting from the minimum with index -1 means that a candidate must beat it, not equal
        // it. With 0.8, scores of 0.8, 0.9 and 0.9 pick the second, as ties keep the earlier one.
        tmv_match best{i, -1, min_similarity};
        for (const int j : candidates) {
            if ((points2[j] - points1[i]).squaredNorm() >= radius * radius) continue;
            const float similarity = server.similarity(i, j);
            if (similarity > best.score) best = {i, j, similarity};
        }
        if (best.second >= 0) chosen.insert(i, best.second, best.score, true);
    }
    return chosen.matches();
}
