/*
 * Keeps a queue of pending readings for each sensor, filled up to 24 frames ahead and emptied one
 * frame per call. A sensor's own thread reads the picture and passes it on to the detector, so a
 * reading holds the picture and a second future for its blobs. Taking a frame waits for both and
 * then requests one more.
 */
#include "capture/detection/ImageFeed.h"

#include "capture/data/DataManager.h"

namespace Fenra {
namespace {

/// Bridges the time in which a reader decodes a whole group of pictures, also where the tracker has
/// little left to do.
constexpr std::size_t kFramesAhead = 24;

}  // namespace

VImageFeed::VImageFeed(const VDataManager& project, std::span<const FrameId> frames,
                       const std::vector<SensorId>& sensors, VBlobDetectorThreadPool& detector,
                       TChoice choose)
    : m_Project(project), m_Frames(frames), m_Detector(detector), m_Choose(std::move(choose)) {
    // All sensors are in place before the first read is posted, since the reading threads use the
    // size of this list.
    for (const SensorId sensor : sensors) {
        m_Sensors.push_back({sensor, {}, std::make_unique<UtilsThreading::VThreadPool>(1)});
    }
    for (std::size_t i = 0; i < kFramesAhead; ++i) ReadAhead();
}

// Call this at most once per frame, as it takes the front of each queue unchecked. With 30 frames,
// the first six calls request the last six, and the rest drain the queues.
std::vector<VFedImage> VImageFeed::Next() {
    std::vector<VFedImage> images;
    for (VSensorFeed& feed : m_Sensors) {
        std::future<VReading> next = std::move(feed.m_Readings.front());
        feed.m_Readings.pop();
        if (!next.valid()) continue;
        VReading reading = next.get();
        VFedImage& image = images.emplace_back(feed.m_Sensor, std::move(reading.m_Image));
        if (!reading.m_Blobs.valid()) continue;
        auto blobs = reading.m_Blobs.get();
        image.HasFailed = !blobs;
        if (blobs) image.Blobs = std::move(*blobs);
    }
    ReadAhead();
    return images;
}

void VImageFeed::ReadAhead() {
    if (m_NextToRead == m_Frames.size()) return;
    const std::size_t index = m_NextToRead++;
    for (VSensorFeed& feed : m_Sensors) {
        // The choice falls well before the use: index 24 is asked for when frame 0 is handed out.
        const EWanted wanted = m_Choose(index, feed.m_Sensor);
        if (wanted == ENothing) {
            // An empty future holds the place, so that the fronts of all queues belong to the same
            // frame.
            feed.m_Readings.emplace();
            continue;
        }
        const auto read = std::make_shared<std::packaged_task<VReading()>>(
            [this, frame = m_Frames[index], sensor = feed.m_Sensor, wanted] {
                return Read(frame, sensor, wanted == EImageAndBlobs);
            });
        feed.m_Readings.push(read->get_future());
        feed.m_Thread->Post([read] { (*read)(); });
    }
}

VImageFeed::VReading VImageFeed::Read(FrameId frame, SensorId sensor, bool wantsBlobs) const {
    VReading reading{m_Project.GetImage(frame, sensor)};
    if (wantsBlobs && !reading.m_Image.empty()) {
        // Two sensors with 100 frames give 48, and with 10 frames 20.
        const std::size_t sideBySide = m_Sensors.size() * std::min(m_Frames.size(), kFramesAhead);
        reading.m_Blobs = m_Detector.Detect(reading.m_Image, sideBySide);
    }
    return reading;
}

}  // namespace Fenra
