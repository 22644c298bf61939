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

/// The same for each operation of a class.
struct ClassLog {
    const char* className;

    void note(const char* method, const std::string& message) const {
        OperationLog{className, method}.note(message);
    }
    bool fail(const char* method, const std::string& message) const {
        return OperationLog{className, method}.fail(message);
    }
};

inline constexpr ClassLog kServerLog{"Server"};

}  // namespace quarnel::strell
