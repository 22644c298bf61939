/*
 * Matches names against patterns with `*`, and tests whether two patterns have a text in common.
 * Matching walks the text and the pattern forwards and falls back to the latest star, while the
 * overlap test fills a table from the ends backwards, because both sides may hold stars. The
 * self-test runs the overlap test over fixed pairs.
 */
#include "capture/vesk/properties/Wildcards.h"

#include <algorithm>
#include <vector>

#include "libs/diagnostics/Log.h"

namespace {

bool IsStar(std::string_view pattern, std::size_t position) {
    return position < pattern.size() && pattern[position] == '*';
}

}  // namespace

bool FastWildcardMatch(std::string_view text, std::string_view pattern) {
    std::size_t inText = 0;
    std::size_t inPattern = 0;
    // Only the latest star ever needs to swallow more, so one point of return is enough.
    std::size_t afterStar = 0;
    std::size_t swallowedUpTo = 0;
    while (inText < text.size()) {
        if (IsStar(pattern, inPattern)) {
            // At least 1 once a star was seen, so 0 can mean that there is none to return to.
            afterStar = ++inPattern;
            swallowedUpTo = inText;
        } else if (inPattern < pattern.size() && pattern[inPattern] == text[inText]) {
            ++inPattern;
            ++inText;
        } else if (afterStar > 0) {
            // The star takes one more byte and the rest is tried anew. For `abab` and `*ab`, the
            // first `ab` uses up the pattern with text left over, so the star grows until the
            // second `ab` matches.
            inPattern = afterStar;
            inText = ++swallowedUpTo;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', inPattern) == std::string_view::npos;
}

bool MatchesAnyPattern(std::string_view name, const std::set<std::string>& patterns) {
    return std::ranges::any_of(
        patterns, [&](const std::string& pattern) { return FastWildcardMatch(name, pattern); });
}

bool VeskWildcardsOverlap(std::string_view a, std::string_view b) {
    // row[j] says whether a from i on overlaps b from j on; nextRow says so for i + 1.
    std::vector<bool> row(b.size() + 2);
    // The last slot of both rows is never written and stays false, so `j + 1` is valid even at the
    // end of `b`.
    std::vector<bool> nextRow(b.size() + 2);
    for (std::size_t i = a.size() + 1; i-- > 0;) {
        row.swap(nextRow);
        for (std::size_t j = b.size() + 1; j-- > 0;) {
            if (IsStar(a, i) || IsStar(b, j)) {
                // Either the star ends here or it takes one more character of the other side.
                // Stepping on in `a` is the first of these for a star in `a` and the second for
                // one in `b`, so one formula serves both.
                row[j] = nextRow[j] || row[j + 1];
            } else if (i == a.size() || j == b.size()) {
                row[j] = i == a.size() && j == b.size();
            } else {
                row[j] = a[i] == b[j] && nextRow[j + 1];
            }
        }
    }
    return row[0];
}

void VeskWildcardsOverlapSelfTest() {
    static constexpr struct {
        const char* a;
        const char* b;
        bool overlap;
    } kCases[] = {
        {"", "", true},
        {"abc", "abc", true},
        {"abc*", "abc", true},
        {"ab*", "abc", true},
        {"ab*c", "abc", true},
        {"*bc", "abc", true},
        {"*b*", "abc", true},
        {"*bc", "ab*", true},
        {"*b*c", "a*b*", true},
        {"*b*d*f", "a*c*e*", true},
        {"abc*de", "*dc*e", true},
        {"abd", "abc", false},
        {"ab*d", "a*bc", false},
        {"abc", "ac*", false},
        {"*abc", "ab*d", false},
    };
    for (const auto& [a, b, overlap] : kCases) {
        if (VeskWildcardsOverlap(a, b) == overlap) continue;
        const std::string expression = Vantrace::Format(
            "VeskWildcardsOverlap( \"%s\", \"%s\") == %s", a, b, overlap ? "true" : "false");
        Vantrace::CallAssertFailHandler(expression.c_str(), __FILE__, __LINE__);
    }
}
