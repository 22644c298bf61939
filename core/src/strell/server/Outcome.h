#pragma once

#include <string>

#include "quarnel/base/Logger.h"

namespace quarnel::strell {

/// How a command went. A plain `bool` stands for an outcome without text.
struct Outcome {
    Outcome(bool hasSucceeded) : succeeded(hasSucceeded) {}
    Outcome(const char*) = delete;
    explicit operator bool() const { return succeeded; }

    bool succeeded;
    std::string text;  ///< Explains a failure; may be empty.
};

inline Outcome failure(std::string text) {
    Outcome outcome(false);
    outcome.text = std::move(text);
    return outcome;
}

inline Outcome require(bool condition, const char* failureText) {
    return condition ? Outcome(true) : failure(failureText);
}

inline constexpr const char* kDeserializationError = "Deserialization error.";
inline constexpr const char* kSerializationError = "Serialization error.";

/// The log of one class.
struct ClassLog {
    const char* className;

    void note(const char* method, const std::string& message) const {
        Logger::log(className, method, message);
    }
    /// Always false, for the caller to return.
    bool fail(const char* method, const std::string& message) const {
        note(method, message);
        return false;
    }
};

inline constexpr ClassLog kServerLog{"Server"};

}  // namespace quarnel::strell
