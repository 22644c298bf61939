/*
 * Keeps matches between the features of two or three images as index tuples beside shared feature
 * sets. Nothing here checks the indices against the sets when either is replaced, so the caller
 * must keep them in step. The derived classes pass the base a feature set and a pointer to the
 * index member of that side, and one template thus serves both sizes. Masks and unmatched lists
 * are worked out from the current matches at each call and go to the caller as copies.
 */
#pragma once

#include <memory>
#include <vector>

#include "libs/matching/features/FeatureSet.h"

namespace Tessel {

// Each index counts within the feature set of its own letter, in the match set that holds the
// match.
struct Match2View {
    int idxA = 0;
    int idxB = 0;
    float score = 0;  ///< The producer's cost; lower is better.
    float ratio = 0;  ///< Best over second-best cost; 0 when the producer has none.

    bool operator==(const Match2View&) const = default;
};

struct Match3View {
    int idxA = 0;
    int idxB = 0;
    int idxC = 0;
    float score = 0;
    float ratio = 0;

    bool operator==(const Match3View&) const = default;
};

/// What the match sets of two and of three views have in common. It shares its feature sets.
template <class Match>
class MatchSet {
public:
    MatchSet() = default;
    // The pointers are taken by value and moved. A caller that keeps its own still refers to the
    // same features, so changes to them show here too.
    MatchSet(FeatureSetPtr featuresA, FeatureSetPtr featuresB, std::vector<Match> matches = {})
        : _featuresA(std::move(featuresA)),
          _featuresB(std::move(featuresB)),
          _matches(std::move(matches)) {}

    const FeatureSetPtr& featuresA() const { return _featuresA; }
    const FeatureSetPtr& featuresB() const { return _featuresB; }
    void setFeaturesA(FeatureSetPtr features) { _featuresA = std::move(features); }
    void setFeaturesB(FeatureSetPtr features) { _featuresB = std::move(features); }

    int numMatches() const { return _matches.size(); }
    /// Unchecked.
    const Match& match(int i) const { return _matches[i]; }
    void addMatch(const Match& match) { _matches.push_back(match); }
    // Replaces what the caller's vector held with a copy, so later changes to it do not reach the
    // set.
    void getMatches(std::vector<Match>& matches) const { matches = _matches; }
    void setMatches(std::vector<Match> matches) { _matches = std::move(matches); }

protected:
    /// One flag for each of `features`: whether some match names it as its `side`.
    std::vector<bool> matchedMask(const FeatureSetPtr& features, int Match::*side) const {
        // A null set counts as one without features and gives an empty mask.
        std::vector<bool> mask(features ? features->size() : 0);
        for (const Match& match : _matches) {
            // The cast turns a negative index into a huge one, so a single comparison drops those
            // below zero and those past the end. With 5 features, -1 and 5 are ignored and 4 is
            // flagged.
            if (std::size_t(match.*side) < mask.size()) mask[match.*side] = true;
        }
        return mask;
    }

    // With four features and matches that name 0 and 2, this gives 1 and 3; with no matches it
    // gives all four.
    std::vector<int> unmatched(const FeatureSetPtr& features, int Match::*side) const {
        const std::vector<bool> mask = matchedMask(features, side);
        std::vector<int> indices;
        for (std::size_t i = 0; i < mask.size(); ++i) {
            if (!mask[i]) indices.push_back(i);
        }
        return indices;
    }

private:
    FeatureSetPtr _featuresA;
    FeatureSetPtr _featuresB;
    std::vector<Match> _matches;
};

/// One-to-one matches between the features of two images.
class MatchSet2View : public MatchSet<Match2View> {
public:
    using MatchSet::MatchSet;

    /// The ascending indices of the features that no match names.
    void getUnmatched(std::vector<int>& inA, std::vector<int>& inB) const {
        inA = unmatched(featuresA(), &Match2View::idxA);
        inB = unmatched(featuresB(), &Match2View::idxB);
    }

    // A mask is as long as its feature set, not as the list of matches: index it by feature.
    void getMatchedMasks(std::vector<bool>& maskA, std::vector<bool>& maskB) const {
        maskA = matchedMask(featuresA(), &Match2View::idxA);
        maskB = matchedMask(featuresB(), &Match2View::idxB);
    }
};

/// The same across three images.
class MatchSet3View : public MatchSet<Match3View> {
public:
    // Has to be declared, since the constructor below suppresses the implicit one.
    MatchSet3View() = default;
    MatchSet3View(FeatureSetPtr featuresA, FeatureSetPtr featuresB, FeatureSetPtr featuresC,
                  std::vector<Match3View> matches = {})
        : MatchSet(std::move(featuresA), std::move(featuresB), std::move(matches)),
          _featuresC(std::move(featuresC)) {}

    const FeatureSetPtr& featuresC() const { return _featuresC; }
    void setFeaturesC(FeatureSetPtr features) { _featuresC = std::move(features); }

    void getUnmatched(std::vector<int>& inA, std::vector<int>& inB, std::vector<int>& inC) const {
        inA = unmatched(featuresA(), &Match3View::idxA);
        inB = unmatched(featuresB(), &Match3View::idxB);
        inC = unmatched(featuresC(), &Match3View::idxC);
    }

    void getMatchedMasks(std::vector<bool>& maskA, std::vector<bool>& maskB,
                         std::vector<bool>& maskC) const {
        maskA = matchedMask(featuresA(), &Match3View::idxA);
        maskB = matchedMask(featuresB(), &Match3View::idxB);
        maskC = matchedMask(featuresC(), &Match3View::idxC);
    }

private:
    // May be null, and then the list and the mask for this side come out empty.
    FeatureSetPtr _featuresC;
};

using MatchSet2ViewPtr = std::shared_ptr<MatchSet2View>;

}  // namespace Tessel
