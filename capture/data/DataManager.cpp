/*
 * Answers questions about a project's sensors, frames and pictures by looking in the database on
 * each call, and joins to it the application state and the images supplied by callers. Sensors and
 * frames can be addressed by id or by index; a conversion that fails yields an invalid id or a
 * marker value, which later lookups turn into zeros or empty results. A picture request tries the
 * supplied images first and the image cache second. The current frame and the working range are
 * kept in the application state, not in the database.
 */
#include "capture/data/DataManager.h"

#include <algorithm>
#include <limits>

#include "capture/data/RowAccess.h"
#include "capture/data/application/Names.h"
#include "capture/data/images/GlobalImageCache.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

VDataManager::VDataManager(const std::shared_ptr<VDatabase>& database)
    : VDataManager(database, nullptr) {
    // The cache needs m_AppData, which exists only once the delegated constructor has finished, so
    // it is made in the body.
    m_GlobalImageCache = std::make_shared<VGlobalImageCache>(database, m_AppData);
}

// The property manager is taken out of the application state, so m_AppData must stay declared
// before m_PropertyManager: members are initialised in the order of declaration.
VDataManager::VDataManager(const std::shared_ptr<VDatabase>& database,
                           std::shared_ptr<VGlobalImageCache> imageCache)
    : VDataManagerBase(database),
      VDataManagerQueries(database),
      DataManagerUtils(database),
      VDataManagerDetections(database),
      m_AppData(std::make_shared<VAppData>()),
      m_PropertyManager(m_AppData->m_PropertyManager),
      m_GlobalImageCache(std::move(imageCache)) {}

TChangeCounts VDataManager::GetAllChangeCounts() const {
    TChangeCounts counts;
    for (const tdb_table_common* table : m_Database->GetTables()) {
        counts.push_back(table->change_count);
    }
    return counts;
}

bool VDataManager::IsDeveloperMode() const {
    bool enabled = false;
    m_PropertyManager->GetValue("Internal.DeveloperMode", enabled, false);
    return enabled;
}

std::uint64_t VDataManager::GetSensorCount() const {
    return m_Database->GetSensors().size();
}

SensorId VDataManager::SensorIdFromIndex(std::uint64_t index) const {
    const auto& sensors = m_Database->GetSensors().rows;
    if (index >= sensors.size()) return {};
    return std::next(sensors.begin(), static_cast<std::ptrdiff_t>(index))->key;
}

std::uint64_t VDataManager::SensorIndexFromId(SensorId sensor) const {
    const auto& sensors = m_Database->GetSensors().rows;
    // Presence is tested first because lower_bound settles on the next higher id. With sensors 2
    // and 5, asking for 3 would otherwise give index 1, which belongs to 5.
    if (!sensors.find(sensor)) return kUnknownSensorIndex;
    return static_cast<std::uint64_t>(std::distance(sensors.begin(), sensors.lower_bound(sensor)));
}

std::string VDataManager::GetSensorName(SensorId sensor) const {
    return ValueOrDefault(m_Database->GetSensors(), sensor).Name;
}

std::string VDataManager::GetSensorLabel(SensorId sensor) const {
    int channel = 0;
    if (!ParseChannelNumber(GetSensorName(sensor), channel)) return "anon";
    return "channel:" + std::to_string(channel);
}

std::uint32_t VDataManager::GetImageWidth() const {
    return GetImageSize(SensorIdFromIndex(0)).first;
}

std::uint32_t VDataManager::GetImageHeight() const {
    return GetImageSize(SensorIdFromIndex(0)).second;
}

std::pair<std::uint32_t, std::uint32_t> VDataManager::GetImageSize(SensorId sensor) const {
    const VSensorData* data = FindValue(m_Database->GetSensors(), sensor);
    if (!data) return {};
    return {data->Width, data->Height};
}

double VDataManager::GetAspectRatio(SensorId sensor) const {
    const VSensorData* data = FindValue(m_Database->GetSensors(), sensor);
    return data ? data->AspectRatio : 0;
}

bool VDataManager::GetSensorOrientation(SensorId sensor, double& orientation) const {
    return m_Database->GetSensorOrientations().get(sensor, orientation);
}

std::vector<FrameId> VDataManager::GetAllFrameIds() const {
    return m_Database->GetFrames().keys();
}

FrameId VDataManager::OffsetFrameId(FrameId frame, std::int32_t offset) const {
    // An index before the start wraps round to one beyond the end.
    const std::optional<std::uint64_t> index = FrameIndexFromId(frame);
    // From index 5 an offset of -2 adds 2^64 - 2 and comes out as 3. From index 0 an offset of -1
    // gives 2^64 - 1, which FrameIdFromIndex answers with the invalid id.
    return index ? FrameIdFromIndex(*index + static_cast<std::uint64_t>(offset)) : FrameId();
}

void VDataManager::FrameIndicesFromIds(const std::vector<FrameId>& frames,
                                       std::vector<std::uint64_t>& indices) const {
    indices.resize(frames.size());
    std::ranges::transform(frames, indices.begin(), [this](FrameId frame) {
        return FrameIndexFromId(frame).value_or(std::numeric_limits<std::uint64_t>::max());
    });
}

bool VDataManager::SetCurrentFrameIndex(std::uint64_t index) {
    if (index >= GetFrameCount()) return false;
    m_AppData->SetCurrentFrameIndex(index);
    return true;
}

bool VDataManager::GetWorkingFrameRange(std::int64_t& first, std::int64_t& last) const {
    // This return also protects the subtraction below: the argument of value_or is evaluated even
    // when it is not needed, and a count of 0 minus 1 would wrap.
    if (GetFrameCount() == 0) return false;
    const VAppData& app = *m_AppData;
    // Each end is chosen on its own: the set range, then the fallback, then the sequence. With 100
    // frames, a set first of 10 and nothing else, the range is 10 to 99.
    first = static_cast<std::int64_t>(
        app.m_FrameRangeFirst.value_or(app.m_FallbackFrameRangeFirst.value_or(0)));
    last = static_cast<std::int64_t>(
        app.m_FrameRangeLast.value_or(app.m_FallbackFrameRangeLast.value_or(GetFrameCount() - 1)));
    return true;
}

ByteImage VDataManager::GetImage(FrameId frame, SensorId sensor) const {
    // Looked up before the cache is touched, so supplied images are served even when there is no
    // cache.
    const auto supplied = m_ImageOverrides.find({frame, sensor});
    if (supplied != m_ImageOverrides.end()) return supplied->second;
    if (m_GlobalImageCache) return m_GlobalImageCache->GetImage(frame, sensor);
    VANTRACE_WARN("Fenra", "GlobalImageCache not set for DataManager.");
    return ByteImage(0, 0);
}

bool VDataManager::SetImage(const TImageId& image, const ByteImage& pixels) {
    m_ImageOverrides.insert_or_assign(image, pixels);
    return true;
}

void VDataManager::RemoveImages(FrameId frame) {
    // Goes by the frame alone, so the images of all its sensors are dropped, and GetImage turns to
    // the cache for them again.
    std::erase_if(m_ImageOverrides, [&](const auto& entry) { return entry.first.Frame == frame; });
}

bool VDataManager::GetImageFileSpec(SensorId sensor, std::string& fileSpec, bool& multiFile,
                                    std::int32_t& startFrame) const {
    return GetImageFileSpec(sensor, m_AppData->m_ProjectFilePath, fileSpec, multiFile, startFrame);
}

}  // namespace Fenra
