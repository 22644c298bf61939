#pragma once

/// Reads the start of a capture file and keeps the header as stored beside a repaired copy. Unlike
/// the repair of CaptureHeader.h, this one also moves the stop frame to the last guaranteed frame.

#include "capture/vesk/CaptureHeader.h"

/// Expects the descriptor at the start of the file and leaves it at the first frame record.
/// `properties` may be null. `lastFrameReadable` says whether there is a frame header where the
/// stored header places the last. A file without a header fills only `header.m_FormatId`.
bool VeskReadCaptureFilePrefix(int fd, VVeskCaptureFileHeader& header,
                               VVeskCaptureFileHeader& patchedHeader, VVeskProperties* properties,
                               bool& lastFrameReadable, bool patchUp, bool verbose);

/// 0 when `patchedHeader` is a plain copy, as always with `checkOnly`; 1 when it was mended; -1
/// with `errno` EINVAL when no complete record can be found.
int VeskPatchUpCaptureFileHeader(int fd, bool verbose, bool checkOnly,
                                 const VVeskCaptureFileHeader& originalHeader,
                                 VVeskCaptureFileHeader& patchedHeader, bool& lastFrameReadable);

inline int VeskReadCaptureFileProperties(int fd, VVeskProperties& properties) {
    return VeskCaptureHeader::ReadProperties(fd, properties);
}

inline int VeskReadCaptureFileProperty(int fd, VVeskProperties& properties) {
    return VeskCaptureHeader::ReadProperty(fd, properties);
}

inline int VeskReadPropertyString(int fd, std::string& text, std::uint64_t maximumLength) {
    return VeskCaptureHeader::ReadString(fd, text, maximumLength);
}
