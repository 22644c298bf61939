/*
 * Decodes capture pictures through two caches per sensor: one of finished pictures and, under it,
 * a file reader. GetImage runs one job per sensor on the thread pool, waits for them and then
 * takes the requested picture from the cache. A miss goes through LoadFrame, which looks up the
 * sensor's file and drops, to DecodeFrame, which turns the frame id into a position in the file.
 * Both caches are rebuilt on their next use after the project's change counts have moved.
 */
#include "capture/data/images/DataManagerVideo.h"

#include "capture/data/RowAccess.h"
#include "capture/data/images/CaptureFrames.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr int kDecodingThreads = 4;
constexpr std::size_t kFramesPerSensor = 50;

std::string FrameTypeText(std::uint32_t type) {
    constexpr const char* kTexts[] = {"", "I", "P", "B"};
    return type < std::size(kTexts) ? kTexts[type] : "";
}

/// In a project without a sequence, a frame's id serves as its index.
std::optional<std::uint64_t> IndexOf(const VDataManagerBase& project, FrameId frame) {
    if (project.GetFrameCount() == 0 && frame.IsValid()) return frame.Value();
    return project.FrameIndexFromId(frame);
}

}  // namespace

VDataManagerVideo::VDataManagerVideo(std::shared_ptr<VDatabase> database)
    : m_Project(std::move(database)), m_ThreadPool(kDecodingThreads) {}

VDataManagerVideo::~VDataManagerVideo() = default;

ByteImage VDataManagerVideo::GetImage(const TImageId& image) {
    std::string frameType;
    return GetImage(image, frameType);
}

ByteImage VDataManagerVideo::GetImage(const TImageId& image, std::string& frameType) {
    // With all entries in place first and one job for each, the workers need no lock.
    const std::vector<SensorId> sensors = m_Project.GetSensorIds();
    for (const SensorId sensor : sensors) GetSensorEntry(sensor);
    for (const SensorId sensor : sensors) {
        m_ThreadPool.Post([this, sensor, frame = image.Frame] { PrefetchFrame(sensor, frame); });
    }
    m_ThreadPool.WaitUntilIdle();

    // Normally finds the picture that the sensor's job has just stored. A sensor that the project
    // does not list had no job, so its frame is decoded here.
    const VVideoFrame frame = GetFrameCache(image.Sensor).Get(image.Frame);
    frameType = frame.second;
    return frame.first;
}

VVideoFrame VDataManagerVideo::LoadFrame(SensorId sensor, FrameId frame) {
    const VDatabase& database = *m_Project.GetDatabase();
    const VImageFileSpec* file = FindValue(database.GetImageFileSpecs(), sensor);
    if (!file || file->MultiFile) return {};
    return DecodeFrame({frame, sensor}, *file,
                       ValueOrDefault(database.GetImageSequenceDrops(), sensor));
}

VDataManagerVideo::VSensorVideo& VDataManagerVideo::GetSensorEntry(SensorId sensor) {
    // operator[] counts as a write to the map even when the key exists, so the workers, whose
    // entries GetImage has already made, must get by with find.
    const auto found = m_SensorVideos.find(sensor);
    return found != m_SensorVideos.end() ? found->second : m_SensorVideos[sensor];
}

bool VDataManagerVideo::Renew(TChangeCounts& counts) const {
    // Each cache needs counts of its own, since this call uses up the change: with shared ones,
    // renewing the frame cache would hide it from the reader.
    const TChangeCounts previous = std::exchange(counts, m_Project.GetImageSourceChangeCounts());
    return ChangeCountsDiffer(previous, counts);
}

VDataManagerVideo::TFrameCache& VDataManagerVideo::GetFrameCache(SensorId sensor) {
    VSensorVideo& video = GetSensorEntry(sensor);
    if (Renew(video.m_FrameCacheCounts)) {
        VANTRACE_DEBUG("Fenra.DataManagerVideo", "Regenerate FrameCache");
        video.m_FrameCache = std::make_unique<TFrameCache>(
            [this, sensor](FrameId frame) { return LoadFrame(sensor, frame); }, kFramesPerSensor);
    }
    return *video.m_FrameCache;
}

VVeskGopCacheQuarnel& VDataManagerVideo::GetGopCache(SensorId sensor, const std::string& fileSpec) {
    VSensorVideo& video = GetSensorEntry(sensor);
    // Renew comes first so that the counts are stored even when there is no reader yet; otherwise
    // the next call would find them out of date and build the reader again.
    if (Renew(video.m_GopCacheCounts) || !video.m_GopCache) {
        VANTRACE_DEBUG("Fenra.DataManagerVideo", "Regenerate VeskGopCacheQuarnel");
        video.m_GopCache = std::make_shared<VVeskGopCacheQuarnel>(fileSpec);
    }
    return *video.m_GopCache;
}

VVideoFrame VDataManagerVideo::DecodeFrame(const TImageId& image, const VImageFileSpec& file,
                                           const std::set<int>& drops) {
    VVeskGopCacheQuarnel& reader = GetGopCache(image.Sensor, file.GetPath());
    if (reader.HasFailed()) {
        VANTRACE_ERROR("Fenra", "Failed to initialize .vesk file reader.");
        return {};
    }

    std::shared_ptr<VVeskGopCacheQuarnel::VDecodedFrame> decoded;
    // An unknown frame, or an index too large for an int, leaves `decoded` null and ends in the
    // error below.
    if (const auto index = IndexOf(m_Project, image.Frame); index && std::in_range<int>(*index)) {
        const int frame = static_cast<int>(*index);
        // Caught here, a drop gets its own warning, and the -1 of FileFrameIndex does not reach
        // the reader.
        if (const int number = CaptureFrameNumber(frame, file.StartFrame); drops.contains(number)) {
            VANTRACE_WARN("Fenra", "Attempting to access dropped frame [%d]", number);
            return {};
        }
        decoded = reader.GotoFrameWithOffset(FileFrameIndex(frame, file.StartFrame, drops));
    }
    if (!decoded) {
        VANTRACE_ERROR("Fenra", "Failed to obtain frame from .vesk file reader.");
        return {};
    }
    return {VVeskGopCacheQuarnel::VDecodedFrame::CopyGreyPicture(decoded),
            FrameTypeText(decoded->m_Header.m_FrameType)};
}

}  // namespace Fenra
