/*
 * Pins down the stored layout of the capture file header at compile time, and turns its status and
 * fields into text.
 */
#include "capture/vesk/records/FileHeader.h"

#include <bit>
#include <cstddef>
#include <ostream>
#include <type_traits>

static_assert(std::endian::native == std::endian::little, "headers are read as they are stored");
static_assert(std::has_unique_object_representations_v<VVeskCaptureFileHeader>);
static_assert(sizeof(VVeskCaptureFileHeader) == 256);
// Two 32-bit, two 64-bit and eight 32-bit members come before it: 8 + 16 + 32 = 56. `m_Padding` is
// the last of them; without it the compiler would fill the gap itself, and the check for unique
// representations would fail.
static_assert(offsetof(VVeskCaptureFileHeader, m_NearLastFrameOffset) == 56);

// Takes a plain number, since the stored field can hold values outside the enumeration; those give
// "INVALID".
std::string CaptureFileHeaderStatusName(std::uint32_t status) {
    switch (status) {
        case CaptureFileHeaderStatus_UNSET: return "UNSET";
        case CaptureFileHeaderStatus_IN_PROGRESS: return "IN_PROGRESS";
        case CaptureFileHeaderStatus_COMPLETED: return "COMPLETED";
        default: return "INVALID";
    }
}

std::ostream& operator<<(std::ostream& out, const VVeskCaptureFileHeader& header) {
    // `std::to_string` keeps the numbers decimal even if the stream is set to hexadecimal.
    const auto field = [&](const char* name, std::uint64_t value) {
        out << ' ' << name << '=' << std::to_string(value);
    };
    field("FormatId", header.m_FormatId);
    field("Unused0", header.m_Unused0);
    field("FirstFrameFileOffset", header.m_FirstFrameFileOffset);
    field("LastFrameFileOffset", header.m_LastFrameFileOffset);
    field("StopCaptureFrameNumber", header.m_StopCaptureFrameNumber);
    field("StartCaptureFrameNumber", header.m_StartCaptureFrameNumber);
    field("FirstFrameNumber", header.m_FirstFrameNumber);
    field("LastFrameNumber", header.m_LastFrameNumber);
    field("Completed", header.m_Completed);
    field("Uid", header.m_Uid);
    field("LastGuaranteedFrameNumber", header.m_LastGuaranteedFrameNumber);
    field("NearLastFrameOffset", header.m_NearLastFrameOffset);
    return out;
}
