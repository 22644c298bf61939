/*
 * Runs marker detection as tasks on a thread pool and hands each result back through a future. A
 * task borrows a detector that is set up at first use and kept for later images. The calling
 * thread fetches the images, waits for the futures and adds the blobs to the project, so the tasks
 * work only on pictures they own. The settings and the table of detectors are shared with the
 * tasks under one mutex.
 */
#include "capture/detection/BlobDetectorThreadPool.h"

#include "capture/data/DataManager.h"
#include "capture/detection/BlobDetector.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {

VBlobDetectorThreadPool::VBlobDetectorThreadPool(std::shared_ptr<VDataManager> dataManager,
                                                 int threadCount)
    : m_DataManager(std::move(dataManager)) {
    SetThreadCount(threadCount);
    ReadParameters();
}

void VBlobDetectorThreadPool::SetThreadCount(int threadCount) {
    // The old pool goes before the helpers are cleared, because its tasks hold references to them.
    // The new pool has no task yet, so clearing needs no lock.
    m_Pool = std::make_unique<UtilsThreading::VThreadPool>(threadCount);
    m_ThreadCount = std::max(threadCount, 1);
    m_Helpers.clear();
}

bool VBlobDetectorThreadPool::ReadParameters() {
    const std::lock_guard lock(m_HelperMutex);
    return VBlobDetectorHelper::RefreshFromProperties(m_DataManager->GetPropertyManager(),
                                                      m_Params);
}

bool VBlobDetectorThreadPool::DetectFrames() {
    // Fresh values reach the duplicate test and the helpers made from now on, but not the helpers
    // that exist.
    if (!ReadParameters()) {
        VANTRACE_ERROR("Fenra", "Could not read detector params from properties");
        return false;
    }
    std::vector<std::pair<TImageId, std::future<TResult>>> results;
    for (const SensorId sensor : m_Sensors) {
        for (const FrameId frame : m_Frames) {
            // Every image is posted before the first wait, so that they run side by side. Two
            // sensors with three frames give a share of 6.
            results.emplace_back(
                TImageId{frame, sensor},
                Detect(m_DataManager->GetImage(frame, sensor), m_Sensors.size() * m_Frames.size()));
        }
    }
    bool succeeded = true;
    for (auto& [image, result] : results) {
        TResult blobs = result.get();
        // An image without markers yields an empty list and counts as a success; only a missing
        // list is a failure.
        succeeded &= blobs.has_value();
        if (blobs) AddNewBlobs(image, std::move(*blobs));
    }
    return succeeded;
}

auto VBlobDetectorThreadPool::Detect(ByteImage image, std::size_t sideBySide)
    -> std::future<TResult> {
    // A packaged task cannot be copied, so a shared pointer to it is what the posted lambda holds.
    const auto task = std::make_shared<std::packaged_task<TResult()>>(
        [this, image = std::move(image), sideBySide] { return DetectTask(image, sideBySide); });
    m_Pool->Post([task] { (*task)(); });
    return task->get_future();
}

auto VBlobDetectorThreadPool::DetectTask(const ByteImage& image, std::size_t sideBySide) -> TResult
    try {
    const quarnel::parallel::ThreadShare share(
        std::min(quarnel::parallel::availableThreads(), m_ThreadCount), sideBySide);
    std::vector<VBlob_V3> blobs;
    return HelperOfThisThread().Detect(image, blobs) ? TResult(std::move(blobs)) : std::nullopt;
} catch (const std::exception& error) {
    VANTRACE_ERROR("Fenra", "Blob detection failed: %s", error.what());
    return std::nullopt;
}

/// Sets a helper up at its first use. One serves all threads, but for the multi-stage detector,
/// which cannot be shared.
VBlobDetectorHelper& VBlobDetectorThreadPool::HelperOfThisThread() {
    const std::lock_guard lock(m_HelperMutex);
    const bool isShared = m_Params.DetectorType != EBlobDetectorTor;
    // The default id, which belongs to no running thread, is the key of the one shared helper.
    auto& helper = m_Helpers[isShared ? std::thread::id() : std::this_thread::get_id()];
    if (!helper) {
        auto made = std::make_unique<VBlobDetectorHelper>();
        made->SetParameters(m_Params);
        // Stored only once set up: if that throws, the entry stays null and the next image tries
        // again.
        helper = std::move(made);
    }
    return *helper;
}

void VBlobDetectorThreadPool::AddNewBlobs(const TImageId& image, std::vector<VBlob_V3> blobs) {
    RemoveDuplicateDetections(m_DataManager, image.Frame, image.Sensor,
                              m_Params.DuplicateDistanceRatio, m_Params.DuplicateSizeRatio, blobs);
    m_DataManager->AddDetections(image.Frame, image.Sensor, blobs);
}

}  // namespace Fenra
