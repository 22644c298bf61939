/*
 * Describes at compile time how keys and rows are laid out as elements of a dataset, by the names,
 * offsets, fields and codings of their members and a total size. kLayout is looked up by type, and
 * larger layouts are built from smaller ones, so a specialization has to stand above its first
 * use. A type without one gets nullptr, and a nested use that asks for its size does not compile.
 * Offsets are set by hand and need not match the C++ struct, whose fields are reached through
 * member pointers.
 */
#pragma once

#include "capture/project/Database.h"
#include "capture/project/LegacyBlob.h"
#include "capture/store/Coding.h"

// How each kind of key and row is stored. Names, offsets and sizes are the file format.

namespace Fenra::Store {

/// A detection as files before version 0.6 hold it: half its axes, and its second moments.
struct VBlob_V1 {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    // ConvertBlobV1ToV3 derives the angle from these three, and today's record does not keep them.
    float termX = 0;
    float termY = 0;
    float termXY = 0;
    // Narrowed to a float on conversion, so digits beyond a float's precision are lost.
    double score = 0;
    // One value that WithOrigin splits into the detection method, the colour and the localization
    // status.
    EHowWasItGenerated HowWasItGenerated{};
};

using TProperty = std::pair<std::string, std::string>;

/// The coding of a `T`.
template <class T>
constexpr auto kLayout = nullptr;

// The integer codings name exact widths, so the stored size does not depend on the platform's
// `int`.
constexpr VNumber<std::uint8_t> kByte;
constexpr VNumber<std::int32_t> kInt;
constexpr VNumber<std::uint32_t> kUnsigned;
constexpr VNumber<float> kFloat;
constexpr VNumber<double> kDouble;
// In the layouts below, the member after a flag starts four bytes after it.
constexpr VFlag kFlag;
// A text takes eight bytes in its row, whatever its length, since the row holds a pointer to the
// characters.
constexpr VText kText;

// The wrapping adds a name but no bytes: three doubles take 24, and a 3 by 3 matrix takes 72. A
// bare VArray of the same extents is a different stored type, so the two cannot be exchanged.
template <class T, hsize_t... Extents>
constexpr auto kVector = Wrapped("data", VArray<T, Extents...>());

// clang-format off
template <> inline constexpr auto kLayout<double> = kDouble;
template <> inline constexpr auto kLayout<std::string> = kText;
template <> inline constexpr auto kLayout<TVector3> = kVector<double, 3>;
// Sequences vary in length from row to row, so their elements lie outside the row. On reading they
// come out of the same limited arena as the texts.
template <> inline constexpr auto kLayout<std::set<int>> = VSequence();
template <> inline constexpr auto kLayout<std::vector<FrameId>> = VSequence();

// The tag tells kinds of id apart in C++ and leaves no trace in the file: two ids over the same
// integer type are stored alike.
template <class TInteger, int Tag>
constexpr auto kLayout<VIntegral<TInteger, Tag>> = Wrapped("value", VNumber<TInteger>());

// Stored under the names of a pair, although the struct calls its fields Frame and Sensor. Each id
// has eight bytes to itself, even where it needs four.
template <> inline constexpr auto kLayout<TImageId> = VCompound(16,
    Member("first",  0, &TImageId::Frame,  kLayout<FrameId>),
    Member("second", 8, &TImageId::Sensor, kLayout<SensorId>));

/// Two 32-bit ids lie side by side; any other part of a key takes whole 8-byte words.
template <class A, class B>
constexpr auto kLayout<std::pair<A, B>> = [] {
    // Two 4-byte ids give a word of 4, so the second lies at 4 and the whole takes 8 bytes. If
    // either part has another size, the word is 8.
    constexpr std::size_t kWord = kLayout<A>.Size() == 4 && kLayout<B>.Size() == 4 ? 4 : 8;
    // A first part longer than a word pushes the second back. In a TDetectionKey the image takes
    // 16 bytes, so the index lies at 16 and the key takes 24. The second part gets one word, so it
    // must not be larger than that.
    constexpr std::size_t kSecond = std::max(kLayout<A>.Size(), kWord);
    return VCompound(kSecond + kWord,
        Member("first",  0,       VElement<0>(), kLayout<A>),
        Member("second", kSecond, VElement<1>(), kLayout<B>));
}();

// Unlike a pair, a triple never packs its ids: three of 4 bytes still take 24. Each part has to
// fit into 8 bytes.
template <class A, class B, class C>
constexpr auto kLayout<std::tuple<A, B, C>> = VCompound(24,
    Member("first",  0,  VElement<0>(), kLayout<A>),
    Member("second", 8,  VElement<1>(), kLayout<B>),
    Member("third",  16, VElement<2>(), kLayout<C>));

// The members leave no gaps: one double and three pairs of doubles make 8 + 3 * 16 = 56 bytes.
template <> inline constexpr auto kLayout<VCameraIntrinsics> = VCompound(56,
    Member("FocalLength",    0,  &VCameraIntrinsics::FocalLength,    kDouble),
    Member("PrincipalPoint", 8,  &VCameraIntrinsics::PrincipalPoint, kVector<double, 2>),
    Member("RadialCentre",   24, &VCameraIntrinsics::RadialCentre,   kVector<double, 2>),
    Member("RadialParams",   40, &VCameraIntrinsics::RadialParams,   kVector<double, 2>));

// The nine doubles of `R` end at byte 72, where `t` begins.
template <> inline constexpr auto kLayout<VPose> = VCompound(96,
    Member("R", 0,  &VPose::R, kVector<double, 3, 3>),
    Member("t", 72, &VPose::t, kVector<double, 3>));

// Color and BannedSensors are bare arrays, without the "data" wrapping that vectors have
// elsewhere. Files are laid out this way, so kVector would not do here.
template <> inline constexpr auto kLayout<VPointIdProperties> = VCompound(48,
    Member("Color",         0,  &VPointIdProperties::Color,         VArray<double, 3>()),
    Member("BannedSensors", 24, &VPointIdProperties::BannedSensors, VArray<std::uint32_t, 4>()),
    Member("Score",         40, &VPointIdProperties::Score,         kDouble));

// Has to stay above the layout of VPoint3DData, which contains it.
template <> inline constexpr auto kLayout<VTimelyMetrics> = VCompound(16,
    Member("m_AspectRatioConsistency", 0,  &VTimelyMetrics::m_AspectRatioConsistency, kFloat),
    Member("m_DistanceFromRest",       4,  &VTimelyMetrics::m_DistanceFromRest,       kFloat),
    Member("m_Ellipseness",            8,  &VTimelyMetrics::m_Ellipseness,            kFloat),
    Member("m_ReconstructionQuality",  12, &VTimelyMetrics::m_ReconstructionQuality,  kFloat));

// The metrics start at 28 and take 16 bytes, so the members end at 44. The remaining 20 bytes
// belong to the row's size but to no member.
template <> inline constexpr auto kLayout<VPoint3DData> = VCompound(64,
    Member("Point",         0,  &VPoint3DData::Point,         kVector<double, 3>),
    Member("Type",          24, &VPoint3DData::Type,          kInt),
    Member("TimelyMetrics", 28, &VPoint3DData::TimelyMetrics, kLayout<VTimelyMetrics>));

template <> inline constexpr auto kLayout<VSensorData> = VCompound(24,
    Member("Name",        0,  &VSensorData::Name,        kText),
    Member("AspectRatio", 8,  &VSensorData::AspectRatio, kDouble),
    Member("Width",       16, &VSensorData::Width,       kUnsigned),
    Member("Height",      20, &VSensorData::Height,      kUnsigned));

// The members end at byte 12. The size of 16 keeps the 8-byte text aligned in the next row.
template <> inline constexpr auto kLayout<VMotionGroupData> = VCompound(16,
    Member("Name", 0, &VMotionGroupData::Name, kText),
    Member("Type", 8, &VMotionGroupData::Type, kInt));

template <> inline constexpr auto kLayout<VTransform> = VCompound(16,
    Member("Name",     0,  &VTransform::Name,     kText),
    Member("Animated", 8,  &VTransform::Animated, kFlag),
    Member("Parent",   12, &VTransform::Parent,   kInt));

// Each point id has eight bytes to itself, as in TImageId, and the four doubles of the colour fill
// the rest.
template <> inline constexpr auto kLayout<VStickData> = VCompound(48,
    Member("PointA", 0,  &VStickData::PointA, kLayout<PointId>),
    Member("PointB", 8,  &VStickData::PointB, kLayout<PointId>),
    Member("Color",  16, &VStickData::Color,  kVector<double, 4>));

template <> inline constexpr auto kLayout<VTargetTrackKeyData> = VCompound(32,
    Member("Search", 0,  &VTargetTrackKeyData::Search, kVector<std::int32_t, 4>),
    Member("Patch",  16, &VTargetTrackKeyData::Patch,  kVector<std::int32_t, 4>));

template <> inline constexpr auto kLayout<VImageFileSpec> = VCompound(16,
    Member("FileSpec",   0,  &VImageFileSpec::FileSpec,   kText),
    Member("MultiFile",  8,  &VImageFileSpec::MultiFile,  kFlag),
    Member("StartFrame", 12, &VImageFileSpec::StartFrame, kInt));

// The four jam-sync bytes share one 4-byte word, from 12 to 15. The flag at 28 is followed by a
// gap up to 32, which puts both texts on multiples of eight.
template <> inline constexpr auto kLayout<VTimecodeData> = VCompound(48,
    Member("TickFrequencyOrLtcFrequencyCode",  0, &VTimecodeData::TickFrequencyOrLtcFrequencyCode, kInt),
    Member("FramePeriodInTicksOrLtcMultipler", 4, &VTimecodeData::FramePeriodInTicksOrLtcMultipler, kInt),
    Member("StartCaptureFrameNumber", 8,  &VTimecodeData::StartCaptureFrameNumber, kUnsigned),
    Member("JamsyncTimecodeHours",    12, &VTimecodeData::JamsyncTimecodeHours,    kByte),
    Member("JamsyncTimecodeMinutes",  13, &VTimecodeData::JamsyncTimecodeMinutes,  kByte),
    Member("JamsyncTimecodeSeconds",  14, &VTimecodeData::JamsyncTimecodeSeconds,  kByte),
    Member("JamsyncTimecodeFrames",   15, &VTimecodeData::JamsyncTimecodeFrames,   kByte),
    Member("BurnInFrame0",            16, &VTimecodeData::BurnInFrame0,            kInt),
    Member("TimecodeStandard",        20, &VTimecodeData::TimecodeStandard,        kInt),
    Member("SystemFrameRate",         24, &VTimecodeData::SystemFrameRate,         kInt),
    Member("IsJamSynced",             28, &VTimecodeData::IsJamSynced,             kFlag),
    Member("LtcRateProperty",         32, &VTimecodeData::LtcRateProperty,         kText),
    Member("SystemFrameRateProperty", 40, &VTimecodeData::SystemFrameRateProperty, kText));

// Six floats and three bytes make 27, rounded up to 28 so that the floats of the next row stay
// aligned. A thousand detections take 28,000 bytes, against 80,000 in either older layout.
template <> inline constexpr auto kLayout<VBlob_V3> = VCompound(28,
    Member("x",                  0,  &VBlob_V3::x,                  kFloat),
    Member("y",                  4,  &VBlob_V3::y,                  kFloat),
    Member("width",              8,  &VBlob_V3::width,              kFloat),
    Member("height",             12, &VBlob_V3::height,             kFloat),
    Member("angle",              16, &VBlob_V3::angle,              kFloat),
    Member("score",              20, &VBlob_V3::score,              kFloat),
    Member("DetectionColor",     24, &VBlob_V3::DetectionColor,     kByte),
    Member("DetectionMethod",    25, &VBlob_V3::DetectionMethod,    kByte),
    Member("LocalizationStatus", 26, &VBlob_V3::LocalizationStatus, kByte));

// Fills its 80 bytes without a gap. ConvertBlobV2ToV3 takes the position, axes, angle,
// `tor_blobness` and origin, and drops the rest.
template <> inline constexpr auto kLayout<VBlob_V2> = VCompound(80,
    Member("x",                 0,  &VBlob_V2::x,                 kFloat),
    Member("y",                 4,  &VBlob_V2::y,                 kFloat),
    Member("width",             8,  &VBlob_V2::width,             kFloat),
    Member("height",            12, &VBlob_V2::height,            kFloat),
    Member("angle",             16, &VBlob_V2::angle,             kFloat),
    Member("termX",             20, &VBlob_V2::termX,             kFloat),
    Member("termY",             24, &VBlob_V2::termY,             kFloat),
    Member("termXY",            28, &VBlob_V2::termXY,            kFloat),
    Member("tor_blobness",      32, &VBlob_V2::tor_blobness,      kDouble),
    Member("tor_bwthresh",      40, &VBlob_V2::tor_bwthresh,      kUnsigned),
    Member("tor_radii_idx",     44, &VBlob_V2::tor_radii_idx,     kVector<std::int32_t, 3>),
    Member("tor_pos_nms",       56, &VBlob_V2::tor_pos_nms,       kVector<double, 2>),
    Member("tor_pixel_count",   72, &VBlob_V2::tor_pixel_count,   kUnsigned),
    Member("HowWasItGenerated", 76, &VBlob_V2::HowWasItGenerated, kInt));

// As long as a VBlob_V2 and with the origin at the same offset, but byte 16 holds `termX` where
// the later record has the angle. The size cannot tell the two apart, so ReadDetections goes by
// the version. No member covers bytes 28 to 31 or 40 to 75.
template <> inline constexpr auto kLayout<VBlob_V1> = VCompound(80,
    Member("x",                 0,  &VBlob_V1::x,                 kFloat),
    Member("y",                 4,  &VBlob_V1::y,                 kFloat),
    Member("width",             8,  &VBlob_V1::width,             kFloat),
    Member("height",            12, &VBlob_V1::height,            kFloat),
    Member("termX",             16, &VBlob_V1::termX,             kFloat),
    Member("termY",             20, &VBlob_V1::termY,             kFloat),
    Member("termXY",            24, &VBlob_V1::termXY,            kFloat),
    Member(nullptr,             32, &VBlob_V1::score,             kDouble),
    Member("HowWasItGenerated", 76, &VBlob_V1::HowWasItGenerated, kInt));
// clang-format on

}  // namespace Fenra::Store
