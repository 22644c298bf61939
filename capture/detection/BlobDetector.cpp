#include "capture/detection/BlobDetector.h"

#include <atomic>
#include <mutex>
#include <span>

#include "capture/data/DataManager.h"
#include "capture/data/images/MissingPictures.h"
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
    bool HasPicture = false;
};

Blob::Footprint FootprintOf(const VBlob_V3& blob) {
    return {blob.x, blob.y, std::max(blob.width, blob.height)};
}

}  // namespace

/// What the threads of one `Detect` share.
class VBlobDetector::VRun {
public:
    VRun(VBlobDetector& detector, tmv_progress& progress)
        : m_Detector(detector), m_Progress(progress), m_TorHelpers(Blob::AvailableThreads()) {}

    bool WasCancelled() const { return m_Cancelled && !m_Failed; }
    bool HasStopped() const { return m_Failed || m_Cancelled; }

    void DetectBatch(std::span<VImageResult> batch) {
        PollCancellation();
        Blob::ParallelFor(batch.size(), true, [&](std::size_t index, std::size_t worker) {
            if (worker == 0) PollCancellation();
            if (!HasStopped() && !DetectImage(batch[index], worker)) m_Failed = true;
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

    /// Sets a helper up at its first use. The multi-stage detector cannot be shared.
    VBlobDetectorHelper& HelperOf(std::size_t worker) {
        const VBlobDetectorParameters& parameters = m_Detector.m_Params;
        const std::lock_guard lock(m_HelperMutex);
        auto& helper = parameters.DetectorType == EBlobDetectorTor ? m_TorHelpers[worker]
                                                                   : m_Detector.m_SharedHelper;
        if (!helper) {
            auto made = std::make_shared<VBlobDetectorHelper>();
            made->SetParameters(parameters);
            helper = std::move(made);
        }
        return *helper;
    }

    bool DetectImage(VImageResult& result, std::size_t worker) try {
        const ByteImage image = FetchImage(result);
        result.HasPicture = !image.empty();
        return !result.HasPicture || HelperOf(worker).Detect(image, result.Blobs);
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Fenra", "Blob detection failed: %s", error.what());
        return false;
    }

    VBlobDetector& m_Detector;
    tmv_progress& m_Progress;
    std::vector<std::shared_ptr<VBlobDetectorHelper>> m_TorHelpers;  ///< By worker.
    std::mutex m_HelperMutex;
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

    std::vector<VImageResult> results;
    for (const FrameId frame : frames) {
        for (const SensorId sensor : sensors) results.push_back({frame, sensor});
    }
    if (results.empty()) {
        VANTRACE_ERROR("Fenra", "%s | The project has no takes.", kProgressMessage);
        return false;
    }
    VRun run(*this, progress);
    const std::size_t batchSize = kFramesPerBatch * sensors.size();
    for (std::size_t done = 0; done < results.size() && !run.HasStopped(); done += batchSize) {
        progress.update(static_cast<double>(done) / results.size(), kProgressMessage);
        run.DetectBatch(
            std::span(results).subspan(done, std::min(batchSize, results.size() - done)));
    }

    VMissingPictures pictures;
    for (const VImageResult& result : results) {
        pictures.Count({result.Frame, result.Sensor}, !result.HasPicture);
    }
    const bool isDone = !run.HasStopped() && pictures.Report(*m_DataManager, kProgressMessage);
    if (isDone) {
        const VScopedCompoundEdit edit(m_DataManager, "Detect blobs");
        for (auto& [frame, sensor, blobs, hasPicture] : results) {
            RemoveDuplicateDetections(m_DataManager, frame, sensor, m_Params.DuplicateDistanceRatio,
                                      m_Params.DuplicateSizeRatio, blobs);
            m_DataManager->AddDetections(frame, sensor, blobs);
        }
    }
    progress.update(1.0);
    return isDone || run.WasCancelled();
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
