#pragma once

/// Judges by the markers whether a take was tracked well, and tells in the log what may be wrong.
///
/// `frames` are those that were tracked, in that order, from `reference` on.

#include <vector>

#include "capture/project/Keys.h"

namespace Fenra {

class VDataManager;
class VMissingPictures;

/// Whether there is a detection that is neither the user's nor predicted.
bool HasDetectorOutput(const VDataManager& project, FrameId frame, SensorId sensor);

/// Whether a camera was knocked between `previous` and `frame`, or shakes: it shows the head bar
/// further off than that is looked for, or has lost it although there are enough free markers to be
/// it.
bool HasKnockedCamera(const VDataManager& project, FrameId reference, FrameId previous,
                      FrameId frame, double searchDistance);

/// How many of the face's markers have no detection.
std::size_t CountLostMarkers(const VDataManager& project, FrameId frame);

/// Warns where markers were taken for their neighbours. Frames that lack a picture cannot tell.
void WarnOfConfusedMarkers(const VDataManager& project, const VMissingPictures& pictures,
                           FrameId reference, const std::vector<FrameId>& frames);

/// False, with an error, where no frame of a whole take shows any marker. Warns of cameras that
/// show too few, in which the detector misses many, or which disagree on where they are.
bool CheckMarkers(const VDataManager& project, const VMissingPictures& pictures, FrameId reference,
                  std::vector<FrameId> frames);

}  // namespace Fenra
