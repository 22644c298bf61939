#pragma once

#include <map>

#include "capture/store/Datasets.h"
#include "libs/multiview/progress/tmv_progress.h"

// Detections are by far the largest table, and are stored frame by frame under "/Temporal".

namespace Fenra::Store {

using TDetectionKey = std::pair<TImageId, Point2DIndex>;
using TDetections = VColumns<TDetectionKey, VBlob_V3>;

/// Leaves out those of a frame or a sensor that the project does not have.
void WriteDetectionsPerFrame(const VDatabase& database, VFile& file);

/// Reads them in the form that `version` has, as today's records.
TDetections ReadDetections(const VFile& file, VVersion version, tmv_progress progress);

/// Adds one image's detections from a current file. False when they cannot be read.
bool ReadImageDetections(const VFile& file, FrameId frame, SensorId sensor,
                         std::map<Point2DIndex, VBlob_V3>& detections);

}  // namespace Fenra::Store
