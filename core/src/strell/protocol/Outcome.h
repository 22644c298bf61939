#pragma once

#include <string>

#include "core/src/strell/protocol/Log.h"

namespace quarnel::strell {

/// How a command went. A plain `bool` stands for an outcome without text.
struct Outcome {
    Outcome(bool hasSucceeded) : succeeded(hasSucceeded) {}
    Outcome(const char*) = delete;
    explicit operator bool() const { return succeeded; }

    bool succeeded;
    std::string text;  ///< Explains a failure, or adds to a success; may be empty.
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

}  // namespace quarnel::strell
