#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "capture/data/DataManagerDetections.h"
#include "capture/data/DataManagerQueries.h"
#include "capture/data/DataManagerUtils.h"
#include "capture/data/application/AppData.h"
#include "capture/timecode/TimecodeValue.h"
#include "libs/imagecore/tic_image.h"

namespace Fenra {

class VGlobalImageCache;

using CaptureTimecode = VTimecodeValue;

/// The object through which a project is read and changed: its database, together with the
/// application's state and the pictures of its capture files.
///
/// It keeps no copy of any row, so the tables may also be edited directly. One thread at a time
/// may use it, except that `GetImage` and the other const operations may run side by side while
/// nothing is changed. Wrap edits in a `VScopedCompoundEdit` to make them one undo step.
class VDataManager : public VDataManagerQueries,
                     public DataManagerUtils,
                     public VDataManagerDetections {
public:
    /// What `SensorIndexFromId` gives for a sensor that the project does not have.
    static constexpr std::uint64_t kUnknownSensorIndex = 1000;

    explicit VDataManager(const std::shared_ptr<VDatabase>& database);

    /// Shares an existing image cache. With none, only supplied images are served.
    VDataManager(const std::shared_ptr<VDatabase>& database,
                 std::shared_ptr<VGlobalImageCache> imageCache);

    const std::shared_ptr<VAppData>& GetAppData() const { return m_AppData; }
    const std::shared_ptr<VPropertyManager>& GetPropertyManager() const {
        return m_PropertyManager;
    }
    const std::shared_ptr<VGlobalImageCache>& GetGlobalImageCache() const {
        return m_GlobalImageCache;
    }

    /// The range-of-motion project from which this one is initialised; null until one is loaded.
    const std::shared_ptr<VDatabase>& GetROMDatabase() const { return m_ROMDatabase; }
    void SetROMDatabase(std::shared_ptr<VDatabase> database) {
        m_ROMDatabase = std::move(database);
    }

    /// In the order of `VDatabase::GetTables`.
    TChangeCounts GetAllChangeCounts() const;
    bool IsDeveloperMode() const;

    // Sensors. One that does not exist has an empty name, and zeros for its measures.

    std::uint64_t GetSensorCount() const;

    /// Indices count the sensors by ascending id.
    SensorId SensorIdFromIndex(std::uint64_t index) const;
    std::uint64_t SensorIndexFromId(SensorId sensor) const;

    std::string GetSensorName(SensorId sensor) const;

    /// Such as "channel:2"; "anon" when the name tells no channel.
    std::string GetSensorLabel(SensorId sensor) const;

    /// Of the first sensor, in pixels.
    std::uint32_t GetImageWidth() const;
    std::uint32_t GetImageHeight() const;

    /// Width and height.
    std::pair<std::uint32_t, std::uint32_t> GetImageSize(SensorId sensor) const;
    double GetAspectRatio(SensorId sensor) const;
    bool GetSensorOrientation(SensorId sensor, double& orientation) const;

    // Frames

    /// Also those that the sequence does not list.
    std::vector<FrameId> GetAllFrameIds() const;

    FrameId GetPreviousFrameId(FrameId frame) const { return OffsetFrameId(frame, -1); }
    FrameId GetNextFrameId(FrameId frame) const { return OffsetFrameId(frame, 1); }
    FrameId OffsetFrameId(FrameId frame, std::int32_t offset) const;

    /// A frame outside the sequence gets an index with all bits set.
    void FrameIndicesFromIds(const std::vector<FrameId>& frames,
                             std::vector<std::uint64_t>& indices) const;

    std::uint64_t GetCurrentFrameIndex() const { return m_AppData->GetCurrentFrameIndex(); }
    FrameId GetCurrentFrameId() const { return FrameIdFromIndex(GetCurrentFrameIndex()); }

    /// False for an index beyond the sequence.
    bool SetCurrentFrameIndex(std::uint64_t index);

    /// The application's frame range, by default the whole sequence. False without frames.
    bool GetWorkingFrameRange(std::int64_t& first, std::int64_t& last) const;

    // Images

    /// The supplied image, or else the capture's picture; empty when there is neither. The pixels
    /// are shared with the cache and must not be written.
    ByteImage GetImage(FrameId frame, SensorId sensor) const;
    ByteImage GetImage(const TImageId& image) const { return GetImage(image.Frame, image.Sensor); }

    /// Supplies an image, which hides the capture's picture from now on.
    bool SetImage(const TImageId& image, const ByteImage& pixels);

    /// Forgets the images that were supplied for that frame.
    void RemoveImages(FrameId frame);

    /// Prefers a capture file that lies beside the project file.
    bool GetImageFileSpec(SensorId sensor, std::string& fileSpec, bool& multiFile,
                          std::int32_t& startFrame) const;
    using VDataManagerBase::GetImageFileSpec;

    // Clocks

    /// The first valid frame rate that a sensor's capture file states.
    bool ReadSystemFrameRate(EFenraFrameRate& rate) const;

    /// The project's timecode record. A project without one gets it from its first capture, so
    /// this and the operations below may store it, without an undo step.
    bool GetTimecodeData(VTimecodeData& record);

    /// Between a frame's index and the number burnt into its pictures.
    std::optional<int> BurnInFromIndex(int frameIndex);
    std::optional<int> IndexFromBurnIn(int burnIn);

    /// An `ETimecodeStandard`.
    int GetTimecodeStandard();
    bool IsJamSynced();

    /// Nothing when the project has no timecode standard, or its recorder was jam-synced to a label
    /// that the standard lacks.
    std::optional<CaptureTimecode> GetJamsyncTimecode(int frameIndex);
    bool GetTimecodeStrings(int frameIndex, std::string& timecode, std::string& standard);

    /// Nothing without a standard or a frame rate, for a label that does not exist, or for a time
    /// before the first frame. A timecode of day 0 also finds its frame after a midnight.
    std::optional<int> IndexFromTimecode(const CaptureTimecode& timecode);

    // Points and motion groups

    std::string GetMotionGroupName(MotionGroupId group) const;

    /// Adds a face point with a random colour.
    PointId AddPoint();
    std::uint64_t GetPointCount() const;
    std::vector<PointId> GetPointIds() const;
    MotionGroupId GetMotionGroupOfPoint(PointId point) const;
    std::vector<PointId> GetPointsOfMotionGroup(MotionGroupId group) const;

    /// Without a label the name is empty, or with `makeDefault` one such as "Point:42".
    std::string GetPointName(PointId point, bool makeDefault) const;

    /// False when another point has that name.
    bool SetPointName(PointId point, const std::string& name);

    /// Gives a point without properties new ones, with a random colour.
    VPointIdProperties GetPointProperties(PointId point);

    /// False for a point that has no properties yet.
    bool SetPointProperties(PointId point, const VPointIdProperties& properties);

    /// Green for a point without properties.
    TVector3 GetPointColour(PointId point) const;

    /// Moves the source's tracks and target-tracking keys to the target, and removes the source.
    /// Where both have data the target's stays, unless it was only predicted from appearance and
    /// the source's was detected. False for a head-bar source, for a point merged with itself, and
    /// when either does not exist.
    bool MergePoints(PointId source, PointId target);

    // Head-bar points, which have fixed positions in the bar's own coordinates. Lists ascend.

    std::vector<PointId> GetHeadBarPointIds() const;
    bool IsHeadBarPoint(PointId point) const;

    /// Zeros for any other point.
    TVector3 GetHeadBarPointPosition(PointId point) const;
    void GetHeadBarPoints(std::map<PointId, TVector3>& positions) const;
    std::vector<PointId> GetHeadBarPointsTrackedOnSensor(SensorId sensor, FrameId frame) const;
    std::vector<PointId> GetHeadBarPointsTrackedOnAllSensors(const std::vector<SensorId>& sensors,
                                                             FrameId frame) const;

    // Track data

    bool HasTrackData(PointId point, FrameId frame, SensorId sensor) const;
    bool GetTrackedPoint2DIndex(PointId point, FrameId frame, SensorId sensor,
                                Point2DIndex& index) const;
    bool GetTrackedPosition2D(PointId point, SensorId sensor, FrameId frame,
                              TVector2& position) const;

    bool SetTrackData(PointId point, FrameId frame, SensorId sensor, Point2DIndex index);

    /// These two are false when the point is not tracked in that image.
    bool EditTrackData(PointId point, FrameId frame, SensorId sensor, Point2DIndex index);
    bool RemoveTrackData(PointId point, SensorId sensor, FrameId frame);

    bool IsDetectionTracked(FrameId frame, SensorId sensor, Point2DIndex index) const;

    /// Of several points on one detection, the one with the lowest id.
    bool FindPointOfDetection(const TImageId& image, Point2DIndex index, PointId& point) const;

    /// By ascending point.
    std::vector<PointId> GetTrackedPointIdsForImage(FrameId frame, SensorId sensor) const;
    std::vector<std::pair<PointId, Point2DIndex>> GetTrackDataListForImage(FrameId frame,
                                                                           SensorId sensor) const;

    /// Frame after frame, so a point appears once for each frame in which it is tracked.
    std::vector<PointId> GetPointIdsTrackedOnSensor(SensorId sensor) const;

    void GetTrackedDetections(FrameId frame, SensorId sensor, TDetectionMap& detections) const;
    void GetUntrackedDetections(FrameId frame, SensorId sensor, TDetectionMap& detections) const;

    /// The share of the sequence in which the sensor tracks the point; not finite without frames.
    double GetTrackCoverage(PointId point, SensorId sensor) const;

    // Structures

    StructureId AddStructure(const std::string& name);
    std::string GetStructureName(StructureId structure) const;
    std::vector<StructureId> GetStructureIds() const;

    /// The application's choice, or else the only structure, or else the global one.
    StructureId GetCurrentStructureId() const;

    /// The structure of the caddy that carries a camera, and the reverse.
    StructureId GetCaddyStructure(SensorId sensor) const;
    std::vector<SensorId> GetCaddySensors(StructureId structure) const;

    /// Unless it exists, adds the global structure with copies of all camera poses and 3-D points,
    /// in one undo step. Where structures overlap, the one with the lower id wins.
    void AddGlobalStructure();

    /// The identity stands in for a pose that was never set.
    VTransformPose GetStabilizationPose(StructureId structure, FrameId frame) const;
    void SetStabilizationPose(StructureId structure, FrameId frame, const VTransformPose& pose);

    bool GetMotionGroupPose(MotionGroupId group, StructureId structure, FrameId frame,
                            VTransformPose& pose) const;
    void SetMotionGroupPose(MotionGroupId group, StructureId structure, FrameId frame,
                            const TMatrix4& transform);

    // 3-D points

    bool HasPoint3D(StructureId structure, FrameId frame, PointId point) const;
    bool HasPoint3DOrHeadBar(StructureId structure, FrameId frame, PointId point) const;

    /// A head-bar point is always found, moved by its group's pose if that has one. For such a
    /// point only the position and the type of `data` are written.
    bool GetPoint3D(StructureId structure, FrameId frame, PointId point, TVector3& position) const;
    bool GetPoint3DData(StructureId structure, FrameId frame, PointId point,
                        VPoint3DData& data) const;

    /// Adding fails where the point has a position already, the other three where it has none.
    bool AddPoint3D(StructureId structure, FrameId frame, PointId point, const VPoint3DData& data);
    bool EditPoint3D(StructureId structure, FrameId frame, PointId point, const VPoint3DData& data);
    bool RemovePoint3D(StructureId structure, FrameId frame, PointId point);

    /// Changes the position alone; of a head-bar point, that on the bar, for all frames.
    bool SetPoint3D(StructureId structure, FrameId frame, PointId point, const TVector3& position);

    /// In stored order; a row's `third()` is its point.
    std::vector<TPoints3DTable::value_type> GetPoints3DDataForFrame(FrameId frame,
                                                                    StructureId structure) const;

    // 3-D points of the global structure

    bool GetTimelyMetrics(PointId point, FrameId frame, VTimelyMetrics& metrics) const;

    /// The share of the sequence in which the point has a position; not finite without frames.
    double GetPoint3DCoverage(PointId point) const;

    /// The runs of frames without a gap. For a head-bar point each frame is a run.
    std::vector<std::map<FrameId, TVector3>> GetPoint3DSegments(PointId point) const;

private:
    std::shared_ptr<VAppData> m_AppData;
    std::shared_ptr<VPropertyManager> m_PropertyManager;
    std::shared_ptr<VDatabase> m_ROMDatabase;
    std::map<TImageId, ByteImage> m_ImageOverrides;
    std::shared_ptr<VGlobalImageCache> m_GlobalImageCache;
};

}  // namespace Fenra
