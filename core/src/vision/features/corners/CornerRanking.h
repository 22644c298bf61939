#pragma once

#include <cstddef>
#include <limits>
#include <vector>

namespace quarnel::vision {

/// A pixel of a region, with the strength of the corner there.
struct CornerCandidate {
    double value;
    int x;
    int y;
};

/// Keeps the `count` candidates of the highest values, from any number that are added row by row.
class CornerRanking {
public:
    explicit CornerRanking(std::size_t count) : _count(count) {}

    /// What a candidate must exceed to be kept.
    double bar() const { return _bar; }

    void add(const CornerCandidate& candidate) {
        if (!(candidate.value > _bar)) return;
        _candidates.push_back(candidate);
        if (_candidates.size() >= 2 * _count + kSlack) prune();
    }

    /// The highest first, and otherwise row by row.
    std::vector<CornerCandidate> finish();

private:
    static constexpr std::size_t kSlack = 1000;

    void prune();

    std::size_t _count;
    std::vector<CornerCandidate> _candidates;
    double _bar = std::numeric_limits<double>::lowest();
};

}  // namespace quarnel::vision
