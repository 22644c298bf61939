#pragma once

#include <optional>
#include <string>

#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::cot {

/// Consumes all unread bytes.
inline std::string takeText(Buffer& buffer) {
    std::string text;
    buffer.read(text, buffer.getLength());
    return text;
}

/// False without a text.
inline bool appendText(Buffer& buffer, const std::optional<std::string>& text) {
    return text && (text->empty() || buffer.write(*text) >= 0);
}

}  // namespace quarnel::codecs::cot
