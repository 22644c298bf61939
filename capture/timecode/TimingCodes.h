#pragma once

/// The two codes with which a recorder states its frame timing. A positive first code is the
/// frequency in Hz of a free-running clock, and the second then counts that clock's ticks in a
/// frame. Negative codes are an `ELtcFrequencyCode` and an `ELtcMultiplier`.

#include <cstdint>

enum ELtcFrequencyCode : std::int32_t {
    ELtcFrequency23_97 = -1,
    ELtcFrequency24 = -2,
    ELtcFrequency25 = -3,
    ELtcFrequency29_97 = -4,
    ELtcFrequency30 = -5,
};

/// Frames captured for each frame of the timecode.
enum ELtcMultiplier : std::int32_t {
    ELtcMultiplier1 = -1,
    ELtcMultiplier2 = -2,
    ELtcMultiplier2_5 = -3,
};

/// One clock tick or one timecode frame, in the ticks of `kTicksPerSecond`; 0 for an unknown code.
std::uint32_t TickPeriodFromFrequencyCode(std::int32_t frequencyOrLtcCode);

/// One captured frame, in the ticks of `kTicksPerSecond`; 0 for unknown codes.
std::uint32_t FramePeriodFromTimingCodes(std::int32_t frequencyOrLtcCode,
                                         std::int32_t ticksOrMultiplier);

/// Captured frames a second. An unknown frequency code counts as 1 Hz.
double FrameRateFromTimingCodes(std::int32_t frequencyOrLtcCode, std::int32_t ticksOrMultiplier);
