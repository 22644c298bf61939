/*
 * Checks the row types of the tables: pose arithmetic against Eigen, tolerant and exact equality,
 * the columns shown for a row, and the conversion of frame rates. Column tests go through one
 * helper, which compares the names derived from a type with the values derived from an object. The
 * widths and a detection row are then read through real tables, where the key columns come first.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <bit>

#include "capture/project/Database.h"
#include "capture/project/EigenViews.h"

using namespace Fenra;
using testing::ElementsAre;

namespace {

// Rotates first and then shifts. The axis is a unit vector perpendicular to the shift, because
// AngleAxis needs a normalised axis.
Eigen::Isometry3d motion(double angle, const Eigen::Vector3d& shift) {
    return Eigen::Translation3d(shift) * Eigen::AngleAxisd(angle, shift.unitOrthogonal());
}

TEST(Rows, PosesAgreeWithEigen) {
    const Eigen::Isometry3d a = motion(0.7, {1, 2, 3});
    const Eigen::Isometry3d b = motion(-1.9, {-4, 5, 0.5});
    VPose pose;
    pose.SetRt(ToArray(a.matrix()));
    // Multiplies on the right: the result is a * b, so b acts first.
    pose.Compose(ToArray(b.linear()), ToArray(b.translation()));
    EXPECT_TRUE(AsEigen(pose.GetRt()).isApprox((a * b).matrix()));

    TMatrix4 centred = pose.GetRtWithCentre();
    // The centred matrix takes the point `t` to the origin, up to rounding.
    EXPECT_LT((AsEigen(centred) * AsEigen(pose.t).homogeneous()).head<3>().norm(), 1e-12);
    // Scales the whole last column, including its bottom 1, which becomes -2. Reading it back must
    // divide by that entry to recover the centre.
    AsEigen(centred).col(3) *= -2;
    VPose restored;
    EXPECT_FALSE(restored.SetRtWithCentre({}));
    EXPECT_TRUE(restored.SetRtWithCentre(centred));
    EXPECT_TRUE(IsNearlyEqual(restored, pose));
}

TEST(Rows, Tolerances) {
    EXPECT_TRUE(IsNearlyEqual(VPose{.t = {5e-7, 0, 0}}, VPose{}));
    EXPECT_FALSE(IsNearlyEqual(VPose{.t = {0, 0, 2e-6}}, VPose{}));
    VPose tilted;
    // The limit for rotations is tighter than for translations: 2e-8 is too much here, while 5e-7
    // passes above.
    tilted.R[2][1] = 2e-8;
    EXPECT_FALSE(IsNearlyEqual(tilted, VPose{}));
    // Exact equality is not a comparison of bits: a NaN counts as equal to 0, while the tiny
    // 1e-300 does not.
    EXPECT_TRUE((VPose{.t = {NAN, 0, 0}} == VPose{}));
    EXPECT_FALSE((VPose{.t = {0, 1e-300, 0}} == VPose{}));

    // The localization status is ignored by the tolerant comparison, but the detection method
    // below must match.
    EXPECT_TRUE(IsNearlyEqual(VBlob_V3{.x = 5e-6f, .LocalizationStatus = 1}, VBlob_V3{}));
    EXPECT_FALSE(IsNearlyEqual(VBlob_V3{.score = 2e-5f}, VBlob_V3{}));
    EXPECT_FALSE(IsNearlyEqual(VBlob_V3{.DetectionMethod = 1}, VBlob_V3{}));
    EXPECT_TRUE(IsNearlyEqual(VPoint3DData{.Point = {5e-7}, .Transient = {}}, VPoint3DData{}));
    EXPECT_FALSE(IsNearlyEqual(VPoint3DData{.Type = 2}, VPoint3DData{}));
}

TEST(Rows, AnImageIdIsWrittenAsAPair) {
    EXPECT_EQ((std::ostringstream() << TImageId{FrameId(12), SensorId(3)}).str(), "(12, 3)");
}

// Both functions append, so one value can give several columns. The names come from the type alone
// and must line up with the values.
template <class T>
void expectColumns(const T& value, const std::vector<std::string>& names,
                   const std::vector<tdb_variant>& values) {
    std::vector<std::string> listedNames;
    std::vector<tdb_variant> listedValues;
    tdb_append_field_names<T>(listedNames);
    tdb_append_variant(value, listedValues);
    EXPECT_EQ(listedNames, names);
    EXPECT_EQ(listedValues, values);
}

TEST(Rows, Columns) {
    // Ids are shown as signed 32-bit numbers: 0x100000005 loses its high part and gives 5, and
    // 0x80000000 becomes INT32_MIN. A default id shows as -1.
    expectColumns(std::tuple(FrameId(0x100000005), PointId(0x80000000), StickId()),
                  {"FrameId", "PointId", "Unknown KeyId"}, {5, INT32_MIN, -1});
    expectColumns(std::set{7, 3, 12}, {"set<int>"}, {"3 7 12 "});
    expectColumns(std::vector<FrameId>(4), {"vector<FrameId>"}, {" size=4"});
    expectColumns(TVector3{1, 2, 3}, {"x", "y", "z"}, {1.0, 2.0, 3.0});
    expectColumns(VImageFileSpec{"a", false, 9}, {"file spec", "multi-file", "start frame"},
                  {"a", "false", 9});
    expectColumns(VPointIdProperties{.Color = {1, 0.5, 0}}, {"colour", "banned", "score"},
                  {"rgb(1.000000,0.500000,0.000000)", "??", 0.5});
    expectColumns(VMotionGroupData{"g", 5}, {"name", "type"}, {"g", "ENonRigid"});
    expectColumns(VTransform{"t", 1, -1}, {"name", "type", "parent"}, {"t", "animated", -1});
    // A type without columns of its own shows its type name as both heading and value.
    expectColumns(VStickData{}, {"Fenra::VStickData"}, {"Fenra::VStickData"});

    VDatabase db;
    std::vector<std::size_t> widths;
    for (const tdb_table_common* table : db.GetTables()) widths.push_back(table->num_fields());
    EXPECT_THAT(widths, ElementsAre(5, 1, 2, 4, 8, 15, 4, 8, 4, 3, 2, 7, 2, 2, 3, 4, 14, 3, 4, 2, 2,
                                    4, 4, 4, 2, 2));

    auto& detections = db.GetDetections();
    detections.add({{FrameId(7), SensorId(2)}, Point2DIndex(4)}, {1, 2, 3, 4, 5, 6});
    // The sensor comes before the frame, although the key holds them the other way round: 2, 7,
    // then index 4. Five of the blob's fields follow; the sixth is not shown.
    EXPECT_EQ(detections.row_values(detections.keys_as_any().at(0)),
              (std::vector<tdb_variant>{2, 7, 4, 1.0, 2.0, 3.0, 4.0, 5.0}));
    // A key of the wrong type, or an empty one, gives an empty row instead of an exception.
    EXPECT_TRUE(detections.row_values(FrameId(7)).empty());
    EXPECT_TRUE(detections.row_values({}).empty());
}

TEST(FrameRate, Conversions) {
    struct Case {
        const char* text;
        // Compared as bits, so no rounding is forgiven. The pattern for 47.94 is that for 23.97
        // with the exponent one higher, exactly twice the rate.
        std::uint64_t fpsBits;
        int standard;
    };
    for (const auto& [text, fpsBits, standard] :
         {Case{"23.97", 0x4037F9DCB5112287, 1}, Case{"29.97", 0x403DF853E2556B29, 4},
          Case{"47.94", 0x4047F9DCB5112287, 1}, Case{"59.94", 0x404DF853E2556B29, 4},
          Case{"50", 0x4049000000000000, 2}, Case{"23.976", 0, -1}, Case{"24 ", 0, -1},
          Case{"", 0, -1}}) {
        const EFenraFrameRate rate = FrameRateFromString(text);
        EXPECT_EQ(std::bit_cast<std::uint64_t>(FrameRateToFps(rate)), fpsBits) << text;
        EXPECT_EQ(FrameRateToTimecodeStandard(rate), standard) << text;
    }
    EXPECT_EQ(FrameRateToName(EFenraFrameRate(8)), "EFenraFrameRate59_94");
    EXPECT_EQ(FrameRateToFps(EFenraFrameRate(-1)), 0);
}

}  // namespace
