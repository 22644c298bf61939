/*
 * Reads and writes the detections of one image, the pair of frame and sensor, in a table whose key
 * is that image followed by a detection index. As the rows are sorted by this key, an image's
 * detections lie side by side in ascending index, which both the range reads and the search for
 * the next index depend on. Adding picks new indices, whereas replacing a whole image keeps the
 * indices that the caller gives.
 */
#include "capture/data/DataManagerDetections.h"

#include "capture/data/RowAccess.h"

namespace Fenra {
namespace {

Point2DIndex After(Point2DIndex index) {
    return Point2DIndex(index.Value() + 1);
}

}  // namespace

TDetectionMap VDataManagerDetections::GetDetectionsForImage(FrameId frame, SensorId sensor) const {
    TDetectionMap detections;
    for (const auto& row :
         RowsWith<tdb::first>(m_Database->GetDetections(), TImageId{frame, sensor})) {
        // Rows arrive in ascending index, so the end is the right hint and each insertion takes
        // constant time.
        detections.emplace_hint(detections.end(), row.second(), row.value);
    }
    return detections;
}

std::vector<VBlob_V3> VDataManagerDetections::GetDetectionList(FrameId frame,
                                                               SensorId sensor) const {
    std::vector<VBlob_V3> blobs;
    for (const auto& row :
         RowsWith<tdb::first>(m_Database->GetDetections(), TImageId{frame, sensor})) {
        // A place in this list is not a detection index: with indices 0, 2 and 5, the second blob
        // belongs to index 2.
        blobs.push_back(row.value);
    }
    return blobs;
}

Point2DIndex VDataManagerDetections::NextPoint2DIndex(FrameId frame, SensorId sensor) const {
    const TImageId image{frame, sensor};
    const auto& rows = m_Database->GetDetections().rows;
    const auto end = rows.lower_bound({image, Point2DIndex()});  // the invalid index sorts last
    // The row before `end` is the image's last if it has any; otherwise it belongs to another
    // image, and counting starts at 0. Indices 0, 1 and 4 give 5, so gaps are not filled.
    if (end == rows.begin() || std::prev(end)->first() != image) return Point2DIndex(0);
    return After(std::prev(end)->second());
}

Point2DIndex VDataManagerDetections::NextPoint2DIndex(const TDetectionMap& detections) {
    return detections.empty() ? Point2DIndex(0) : After(detections.rbegin()->first);
}

Point2DIndex VDataManagerDetections::AddDetection(FrameId frame, SensorId sensor,
                                                  const VBlob_V3& blob) {
    const Point2DIndex index = NextPoint2DIndex(frame, sensor);
    const bool added =
        index.IsValid() && m_Database->GetDetections().add({{frame, sensor}, index}, blob);
    return added ? index : Point2DIndex();
}

bool VDataManagerDetections::AddDetections(FrameId frame, SensorId sensor,
                                           const std::vector<VBlob_V3>& blobs) {
    bool addedAll = true;
    // The call stands to the right of &=, which does not short-circuit, so the remaining blobs are
    // still added after one fails.
    for (const VBlob_V3& blob : blobs) addedAll &= AddDetection(frame, sensor, blob).IsValid();
    return addedAll;
}

bool VDataManagerDetections::EditDetection(FrameId frame, SensorId sensor, Point2DIndex index,
                                           const VBlob_V3& blob) {
    return m_Database->GetDetections().edit({{frame, sensor}, index}, blob);
}

bool VDataManagerDetections::RemoveDetections(FrameId frame, SensorId sensor,
                                              const std::vector<Point2DIndex>& indices) {
    for (const Point2DIndex index : indices) {
        m_Database->GetDetections().remove({{frame, sensor}, index}, /*report=*/false);
    }
    return true;
}

bool VDataManagerDetections::SetDetectionsForImage(FrameId frame, SensorId sensor,
                                                   const TDetectionMap& detections) {
    const TImageId image{frame, sensor};
    TDetectionsTable& table = m_Database->GetDetections();
    // The loop runs over a copy of the rows, so removing from the table does not disturb it.
    // Clearing first makes old indices vanish: 0, 1, 2 replaced by 0, 2 leaves no 1, and an empty
    // map empties the image.
    for (const auto& [index, blob] : GetDetectionsForImage(frame, sensor)) {
        table.remove({image, index});
    }
    bool storedAll = true;
    for (const auto& [index, blob] : detections) {
        storedAll &= table.add_or_edit({image, index}, blob);
    }
    return storedAll;
}

}  // namespace Fenra
