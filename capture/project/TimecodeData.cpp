/*
 * Copies the timing fields into a frame header, leaving its other fields as they were, and derives
 * the timecode standard from LtcRateProperty, not from the stored TimecodeStandard.
 */
#include "capture/project/TimecodeData.h"

#include "capture/vesk/records/FrameHeader.h"

namespace Fenra {

bool VTimecodeData::ToFrameHeader(VVeskFrameHeader& header, int& standard) const {
    header.m_TickFrequencyOrLtcFrequencyCode = TickFrequencyOrLtcFrequencyCode;
    header.m_FramePeriodInTicksOrLtcMultipler = FramePeriodInTicksOrLtcMultipler;
    header.m_StartCaptureFrameNumber = StartCaptureFrameNumber;
    header.m_JamsyncTimecode.hours = JamsyncTimecodeHours;
    header.m_JamsyncTimecode.minutes = JamsyncTimecodeMinutes;
    header.m_JamsyncTimecode.seconds = JamsyncTimecodeSeconds;
    header.m_JamsyncTimecode.frames = JamsyncTimecodeFrames;

    // The doubled rates are frame rates only: no timecode runs at them.
    const EFenraFrameRate rate = FrameRateFromString(LtcRateProperty);
    // This relies on the enumerators' order: the doubled rates must stay above EFenraFrameRate30.
    standard = rate <= EFenraFrameRate30 ? FrameRateToTimecodeStandard(rate) : -1;
    return true;
}

}  // namespace Fenra
