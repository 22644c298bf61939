#include "capture/detection/BlobDetector.h"

#include <atomic>
#include <mutex>
#include <span>

#include "capture/data/DataManager.h"
#include "capture/detection/common/DuplicateGrid.h"
#include "capture/detection/common/ParallelFor.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kProgressMessage[] = "Detecting blobs";
constexpr std::size_t kFramesPerBatch = 2;

struct VImageResult {
    FrameId Frame;
    SensorId Sensor;
    std::vector<VBlob_V3> Blobs;
};

std::shared_ptr<VBlobDetectorHelper> MakeHelper(const VBlobDetectorParameters& parameters) {
    auto helper = std::make_shared<VBlobDetectorHelper>();
    helper->SetParameters(parameters);
    return helper;
}

Blob::Footprint FootprintOf(const VBlob_V3& blob) {
    return {blob.x, blob.y, std::max(blob.width, blob.height)};
}

}  // namespace

/// What the threads of one `Detect` share.
class VBlobDetector::VRun {
public:
    VRun(const VBlobDetector& detector, tmv_progress& progress)
        : m_Detector(detector),
          m_Progress(progress),
          m_Helpers(Blob::AvailableThreads(), detector.m_SharedHelper) {}

    bool HasFailed() const { return m_Failed; }
    bool HasStopped() const { return m_Failed || m_Cancelled; }

    void DetectBatch(std::span<VImageResult> batch) {
        PollCancellation();
        Blob::ParallelFor(batch.size(), true, [&](std::size_t index, std::size_t worker) {
            if (worker == 0) PollCancellation();
            if (!HasStopped() && !DetectImage(batch[index], m_Helpers[worker])) m_Failed = true;
        });
    }

private:
    void PollCancellation() {
        if (m_Progress.is_cancelled()) m_Cancelled = true;
    }

    ByteImage FetchImage(const VImageResult& result) {
        const std::lock_guard lock(m_ImageMutex);
        return m_Detector.m_DataManager->GetImage(result.Frame, result.Sensor);
    }

    bool DetectImage(VImageResult& result, std::shared_ptr<VBlobDetectorHelper>& helper) try {
        const ByteImage image = FetchImage(result);
        if (image.empty()) return true;
        if (!helper) helper = MakeHelper(m_Detector.m_Params);
        return helper->Detect(image, result.Blobs);
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Fenra", "Blob detection failed: %s", error.what());
        return false;
    }

    const VBlobDetector& m_Detector;
    tmv_progress& m_Progress;
    std::vector<std::shared_ptr<VBlobDetectorHelper>> m_Helpers;  ///< By worker.
    std::mutex m_ImageMutex;
    std::atomic<bool> m_Cancelled = false;
    std::atomic<bool> m_Failed = false;
};

VBlobDetector::VBlobDetector(std::shared_ptr<VDataManager> dataManager)
    : m_DataManager(std::move(dataManager)) {
    VBlobDetectorHelper::RefreshFromProperties(m_DataManager->GetPropertyManager(), m_Params);
}

bool VBlobDetector::Detect(tmv_progress progress) {
    progress.update(0.0, kProgressMessage);
    const auto sensors = m_Sensors.empty() ? m_DataManager->GetSensorIds() : m_Sensors;
    const auto frames = m_Frames.empty() ? m_DataManager->GetFrameIds() : m_Frames;
    if (m_Params.DetectorType != EBlobDetectorTor && !m_SharedHelper) {
        m_SharedHelper = MakeHelper(m_Params);
    }

    std::vector<VImageResult> results;
    for (const FrameId frame : frames) {
        for (const SensorId sensor : sensors) results.push_back({frame, sensor});
    }
    VRun run(*this, progress);
    const std::size_t batchSize = kFramesPerBatch * sensors.size();
    for (std::size_t done = 0; done < results.size() && !run.HasStopped(); done += batchSize) {
        progress.update(static_cast<double>(done) / results.size(), kProgressMessage);
        run.DetectBatch(
            std::span(results).subspan(done, std::min(batchSize, results.size() - done)));
    }

    if (!run.HasStopped()) {
        const VScopedCompoundEdit edit(m_DataManager, "Detect blobs");
        for (auto& [frame, sensor, blobs] : results) {
            RemoveDuplicateDetections(m_DataManager, frame, sensor, m_Params.DuplicateDistanceRatio,
                                      m_Params.DuplicateSizeRatio, blobs);
            m_DataManager->AddDetections(frame, sensor, blobs);
        }
    }
    progress.update(1.0);
    return !run.HasFailed();
}

void RemoveDuplicateDetections(const std::shared_ptr<VDataManager>& dataManager, FrameId frame,
                               SensorId sensor, double distanceRatio, double sizeRatio,
                               std::vector<VBlob_V3>& blobs) {
    const std::vector<VBlob_V3> existing = dataManager->GetDetectionList(frame, sensor);
    if (existing.empty()) return;

    float largest = 0;
    for (const VBlob_V3& blob : existing) largest = std::max(largest, FootprintOf(blob).size);
    for (const VBlob_V3& blob : blobs) largest = std::max(largest, FootprintOf(blob).size);
    Blob::DuplicateGrid grid({distanceRatio, sizeRatio}, largest);
    for (const VBlob_V3& blob : existing) grid.Add(FootprintOf(blob));
    std::erase_if(blobs, [&](const VBlob_V3& blob) { return grid.Repeats(FootprintOf(blob)); });
}

}  // namespace Fenra
