/*
 * Reads and writes the solved 3D positions, one row for each frame, structure and point. Headbar
 * points take another path: their single position lies in the headbar table, and GetPoint3DData
 * places it for the frame on each read. Coverage, segments and timely metrics look at the global
 * structure alone.
 */
#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

bool VDataManager::HasPoint3D(StructureId structure, FrameId frame, PointId point) const {
    // The table's key puts the frame first, while the methods here take the structure first.
    return m_Database->GetPoints3D().has_key({frame, structure, point});
}

bool VDataManager::HasPoint3DOrHeadBar(StructureId structure, FrameId frame, PointId point) const {
    return IsHeadBarPoint(point) || HasPoint3D(structure, frame, point);
}

bool VDataManager::GetPoint3D(StructureId structure, FrameId frame, PointId point,
                              TVector3& position) const {
    VPoint3DData data;
    // On failure `position` keeps what the caller had in it.
    if (!GetPoint3DData(structure, frame, point, data)) return false;
    position = data.Point;
    return true;
}

bool VDataManager::GetPoint3DData(StructureId structure, FrameId frame, PointId point,
                                  VPoint3DData& data) const {
    constexpr std::int32_t kHeadBarType = 3;
    const TVector3* rest = FindValue(m_Database->GetHeadBarPoints(), point);
    // The headbar table is asked first, so a row in the 3D table under a headbar point's id would
    // not be read here.
    if (!rest) return m_Database->GetPoints3D().get({frame, structure, point}, data);
    data.Point = PlaceHeadBarPoint(structure, frame, point, *rest);
    data.Type = kHeadBarType;
    return true;
}

bool VDataManager::AddPoint3D(StructureId structure, FrameId frame, PointId point,
                              const VPoint3DData& data) {
    // Adding and editing are kept apart: this refuses a row that exists, and EditPoint3D one that
    // does not. Both look only at the 3D table, not at the headbar.
    if (HasPoint3D(structure, frame, point)) {
        VANTRACE_ERROR("Fenra", "Point %d already exists in frame %d", point, frame);
        return false;
    }
    return m_Database->GetPoints3D().add({frame, structure, point}, data);
}

bool VDataManager::EditPoint3D(StructureId structure, FrameId frame, PointId point,
                               const VPoint3DData& data) {
    if (!HasPoint3D(structure, frame, point)) {
        VANTRACE_ERROR("Fenra", "Point %d does not exist in frame %d", point, frame);
        return false;
    }
    return m_Database->GetPoints3D().edit({frame, structure, point}, data);
}

bool VDataManager::RemovePoint3D(StructureId structure, FrameId frame, PointId point) {
    // A missing row is an ordinary case here, so the table is told not to report it.
    return m_Database->GetPoints3D().remove({frame, structure, point}, /*report=*/false);
}

bool VDataManager::SetPoint3D(StructureId structure, FrameId frame, PointId point,
                              const TVector3& position) {
    // This changes the one stored position, before placement, and so moves the point in every
    // frame and structure.
    if (IsHeadBarPoint(point)) return m_Database->GetHeadBarPoints().edit(point, position);

    TPoints3DTable& table = m_Database->GetPoints3D();
    VPoint3DData data;
    // The whole row is read first so that the edit keeps its other fields, such as the type and
    // the timely metrics.
    if (!table.get({frame, structure, point}, data)) return false;
    data.Point = position;
    return table.edit({frame, structure, point}, data);
}

std::vector<TPoints3DTable::value_type> VDataManager::GetPoints3DDataForFrame(
    FrameId frame, StructureId structure) const {
    std::vector<TPoints3DTable::value_type> rows;
    for (const auto& row : RowsWith<tdb::first>(m_Database->GetPoints3D(), frame)) {
        if (row.second() == structure) rows.push_back(row);
    }
    return rows;
}

bool VDataManager::GetTimelyMetrics(PointId point, FrameId frame, VTimelyMetrics& metrics) const {
    const VPoint3DData* data =
        FindValue(m_Database->GetPoints3D(), {frame, GlobalStructureId, point});
    if (data) metrics = data->TimelyMetrics;
    return data != nullptr;
}

double VDataManager::GetPoint3DCoverage(PointId point) const {
    double solved = 0;
    for (const auto& row : RowsWith<tdb::third>(m_Database->GetPoints3D(), point)) {
        // A frame may hold the point once for each structure, so only the global rows count. With
        // 50 of them in 200 frames the coverage is 0.25.
        if (row.second() == GlobalStructureId) ++solved;
    }
    return solved / static_cast<double>(GetFrameCount());
}

std::vector<std::map<FrameId, TVector3>> VDataManager::GetPoint3DSegments(PointId point) const {
    std::vector<std::map<FrameId, TVector3>> segments;
    bool inSegment = false;
    for (const FrameId frame : Sequence()) {
        TVector3 position;
        const bool found = GetPoint3D(GlobalStructureId, frame, point, position);
        if (found) {
            // A gap ends a segment: a point stored in frames 0, 1, 2 and 4 gives {0, 1, 2} and
            // {4}. A position found without a row in the 3D table, as for a headbar point, starts
            // a segment of its own in each frame.
            if (!inSegment || !HasPoint3D(GlobalStructureId, frame, point)) segments.emplace_back();
            segments.back()[frame] = position;
        }
        inSegment = found;
    }
    return segments;
}

}  // namespace Fenra
