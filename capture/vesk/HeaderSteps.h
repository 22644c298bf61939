#pragma once

/// The steps that the two readers of a file's start share: the one that repairs a header in place
/// (CaptureHeader.h) and the one that repairs a copy (CapturePrefix.h).

#include <optional>

#include "capture/vesk/CaptureHeader.h"
#include "libs/diagnostics/Log.h"

struct VVeskRecordPlace;

namespace VeskCaptureHeader::Detail {

/// Reads the header and the properties as they are stored, or rewinds a file that has neither.
int ReadStoredHeader(int fd, VVeskCaptureFileHeader& header, VVeskProperties* properties);

int SeekToFirstFrame(int fd, const VVeskCaptureFileHeader& header);

/// The names by which a reader's messages refer to things.
struct VRepairLabels {
    const char* m_Judged;    ///< the header under judgement
    const char* m_Mended;    ///< the header that takes the repairs
    const char* m_Result;    ///< the header that the caller receives
    const char* m_LastByte;  ///< the offset of a record's last byte
};

/// Mends headers from the frame records of one file.
class VHeaderRepair {
public:
    VHeaderRepair(int fd, bool verbose, const VRepairLabels& labels)
        : m_Fd(fd), m_Verbose(verbose), m_Labels(labels) {}

    /// The number of the frame that `header` calls its last, if that record is complete; it also
    /// fills in a last frame number of zero.
    std::optional<std::uint32_t> ReadLastFrameNumber(VVeskCaptureFileHeader& header) const;

    bool IsConsistent(const VVeskCaptureFileHeader& header,
                      std::optional<std::uint32_t> lastFrameNumber) const;

    /// Walks the records to find the last and the last guaranteed frame. 1, or -1 with EINVAL.
    int FindEnd(VVeskCaptureFileHeader& header) const;

    /// Follows a patch-up that gave `patchResult`: fills in a missing first and start frame number
    /// and seeks to the first record. `stored` is for the log only.
    int Finish(int patchResult, VVeskCaptureFileHeader& header,
               const VVeskCaptureFileHeader& stored) const;

    template <class... Arguments>
    void Report(const char* format, const Arguments&... arguments) const {
        if (m_Verbose) VANTRACE_INFO("FenraShared", format, arguments...);
    }

private:
    struct VWalk;

    bool IsComplete(std::uint64_t offset, const VVeskFrameHeader& frame) const;
    void Walk(VVeskRecordPlace& place, VWalk& walk) const;
    VWalk WalkAll(const VVeskCaptureFileHeader& header) const;
    int FillFrameNumbers(VVeskCaptureFileHeader& header) const;

    int m_Fd;
    bool m_Verbose;
    VRepairLabels m_Labels;
};

}  // namespace VeskCaptureHeader::Detail
