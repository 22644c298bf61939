#include <Eigen/LU>
#include <limits>
#include <utility>

#include "core/src/vision/mosaic/video/layout/GeoregisteredFit.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/layout/Straightening.h"
#include "core/src/vision/mosaic/video/layout/VLayoutAlgo.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"

namespace Tarrow {
namespace {

constexpr int kMostDirections = 5;
/// A group whose scale distortion is this high does not fit one plane.
constexpr double kTolerableCost = 0.5;

using Directions = std::vector<tnl_vector_3>;

/// The optical axes in the camera of the first frame, with the frames' width for a focal length.
Directions viewingDirections(const Homographies& set, const AreaRect& area) {
    const Homography K =
        scaleAndShift(area.width, area.x + area.width / 2, area.y + area.height / 2);
    Directions directions;
    for (const Homography& H : set) {
        // H and -H are one map, but would look in opposite directions.
        const double sign = H.determinant() < 0 ? -1 : 1;
        directions.push_back((sign * K.inverse() * H * K.col(2)).normalized());
    }
    return directions;
}

int nearestCentre(const tnl_vector_3& direction, const Directions& centres) {
    int nearest = 0;
    double largest = -1;
    for (int c = 0; c < std::ssize(centres); ++c) {
        const double cosine = direction.dot(centres[c]);
        if (!(cosine > largest)) continue;
        largest = cosine;
        nearest = c;
    }
    return nearest;
}

/// K-means on the sphere, for `k` >= 2. Gives the cluster of each direction.
std::vector<int> cluster(const Directions& directions, int k) {
    constexpr int kRounds = 10;
    const int count = static_cast<int>(directions.size());
    Directions centres;
    for (int c = 0; c < k; ++c) {
        centres.push_back(directions[std::min(count / (k - 1) * c, count - 1)]);
    }

    std::vector<int> labels(count);
    for (int round = 0; round < kRounds; ++round) {
        Directions sums(k, tnl_vector_3::Zero());
        for (int i = 0; i < count; ++i) {
            labels[i] = nearestCentre(directions[i], centres);
            sums[labels[i]] += directions[i];
        }
        // A centre without members becomes NaN, and gains none again.
        for (int c = 0; c < k; ++c) centres[c] = sums[c] / sums[c].norm();
    }
    return labels;
}

/// Groups by direction, of which each holds together: by way of any registrations, no gap between
/// its frames has two frames of new ground. Errors that add up along a flight look like a turning
/// view, and would lay distant ground on top of each other. A direction without frames gives an
/// empty group, which fits no plane, so that more directions are tried.
std::vector<PlacedFrames> divide(const PlacedFrames& frames, const std::vector<MeasuredPair>& pairs,
                                 const Directions& directions, const FrameRect& rect, int k) {
    if (k == 1) return {frames};
    constexpr double kNear = 1;  // frame of new ground: half a gap
    const std::vector<int> labels = cluster(directions, k);
    const int count = static_cast<int>(labels.size());
    std::vector<PlacedFrames> groups;
    for (int label = 0; label < k; ++label) {
        MatchGraph around, joined;  // with the frames' numbers for timestamps
        for (int i = 0; i < count; ++i) {
            around.AddVertex(i);
            // Splitting loses a vertex that has no edge.
            if (labels[i] == label) joined.AddEdge(i, i, Homography::Identity());
        }
        // One more stands for all frames of that direction, whose ways stay 0. Without any, all do.
        const int all = around.AddVertex(count);
        for (const auto& [a, b, aToB] : pairs) {
            around.AddEdge(labels[a] == label ? all : a, labels[b] == label ? all : b, aToB);
        }
        std::vector<double> ways;
        around.ComputeOverlapDistances(ways, rect, all);
        for (const auto& [a, b, aToB] : pairs) {
            if (ways[a] < kNear && ways[b] < kNear) joined.AddEdge(a, b, aToB);
        }
        std::vector<MatchGraph> parts;
        joined.SplitConnectedComponents(parts);
        for (const MatchGraph& part : parts) {
            groups.emplace_back();
            for (const Ticks i : part.GetTimestamps()) {
                if (labels[i] != label) continue;
                groups.back().add(frames.timestamps[i], frames.homographies[i]);
            }
        }
    }
    return groups;
}

/// The most frames that fit the plane of one of them, and the others.
std::array<PlacedFrames, 2> splitByHorizon(const PlacedFrames& group, const FrameRect& rect) {
    std::array<PlacedFrames, 2> best;
    for (const Homography& reference : group.homographies) {
        const Homography intoPlane = reference.inverse();
        std::array<PlacedFrames, 2> parts;
        for (std::size_t i = 0; i < group.timestamps.size(); ++i) {
            const Homography& H = group.homographies[i];
            parts[CrossesHorizon(intoPlane * H, rect)].add(group.timestamps[i], H);
        }
        if (parts[0].timestamps.size() > best[0].timestamps.size()) best = std::move(parts);
    }
    return best;
}

/// The fewest groups that each fit a plane, expressed in their reference frames.
std::vector<PlacedFrames> splitByViewingDirection(const PlacedFrames& frames,
                                                  const std::vector<MeasuredPair>& pairs,
                                                  const AreaRect& area) {
    const Directions directions = viewingDirections(frames.homographies, area);
    const FrameRect rect = toFrameRect(area);
    for (int k = 1;; ++k) {
        std::vector<PlacedFrames> groups = divide(frames, pairs, directions, rect, k), accepted;
        double worst = 0;
        for (std::size_t g = 0; g < groups.size(); ++g) {
            PlacedFrames group = std::move(groups[g]);
            int reference = 0;
            double cost = 0;
            if (ChooseReferenceFrame(rect, reference, cost, group.homographies)) {
                accepted.push_back(std::move(group));
            } else if (k == kMostDirections) {
                for (PlacedFrames& part : splitByHorizon(group, rect)) {
                    const bool isSmaller = part.timestamps.size() < group.timestamps.size();
                    if (isSmaller) groups.push_back(std::move(part));
                }
            }
            worst = std::max(worst, cost);
        }
        if (k == kMostDirections || worst < kTolerableCost) return accepted;
    }
}

class VLayoutAlgoPlanar final : public VLayoutAlgo<ILayoutAlgoPlanar> {
public:
    VLayoutAlgoPlanar() : VLayoutAlgo("LayoutAlgoPlanar: ") {}

private:
    /// Between where frames are placed and where the registrations say: the largest squared
    /// distance of a corner, in pixels of a frame. A mean would hide the few that close a loop.
    double disagreement(const Homographies& placed, const std::vector<MeasuredPair>& pairs) const {
        double worst = 0;
        for (const auto& [a, b, aToB] : pairs) {
            const auto is = MappedFrame(placed[b].inverse() * placed[a], frameRect()).corners();
            const auto shouldBe = MappedFrame(aToB, frameRect()).corners();
            for (std::size_t i = 0; i < is.size(); ++i) {
                worst = std::max(worst, (is[i] - shouldBe[i]).squaredNorm());
            }
        }
        return worst;
    }

    /// The chains from the first frame have drifted apart where they meet again. This fits all
    /// registrations at once, and holds on to the chains just enough to keep the mosaic in place.
    void spreadDrift(const MatchGraph& segment, PlacedFrames& frames) const {
        constexpr double kTolerable = 1;                                // square pixels
        if (segment.GetEdgeCount() < segment.GetVertexCount()) return;  // no loop is closed
        const std::vector<MeasuredPair> pairs = pairsOf(segment);
        const Homographies chained = frames.homographies;
        const bool isFromAbove = isSeenFromAbove(pairs);
        if (isFromAbove) {
            chainSimilarities(segment, pairs, frames.homographies);
        } else if (crossesHorizon(frames)) {
            return;
        }
        const double trustInRegistrations = isFromAbove ? 0.999 : 0.9999;
        // One fit does not carry a correction through thousands of frames.
        double before = std::numeric_limits<double>::infinity(), now = before;
        do {
            if (isFromAbove) {
                for (Homography& H : frames.homographies) H = nearestSimilarity(H);
            }
            FitKeyFrameHomographies(frames.homographies, pairs, frameRect(), trustInRegistrations);
            before = std::exchange(now, disagreement(frames.homographies, pairs));
        } while (now > kTolerable && now < before / 2);
        // A look around from one place passes for a view from above, too.
        if (isFromAbove && disagreement(chained, pairs) < now) frames.homographies = chained;
    }

    /// In chains of homographies, the errors of frames from above would grow into slants.
    void chainSimilarities(const MatchGraph& segment, const std::vector<MeasuredPair>& pairs,
                           Homographies& intoFirst) const {
        MatchGraph similar;
        for (const Ticks timestamp : segment.GetTimestamps()) similar.AddVertex(timestamp);
        for (const auto& [a, b, aToB] : pairs) {
            similar.AddEdge(segment.GetVertexTimestamp(a), segment.GetVertexTimestamp(b),
                            nearestSimilarity(aToB));
        }
        similar.ChainHomographies(intoFirst, 0);
    }

    static std::vector<MeasuredPair> pairsOf(const MatchGraph& segment) {
        std::vector<MeasuredPair> pairs(segment.GetEdgeCount());
        for (int i = 0; i < segment.GetEdgeCount(); ++i) {
            segment.GetEdge(i, pairs[i].a, pairs[i].b, pairs[i].aToB);
        }
        return pairs;
    }

    Homography nearestSimilarity(const Homography& H) const {
        std::vector<tnl_vector_3> from, to;
        for (const auto& p : MappedFrame(Homography::Identity(), frameRect()).corners()) {
            from.push_back(tmv_homogenize(p));
            to.push_back(tmv_homogenize(tmv_transfer(H, p)));
        }
        Homography similarity = H;
        tmv_S_from_matches(from, to, similarity);
        return normalised(similarity);
    }

    /// Such frames differ by similarities, but for the sway of the camera.
    bool isSeenFromAbove(const std::vector<MeasuredPair>& pairs) const {
        constexpr double kMostSway = 0.02;  // of the frame's width
        double sum = 0;
        for (const auto& [a, b, aToB] : pairs) {
            const auto is = MappedFrame(aToB, frameRect()).corners();
            const auto similar = MappedFrame(nearestSimilarity(aToB), frameRect()).corners();
            for (std::size_t i = 0; i < is.size(); ++i) sum += (is[i] - similar[i]).squaredNorm();
        }
        return std::sqrt(sum / (4 * pairs.size())) < kMostSway * frameRect().width();
    }

    /// Through a lens that distorts, frames may shrink along the way until their places are lost to
    /// rounding. Without that, none comes near this limit, however far away.
    static bool isLost(const Homography& intoFirst) {
        return std::abs(intoFirst.determinant()) < 1e-25;
    }

    /// Each begins anew, in the plane of its own first frame.
    EResult layOutHalves(const MatchGraph& segment, int index, int count) {
        VTrackingData halves[2];
        const int middle = segment.GetVertexCount() / 2;
        for (const auto& [a, b, aToB] : pairsOf(segment)) {
            if ((a < middle) != (b < middle)) continue;
            halves[a < middle ? 0 : 1].add(segment.GetVertexTimestamp(a),
                                           segment.GetVertexTimestamp(b), aToB);
        }
        for (const VTrackingData& half : halves) {
            for (const MatchGraph& part : SplitIntoSegments(half)) {
                if (const EResult result = layOut(part, index, count)) return result;
            }
        }
        return ESuccess;
    }

    EResult layOut(const MatchGraph& segment, int index, int count) override {
        constexpr int kShortWay = 20;  // registrations: no real lens loses a frame so soon
        PlacedFrames frames{segment.GetTimestamps()};
        segment.ChainHomographies(frames.homographies, 0);
        if (segment.GetEdgeCount() > kShortWay &&
            std::ranges::any_of(frames.homographies, isLost)) {
            return layOutHalves(segment, index, count);
        }
        spreadDrift(segment, frames);
        std::size_t left = frames.timestamps.size();
        for (PlacedFrames& group :
             splitByViewingDirection(frames, pairsOf(segment), activeArea())) {
            if (takeAbort()) return EAborted;
            RectifyByVirtualRotation(frameRect(), group.homographies);
            if (crossesHorizon(group)) continue;
            MinimiseMosaicHeight(frameRect(), group.homographies);
            _layoutSet.add(makeLayout(group));
            left -= group.timestamps.size();
        }
        if (left > 0) log() << "Left out " << left << " key frames, which fit no plane\n";
        return ESuccess;
    }
};

}  // namespace

ILayoutAlgoPlanar* createLayoutAlgoPlanar() {
    return newOrNull<VLayoutAlgoPlanar>();
}

}  // namespace Tarrow
