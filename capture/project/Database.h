#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "capture/notification/MultiCallbackPostal.h"
#include "capture/project/Tables.h"
#include "capture/project/TimecodeData.h"
#include "capture/tables/tdb_base.h"

namespace Fenra {

/// One project in memory: its tables, their undo history and one change notification for them all.
/// It holds no lock; one thread at a time may use it.
///
/// Removing a sensor, frame, point, structure, motion group or transform also removes the rows that
/// refer to it, one level deep. A labelled point that is removed leaves its label to a fresh point.
class VDatabase : public tdb_base {
public:
    using VSensorData = Fenra::VSensorData;
    using VMotionGroupData = Fenra::VMotionGroupData;
    using VTransform = Fenra::VTransform;
    using VStickData = Fenra::VStickData;
    using VTargetTrackKeyData = Fenra::VTargetTrackKeyData;

    class VImpl;

    VDatabase();
    ~VDatabase() override;

    TSensorsTable& GetSensors();
    TFramesTable& GetFrames();
    TSequencesTable& GetSequences();
    TImageFileSpecsTable& GetImageFileSpecs();
    TImageSequenceDropsTable& GetImageSequenceDrops();
    TCameraIntrinsicsTable& GetCameraIntrinsics();
    TCameraExtrinsicsTable& GetCameraExtrinsics();
    THeadBarPointsTable& GetHeadBarPoints();
    TDetectionsTable& GetDetections();
    TPointPropertiesTable& GetPointProperties();
    TTrackDataTable& GetTrackData();
    TMotionGroupsTable& GetMotionGroups();
    TPointsTable& GetPoints();
    TStructuresTable& GetStructures();
    TCaddyStructuresTable& GetCaddyStructures();
    TGridsTable& GetGrids();
    TTransformsTable& GetTransforms();
    TTransformDataTable& GetTransformData();
    TMotionGroupTransformsTable& GetMotionGroupTransforms();
    TTargetTrackKeysTable& GetTargetTrackKeys();
    TTargetTrackScoresTable& GetTargetTrackScores();
    TSensorOrientationsTable& GetSensorOrientations();
    TPoints3DTable& GetPoints3D();
    TPointLabelsTable& GetPointLabels();
    TSticksTable& GetSticks();
    TStabilizationTransformsTable& GetStabilizationTransforms();

    const TSensorsTable& GetSensors() const;
    const TFramesTable& GetFrames() const;
    const TSequencesTable& GetSequences() const;
    const TImageFileSpecsTable& GetImageFileSpecs() const;
    const TImageSequenceDropsTable& GetImageSequenceDrops() const;
    const TCameraIntrinsicsTable& GetCameraIntrinsics() const;
    const TCameraExtrinsicsTable& GetCameraExtrinsics() const;
    const THeadBarPointsTable& GetHeadBarPoints() const;
    const TDetectionsTable& GetDetections() const;
    const TPointPropertiesTable& GetPointProperties() const;
    const TTrackDataTable& GetTrackData() const;
    const TMotionGroupsTable& GetMotionGroups() const;
    const TPointsTable& GetPoints() const;
    const TStructuresTable& GetStructures() const;
    const TCaddyStructuresTable& GetCaddyStructures() const;
    const TGridsTable& GetGrids() const;
    const TTransformsTable& GetTransforms() const;
    const TTransformDataTable& GetTransformData() const;
    const TMotionGroupTransformsTable& GetMotionGroupTransforms() const;
    const TTargetTrackKeysTable& GetTargetTrackKeys() const;
    const TTargetTrackScoresTable& GetTargetTrackScores() const;
    const TSensorOrientationsTable& GetSensorOrientations() const;
    const TPoints3DTable& GetPoints3D() const;
    const TPointLabelsTable& GetPointLabels() const;
    const TSticksTable& GetSticks() const;
    const TStabilizationTransformsTable& GetStabilizationTransforms() const;

    const std::vector<tdb_table_common*>& GetTables() const { return m_Tables; }

    /// Fires after every change outside a compound edit, at the end of an outermost compound edit,
    /// and after each undo, redo and clearing of the history.
    virtual Zelm::IMultiCallbackPostal<void()>& GetChangedNotifier();

    /// Fires the notifier, unless a compound edit is open and `force` is false.
    void NotifyChanged(bool force = false);

    void Undo() { undo(); }
    void UndoAll() { undo_all(); }
    void Redo() { redo(); }
    void ClearHistory() { clear_history(); }

    /// `VScopedCompoundEdit` keeps these two in pairs. An end without a start is ignored.
    std::size_t StartCompound(const std::string& name) { return begin_compound(name); }
    void EndCompound(const std::string& name) { end_compound(name); }

    /// Runs `change` as one compound edit. When it returns false or throws, what it did to the
    /// tables is taken back, and cannot be redone.
    bool TryCompound(const std::string& name, const std::function<bool()>& change);

    void undo() override;
    void undo_all() override;
    void redo() override;
    void clear_history() override;
    void end_compound(const std::string& name) override;

    /// Appends a line for each step of the two stacks, or with `verbose` for each record.
    void GetHistory(std::vector<std::string>& undoLines, std::vector<std::string>& redoLines,
                    bool verbose) const;

    /// Writes the undo stack to the standard error stream.
    void DumpHistory() const;

    /// Change what lies beside the tables, as steps of the history.
    void SetTimecodeData(const VTimecodeData& timecode);
    void SetHeadBarSVG(const std::string& text);

    /// Empties the tables, the history, the timecode record and the head-bar SVG.
    void Clear();

    /// Comparisons leave out point properties, the timecode record and the history. All but the
    /// exact one allow for rounding in positions, camera poses and detections.
    bool IsEqualExact(const VDatabase& other) const;
    bool IsEqual(const VDatabase& other, bool flag = false) const;

    /// For each thing compared, its name and whether it is equal.
    std::vector<std::pair<std::string, bool>> GetComparison(const VDatabase& other) const;

    /// Writes that list to the standard error stream, which it returns.
    std::ostream& PrintComparison(const VDatabase& other) const;

    /// Installs a set of tables; null is ignored. With `keepHistory`, the old tables live on for
    /// the records that refer to them.
    void SetImpl(std::shared_ptr<VImpl> impl, bool keepHistory);

    std::string m_HeadBarSVG;
    std::vector<VTimecodeData> m_TimecodeData;  ///< at most one

private:
    void OnTableChanged() { NotifyChanged(false); }

    /// Notifies also when a listener's exception comes out of the replay, which is complete then.
    void Replay(const std::function<void()>& steps);
    void DetachTables();
    void ForgetHistory();

    std::vector<tdb_table_common*> m_Tables;
    NotificationSystem::VMultiCallbackPostal<void()> m_ChangedNotifier;
    std::shared_ptr<VImpl> m_Impl;
    std::vector<std::shared_ptr<VImpl>> m_RetiredImpls;
};

/// Makes all changes during its life one undo step, with one notification at the end.
class VScopedCompoundEdit {
public:
    VScopedCompoundEdit(std::shared_ptr<VDatabase> database, std::string name);

    /// For a data manager, or anything else that shares its database.
    template <class Manager>
    requires requires(Manager& manager) { manager.GetDatabase(); }
    VScopedCompoundEdit(const std::shared_ptr<Manager>& manager, std::string name)
        : VScopedCompoundEdit(manager->GetDatabase(), std::move(name)) {}

    VScopedCompoundEdit(const VScopedCompoundEdit&) = delete;
    VScopedCompoundEdit& operator=(const VScopedCompoundEdit&) = delete;

    /// An exception from a subscriber of the notifier is logged.
    ~VScopedCompoundEdit();

private:
    std::shared_ptr<VDatabase> m_Database;
    std::string m_Name;
};

}  // namespace Fenra
