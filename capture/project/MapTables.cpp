/*
 * Compiles the table stores that have only a key and a value, with no index arguments, so that
 * other sources can link against them.
 */
#include "capture/project/Tables.h"
#include "capture/tables/tdb_table.inl"

using namespace Fenra;

// One line serves every table with the same key and value types; repeating an instantiation is an
// error, even under another alias.
template class tdb_table_store<SensorId, VSensorData>;
template class tdb_table_store<FrameId, zelm::dummy>;
template class tdb_table_store<SequenceId, std::vector<FrameId>>;
template class tdb_table_store<SensorId, VImageFileSpec>;
template class tdb_table_store<SensorId, std::set<int>>;
template class tdb_table_store<SensorId, VCameraIntrinsics>;
template class tdb_table_store<PointId, TVector3>;
template class tdb_table_store<PointId, VPointIdProperties>;
template class tdb_table_store<MotionGroupId, VMotionGroupData>;
template class tdb_table_store<StructureId, std::string>;
template class tdb_table_store<SensorId, StructureId>;
template class tdb_table_store<TransformId, VTransform>;
template class tdb_table_store<SensorId, double>;
template class tdb_table_store<StickId, VStickData>;
template class tdb_table_store<StructureId, TransformId>;
