#pragma once

#include <map>
#include <vector>

struct tmv_match {
    int first;
    int second;
    float score;

    bool operator==(const tmv_match&) const = default;
};

/// Matches between two sets, in which no point takes part twice.
class tmv_match_set {
public:
    /// Adds the match if it strictly beats those that `i` and `j` have, which are then dropped.
    bool insert(int i, int j, float score, bool higher_is_better);

    /// In ascending order of the first index.
    std::vector<tmv_match> matches() const;

private:
    std::map<int, tmv_match> _by_first;
    std::map<int, tmv_match> _by_second;
};
