#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

#include "capture/vesk/properties/Properties.h"
#include "capture/vesk/records/FileHeader.h"
#include "capture/vesk/records/FrameHeader.h"

/// Reads and writes the pieces of a capture file at a descriptor's position.
///
/// Results are those of capture/utils/File64.h: 0 for success, -1 for an error, and 1 when the file
/// ends too soon or is no capture file. Causes are logged in the category "FenraShared".
namespace VeskCaptureHeader {

/// The longest property name or value that a file can hold; a longer one is not written either.
inline constexpr std::uint64_t kMaximumStringLength = 8192;

/// Reads the start of a file and leaves the position at its first frame record. Of a file without
/// a header only `m_FormatId` is filled. `properties` may be null. `patchUp` mends the header of an
/// unfinished recording, in memory only, and `verbose` logs how.
int ReadCaptureFileHeader(int fd, VVeskCaptureFileHeader& header, VVeskProperties* properties,
                          bool patchUp, bool verbose);

/// 1 also where something else lies at `offset`.
int ReadFrameHeaderAt(int fd, std::uint64_t offset, VVeskFrameHeader& header);

/// Makes `header` end at the file's last complete record. 0 when it did so already, 1 when it was
/// mended, and -1 with `errno` EINVAL when no complete record can be found.
int PatchUpIncompleteHeader(int fd, bool verbose, VVeskCaptureFileHeader& header);

/// Properties read before a failure stay in the set.
int ReadProperties(int fd, VVeskProperties& properties);
int ReadProperty(int fd, VVeskProperties& properties);
int ReadString(int fd, std::string& text, std::uint64_t maximumLength);

int WriteProperties(int fd, const VVeskProperties& properties);
int WriteNameAndValue(int fd, const std::string& name, const VVeskProperty& property);
int WriteString(int fd, const std::string& text);

/// Adds the "this_capture." properties to the set and writes the header and the property block of
/// a recording in progress. The first frame record belongs at the position that this leaves.
int WriteCaptureFilePrefix(int fd, VVeskProperties& properties, int channelNumber,
                           const std::string& captureName, const VTimecodeValue& startTimecode,
                           int startFrameNumber, std::uint32_t uid, std::uint64_t& headerOffset);

// The rest overwrite one field in the file and leave the position as it was.

int WriteU64At(int fd, std::uint64_t offset, std::uint64_t value);
int WriteU32At(int fd, std::uint64_t offset, std::uint32_t value);

int SetFirstFrameFileOffset(int fd, std::uint64_t headerOffset, std::uint64_t value);
int SetLastFrameFileOffset(int fd, std::uint64_t headerOffset, std::uint64_t value);
int SetNearLastFrameOffset(int fd, std::uint64_t headerOffset, std::uint64_t value);
int SetStartCaptureFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value);
int SetStopCaptureFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value);
int SetFirstFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value);
int SetLastFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value);
int SetLastGuaranteedFrameNumber(int fd, std::uint64_t headerOffset, std::uint32_t value);
int SetCompleted(int fd, std::uint64_t headerOffset);

inline std::ostream& PrintCaptureFileHeader(std::ostream& out,
                                            const VVeskCaptureFileHeader& header) {
    return out << header;
}

inline std::ostream& PrintFrameHeader(std::ostream& out, const VVeskFrameHeader& header) {
    return out << header;
}

}  // namespace VeskCaptureHeader
