/*
 * Reads the start of a capture file: the header, then a counted block of length-prefixed names and
 * values, then a seek to the first frame record. The first non-zero result ends the work and goes
 * to the caller. When a patch-up is asked for, the header is judged against the frame records and
 * mended in the caller's own struct.
 */
#include "capture/vesk/CaptureHeader.h"

#include "capture/utils/File64.h"
#include "capture/vesk/HeaderSteps.h"

namespace VeskCaptureHeader {
namespace {

constexpr Detail::VRepairLabels kLabels{"io_Header", "io_Header", "o_Header", "PosNext-1"};

}  // namespace

int ReadCaptureFileHeader(int fd, VVeskCaptureFileHeader& header, VVeskProperties* properties,
                          bool patchUp, bool verbose) {
    if (const int result = Detail::ReadStoredHeader(fd, header, properties)) return result;
    // Such a file has been rewound to its first record already, and its header holds no offset to
    // seek to.
    if (header.m_FormatId == VVeskFrameHeader::kFormatId) return 0;
    if (!patchUp) return Detail::SeekToFirstFrame(fd, header);

    const int patchResult = PatchUpIncompleteHeader(fd, verbose, header);
    return Detail::VHeaderRepair(fd, verbose, kLabels).Finish(patchResult, header, header);
}

int ReadFrameHeaderAt(int fd, std::uint64_t offset, VVeskFrameHeader& header) {
    const int result = FileReadAt64(fd, offset, &header, sizeof header);
    // A power loss can leave zeros behind the last record.
    return result == 0 && header.m_FormatId != VVeskFrameHeader::kFormatId ? 1 : result;
}

int PatchUpIncompleteHeader(int fd, bool verbose, VVeskCaptureFileHeader& header) {
    const Detail::VHeaderRepair repair(fd, verbose, kLabels);
    // Must come before the check: it fills in a last frame number of zero, which IsConsistent
    // would otherwise compare with the number found.
    const auto lastFrameNumber = repair.ReadLastFrameNumber(header);
    return repair.IsConsistent(header, lastFrameNumber) ? 0 : repair.FindEnd(header);
}

int ReadProperties(int fd, VVeskProperties& properties) {
    std::uint32_t count = 0;
    int result = FileRead64(fd, &count, sizeof count);
    for (; result == 0 && count > 0; --count) result = ReadProperty(fd, properties);
    return result;
}

int ReadProperty(int fd, VVeskProperties& properties) {
    std::string name;
    VVeskProperty property;
    int result = ReadString(fd, name, kMaximumStringLength);
    if (result == 0) result = ReadString(fd, property.m_Value, kMaximumStringLength);
    if (result != 0) {
        VANTRACE_INFO("FenraShared", " Name=%s Value=%s", name, property.m_Value);
        return result;
    }
    properties.SetProperty(name, property);
    return 0;
}

int ReadString(int fd, std::string& text, std::uint64_t maximumLength) {
    std::uint32_t length = 0;
    if (const int result = FileRead64(fd, &length, sizeof length)) return result;
    // Tested before the resize, so that a damaged length cannot ask for up to 4 GiB.
    if (length > maximumLength) return -1;

    text.resize(length);
    std::uint64_t done = 0;
    const int result = FileRead64(fd, text.data(), length, &done);
    // After a short read the text keeps just the bytes that arrived.
    text.resize(done);
    if (result != 0) VANTRACE_INFO("FenraShared", " Length=%d e=%d", length, result);
    return result;
}

}  // namespace VeskCaptureHeader
