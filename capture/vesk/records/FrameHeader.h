#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>
#include <string>

#include "capture/timecode/TimecodeValue.h"

/// The timecode to which the recorder was jam-synced: the time of frame number 0.
struct VVeskFrameHeaderTimecode {
    static constexpr std::uint8_t kStandardNotGiven = 255;

    std::uint8_t hours = 0;
    std::uint8_t minutes = 0;
    std::uint8_t seconds = 0;
    std::uint8_t frames = 0;
    std::uint16_t sub_frame = 0;
    std::uint16_t sub_frames_per_frame = 0;
    std::uint8_t field_flag = 0;
    std::uint8_t timecode_standard = 0;  ///< An `ETimecodeStandard`, or `kStandardNotGiven`.
    std::uint16_t padding = 0;
    std::int32_t extra = 0;  ///< Carried and printed, never interpreted.

    bool operator==(const VVeskFrameHeaderTimecode&) const = default;
};

enum EVeskFrameType : std::uint32_t {
    EVeskFrameTypeI = 1,  ///< Begins a group of pictures.
    EVeskFrameTypeP = 2,
    EVeskFrameTypeB = 3,
};

/// Precedes each frame's payload: transport-stream packets that carry its H.264 data.
struct VVeskFrameHeader {
    static constexpr std::uint32_t kFormatId = 100;
    static constexpr std::int64_t kCounterRange = 100'000'000;  ///< Eight digits are burnt in.

    std::uint32_t m_FormatId = kFormatId;
    std::array<std::uint8_t, 12> m_JamsyncTimecodeRaw{};
    /// The two timing codes of capture/timecode/TimingCodes.h.
    std::int32_t m_TickFrequencyOrLtcFrequencyCode = 0;
    std::int32_t m_FramePeriodInTicksOrLtcMultipler = 0;
    std::uint32_t m_FramePeriodIn135MHzTicks_Deprecated = 0;
    std::uint32_t m_FrameNumberLatched = 0;  ///< When the camera was started.
    VVeskFrameHeaderTimecode m_JamsyncTimecode;
    std::uint64_t m_FrameNumberIn135MHzTicks_Deprecated = 0;
    std::uint32_t m_FrameNumber = 0;
    std::uint32_t m_ChannelNumber = 0;
    std::uint32_t m_SizeX = 0;
    std::uint32_t m_SizeY = 0;
    std::uint32_t m_BitRate = 0;
    std::uint32_t m_FrameType = 0;  ///< An `EVeskFrameType`.
    std::uint32_t m_DataSize = 0;   ///< Of the payload.
    /// Where in the payload, packet headers included, the frame's own data begins.
    std::uint32_t m_BeginSubPacketOffset = 0;
    /// Counted alike: 4 bytes before the end of the frame's own data.
    std::uint32_t m_EndSubPacketOffset = 0;
    std::uint32_t m_H264Pid = 0;
    std::uint32_t m_IframeNalsOnly = 0;
    std::uint32_t m_StartCaptureFrameNumber = 0;
    std::uint16_t m_VSyncValue = 0;
    std::uint16_t m_LockPin = 0;               ///< Changes when the recorder drops a frame.
    std::array<std::uint8_t, 6> m_LoggerId{};  ///< The recorder's MAC address.
    std::uint8_t m_CameraStatus = 0;
    std::uint8_t m_Padding1 = 0;
    std::array<std::uint32_t, 3> m_Padding{};

    /// From the start of this header to the start of the next.
    std::uint64_t GetRecordSize() const { return sizeof(VVeskFrameHeader) + m_DataSize; }
    /// Such as "00:1a:2b:3c:4d:5e".
    std::string GetLoggerIdText() const;

    /// In the ticks of `kTicksPerSecond`; 0 for unknown timing codes.
    std::uint32_t GetFramePeriod() const;
    /// Ticks from frame number 0 to this frame.
    std::int64_t GetFrameTime() const;
    double GetFrameRate() const;

    /// Tenths of a timecode frame in a captured one; 1 unless the multiplier is an LTC code.
    std::uint32_t GetSubFramesPerFrame() const;
    std::uint32_t GetFrameNumberInSubFrames() const;

    /// By how much the burnt-in counter grows from frame to frame. Locked to a timecode, it runs at
    /// ten times that one's frequency.
    int GetCounterStep() const;
    /// Not every recorder that is locked to timecode counts faster than its frames: the `counter`
    /// in the picture of frame `frameNumber` tells.
    int GetCounterStep(std::int64_t frameNumber, int counter) const;
    /// The burnt-in counter's last eight digits are `shown` near frame `frameNumber`. Gives all of
    /// them: the fastest counter needs a ninth after four days.
    int GetWholeCounter(std::int64_t frameNumber, int shown) const;

    /// As the jam-sync timecode states it, or else as the timing codes imply it.
    std::int32_t GetTimecodeStandard() const;

    /// The timecode of the frame `index` frames after the start of the take, in `standard` or, for
    /// -1, in the header's own. An invalid jam-sync label is returned as it is.
    VTimecodeValue GetTimecode(std::uint32_t index,
                               std::int32_t standard = ETimecodeStandardUndefined) const;

    bool operator==(const VVeskFrameHeader&) const = default;
};

/// A field a line.
std::ostream& operator<<(std::ostream& out, const VVeskFrameHeader& header);
