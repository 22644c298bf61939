/*
 * Converts a timecode value to and from ticks and checks its label. Both directions pass through a
 * running label number and, for the drop-frame standard alone, through the frame count behind it;
 * `DayLength` supplies the span of one day to each.
 */
#include "capture/timecode/TimecodeValue.h"

#include "capture/timecode/FrameCounts.h"

namespace {

constexpr std::int64_t kSecondsPerDay = 86'400;

std::int64_t LabelsToFrames(std::int32_t standard, std::int64_t labels) {
    return standard == ETimecodeStandard29_97Drop ? DropFrameTimecodeToFrameCount(labels) : labels;
}

std::int64_t FramesToLabels(std::int32_t standard, std::int64_t frames) {
    return standard == ETimecodeStandard29_97Drop ? FrameCountToDropFrameTimecode(frames) : frames;
}

}  // namespace

bool VTimecodeValue::IsValid() const {
    // Second 0 of a minute not divisible by ten has no labels 00 and 01: 00:01:00;01 does not
    // exist, while 00:10:00;01 does. An undefined standard fails below, since its rate is 0.
    const bool isDropped = m_Standard == ETimecodeStandard29_97Drop && m_Seconds == 0 &&
                           m_Minutes % 10 != 0 && m_Frames < kDroppedLabels;
    return m_Hours < 24 && m_Minutes < 60 && m_Seconds < 60 && !isDropped &&
           m_Frames < TimecodeStandardNominalRate(m_Standard) &&
           m_SubframeTime < TimecodeStandardFramePeriod(m_Standard);
}

std::int64_t VTimecodeValue::ToTime() const {
    const std::int64_t period = TimecodeStandardFramePeriod(m_Standard);
    if (period == 0) return 0;
    const int seconds = m_Hours * 3600 + m_Minutes * 60 + m_Seconds;
    const int labels = seconds * TimecodeStandardNominalRate(m_Standard) + m_Frames;
    // For 00:01:00;02 in drop-frame, label 1802 is frame 1800, and 1800 * 36'036'000 =
    // 64'864'800'000 ticks, or 60.06 real seconds.
    const std::int64_t timeOfDay = period * LabelsToFrames(m_Standard, labels) + m_SubframeTime;
    // Unsigned, so that an absurd day from a damaged file merely wraps.
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(m_Day) * DayLength() + timeOfDay);
}

bool VTimecodeValue::SetFromTime(std::int64_t time) {
    const std::int64_t dayLength = DayLength();
    if (dayLength == 0) return false;
    std::int64_t timeOfDay = time % dayLength;
    m_Day = static_cast<std::int32_t>(time / dayLength);
    // Division truncates towards zero, so a time before day 0 is moved into the day below: -1
    // becomes the last tick of day -1.
    if (timeOfDay < 0) {
        timeOfDay += dayLength;
        --m_Day;
    }

    const std::int64_t period = TimecodeStandardFramePeriod(m_Standard);
    const int rate = TimecodeStandardNominalRate(m_Standard);
    // Only whole frames are turned into labels; the ticks left over go to `m_SubframeTime`.
    const std::int64_t labels = FramesToLabels(m_Standard, timeOfDay / period);
    const std::int64_t seconds = labels / rate;
    m_Hours = static_cast<std::uint8_t>(seconds / 3600);
    m_Minutes = static_cast<std::uint8_t>(seconds / 60 % 60);
    m_Seconds = static_cast<std::uint8_t>(seconds % 60);
    m_Frames = static_cast<std::uint8_t>(labels % rate);
    m_SubframeTime = static_cast<std::uint32_t>(timeOfDay % period);
    return true;
}

// This is a day of labels, not 24 real hours. Drop-frame has 2'592'000 labels but 2'589'408
// frames, about 86 ms short of 24 hours; non-drop 29.97 Hz runs 86.4 seconds over.
std::int64_t VTimecodeValue::DayLength() const {
    return TimecodeStandardFramePeriod(m_Standard) *
           LabelsToFrames(m_Standard, kSecondsPerDay * TimecodeStandardNominalRate(m_Standard));
}
