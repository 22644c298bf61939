// The part of `ShortBaselineMatcher` that finds partners for the unmatched features by tracking.

#include <algorithm>
#include <map>

#include "libs/checks/Check.h"
#include "libs/imagecore/registration/tic_multiscale_lucas_kanade_ipp.h"
#include "libs/matching/shortbaseline/PointGrid.h"
#include "libs/matching/shortbaseline/ShortBaselineMatcher.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

using Track = ShortBaselineMatcher::Track;

/// Tracks must end this many pixels of level 0 inside the image.
constexpr int kBorder = 8;
/// A track ends on a feature within this many pixels of their level.
constexpr float kLinkRadius = 2;

bool isClearOfBorder(double position, int size) {
    const double pixel = std::trunc(position);
    return pixel >= std::min(kBorder, size - kBorder) && pixel < std::max(kBorder, size - kBorder);
}

/// Lucas-Kanade from one pyramid into another, and what it found.
struct Flow {
    // Tracking runs in the constructor. Positions are in pixels of the given pyramids' own level
    // 0, which need not be that of the full image.
    Flow(const tic_grey_pyramid& from, const tic_grey_pyramid& into,
         const std::vector<tnl_vector_2>& starts, const std::vector<tnl_vector_2>& guesses) {
        tic_multiscale_lucas_kanade_ipp tracker;
        tracker.set_window_size(9);
        tracker.set_threshold(1e-4f);
        tracker.set_max_iterations(10);
        tracker.set_pyramids(from, into);
        tracker.track(starts, guesses, ends, found, errors);
    }

    // Entry i of each list belongs to `starts[i]`.
    std::vector<tnl_vector_2> ends;
    std::vector<bool> found;
    std::vector<float> errors;
};

/// For the tracks of one level, which is level 0 of the two pyramids.
void trackLevel(const tic_grey_pyramid& source, const tic_grey_pyramid& target,
                const std::vector<Track*>& tracks) {
    // Starts and guesses are in pixels of the tracks' level, as the sub-pyramids begin there.
    std::vector<tnl_vector_2> starts, guesses;
    for (const Track* track : tracks) {
        starts.emplace_back(track->start.x, track->start.y);
        guesses.emplace_back(track->end.x, track->end.y);
    }
    const Flow forward(source, target, starts, guesses);

    // Only points found on the way forward are tracked back, so the backward lists can be shorter.
    // `arrived` leads back to the tracks: if the second of three is lost, it holds 0 and 2, and
    // backward entry 1 belongs to track 2.
    std::vector<std::size_t> arrived;
    std::vector<tnl_vector_2> ends, origins;
    for (std::size_t i = 0; i < forward.found.size(); ++i) {
        if (!forward.found[i]) continue;
        arrived.push_back(i);
        ends.push_back(forward.ends[i]);
        origins.push_back(starts[i]);
    }
    // The way back is guessed to end at the original start, where a consistent track should
    // return.
    const Flow backward(target, source, ends, origins);

    for (std::size_t k = 0; k < backward.found.size(); ++k) {
        // A track lost in either direction is left as it came, with its guess still in `end`.
        if (!backward.found[k]) continue;
        Track& track = *tracks[arrived[k]];
        track.found = true;
        track.end = {float(ends[k].x()), float(ends[k].y()), track.start.level};
        // A squared distance in pixels of the level: returning 3 across and 4 down from the origin
        // gives 25. The limit in `acceptTrack` is compared with this square.
        track.forwardBackwardError = (backward.ends[k] - origins[k]).squaredNorm();
        track.trackError = (forward.errors[arrived[k]] + backward.errors[k]) / 2;
    }
}

// The points lie in level 0 pixels, and their flag tells whether the feature is matched. `matched`
// needs an entry for each feature of the level.
PointGrid gridOfLevel(const FeatureSet& features, int level, const std::vector<bool>& matched) {
    std::vector<int> indices;
    features.featuresAtLevel(level, indices);
    std::vector<GridPoint> points;
    for (const int i : indices) {
        points.push_back({i, features.feature(i).x, features.feature(i).y, matched[i]});
    }
    return PointGrid(std::move(points));
}

/// The levels that all non-empty sets have.
std::pair<int, int> commonLevels(const FeatureSet& A, const FeatureSet& B) {
    // An empty set is replaced by the other, so with A empty the result is B's own range. `extend`
    // refuses two empty sets before it gets here. Ranges that do not overlap give a first level
    // above the last, and `linkTracks` then does nothing.
    const FeatureSet& first = A.isEmpty() ? B : A;
    const FeatureSet& second = B.isEmpty() ? A : B;
    return {std::max(first.minLevel(), second.minLevel()),
            std::min(first.maxLevel(), second.maxLevel())};
}

}  // namespace

// Counts the tests that failed, not the tracks: one track can fail both the forward-backward and
// the track error test, so the sum may exceed the number of rejected tracks.
struct ShortBaselineMatcher::Rejections {
    int lost = 0;
    int forwardBackward = 0;
    int trackError = 0;
    int outOfRange = 0;
    int epipolar = 0;
};

// Descriptor matching comes first, because `extend` needs its match set and tracks only what it
// left unmatched. The second extension takes the matched masks anew, so features of B that the
// first one linked or created are not tracked back to A.
void ShortBaselineMatcher::matchAndExtend(const tic_grey_pyramid& pyramidA,
                                          const tic_grey_pyramid& pyramidB,
                                          const FeatureSetPtr& featuresA,
                                          const FeatureSetPtr& featuresB) {
    match(featuresA, featuresB);
    Statistics& stats = _statistics;
    extend(pyramidA, pyramidB, featuresA, featuresB, AtoB, stats.extensionAtoB);
    extend(pyramidA, pyramidB, featuresA, featuresB, BtoA, stats.extensionBtoA);

    // The total must grow before the shares are taken, since they are relative to all matches,
    // tracked ones included.
    stats.matches += stats.extensionAtoB.accepted + stats.extensionBtoA.accepted;
    stats.percentMatched = percent(stats.matches, std::max(stats.featuresA, stats.featuresB));
    stats.percentDescriptorMatches = percent(stats.descriptorMatches, stats.matches);
    stats.percentAtoB = percent(stats.extensionAtoB.accepted, stats.matches);
    stats.percentBtoA = percent(stats.extensionBtoA.accepted, stats.matches);

    // Kept aside because the next line adds the time of both extensions to the same field.
    const float matching = stats.milliseconds;
    stats.milliseconds += stats.extensionAtoB.milliseconds + stats.extensionBtoA.milliseconds;
    stats.percentTimeMatching = percent(matching, stats.milliseconds);
    stats.percentTimeAtoB = percent(stats.extensionAtoB.milliseconds, stats.milliseconds);
    stats.percentTimeBtoA = percent(stats.extensionBtoA.milliseconds, stats.milliseconds);
}

void ShortBaselineMatcher::extend(const tic_grey_pyramid& pyramidA,
                                  const tic_grey_pyramid& pyramidB, const FeatureSetPtr& fA,
                                  const FeatureSetPtr& fB, Direction direction,
                                  ExtensionStatistics& record) {
    const Timer timer(true);
    // Cleared first, so that an early return does not leave the figures of a previous call.
    record = {};
    // The match set must refer to these same two feature sets, because its indices are used on
    // them below and new matches are added to it.
    if (!QUARNEL_CHECK(!(fA->isEmpty() && fB->isEmpty())) ||
        !QUARNEL_CHECK_AS(
            _matchSet && _matchSet->featuresA() == fA && _matchSet->featuresB() == fB,
            "m_matchSet && m_matchSet->featuresA() == fA && m_matchSet->featuresB() == fB")) {
        return;
    }
    const bool forward = direction == AtoB;
    const FeatureSet& source = forward ? *fA : *fB;
    const tic_grey_pyramid& targetPyramid = forward ? pyramidB : pyramidA;
    std::vector<bool> sourceMatched, targetMatched;
    _matchSet->getMatchedMasks(sourceMatched, targetMatched);
    // The masks come with A's first; from here on the source's is first.
    if (!forward) std::swap(sourceMatched, targetMatched);

    std::vector<Track> tracks;
    for (int i = 0; i < source.size(); ++i) {
        if (!sourceMatched[i]) tracks.push_back(startTrack(source, i, direction));
    }
    if (tracks.empty()) return;
    trackForwardBackward(forward ? pyramidA : pyramidB, targetPyramid, tracks);

    Rejections rejections;
    // Rejected tracks must go before linking, or they could win a target feature from an accepted
    // track or create one of their own.
    const int rejected = std::erase_if(tracks, [&](const Track& track) {
        return !acceptTrack(track, source.feature(track.sourceIndex), targetPyramid, direction,
                            rejections);
    });
    const auto [firstLevel, lastLevel] = commonLevels(*fA, *fB);
    const Links links =
        linkTracks(firstLevel, lastLevel, tracks, forward ? *fB : *fA, targetMatched, direction);

    record = {.accepted = int(tracks.size()),
              .percentNew = percent(links.created, tracks.size()),
              .percentLinked = percent(links.linked, tracks.size()),
              .rejected = rejected,
              .percentLost = percent(rejections.lost, rejected),
              .percentForwardBackward = percent(rejections.forwardBackward, rejected),
              .percentTrackError = percent(rejections.trackError, rejected),
              .percentOutOfRange = percent(rejections.outOfRange, rejected),
              .percentEpipolar = percent(rejections.epipolar, rejected),
              .milliseconds = timer.elapsed_ms()};
}

// The prediction is in level 0 pixels and is divided by the scale to suit the feature's level: 120
// at scale 4 becomes 30. `end` holds this guess until tracking replaces it with the place found.
Track ShortBaselineMatcher::startTrack(const FeatureSet& source, int index,
                                       Direction direction) const {
    const FeaturePoint& feature = source.feature(index);
    const tnl_vector_2 guess = predict(feature, direction) / feature.scale;
    return {.sourceIndex = index,
            .start = {feature.levelX, feature.levelY, feature.level},
            .end = {float(guess.x()), float(guess.y()), feature.level}};
}

void ShortBaselineMatcher::trackForwardBackward(const tic_grey_pyramid& source,
                                                const tic_grey_pyramid& target,
                                                std::vector<Track>& tracks) {
    // Both pyramids must have a level for it to be tracked.
    const int levels = std::min(source.n_levels(), target.n_levels());
    // Holds pointers into `tracks`, so that vector must not be resized until the loop below is
    // done.
    std::map<int, std::vector<Track*>> byLevel;
    for (Track& track : tracks) {
        // Keeps the index, start and guess and resets the results. A track whose level is missing
        // from either pyramid stays in this state.
        track = {track.sourceIndex, track.start, track.end};
        const int level = track.start.level;
        if (level >= 0 && level < levels) byLevel[level].push_back(&track);
    }
    for (const auto& [level, group] : byLevel) {
        // The highest level that holds a track, not the last of the pyramid: with tracks on levels
        // 0, 1 and 3 it is 3 for each group.
        const int top = byLevel.rbegin()->first;
        trackLevel(source.sub_pyramid(top, level), target.sub_pyramid(top, level), group);
    }
}

// The tests run in stages. A lost track has no errors to judge, so it leaves at once. The two
// error tests are both evaluated before the track is dropped, so that each failure is counted.
// Range and epipolar geometry come last and stop at the first failure.
bool ShortBaselineMatcher::acceptTrack(const Track& track, const FeaturePoint& source,
                                       const tic_grey_pyramid& target, Direction direction,
                                       Rejections& rejections) const {
    const auto passes = [](bool test, int& failures) {
        failures += !test;
        return test;
    };
    if (!passes(track.found, rejections.lost)) return false;
    const bool returns =
        passes(track.forwardBackwardError < _maxForwardBackwardError, rejections.forwardBackward);
    const bool looksAlike = passes(track.trackError < _maxTrackError, rejections.trackError);
    if (!returns || !looksAlike) return false;

    // Back from the track's level to level 0, where the image border, the search radii and the
    // source position are measured: 30 at scale 4 is 120.
    const tnl_vector_2 end(track.end.x * source.scale, track.end.y * source.scale);
    const tnl_vector_2 miss = (end - predict(source, direction)).cwiseAbs();
    // Ending exactly on the search radius is already too far. `escapes` refuses a feature whose
    // partner should lie beyond the window, even if its track ended inside, where it may have
    // caught a repetition. If the escape is of most features, it refuses them all.
    const bool inRange = isClearOfBorder(end.x(), target.level_width(0)) &&
                         isClearOfBorder(end.y(), target.level_height(0)) &&
                         miss.x() < _searchRadiusX && miss.y() < _searchRadiusY &&
                         !escapes(source, direction);
    return passes(inRange, rejections.outOfRange) &&
           passes(isEpipolarConsistent({source.x, source.y}, end, direction == BtoA, source.scale),
                  rejections.epipolar);
}

// A track with no target feature near its end creates one there. With exactly one near, still
// unmatched, it competes for that feature. With several, or one already matched, it gives no
// match, since the partner would be ambiguous or taken. Tracks outside the given levels are passed
// over.
ShortBaselineMatcher::Links ShortBaselineMatcher::linkTracks(int firstLevel, int lastLevel,
                                                             const std::vector<Track>& tracks,
                                                             FeatureSet& target,
                                                             const std::vector<bool>& targetMatched,
                                                             Direction direction) {
    const auto addMatch = [&](const Track& track, int targetIndex) {
        Match2View match{track.sourceIndex, targetIndex, track.trackError};
        // A track knows source and target, but a match always names A's feature first.
        if (direction == BtoA) std::swap(match.idxA, match.idxB);
        _matchSet->addMatch(match);
    };
    const int sizeBefore = target.size();
    std::map<int, const Track*> bestTrackOfTarget;
    std::vector<GridPoint> near;

    for (int level = firstLevel; level <= lastLevel; ++level) {
        // Built before the level gains new features, so tracks do not link to features created in
        // this call. Those also have no entry in `targetMatched`, and as they join the current
        // level, the grids of later levels do not meet them.
        const PointGrid grid = gridOfLevel(target, level, targetMatched);
        for (const Track& track : tracks) {
            if (track.end.level != level) continue;
            const FeaturePoint end = FeaturePoint::onLevel(level, track.end.x, track.end.y);
            // Two pixels of the level, in level 0 units: 8 at scale 4. The query is a square, so a
            // feature up to about 11.3 pixels away along the diagonal still counts as near.
            const float radius = kLinkRadius * end.scale;
            grid.query(end.x - radius, end.y - radius, end.x + radius, end.y + radius, near);
            if (near.empty()) {
                // The size before the insertion is the new feature's index, so it must be read
                // before `addFeature`.
                addMatch(track, target.size());
                target.addFeature(end);
            } else if (near.size() == 1 && !near[0].flag) {
                // A null entry means that no track has claimed the feature yet. On equal errors
                // the earlier track keeps it.
                const Track*& best = bestTrackOfTarget[near[0].index];
                if (!best || track.trackError < best->trackError) best = &track;
            }
        }
    }
    // Links wait until all tracks have competed, so each target feature gets one match, from its
    // best track.
    for (const auto& [targetIndex, track] : bestTrackOfTarget) addMatch(*track, targetIndex);
    return {.created = target.size() - sizeBefore, .linked = int(bestTrackOfTarget.size())};
}

}  // namespace Tessel
