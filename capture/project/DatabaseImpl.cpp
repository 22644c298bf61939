/*
 * Wires the tables of one project together. The constructor gives some tables a tolerant
 * comparison, hooks every table to the owning database, and registers which rows go when a row
 * they refer to is removed. Labels are the exception: just before a labelled point goes, its label
 * moves to a new point. The hooks capture this object, so it must stay at its address while they
 * can run.
 */
#include "capture/project/DatabaseImpl.h"

#include "capture/tables/tdb_cascade.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

/// No index serves this selector. None would pay: a sensor has a large share of all rows.
struct VSensorOfImage {
    // The first key part is a whole image, so tdb::first() would not match on the sensor alone.
    SensorId operator()(const auto& row) const { return row.first().Sensor; }
};

template <class Table>
void CompareTolerantly(Table& table) {
    // The function is stored in the very table it captures by reference, so the table must not
    // move. The bool is ignored, which means that the flag of IsEqual changes nothing here.
    table.equality_override = [&table](const tdb_table_common&, const tdb_table_common& other,
                                       bool) { return table.compare_with(other, IsNearlyEqual); };
}

}  // namespace

VDatabase::VImpl::VImpl() {
    CompareTolerantly(m_HeadBarPoints);
    CompareTolerantly(m_CameraExtrinsics);
    CompareTolerantly(m_Points3D);
    CompareTolerantly(m_Detections);

    for (tdb_table_common* table : ListTables()) {
        table->add_post_hook([this](tdb_event_type, tdb_table_common*) {
            // The owner is looked up at each event, so the tables can pass to another database
            // without new hooks. While they have none, changes go unreported.
            if (m_Owner) m_Owner->OnTableChanged();
        });
    }
    ConnectCascades();
    // Runs synchronously and before the change, because the point's group can be read only while
    // its row is still there.
    m_Points.pre_change.AddSynchronous(
        [this](tdb_event_type event, tdb_table_common*, PointId point, MotionGroupId) {
            // Adding the replacement point changes m_Points again, but that is no removal and so
            // does not lead back here.
            if (event == TDB_REMOVE_EVENT) KeepLabelOfRemovedPoint(point);
        });
}

VDatabase::VImpl::~VImpl() {
    // Done for all tables before the first member is destroyed, since a job that ran later could
    // reach a table that is already gone.
    for (tdb_table_common* table : ListTables()) table->cancel_posted_jobs();
}

std::vector<tdb_table_common*> VDatabase::VImpl::ListTables() {
    // SetImpl pairs old and new tables by their place in this list, so the order must not depend
    // on the object. A table left out would get no change hook, no edit sink and no clearing.
    return {&m_Sensors,
            &m_Frames,
            &m_Sequences,
            &m_ImageFileSpecs,
            &m_CameraIntrinsics,
            &m_CameraExtrinsics,
            &m_HeadBarPoints,
            &m_Detections,
            &m_TrackData,
            &m_MotionGroups,
            &m_Points,
            &m_Points3D,
            &m_Structures,
            &m_CaddyStructures,
            &m_Grids,
            &m_Transforms,
            &m_TransformData,
            &m_MotionGroupTransforms,
            &m_PointProperties,
            &m_SensorOrientations,
            &m_ImageSequenceDrops,
            &m_TargetTrackKeys,
            &m_TargetTrackScores,
            &m_PointLabels,
            &m_Sticks,
            &m_StabilizationTransforms};
}

void VDatabase::VImpl::ConnectCascades() {
    // In each line, removing a row from the first table removes the rows of the second whose
    // selected part matches its key. The selector says where the reference is: in the key, in one
    // part of it, or in the value.
    AddRemoveDependency(m_Frames, m_CameraExtrinsics, tdb::first());
    AddRemoveDependency(m_Frames, m_Detections, tdb::first());
    AddRemoveDependency(m_Frames, m_TrackData, tdb::first());
    AddRemoveDependency(m_Frames, m_Points3D, tdb::first());
    AddRemoveDependency(m_Frames, m_TransformData, tdb::second());
    AddRemoveDependency(m_Frames, m_TargetTrackKeys, tdb::third());
    AddRemoveDependency(m_Frames, m_TargetTrackScores, tdb::third());

    AddRemoveDependency(m_Sensors, m_ImageFileSpecs, tdb::key());
    AddRemoveDependency(m_Sensors, m_CameraIntrinsics, tdb::key());
    AddRemoveDependency(m_Sensors, m_CameraExtrinsics, VSensorOfImage());
    AddRemoveDependency(m_Sensors, m_Detections, VSensorOfImage());
    AddRemoveDependency(m_Sensors, m_TrackData, VSensorOfImage());
    AddRemoveDependency(m_Sensors, m_CaddyStructures, tdb::key());
    AddRemoveDependency(m_Sensors, m_SensorOrientations, tdb::key());
    AddRemoveDependency(m_Sensors, m_ImageSequenceDrops, tdb::key());
    AddRemoveDependency(m_Sensors, m_TargetTrackKeys, tdb::second());
    AddRemoveDependency(m_Sensors, m_TargetTrackScores, tdb::second());

    // m_PointLabels is not listed for points, because KeepLabelOfRemovedPoint moves the label
    // instead of letting it go.
    AddRemoveDependency(m_Points, m_Points3D, tdb::third());
    AddRemoveDependency(m_Points, m_HeadBarPoints, tdb::key());
    AddRemoveDependency(m_Points, m_TrackData, tdb::second());
    AddRemoveDependency(m_Points, m_PointProperties, tdb::key());
    AddRemoveDependency(m_Points, m_TargetTrackKeys, tdb::first());
    AddRemoveDependency(m_Points, m_TargetTrackScores, tdb::first());

    AddRemoveDependency(m_Structures, m_Points3D, tdb::second());
    AddRemoveDependency(m_Structures, m_CameraExtrinsics, tdb::second());
    AddRemoveDependency(m_Structures, m_CaddyStructures, tdb::data());
    AddRemoveDependency(m_Structures, m_MotionGroupTransforms, tdb::first());

    // The group is the value of a row in m_Points, whose key is the point, so removing group 3
    // removes the points that hold 3.
    AddRemoveDependency(m_MotionGroups, m_Points, tdb::data());
    AddRemoveDependency(m_MotionGroups, m_MotionGroupTransforms, tdb::second());

    AddRemoveDependency(m_Transforms, m_TransformData, tdb::first());
    // A row of m_MotionGroupTransforms names a structure, a motion group and, as its value, a
    // transform. It goes when any of the three does.
    AddRemoveDependency(m_Transforms, m_MotionGroupTransforms, tdb::data());
}

void VDatabase::VImpl::KeepLabelOfRemovedPoint(PointId point) {
    std::string label;
    // A point without a label needs no replacement.
    if (!m_PointLabels.get(point, label)) return;

    MotionGroupId group;
    // A missing group is only logged, and the label is still handed on.
    if (!m_Points.get(point, group)) {
        VANTRACE_ERROR("Internal", "Point [%d] did not have group", point);
    }
    // If point 7 of group 2 is labelled "nose", a new point of group 2 takes over "nose" and 7
    // goes without it.
    const PointId heir = m_Points.add_next(group);
    // The label was copied above, so it survives this. Unlinking first means that it is at no time
    // on both points.
    m_PointLabels.unlink(point);
    m_PointLabels.push_back(heir, label);
}

}  // namespace Fenra
