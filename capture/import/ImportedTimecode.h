#pragma once

#include <string>

#include "capture/project/TimecodeData.h"

namespace Fenra {

/// The timecode record of a take that begins with `startFrame`, from the recorder's two rate texts.
/// Where there is an LTC rate, the record names the one that goes with the frame rate instead, and
/// an error is logged if the recorder cannot have locked to the stated one.
VTimecodeData MakeTimecodeRecord(const VVeskFrameHeader& startFrame, const std::string& ltcRate,
                                 const std::string& frameRate);

}  // namespace Fenra
