/*
 * Keeps up to five frames of pictures in reading, with a queue of futures and a thread per sensor:
 * taking a frame waits for its pictures, then queues one more.
 */
#include "capture/tracking/ImageFeed.h"

#include "capture/data/DataManager.h"

namespace Fenra {
namespace {

/// As many pictures as the image cache keeps for each sensor.
constexpr int kFramesAhead = 5;

}  // namespace

VImageFeed::VImageFeed(const VDataManager& project, std::span<const FrameId> frames)
    : m_Project(project), m_FramesToRead(frames) {
    for (const SensorId sensor : project.GetSensorIds()) m_Sensors.try_emplace(sensor);
    for (int i = 0; i < kFramesAhead; ++i) ReadAhead();
}

TSensorImages VImageFeed::Next() {
    TSensorImages images;
    for (auto& [sensor, feed] : m_Sensors) {
        // Call this at most once per frame given, since a drained queue has no front.
        images[sensor] = feed.m_Images.front().get();
        feed.m_Images.pop();
    }
    ReadAhead();
    return images;
}

void VImageFeed::ReadAhead() {
    if (m_FramesToRead.empty()) return;
    const FrameId frame = m_FramesToRead.front();
    m_FramesToRead = m_FramesToRead.subspan(1);
    for (auto& [sensor, feed] : m_Sensors) {
        // A packaged_task can only be moved; sharing it lets the posted lambda be copied.
        const auto read = std::make_shared<std::packaged_task<ByteImage()>>(
            [this, frame, sensor = sensor] { return m_Project.GetImage(frame, sensor); });
        feed.m_Images.push(read->get_future());
        feed.m_Thread.Post([read] { (*read)(); });
    }
}

}  // namespace Fenra
