/*
 * Compiles the table stores that take index arguments after their key and value, using the member
 * bodies from tdb_table.inl. Other sources can then link against these instantiations without
 * including the bodies.
 */
#include "capture/project/Tables.h"
#include "capture/tables/tdb_table.inl"

using namespace Fenra;
using std::pair, std::tuple;
using tdb::first, tdb::second, tdb::third;

// The index arguments are part of the type: a store with the same key and value but other indices
// is a different class and needs its own line.
template class tdb_table_store<pair<TImageId, StructureId>, VCameraPose, first, second>;
template class tdb_table_store<pair<TImageId, Point2DIndex>, VBlob_V3, first, second>;
template class tdb_table_store<pair<TImageId, PointId>, Point2DIndex, first, second>;
template class tdb_table_store<pair<FrameId, SensorId>, TGrid, first, second>;
template class tdb_table_store<pair<TransformId, FrameId>, VTransformPose, first, second>;
template class tdb_table_store<pair<StructureId, MotionGroupId>, TransformId, first, second>;

template class tdb_table_store<tuple<PointId, SensorId, FrameId>, VTargetTrackKeyData, first,
                               second, third>;
template class tdb_table_store<tuple<PointId, SensorId, FrameId>, double, first, second, third>;
template class tdb_table_store<tuple<FrameId, StructureId, PointId>, VPoint3DData, first, second,
                               third>;
template class tdb_table_store<tuple<PointId, PointId, PointId>, std::string, first, second, third>;

// Here the arguments name the data rather than parts of the key.
template class tdb_table_store<PointId, MotionGroupId, tdb::data>;
template class tdb_table_store<PointId, std::string, tdb::unique_data, tdb::order>;
