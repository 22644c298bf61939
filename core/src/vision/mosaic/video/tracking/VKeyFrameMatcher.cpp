/*
 * Links key frames that show the same ground although no short way joins them in the tracked
 * graph. The tracked links are copied into the result and split into segments, and each segment is
 * searched by itself for pairs whose predicted places overlap. A pair is accepted only after its
 * images have been matched and refined, and its edge then goes into both the segment and the
 * result. Since an edge can alter later predictions, passes over a segment repeat until one adds
 * nothing.
 */
#include <Eigen/LU>
#include <numeric>
#include <set>

#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/tracking/KeyFrameCache.h"
#include "core/src/vision/mosaic/video/tracking/VMatchingAlgo.h"
#include "libs/numerics/tnl_random.h"

namespace Tarrow {
namespace {

using NodePair = std::pair<int, int>;

/// A key frame that should show the same ground as another.
struct Candidate {
    int node;
    double overlap;
    Homography predicted;  ///< Into that other.
};

/// Those that overlap `home` although the graph knows no short way to them, the likeliest first.
std::vector<Candidate> findCandidates(const MatchGraph& segment, int home, const FrameRect& area) {
    constexpr double kLeastOverlap = 0.25;
    constexpr double kLeastDistance = 2;
    Homographies predicted;
    std::vector<double> distances;
    segment.ChainHomographies(predicted, home);
    segment.ComputeOverlapDistances(distances, area, home);

    std::vector<Candidate> candidates;
    for (int node = 0; node < segment.GetVertexCount(); ++node) {
        // Written as a negation so that a distance that is not a number is passed over too.
        if (!(distances[node] > kLeastDistance)) continue;
        const double overlap = FrameOverlap(predicted[node], area);
        if (overlap > kLeastOverlap) candidates.push_back({node, overlap, predicted[node]});
    }
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::overlap);
    return candidates;
}

/// Shuffled, so that new edges spread over the segment. The first node stays first.
std::vector<int> visitOrder(int count, tnl_sample_uniform& random) {
    std::vector<int> order(count);
    std::iota(order.begin(), order.end(), 0);
    for (int i = 1; i < count; ++i) {
        // Swaps place i with one from 1 to i, never with place 0. For i = 3 a draw of 2.6 gives 1
        // + 2 = 3; a draw of 3 would give 4, beyond the part shuffled so far, and is held at 3.
        std::swap(order[i], order[std::min(1 + static_cast<int>(random(0, i)), i)]);
    }
    return order;
}

class VKeyFrameMatcher final : public VMatchingAlgo<IKeyFrameMatcher> {
public:
    VKeyFrameMatcher() : VMatchingAlgo("KeyFrameMatcher: ") {}

    void setTrackingData(const ITrackingData* data) override { _trackingData.assign(data); }
    const ITrackingData* getMatchingData() const override { return &_matchingData; }

private:
    /// What one run remembers.
    struct Search {
        KeyFrameCache frames;
        tnl_sample_uniform random{};
        std::vector<NodePair> added{};
        /// The predictions under which pairs of this segment failed, and would fail again.
        std::map<NodePair, Homography> failed{};
    };

    EResult execute() override {
        if (_trackingData.getCount() == 0) return fail("ERROR: No tracking data");
        if (const char* complaint = findMissingInput()) return fail(complaint);
        log() << "Overlay mask : ";
        logMaskAndArea();
        clearDebugDirectory();
        progress(0);
        if (takeAbort()) return EAborted;

        _matchingData = _trackingData;
        std::vector<MatchGraph> segments = SplitIntoSegments(_trackingData);
        Search search{{*_movieSource, _matching}};
        for (std::size_t k = 0; k < segments.size(); ++k) {
            if (const EResult result = closeLoops(segments[k], search)) return result;
            progress(static_cast<double>(k + 1) / segments.size());
        }

        log() << "Added " << search.added.size() << " match-graph edges between key-frames ";
        for (const auto& [home, other] : search.added) log() << '(' << home << ',' << other << ')';
        log() << '\n';
        return ESuccess;
    }

    EResult closeLoops(MatchGraph& segment, Search& search) {
        // Its keys are node numbers, which stand for other frames in the next segment.
        search.failed.clear();
        if (const EResult result = readAhead(segment, search.frames)) return result;

        const std::vector<int> order = visitOrder(segment.GetVertexCount(), search.random);
        // Goes on until a whole pass adds no edge, since a new edge may give pairs that failed a
        // better prediction. A segment without edges is not searched.
        for (int edges = 0; edges != segment.GetEdgeCount();) {
            edges = segment.GetEdgeCount();
            for (const int home : order) {
                if (const EResult result = addEdgeFrom(home, segment, search)) return result;
            }
        }
        return search.frames.isMaskTooSmall() ? fail(kMaskTooSmall) : ESuccess;
    }

    /// Reads the frames that will be wanted in the movie's order, which needs no seeking.
    EResult readAhead(const MatchGraph& segment, KeyFrameCache& frames) {
        std::set<Ticks> wanted;
        for (int home = 0; home < segment.GetVertexCount(); ++home) {
            if (takeAbort()) return EAborted;
            if (findCandidates(segment, home, _matching.activeArea).empty()) continue;
            wanted.insert(segment.GetVertexTimestamp(home));
        }
        frames.clear();
        for (const Ticks timestamp : wanted) {
            if (takeAbort()) return EAborted;
            // Called for its effect on the cache. Once that is full, the other frames are left
            // until `match` asks for them.
            if (!frames.isFull()) frames.get(timestamp);
        }
        return ESuccess;
    }

    /// To the first candidate that matches, if one does.
    EResult addEdgeFrom(int home, MatchGraph& segment, Search& search) {
        if (takeAbort()) return EAborted;
        const Ticks from = segment.GetVertexTimestamp(home);
        for (const auto& [node, _, predicted] :
             findCandidates(segment, home, _matching.activeArea)) {
            if (takeAbort()) return EAborted;
            // The prediction is noted before the attempt. If a pair fails under P, it is passed
            // over while P stands; once another edge changes the prediction to Q, the exchange
            // stores Q and the pair is tried again.
            const auto [attempt, isFirst] = search.failed.try_emplace({home, node}, predicted);
            if (!isFirst && std::exchange(attempt->second, predicted) == predicted) continue;

            const Ticks to = segment.GetVertexTimestamp(node);
            if (const auto H = match(from, to, predicted, search.frames)) {
                // The segment needs the edge for later predictions, the data for the result.
                segment.AddEdge(from, to, *H);
                _matchingData.add(from, to, *H);
                search.added.emplace_back(home, node);
                // The remaining predictions date from before this edge, so they are dropped and
                // worked out anew on the next visit.
                break;
            }
        }
        return ESuccess;
    }

    /// In pixels. A less certain pair would pull good ones apart.
    static constexpr double kMostUncertainty = 1;

    /// `predicted` maps the other way than the result, from `to` into `from`.
    std::optional<Homography> match(Ticks from, Ticks to, const Homography& predicted,
                                    KeyFrameCache& frames) const {
        const auto x = frames.get(from);
        const auto y = x ? frames.get(to) : std::nullopt;
        if (!y) return std::nullopt;
        // Warping `to` by the prediction lays it roughly over `from`, so the match needs no guess
        // and finds only what the prediction missed.
        const auto residual = _matching.MatchFrames(*x, _matching.WarpFrame(*y, predicted), {});
        if (!residual) return std::nullopt;
        // The residual leads from x to the warped y, and the inverse prediction from there to y
        // itself. The prediction is at full resolution, so it is first brought to that of the
        // prepared frames.
        const Homography H = rescaled(predicted, 1 / _matching.Scale()).inverse() * residual->H;
        const Registration refined = _matching.Refine(*x, *y, {H, residual->uncertainty});
        // With a scale of 4, an uncertainty of 0.25 gives 1 pixel and passes, while 0.3 gives 1.2
        // and does not. The negation also turns away a value that is not a number.
        if (!(refined.uncertainty * _matching.Scale() <= kMostUncertainty)) return std::nullopt;
        return normalised(rescaled(refined.H, _matching.Scale()));
    }

    VTrackingData _trackingData;
    VTrackingData _matchingData;
};

}  // namespace

IKeyFrameMatcher* createKeyFrameMatcher() {
    return newOrNull<VKeyFrameMatcher>();
}

}  // namespace Tarrow
