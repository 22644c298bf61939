#pragma once

#include <stdexcept>
#include <string>

#include "libs/checks/Check.h"
#include "quarnel/base/Logger.h"

namespace quarnel::vision {

/// While it lives, a failed assertion on its thread throws. Other threads keep the host's handler.
class ExceptionAssertHandler {
public:
    class AssertException : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

private:
    checks::ScopedFailureHandler _scope{[](const char* expression, const char* file, int line) {
        throw AssertException(file + (':' + std::to_string(line)) +
                              ": Assert failure: " + expression);
    }};
};

/// Runs `work` under such a handler. Whatever it throws is logged, and gives false.
template <class Work>
bool runGuarded(Work work) {
    try {
        const ExceptionAssertHandler handler;
        work();
        return true;
    } catch (const std::exception& error) {
        Logger::log(error.what());
        return false;
    }
}

}  // namespace quarnel::vision
