/*
 * Folds one point into another: the source's 2D tracks and target track rows pass to the target,
 * and the source then leaves the point table. MergePoints checks both ids before it changes a row.
 * Where both points hold a row for the same place, the target keeps its own, except that a
 * detected marker of the source can displace a predicted one in the 2D tracks.
 */
#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

/// A marker that a detector found is worth more than one predicted from its appearance.
bool Outranks(const VDataManager& manager, const TImageId& image, Point2DIndex challenger,
              Point2DIndex holder) {
    VBlob_V3 challenging;
    VBlob_V3 held;
    // A blob that cannot be read makes this false, so the holder keeps its place.
    return manager.GetDetection(image.Frame, image.Sensor, challenger, challenging) &&
           manager.GetDetection(image.Frame, image.Sensor, holder, held) &&
           challenging.IsDetected() && held.IsAppearancePredicted();
}

void MoveTracks(VDataManager& manager, PointId source, PointId target) {
    TTrackDataTable& table = manager.GetDatabase()->GetTrackData();
    std::map<TImageId, Point2DIndex> tracks;
    manager.GetTrackDataForPoint(source, tracks);
    // The indices live on in `tracks`, so the source's rows can go before the target's are
    // written.
    for (const auto& [image, index] : tracks) table.remove({image, source});

    for (const auto& [image, index] : tracks) {
        if (const Point2DIndex* held = FindValue(table, {image, target})) {
            // If the source has detection 7 and the target 3 in one image, 7 replaces 3 only when
            // 7 was detected and 3 predicted. Otherwise 3 stays and the source's track is dropped.
            if (!Outranks(manager, image, index, *held)) continue;
            table.remove({image, target});
        }
        table.add({image, target}, index);
    }
}

/// For the tables keyed by point, sensor and frame. They refuse a row that the target has already.
template <class Table>
void MoveTargetTrackRows(Table& table, PointId source, PointId target) {
    std::vector<typename Table::value_type> moved;
    for (const auto& row : RowsWith<tdb::first>(table, source)) moved.push_back(row);
    for (const auto& row : moved) table.add({target, row.second(), row.third()}, row.value);
    // Refused rows are removed too, so nothing stays under the source.
    for (const auto& row : moved) table.remove(row.key);
}

}  // namespace

bool VDataManager::MergePoints(PointId source, PointId target) {
    if (IsHeadBarPoint(source)) {
        VANTRACE_ERROR("Fenra", "Cannot merge a headbar point into another point");
        return false;
    }
    if (source == target) {
        VANTRACE_ERROR("Fenra", "Cannot merge a point into itself");
        return false;
    }
    if (!IsValidPointId(source) || !IsValidPointId(target)) {
        VANTRACE_ERROR("Fenra", "Cannot merge point %d into %d: both must exist", source, target);
        return false;
    }
    MoveTracks(*this, source, target);
    MoveTargetTrackRows(m_Database->GetTargetTrackKeys(), source, target);
    MoveTargetTrackRows(m_Database->GetTargetTrackScores(), source, target);
    m_Database->GetPoints().remove(source);
    return true;
}

}  // namespace Fenra
