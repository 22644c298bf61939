#pragma once

/// A label number counts every timecode label since midnight, whether or not a frame bears it.

#include <cstdint>

/// SMPTE 12M drop-frame counting skips this many labels in each minute but every tenth.
inline constexpr std::int64_t kDroppedLabels = 2;

std::int64_t DropFrameTimecodeToFrameCount(std::int64_t labelNumber);
std::int64_t FrameCountToDropFrameTimecode(std::int64_t frameCount);

/// The whole seconds that the frames last. False, with the outputs untouched, for a code that is no
/// `ETimecodeStandard`.
bool FrameCountToSecondsForStandard(std::uint32_t standard, std::uint32_t frameCount,
                                    std::int32_t& nominalRate, std::uint64_t& seconds);
