#pragma once

#include "capture/project/Database.h"

namespace Fenra {

/// The tables of one project, with the rules that keep them consistent.
class VDatabase::VImpl {
public:
    VImpl();
    ~VImpl();

    /// All tables, in the order in which they are cleared.
    std::vector<tdb_table_common*> ListTables();

    TSensorsTable m_Sensors{"Sensors"};
    TFramesTable m_Frames{"Frames"};
    TSequencesTable m_Sequences{"Sequences"};
    TImageFileSpecsTable m_ImageFileSpecs{"ImageFileSpecs"};
    TImageSequenceDropsTable m_ImageSequenceDrops{"ImageSequenceDrops"};
    TCameraIntrinsicsTable m_CameraIntrinsics{"CameraIntrinsics"};
    TCameraExtrinsicsTable m_CameraExtrinsics{"CameraExtrinsics"};
    THeadBarPointsTable m_HeadBarPoints{"HeadBarPoints"};
    TDetectionsTable m_Detections{"Detections"};
    TPointPropertiesTable m_PointProperties{"PointProperties"};
    TTrackDataTable m_TrackData{"TrackData"};
    TMotionGroupsTable m_MotionGroups{"MotionGroups"};
    TPointsTable m_Points{"Points"};
    TStructuresTable m_Structures{"Structures"};
    TCaddyStructuresTable m_CaddyStructures{"CaddyStructures"};
    TGridsTable m_Grids{"Grids"};
    TTransformsTable m_Transforms{"Transforms"};
    TTransformDataTable m_TransformData{"TransformData"};
    TMotionGroupTransformsTable m_MotionGroupTransforms{"MotionGroupTransforms"};
    TTargetTrackKeysTable m_TargetTrackKeys{"TargetTrackKeys"};
    TTargetTrackScoresTable m_TargetTrackScores{"TargetTrackScores"};
    TSensorOrientationsTable m_SensorOrientations{"SensorOrientations"};
    TPoints3DTable m_Points3D{"Points3D"};
    TPointLabelsTable m_PointLabels{"PointLabels"};
    TSticksTable m_Sticks{"Sticks"};
    TStabilizationTransformsTable m_StabilizationTransforms{"StabilizationTransforms"};

private:
    friend class VDatabase;

    void ConnectCascades();
    void KeepLabelOfRemovedPoint(PointId point);

    /// The database that hears of changes, while one has these tables installed.
    VDatabase* m_Owner = nullptr;
};

}  // namespace Fenra
