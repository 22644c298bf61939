#pragma once

#include <algorithm>
#include <vector>

namespace Tessel {

/// The middle value, or the mean of the two middle ones; 0 for none.
inline double median(std::vector<float> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + values.size() / 2;
    std::ranges::nth_element(values, middle);
    if (values.size() % 2 == 1) return *middle;
    return (double{*std::max_element(values.begin(), middle)} + *middle) / 2;
}

}  // namespace Tessel
