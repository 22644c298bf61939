#pragma once

#include <future>
#include <queue>
#include <span>

#include "capture/tracking/matching/BlobMatcher.h"
#include "capture/utils/ThreadPool.h"

namespace Fenra {

/// The pictures of a run of frames, read ahead of their use with a thread for each sensor. The
/// project and the frames are borrowed. Meanwhile all may change but the project's sensors,
/// sequence, capture files and supplied images.
class VImageFeed {
public:
    VImageFeed(const VDataManager& project, std::span<const FrameId> frames);

    /// Those of the next frame. An image that cannot be read is empty.
    TSensorImages Next();

private:
    struct VSensorFeed {
        std::queue<std::future<ByteImage>> m_Images;
        UtilsThreading::VThreadPool m_Thread{1};
    };

    void ReadAhead();

    const VDataManager& m_Project;
    std::span<const FrameId> m_FramesToRead;
    std::map<SensorId, VSensorFeed> m_Sensors;
};

}  // namespace Fenra
