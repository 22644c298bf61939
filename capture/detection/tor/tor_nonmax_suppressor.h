#pragma once

#include <vector>

#include "capture/detection/tor/tor_types.h"

/// Keeps the hits whose score no neighbour exceeds: none within a pixel on their own level, nor
/// within a pixel of the coarser level on the levels above and below. Equal neighbours both stay.
///
/// The narrow rings of the elongated fitters also answer faintly to a round blob that is two levels
/// finer, with no hit on the level between, so their hits must stand up to that level too.
class tor_nonmax_suppressor {
public:
    /// The survivors keep their order. Without `enabled`, all hits with a positive score survive.
    const std::vector<tor_stage2_hit>& suppress(const std::vector<tor_stage2_hit>& hits,
                                                bool enabled);

    const std::vector<tor_stage2_hit>& survivors() const { return _survivors; }

private:
    /// The scores at the few places of a pyramid that have one.
    class score_map {
    public:
        /// Puts each hit at its position divided by `divisor`.
        void paint(const std::vector<tor_stage2_hit>& hits, int divisor);

        /// Whether a score on that level, at (column, row) or next to it, exceeds `score`.
        bool exceeds(float score, int level, int column, int row) const;

    private:
        struct entry {
            int level;
            int row;
            int column;
            float score;

            auto operator<=>(const entry&) const = default;
        };
        std::vector<entry> _sorted;
    };

    score_map _scores;
    score_map _coarse_scores;   ///< In the coordinates of the next level.
    score_map _coarser_scores;  ///< In those of the next but one.
    std::vector<tor_stage2_hit> _survivors;
};
