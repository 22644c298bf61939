/*
 * Reads a file's start into two headers: one stays as stored, the other is a copy that takes the
 * repairs. The check of the last frame and the copy are made even when no patch-up is wanted. The
 * walk over the records and the final seek are shared with the in-place reader through
 * VHeaderRepair.
 */
#include "capture/vesk/CapturePrefix.h"

#include "capture/vesk/HeaderSteps.h"

using namespace VeskCaptureHeader::Detail;

namespace {

constexpr VRepairLabels kLabels{"i_OriginalHeader", "o_PatchedHeader", "o_PatchedHeader",
                                "PosNext - 1"};

}  // namespace

bool VeskReadCaptureFilePrefix(int fd, VVeskCaptureFileHeader& header,
                               VVeskCaptureFileHeader& patchedHeader, VVeskProperties* properties,
                               bool& lastFrameReadable, bool patchUp, bool verbose) {
    if (ReadStoredHeader(fd, header, properties) != 0) return false;
    // Here `patchedHeader` and `lastFrameReadable` are left untouched.
    if (header.m_FormatId == VVeskFrameHeader::kFormatId) return true;

    const int patchResult = VeskPatchUpCaptureFileHeader(fd, verbose, !patchUp, header,
                                                         patchedHeader, lastFrameReadable);
    if (!patchUp) return SeekToFirstFrame(fd, header) == 0;
    return VHeaderRepair(fd, verbose, kLabels).Finish(patchResult, patchedHeader, header) == 0;
}

int VeskPatchUpCaptureFileHeader(int fd, bool verbose, bool checkOnly,
                                 const VVeskCaptureFileHeader& originalHeader,
                                 VVeskCaptureFileHeader& patchedHeader, bool& lastFrameReadable) {
    patchedHeader = originalHeader;
    VVeskFrameHeader lastFrame;
    lastFrameReadable = VeskCaptureHeader::ReadFrameHeaderAt(
                            fd, originalHeader.m_LastFrameFileOffset, lastFrame) == 0;
    if (checkOnly) return 0;

    const VHeaderRepair repair(fd, verbose, kLabels);
    // The original is judged while the copy takes the number, so a stored last frame number of
    // zero leads to a walk unless the frame found is number zero too.
    if (repair.IsConsistent(originalHeader, repair.ReadLastFrameNumber(patchedHeader))) return 0;
    const int result = repair.FindEnd(patchedHeader);
    if (result == 1) {
        // With I-frames 460 and 480 last in the file, the guaranteed frame is 460, and a stored
        // stop frame of 500 becomes 460.
        patchedHeader.m_StopCaptureFrameNumber = patchedHeader.m_LastGuaranteedFrameNumber;
    }
    return result;
}
