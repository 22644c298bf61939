/*
 * Hands out the tables of a VDatabase by reference, reaching through m_Impl to the VImpl that owns
 * them. Each table has two overloads, one for a mutable and one for a const database, and both
 * return the same member. Nothing is copied, locked or checked on the way, so m_Impl must point at
 * a VImpl before any of them is called. A reference belongs to the VImpl that was installed at the
 * time of the call: it dies with that object and does not follow m_Impl if that is pointed
 * elsewhere.
 */
#include "capture/project/DatabaseImpl.h"

namespace Fenra {

// clang-format off
TSensorsTable& VDatabase::GetSensors() { return m_Impl->m_Sensors; }
// Callers edit the database's own rows through this reference. Keep the result in an `auto&`,
// since a plain `auto` asks for a separate table instead.
TFramesTable& VDatabase::GetFrames() { return m_Impl->m_Frames; }
TSequencesTable& VDatabase::GetSequences() { return m_Impl->m_Sequences; }
TImageFileSpecsTable& VDatabase::GetImageFileSpecs() { return m_Impl->m_ImageFileSpecs; }
TImageSequenceDropsTable& VDatabase::GetImageSequenceDrops() { return m_Impl->m_ImageSequenceDrops; }
TCameraIntrinsicsTable& VDatabase::GetCameraIntrinsics() { return m_Impl->m_CameraIntrinsics; }
TCameraExtrinsicsTable& VDatabase::GetCameraExtrinsics() { return m_Impl->m_CameraExtrinsics; }
THeadBarPointsTable& VDatabase::GetHeadBarPoints() { return m_Impl->m_HeadBarPoints; }
TDetectionsTable& VDatabase::GetDetections() { return m_Impl->m_Detections; }
TPointPropertiesTable& VDatabase::GetPointProperties() { return m_Impl->m_PointProperties; }
TTrackDataTable& VDatabase::GetTrackData() { return m_Impl->m_TrackData; }
TMotionGroupsTable& VDatabase::GetMotionGroups() { return m_Impl->m_MotionGroups; }
// The compiler notices a getter that returns the wrong member only where the two table types
// differ, so name, return type and member have to be matched by eye when a line is copied.
TPointsTable& VDatabase::GetPoints() { return m_Impl->m_Points; }
TStructuresTable& VDatabase::GetStructures() { return m_Impl->m_Structures; }
TCaddyStructuresTable& VDatabase::GetCaddyStructures() { return m_Impl->m_CaddyStructures; }
TGridsTable& VDatabase::GetGrids() { return m_Impl->m_Grids; }
TTransformsTable& VDatabase::GetTransforms() { return m_Impl->m_Transforms; }
TTransformDataTable& VDatabase::GetTransformData() { return m_Impl->m_TransformData; }
TMotionGroupTransformsTable& VDatabase::GetMotionGroupTransforms() { return m_Impl->m_MotionGroupTransforms; }
TTargetTrackKeysTable& VDatabase::GetTargetTrackKeys() { return m_Impl->m_TargetTrackKeys; }
TTargetTrackScoresTable& VDatabase::GetTargetTrackScores() { return m_Impl->m_TargetTrackScores; }
TSensorOrientationsTable& VDatabase::GetSensorOrientations() { return m_Impl->m_SensorOrientations; }
TPoints3DTable& VDatabase::GetPoints3D() { return m_Impl->m_Points3D; }
TPointLabelsTable& VDatabase::GetPointLabels() { return m_Impl->m_PointLabels; }
TSticksTable& VDatabase::GetSticks() { return m_Impl->m_Sticks; }
// A further table needs its member in VImpl, a getter in this group and its const twin below, and
// a place in ListTables, which promises all tables.
TStabilizationTransformsTable& VDatabase::GetStabilizationTransforms() { return m_Impl->m_StabilizationTransforms; }

// The const in the return type is what stops the holder of a const database from changing rows. A
// plain or standard smart pointer does not pass its own constness on to the object it points at,
// so without that const these bodies would still compile and would hand out writable tables.
const TSensorsTable& VDatabase::GetSensors() const { return m_Impl->m_Sensors; }
const TFramesTable& VDatabase::GetFrames() const { return m_Impl->m_Frames; }
const TSequencesTable& VDatabase::GetSequences() const { return m_Impl->m_Sequences; }
const TImageFileSpecsTable& VDatabase::GetImageFileSpecs() const { return m_Impl->m_ImageFileSpecs; }
const TImageSequenceDropsTable& VDatabase::GetImageSequenceDrops() const { return m_Impl->m_ImageSequenceDrops; }
const TCameraIntrinsicsTable& VDatabase::GetCameraIntrinsics() const { return m_Impl->m_CameraIntrinsics; }
const TCameraExtrinsicsTable& VDatabase::GetCameraExtrinsics() const { return m_Impl->m_CameraExtrinsics; }
const THeadBarPointsTable& VDatabase::GetHeadBarPoints() const { return m_Impl->m_HeadBarPoints; }
const TDetectionsTable& VDatabase::GetDetections() const { return m_Impl->m_Detections; }
const TPointPropertiesTable& VDatabase::GetPointProperties() const { return m_Impl->m_PointProperties; }
const TTrackDataTable& VDatabase::GetTrackData() const { return m_Impl->m_TrackData; }
const TMotionGroupsTable& VDatabase::GetMotionGroups() const { return m_Impl->m_MotionGroups; }
const TPointsTable& VDatabase::GetPoints() const { return m_Impl->m_Points; }
const TStructuresTable& VDatabase::GetStructures() const { return m_Impl->m_Structures; }
const TCaddyStructuresTable& VDatabase::GetCaddyStructures() const { return m_Impl->m_CaddyStructures; }
const TGridsTable& VDatabase::GetGrids() const { return m_Impl->m_Grids; }
const TTransformsTable& VDatabase::GetTransforms() const { return m_Impl->m_Transforms; }
const TTransformDataTable& VDatabase::GetTransformData() const { return m_Impl->m_TransformData; }
const TMotionGroupTransformsTable& VDatabase::GetMotionGroupTransforms() const { return m_Impl->m_MotionGroupTransforms; }
const TTargetTrackKeysTable& VDatabase::GetTargetTrackKeys() const { return m_Impl->m_TargetTrackKeys; }
const TTargetTrackScoresTable& VDatabase::GetTargetTrackScores() const { return m_Impl->m_TargetTrackScores; }
const TSensorOrientationsTable& VDatabase::GetSensorOrientations() const { return m_Impl->m_SensorOrientations; }
const TPoints3DTable& VDatabase::GetPoints3D() const { return m_Impl->m_Points3D; }
const TPointLabelsTable& VDatabase::GetPointLabels() const { return m_Impl->m_PointLabels; }
const TSticksTable& VDatabase::GetSticks() const { return m_Impl->m_Sticks; }
const TStabilizationTransformsTable& VDatabase::GetStabilizationTransforms() const { return m_Impl->m_StabilizationTransforms; }
// clang-format on

}  // namespace Fenra
