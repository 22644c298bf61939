/*
 * Holds the lookups that need only the database: whether an id exists, how frame ids and indices
 * convert, where a sensor's capture file lies, and the fixed motion groups with the head-bar
 * points. Frame conversions all go through the one sequence row and rely on its ids being
 * consecutive, so they calculate instead of searching. The group getters create what they do not
 * find, so they can change the project.
 */
#include "capture/data/DataManagerBase.h"

#include "capture/data/CapturePaths.h"
#include "capture/data/RowAccess.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Adds only when the id is absent, so a group that the project already has keeps its own name and
// type, and repeated calls leave the table alone.
MotionGroupId EnsureGroup(TMotionGroupsTable& groups, MotionGroupId id,
                          const VMotionGroupData& data) {
    if (!groups.has_key(id)) groups.add(id, data);
    return id;
}

}  // namespace

VDataManagerBase::VDataManagerBase(std::shared_ptr<VDatabase> database)
    : m_Database(std::move(database)) {}

bool VDataManagerBase::IsValidSensorId(SensorId sensor) const {
    return sensor.IsValid() && m_Database->GetSensors().has_key(sensor);
}

bool VDataManagerBase::IsValidStructureId(StructureId structure) const {
    return structure.IsValid() && m_Database->GetStructures().has_key(structure);
}

bool VDataManagerBase::IsValidFrameId(FrameId frame) const {
    return frame.IsValid() && m_Database->GetFrames().has_key(frame);
}

bool VDataManagerBase::IsValidPointId(PointId point) const {
    return point.IsValid() && m_Database->GetPoints().has_key(point);
}

std::vector<SensorId> VDataManagerBase::GetSensorIds() const {
    return m_Database->GetSensors().keys();
}

const std::vector<FrameId>& VDataManagerBase::Sequence() const {
    // Static, so that the returned reference stays valid when the project has no sequence.
    static const std::vector<FrameId> none;
    const auto& sequences = m_Database->GetSequences().rows;
    return sequences.empty() ? none : sequences.begin()->value;
}

std::optional<std::uint64_t> VDataManagerBase::FrameIndexFromId(FrameId frame) const {
    const std::vector<FrameId>& frames = Sequence();
    if (frames.empty() || !frame.IsValid() || frame < frames.front()) return std::nullopt;
    // For a sequence of 100 to 149, frame 120 gets index 20, while frame 150 gives 50, which is
    // not below the size of 50 and so yields nothing. A gap in the ids would make this disagree
    // with FrameIdFromIndex.
    const std::uint64_t index = frame.Value() - frames.front().Value();
    return index < frames.size() ? std::optional(index) : std::nullopt;
}

FrameId VDataManagerBase::FrameIdFromIndex(std::uint64_t index) const {
    const std::vector<FrameId>& frames = Sequence();
    return index < frames.size() ? frames[index] : FrameId();
}

bool VDataManagerBase::GetImageFileSpec(SensorId sensor, const std::string& referencePath,
                                        std::string& fileSpec, bool& multiFile,
                                        std::int32_t& startFrame) const {
    // Read into a local first, so that the caller's outputs stay as they were when the sensor has
    // no row.
    VImageFileSpec stored;
    if (!m_Database->GetImageFileSpecs().get(sensor, stored)) return false;
    // The stored path is the answer unless a different local file turns up below. It must be
    // copied before the folder is cleared for that search.
    fileSpec = stored.FileSpec;
    multiFile = stored.MultiFile;
    startFrame = stored.StartFrame;

    stored.Folder.clear();  // A file in its place keeps the name that it was given.
    const auto found = CapturePaths::FindLocalCapture(stored, referencePath);
    if (found && *found != fileSpec) {
        VANTRACE_DEBUG("Fenra", "Using local version of vesk file [%s]",
                       CapturePaths::Quoted(*found));
        fileSpec = *found;
    }
    return true;
}

bool VDataManagerBase::GetImageStartFrame(SensorId sensor, std::int32_t& startFrame) const {
    const VImageFileSpec* stored = FindValue(m_Database->GetImageFileSpecs(), sensor);
    if (stored) startFrame = stored->StartFrame;
    return stored != nullptr;
}

MotionGroupId VDataManagerBase::GetFaceMotionGroup() {
    return EnsureGroup(m_Database->GetMotionGroups(), FaceMotionGroupId,
                       {"Face", VMotionGroupData::ENonRigid});
}

MotionGroupId VDataManagerBase::GetBrimMotionGroup() {
    return EnsureGroup(m_Database->GetMotionGroups(), BrimMotionGroupId,
                       {"Brim", VMotionGroupData::ERigid});
}

PointId VDataManagerBase::AddHeadBarPoint(const TVector3& position, const TVector3& colour) {
    // The group is ensured before the point that refers to it is added, and the new id then keys
    // the rows for colour and position.
    const PointId point = m_Database->GetPoints().add_next(GetBrimMotionGroup());
    m_Database->GetPointProperties().add_or_edit(point, {.Color = colour});
    m_Database->GetHeadBarPoints().add(point, position);
    return point;
}

TChangeCounts VDataManagerBase::GetImageSourceChangeCounts() const {
    return {GetSequencesChangeCount(), GetImageFileSpecsChangeCount(),
            GetImageSequenceDropsChangeCount()};
}

}  // namespace Fenra
