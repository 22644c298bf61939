#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

bool isPlainIdentifier(std::string_view name) {
    bool startsPart = true;
    for (const char c : name) {
        const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
        const bool mayFollow = (c >= '0' && c <= '9') || c == '.';
        if (!isLetter && (startsPart || !mayFollow)) return false;
        startsPart = c == '.';
    }
    return !startsPart;
}

std::string join(const std::vector<std::string>& items, std::string_view separator) {
    std::string text;
    for (const std::string& item : items) {
        if (&item != items.data()) text += separator;
        text += item;
    }
    return text;
}

}  // namespace quarnel::strell
