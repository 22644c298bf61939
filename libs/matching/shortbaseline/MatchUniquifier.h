#pragma once

#include <vector>

#include "libs/matching/features/MatchSet.h"

namespace Tessel {

/// Reduces proposed matches to at most one for each feature of either set.
class MatchUniquifier {
public:
    MatchUniquifier(int sizeA, int sizeB) : _mapA(sizeA), _mapB(sizeB) {}

    /// Takes the match when it costs strictly less than each match that holds one of its
    /// features; those are dropped for good. An index out of range goes to the assertion hook.
    void add(const Match2View& match, float cost);

    /// By ascending `idxA`.
    void getMatches(std::vector<Match2View>& matches) const;

private:
    struct Entry {
        bool used = false;
        Match2View candidate;
        float cost = 0;
    };

    std::vector<Entry> _mapA;
    std::vector<Entry> _mapB;
};

}  // namespace Tessel
