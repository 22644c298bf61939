#pragma once

#include <stdexcept>
#include <string>

/// The SDK reports failures by its results, and explains them in its log.
inline void require(bool succeeded, const std::string& step) {
    if (!succeeded) throw std::runtime_error("cannot " + step);
}
