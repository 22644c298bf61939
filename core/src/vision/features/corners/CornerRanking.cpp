/*
 * Selects the best candidates in linear time on average, and sorts only those that are left at the
 * end.
 */
#include "core/src/vision/features/corners/CornerRanking.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace quarnel::vision {
namespace {

std::tuple<double, int, int> order(const CornerCandidate& c) {
    return {-c.value, c.y, c.x};
}

}  // namespace

std::vector<CornerCandidate> CornerRanking::finish() {
    prune();
    std::ranges::sort(_candidates, {}, order);
    return std::move(_candidates);
}

void CornerRanking::prune() {
    if (_candidates.size() <= _count) return;
    if (_count == 0) return _candidates.clear();
    const auto last = _candidates.begin() + _count - 1;
    std::ranges::nth_element(_candidates, last, {}, order);
    // The worst one kept sets the bar. A later one of equal value would lose anyway, being further
    // on row by row.
    _bar = last->value;
    _candidates.resize(_count);
}

}  // namespace quarnel::vision
