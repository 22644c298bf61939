#include "capture/data/CaptureFileInfo.h"

#include "capture/utils/File64.h"
#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/RecordSearch.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

VCaptureFileInfo ReadCaptureFileInfo(const std::string& path) {
    VCaptureFileInfo info;
    const VFileDescriptor file(FileOpen64(path.c_str(), O_RDONLY));
    if (!file.IsOpen()) return info;

    VVeskCaptureFileHeader header;
    VVeskProperties properties;
    const int result = VeskCaptureHeader::ReadCaptureFileHeader(file.Get(), header, &properties,
                                                                /*patchUp=*/true, /*verbose=*/true);
    info.Properties = properties.GetValues();
    if (result != 0) return info;
    info.Header = header;

    info.FirstFrame = ReadFirstFrameHeader(file.Get(), header);
    return info;
}

void CopyClock(const VVeskFrameHeader& from, VTimecodeData& to) {
    to.TickFrequencyOrLtcFrequencyCode = from.m_TickFrequencyOrLtcFrequencyCode;
    to.FramePeriodInTicksOrLtcMultipler = from.m_FramePeriodInTicksOrLtcMultipler;
    to.StartCaptureFrameNumber = from.m_StartCaptureFrameNumber;
    to.JamsyncTimecodeHours = from.m_JamsyncTimecode.hours;
    to.JamsyncTimecodeMinutes = from.m_JamsyncTimecode.minutes;
    to.JamsyncTimecodeSeconds = from.m_JamsyncTimecode.seconds;
    to.JamsyncTimecodeFrames = from.m_JamsyncTimecode.frames;
}

void LogClock(const VTimecodeData& record) {
    VANTRACE_DEBUG("Fenra", "m_TickFrequencyOrLtcFrequencyCode %d",
                   record.TickFrequencyOrLtcFrequencyCode);
    VANTRACE_DEBUG("Fenra", "m_FramePeriodInTicksOrLtcMultipler %d",
                   record.FramePeriodInTicksOrLtcMultipler);
    VANTRACE_DEBUG("Fenra", "m_StartCaptureFrameNumber %d", record.StartCaptureFrameNumber);
    VANTRACE_DEBUG("Fenra", "m_JamsyncTimecode %d.%d.%d.%d", int{record.JamsyncTimecodeHours},
                   int{record.JamsyncTimecodeMinutes}, int{record.JamsyncTimecodeSeconds},
                   int{record.JamsyncTimecodeFrames});
}

}  // namespace Fenra
