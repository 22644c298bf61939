/*
 * Keeps the points of a frame in a large sorted vector, searched by halving, and a small unsorted
 * one for recent insertions, searched from end to end. Erasing from the sorted one only marks the
 * entry. sort() drops the marked entries and merges the recent ones in, once either kind has
 * become too many.
 */
#include "libs/tracks/tft_frame_index.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>

namespace {

constexpr auto by_key_and_track = [](const auto& a, const auto& b) {
    return std::tie(a.key, a.track) < std::tie(b.key, b.track);
};

}  // namespace

tft_frame_index::entry tft_frame_index::entry_of(tft_point point, unsigned track) {
    // Adding 0 gives both zeros the same bits.
    const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value + 0.0f); };
    // Negative floats have the greater bits, so keys do not follow the order of coordinates;
    // lookups need only their equality.
    return {std::uint64_t{bits(point.x)} << 32 | bits(point.y), track};
}

void tft_frame_index::sort() {
    // Goes first, since the number of entries left is where the merge begins.
    std::erase_if(_sorted, &entry::is_erased);
    _erased = 0;
    const auto middle = std::ssize(_sorted);
    std::ranges::sort(_recent, by_key_and_track);
    _sorted.insert(_sorted.end(), _recent.begin(), _recent.end());
    std::inplace_merge(_sorted.begin(), _sorted.begin() + middle, _sorted.end(), by_key_and_track);
    _recent.clear();
}

// With 10000 sorted entries, the 101st recent one starts a merge.
void tft_frame_index::insert(tft_point point, unsigned track) {
    _recent.push_back(entry_of(point, track));
    // The root balances the cost of sorting with that of looking through the recent ones.
    if (_recent.size() >= 16 && _recent.size() * _recent.size() > _sorted.size()) sort();
}

void tft_frame_index::erase(tft_point point, unsigned track) {
    const entry erased = entry_of(point, track);
    // The track alone identifies a recent entry, provided that it has one point at a time in the
    // frame.
    const auto recent = std::ranges::find(_recent, track, &entry::track);
    if (recent != _recent.end()) {
        *recent = _recent.back();
        _recent.pop_back();
        return;
    }
    // sort() drops marked entries before it adds others, so no marked twin stands before this one.
    std::ranges::lower_bound(_sorted, erased, by_key_and_track)->is_erased = true;
    if (++_erased > _sorted.size() / 2) sort();
}

std::optional<unsigned> tft_frame_index::find(tft_point point) const {
    // A NaN equals nothing, but its bits could equal a stored key.
    if (!std::isfinite(point.x) || !std::isfinite(point.y)) return {};
    const std::uint64_t key = entry_of(point, 0).key;
    for (auto it = std::ranges::lower_bound(_sorted, key, {}, &entry::key);
         it != _sorted.end() && it->key == key; ++it) {
        if (!it->is_erased) return it->track;
    }
    const auto recent = std::ranges::find(_recent, key, &entry::key);
    if (recent != _recent.end()) return recent->track;
    return {};
}

std::vector<unsigned> tft_frame_index::tracks() const {
    std::vector<unsigned> tracks;
    for (const auto* entries : {&_sorted, &_recent}) {
        for (const entry& e : *entries) {
            if (!e.is_erased) tracks.push_back(e.track);
        }
    }
    return tracks;
}
