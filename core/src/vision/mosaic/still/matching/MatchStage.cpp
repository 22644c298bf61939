/*
 * Proposes pairs of images and finds out which of them overlap. `choosePairs` clears the earlier
 * results and lists candidates by the pair matching type, and `matchSpecifiedPairs` then puts each
 * through a `PairMatcher`, which goes from unguided matches over a homography to guided ones.
 * Accepted pairs gather in `job.results.acceptedPairs`, from which further candidates are derived
 * until there are no more. Matches and counts go through the cache under keys made from the
 * feature sets of both images, so both stages need the keys in the results.
 */
#include "core/src/vision/mosaic/still/matching/MatchStage.h"

#include <Eigen/LU>
#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "core/src/vision/mosaic/still/matching/MatchKernels.h"
#include "core/src/vision/mosaic/still/matching/PairSelection.h"
#include "libs/multiview/geometry/PolygonUtils.h"

namespace quarnel::vision::sim {
namespace {

constexpr double kDescriptorRatio = 0.75;
/// Any four matches fit a homography, and a few more do by chance.
constexpr int kFewestInliers = 10;
constexpr int kMostKeptMatches = 400;
// For a frame 2000 pixels wide this is 20 pixels.
constexpr double kThresholdInWidths = 0.01;
/// Features match at up to 1.25 times these ratios of the heights that images were taken from.
constexpr double kHeightRatios[] = {1.5, 2.25};

// The key covers both feature sets and the setting, so a change to one of them leads to another
// entry. The order of the pair counts too.
MosaicCache::Hash makePairKey(const MosaicJob& job, const char* name, ImagePair pair,
                              double setting) {
    const auto digest = [&](int image) { return job.results.keys[image].featureSet.text.c_str(); };
    return MosaicCache::hashKey(job.versioned(
        formatText("%s(%s,%s,%f)", name, digest(pair.first), digest(pair.second), setting)));
}

struct ScoredMatches {
    std::vector<Match> matches;
    /// The share of the features in the overlap that match.
    double score = 0;
};

/// How many times smaller each image of a pair is made before it is matched.
struct Shrinkage {
    double first = 1;
    double second = 1;
};

/// The work on one pair of images, which goes through the cache.
class PairMatcher {
public:
    // Loads both lists at once, which throws StageFailure when features that have left the cache
    // cannot be detected again.
    PairMatcher(const MosaicJob& job, ImagePair pair, Shrinkage shrinkage = {})
        : _job(job),
          _pair(pair),
          _shrinkage(shrinkage),
          _a(loadShrunkFeatures(job, pair.first, shrinkage.first)),
          _b(loadShrunkFeatures(job, pair.second, shrinkage.second)) {}

    /// An image that cannot be read today may be tomorrow, so nothing is stored about it.
    bool hasFeatures() const { return !_a.empty() && !_b.empty(); }

    std::vector<Match> matchUnguided() const {
        const auto key = makeKey("UnguidedMatches", kDescriptorRatio);
        if (const auto cached = load(key)) return cached->matches;
        const std::vector<Match> matches = matchFeaturesUnguided(_a, _b, kDescriptorRatio);
        // A shorter list is not stored. The last argument is only a filler, as `matchUnguided`
        // ignores the score on loading.
        if (std::ssize(matches) >= kFewestInliers) _job.cache.saveMatches(key, matches, 1);
        return matches;
    }

    /// Nothing unless the pair is accepted.
    std::optional<MatchedPair> match() const {
        if (!hasFeatures()) return {};
        // The radial coefficient is in the key because it moves the features before the fit. The
        // minimum fraction is not: it is applied after loading, so it can change without matching
        // again.
        const auto key = makeKey("GuidedMatches", _job.settings.fixedRadialCoefficient);
        std::optional<ScoredMatches> guided = load(key);
        if (!guided) {
            guided = matchGuided();
            // A failure is stored too, as an empty list with the score 0, so that a pair that does
            // not overlap is matched only once.
            _job.cache.saveMatches(key, guided->matches, guided->score);
        }
        // Written this way, the test also refuses a score that is not a number.
        if (guided->matches.empty() || !(guided->score > _job.settings.minimumMatchesFraction)) {
            return {};
        }

        MatchedPair matched{_pair.first, _pair.second, {}, {}};
        // The indices also fit the corrected copies, but the points come from the features as
        // loaded, without the correction of the radial distortion.
        for (const auto& [i, k] : guided->matches) {
            matched.firstPoints.push_back(positionOf(_a[i]));
            matched.secondPoints.push_back(positionOf(_b[k]));
        }
        return matched;
    }

private:
    // Shrunk copies have features of their own, so their matches need other keys, such as those
    // with `Shrunk(1.5,1)` in the name.
    MosaicCache::Hash makeKey(std::string name, double setting) const {
        if (_shrinkage.first != 1 || _shrinkage.second != 1) {
            name += formatText("Shrunk(%g,%g)", _shrinkage.first, _shrinkage.second);
        }
        return makePairKey(_job, name.c_str(), _pair, setting);
    }

    // The matches are indices into `_a` and `_b`. An entry with an index outside them counts as
    // absent, and is computed again.
    std::optional<ScoredMatches> load(const MosaicCache::Hash& key) const {
        const auto fits = [&](const Match& match) {
            return match.first >= 0 && match.first < std::ssize(_a) && match.second >= 0 &&
                   match.second < std::ssize(_b);
        };
        ScoredMatches entry;
        if (!_job.cache.loadMatches(key, entry.matches, entry.score)) return {};
        if (!std::ranges::all_of(entry.matches, fits)) return {};
        return entry;
    }

    // Each step that finds too little ends with an empty result, which `match` stores and refuses.
    ScoredMatches matchGuided() const {
        const std::vector<Match> unguided = matchUnguided();
        if (std::ssize(unguided) < kFewestInliers) return {};
        const auto [width, height] = _job.getFrame();
        const double k = _job.settings.fixedRadialCoefficient;
        // The copies are made only for a coefficient other than 0. `a` and `b` are views of them
        // or of the loaded lists, so `corrected` has to live until the end of the method.
        FeatureList corrected[] = {k != 0 ? _a : FeatureList(), k != 0 ? _b : FeatureList()};
        for (FeatureList& list : corrected) correctRadialDistortion(list, width, height, 1, k);
        const Features a = k != 0 ? corrected[0] : _a, b = k != 0 ? corrected[1] : _b;
        const double threshold = kThresholdInWidths * width;
        auto [H, inliers] = fitPairHomography(a, b, unguided, threshold);
        if (std::ssize(inliers) < kFewestInliers) return {};

        const std::vector<Match> guided = matchFeaturesGuided(a, b, H, threshold);
        // The smaller count is the most that could match. With 400 features of one image inside
        // the other, 300 the other way and 120 guided matches, the score is 120 / 300 = 0.4.
        const int inOverlap =
            std::min(countSeenBy(_pair.second, a, H), countSeenBy(_pair.first, b, H.inverse()));
        if (inOverlap == 0 || std::ssize(guided) < kFewestInliers) return {};
        std::vector<Match> sound = dropChanceMatches(a, b, H, threshold, guided);
        // If too few are confirmed by their neighbours, all guided matches are kept instead. The
        // score counts the guided matches in either case.
        if (std::ssize(sound) < kFewestInliers) sound = guided;
        return {chooseKeptMatches(std::move(sound)),
                static_cast<double>(guided.size()) / inOverlap};
    }

    /// How many features `H` maps into an image.
    int countSeenBy(int image, Features features, const tnl_matrix_3x3& H) const {
        const ImageSize size = _job.results.images.getSizeInFrame(image);
        // `H` leads into the common frame. The inverse of the image's place goes on from there to
        // the image's own pixels, which `size` bounds.
        const tnl_matrix_3x3 place = _job.results.images.getPlace(image, size);
        return countFeaturesInOverlap(features, place.inverse() * H, size.width, size.height);
    }

    /// First those on the outline, which hold a homography best. The others follow in the order of
    /// the features: the precise ones of the finest level first, and any number of them well
    /// spread.
    std::vector<Match> chooseKeptMatches(std::vector<Match> matches) const {
        PolygonUtils::Polygon points, outline;
        for (const Match& match : matches) points.push_back(positionOf(_a[match.first]));
        PolygonUtils::ConvexHull(points, outline);
        // Stable, so that both groups keep the order of the features, on which the cut below
        // depends. The points are compared exactly, which needs an outline made of unchanged input
        // points.
        std::ranges::stable_partition(matches, [&](const Match& match) {
            return std::ranges::count(outline, positionOf(_a[match.first])) > 0;
        });
        if (std::ssize(matches) > kMostKeptMatches) matches.resize(kMostKeptMatches);
        return matches;
    }

    const MosaicJob& _job;
    ImagePair _pair;
    Shrinkage _shrinkage;
    FeatureList _a, _b;
};

int countUnguidedMatches(const MosaicJob& job, ImagePair pair) {
    const auto key = makePairKey(job, "NumUnguidedMatches", pair, kDescriptorRatio);
    int count = 0;
    // A known count spares loading the features of both images.
    if (job.cache.findMatchCount(key, count)) return count;
    const PairMatcher matcher(job, pair);
    // This zero is not stored, so the pair is counted again once both images have features.
    if (!matcher.hasFeatures()) return 0;
    count = static_cast<int>(matcher.matchUnguided().size());
    job.cache.setMatchCount(key, count);
    return count;
}

Result matchAllPairs(MosaicJob& job, std::vector<ImagePair>& pairs) {
    const StageLog log{job.context, "matchAllPairs"};
    log.info("Analyzing image set connectivity (Exhaustive algo)");
    const int imageCount = static_cast<int>(job.results.keys.size());
    if (imageCount <= 1) return Facade::NO_CLUSTERS;

    // The gap tolerance is the whole number of images, so no pair is left out for lying far apart
    // in the sequence.
    const std::vector<ImagePair> all = listSequentialPairs(imageCount, imageCount);
    // Each job writes only its own element, so the order in which they finish does not matter.
    std::vector<int> counts(all.size());
    job.context.runJobs(
        all.size(), [&](std::size_t i) { counts[i] = countUnguidedMatches(job, all[i]); }, 0, 1);
    // An aborted run reports success too, with no pairs. The caller has to ask the context.
    if (job.context.isAborted()) return Facade::SUCCESS;
    job.cache.saveMatchCounts();

    std::set<int> nodes;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (counts[i] < kFewestInliers) continue;
        pairs.push_back(all[i]);
        nodes.insert({all[i].first, all[i].second});
    }
    // A tree has the value 1: five images joined by four pairs give 4 / 4. Below 1 the graph is in
    // separate parts, but 1 or more does not prove that it is connected. Images without a pair are
    // not counted.
    const double connectedness =
        nodes.empty() ? 0 : static_cast<double>(pairs.size()) / (nodes.size() - 1);
    log.info(formatText("Graph (Nodes %zu , Edges %zu , Connectedness %f)", nodes.size(),
                        pairs.size(), connectedness));
    return Facade::SUCCESS;
}

Result sequentialMatchPairs(MosaicJob& job, std::vector<ImagePair>& pairs) {
    job.context.setProgress(0);
    StageLog{job.context, "sequentialMatchPairs"}.info(
        "Analyzing image set connectivity with sequence assumption");
    pairs = listSequentialPairs(static_cast<int>(job.results.keys.size()),
                                job.settings.sequentialGapTolerance);
    job.context.setProgress(1);
    return Facade::SUCCESS;
}

Result smartMatchPairs(MosaicJob& job, std::vector<ImagePair>& pairs) {
    job.context.setProgress(0);
    StageLog{job.context, "smartMatchPairs"}.info(
        "Analyzing image set connectivity (GPS-guided algo)");
    if (!job.area || !job.area->isInitialized()) return Facade::GPS_PAIRING_FAILED;
    const std::vector<ImageMetadata>& records = job.results.images.records;
    pairs = listNeighbourPairs(findCameraPlaces(records, job.getGeodesy()));
    // How far a tilted view looks depends on the height of the ground.
    if (job.area->usingDigitalElevationModel()) {
        // `set_union` needs both lists sorted, and takes a pair that is in both only once. The
        // exchange empties `pairs` for the result.
        const std::vector<ImagePair> beside = std::exchange(pairs, {});
        std::ranges::set_union(beside, listNeighbourPairs(findFootprintCentres(records, *job.area)),
                               std::back_inserter(pairs));
    }
    job.context.setProgress(1);
    return Facade::SUCCESS;
}

/// What wrong positions and tilted views have hidden from `listNeighbourPairs`. The search goes on
/// from its matches first. It then tries at most `budget` others, which it reduces.
std::vector<ImagePair> listFurtherPairs(const MosaicJob& job, const std::set<ImagePair>& tried,
                                        std::size_t& budget) {
    const std::vector<MatchedPair>& accepted = job.results.acceptedPairs;
    // These pairs follow from accepted matches and do not draw on the budget. Bridging pairs are
    // tried only when there are none of these.
    std::vector<ImagePair> pairs = listMissedPairs(accepted, tried, job.getFrame());
    if (!pairs.empty()) return pairs;
    const int imageCount = static_cast<int>(job.results.keys.size());
    pairs = listBridgingPairs(findFirstConnected(imageCount, accepted), tried,
                              job.settings.sequentialGapTolerance, budget);
    // The budget is unsigned, so it must not go below 0. With 100 left and 30 pairs listed, 70
    // remain.
    budget -= std::min(budget, pairs.size());
    return pairs;
}

/// Whichever way of shrinking one of the images gives the most matches.
std::optional<MatchedPair> matchAcrossHeights(const MosaicJob& job, ImagePair pair) {
    std::optional<MatchedPair> best;
    // The ratios reach up to 1.875 and 2.8125. With either image shrunk, that makes four attempts,
    // and on a tie the earlier one stays.
    for (const double ratio : kHeightRatios) {
        for (const Shrinkage shrinkage : {Shrinkage{ratio, 1}, Shrinkage{1, ratio}}) {
            auto matched = PairMatcher(job, pair, shrinkage).match();
            if (!matched || (best && matched->firstPoints.size() <= best->firstPoints.size())) {
                continue;
            }
            best = std::move(matched);
        }
    }
    return best;
}

/// Adds what `match` accepts of the pairs. `progress` goes on with each call, and stays below 1, as
/// nobody knows how many will follow.
void matchEach(MosaicJob& job, const std::vector<ImagePair>& pairs, double& progress,
               const std::function<std::optional<MatchedPair>(ImagePair)>& match) {
    constexpr double kShareOfRest = 0.8;
    const double start = progress;
    // Each call takes 0.8 of what is left, so that progress ends at 0.8, then 0.96, then 0.992.
    progress += kShareOfRest * (1 - progress);
    std::vector<std::optional<MatchedPair>> outcomes(pairs.size());
    job.context.runJobs(
        pairs.size(), [&](std::size_t i) { outcomes[i] = match(pairs[i]); }, start, progress);
    // Collected after the jobs and in the order of `pairs`, so that only this thread changes the
    // accepted pairs.
    for (std::optional<MatchedPair>& outcome : outcomes) {
        if (outcome) job.results.acceptedPairs.push_back(std::move(*outcome));
    }
}

}  // namespace

Result choosePairs(MosaicJob& job, std::vector<ImagePair>& pairs) {
    // Cleared before anything can return, so that no results of an earlier run remain.
    // `matchSpecifiedPairs` only adds to the accepted pairs.
    pairs.clear();
    job.results.acceptedPairs.clear();
    job.results.clusters.clear();
    if (job.results.keys.empty()) return Facade::NO_CLUSTERS;
    switch (job.settings.pairMatchingType) {
        case Facade::EXHAUSTIVE: return matchAllPairs(job, pairs);
        case Facade::SEQUENTIAL: return sequentialMatchPairs(job, pairs);
        default: return smartMatchPairs(job, pairs);
    }
}

Result matchSpecifiedPairs(MosaicJob& job, const std::vector<ImagePair>& pairs) {
    if (pairs.empty()) return Facade::SUCCESS;
    std::vector<MatchedPair>& accepted = job.results.acceptedPairs;
    std::set<ImagePair> tried;
    // At most as many bridging pairs are tried as were proposed in the first place.
    std::size_t budget = pairs.size();
    double progress = 0;
    for (std::vector<ImagePair> next = pairs; !next.empty();) {
        matchEach(job, next, progress,
                  [&](ImagePair pair) { return PairMatcher(job, pair).match(); });
        if (job.context.isAborted()) return Facade::SUCCESS;
        // Has to come before the search for further pairs, which would otherwise propose the same
        // ones again.
        tried.insert(next.begin(), next.end());
        next.clear();
        // Without guidance by positions there is a single round, and `next` stays empty.
        if (job.settings.pairMatchingType == Facade::GPS_GUIDED) {
            next = listFurtherPairs(job, tried, budget);
        }
    }
    // Needs the final accepted and tried pairs, so it comes after the loop.
    const std::vector<ImagePair> remaining = listPairsAcrossHeights(
        accepted, tried, findCameraPlaces(job.results.images.records, job.getGeodesy()),
        job.getFrame());
    if (!remaining.empty()) {
        matchEach(job, remaining, progress,
                  [&](ImagePair pair) { return matchAcrossHeights(job, pair); });
        if (job.context.isAborted()) return Facade::SUCCESS;
    }
    job.context.setProgress(1);
    // The tracks depend on the order of the pairs, so that must not depend on which were tried
    // first.
    std::ranges::sort(accepted, {},
                      [](const MatchedPair& pair) { return ImagePair(pair.first, pair.second); });
    const StageLog log{job.context, "matchSpecifiedPairs"};
    log.info(formatText("Connectivity graph has %zu nodes, %zu edges.", job.results.keys.size(),
                        accepted.size()));
    log.info(formatText("Successfully matched %zu image pairs out of %zu tried", accepted.size(),
                        tried.size()));
    return Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
