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
