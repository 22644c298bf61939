// How the project's keys and rows appear in a table's `field_names` and `row_values`.

#include "capture/project/Rows.h"
#include "capture/tables/tdb_columns.h"
#include "libs/diagnostics/Log.h"

// Only the geometry is shown. Two detections that differ just in score, colour, method or status
// give the same columns.
void tdb_add_columns(const VBlob_V3& blob, tdb_columns& columns) {
    columns.add("Blob.x", blob.x);
    columns.add("Blob.y", blob.y);
    columns.add("Blob.width", blob.width);
    columns.add("Blob.height", blob.height);
    columns.add("Blob.angle", blob.angle);
}

void tdb_add_columns(const Fenra::TVector3& position, tdb_columns& columns) {
    columns.add("x", position[0]);
    columns.add("y", position[1]);
    columns.add("z", position[2]);
}

namespace Fenra {

// The tag is an index into the names, so their order must follow the numbering of the tags: 0
// gives PointId and 3 gives FrameId. A negative tag, or one from 8 up, gets the fallback name and
// still shows its value.
void AddIdColumn(int tag, std::uint64_t value, tdb_columns& columns) {
    constexpr std::array kNamesByTag{"PointId",     "SensorId",      "SequenceId",  "FrameId",
                                     "StructureId", "MotionGroupId", "TransformId", "Point2DIndex"};
    const bool isNamed = tag >= 0 && tag < std::ssize(kNamesByTag);
    // The cast keeps the low 32 bits where int has that size, so an id with all bits set appears
    // as -1.
    columns.add(isNamed ? kNamesByTag[tag] : "Unknown KeyId", static_cast<int>(value));
}

// An image has no column of its own. It appears as its sensor followed by its frame, each through
// the overload for its own type.
void tdb_add_columns(const TImageId& image, tdb_columns& columns) {
    tdb_add_columns(image.Sensor, columns);
    tdb_add_columns(image.Frame, columns);
}

void tdb_add_columns(const VSensorData& sensor, tdb_columns& columns) {
    columns.add("name", sensor.Name);
    columns.add("aspect ratio", sensor.AspectRatio);
    columns.add("width", static_cast<int>(sensor.Width));
    columns.add("height", static_cast<int>(sensor.Height));
}

void tdb_add_columns(const VImageFileSpec& file, tdb_columns& columns) {
    columns.add("file spec", file.FileSpec);
    columns.add("multi-file", file.MultiFile ? "true" : "false");
    columns.add("start frame", file.StartFrame);
}

void tdb_add_columns(const VCameraIntrinsics& intrinsics, tdb_columns& columns) {
    columns.add("focal length", intrinsics.FocalLength);
    columns.add("pp x", intrinsics.PrincipalPoint[0]);
    columns.add("pp y", intrinsics.PrincipalPoint[1]);
    columns.add("radial x", intrinsics.RadialCentre[0]);
    columns.add("radial y", intrinsics.RadialCentre[1]);
    columns.add("radial k0", intrinsics.RadialParams[0]);
    columns.add("radial k1", intrinsics.RadialParams[1]);
}

// Gives twelve columns: the translation first, then the rotation row by row, so R[0][2] comes just
// before R[1][0]. The names are spelled out in tables whose indices match those of the values.
void tdb_add_columns(const VPose& pose, tdb_columns& columns) {
    static constexpr const char* kTranslation[3] = {"t[0]", "t[1]", "t[2]"};
    static constexpr const char* kRotation[3][3] = {{"R[0][0]", "R[0][1]", "R[0][2]"},
                                                    {"R[1][0]", "R[1][1]", "R[1][2]"},
                                                    {"R[2][0]", "R[2][1]", "R[2][2]"}};
    for (int i = 0; i < 3; ++i) columns.add(kTranslation[i], pose.t[i]);
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) columns.add(kRotation[i][j], pose.R[i][j]);
    }
}

void tdb_add_columns(const VPointIdProperties& properties, tdb_columns& columns) {
    // The binding needs a Color of exactly three elements; the three share one column.
    const auto& [red, green, blue] = properties.Color;
    columns.add("colour", Vantrace::Format("rgb(%f,%f,%f)", red, green, blue));
    columns.add("banned", "??");
    columns.add("score", properties.Score);
}

void tdb_add_columns(const VMotionGroupData& group, tdb_columns& columns) {
    columns.add("name", group.Name);
    // Any type other than ERigid is shown as ENonRigid.
    columns.add("type", group.Type == VMotionGroupData::ERigid ? "ERigid" : "ENonRigid");
}

void tdb_add_columns(const VTransform& transform, tdb_columns& columns) {
    columns.add("name", transform.Name);
    columns.add("type", transform.Animated ? "animated" : "static");
    columns.add("parent", transform.Parent);
}

// The call for the position is qualified because name lookup inside Fenra stops at the overloads
// declared here, while the one for a bare position is in the global namespace. Its x, y and z come
// before the type.
void tdb_add_columns(const VPoint3DData& point, tdb_columns& columns) {
    ::tdb_add_columns(point.Point, columns);
    columns.add("type", point.Type);
}

void tdb_add_columns(const std::vector<FrameId>& frames, tdb_columns& columns) {
    // Only the number of frames is shown, not their ids: three frames give " size=3", with the
    // leading space.
    columns.add("vector<FrameId>", " size=" + std::to_string(frames.size()));
}

}  // namespace Fenra
