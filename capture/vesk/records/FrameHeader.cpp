/*
 * Derives frame times, burnt-in counter values and timecode labels from the header of a frame
 * record, and prints that header. The two timing codes drive most of it: they give the frame
 * period, and with it the time since frame number 0, and they also give the counter's step. A
 * negative frequency code means that the recorder is locked to a timecode. Labels start from the
 * jam-sync timecode and move on by the elapsed time.
 */
#include "capture/vesk/records/FrameHeader.h"

#include <cstddef>
#include <cstdlib>
#include <ostream>
#include <type_traits>
#include <utility>

#include "capture/timecode/TimingCodes.h"
#include "libs/diagnostics/Log.h"

static_assert(std::has_unique_object_representations_v<VVeskFrameHeader>);
static_assert(sizeof(VVeskFrameHeader) == 128);
static_assert(offsetof(VVeskFrameHeader, m_JamsyncTimecode) == 32);
static_assert(offsetof(VVeskFrameHeader, m_FrameNumber) == 56);
static_assert(offsetof(VVeskFrameHeader, m_LoggerId) == 108);

namespace {

// Bytes come out as numbers, not as characters, because `std::to_string` widens them to `int`.
template <class Numbers>
std::string JoinWithColons(const Numbers& numbers) {
    std::string text;
    for (const auto number : numbers) {
        if (!text.empty()) text += ':';
        text += std::to_string(number);
    }
    return text;
}

std::string ToText(const VVeskFrameHeaderTimecode& t) {
    return JoinWithColons(std::array<int, 9>{t.hours, t.minutes, t.seconds, t.frames, t.sub_frame,
                                             t.sub_frames_per_frame, t.field_flag,
                                             t.timecode_standard, t.extra});
}

}  // namespace

std::string VVeskFrameHeader::GetLoggerIdText() const {
    std::string text;
    for (const unsigned byte : m_LoggerId) {
        text += Vantrace::Format(text.empty() ? "%02x" : ":%02x", byte);
    }
    return text;
}

std::uint32_t VVeskFrameHeader::GetFramePeriod() const {
    return FramePeriodFromTimingCodes(m_TickFrequencyOrLtcFrequencyCode,
                                      m_FramePeriodInTicksOrLtcMultipler);
}

std::int64_t VVeskFrameHeader::GetFrameTime() const {
    // Widened before the multiplication, as a product of two 32-bit numbers would wrap at 2^32
    // ticks.
    return static_cast<std::int64_t>(std::uint64_t{GetFramePeriod()} * m_FrameNumber);
}

double VVeskFrameHeader::GetFrameRate() const {
    return FrameRateFromTimingCodes(m_TickFrequencyOrLtcFrequencyCode,
                                    m_FramePeriodInTicksOrLtcMultipler);
}

// Ten divided by the multiplier: at 2.5 times the timecode's rate, a captured frame lasts 4 tenths
// of a timecode frame.
std::uint32_t VVeskFrameHeader::GetSubFramesPerFrame() const {
    switch (m_FramePeriodInTicksOrLtcMultipler) {
        case ELtcMultiplier1: return 10;
        case ELtcMultiplier2: return 5;
        case ELtcMultiplier2_5: return 4;
        default: return 1;
    }
}

int VVeskFrameHeader::GetCounterStep() const {
    return m_TickFrequencyOrLtcFrequencyCode < 0 ? static_cast<int>(GetSubFramesPerFrame()) : 1;
}

int VVeskFrameHeader::GetCounterStep(std::int64_t frameNumber, int counter) const {
    const int step = GetCounterStep();
    // Whichever reading of the counter lands nearer to the frame number wins, and a tie gives 1.
    // With a step of 10 and frame 1000, a counter of 10003 reads as frame 1000 and gives 10, while
    // 1003 would read as frame 100 and gives 1.
    return std::abs(frameNumber - counter / step) < std::abs(frameNumber - counter) ? step : 1;
}

int VVeskFrameHeader::GetWholeCounter(std::int64_t frameNumber, int shown) const {
    const int step = GetCounterStep();
    const std::int64_t missing = frameNumber * step - shown;
    // Adding half the range rounds to the nearest number of lost rounds. With a step of 10, frame
    // 10,000,050 should show about 100,000,500; if 480 is shown, 100,000,020 are missing, which
    // makes one round and a whole counter of 100,000,480.
    const std::int64_t rounds = (missing + kCounterRange / 2) / kCounterRange;
    const std::int64_t whole = shown + rounds * kCounterRange;
    // Guards against a locked recorder that counts plain frames. If frame 10,000,050 shows
    // 10,000,050, a step of 10 suggests 110,000,050, which reads as frame 11,000,005 and is
    // further off, so the shown number stays. It also stays when the whole one does not fit an
    // `int`.
    const bool isNearer =
        std::abs(frameNumber - whole / step) < std::abs(frameNumber - std::int64_t{shown});
    return isNearer && std::in_range<int>(whole) ? static_cast<int>(whole) : shown;
}

std::uint32_t VVeskFrameHeader::GetFrameNumberInSubFrames() const {
    return m_FrameNumber * GetSubFramesPerFrame();
}

std::int32_t VVeskFrameHeader::GetTimecodeStandard() const {
    const std::uint8_t stated = m_JamsyncTimecode.timecode_standard;
    if (stated != VVeskFrameHeaderTimecode::kStandardNotGiven) return stated;
    // A recorder that is locked to a timecode can run at 2.5 times its rate.
    const bool isLocked = m_TickFrequencyOrLtcFrequencyCode < 0;
    // When locked, the frequency code alone decides and the multiplier is left out.
    return TimecodeStandardFromFramePeriod(
        isLocked ? TickPeriodFromFrequencyCode(m_TickFrequencyOrLtcFrequencyCode)
                 : GetFramePeriod());
}

// The jam-sync label belongs to frame number 0, not to the start of the take, so the offset counts
// from there. The label's sub-frame is not used.
VTimecodeValue VVeskFrameHeader::GetTimecode(std::uint32_t index, std::int32_t standard) const {
    VTimecodeValue timecode{
        .m_Standard = standard == ETimecodeStandardUndefined ? GetTimecodeStandard() : standard,
        .m_Hours = m_JamsyncTimecode.hours,
        .m_Minutes = m_JamsyncTimecode.minutes,
        .m_Seconds = m_JamsyncTimecode.seconds,
        .m_Frames = m_JamsyncTimecode.frames,
    };
    if (timecode.IsValid()) {
        // Signed, for the frames before a take that begins with the recorder's first.
        const std::int32_t frameNumber = m_StartCaptureFrameNumber + index;
        // A negative frame number wraps around in 64 bits: -2 gives 2^64 minus two periods. Adding
        // the label's time and converting back to signed then gives two periods before the label.
        const std::uint64_t elapsed = std::uint64_t{GetFramePeriod()} * frameNumber;
        timecode.SetFromTime(static_cast<std::int64_t>(timecode.ToTime() + elapsed));
    }
    return timecode;
}

std::ostream& operator<<(std::ostream& out, const VVeskFrameHeader& header) {
    constexpr const char* kNewLine = "\n    ";
    const auto line = [&](const char* name, const std::string& text) {
        out << kNewLine << " h." << name << '=' << text;
    };
    const auto number = [&](const char* name, auto value) { line(name, std::to_string(value)); };

    number("m_FormatId", header.m_FormatId);
    line("m_JamsyncTimecodeRaw", JoinWithColons(header.m_JamsyncTimecodeRaw));
    out << " h.m_TickFrequencyOrLtcFrequencyCode="
        << std::to_string(header.m_TickFrequencyOrLtcFrequencyCode);
    number("m_FramePeriodInTicksOrLtcMultipler", header.m_FramePeriodInTicksOrLtcMultipler);
    number("m_FramePeriodIn135MHzTicks_Deprecated", header.m_FramePeriodIn135MHzTicks_Deprecated);
    number("m_FrameNumberLatched", header.m_FrameNumberLatched);
    line("m_JamsyncTimecode", ToText(header.m_JamsyncTimecode));
    number("m_FrameNumberIn135MHzTicks_Deprecated", header.m_FrameNumberIn135MHzTicks_Deprecated);
    number("m_FrameNumber", header.m_FrameNumber);
    number("m_ChannelNumber", header.m_ChannelNumber);
    number("m_SizeX", header.m_SizeX);
    number("m_SizeY", header.m_SizeY);
    number("m_BitRate", header.m_BitRate);
    number("m_FrameType", header.m_FrameType);
    number("m_DataSize", header.m_DataSize);
    number("m_BeginSubPacketOffset", header.m_BeginSubPacketOffset);
    number("m_EndSubPacketOffset", header.m_EndSubPacketOffset);
    number("m_H264Pid", header.m_H264Pid);
    number("m_IframeNalsOnly", header.m_IframeNalsOnly);
    number("m_StartCaptureFrameNumber", header.m_StartCaptureFrameNumber);
    number("m_VSyncValue", header.m_VSyncValue);
    number("m_LockPin", header.m_LockPin);
    line("m_LoggerId", header.GetLoggerIdText());
    line("m_Padding1", std::string(1, static_cast<char>(header.m_Padding1)));
    // The leading colon belongs to the format: zero padding prints as `:0:0:0`.
    line("m_Padding", ':' + JoinWithColons(header.m_Padding));
    return out << '\n';
}
