#pragma once

#include <functional>

/// Reports `condition`, in its own words, if it does not hold. Yields the condition, because the
/// handler may return:  `if (!QUARNEL_CHECK(a.size() == b.size())) return false;`
/// The handler may also throw, so a check has no place in a destructor or a noexcept function.
#define QUARNEL_CHECK(...) QUARNEL_CHECK_AS((__VA_ARGS__), #__VA_ARGS__)

/// The same in the words of `text`, which hosts may look for; it can name what is called otherwise.
#define QUARNEL_CHECK_AS(condition, text) \
    ::quarnel::checks::check(static_cast<bool>(condition), text, __FILE__, __LINE__)

// How the libraries that know no SDK type report a failed precondition. Inside the SDK the reports
// reach `ReportAssertFailure`. Each binary that links this module has its own handlers.
namespace quarnel::checks {

using FailureHandler = void(const char* expression, const char* file, int line);

/// Passes a failed check to this thread's `ScopedFailureHandler` or else to the general handler.
/// With neither, it writes "file:line: Assert failure: expression" to `std::cerr` and returns.
[[gnu::cold]] void reportFailure(const char* expression, const char* file, int line);

/// Installs the general handler, or none, and returns the one before it.
FailureHandler* setFailureHandler(FailureHandler* handler);

/// While it lives, it takes the failed checks of the thread that made it, those of
/// `ReportAssertFailure` among them; other threads keep their handlers. Scopes nest, and must end
/// on their own thread, the innermost first.
class ScopedFailureHandler {
public:
    explicit ScopedFailureHandler(std::function<FailureHandler> handler);
    ~ScopedFailureHandler();
    ScopedFailureHandler(const ScopedFailureHandler&) = delete;
    ScopedFailureHandler& operator=(const ScopedFailureHandler&) = delete;

    /// Hands a report to this thread's innermost handler; false if there is none.
    static bool take(const char* expression, const char* file, int line);

private:
    std::function<FailureHandler> _handler;
    const ScopedFailureHandler* _outer;
};

inline bool check(bool holds, const char* expression, const char* file, int line) {
    if (!holds) [[unlikely]] {
        reportFailure(expression, file, line);
    }
    return holds;
}

}  // namespace quarnel::checks
