#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "capture/data/DataManagerBase.h"

namespace Fenra {

/// Read-only queries over track data, which links a point to one detection of an image, and over
/// 3-D points. A collection that is passed in is emptied first, unless it is said to be appended
/// to. A query about one frame takes logarithmic time in the length of the take.
class VDataManagerQueries : public virtual VDataManagerBase {
public:
    explicit VDataManagerQueries(std::shared_ptr<VDatabase> database)
        : VDataManagerBase(std::move(database)) {}

    // Track data of an image

    void GetTrackDataForImage(FrameId frame, SensorId sensor,
                              std::map<PointId, Point2DIndex>& tracks) const;

    /// In ascending order.
    void GetTrackedPointIds(FrameId frame, SensorId sensor, std::vector<PointId>& points) const;

    /// Leaves out the points whose detection no longer exists.
    void GetTrackedPositionsForImage(FrameId frame, SensorId sensor,
                                     std::map<PointId, TVector2>& positions) const;

    // Track data of a point

    void GetTrackDataForPoint(PointId point, std::map<TImageId, Point2DIndex>& tracks) const;
    void GetTrackDataForPointAtFrame(PointId point, FrameId frame,
                                     std::map<SensorId, Point2DIndex>& tracks) const;
    void GetTrackDataForPointOnSensor(PointId point, SensorId sensor,
                                      std::map<FrameId, Point2DIndex>& tracks) const;

    /// These two keep the order in which the links were stored.
    std::vector<std::pair<SensorId, Point2DIndex>> GetTrackDataListForPointAtFrame(
        FrameId frame, PointId point) const;
    void GetSensorsTrackingPointAtFrame(PointId point, FrameId frame,
                                        std::vector<SensorId>& sensors) const;

    /// Over all frames. Stops at `maxCount` sensors, though not before the first.
    void GetSensorsTrackingPoint(PointId point, std::set<SensorId>& sensors,
                                 unsigned maxCount) const;

    // Detections

    bool GetDetection(FrameId frame, SensorId sensor, Point2DIndex index, VBlob_V3& blob) const;
    bool GetTrackedDetection(PointId point, SensorId sensor, VBlob_V3& blob, FrameId frame) const;
    bool GetTrackedDetection(PointId point, SensorId sensor, VBlob_V3& blob,
                             std::uint64_t frameIndex) const;
    std::map<SensorId, VBlob_V3> GetDetectionsOfPointAtFrame(FrameId frame, PointId point) const;

    // 3-D points

    /// The pose [R t; 0 1] of the point's motion group.
    bool GetPointTransform(StructureId structure, PointId point, FrameId frame,
                           TMatrix4& transform) const;

    /// Head-bar points are moved by their group's pose, where it has one in that frame.
    void GetPointPositionsForFrame(StructureId structure, FrameId frame,
                                   std::map<PointId, TVector3>& positions, bool withHeadBar) const;
    void GetPoints3DForFrame(StructureId structure, FrameId frame,
                             std::map<PointId, VPoint3DData>& points, bool withHeadBar) const;

    /// In stored order, then all head-bar points, even if that lists one twice.
    void GetPointIdsForFrame(StructureId structure, FrameId frame, std::vector<PointId>& points,
                             bool withHeadBar) const;

    void GetPointPositionsOverFrames(StructureId structure, PointId point,
                                     std::map<FrameId, TVector3>& positions) const;

    /// Appends, in ascending order, the points that have a position in any frame.
    void GetPointIdsOfStructure(StructureId structure, std::vector<PointId>& points) const;

protected:
    /// Null when the group has no pose in that structure and frame.
    const VTransformPose* FindGroupPose(MotionGroupId group, StructureId structure,
                                        FrameId frame) const;

    /// Where a head-bar point with the position `rest` on the bar is in that frame.
    TVector3 PlaceHeadBarPoint(StructureId structure, FrameId frame, PointId point,
                               const TVector3& rest) const;

private:
    const VTransformPose* FindPointPose(PointId point, StructureId structure, FrameId frame) const;
};

}  // namespace Fenra
