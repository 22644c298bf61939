#pragma once

/// The types of a project's tables. They are compiled once, in MapTables.cpp and IndexedTables.cpp.

#include "capture/project/Rows.h"
#include "capture/tables/tdb_table.h"
#include "capture/tables/tdb_table_pik.h"
#include "capture/tables/tdb_table_sequenced.h"

namespace Fenra {

using TSensorsTable = tdb_table_pik<SensorId, VSensorData>;
using TFramesTable = tdb_table_pik_only<FrameId>;
using TSequencesTable = tdb_table_pik<SequenceId, std::vector<FrameId>>;
using TImageFileSpecsTable = tdb_table<SensorId, VImageFileSpec>;
using TImageSequenceDropsTable = tdb_table<SensorId, std::set<int>>;
using TCameraIntrinsicsTable = tdb_table<SensorId, VCameraIntrinsics>;
using TCameraExtrinsicsTable = tdb_table_2id<TImageId, StructureId, VCameraPose>;
using THeadBarPointsTable = tdb_table<PointId, TVector3>;
using TDetectionsTable = tdb_table_2id<TImageId, Point2DIndex, VBlob_V3>;
using TPointPropertiesTable = tdb_table<PointId, VPointIdProperties>;
using TTrackDataTable = tdb_table_2id<TImageId, PointId, Point2DIndex>;
using TMotionGroupsTable = tdb_table_pik<MotionGroupId, VMotionGroupData>;
using TPointsTable = tdb_table_ui_enhanced<PointId, MotionGroupId>;
using TStructuresTable = tdb_table_pik<StructureId, std::string>;
using TCaddyStructuresTable = tdb_table<SensorId, StructureId>;
using TGridsTable = tdb_table_2id<FrameId, SensorId, TGrid>;
using TTransformsTable = tdb_table_pik<TransformId, VTransform>;
using TTransformDataTable = tdb_table_2id<TransformId, FrameId, VTransformPose>;
using TMotionGroupTransformsTable = tdb_table_2id<StructureId, MotionGroupId, TransformId>;
using TTargetTrackKeysTable = tdb_table_3id<PointId, SensorId, FrameId, VTargetTrackKeyData>;
using TTargetTrackScoresTable = tdb_table_3id<PointId, SensorId, FrameId, double>;
using TSensorOrientationsTable = tdb_table<SensorId, double>;
using TPoints3DTable = tdb_table_3id<FrameId, StructureId, PointId, VPoint3DData>;
using TPointLabelsTable = tdb_table_sequenced<PointId, std::string>;
using TSticksTable = tdb_table_pik<StickId, VStickData>;
using TStabilizationTransformsTable = tdb_table<StructureId, TransformId>;

/// The labels as a project file holds them: unique names in list order. No project owns one.
using TStoredLabelsTable =
    tdb_table_ui_enhanced<PointId, std::string, tdb::unique_data, tdb::order>;

}  // namespace Fenra
