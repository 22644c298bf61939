#pragma once

#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::sdp {

/// The types of the lines that may follow a "t=" line, and an "m=" line.
constexpr std::string_view kTimeMembers = "r";
constexpr std::string_view kMediaMembers = "icbka";

inline bool isOneOf(std::string_view type, std::string_view letters) {
    return type.size() == 1 && text::contains(letters, type);
}

inline void appendField(std::string& value, std::string_view field) {
    if (!value.empty()) value += ' ';
    value += field;
}

}  // namespace quarnel::protocols::sdp
