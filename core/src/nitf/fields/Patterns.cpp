/*
 * Matches text against small fixed-length patterns and parses leading numbers. `follow` tries the
 * alternatives of one pattern from the same starting byte, while `admits` uses up one pattern
 * element for each byte of text. `matches` chains several patterns, each starting where the
 * previous one ended.
 */
#include "core/src/nitf/fields/Patterns.h"

#include <algorithm>
#include <limits>

#include "libs/text/Number.h"

namespace quarnel::nitf::patterns {
namespace {

/// Takes one element off the front of `pattern`, and says whether it admits `byte`.
bool admits(std::string_view& pattern, char byte) {
    // A bracketed list ends at the first ']', so it cannot contain that character. The pattern
    // must not be empty here.
    const std::string_view element =
        pattern.substr(0, pattern[0] == '[' ? pattern.find(']') + 1 : 1);
    pattern.remove_prefix(element.size());
    const bool isDigit = byte >= '0' && byte <= '9';
    switch (element[0]) {
        case '#': return isDigit;
        case '?': return isDigit || byte == '-';
        case '*': return true;
        case '[': return element.substr(1, element.size() - 2).find(byte) != element.npos;
        default: return byte == element[0];
    }
}

// The number of bytes let through, and whether an alternative was matched to its end.
struct Progress {
    unsigned int passed = 0;
    bool complete = false;
};

// The first completed alternative wins; text beyond it is left to the caller. For "N7" and "NO|N#"
// the first alternative passes 1 byte and the second completes with 2. An empty text never
// completes.
Progress follow(std::string_view text, std::string_view pattern) {
    const std::size_t bar = pattern.find('|');
    std::string_view alternative = pattern.substr(0, bar);
    unsigned int passed = 0;
    while (passed < text.size() && admits(alternative, text[passed])) {
        ++passed;
        if (alternative.empty()) return {passed, true};
    }
    if (bar == pattern.npos) return {passed, false};
    const Progress others = follow(text, pattern.substr(bar + 1));
    // The larger count is the right one for a completed alternative only because all alternatives
    // have one length.
    return {std::max(passed, others.passed), others.complete};
}

}  // namespace

bool matches(std::string_view text, std::initializer_list<std::string_view> patterns) {
    for (const std::string_view pattern : patterns) {
        const Progress progress = follow(text, pattern);
        if (!progress.complete) return false;
        text.remove_prefix(progress.passed);
    }
    // Bytes left over refuse the text: "##" and then "[+-]" cover "12+" but not "12+4".
    return text.empty();
}

unsigned int countPassing(std::string_view text, std::string_view pattern) {
    return follow(text, pattern).passed;
}

std::optional<unsigned int> leadingUnsigned(std::string_view text) {
    return parseLeadingNumber<unsigned int>(text);
}

double leadingReal(std::string_view text) {
    return parseLeadingNumber<double>(text).value_or(std::numeric_limits<double>::quiet_NaN());
}

}  // namespace quarnel::nitf::patterns
