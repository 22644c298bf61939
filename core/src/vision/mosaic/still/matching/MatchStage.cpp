#include "core/src/vision/mosaic/still/matching/MatchStage.h"

#include <Eigen/LU>
#include <algorithm>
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
constexpr double kThresholdInWidths = 0.01;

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

/// The work on one pair of images, which goes through the cache.
class PairMatcher {
public:
    PairMatcher(const MosaicJob& job, ImagePair pair)
        : _job(job),
          _pair(pair),
          _a(loadFeatures(job, pair.first)),
          _b(loadFeatures(job, pair.second)) {}

    /// An image that cannot be read today may be tomorrow, so nothing is stored about it.
    bool hasFeatures() const { return !_a.empty() && !_b.empty(); }

    std::vector<Match> matchUnguided() const {
        const auto key = makePairKey(_job, "UnguidedMatches", _pair, kDescriptorRatio);
        if (const auto cached = load(key)) return cached->matches;
        const std::vector<Match> matches = matchFeaturesUnguided(_a, _b, kDescriptorRatio);
        if (std::ssize(matches) >= kFewestInliers) _job.cache.saveMatches(key, matches, 1);
        return matches;
    }

    /// Nothing unless the pair is accepted.
    std::optional<MatchedPair> match() const {
        if (!hasFeatures()) return {};
        const auto key =
            makePairKey(_job, "GuidedMatches", _pair, _job.settings.fixedRadialCoefficient);
        std::optional<ScoredMatches> guided = load(key);
        if (!guided) {
            guided = matchGuided();
            _job.cache.saveMatches(key, guided->matches, guided->score);
        }
        if (guided->matches.empty() || !(guided->score > _job.settings.minimumMatchesFraction)) {
            return {};
        }

        MatchedPair matched{_pair.first, _pair.second, {}, {}};
        for (const auto& [i, k] : guided->matches) {
            matched.firstPoints.push_back(positionOf(_a[i]));
            matched.secondPoints.push_back(positionOf(_b[k]));
        }
        return matched;
    }

private:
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

    ScoredMatches matchGuided() const {
        const std::vector<Match> unguided = matchUnguided();
        if (std::ssize(unguided) < kFewestInliers) return {};
        const auto [width, height] = _job.getFrame();
        FeatureList a = _a, b = _b;
        if (const double k = _job.settings.fixedRadialCoefficient; k != 0) {
            for (FeatureList* features : {&a, &b}) {
                correctRadialDistortion(*features, width, height, 1, k);
            }
        }
        const double threshold = kThresholdInWidths * width;
        auto [H, inliers] = fitPairHomography(a, b, unguided, threshold);
        if (std::ssize(inliers) < kFewestInliers) return {};

        const std::vector<Match> guided = matchFeaturesGuided(a, b, H, threshold);
        const int inOverlap =
            std::min(countSeenBy(_pair.second, a, H), countSeenBy(_pair.first, b, H.inverse()));
        if (inOverlap == 0 || std::ssize(guided) < kFewestInliers) return {};
        return {chooseKeptMatches(guided), static_cast<double>(guided.size()) / inOverlap};
    }

    /// How many features `H` maps into an image.
    int countSeenBy(int image, Features features, const tnl_matrix_3x3& H) const {
        const ImageSize size = _job.results.images.getSizeInFrame(image);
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
        std::ranges::stable_partition(matches, [&](const Match& match) {
            return std::ranges::count(outline, positionOf(_a[match.first])) > 0;
        });
        if (std::ssize(matches) > kMostKeptMatches) matches.resize(kMostKeptMatches);
        return matches;
    }

    const MosaicJob& _job;
    ImagePair _pair;
    FeatureList _a, _b;
};

int countUnguidedMatches(const MosaicJob& job, ImagePair pair) {
    const auto key = makePairKey(job, "NumUnguidedMatches", pair, kDescriptorRatio);
    int count = 0;
    if (job.cache.findMatchCount(key, count)) return count;
    const PairMatcher matcher(job, pair);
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

    const std::vector<ImagePair> all = listSequentialPairs(imageCount, imageCount);
    std::vector<int> counts(all.size());
    job.context.runJobs(all.size(),
                        [&](std::size_t i) { counts[i] = countUnguidedMatches(job, all[i]); });
    if (job.context.isAborted()) return Facade::SUCCESS;
    job.cache.saveMatchCounts();

    std::set<int> nodes;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (counts[i] < kFewestInliers) continue;
        pairs.push_back(all[i]);
        nodes.insert({all[i].first, all[i].second});
    }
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
    std::vector<ImagePair> pairs = listMissedPairs(accepted, tried, job.getFrame());
    if (!pairs.empty()) return pairs;
    const int imageCount = static_cast<int>(job.results.keys.size());
    pairs = listBridgingPairs(findFirstConnected(imageCount, accepted), tried,
                              job.settings.sequentialGapTolerance, budget);
    budget -= std::min(budget, pairs.size());
    return pairs;
}

}  // namespace

Result choosePairs(MosaicJob& job, std::vector<ImagePair>& pairs) {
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
    std::size_t budget = pairs.size();
    for (std::vector<ImagePair> next = pairs; !next.empty();) {
        std::vector<std::optional<MatchedPair>> outcomes(next.size());
        job.context.runJobs(
            next.size(), [&](std::size_t i) { outcomes[i] = PairMatcher(job, next[i]).match(); });
        if (job.context.isAborted()) return Facade::SUCCESS;
        for (std::optional<MatchedPair>& outcome : outcomes) {
            if (outcome) accepted.push_back(std::move(*outcome));
        }
        tried.insert(next.begin(), next.end());
        next.clear();
        if (job.settings.pairMatchingType == Facade::GPS_GUIDED) {
            next = listFurtherPairs(job, tried, budget);
        }
    }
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
