#pragma once

#include <string_view>
#include <vector>

#include "core/src/protocols/sdp/Grammar.h"

namespace quarnel::protocols::sdp {

inline std::vector<std::string_view> fieldsOf(std::string_view value) {
    std::vector<std::string_view> fields = text::split(value, ' ');
    std::erase(fields, "");
    if (fields.empty()) fields.emplace_back();
    return fields;
}

}  // namespace quarnel::protocols::sdp
