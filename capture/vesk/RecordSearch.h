#pragma once

/// Finding a capture file's frame records where damage has broken the chain of their headers.

#include <cstdint>
#include <optional>

#include "capture/vesk/records/FileHeader.h"
#include "capture/vesk/records/FrameHeader.h"

/// Where a frame record lies.
struct VVeskRecordPlace {
    std::uint32_t m_Position = 0;  ///< Counts the records from 0.
    std::uint64_t m_Offset = 0;

    void StepOver(const VVeskFrameHeader& header) {
        ++m_Position;
        m_Offset += header.GetRecordSize();
    }
};

/// The header at `offset` if all of its record is in the file, which then stands at the payload.
std::optional<VVeskFrameHeader> ReadCompleteRecordHeader(int fd, std::uint64_t offset);

/// Where reading goes on after damage. Nothing before the next group can be decoded.
enum EVeskResumption { EAtNextGroup, EAtNextRecord };

/// Moves `place`, where no header can be read, behind the damage. Its position counts the lost
/// records, too: the frame numbers tell them.
bool PassDamage(int fd, std::uint32_t firstFrameNumber, VVeskRecordPlace& place,
                EVeskResumption resumption = EAtNextGroup);

/// The first record's header. Where damage hides that, the header of the next group, which has the
/// same clock. The file header may have been repaired.
std::optional<VVeskFrameHeader> ReadFirstFrameHeader(int fd, const VVeskCaptureFileHeader& header);
