/*
 * Reads the start of a capture file for its headers and properties, and turns the first frame's
 * header into a timecode record. A file is opened anew for each query, and nothing is kept between
 * calls. A failure leaves the later parts empty, so an unreadable file header also means no first
 * frame. DescribeClock builds the whole record and relies on CopyClock for the fields that come
 * straight from the frame header.
 */
#include "capture/data/CaptureFileInfo.h"

#include <boost/crc.hpp>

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
    // Stored before the result is tested, so that properties read ahead of a failure still reach
    // the caller, next to an empty Header.
    info.Properties = properties.GetValues();
    if (result != 0) return info;
    info.Header = header;

    // Finding the first frame takes the file header, so this is not attempted without one.
    info.FirstFrame = ReadFirstFrameHeader(file.Get(), header);
    return info;
}

std::uint32_t IdentifyCapture(const std::string& path) {
    const VFileDescriptor file(FileOpen64(path.c_str(), O_RDONLY));
    VVeskCaptureFileHeader header;
    VVeskFrameHeader frame;
    // The order matters: the first frame's offset comes from the header that the call before it
    // filled. No repair is asked for, so the header is used as it stands in the file.
    if (!file.IsOpen() ||
        VeskCaptureHeader::ReadCaptureFileHeader(file.Get(), header, nullptr, /*patchUp=*/false,
                                                 /*verbose=*/false) != 0 ||
        VeskCaptureHeader::ReadFrameHeaderAt(file.Get(), header.m_FirstFrameFileOffset, frame) !=
            0) {
        return 0;
    }
    // Different takes can begin with the same clock, but not with pictures of the same size.
    boost::crc_32_type checksum;
    // The raw bytes of the structs are summed. A changed layout of VVeskFrameHeader would change
    // the result, and ids recorded earlier in projects would no longer match.
    checksum.process_bytes(&header.m_Uid, sizeof header.m_Uid);
    checksum.process_bytes(&frame, sizeof frame);
    return checksum.checksum();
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

VTimecodeData DescribeClock(const VVeskFrameHeader& firstFrame, const std::string& ltcRate,
                            const std::string& frameRate) {
    // Frame 0's burnt-in number starts out equal to the start frame number; RepairTimecode
    // overwrites it afterwards. The rate is kept as text too, since the text may have no code.
    VTimecodeData record{
        .BurnInFrame0 = static_cast<std::int32_t>(firstFrame.m_StartCaptureFrameNumber),
        .TimecodeStandard = firstFrame.GetTimecodeStandard(),
        .SystemFrameRate = FrameRateFromString(frameRate),
        .IsJamSynced = !ltcRate.empty(),
        .LtcRateProperty = ltcRate,
        .SystemFrameRateProperty = frameRate,
    };
    CopyClock(firstFrame, record);
    return record;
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
