/*
 * Runs detection over the chosen frames and sensors and writes the blobs to the project in a
 * single compound edit. DetectAndAdd first collects the results in memory and checks that pictures
 * and markers were found; only then does it open the edit, so a run that stops before that leaves
 * the project unchanged. RemoveDuplicateDetections is a separate step that thins out new blobs
 * against those an image already has.
 */
#include "capture/detection/BlobDetector.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "capture/data/DataManager.h"
#include "capture/data/images/MissingPictures.h"
#include "capture/detection/ImageFeed.h"
#include "capture/detection/common/DuplicateGrid.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {
namespace {

constexpr char kProgressMessage[] = "Detecting blobs";

using TFoundBlobs = std::vector<std::pair<TImageId, std::vector<VBlob_V3>>>;

// The longer side stands for the size: a blob 6 wide and 9 high has size 9.
Blob::Footprint FootprintOf(const VBlob_V3& blob) {
    return {blob.x, blob.y, std::max(blob.width, blob.height)};
}

/// False, with an error, where no camera shows any marker in a whole take. Warns of single ones.
bool HaveMarkers(const VDataManager& project, const TFoundBlobs& found, bool isWholeTake) {
    std::map<SensorId, std::size_t> counts;
    // An image without blobs adds 0 but still creates the sensor's entry; without it, hasNone
    // could not find that sensor.
    for (const auto& [image, blobs] : found) counts[image.Sensor] += blobs.size();
    const auto hasNone = [](const auto& count) { return count.second == 0; };
    if (isWholeTake && std::ranges::all_of(counts, hasNone)) {
        VANTRACE_ERROR("Fenra",
                       "%s | The pictures show no markers. Do the BlobParameters suit them?",
                       kProgressMessage);
        return false;
    }
    for (const auto& [sensor, count] : counts | std::views::filter(hasNone)) {
        VANTRACE_WARN("Fenra", "%s | The pictures of camera [%s] show no markers. Is it covered?",
                      kProgressMessage, project.GetSensorName(sensor));
    }
    return true;
}

}  // namespace

// m_DataManager copies the pointer before m_Threads moves it away, which relies on the order in
// which the members are declared.
VBlobDetector::VBlobDetector(std::shared_ptr<VDataManager> dataManager)
    : m_DataManager(dataManager),
      m_Threads(std::move(dataManager), static_cast<int>(quarnel::parallel::availableThreads())) {}

bool VBlobDetector::Detect(tmv_progress progress) {
    progress.update(0.0, kProgressMessage);
    const bool succeeded = DetectAndAdd(progress);
    // Reached after a failure or a cancellation too, so progress ends at 1 then as well.
    progress.update(1.0);
    return succeeded;
}

bool VBlobDetector::DetectAndAdd(tmv_progress& progress) {
    const auto sensors = m_Sensors.empty() ? m_DataManager->GetSensorIds() : m_Sensors;
    const auto frames = m_Frames.empty() ? m_DataManager->GetFrameIds() : m_Frames;
    if (frames.empty() || sensors.empty()) {
        VANTRACE_ERROR("Fenra", "%s | The project has no takes.", kProgressMessage);
        return false;
    }

    TFoundBlobs found;
    VMissingPictures pictures;
    VImageFeed feed(*m_DataManager, frames, sensors, m_Threads,
                    [](auto...) { return VImageFeed::EImageAndBlobs; });
    for (std::size_t index = 0; index < frames.size(); ++index) {
        if (progress.is_cancelled()) return true;
        progress.update(static_cast<double>(index) / frames.size(), kProgressMessage);
        for (VFedImage& picture : feed.Next()) {
            if (picture.HasFailed) return false;
            // Next is called once per frame, so its pictures belong to frames[index].
            const TImageId image{frames[index], picture.Sensor};
            // Counted before the empty ones are skipped, for Report needs both the wanted and the
            // missing.
            pictures.Count(image, picture.Image.empty());
            if (picture.Image.empty()) continue;
            found.emplace_back(image, std::move(picture.Blobs));
        }
    }
    // A part of the take may rightly show no markers; HaveMarkers then warns but does not fail.
    const bool isWholeTake = frames.size() == m_DataManager->GetFrameCount() &&
                             sensors.size() == m_DataManager->GetSensorCount();
    if (!pictures.Report(*m_DataManager, kProgressMessage) ||
        !HaveMarkers(*m_DataManager, found, isWholeTake)) {
        return false;
    }

    const VScopedCompoundEdit edit(m_DataManager, "Detect blobs");
    for (auto& [image, blobs] : found) m_Threads.AddNewBlobs(image, std::move(blobs));
    return true;
}

void RemoveDuplicateDetections(const std::shared_ptr<VDataManager>& dataManager, FrameId frame,
                               SensorId sensor, double distanceRatio, double sizeRatio,
                               std::vector<VBlob_V3>& blobs) {
    const std::vector<VBlob_V3> existing = dataManager->GetDetectionList(frame, sensor);
    if (existing.empty()) return;

    // The grid is built for the largest size in either list, so both have to be measured before
    // the first Add.
    float largest = 0;
    for (const VBlob_V3& blob : existing) largest = std::max(largest, FootprintOf(blob).size);
    for (const VBlob_V3& blob : blobs) largest = std::max(largest, FootprintOf(blob).size);
    Blob::DuplicateGrid grid({distanceRatio, sizeRatio}, largest);
    for (const VBlob_V3& blob : existing) grid.Add(FootprintOf(blob));
    // The grid holds only the existing detections, so new blobs are not compared with one another.
    std::erase_if(blobs, [&](const VBlob_V3& blob) { return grid.Repeats(FootprintOf(blob)); });
}

}  // namespace Fenra
