#pragma once

#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::rtp {

/// Calls `use` with each value that an "fmtp" attribute, such as "96 a=1; b=2", gives to `key`.
/// False when the attribute has no parameters at all.
template <class Use>
bool forEachFormatParameter(std::string_view attribute, std::string_view key, Use use) {
    const text::Halves format = text::cut(attribute, ' ');
    for (const std::string_view parameter : text::split(format.after, ';')) {
        const auto [name, value, found] = text::cut(parameter, '=');
        if (found && text::isSameName(text::trim(name), key)) use(text::trim(value));
    }
    return format.found;
}

}  // namespace quarnel::protocols::rtp
