#pragma once

/// What the data manager reads from a capture file apart from its pictures.

#include <optional>
#include <string>

#include "capture/project/TimecodeData.h"
#include "capture/vesk/properties/PropertyMap.h"
#include "capture/vesk/records/FileHeader.h"
#include "capture/vesk/records/FrameHeader.h"

namespace Fenra {

inline constexpr char kFrameRateProperty[] = "system.framerate";

/// Each part is as far as it could be read.
struct VCaptureFileInfo {
    std::optional<VVeskCaptureFileHeader> Header;  ///< repaired, if the capture is unfinished
    TVeskPropertyMap Properties;
    std::optional<VVeskFrameHeader> FirstFrame;
};

VCaptureFileInfo ReadCaptureFileInfo(const std::string& path);

/// A checksum that tells the channels of all takes apart, and is the same for a copy that was cut
/// off; 0 for a file that cannot be read.
std::uint32_t IdentifyCapture(const std::string& path);

/// Copies the timing codes, the start frame number and the jam-sync time.
void CopyClock(const VVeskFrameHeader& from, VTimecodeData& to);

/// The record of a take that begins at its start frame number, which its first picture shows. The
/// rates are as the capture file spells them.
VTimecodeData DescribeClock(const VVeskFrameHeader& firstFrame, const std::string& ltcRate,
                            const std::string& frameRate);

/// Logs what `CopyClock` copies, at debug level.
void LogClock(const VTimecodeData& record);

}  // namespace Fenra
