/*
 * Predicts where a point should be in a frame from how its neighbours moved since a frame in which
 * it was measured. FindReference picks that frame and obtains the moves of all points between the
 * two, GatherCorrespondences selects the nearest ones, and a thin-plate spline carries the old
 * position along. The robust variant does this for random subsets and takes medians, and the batch
 * variant spreads the splines over threads. Searches and moves are remembered between calls; the
 * moves are dropped as soon as a change count of the project differs.
 */
#include "capture/tracking/reconstruction/TPSPredictor.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <numeric>

#include "capture/data/DataManager.h"
#include "capture/utils/ThreadRandom.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// In space the affine part of a thin-plate spline has four unknowns per axis, which fewer
// neighbours cannot determine.
constexpr std::size_t kLeastNeighbours = 4;
// The calling thread works too, so four threads share a batch.
constexpr int kHelperThreads = 3;

// Keeps predictions from being built on earlier predictions, and one infinite or undefined
// coordinate from spoiling a whole spline.
bool IsMeasured(const VPoint3DData& data) {
    return data.Type != kPredictedPointType &&
           std::ranges::all_of(data.Point, [](double value) { return std::isfinite(value); });
}

}  // namespace

double Median(std::vector<double> values) {
    if (values.empty()) return std::numeric_limits<double>::quiet_NaN();
    // A plain `<` is no valid order for sorting once a NaN is among the values; the total order
    // is.
    std::ranges::sort(values, [](double a, double b) { return std::strong_order(a, b) < 0; });
    // An odd count makes both indices the same. Four values 1, 3, 4 and 10 use indices 1 and 2 and
    // give 3.5.
    return std::midpoint(values[(values.size() - 1) / 2], values[values.size() / 2]);
}

// Reservoir sampling: draws distinct indices below `n` in one pass. For k = 2 and n = 3 it starts
// with 0 and 1; index 2 then draws a slot from 0 to 2 and replaces an entry for 0 or 1. With k >=
// n all indices are returned and nothing is drawn.
std::vector<std::size_t> ChooseRandomSubset(std::size_t k, std::size_t n) {
    std::vector<std::size_t> reservoir(std::min(k, n));
    std::iota(reservoir.begin(), reservoir.end(), 0);
    std::uniform_int_distribution<std::size_t> draw(0, 32767);
    for (std::size_t candidate = k; candidate < n; ++candidate) {
        const std::size_t slot = draw(GetThreadRandomEngine()) % (candidate + 1);
        if (slot < k) reservoir[slot] = candidate;
    }
    return reservoir;
}

VTPSPredictor::VTPSPredictor(std::shared_ptr<VDataManager> i_DataManager)
    : m_DataManager(std::move(i_DataManager)),
      m_MapSensorDistorsion(
          ReadSensorLenses(*m_DataManager, [] { VANTRACE_ERROR("Fenra", kMissingLensMessage); })) {}

bool VTPSPredictor::Predict3D(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                              std::size_t i_FrameLocalIndex, TVector3& o_Position,
                              FrameId& o_ReferenceFrame, int i_NumPointsToUse, bool i_SameKind) {
    if (!VANTRACE_CHECK(i_FrameLocalIndex < i_LocalFrameOrdering.size())) return false;
    const auto reference = FindReference(i_Point, i_LocalFrameOrdering, i_FrameLocalIndex);
    if (!reference) return false;
    o_ReferenceFrame = reference->m_Frame;
    // Too few neighbours are no failure: the position is then that of the reference frame,
    // unchanged.
    o_Position = Predict(GatherCorrespondences(*reference, i_NumPointsToUse, i_SameKind));
    return true;
}

bool VTPSPredictor::Predict3DRansac(PointId i_Point,
                                    const std::vector<FrameId>& i_LocalFrameOrdering,
                                    std::size_t i_FrameLocalIndex, TVector3& o_Position,
                                    FrameId& o_ReferenceFrame, int i_NumPointsToUse,
                                    int i_NumRANSACs, int i_NumRANSACPointsToUse, int i_Seed,
                                    bool i_SameKind) {
    // Without a round there would be no values, and the medians would be NaN.
    if (!VANTRACE_CHECK(i_NumRANSACs > 0)) return false;
    VANTRACE_CHECK(i_NumRANSACPointsToUse <= i_NumPointsToUse);
    if (!VANTRACE_CHECK(i_FrameLocalIndex < i_LocalFrameOrdering.size())) return false;
    // Reseeding makes the same call choose the same subsets again. It also restarts the engine for
    // other users on this thread; -1 leaves it running.
    if (i_Seed != -1) GetThreadRandomEngine().seed(static_cast<std::uint32_t>(i_Seed));

    const auto reference = FindReference(i_Point, i_LocalFrameOrdering, i_FrameLocalIndex);
    if (!reference) return false;

    const auto [frame, position, neighbours] =
        GatherCorrespondences(*reference, i_NumPointsToUse, i_SameKind);
    o_ReferenceFrame = frame;
    o_Position = position;
    if (neighbours.size() < kLeastNeighbours) return true;

    // A negative size stands for all neighbours, which makes the rounds alike.
    const std::size_t subsetSize =
        i_NumRANSACPointsToUse < 0 ? neighbours.size() : i_NumRANSACPointsToUse;
    std::array<std::vector<double>, 3> coordinates;
    for (int round = 0; round < i_NumRANSACs; ++round) {
        std::vector<VCorrespondence> subset;
        for (const std::size_t i : ChooseRandomSubset(subsetSize, neighbours.size())) {
            subset.push_back(neighbours[i]);
        }
        const TVector3 warped = WarpByThinPlateSpline(subset, position);
        for (int axis = 0; axis < 3; ++axis) coordinates[axis].push_back(warped[axis]);
    }
    // The median is taken per axis, so a few subsets with a bad neighbour hardly shift it, and the
    // result need not equal that of a single round.
    std::ranges::transform(coordinates, o_Position.begin(), Median);
    return true;
}

bool VTPSPredictor::Predict2D(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                              std::size_t i_FrameLocalIndex, SensorId i_Sensor,
                              TVector2& o_Position, FrameId& o_ReferenceFrame, int i_NumPointsToUse,
                              bool i_SameKind) {
    if (!VANTRACE_CHECK(i_FrameLocalIndex < i_LocalFrameOrdering.size())) return false;
    if (!VANTRACE_CHECK(m_MapSensorDistorsion.contains(i_Sensor))) return false;

    const FrameId frame = i_LocalFrameOrdering[i_FrameLocalIndex];
    TMatrix3x4 camera;
    TVector3 position;
    // The camera is asked for first, so no spline is computed for a frame that cannot be projected
    // into.
    if (!m_DataManager->GetCameraAt(i_Sensor, frame, GlobalStructureId, camera) ||
        !Predict3D(i_Point, i_LocalFrameOrdering, i_FrameLocalIndex, position, o_ReferenceFrame,
                   i_NumPointsToUse, i_SameKind)) {
        return false;
    }
    o_Position = ProjectToImage(camera, m_MapSensorDistorsion.at(i_Sensor), position);
    return true;
}

std::map<PointId, TVector3> VTPSPredictor::Predict3D(
    const std::vector<PointId>& i_Points, const std::vector<FrameId>& i_LocalFrameOrdering,
    std::size_t i_FrameLocalIndex, int i_NumPointsToUse, bool i_SameKind) {
    std::vector<VReference> references;
    // References are looked up on the calling thread because this changes the remembered searches
    // and moves. The threads below then merely read them. A point without a reference is missing
    // from the result.
    for (const PointId point : i_Points) {
        const auto found = FindReference(point, i_LocalFrameOrdering, i_FrameLocalIndex);
        if (found) references.push_back(*found);
    }

    // Sized in advance, so each thread writes to its own slot and nothing is reallocated
    // meanwhile.
    std::vector<TVector3> positions(references.size());
    std::atomic<std::size_t> next = 0;
    const auto work = [&] {
        // The atomic counter hands out each index once, and a thread that finishes early simply
        // takes the next.
        for (std::size_t i; (i = next++) < references.size();) {
            positions[i] =
                Predict(GatherCorrespondences(references[i], i_NumPointsToUse, i_SameKind));
        }
    };
    if (!m_Threads) m_Threads = std::make_unique<UtilsThreading::VThreadPool>(kHelperThreads);
    for (int i = 0; i < kHelperThreads; ++i) m_Threads->Post(work);
    work();
    // `work` refers to local variables, so no helper may still be running it when this function
    // goes on.
    m_Threads->WaitUntilIdle();

    std::map<PointId, TVector3> predicted;
    for (std::size_t i = 0; i < references.size(); ++i) {
        predicted[references[i].m_Point] = positions[i];
    }
    return predicted;
}

std::optional<VTPSPredictor::VReference> VTPSPredictor::FindReference(
    PointId point, const std::vector<FrameId>& frames, std::size_t index) {
    // A buffer for the search: it holds whatever frame `isMeasured` looked at last.
    VPoint3DData data;
    const auto isMeasured = [&](std::size_t i) {
        return m_DataManager->GetPoint3DData(GlobalStructureId, frames[i], point, data) &&
               IsMeasured(data);
    };
    // Earlier frames take precedence over nearer later ones. For index 10 and a point measured at
    // 4 and 11, the reference is 4.
    auto found = m_Sightings.FindEarlier(point, index, isMeasured);
    if (!found) found = m_Sightings.FindLater(point, index, frames.size(), isMeasured);
    // Asked again because a remembered search may not have read the frame at all. This fills
    // `data` from the frame found and refuses one in which the point is no longer measured.
    if (!found || !isMeasured(*found)) return std::nullopt;

    // Must come before MovesBetween, which would otherwise return moves from before the last
    // change.
    DropStaleMoves();
    const FrameId frame = frames[*found];
    return VReference{.m_Point = point,
                      .m_IsHeadBar = m_DataManager->IsHeadBarPoint(point),
                      .m_Frame = frame,
                      .m_Position = data.Point,
                      .m_Moves = MovesBetween(frame, frames[index])};
}

VTPSPredictor::VNeighbourhood VTPSPredictor::GatherCorrespondences(const VReference& reference,
                                                                   int maxCount, bool sameKind) {
    std::vector<std::pair<double, const VMove*>> neighbours;
    neighbours.reserve(reference.m_Moves.size());
    for (const VMove& move : reference.m_Moves) {
        // The point's own move ends at the very position that is being tested and would pull the
        // prediction towards it.
        if (move.m_Id == reference.m_Point) continue;
        if (sameKind && move.m_IsHeadBar != reference.m_IsHeadBar) continue;
        // Nearness is judged in the reference frame, where the point's position is known, not in
        // the frame to predict.
        neighbours.emplace_back(Distance(move.m_Positions.m_Source, reference.m_Position), &move);
    }
    // With 200 moves and a maximum of 30, just the nearest 30 are sorted to the front and kept. A
    // negative maximum keeps all, in no order of distance.
    if (maxCount >= 0 && std::ssize(neighbours) > maxCount) {
        std::ranges::partial_sort(neighbours, neighbours.begin() + maxCount);
        neighbours.resize(maxCount);
    }
    VNeighbourhood found{reference.m_Frame, reference.m_Position, {}};
    found.m_Correspondences.reserve(neighbours.size());
    for (const auto& [distance, move] : neighbours) {
        found.m_Correspondences.push_back(move->m_Positions);
    }
    return found;
}

TVector3 VTPSPredictor::Predict(const VNeighbourhood& neighbourhood) {
    const auto& [frame, position, neighbours] = neighbourhood;
    return neighbours.size() < kLeastNeighbours ? position
                                                : WarpByThinPlateSpline(neighbours, position);
}

// Computed once per pair of frames and then shared by all points with the same reference frame.
const std::vector<VTPSPredictor::VMove>& VTPSPredictor::MovesBetween(FrameId from, FrameId to) {
    const auto [entry, isNew] = m_Moves.try_emplace({from, to});
    if (isNew) {
        std::map<PointId, VPoint3DData> before, now;
        // Head-bar points are included for both kinds of request; GatherCorrespondences filters
        // them, so one entry serves either.
        m_DataManager->GetPoints3DForFrame(GlobalStructureId, from, before, /*withHeadBar=*/true);
        m_DataManager->GetPoints3DForFrame(GlobalStructureId, to, now, /*withHeadBar=*/true);
        for (const auto& [id, source] : before) {
            const auto found = now.find(id);
            // A move needs a measured position at both ends.
            if (found == now.end() || !IsMeasured(source) || !IsMeasured(found->second)) continue;
            entry->second.push_back(
                {id, m_DataManager->IsHeadBarPoint(id), {source.Point, found->second.Point}});
        }
    }
    return entry->second;
}

void VTPSPredictor::DropStaleMoves() {
    const VDataManager& project = *m_DataManager;
    TChangeCounts counts{project.GetPoints3DChangeCount(), project.GetHeadBarPointsChangeCount(),
                         project.GetPointsChangeCount(), project.GetTransformDataChangeCount(),
                         project.GetMotionGroupTransformsChangeCount()};
    // One differing count is enough to drop all moves, including pairs of frames that did not
    // change. Removing a link's position thus makes the next prediction gather its moves anew.
    if (counts == m_ChangeCounts) return;
    m_ChangeCounts = std::move(counts);
    m_Moves.clear();
}

}  // namespace Fenra
