#pragma once

#include <algorithm>
#include <iterator>
#include <vector>

/// The upper one of two in the middle. There must be a value.
template <class Value>
Value tnl_median(std::vector<Value> values) {
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

/// The mean of two in the middle; 0 for no values.
template <class Value>
double tnl_mean_median(std::vector<Value> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    if (values.size() % 2 == 1) return *middle;
    return (double{*std::max_element(values.begin(), middle)} + *middle) / 2;
}
