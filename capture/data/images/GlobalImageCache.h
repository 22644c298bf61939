#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "capture/data/DataManagerBase.h"
#include "capture/notification/AsioPostalService.h"
#include "capture/notification/JobGate.h"
#include "capture/utils/ThreadPool.h"
#include "libs/imagecore/tic_image.h"

namespace Fenra {

class VAppData;
class VSensorImageCache;

/// Each sensor has one cache of each kind.
enum class ECacheKind {
    Dense,      ///< 20 frames, fetched for several sensors at once
    Sparse,     ///< key frames, which are every 20th of the sequence, without a limit
    Requested,  ///< 5 frames, fetched singly
};

/// Serves the decoded pictures of a project's capture files, and notices by itself when the tables
/// that locate them have changed. A picture that cannot be had is empty; the others share their
/// pixels with the cache and must not be written.
///
/// Any number of threads may ask at once, while none edits the project; different sensors decode
/// in parallel. Background jobs do not read the project, so edits need not wait for them.
class VGlobalImageCache {
public:
    /// With `refreshPostal`, changes are also picked up on that service as they are notified.
    VGlobalImageCache(std::shared_ptr<VDatabase> database, std::shared_ptr<VAppData> appData,
                      const std::shared_ptr<Zelm::IPostalService>& refreshPostal = nullptr);
    ~VGlobalImageCache();

    ByteImage GetImage(FrameId frame, SensorId sensor);

    /// One picture for each sensor, decoded side by side.
    std::vector<ByteImage> GetImages(FrameId frame, const std::vector<SensorId>& sensors);

    /// For viewers; it decodes only for the cached sensors. With background caching it does not
    /// wait: it orders the frame's key frame, and answers with the closest picture at hand or with
    /// a black one. `approximate` is written only when a picture of the capture is returned.
    ByteImage GetImageOrClosest(FrameId frame, SensorId sensor, bool& approximate);

    /// Closes the capture files and forgets their pictures, until one is asked for.
    void Close();

    /// The sensors for which `GetImageOrClosest` fetches pictures; none at first.
    void SetCachedSensors(const std::set<SensorId>& sensors);

    /// Switching it off waits for the background jobs.
    void SetBackgroundCaching(bool enabled);
    bool IsBackgroundCaching() const { return m_BackgroundCaching; }

    /// Writes the timing codes, start frame number and jam-sync time of the first sensor's capture.
    bool ReadTimecodeDataFromFirstFrame(VTimecodeData& record);

    /// Decodes a picture into the cache of that kind, unless any cache holds it. This and the next
    /// go by the project as it was at the last request.
    void CacheImage(SensorId sensor, FrameId frame, ECacheKind kind);

    /// The nearest of the sensor's sparse and dense pictures; on a tie a key frame, and the
    /// earlier.
    std::optional<ByteImage> GetClosestImageCached(SensorId sensor, FrameId frame) const;

    /// Whether `frame` is a key frame; `keyFrame` becomes the last one that is not after it.
    bool IsSparse(FrameId frame, FrameId& keyFrame) const;

private:
    using TSensorCache = std::shared_ptr<VSensorImageCache>;

    /// Reads the project's tables when they have changed, or else to look for missing files again.
    void Refresh(bool retriesMissing = true);
    TSensorCache FindSensor(SensorId sensor) const;
    ByteImage Fetch(SensorId sensor, FrameId frame, ECacheKind kind);
    void CacheFrameOnAllSensors(FrameId frame, bool sparse);

    const VDataManagerBase m_DataManagerBase;
    const std::shared_ptr<VAppData> m_AppData;

    mutable std::mutex m_Mutex;  ///< for the five members below; never held while decoding
    std::set<SensorId> m_CachedSensors;
    std::map<SensorId, TSensorCache> m_Sensors;  ///< those that have a capture file
    bool m_LacksCaptures = false;
    std::optional<TChangeCount> m_FileSpecsVersion;
    TChangeCounts m_TableVersions;

    UtilsThreading::VThreadPool m_ThreadPool;
    std::atomic<bool> m_BackgroundCaching = false;
    const std::shared_ptr<NotificationSystem::VAsioPostalService> m_AsioPostalService;
    const std::shared_ptr<Zelm::IPostalService> m_BackgroundPostal;

    const std::shared_ptr<NotificationSystem::VJobGate> m_RefreshGate;
    std::optional<CallbackHandle> m_RefreshSubscription;
};

}  // namespace Fenra
