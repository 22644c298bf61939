/*
 * Stores each match in two maps, by its first and by its second index, which change together so
 * that a point's present match can be found from either side.
 */
#include "libs/multiview/guided/tmv_match_set.h"

#include <optional>
#include <ranges>

namespace {

std::optional<tmv_match> match_of(const std::map<int, tmv_match>& matches, int index) {
    const auto found = matches.find(index);
    return found == matches.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

bool tmv_match_set::insert(int i, int j, float score, bool higher_is_better) {
    // These are copies, because erasing below destroys the entries. When the same pair is inserted
    // again both hold one match, and the second round erases nothing.
    const std::optional<tmv_match> rivals[] = {match_of(_by_first, i), match_of(_by_second, j)};
    for (const auto& rival : rivals) {
        if (rival && !(higher_is_better ? score > rival->score : score < rival->score)) {
            return false;
        }
    }
    for (const auto& rival : rivals) {
        if (!rival) continue;
        _by_first.erase(rival->first);
        _by_second.erase(rival->second);
    }
    _by_first[i] = _by_second[j] = {i, j, score};
    return true;
}

std::vector<tmv_match> tmv_match_set::matches() const {
    const auto all = std::views::values(_by_first);
    return {all.begin(), all.end()};
}
