#pragma once

#include <string>
#include <vector>

#include "libs/checks/Check.h"

namespace quarnel::test {

/// While it lives, this thread's failed checks are noted here, and the code that made them goes on.
struct RecordedFailures {
    std::vector<std::string> expressions;
    checks::ScopedFailureHandler scope{
        [this](const char* expression, const char*, int) { expressions.push_back(expression); }};
};

}  // namespace quarnel::test
