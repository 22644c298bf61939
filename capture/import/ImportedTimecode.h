#pragma once

#include "capture/project/TimecodeData.h"
#include "capture/vesk/properties/Properties.h"

namespace Fenra {

/// The timecode record of a take that begins with `startFrame`, from the recorder's two rates.
/// Where there is an LTC rate, the record names the one that goes with the frame rate instead, and
/// an error is logged if the recorder cannot have locked to the stated one.
VTimecodeData MakeTimecodeRecord(const VVeskFrameHeader& startFrame,
                                 const VVeskProperties& recorded);

}  // namespace Fenra
