#pragma once

#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "capture/detection/BlobDetectorHelper.h"
#include "capture/project/Keys.h"
#include "capture/utils/ThreadPool.h"

namespace Fenra {

class VDataManager;

/// Detects the markers in a few images at a time, as a tracker needs them, on threads that stay
/// between calls. Only the thread that calls it touches the project.
class VBlobDetectorThreadPool {
public:
    /// Nothing when detection failed.
    using TResult = std::optional<std::vector<VBlob_V3>>;

    VBlobDetectorThreadPool(std::shared_ptr<VDataManager> dataManager, int threadCount);

    /// Replaces the threads. They keep the settings that the project had at their first image, so
    /// this is also how changed settings take effect.
    void SetThreadCount(int threadCount);

    void SetFrames(std::vector<FrameId> frames) { m_Frames = std::move(frames); }
    void SetSensors(std::vector<SensorId> sensors) { m_Sensors = std::move(sensors); }

    /// Adds the blobs that the listed frames of the listed sensors do not have yet, without a
    /// compound edit of its own. False, with a line in the log, when detection failed on an image;
    /// the others get their blobs all the same.
    bool DetectFrames();

    /// Leaves the markers in a picture to the threads, which `sideBySide` such pictures share. A
    /// failure is logged. Any thread may call this, and the project is not touched.
    std::future<TResult> Detect(ByteImage image, std::size_t sideBySide);

    /// Adds the blobs that the image does not have yet.
    void AddNewBlobs(const TImageId& image, std::vector<VBlob_V3> blobs);

private:
    TResult DetectTask(const ByteImage& image, std::size_t sideBySide);
    bool ReadParameters();
    VBlobDetectorHelper& HelperOfThisThread();

    std::shared_ptr<VDataManager> m_DataManager;
    std::vector<FrameId> m_Frames;
    std::vector<SensorId> m_Sensors;
    std::mutex m_HelperMutex;  ///< For the next two.
    VBlobDetectorParameters m_Params;
    std::map<std::thread::id, std::unique_ptr<VBlobDetectorHelper>> m_Helpers;
    std::size_t m_ThreadCount = 1;
    std::unique_ptr<UtilsThreading::VThreadPool> m_Pool;  ///< Last, so that its threads end first.
};

}  // namespace Fenra
