/*
 * Turns a recorder's pair of timing codes into periods and rates. The sign of the first code
 * chooses the path: a positive one is divided out as a clock frequency, a negative one is mapped
 * to a timecode standard whose frame period is then split by the multiplier.
 */
#include "capture/timecode/TimingCodes.h"

#include "capture/timecode/TimecodeStandard.h"

namespace {

ETimecodeStandard StandardOf(std::int32_t ltcCode) {
    switch (ltcCode) {
        case ELtcFrequency23_97: return ETimecodeStandard23_97;
        case ELtcFrequency24: return ETimecodeStandard24;
        case ELtcFrequency25: return ETimecodeStandard25;
        case ELtcFrequency29_97: return ETimecodeStandard29_97;
        case ELtcFrequency30: return ETimecodeStandard30;
        default: return ETimecodeStandardUndefined;
    }
}

}  // namespace

std::uint32_t TickPeriodFromFrequencyCode(std::int32_t frequencyOrLtcCode) {
    // Drops the remainder: a clock of 74'250'000 Hz gives 14 ticks, not 14.5. Multiplying this
    // result by a tick count would add up the error.
    if (frequencyOrLtcCode > 0) return kTicksPerSecond / frequencyOrLtcCode;
    return TimecodeStandardFramePeriod(StandardOf(frequencyOrLtcCode));
}

std::uint32_t FramePeriodFromTimingCodes(std::int32_t frequencyOrLtcCode,
                                         std::int32_t ticksOrMultiplier) {
    if (frequencyOrLtcCode > 0) {
        // One tick of a clock such as that of 74.25 MHz lasts no whole number of ours.
        const std::int64_t elapsed = kTicksPerSecond * ticksOrMultiplier;
        // Multiplies before dividing, and the added half rounds to nearest: 3'093'750 ticks of
        // that clock give 45'000'000, a 24 Hz frame.
        return static_cast<std::uint32_t>((elapsed + frequencyOrLtcCode / 2) / frequencyOrLtcCode);
    }
    const std::uint32_t tick = TickPeriodFromFrequencyCode(frequencyOrLtcCode);
    switch (ticksOrMultiplier) {
        case ELtcMultiplier1: return tick;
        case ELtcMultiplier2: return tick / 2;
        // Two and a half captured frames share one timecode frame, so each lasts two fifths of it:
        // 45'000'000 becomes 18'000'000, or 60 Hz.
        case ELtcMultiplier2_5: return 2 * tick / 5;
        default: return 0;
    }
}

double FrameRateFromTimingCodes(std::int32_t frequencyOrLtcCode, std::int32_t ticksOrMultiplier) {
    if (frequencyOrLtcCode >= 0) {
        // A tick count of 0 gives 1 instead of dividing by zero.
        return ticksOrMultiplier ? static_cast<double>(frequencyOrLtcCode) / ticksOrMultiplier : 1;
    }
    const std::uint32_t period = TickPeriodFromFrequencyCode(frequencyOrLtcCode);
    const double rate = period ? static_cast<double>(kTicksPerSecond) / period : 1;
    if (ticksOrMultiplier == ELtcMultiplier2) return rate * 2;
    // Any other multiplier leaves the rate as it is, whereas `FramePeriodFromTimingCodes` answers
    // 0 for an unknown one.
    return ticksOrMultiplier == ELtcMultiplier2_5 ? rate * 2.5 : rate;
}
