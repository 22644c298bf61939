#pragma once

#include "capture/commands/Command.h"

namespace Fenra {

/// Starts a take from the project that `LoadROM` has read: copies its lenses, brim, face points,
/// labels and sticks, and tracks them from one of its frames onto one frame of the take.
///
/// The two projects must have sensors of the same names, and the ROM's captures must be readable.
/// Where that frame shows less than a tenth of the face, or with `brimOnly` of the brim, or two
/// cameras are neither held by the brim nor where the ROM has them, it fails and leaves nothing
/// behind. After a success it should not run again, for it would add every point a second time.
bool InitializeFromROM(const std::shared_ptr<VDataManager>& project, tmv_progress_gui* progressSink,
                       int romFrameIndex, int sequenceFrameIndex, bool brimOnly);

/// From the frame that `LoadROM` proposed onto the application's current frame.
bool InitializeFromROM(const std::shared_ptr<VDataManager>& project, tmv_progress_gui* progressSink,
                       bool brimOnly);

}  // namespace Fenra
