/*
 * Links points to the 2D detections that they follow. A track row maps an image, which is a frame
 * and a sensor, and a point to the index of a detection in that image. TracksOf serves the
 * questions about a single image, and ReadDetections combines it with the detection table to split
 * an image's detections into tracked and untracked ones.
 */
#include <algorithm>

#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"

namespace Fenra {
namespace {

/// The image's track data by ascending point.
tdb_range<TTrackDataTable::storage::iterator> TracksOf(const VDatabase& database,
                                                       const TImageId& image) {
    const auto& rows = database.GetTrackData().rows;
    // The table is sorted by image and then by point, so one image's rows lie side by side. The
    // default PointId serves as the upper end and has to sort after the ids in use, or the range
    // would stop early.
    return {rows.lower_bound({image, PointId(0)}), rows.upper_bound({image, PointId()})};
}

/// Replaces `detections` by the image's tracked ones, or by its others.
void ReadDetections(const VDatabase& database, const TImageId& image, bool areTracked,
                    TDetectionMap& detections) {
    std::vector<Point2DIndex> tracked;
    for (const auto& row : TracksOf(database, image)) tracked.push_back(row.value);
    // The rows come in order of point, not of detection, and the binary search below needs sorted
    // indices.
    std::ranges::sort(tracked);
    detections.clear();
    for (const auto& row : RowsWith<tdb::first>(database.GetDetections(), image)) {
        // With detections 1, 2 and 5, of which 2 and 5 are tracked, `areTracked` gives {2, 5} when
        // true and {1} when false.
        if (std::ranges::binary_search(tracked, row.second()) != areTracked) continue;
        detections.emplace_hint(detections.end(), row.second(), row.value);
    }
}

}  // namespace

bool VDataManager::HasTrackData(PointId point, FrameId frame, SensorId sensor) const {
    // Mind the order of arguments: some methods here take the frame before the sensor and others
    // the sensor first, while the key has the frame first.
    return m_Database->GetTrackData().has_key({{frame, sensor}, point});
}

bool VDataManager::GetTrackedPoint2DIndex(PointId point, FrameId frame, SensorId sensor,
                                          Point2DIndex& index) const {
    return m_Database->GetTrackData().get({{frame, sensor}, point}, index);
}

bool VDataManager::GetTrackedPosition2D(PointId point, SensorId sensor, FrameId frame,
                                        TVector2& position) const {
    VBlob_V3 blob;
    // `position` stays untouched when no tracked detection can be had.
    if (!GetTrackedDetection(point, sensor, blob, frame)) return false;
    position = blob.GetCentreD();
    return true;
}

bool VDataManager::SetTrackData(PointId point, FrameId frame, SensorId sensor, Point2DIndex index) {
    // This writes the row whether or not it exists; EditTrackData is for a row that is there
    // already.
    return m_Database->GetTrackData().add_or_edit({{frame, sensor}, point}, index);
}

bool VDataManager::EditTrackData(PointId point, FrameId frame, SensorId sensor,
                                 Point2DIndex index) {
    return m_Database->GetTrackData().edit({{frame, sensor}, point}, index);
}

bool VDataManager::RemoveTrackData(PointId point, SensorId sensor, FrameId frame) {
    // Removing a track that does not exist is not reported as an error.
    return m_Database->GetTrackData().remove({{frame, sensor}, point}, /*report=*/false);
}

bool VDataManager::IsDetectionTracked(FrameId frame, SensorId sensor, Point2DIndex index) const {
    PointId point;
    return FindPointOfDetection({frame, sensor}, index, point);
}

bool VDataManager::FindPointOfDetection(const TImageId& image, Point2DIndex index,
                                        PointId& point) const {
    for (const auto& row : TracksOf(*m_Database, image)) {
        // The index is the row's value and not part of its key, so the image's tracks are searched
        // one by one. If two points held the same detection, the lower point would be found.
        if (row.value == index) {
            point = row.second();
            return true;
        }
    }
    return false;
}

std::vector<PointId> VDataManager::GetTrackedPointIdsForImage(FrameId frame,
                                                              SensorId sensor) const {
    std::vector<PointId> points;
    GetTrackedPointIds(frame, sensor, points);
    return points;
}

std::vector<std::pair<PointId, Point2DIndex>> VDataManager::GetTrackDataListForImage(
    FrameId frame, SensorId sensor) const {
    std::vector<std::pair<PointId, Point2DIndex>> tracks;
    for (const auto& row : TracksOf(*m_Database, {frame, sensor})) {
        tracks.emplace_back(row.second(), row.value);
    }
    return tracks;
}

std::vector<PointId> VDataManager::GetPointIdsTrackedOnSensor(SensorId sensor) const {
    std::vector<PointId> points;
    for (const auto& row : m_Database->GetTrackData().rows) {
        // A row is kept for each frame, so a point tracked on this sensor in three frames appears
        // three times in the result. Callers that want distinct ids must remove the repeats.
        if (row.first().Sensor == sensor) points.push_back(row.second());
    }
    return points;
}

void VDataManager::GetTrackedDetections(FrameId frame, SensorId sensor,
                                        TDetectionMap& detections) const {
    ReadDetections(*m_Database, {frame, sensor}, /*areTracked=*/true, detections);
}

void VDataManager::GetUntrackedDetections(FrameId frame, SensorId sensor,
                                          TDetectionMap& detections) const {
    ReadDetections(*m_Database, {frame, sensor}, /*areTracked=*/false, detections);
}

double VDataManager::GetTrackCoverage(PointId point, SensorId sensor) const {
    double tracked = 0;
    for (const auto& row : RowsWith<tdb::second>(m_Database->GetTrackData(), point)) {
        // The rows of the point span all sensors, so the others are skipped. A point tracked in 30
        // of 120 frames on this sensor gives 0.25.
        if (row.first().Sensor == sensor) ++tracked;
    }
    return tracked / static_cast<double>(GetFrameCount());
}

}  // namespace Fenra
