#pragma once

#include <string>

#include "quarnel/base/Logger.h"

namespace quarnel::strell {

/// Writes the log lines of one operation.
struct OperationLog {
    const char* className;
    const char* method;

    void note(const std::string& message) const { Logger::log(className, method, message); }
    /// Always false, for the operation to return.
    bool fail(const std::string& message) const {
        note(message);
        return false;
    }
};

}  // namespace quarnel::strell
