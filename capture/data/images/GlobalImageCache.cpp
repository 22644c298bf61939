/*
 * Serves pictures from one cache per sensor, each with a reader for its capture file. GetImage,
 * GetImages and GetImageOrClosest first call Refresh, which compares the project's change counts
 * with those it last saw and replaces outdated caches. With background caching on,
 * GetImageOrClosest answers from what is cached and orders the key frame at or before the wanted
 * one; otherwise it decodes and waits. m_Mutex guards the sensor map and the set of cached
 * sensors; pictures are fetched outside it, because the pool's jobs need it too.
 */
#include "capture/data/images/GlobalImageCache.h"

#include "capture/data/CaptureFileInfo.h"
#include "capture/data/CapturePaths.h"
#include "capture/data/RowAccess.h"
#include "capture/data/application/AppData.h"
#include "capture/data/images/SensorImageCache.h"
#include "capture/notification/DispatchCollapser.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

using NotificationSystem::VAsioPostalService;
using NotificationSystem::VDispatchCollapserDontDispatchIfAnotherQueued;
using NotificationSystem::VJobGate;

constexpr int kDecodingThreads = 4;
constexpr std::uint64_t kKeyFrameInterval = 20;
constexpr int kBlankWidth = 1280;
constexpr int kBlankHeight = 720;

// A copy of the project's state at this moment; later edits reach a sensor when Refresh builds it
// a new cache.
VCaptureLayout ReadLayout(const VDataManagerBase& project, SensorId sensor) {
    VCaptureLayout layout;
    layout.FirstFrame = project.FrameIdFromIndex(0);
    layout.FrameCount = project.GetFrameCount();
    project.GetImageStartFrame(sensor, layout.StartFrame);
    layout.Drops = ValueOrDefault(project.GetDatabase()->GetImageSequenceDrops(), sensor);
    return layout;
}

/// Null when the sensor's capture file is not to be found.
std::shared_ptr<VSharedReader> MakeReader(const VDataManagerBase& project, SensorId sensor,
                                          const std::string& projectFilePath) {
    const VImageFileSpec* file = FindValue(project.GetDatabase()->GetImageFileSpecs(), sensor);
    const auto path = file ? CapturePaths::FindLocalCapture(*file, projectFilePath) : std::nullopt;
    if (!path) return nullptr;
    const bool isAlone = project.GetSensorIds().size() == 1;  // Several keep the cores busy.
    return std::make_shared<VSharedReader>(*path, /*readsAhead=*/isAlone);
}

ECacheKind FrameWideKind(bool sparse) {
    return sparse ? ECacheKind::Sparse : ECacheKind::Dense;
}

}  // namespace

VGlobalImageCache::VGlobalImageCache(std::shared_ptr<VDatabase> database,
                                     std::shared_ptr<VAppData> appData,
                                     const std::shared_ptr<Zelm::IPostalService>& refreshPostal)
    : m_DataManagerBase(std::move(database)),
      m_AppData(std::move(appData)),
      m_ThreadPool(kDecodingThreads),
      m_AsioPostalService(std::make_shared<VAsioPostalService>("AsioPostalService", 0)),
      m_BackgroundPostal(
          VDispatchCollapserDontDispatchIfAnotherQueued::Create(m_AsioPostalService)),
      m_RefreshGate(std::make_shared<VJobGate>()) {
    if (!refreshPostal) return;
    // The job shares ownership of the gate, so a notification still queued when this object goes
    // meets the gate, closed by the destructor, before it could touch `this`.
    m_RefreshSubscription = m_DataManagerBase.GetDatabase()->GetChangedNotifier().Add(
        [this, gate = m_RefreshGate] { gate->Run([this] { Refresh(/*retriesMissing=*/false); }); },
        refreshPostal);
}

VGlobalImageCache::~VGlobalImageCache() {
    // Cuts off the jobs that use `this` before the members go: first new notifications, then
    // refreshes already queued, then background caching.
    if (m_RefreshSubscription) {
        m_DataManagerBase.GetDatabase()->GetChangedNotifier().Remove(*m_RefreshSubscription);
    }
    m_RefreshGate->Close();
    m_AsioPostalService->Stop();
}

void VGlobalImageCache::Refresh(bool retriesMissing) {
    const std::lock_guard lock(m_Mutex);
    TChangeCounts versions = m_DataManagerBase.GetImageSourceChangeCounts();
    const bool isUpToDate = ChangeCountsEqual(versions, m_TableVersions);
    if (isUpToDate && !(retriesMissing && m_LacksCaptures)) return;
    m_TableVersions = std::move(versions);

    const auto resetCaches = [this](SensorId sensor, std::shared_ptr<VSharedReader> reader) {
        m_Sensors[sensor] = std::make_shared<VSensorImageCache>(
            std::move(reader), ReadLayout(m_DataManagerBase, sensor));
    };
    const TChangeCount fileSpecsVersion = m_DataManagerBase.GetImageFileSpecsChangeCount();
    // New file specs may name other files, so the readers go too, and the last loop makes new
    // ones.
    if (std::exchange(m_FileSpecsVersion, fileSpecsVersion) != fileSpecsVersion) m_Sensors.clear();
    if (!isUpToDate) {
        // The readers are kept, so no file is opened again. Only keys that exist are assigned,
        // which leaves the iteration valid.
        for (const auto& [sensor, cache] : m_Sensors) resetCaches(sensor, cache->GetReader());
    }

    // A file that was missing may have been put in place since.
    m_LacksCaptures = false;
    for (const SensorId sensor : m_DataManagerBase.GetSensorIds()) {
        if (m_Sensors.contains(sensor)) continue;
        auto reader = MakeReader(m_DataManagerBase, sensor, m_AppData->m_ProjectFilePath);
        if (reader) {
            resetCaches(sensor, std::move(reader));
        } else {
            m_LacksCaptures = true;
        }
    }
}

VGlobalImageCache::TSensorCache VGlobalImageCache::FindSensor(SensorId sensor) const {
    // The lock covers just the lookup. The returned shared pointer keeps the cache alive while the
    // caller uses it, even if Refresh or Close takes it out of the map.
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Sensors.find(sensor);
    return found == m_Sensors.end() ? nullptr : found->second;
}

ByteImage VGlobalImageCache::Fetch(SensorId sensor, FrameId frame, ECacheKind kind) {
    const TSensorCache cache = FindSensor(sensor);
    return cache ? cache->Fetch(frame, kind) : ByteImage();
}

void VGlobalImageCache::CacheImage(SensorId sensor, FrameId frame, ECacheKind kind) {
    Fetch(sensor, frame, kind);
}

void VGlobalImageCache::CacheFrameOnAllSensors(FrameId frame, bool sparse) {
    {
        // Released before the wait: the jobs take the same mutex in FindSensor, so holding it
        // would leave both sides waiting forever.
        const std::lock_guard lock(m_Mutex);
        for (const SensorId sensor : m_CachedSensors) {
            m_ThreadPool.Post([=, this] { CacheImage(sensor, frame, FrameWideKind(sparse)); });
        }
    }
    m_ThreadPool.WaitUntilIdle();
}

ByteImage VGlobalImageCache::GetImage(FrameId frame, SensorId sensor) {
    Refresh();
    return Fetch(sensor, frame, ECacheKind::Requested);
}

std::vector<ByteImage> VGlobalImageCache::GetImages(FrameId frame,
                                                    const std::vector<SensorId>& sensors) {
    Refresh();
    std::vector<ByteImage> images(sensors.size());
    for (std::size_t i = 0; i < sensors.size(); ++i) {
        // Each job writes its own element of a vector that no longer grows, so they need no lock.
        // The captured references stay valid because the wait comes before the return.
        m_ThreadPool.Post([&, i] { images[i] = Fetch(sensors[i], frame, ECacheKind::Dense); });
    }
    m_ThreadPool.WaitUntilIdle();
    return images;
}

ByteImage VGlobalImageCache::GetImageOrClosest(FrameId frame, SensorId sensor, bool& approximate) {
    if (!m_DataManagerBase.IsValidSensorId(sensor) || !m_DataManagerBase.IsValidFrameId(frame)) {
        return {};
    }
    Refresh();
    FrameId keyFrame;
    const bool sparse = IsSparse(frame, keyFrame);
    const TSensorCache cache = FindSensor(sensor);
    std::optional<ByteImage> image = cache ? cache->GetCachedImage(frame) : std::nullopt;

    if (!image && m_BackgroundCaching) {
        // Before the order, whose picture may be there at any moment.
        image = GetClosestImageCached(sensor, frame);
        // A frame without an index has no key frame, and nothing is ordered for it. Otherwise the
        // key frame is ordered for the whole set of cached sensors.
        if (keyFrame.IsValid() &&
            !(cache && cache->FindCachedImage(keyFrame, ECacheKind::Sparse))) {
            m_BackgroundPostal->Post([this, keyFrame] { CacheFrameOnAllSensors(keyFrame, true); });
        }
        // There is no closest picture either, so a blank one stands in, and `approximate` keeps
        // the caller's value.
        if (!image) return ByteImage(kBlankWidth, kBlankHeight);
        approximate = true;
        return *image;
    }
    if (!image) {
        // Waits until the frame is decoded for the sensors set with SetCachedSensors; `sensor` has
        // to be among them for this to help. The lookup must ask for the same kind as was stored.
        CacheFrameOnAllSensors(frame, sparse);
        if (cache) image = cache->FindCachedImage(frame, FrameWideKind(sparse));
    }
    if (image) approximate = false;
    return image.value_or(ByteImage());
}

std::optional<ByteImage> VGlobalImageCache::GetClosestImageCached(SensorId sensor,
                                                                  FrameId frame) const {
    const TSensorCache cache = FindSensor(sensor);
    return cache ? cache->GetClosestImageCached(frame) : std::nullopt;
}

bool VGlobalImageCache::IsSparse(FrameId frame, FrameId& keyFrame) const {
    const std::optional<std::uint64_t> index = m_DataManagerBase.FrameIndexFromId(frame);
    if (!index) {
        VANTRACE_WARN("Fenra",
                      "VGlobalImageCache::IsSparse doesn't know about non-sequence frames");
        keyFrame = FrameId();
        return false;
    }
    // Index 47 gives 7, so its key frame is index 40 and the result is false. Index 40 gives 0: it
    // is its own key frame, and sparse.
    const std::uint64_t sinceKeyFrame = *index % kKeyFrameInterval;
    keyFrame = m_DataManagerBase.FrameIdFromIndex(*index - sinceKeyFrame);
    return sinceKeyFrame == 0;
}

void VGlobalImageCache::Close() {
    const std::lock_guard lock(m_Mutex);
    m_Sensors.clear();
    // Lets the next Refresh that retries missing captures open the files again, although the
    // change counts have not moved.
    m_LacksCaptures = true;
}

void VGlobalImageCache::SetCachedSensors(const std::set<SensorId>& sensors) {
    const std::lock_guard lock(m_Mutex);
    m_CachedSensors = sensors;
}

void VGlobalImageCache::SetBackgroundCaching(bool enabled) {
    // Decides whether a miss in GetImageOrClosest is left to the service, which is started and
    // stopped along with the flag, or decoded while the caller waits.
    m_BackgroundCaching = enabled;
    if (enabled) {
        m_AsioPostalService->Start(1);
    } else {
        m_AsioPostalService->Stop();
    }
}

bool VGlobalImageCache::ReadTimecodeDataFromFirstFrame(VTimecodeData& record) {
    Refresh();
    const std::vector<SensorId> sensors = m_DataManagerBase.GetSensorIds();
    const TSensorCache cache = sensors.empty() ? nullptr : FindSensor(sensors.front());
    // Goes past the sensor's cache to the reader, with a plain 0 to which neither start frame nor
    // drops are applied. If there is no sensor, capture or decoded frame, `record` is left alone.
    const VSharedReader::TFrame first = cache ? cache->GetReader()->Decode(0) : nullptr;
    if (first) CopyClock(first->m_Header, record);
    return first != nullptr;
}

}  // namespace Fenra
