#pragma once

#include <string>
#include <string_view>

#include "capture/timecode/TimecodeValue.h"

/// Such as "01:02:03;04+50 (29.97Hz NTSC Drop)". The sub-frame part is a percentage of the frame,
/// and 0 without a standard. The day is not shown.
std::string TimecodeToString(const VTimecodeValue& timecode, bool withStandard, bool withSubframe);

/// Such as "01_02_03_04_50", for file names.
std::string TimecodeToStringUnderscored(const VTimecodeValue& timecode, bool withSubframe);

/// The time from `first` to a later `second`, in real seconds and frames of `first`'s standard.
std::string TimecodeDifferenceToString(const VTimecodeValue& first, const VTimecodeValue& second);

/// Reads the form of `TimecodeToString`, with a sub-frame part of exactly two digits. An unknown
/// or missing name leaves the standard undefined. False, with `timecode` untouched, for other text.
bool TimecodeFromString(std::string_view text, VTimecodeValue& timecode);
