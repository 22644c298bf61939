/*
 * Writes the start of a capture file and later updates single header fields in place. The header
 * goes out first with most fields at their defaults, because values such as the offset of the
 * first frame are not known until the property block behind it has been written. The setters then
 * add a field's offset within the struct to the header's offset in the file, so the struct's
 * layout is the file's layout. They go through WriteAt, which puts the descriptor back where it
 * was, so they can be called between sequential writes.
 */
#include <cerrno>
#include <cstddef>

#include "capture/timecode/TimecodeText.h"
#include "capture/utils/File64.h"
#include "capture/vesk/CaptureHeader.h"

namespace VeskCaptureHeader {
namespace {

using THeader = VVeskCaptureFileHeader;

// Counts and lengths are stored in 32 bits, the width that ReadProperties and ReadString expect.
int WriteCount(int fd, std::size_t count) {
    const auto stored = static_cast<std::uint32_t>(count);
    return FileWrite64(fd, &stored, sizeof stored);
}

// The width of T decides how many bytes are overwritten, so it must match the field; eight bytes
// written to a 32-bit field would spill into what follows it.
template <class T>
int WriteAt(int fd, std::uint64_t offset, T value) {
    std::int64_t position = 0;
    if (const int result = FileTell64(fd, &position)) return result;
    const int written = FileWriteAt64(fd, offset, &value, sizeof value);
    // Done even after a failed write, whose result still takes precedence over that of the seek.
    const int restored = FileSeek64(fd, position, SEEK_SET);
    return written != 0 ? written : restored;
}

}  // namespace

int WriteString(int fd, const std::string& text) {
    // Refused before the length is written, since ReadString would reject the string and the
    // properties after it could not be reached.
    if (text.size() > kMaximumStringLength) {
        errno = EMSGSIZE;
        return -1;
    }
    if (const int result = WriteCount(fd, text.size())) return result;
    return FileWrite64(fd, text.data(), text.size());
}

int WriteNameAndValue(int fd, const std::string& name, const VVeskProperty& property) {
    if (const int result = WriteString(fd, name)) return result;
    return WriteString(fd, property.m_Value);
}

int WriteProperties(int fd, const VVeskProperties& properties) {
    std::vector<std::string> names;
    std::vector<VVeskProperty> values;
    properties.GetNamesAndProperties({"*"}, names, values);

    // The count comes before the pairs. One property "a" with the value "bc" takes 4 + (4 + 1) +
    // (4 + 2) = 15 bytes.
    int result = WriteCount(fd, names.size());
    for (std::size_t i = 0; result == 0 && i < names.size(); ++i) {
        result = WriteNameAndValue(fd, names[i], values[i]);
    }
    return result;
}

int WriteCaptureFilePrefix(int fd, VVeskProperties& properties, int channelNumber,
                           const std::string& captureName, const VTimecodeValue& startTimecode,
                           int startFrameNumber, std::uint32_t uid, std::uint64_t& headerOffset) {
    // These must be in the set before WriteProperties runs, or the file would lack them.
    properties.SetProperty("this_capture.channel_number", {std::to_string(channelNumber)});
    properties.SetProperty("this_capture.capture_name", {captureName});
    properties.SetProperty("this_capture.start_timecode",
                           {TimecodeToString(startTimecode, true, false)});
    properties.SetProperty("this_capture.start_frame_number", {std::to_string(startFrameNumber)});

    std::int64_t position = 0;
    if (const int result = FileTell64(fd, &position)) return result;
    headerOffset = position;

    const THeader header{.m_Uid = uid};
    if (const int result = FileWrite64(fd, &header, sizeof header)) return result;
    if (const int result = WriteProperties(fd, properties)) return result;
    if (const int result = FileTell64(fd, &position)) return result;
    // The position is now just behind the properties, where the first record belongs, and the
    // setter leaves it there.
    return SetFirstFrameFileOffset(fd, headerOffset, position);
}

int WriteU64At(int fd, std::uint64_t offset, std::uint64_t value) {
    return WriteAt(fd, offset, value);
}

int WriteU32At(int fd, std::uint64_t offset, std::uint32_t value) {
    return WriteAt(fd, offset, value);
}

int SetFirstFrameFileOffset(int fd, std::uint64_t headerOffset, std::uint64_t value) {
    return WriteU64At(fd, headerOffset + offsetof(THeader, m_FirstFrameFileOffset), value);
}

int SetLastFrameFileOffset(int fd, std::uint64_t headerOffset, std::uint64_t value) {
    return WriteU64At(fd, headerOffset + offsetof(THeader, m_LastFrameFileOffset), value);
}

int SetNearLastFrameOffset(int fd, std::uint64_t headerOffset, std::uint64_t value) {
    return WriteU64At(fd, headerOffset + offsetof(THeader, m_NearLastFrameOffset), value);
}

int SetStartCaptureFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_StartCaptureFrameNumber), value);
}

int SetStopCaptureFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_StopCaptureFrameNumber), value);
}

int SetFirstFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_FirstFrameNumber), value);
}

int SetLastFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_LastFrameNumber), value);
}

int SetLastGuaranteedFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_LastGuaranteedFrameNumber), value);
}

int SetCompleted(int fd, std::uint64_t headerOffset) {
    return WriteU32At(fd, headerOffset + offsetof(THeader, m_Completed),
                      CaptureFileHeaderStatus_COMPLETED);
}

}  // namespace VeskCaptureHeader
