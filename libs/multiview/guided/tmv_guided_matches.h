#pragma once

#include "libs/multiview/guided/tmv_match_set.h"
#include "libs/multiview/guided/tmv_point_grid.h"

/// The caller's judge of two features.
class tim_similarity_server {
public:
    virtual ~tim_similarity_server() = default;

    /// Of point `i` of the first set and point `j` of the second; higher is better.
    virtual float similarity(int i, int j) const = 0;
};

/// Matches two sets that are already roughly aligned. Each first point proposes its most similar
/// second point strictly within `radius` and above `min_similarity`; of rival proposals the higher
/// wins, and of equal ones the earlier. The result ascends by the first index.
std::vector<tmv_match> tmv_guided_matches(const tim_similarity_server& server, float min_similarity,
                                          const std::vector<tmv_point_2f>& points1,
                                          const std::vector<tmv_point_2f>& points2, float radius);

/// Among the listed points alone. Throws tnl_exception for an index outside its set.
std::vector<tmv_match> tmv_guided_matches(const tim_similarity_server& server, float min_similarity,
                                          const std::vector<tmv_point_2f>& points1,
                                          const std::vector<int>& indices1,
                                          const std::vector<tmv_point_2f>& points2,
                                          const std::vector<int>& indices2, float radius);
