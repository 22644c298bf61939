#pragma once

#include <cstdint>
#include <string>

#include "capture/project/FrameRate.h"

struct VVeskFrameHeader;

namespace Fenra {

/// The timecode facts of a project's captures.
struct VTimecodeData {
    std::int32_t TickFrequencyOrLtcFrequencyCode = 0;
    std::int32_t FramePeriodInTicksOrLtcMultipler = 0;
    std::uint32_t StartCaptureFrameNumber = 0;
    std::uint8_t JamsyncTimecodeHours = 0;
    std::uint8_t JamsyncTimecodeMinutes = 0;
    std::uint8_t JamsyncTimecodeSeconds = 0;
    std::uint8_t JamsyncTimecodeFrames = 0;
    std::int32_t BurnInFrame0 = -1;      ///< the number burnt into the first frame, or -1
    std::int32_t TimecodeStandard = -1;  ///< as `FrameRateToTimecodeStandard` gives it
    EFenraFrameRate SystemFrameRate = EFenraFrameRateInvalid;
    bool IsJamSynced = false;
    std::string LtcRateProperty;          ///< as the capture file spells it
    std::string SystemFrameRateProperty;  ///< as the capture file spells it

    /// Writes the timing codes, the start frame and the jam-sync label into `header`, and gives
    /// the standard that `LtcRateProperty` names, or -1. Always true.
    bool ToFrameHeader(VVeskFrameHeader& header, int& standard) const;

    bool operator==(const VTimecodeData&) const = default;
};

}  // namespace Fenra
