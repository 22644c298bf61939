#pragma once

#include <exception>

/// Thrown by the numeric libraries for every failed precondition and numerical breakdown.
class tnl_exception : public std::exception {
public:
    const char* what() const noexcept override { return "tnl_exception"; }
};

/// Writes "file:line: message" to the diagnostic stream, and throws tnl_exception.
[[noreturn]] void tnl_report_error(int line, const char* file, const char* message);

/// Throws tnl_exception unless `condition` holds.
inline void tnl_require(bool condition) {
    if (!condition) [[unlikely]] {
        throw tnl_exception();
    }
}

/// Throws tnl_exception unless 0 <= `index` < `count`.
inline void tnl_require_index(long index, long count) {
    tnl_require(index >= 0 && index < count);
}
