#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "capture/data/FixedIds.h"
#include "capture/project/Database.h"

namespace Fenra {

/// Two equal readings mean that the tables did not change in between.
using TChangeCount = std::uint32_t;
using TChangeCounts = std::vector<TChangeCount>;

inline bool ChangeCountsEqual(const TChangeCounts& a, const TChangeCounts& b) {
    return a == b;
}
inline bool ChangeCountsDiffer(const TChangeCounts& a, const TChangeCounts& b) {
    return a != b;
}

/// The part of the data manager that needs nothing but a project's database, which it shares.
///
/// "The sequence" is the first row of the sequences table, whose frame ids are consecutive; a
/// frame's index is its place in that row. Throughout the data manager, an id that is not found is
/// the invalid one, and a getter that returns false leaves its outputs untouched.
class VDataManagerBase {
public:
    explicit VDataManagerBase(std::shared_ptr<VDatabase> database);

    const std::shared_ptr<VDatabase>& GetDatabase() const { return m_Database; }

    /// Whether the project has it.
    bool IsValidSensorId(SensorId sensor) const;
    bool IsValidStructureId(StructureId structure) const;
    bool IsValidFrameId(FrameId frame) const;
    bool IsValidPointId(PointId point) const;

    /// In ascending order.
    std::vector<SensorId> GetSensorIds() const;

    /// The frames of the sequence. The conversions take constant time.
    std::vector<FrameId> GetFrameIds() const { return Sequence(); }
    std::uint64_t GetFrameCount() const { return Sequence().size(); }
    std::optional<std::uint64_t> FrameIndexFromId(FrameId frame) const;
    FrameId FrameIdFromIndex(std::uint64_t index) const;
    FrameId FrameIdAtIndex(std::uint64_t index) const { return FrameIdFromIndex(index); }

    /// The sensor's capture file: the one that `FindLocalCapture` finds, or else the stored path.
    bool GetImageFileSpec(SensorId sensor, const std::string& referencePath, std::string& fileSpec,
                          bool& multiFile, std::int32_t& startFrame) const;
    bool GetImageStartFrame(SensorId sensor, std::int32_t& startFrame) const;

    /// These add the group if the project lacks it.
    MotionGroupId GetFaceMotionGroup();
    MotionGroupId GetBrimMotionGroup();

    /// Adds a point of the brim group, which has a fixed position in the head bar's coordinates.
    PointId AddHeadBarPoint(const TVector3& position, const TVector3& colour);

    /// Of the tables that locate pictures: sequences, file specs and drops, in this order.
    TChangeCounts GetImageSourceChangeCounts() const;

    TChangeCount GetSequencesChangeCount() const { return m_Database->GetSequences().change_count; }
    TChangeCount GetDetectionsChangeCount() const {
        return m_Database->GetDetections().change_count;
    }
    TChangeCount GetTrackDataChangeCount() const { return m_Database->GetTrackData().change_count; }
    TChangeCount GetImageFileSpecsChangeCount() const {
        return m_Database->GetImageFileSpecs().change_count;
    }
    TChangeCount GetImageSequenceDropsChangeCount() const {
        return m_Database->GetImageSequenceDrops().change_count;
    }
    TChangeCount GetCameraIntrinsicsChangeCount() const {
        return m_Database->GetCameraIntrinsics().change_count;
    }
    TChangeCount GetCameraExtrinsicsChangeCount() const {
        return m_Database->GetCameraExtrinsics().change_count;
    }
    TChangeCount GetPointsChangeCount() const { return m_Database->GetPoints().change_count; }
    TChangeCount GetPoints3DChangeCount() const { return m_Database->GetPoints3D().change_count; }
    TChangeCount GetHeadBarPointsChangeCount() const {
        return m_Database->GetHeadBarPoints().change_count;
    }
    TChangeCount GetMotionGroupsChangeCount() const {
        return m_Database->GetMotionGroups().change_count;
    }
    TChangeCount GetMotionGroupTransformsChangeCount() const {
        return m_Database->GetMotionGroupTransforms().change_count;
    }
    TChangeCount GetTransformsChangeCount() const {
        return m_Database->GetTransforms().change_count;
    }
    TChangeCount GetTransformDataChangeCount() const {
        return m_Database->GetTransformData().change_count;
    }
    TChangeCount GetPointPropertiesChangeCount() const {
        return m_Database->GetPointProperties().change_count;
    }
    TChangeCount GetSensorsChangeCount() const { return m_Database->GetSensors().change_count; }
    TChangeCount GetSensorOrientationsChangeCount() const {
        return m_Database->GetSensorOrientations().change_count;
    }
    TChangeCount GetTargetTrackKeysChangeCount() const {
        return m_Database->GetTargetTrackKeys().change_count;
    }

protected:
    /// Valid until the sequences table changes; empty when it is.
    const std::vector<FrameId>& Sequence() const;

    const std::shared_ptr<VDatabase> m_Database;
};

}  // namespace Fenra
