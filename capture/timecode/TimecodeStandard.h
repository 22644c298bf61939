#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Times are counted in ticks, of which every broadcast frame period is a whole number.
inline constexpr std::int64_t kTicksPerSecond = 1'080'000'000;

/// Stored in files by value. Any code that is not listed counts as undefined.
enum ETimecodeStandard : std::int32_t {
    ETimecodeStandardUndefined = -1,
    ETimecodeStandard24 = 0,
    ETimecodeStandard23_97 = 1,
    ETimecodeStandard25 = 2,
    ETimecodeStandard30 = 3,
    ETimecodeStandard29_97 = 4,
    ETimecodeStandard29_97Drop = 5,
};

/// In ticks; 0 for an undefined standard.
std::uint32_t TimecodeStandardFramePeriod(std::int32_t standard);
/// Frame labels in a timecode second; 0 for an undefined standard.
int TimecodeStandardNominalRate(std::int32_t standard);

/// The full name, such as "29.97Hz NTSC Drift".
std::string TimecodeStandardToString(std::int32_t standard);
/// Such as "29.97Hz NTSC".
std::string TimecodeStandardToDisplayString(std::int32_t standard);
/// Such as "29.97Hz".
std::string TimecodeStandardToShortString(std::int32_t standard);

/// Knows the full names only, exactly as spelled.
ETimecodeStandard TimecodeStandardFromString(std::string_view name);

/// How many pictures of `period` ticks a timecode frame has, as nearly as a recorder's clock can
/// count them; 0 where that is no whole number.
std::int64_t CountPicturesInFrame(std::int64_t period, std::int32_t standard);

/// The non-drop standard whose frame has one to eight such pictures, or else 23.97 Hz.
ETimecodeStandard TimecodeStandardFromFramePeriod(std::uint64_t period);

/// Goes by a rate text such as "29.97", and by `period` where that names no standard.
ETimecodeStandard TimecodeStandardFromRate(std::string_view rate, bool dropFrame,
                                           std::uint64_t period);
