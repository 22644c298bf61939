#pragma once

#include <functional>
#include <future>
#include <queue>
#include <span>
#include <vector>

#include "capture/detection/BlobDetectorThreadPool.h"
#include "capture/utils/ThreadPool.h"

namespace Fenra {

/// A picture, and the markers in it where they were wanted.
struct VFedImage {
    SensorId Sensor;
    ByteImage Image;  ///< Empty when it cannot be read.
    std::vector<VBlob_V3> Blobs;
    bool HasFailed = false;  ///< The detection, with a line in the log.
};

/// The pictures of a run of frames, read and searched for markers ahead of their use. Each sensor
/// has a thread that reads; the detector's threads, which must outlast this object, do the rest.
///
/// The project and the frames are borrowed. Meanwhile all may change but the project's sensors,
/// sequence, capture files and supplied images.
class VImageFeed {
public:
    enum EWanted { ENothing, EImage, EImageAndBlobs };

    /// What is wanted of `frames[index]`. Asked on the caller's thread.
    using TChoice = std::function<EWanted(std::size_t index, SensorId sensor)>;

    VImageFeed(const VDataManager& project, std::span<const FrameId> frames,
               const std::vector<SensorId>& sensors, VBlobDetectorThreadPool& detector,
               TChoice choose);

    /// Those that are wanted of the next frame, in the order of the sensors.
    std::vector<VFedImage> Next();

private:
    struct VReading {
        ByteImage m_Image;
        std::future<VBlobDetectorThreadPool::TResult> m_Blobs;  ///< Invalid where not wanted.
    };
    struct VSensorFeed {
        SensorId m_Sensor;
        std::queue<std::future<VReading>> m_Readings;  ///< Invalid where nothing is wanted.
        std::unique_ptr<UtilsThreading::VThreadPool> m_Thread;
    };

    void ReadAhead();
    VReading Read(FrameId frame, SensorId sensor, bool wantsBlobs) const;

    const VDataManager& m_Project;
    const std::span<const FrameId> m_Frames;
    VBlobDetectorThreadPool& m_Detector;
    const TChoice m_Choose;
    std::size_t m_NextToRead = 0;
    std::vector<VSensorFeed> m_Sensors;
};

}  // namespace Fenra
