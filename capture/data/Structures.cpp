/*
 * Manages the structures, the sensors tied to them, and the poses of stabilization and motion
 * groups. A pose is reached in two steps: an owner table gives a transform id, and the transform
 * data holds one pose for that id and each frame. The setters make the transform on first use
 * through EnsureTransform, whereas the getters make nothing.
 */
#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"

namespace Fenra {
namespace {

/// Adds a copy of every row under the key that `rekey` makes for it.
template <class Table, class Rekey>
void DuplicateRows(Table& table, Rekey rekey) {
    // The rows are copied first because each `add` changes the table that the loop would otherwise
    // be walking.
    const std::vector<typename Table::value_type> rows(table.rows.begin(), table.rows.end());
    for (const auto& row : rows) table.add(rekey(row), row.value);
}

VTransform AnimatedTransform(std::string name) {
    return {.Name = std::move(name), .Animated = 1};
}

/// The transform that `owners` names under `key`, which is made on first use.
template <class Table>
TransformId EnsureTransform(VDatabase& database, Table& owners, const typename Table::key_type& key,
                            const char* name) {
    TransformId transform;
    if (!owners.get(key, transform)) {
        // The transform comes first, since its new id is the value that the owner's row stores.
        transform = database.GetTransforms().add_next(AnimatedTransform(name));
        owners.add(key, transform);
    }
    return transform;
}

}  // namespace

StructureId VDataManager::AddStructure(const std::string& name) {
    return m_Database->GetStructures().add_next(name);
}

std::string VDataManager::GetStructureName(StructureId structure) const {
    return ValueOrDefault(m_Database->GetStructures(), structure);
}

std::vector<StructureId> VDataManager::GetStructureIds() const {
    return m_Database->GetStructures().keys();
}

StructureId VDataManager::GetCurrentStructureId() const {
    const StructureId chosen = m_AppData->m_CurrentStructureId.value_or(StructureId());
    const auto& structures = m_Database->GetStructures().rows;
    // A valid choice wins even if the table lacks it. With no structures the result is an invalid
    // id, with one it is that structure, and with several the global one.
    if (chosen.IsValid() || structures.empty()) return chosen;
    return structures.size() == 1 ? structures.begin()->key : GlobalStructureId;
}

StructureId VDataManager::GetCaddyStructure(SensorId sensor) const {
    if (!sensor.IsValid()) return {};
    return ValueOrDefault(m_Database->GetCaddyStructures(), sensor);
}

std::vector<SensorId> VDataManager::GetCaddySensors(StructureId structure) const {
    std::vector<SensorId> sensors;
    for (const auto& row : m_Database->GetCaddyStructures().rows) {
        // The table is keyed by sensor, so the way back from a structure means a walk over all its
        // rows.
        if (row.value == structure) sensors.push_back(row.key);
    }
    return sensors;
}

void VDataManager::AddGlobalStructure() {
    // A second call changes nothing, so callers need not check first.
    if (IsValidStructureId(GlobalStructureId)) return;

    // The new structure and all the copied rows belong to one compound edit, which lasts until the
    // end of this scope.
    const VScopedCompoundEdit edit(m_Database, "Add global structure");
    m_Database->GetStructures().add(GlobalStructureId, "Global");
    DuplicateRows(m_Database->GetCameraExtrinsics(),
                  [](const auto& row) { return std::pair(row.first(), GlobalStructureId); });
    // The row of frame 10, structure 1 and point 5 gets a copy at frame 10, the global structure
    // and point 5. The original stays.
    DuplicateRows(m_Database->GetPoints3D(), [](const auto& row) {
        return std::tuple(row.first(), GlobalStructureId, row.third());
    });
}

VTransformPose VDataManager::GetStabilizationPose(StructureId structure, FrameId frame) const {
    const TransformId* transform = FindValue(m_Database->GetStabilizationTransforms(), structure);
    // A structure without a transform and a frame without data both give a default pose, so the
    // caller cannot tell them apart.
    if (!transform) return {};
    return ValueOrDefault(m_Database->GetTransformData(), {*transform, frame});
}

void VDataManager::SetStabilizationPose(StructureId structure, FrameId frame,
                                        const VTransformPose& pose) {
    const TransformId transform = EnsureTransform(
        *m_Database, m_Database->GetStabilizationTransforms(), structure, "Stabilization");
    m_Database->GetTransformData().add_or_edit({transform, frame}, pose);
}

bool VDataManager::GetMotionGroupPose(MotionGroupId group, StructureId structure, FrameId frame,
                                      VTransformPose& pose) const {
    const VTransformPose* stored = FindGroupPose(group, structure, frame);
    // `pose` is written only when a stored one is found; otherwise it keeps the caller's value.
    if (stored) pose = *stored;
    return stored != nullptr;
}

void VDataManager::SetMotionGroupPose(MotionGroupId group, StructureId structure, FrameId frame,
                                      const TMatrix4& transform) {
    constexpr const char* kName = "Unnamed";
    // The key puts the structure before the group, the reverse of this method's parameters.
    const TransformId id = EnsureTransform(*m_Database, m_Database->GetMotionGroupTransforms(),
                                           {structure, group}, kName);

    TTransformsTable& transforms = m_Database->GetTransforms();
    // The owner's row may name an id that has no transform record. The record is then made under
    // that same id, which keeps the link valid.
    if (VTransform record; !transforms.get(id, record)) {
        transforms.add(id, AnimatedTransform(kName));
    } else if (!record.Animated) {
        // A pose is about to be stored for a single frame, so a transform marked as static has to
        // become animated.
        record.Animated = 1;
        transforms.edit(id, record);
    }

    VTransformPose pose;
    pose.SetRt(transform);
    m_Database->GetTransformData().add_or_edit({id, frame}, pose);
}

}  // namespace Fenra
