/*
 * Answers lookups over the database's tables of track links, detections, 3-D points and poses,
 * without changing them. A track row ties an image and a point to a detection index, which
 * together with the image is the key of the detection, so finding a point's blob takes two steps.
 * Queries on one image, or on one point over the take, filter a `RowsWith` range, while the link
 * queries for a point in one frame hop through the sorted rows. Poses are reached from a point by
 * way of its motion group and that group's transform.
 */
#include "capture/data/DataManagerQueries.h"

#include <algorithm>

#include "capture/data/RowAccess.h"

namespace Fenra {
namespace {

using TTrackRow = TTrackDataTable::value_type;

/// The point's rows in one frame, by ascending sensor. It hops from image to image, since walking
/// the rows of the point would take the longer the longer the take is.
std::vector<const TTrackRow*> FindTracks(const TTrackDataTable& table, FrameId frame,
                                         PointId point) {
    constexpr std::size_t kUsualSensorCount = 4;
    std::vector<const TTrackRow*> found;
    found.reserve(kUsualSensorCount);

    const auto& rows = table.rows;
    // Rows sort by frame, then sensor, then point. For point 7, with points 3 and 9 on sensor 0
    // and points 5 and 7 on sensor 2, the search lands on point 9, aims at sensor 1, lands on
    // point 5 of sensor 2, and asks again within that image to find 7.
    auto next = rows.lower_bound({{frame, SensorId(0)}, point});
    while (next != rows.end() && next->first().Frame == frame) {
        const TImageId image = next->first();
        // The jump ended in a later image than it aimed at, on too small a point. The wanted one
        // may still follow there, so this image must be searched before going on.
        if (next->second() < point) {
            next = rows.lower_bound({image, point});
            continue;
        }
        if (next->second() == point) found.push_back(&*next);
        // No successor is computed from an invalid sensor id. Its row, if it matched, has been
        // taken by now.
        if (!image.Sensor.IsValid()) break;
        next = rows.lower_bound({{frame, SensorId(image.Sensor.Value() + 1)}, point});
    }
    return found;
}

std::vector<const TTrackRow*> FindTracksInStoredOrder(const TTrackDataTable& table, FrameId frame,
                                                      PointId point) {
    std::vector<const TTrackRow*> found = FindTracks(table, frame, point);
    // FindTracks goes by sensor, so the order of storing has to be restored from the serial
    // numbers.
    std::ranges::sort(found, {}, [&](const TTrackRow* row) { return table.rows.serial_of(*row); });
    return found;
}

}  // namespace

void VDataManagerQueries::GetTrackDataForImage(FrameId frame, SensorId sensor,
                                               std::map<PointId, Point2DIndex>& tracks) const {
    tracks.clear();
    for (const auto& row :
         RowsWith<tdb::first>(m_Database->GetTrackData(), TImageId{frame, sensor})) {
        // The end is just a hint to the map: cheap if the rows come in ascending order, while any
        // other order still ends up sorted correctly.
        tracks.emplace_hint(tracks.end(), row.second(), row.value);
    }
}

void VDataManagerQueries::GetTrackedPointIds(FrameId frame, SensorId sensor,
                                             std::vector<PointId>& points) const {
    points.clear();
    for (const auto& row :
         RowsWith<tdb::first>(m_Database->GetTrackData(), TImageId{frame, sensor})) {
        points.push_back(row.second());
    }
    // The range is not relied on to come in order of point id; this sort is what makes the result
    // ascending.
    std::ranges::sort(points);
}

void VDataManagerQueries::GetTrackedPositionsForImage(
    FrameId frame, SensorId sensor, std::map<PointId, TVector2>& positions) const {
    positions.clear();
    const TImageId image{frame, sensor};
    for (const auto& row : RowsWith<tdb::first>(m_Database->GetTrackData(), image)) {
        // A link holds just an index, which has a meaning only within its own image, so the lookup
        // pairs it with that image.
        if (const VBlob_V3* blob = FindValue(m_Database->GetDetections(), {image, row.value})) {
            positions.emplace_hint(positions.end(), row.second(), blob->GetCentreD());
        }
    }
}

void VDataManagerQueries::GetTrackDataForPoint(PointId point,
                                               std::map<TImageId, Point2DIndex>& tracks) const {
    tracks.clear();
    for (const auto& row : RowsWith<tdb::second>(m_Database->GetTrackData(), point)) {
        tracks.emplace_hint(tracks.end(), row.first(), row.value);
    }
}

void VDataManagerQueries::GetTrackDataForPointAtFrame(
    PointId point, FrameId frame, std::map<SensorId, Point2DIndex>& tracks) const {
    tracks.clear();
    for (const TTrackRow* row : FindTracks(m_Database->GetTrackData(), frame, point)) {
        tracks.emplace(row->first().Sensor, row->value);
    }
}

void VDataManagerQueries::GetTrackDataForPointOnSensor(
    PointId point, SensorId sensor, std::map<FrameId, Point2DIndex>& tracks) const {
    tracks.clear();
    // Walks the point's links over the whole take to keep those of one sensor, so the cost grows
    // with the take, unlike the hop within a frame.
    for (const auto& row : RowsWith<tdb::second>(m_Database->GetTrackData(), point)) {
        if (row.first().Sensor == sensor) {
            tracks.emplace_hint(tracks.end(), row.first().Frame, row.value);
        }
    }
}

std::vector<std::pair<SensorId, Point2DIndex>> VDataManagerQueries::GetTrackDataListForPointAtFrame(
    FrameId frame, PointId point) const {
    std::vector<std::pair<SensorId, Point2DIndex>> tracks;
    for (const TTrackRow* row : FindTracksInStoredOrder(m_Database->GetTrackData(), frame, point)) {
        tracks.emplace_back(row->first().Sensor, row->value);
    }
    return tracks;
}

void VDataManagerQueries::GetSensorsTrackingPointAtFrame(PointId point, FrameId frame,
                                                         std::vector<SensorId>& sensors) const {
    const auto rows = FindTracksInStoredOrder(m_Database->GetTrackData(), frame, point);
    sensors.clear();
    sensors.reserve(rows.size());
    for (const TTrackRow* row : rows) sensors.push_back(row->first().Sensor);
}

void VDataManagerQueries::GetSensorsTrackingPoint(PointId point, std::set<SensorId>& sensors,
                                                  unsigned maxCount) const {
    sensors.clear();
    for (const auto& row : RowsWith<tdb::second>(m_Database->GetTrackData(), point)) {
        // The set counts distinct sensors, not links: with rows on sensors 2, 2 and 5 and a
        // `maxCount` of 2, the walk ends at the third row.
        sensors.insert(row.first().Sensor);
        if (sensors.size() >= maxCount) break;
    }
}

bool VDataManagerQueries::GetDetection(FrameId frame, SensorId sensor, Point2DIndex index,
                                       VBlob_V3& blob) const {
    return m_Database->GetDetections().get({{frame, sensor}, index}, blob);
}

bool VDataManagerQueries::GetTrackedDetection(PointId point, SensorId sensor, VBlob_V3& blob,
                                              FrameId frame) const {
    const Point2DIndex* index = FindValue(m_Database->GetTrackData(), {{frame, sensor}, point});
    // Without a link, `blob` stays as the caller passed it.
    return index && GetDetection(frame, sensor, *index, blob);
}

bool VDataManagerQueries::GetTrackedDetection(PointId point, SensorId sensor, VBlob_V3& blob,
                                              std::uint64_t frameIndex) const {
    // An index that yields no valid frame id counts as not found, before a table is asked.
    const FrameId frame = FrameIdFromIndex(frameIndex);
    return frame.IsValid() && GetTrackedDetection(point, sensor, blob, frame);
}

std::map<SensorId, VBlob_V3> VDataManagerQueries::GetDetectionsOfPointAtFrame(FrameId frame,
                                                                              PointId point) const {
    std::map<SensorId, VBlob_V3> blobs;
    // Asks sensor by sensor, so a link on a sensor without a row in the sensor table is left out,
    // as is one whose detection is gone.
    for (const auto& sensor : m_Database->GetSensors().rows) {
        VBlob_V3 blob;
        if (GetTrackedDetection(point, sensor.key, blob, frame)) blobs.emplace(sensor.key, blob);
    }
    return blobs;
}

const VTransformPose* VDataManagerQueries::FindGroupPose(MotionGroupId group, StructureId structure,
                                                         FrameId frame) const {
    // Structure and group give the transform, then transform and frame give its pose. Either may
    // be missing, and the caller gets null in both cases.
    const TransformId* transform =
        FindValue(m_Database->GetMotionGroupTransforms(), {structure, group});
    return transform ? FindValue(m_Database->GetTransformData(), {*transform, frame}) : nullptr;
}

const VTransformPose* VDataManagerQueries::FindPointPose(PointId point, StructureId structure,
                                                         FrameId frame) const {
    const MotionGroupId* group = FindValue(m_Database->GetPoints(), point);
    return group ? FindGroupPose(*group, structure, frame) : nullptr;
}

bool VDataManagerQueries::GetPointTransform(StructureId structure, PointId point, FrameId frame,
                                            TMatrix4& transform) const {
    const VTransformPose* pose = FindPointPose(point, structure, frame);
    // The caller's matrix keeps its value when there is no pose.
    if (pose) transform = pose->GetRt();
    return pose != nullptr;
}

TVector3 VDataManagerQueries::PlaceHeadBarPoint(StructureId structure, FrameId frame, PointId point,
                                                const TVector3& rest) const {
    const VTransformPose* pose = FindPointPose(point, structure, frame);
    if (!pose) return rest;

    TVector3 placed;
    for (std::size_t i = 0; i < placed.size(); ++i) {
        // Row by row, this is R * rest + t. A quarter turn about z has the rows (0, -1, 0), (1, 0,
        // 0) and (0, 0, 1); with t = (0, 0, 5) it takes (1, 0, 0) to (0, 1, 5).
        const TVector3& row = pose->R[i];
        placed[i] = row[0] * rest[0] + row[1] * rest[1] + row[2] * rest[2] + pose->t[i];
    }
    return placed;
}

void VDataManagerQueries::GetPointPositionsForFrame(StructureId structure, FrameId frame,
                                                    std::map<PointId, TVector3>& positions,
                                                    bool withHeadBar) const {
    std::map<PointId, VPoint3DData> points;
    // Leaves the filtering and the placing of head-bar points to GetPoints3DForFrame, so that both
    // methods report the same points and positions.
    GetPoints3DForFrame(structure, frame, points, withHeadBar);
    positions.clear();
    for (const auto& [point, data] : points) {
        positions.emplace_hint(positions.end(), point, data.Point);
    }
}

void VDataManagerQueries::GetPoints3DForFrame(StructureId structure, FrameId frame,
                                              std::map<PointId, VPoint3DData>& points,
                                              bool withHeadBar) const {
    points.clear();
    for (const auto& row : RowsWith<tdb::first>(m_Database->GetPoints3D(), frame)) {
        // The range covers the frame's points in all structures, so the others have to be filtered
        // out here.
        if (row.second() == structure) points.emplace_hint(points.end(), row.third(), row.value);
    }
    if (!withHeadBar) return;
    for (const auto& row : m_Database->GetHeadBarPoints().rows) {
        VPoint3DData data;
        data.Point = PlaceHeadBarPoint(structure, frame, row.key, row.value);
        // Assigning, rather than emplacing, lets the placed position win over a stored row with
        // the same id.
        points[row.key] = data;
    }
}

void VDataManagerQueries::GetPointIdsForFrame(StructureId structure, FrameId frame,
                                              std::vector<PointId>& points,
                                              bool withHeadBar) const {
    points.clear();
    for (const auto& row : RowsWith<tdb::first>(m_Database->GetPoints3D(), frame)) {
        if (row.second() == structure) points.push_back(row.third());
    }
    if (!withHeadBar) return;
    // Listed whether or not their group has a pose in this frame. That matches
    // GetPoints3DForFrame, where such points keep their rest position.
    for (const auto& row : m_Database->GetHeadBarPoints().rows) points.push_back(row.key);
}

void VDataManagerQueries::GetPointPositionsOverFrames(
    StructureId structure, PointId point, std::map<FrameId, TVector3>& positions) const {
    positions.clear();
    for (const auto& row : RowsWith<tdb::third>(m_Database->GetPoints3D(), point)) {
        if (row.second() == structure) {
            positions.emplace_hint(positions.end(), row.first(), row.value.Point);
        }
    }
}

void VDataManagerQueries::GetPointIdsOfStructure(StructureId structure,
                                                 std::vector<PointId>& points) const {
    // A point can have a row in many frames, so the set folds these into one id and sorts the ids.
    // Those already in `points` are not compared, and may occur again.
    std::set<PointId> distinct;
    for (const auto& row : RowsWith<tdb::second>(m_Database->GetPoints3D(), structure)) {
        distinct.insert(row.third());
    }
    points.insert(points.end(), distinct.begin(), distinct.end());
}

}  // namespace Fenra
