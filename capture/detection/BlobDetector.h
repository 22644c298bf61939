#pragma once

#include <memory>
#include <vector>

#include "capture/detection/BlobDetectorThreadPool.h"
#include "capture/project/Keys.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {

class VDataManager;

/// Detects the markers in many images of a project, on all cores, and adds them in one undo step.
class VBlobDetector {
public:
    /// Takes its settings from the project's properties as they are now.
    explicit VBlobDetector(std::shared_ptr<VDataManager> dataManager);

    /// An empty list, as at first, stands for the whole first sequence, or for all sensors.
    void SetFrames(std::vector<FrameId> frames) { m_Frames = std::move(frames); }
    void SetSensors(std::vector<SensorId> sensors) { m_Sensors = std::move(sensors); }

    /// Adds the blobs that the images do not have yet. A run that fails, as one without any picture
    /// or a whole take without any blob does, logs why, adds nothing and returns false; a cancelled
    /// one adds nothing and returns true. `progress` is used only on the calling thread.
    bool Detect(tmv_progress progress = {});

private:
    bool DetectAndAdd(tmv_progress& progress);

    std::shared_ptr<VDataManager> m_DataManager;
    std::vector<FrameId> m_Frames;
    std::vector<SensorId> m_Sensors;
    VBlobDetectorThreadPool m_Threads;
};

/// Drops the blobs that repeat a detection of the image: those whose distance from it and whose
/// difference in size, as shares of the larger size, are both within the ratios.
void RemoveDuplicateDetections(const std::shared_ptr<VDataManager>& dataManager, FrameId frame,
                               SensorId sensor, double distanceRatio, double sizeRatio,
                               std::vector<VBlob_V3>& blobs);

}  // namespace Fenra
