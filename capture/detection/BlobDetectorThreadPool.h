#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "capture/detection/BlobDetectorHelper.h"
#include "capture/project/Keys.h"
#include "capture/utils/ThreadPool.h"

namespace Fenra {

class VDataManager;

/// Detects the markers in a few images at a time, as a tracker needs them, on threads that stay
/// between calls. One thread at a time may use it, and only that thread touches the project.
class VBlobDetectorThreadPool {
public:
    VBlobDetectorThreadPool(std::shared_ptr<VDataManager> dataManager, int threadCount);

    /// Replaces the threads. Each keeps the settings that the project had at its first image, so
    /// this is also how changed settings take effect.
    void SetThreadCount(int threadCount);

    void SetFrames(std::vector<FrameId> frames) { m_Frames = std::move(frames); }
    void SetSensors(std::vector<SensorId> sensors) { m_Sensors = std::move(sensors); }

    /// Adds the blobs that the listed frames of the listed sensors do not have yet, without a
    /// compound edit of its own. False, with a line in the log, when detection failed on an image;
    /// the others get their blobs all the same.
    bool DetectFrames();

private:
    struct VWorkItem {
        FrameId Frame;
        SensorId Sensor;
        ByteImage Image;
        std::vector<VBlob_V3> Blobs;
        bool Succeeded = false;
    };

    bool DetectTask(std::size_t index);
    VBlobDetectorHelper& HelperOfThisThread();

    std::shared_ptr<VDataManager> m_DataManager;
    std::vector<FrameId> m_Frames;
    std::vector<SensorId> m_Sensors;
    VBlobDetectorParameters m_Params;
    std::vector<VWorkItem> m_WorkList;
    std::mutex m_HelperMutex;
    std::map<std::thread::id, VBlobDetectorHelper> m_Helpers;
    std::size_t m_ThreadCount = 1;
    std::unique_ptr<UtilsThreading::VThreadPool> m_Pool;  ///< Last, so that its threads end first.
};

}  // namespace Fenra
