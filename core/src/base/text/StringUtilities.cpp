/*
 * Trims, splits, joins, pads and recodes strings byte by byte, without the locale. The padding
 * functions change their argument in place, while the others return new strings or lists.
 */
#include "quarnel/base/StringUtilities.h"

#include <algorithm>

namespace quarnel {

namespace {

/// Replaces the letters of the alphabet that starts at `from` by those of the one at `to`.
std::string mapLetters(std::string text, char from, char to) {
    for (char& character : text) {
        // Outside the 26 letters nothing changes, so the bytes of UTF-8 sequences pass through.
        if (character >= from && character < from + 26) {
            character = static_cast<char>(character - from + to);
        }
    }
    return text;
}

}  // namespace

std::string StringUtilities::trim(const std::string& text, const std::string& set) {
    return trimRight(trimLeft(text, set), set);
}

std::string StringUtilities::trimLeft(const std::string& text, const std::string& set) {
    // If the text holds nothing but characters of `set`, the search gives npos. The limit turns
    // that into an empty result, where substr would throw.
    return text.substr(std::min(text.find_first_not_of(set), text.size()));
}

std::string StringUtilities::trimRight(const std::string& text, const std::string& set) {
    const std::size_t last = text.find_last_not_of(set);
    return last == std::string::npos ? std::string() : text.substr(0, last + 1);
}

std::string StringUtilities::toUppercase(const std::string& text) {
    return mapLetters(text, 'a', 'A');
}

std::string StringUtilities::toLowercase(const std::string& text) {
    return mapLetters(text, 'A', 'a');
}

std::list<std::string> StringUtilities::split(const std::string& text,
                                              const std::string& delimiter) {
    std::list<std::string> pieces;
    if (text.empty() || delimiter.empty()) return pieces;
    // `<=` keeps an empty last piece: "a,b," gives "a", "b" and "". An empty delimiter is ruled
    // out above because it would never move `start` on.
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find(delimiter, start), text.size());
        pieces.push_back(text.substr(start, end - start));
        start = end + delimiter.size();
    }
    return pieces;
}

std::string StringUtilities::join(const std::list<std::string>& pieces,
                                  const std::string& separator) {
    std::string text;
    for (const std::string& piece : pieces) {
        // Compares addresses, not contents, so an empty first piece is still followed by a
        // separator: "" and "a" joined by "," give ",a".
        if (&piece != &pieces.front()) text += separator;
        text += piece;
    }
    return text;
}

std::string StringUtilities::narrow(const std::wstring& wideText, char defaultChar) {
    std::string text(wideText.size(), defaultChar);
    std::ranges::transform(wideText, text.begin(), [defaultChar](wchar_t wide) {
        // The cast makes a negative wchar_t large, so it too gets the default.
        return static_cast<char32_t>(wide) < 0x80 ? static_cast<char>(wide) : defaultChar;
    });
    return text;
}

void StringUtilities::append(std::string& text, unsigned int length, char fill) {
    if (text.size() < length) text.resize(length, fill);
}

void StringUtilities::prepend(std::string& text, unsigned int length, char fill) {
    if (text.size() < length) text.insert(0, length - text.size(), fill);
}

}  // namespace quarnel
