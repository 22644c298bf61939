#pragma once

/// A capture file holds one camera channel of one take:
///
///     file header | property block | frame header, payload | frame header, payload | ...
///
/// The oldest files have only the frame records. There is no index and no end marker. The headers
/// lie in the file exactly as they do in memory.

#include <array>
#include <cstdint>
#include <iosfwd>
#include <string>

enum CaptureFileHeaderStatus : std::uint32_t {
    CaptureFileHeaderStatus_UNSET = 0,        ///< The recorder was too old to say.
    CaptureFileHeaderStatus_IN_PROGRESS = 1,  ///< Never finished: the recorder lost power.
    CaptureFileHeaderStatus_COMPLETED = 2,
};

/// "UNSET", "IN_PROGRESS", "COMPLETED" or "INVALID".
std::string CaptureFileHeaderStatusName(std::uint32_t status);

struct VVeskCaptureFileHeader {
    static constexpr std::uint32_t kFormatId = 101;

    std::uint32_t m_FormatId = kFormatId;
    std::uint32_t m_Unused0 = 0;
    std::uint64_t m_FirstFrameFileOffset = 0;
    std::uint64_t m_LastFrameFileOffset = 0;
    /// Where the user stopped the take; more frames usually follow. 0 after a power loss.
    std::uint32_t m_StopCaptureFrameNumber = 0;
    /// Where the user started the take; some frames usually come before.
    std::uint32_t m_StartCaptureFrameNumber = 0;
    std::uint32_t m_FirstFrameNumber = 0;
    std::uint32_t m_LastFrameNumber = 0;
    std::uint32_t m_Completed = CaptureFileHeaderStatus_IN_PROGRESS;
    /// The same in all channels of a take; 0 when not set.
    std::uint32_t m_Uid = 0;
    /// The last frame that is sure to decode.
    std::uint32_t m_LastGuaranteedFrameNumber = 0;
    std::uint32_t m_Padding = 0;
    /// A record near the end that surely reached the disk; 0 when not set.
    std::uint64_t m_NearLastFrameOffset = 0;
    std::array<std::uint8_t, 192> m_Reserved{};

    bool operator==(const VVeskCaptureFileHeader&) const = default;
};

/// On one line.
std::ostream& operator<<(std::ostream& out, const VVeskCaptureFileHeader& header);
