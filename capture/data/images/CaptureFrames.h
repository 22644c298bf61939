#pragma once

/// From a project's frames to the pictures of a capture file.

#include <set>

#include "libs/imagecore/tic_image.h"

namespace Fenra {

/// The number that the frame with this index would have in its capture had none been dropped.
int CaptureFrameNumber(int frame, int startFrame);

/// Where that frame is among those that the file does hold; -1 when it was dropped.
int FileFrameIndex(int frame, int startFrame, const std::set<int>& drops);

/// Makes the first plane its negative.
void InvertImage(ByteImage& image);

}  // namespace Fenra
