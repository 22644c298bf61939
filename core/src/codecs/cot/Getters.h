#pragma once

#include <optional>
#include <string>
#include <vector>

namespace quarnel::codecs::cot {

inline bool getText(const std::optional<std::string>& stored, std::string& text) {
    if (stored) text = *stored;
    return stored.has_value();
}

template <class Entry, class T>
bool getField(const std::vector<Entry>& entries, unsigned int index, T Entry::*field, T& value) {
    if (index >= entries.size()) return false;
    value = entries[index].*field;
    return true;
}

}  // namespace quarnel::codecs::cot
