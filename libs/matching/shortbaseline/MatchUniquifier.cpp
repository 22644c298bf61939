/*
 * Keeps each accepted match in two tables, by its A index and by its B index, so that a proposal
 * meets its rivals on both sides directly.
 */
#include "libs/matching/shortbaseline/MatchUniquifier.h"

#include "libs/checks/Check.h"

namespace Tessel {

void MatchUniquifier::add(const Match2View& match, float cost) {
    // The cast turns a negative index into a huge one, so one comparison checks both ends.
    const bool inA = QUARNEL_CHECK_AS(std::size_t(match.idxA) < _mapA.size(),
                                      "pm.idxA() >= 0 && pm.idxA() < m_mapA.size()");
    const bool inB = QUARNEL_CHECK_AS(std::size_t(match.idxB) < _mapB.size(),
                                      "pm.idxB() >= 0 && pm.idxB() < m_mapB.size()");
    if (!inA || !inB) return;

    const Entry rivalA = _mapA[match.idxA], rivalB = _mapB[match.idxB];
    const auto yields = [cost](const Entry& rival) { return !rival.used || rival.cost > cost; };
    if (!yields(rivalA) || !yields(rivalB)) return;
    // A rival also occupies its other feature, which is freed here: when (1, 5) displaces (1, 3),
    // B's 3 is open again. The new entries must be written afterwards, because a cheaper copy of
    // the same pair clears the very slots it is to fill.
    if (rivalA.used) _mapB[rivalA.candidate.idxB].used = false;
    if (rivalB.used) _mapA[rivalB.candidate.idxA].used = false;
    _mapA[match.idxA] = _mapB[match.idxB] = {true, match, cost};
}

void MatchUniquifier::getMatches(std::vector<Match2View>& matches) const {
    matches.clear();
    for (const Entry& entry : _mapA) {
        if (entry.used) matches.push_back(entry.candidate);
    }
}

}  // namespace Tessel
