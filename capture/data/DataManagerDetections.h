#pragma once

#include <boost/container/flat_map.hpp>
#include <vector>

#include "capture/data/DataManagerBase.h"

namespace Fenra {

using TDetectionMap = boost::container::flat_map<Point2DIndex, VBlob_V3>;

/// Reads and edits the detections of one image. Each row that changes is an undo step of its own,
/// unless the caller has a compound edit open.
class VDataManagerDetections : public virtual VDataManagerBase {
public:
    explicit VDataManagerDetections(std::shared_ptr<VDatabase> database)
        : VDataManagerBase(std::move(database)) {}

    TDetectionMap GetDetectionsForImage(FrameId frame, SensorId sensor) const;

    /// In the order in which they were stored.
    std::vector<VBlob_V3> GetDetectionList(FrameId frame, SensorId sensor) const;

    /// One more than the largest index in use, or 0.
    Point2DIndex NextPoint2DIndex(FrameId frame, SensorId sensor) const;
    static Point2DIndex NextPoint2DIndex(const TDetectionMap& detections);

    /// Returns the index that the blob got.
    Point2DIndex AddDetection(FrameId frame, SensorId sensor, const VBlob_V3& blob);
    bool AddDetections(FrameId frame, SensorId sensor, const std::vector<VBlob_V3>& blobs);

    /// False when there is no such detection.
    bool EditDetection(FrameId frame, SensorId sensor, Point2DIndex index, const VBlob_V3& blob);

    /// Passes over indices that are not in use. Track data that names the others stays.
    bool RemoveDetections(FrameId frame, SensorId sensor, const std::vector<Point2DIndex>& indices);

    /// Replaces all detections of the image.
    bool SetDetectionsForImage(FrameId frame, SensorId sensor, const TDetectionMap& detections);
};

}  // namespace Fenra
