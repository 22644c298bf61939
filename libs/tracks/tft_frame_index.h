#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "libs/tracks/tft_track.h"

/// The points of one frame, with the numbers of their tracks. Most lie sorted in one block, since a
/// node for each would cost several times the memory and the time.
class tft_frame_index {
public:
    void insert(tft_point point, unsigned track);
    /// For one that was inserted.
    void erase(tft_point point, unsigned track);

    bool empty() const { return _sorted.size() + _recent.size() == _erased; }
    /// A track that has exactly this point; none for one that is not finite.
    std::optional<unsigned> find(tft_point point) const;
    /// In no order.
    std::vector<unsigned> tracks() const;

private:
    struct entry {
        std::uint64_t key;  ///< The same for equal points only.
        unsigned track;
        bool is_erased = false;
    };

    static entry entry_of(tft_point point, unsigned track);
    void sort();

    std::vector<entry> _sorted;
    std::vector<entry> _recent;
    std::size_t _erased = 0;  ///< Of the sorted ones.
};
