/*
 * Reads the stored header and, for an unfinished recording, works out its end from the frame
 * records. A repair runs in a fixed order: ReadLastFrameNumber looks up the frame that the header
 * calls its last, IsConsistent compares the header's numbers with it, FindEnd walks the records if
 * they disagree, and Finish fills in missing start numbers and seeks to the first record. VWalk
 * carries what the walk has met. Offsets and frame numbers of zero are mostly taken as not set.
 * Repairs change the header struct in memory, and the caller must pass the same struct through the
 * steps that build on each other.
 */
#include "capture/vesk/HeaderSteps.h"

#include <cerrno>
#include <cstddef>
#include <utility>

#include "capture/utils/File64.h"
#include "capture/vesk/RecordSearch.h"

namespace VeskCaptureHeader::Detail {
namespace {

constexpr std::int64_t kFormatIdSize = sizeof(VVeskCaptureFileHeader::m_FormatId);

// Steps back over the format id just read, relative to the current position, so that the caller
// can read the frame record from its beginning.
int UnreadFormatId(int fd) {
    std::int64_t position = 0;
    int result = FileTell64(fd, &position);
    if (result == 0) result = FileSeek64(fd, position - kFormatIdSize, SEEK_SET);
    if (result != 0) {
        std::int64_t now = 0;
        FileTell64(fd, &now);
        VANTRACE_INFO("FenraShared", " e=%d Pos=%d Pos2=%d e=%d", result, position, now, result);
    }
    return result;
}

int BeyondRepair() {
    // Set after the caller's last message, because logging may change `errno`.
    errno = EINVAL;
    return -1;
}

}  // namespace

int ReadStoredHeader(int fd, VVeskCaptureFileHeader& header, VVeskProperties* properties) {
    if (const int result = FileRead64(fd, &header.m_FormatId, kFormatIdSize)) return result;
    if (header.m_FormatId == VVeskFrameHeader::kFormatId) return UnreadFormatId(fd);
    if (header.m_FormatId != VVeskCaptureFileHeader::kFormatId) {
        VANTRACE_INFO("FenraShared", "unrecognised formatid: o_Header.m_FormatId=%d",
                      header.m_FormatId);
        return 1;
    }

    // The rest of the struct is filled straight from the file, so the format id must stay its
    // first member and the layout must not change.
    std::byte* const rest = reinterpret_cast<std::byte*>(&header) + kFormatIdSize;
    if (const int result = FileRead64(fd, rest, sizeof header - kFormatIdSize)) {
        VANTRACE_INFO("FenraShared", "Failed to read header e=%d", result);
        return result;
    }
    // Without a set the property block stays unread, and the position is then not at the first
    // frame; the callers seek there by the stored offset.
    const int result = properties ? ReadProperties(fd, *properties) : 0;
    if (result != 0) {
        VANTRACE_INFO("FenraShared", "Failed to read properties o_Header=%s e=%d", header, result);
    }
    return result;
}

int SeekToFirstFrame(int fd, const VVeskCaptureFileHeader& header) {
    const int result = FileSeek64(fd, header.m_FirstFrameFileOffset, SEEK_SET);
    if (result != 0) {
        const int error = errno;
        VANTRACE_INFO("FenraShared", " e=%d (*_errno())=%d Fd=%d o_Header=%s", result, error, fd,
                      header);
    }
    return result;
}

/// What a walk over complete records has met.
struct VHeaderRepair::VWalk {
    std::uint64_t m_Records = 0;
    std::uint64_t m_IFrames = 0;
    std::uint64_t m_LastOffset = 0;
    std::uint32_t m_LastNumber = 0;
    std::uint32_t m_LastIFrameNumber = 0;
    std::uint32_t m_GuaranteedNumber = 0;  ///< The I-frame before the last.

    void Add(std::uint64_t offset, const VVeskFrameHeader& frame) {
        ++m_Records;
        m_LastOffset = offset;
        m_LastNumber = frame.m_FrameNumber;
        if (frame.m_FrameType != EVeskFrameTypeI) return;
        ++m_IFrames;
        // The previous I-frame becomes the guaranteed one. After I-frames 10, 40 and 70 the last
        // is 70 and the guaranteed frame 40; after the first alone it is still 0.
        m_GuaranteedNumber = std::exchange(m_LastIFrameNumber, frame.m_FrameNumber);
    }
};

bool VHeaderRepair::IsComplete(std::uint64_t offset, const VVeskFrameHeader& frame) const {
    char lastByte;
    // Reading the last byte shows that the record was not cut short, without reading it all: for
    // 200 bytes at offset 1000 that is byte 1199. The content is not checked.
    return FileReadAt64(m_Fd, offset + frame.GetRecordSize() - 1, &lastByte, 1) == 0;
}

std::optional<std::uint32_t> VHeaderRepair::ReadLastFrameNumber(
    VVeskCaptureFileHeader& header) const {
    const std::uint64_t offset = header.m_LastFrameFileOffset;
    VVeskFrameHeader frame;
    if (ReadFrameHeaderAt(m_Fd, offset, frame) != 0 || !IsComplete(offset, frame)) {
        Report("Bad capture file: failed to read last frame at offset %s.m_LastFrameFileOffset=%d",
               m_Labels.m_Judged, offset);
        return std::nullopt;
    }
    if (header.m_LastFrameNumber == 0) {
        header.m_LastFrameNumber = frame.m_FrameNumber;
        Report("Changed from zero to %s.m_LastFrameNumber=%d", m_Labels.m_Mended,
               frame.m_FrameNumber);
    }
    return frame.m_FrameNumber;
}

bool VHeaderRepair::IsConsistent(const VVeskCaptureFileHeader& header,
                                 std::optional<std::uint32_t> lastFrameNumber) const {
    const auto field = [&](const char* name, std::uint32_t value) {
        return std::string(" ") + m_Labels.m_Judged + '.' + name + '=' + std::to_string(value);
    };
    const std::uint32_t stop = header.m_StopCaptureFrameNumber;
    const std::uint32_t guaranteed = header.m_LastGuaranteedFrameNumber;
    const std::uint32_t last = header.m_LastFrameNumber;
    const std::uint32_t found = lastFrameNumber.value_or(0);
    const std::string stopText = field("m_StopCaptureFrameNumber", stop);
    const std::string guaranteedText = field("m_LastGuaranteedFrameNumber", guaranteed);
    const std::string lastText = field("m_LastFrameNumber", last);

    // All faults are gathered so that the log shows each one present, not just the first. With
    // stop 300, guaranteed 290 and last 310, the second entry alone condemns the header, provided
    // the frame found is 310.
    const std::pair<bool, std::string> faults[] = {
        {guaranteed == 0, guaranteedText},
        {stop > guaranteed, stopText + guaranteedText},
        {stop > last, stopText + lastText},
        {guaranteed > last, guaranteedText + lastText},
        {header.m_Completed != CaptureFileHeaderStatus_UNSET &&
             header.m_Completed != CaptureFileHeaderStatus_COMPLETED,
         field("m_Completed", header.m_Completed)},
        {last != found, lastText + " LastFrameHeader.m_FrameNumber=" + std::to_string(found)},
    };
    // An unreadable last frame is a fault in itself; the comparison with `found` would miss it
    // when the header's last number is zero as well.
    bool consistent = lastFrameNumber.has_value();
    for (const auto& [isPresent, values] : faults) {
        if (!isPresent) continue;
        Report("Bad capture file:%s", values);
        consistent = false;
    }
    if (!consistent) Report("Patching up capture file header\n %s=%s", m_Labels.m_Judged, header);
    return consistent;
}

/// Adds the records from `place` on, and moves that to the first missing or incomplete one.
void VHeaderRepair::Walk(VVeskRecordPlace& place, VWalk& walk) const {
    VVeskFrameHeader frame;
    for (; ReadFrameHeaderAt(m_Fd, place.m_Offset, frame) == 0; place.StepOver(frame)) {
        if (!IsComplete(place.m_Offset, frame)) {
            Report("Failed to move to %s=%d i=%d", m_Labels.m_LastByte,
                   place.m_Offset + frame.GetRecordSize() - 1, walk.m_Records);
            // The cut-off record is not added, and `place` stays on it for PassDamage.
            break;
        }
        walk.Add(place.m_Offset, frame);
    }
}

/// Passes over damage where more of the capture must follow.
VHeaderRepair::VWalk VHeaderRepair::WalkAll(const VVeskCaptureFileHeader& header) const {
    VWalk walk;
    VVeskRecordPlace place{0, header.m_FirstFrameFileOffset};
    // Walks at least once, then tries to pass damage while fewer than two I-frames were met or the
    // walk has not got beyond the near-last offset. If that offset is 5000, a stop at 3000 leads
    // to another try, but a stop at 6000 with three I-frames ends the walk. PassDamage comes last
    // in the condition so that it runs only when more is needed.
    do {
        Walk(place, walk);
    } while ((walk.m_IFrames < 2 || place.m_Offset <= header.m_NearLastFrameOffset) &&
             PassDamage(m_Fd, header.m_FirstFrameNumber, place));
    return walk;
}

int VHeaderRepair::FindEnd(VVeskCaptureFileHeader& header) const {
    const std::uint64_t first = header.m_FirstFrameFileOffset;
    std::uint64_t& nearLast = header.m_NearLastFrameOffset;
    if (VVeskFrameHeader frame; nearLast == 0) {
        Report("Capture's m_NearLastFrameOffset is zero, so starting at 0x%x.", first);
    } else if (ReadFrameHeaderAt(m_Fd, nearLast, frame) != 0) {
        Report("Capture's m_NearLastFrameOffset is non-zero but unreadable, so starting at 0x%x.",
               first);
        // This clears the field in the caller's header too, and keeps WalkAll from searching on
        // towards an offset that holds no record.
        nearLast = 0;
    }
    const std::uint64_t start = nearLast != 0 ? nearLast : first;
    if (start == 0) {
        Report("First frame offset not specified in header");
        return BeyondRepair();
    }

    VWalk walk;
    VVeskRecordPlace place{0, start};
    // The short cut from the near-last frame saves reading the whole file. When both offsets are
    // equal it is skipped, and the empty walk leads to WalkAll, which replaces the result rather
    // than adding to it.
    if (start != first) Walk(place, walk);
    // It takes two I-frames to guarantee a frame, and the short cut may have passed them.
    if (walk.m_IFrames < 2 && first != 0) walk = WalkAll(header);
    if (walk.m_Records == 0) {
        Report("Failed to read first frame header+data Pos=%d", start);
        return BeyondRepair();
    }
    header.m_LastFrameFileOffset = walk.m_LastOffset;
    header.m_LastFrameNumber = walk.m_LastNumber;
    // Stays zero when the whole walk met fewer than two I-frames.
    header.m_LastGuaranteedFrameNumber = walk.m_GuaranteedNumber;
    Report("Have updated header i=%d", walk.m_Records);
    return 1;
}

int VHeaderRepair::FillFrameNumbers(VVeskCaptureFileHeader& header) const {
    VVeskFrameHeader frame;
    if (const int result = ReadFrameHeaderAt(m_Fd, header.m_FirstFrameFileOffset, frame)) {
        Report("Failed to read first frame's header e=%d", result);
        return result;
    }
    // Only missing numbers are filled in; a stored one is kept even if the first record differs.
    if (header.m_FirstFrameNumber == 0) header.m_FirstFrameNumber = frame.m_FrameNumber;
    if (header.m_StartCaptureFrameNumber != 0) return 0;

    const std::uint32_t start = frame.m_StartCaptureFrameNumber;
    header.m_StartCaptureFrameNumber = start;
    Report("Have set %s.m_StartCaptureFrameNumber=%d", m_Labels.m_Result, start);
    if (start < header.m_FirstFrameNumber) {
        Report(
            "first frame inconsistent: FirstFrameHeader.m_StartCaptureFrameNumber=%d "
            "o_Header.m_FirstFrameNumber=%d",
            start, header.m_FirstFrameNumber);
    }
    return 0;
}

int VHeaderRepair::Finish(int patchResult, VVeskCaptureFileHeader& header,
                          const VVeskCaptureFileHeader& stored) const {
    if (patchResult < 0) {
        // The message may change `errno`, which the caller is to receive as the patch-up left it.
        const int error = errno;
        Report("Failed to patch up incomplete capture file");
        errno = error;
        return patchResult;
    }
    const bool wasMended = patchResult == 1;
    if (wasMended) Report("Have patched up incomplete file");

    // Checked even when nothing was mended, because IsConsistent does not look at these two
    // numbers.
    const bool lacksNumbers =
        header.m_FirstFrameNumber == 0 || header.m_StartCaptureFrameNumber == 0;
    if (const int result = lacksNumbers ? FillFrameNumbers(header) : 0) return result;
    // The repair steps leave the first frame's offset alone, so the stored header serves for the
    // seek as well as the mended one.
    if (const int result = SeekToFirstFrame(m_Fd, stored)) return result;
    if (wasMended || lacksNumbers) Report("After patching up:\n o_Header=%s", stored);
    // A mended header counts as success, so the 1 of the patch-up is not passed on.
    return 0;
}

}  // namespace VeskCaptureHeader::Detail
