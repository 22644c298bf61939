/*
 * Drops hits that a stronger neighbour in position or pyramid level outscores. Each enabled call
 * files the positive scores in three sorted lists, at full, half and quarter coordinates, so that
 * a hit can look up its neighbours on another level by binary search. The unbeaten hits go to a
 * list that the next call overwrites.
 */
#include "capture/detection/tor/tor_nonmax_suppressor.h"

#include <algorithm>

void tor_nonmax_suppressor::score_map::paint(const std::vector<tor_stage2_hit>& hits, int divisor) {
    _sorted.clear();
    for (const tor_stage2_hit& hit : hits) {
        if (hit.score > 0) {
            _sorted.push_back({hit.level, hit.row / divisor, hit.column / divisor, hit.score});
        }
    }
    std::sort(_sorted.begin(), _sorted.end());
}

bool tor_nonmax_suppressor::score_map::exceeds(float score, int level, int column, int row) const {
    for (const int y : {row, row - 1, row + 1}) {
        // Stored scores are positive, so a bound with score 0 sorts before any entry at its place:
        // the range holds columns column - 1 to column + 1.
        const entry end{level, y, column + 2, 0};
        auto near =
            std::lower_bound(_sorted.begin(), _sorted.end(), entry{level, y, column - 1, 0});
        for (; near != _sorted.end() && *near < end; ++near) {
            if (near->score > score) return true;
        }
    }
    return false;
}

const std::vector<tor_stage2_hit>& tor_nonmax_suppressor::suppress(
    const std::vector<tor_stage2_hit>& hits, bool enabled) {
    if (enabled) {
        _scores.paint(hits, 1);
        _coarse_scores.paint(hits, 2);
        _coarser_scores.paint(hits, 4);
    }
    const auto is_beaten = [&](const tor_stage2_hit& hit) {
        const bool is_elongated = hit.fitter != 0;
        // Finer hits were halved to this hit's level; for the coarser level the hit itself is
        // halved, so column 13 looks around column 6.
        return _scores.exceeds(hit.score, hit.level, hit.column, hit.row) ||
               _coarse_scores.exceeds(hit.score, hit.level - 1, hit.column, hit.row) ||
               _scores.exceeds(hit.score, hit.level + 1, hit.column / 2, hit.row / 2) ||
               (is_elongated &&
                _coarser_scores.exceeds(hit.score, hit.level - 2, hit.column, hit.row));
    };
    _survivors.clear();
    for (const tor_stage2_hit& hit : hits) {
        if (hit.score > 0 && !(enabled && is_beaten(hit))) _survivors.push_back(hit);
    }
    return _survivors;
}
