#pragma once

#include <source_location>

#include "libs/checks/Check.h"

// The failed assertions that many of the engine's operations share.
namespace quarnel::vision::sfm {

/// For a call that makes no sense in the engine's state.
inline bool isSensible(bool holds, std::source_location at = std::source_location::current()) {
    return checks::check(holds, "!\"Zoiks\"", at.file_name(), at.line());
}

/// For a combination of camera parts that an operation cannot deal with.
inline bool isHandled(bool holds, std::source_location at = std::source_location::current()) {
    return checks::check(holds, "!\"Unhandled case\"", at.file_name(), at.line());
}

}  // namespace quarnel::vision::sfm
