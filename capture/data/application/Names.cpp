/*
 * Two text rules for names, one that takes a name apart and one that builds a new one, both
 * without state.
 */
#include "capture/data/application/Names.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace Fenra {

bool ParseChannelNumber(const std::string& name, int& number) {
    constexpr std::string_view kWord = "channel.";
    const std::size_t word = name.rfind(kWord);
    if (word == std::string::npos || word == 0) return false;

    const std::string_view digits = std::string_view(name).substr(word + kWord.size());
    // std::from_chars alone would accept "-3" and would read "12a" as 12.
    if (digits.find_first_not_of("0123456789") != std::string_view::npos) return false;
    // Fails for "cam.channel.", which has no digits, and for a number too large for an int.
    return std::from_chars(digits.data(), digits.data() + digits.size(), number).ec == std::errc();
}

bool MakeCopyName(const std::vector<std::string>& existing, const std::string& base,
                  std::string& name) {
    constexpr int kCandidates = 10;
    const std::string copy = base + " - Copy";
    for (int n = 0; n < kCandidates; ++n) {
        name = n == 0 ? copy : copy + " (" + std::to_string(n) + ")";
        if (std::ranges::find(existing, name) == existing.end()) return true;
    }
    return false;
}

}  // namespace Fenra
