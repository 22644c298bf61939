#include "capture/detection/BlobDetectorThreadPool.h"

#include "capture/data/DataManager.h"
#include "capture/detection/BlobDetector.h"
#include "capture/detection/common/ParallelFor.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

VBlobDetectorThreadPool::VBlobDetectorThreadPool(std::shared_ptr<VDataManager> dataManager,
                                                 int threadCount)
    : m_DataManager(std::move(dataManager)) {
    SetThreadCount(threadCount);
}

void VBlobDetectorThreadPool::SetThreadCount(int threadCount) {
    m_Pool = std::make_unique<UtilsThreading::VThreadPool>(threadCount);
    m_ThreadCount = std::max(threadCount, 1);
    m_Helpers.clear();
}

bool VBlobDetectorThreadPool::DetectFrames() {
    if (!VBlobDetectorHelper::RefreshFromProperties(m_DataManager->GetPropertyManager(),
                                                    m_Params)) {
        VANTRACE_ERROR("Fenra", "Could not read detector params from properties");
        return false;
    }
    m_WorkList.clear();
    for (const SensorId sensor : m_Sensors) {
        for (const FrameId frame : m_Frames) {
            m_WorkList.push_back({frame, sensor, m_DataManager->GetImage(frame, sensor)});
        }
    }
    for (std::size_t index = 0; index < m_WorkList.size(); ++index) {
        m_Pool->Post([this, index] { m_WorkList[index].Succeeded = DetectTask(index); });
    }
    m_Pool->WaitUntilIdle();

    for (VWorkItem& item : m_WorkList) {
        RemoveDuplicateDetections(m_DataManager, item.Frame, item.Sensor,
                                  m_Params.DuplicateDistanceRatio, m_Params.DuplicateSizeRatio,
                                  item.Blobs);
        m_DataManager->AddDetections(item.Frame, item.Sensor, item.Blobs);
    }
    return std::ranges::all_of(m_WorkList, &VWorkItem::Succeeded);
}

bool VBlobDetectorThreadPool::DetectTask(std::size_t index) try {
    const Blob::ThreadShare share(std::min(Blob::AvailableThreads(), m_ThreadCount),
                                  m_WorkList.size());
    return HelperOfThisThread().Detect(m_WorkList[index].Image, m_WorkList[index].Blobs);
} catch (const std::exception& error) {
    VANTRACE_ERROR("Fenra", "Blob detection failed: %s", error.what());
    return false;
}

VBlobDetectorHelper& VBlobDetectorThreadPool::HelperOfThisThread() {
    std::unique_lock lock(m_HelperMutex);
    const auto [entry, isNew] = m_Helpers.try_emplace(std::this_thread::get_id());
    VBlobDetectorHelper& helper = entry->second;
    lock.unlock();
    if (isNew) helper.SetParameters(m_Params);
    return helper;
}

}  // namespace Fenra
