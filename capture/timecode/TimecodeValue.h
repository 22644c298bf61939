#pragma once

#include <cstdint>

#include "capture/timecode/TimecodeStandard.h"

/// A computed timecode: a frame's label, the day, and a time within that frame.
struct VTimecodeValue {
    std::int32_t m_Standard = ETimecodeStandardUndefined;  ///< An `ETimecodeStandard`.
    std::uint8_t m_Hours = 0;
    std::uint8_t m_Minutes = 0;
    std::uint8_t m_Seconds = 0;
    std::uint8_t m_Frames = 0;
    std::uint32_t m_SubframeLength = 0;  ///< Ticks in one captured frame; 0 when not known.
    std::int32_t m_Day = 0;
    std::uint32_t m_SubframeTime = 0;  ///< Ticks since the labelled frame began.

    /// Whether the standard has this label. The day is not checked.
    bool IsValid() const;

    /// Ticks since the midnight of day 0; 0 without a standard.
    std::int64_t ToTime() const;

    /// The inverse of `ToTime`, in the present standard. False, with no change, without one.
    bool SetFromTime(std::int64_t time);

    /// Ticks until the labels repeat; 0 without a standard.
    std::int64_t DayLength() const;

    bool operator==(const VTimecodeValue&) const = default;
};
