/*
 * Keeps the points themselves with their motion groups, names and colours, and the headbar points
 * with their positions. Reads go straight to the database tables, and a missing row mostly yields
 * a default value instead of an error. Colours come from the random engine in the application
 * data, either when a point is added or when its properties are first asked for.
 */
#include <algorithm>

#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"
#include "capture/data/application/Random.h"
#include "capture/utils/Colour.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

VPointIdProperties MakeRandomProperties(std::mt19937& engine) {
    VPointIdProperties properties;
    auto& [red, green, blue] = properties.Color;
    // Only the hue is random; full saturation and value keep the colours vivid. The three names
    // are references into `properties.Color`, so this call fills the result.
    hsv_to_rgb(RandomUnitFloat(engine), 1.0, 1.0, &red, &green, &blue);
    return properties;
}

}  // namespace

std::string VDataManager::GetMotionGroupName(MotionGroupId group) const {
    return ValueOrDefault(m_Database->GetMotionGroups(), group).Name;
}

PointId VDataManager::AddPoint() {
    // The table picks the id, and the value stored under it is the motion group. A new point
    // starts in the face group.
    const PointId point = m_Database->GetPoints().add_next(GetFaceMotionGroup());
    m_Database->GetPointProperties().add(point, MakeRandomProperties(m_AppData->m_RandomEngine));
    return point;
}

std::uint64_t VDataManager::GetPointCount() const {
    return m_Database->GetPoints().size();
}

std::vector<PointId> VDataManager::GetPointIds() const {
    return m_Database->GetPoints().keys();
}

MotionGroupId VDataManager::GetMotionGroupOfPoint(PointId point) const {
    return ValueOrDefault(m_Database->GetPoints(), point);
}

std::vector<PointId> VDataManager::GetPointsOfMotionGroup(MotionGroupId group) const {
    std::vector<PointId> points;
    for (const auto& row : RowsWith<tdb::data>(m_Database->GetPoints(), group)) {
        points.push_back(row.key);
    }
    std::ranges::sort(points);  // A point that came back by an undo stands last in the table.
    return points;
}

std::string VDataManager::GetPointName(PointId point, bool makeDefault) const {
    std::string name;
    // An unlabelled point gets a made-up name only on request: point 12 then reads "Point:12".
    // That name is not stored, so SetPointName does not count it as taken.
    if (m_Database->GetPointLabels().get(point, name) || !makeDefault) return name;
    return "Point:" + std::to_string(point.Value());
}

bool VDataManager::SetPointName(PointId point, const std::string& name) {
    TPointLabelsTable& labels = m_Database->GetPointLabels();
    // Setting the same name again must succeed here, because the search below would find the
    // point's own row and refuse it.
    if (std::string current; labels.get(point, current) && current == name) return true;
    if (std::ranges::any_of(labels.rows, [&](const auto& row) { return row.value == name; })) {
        VANTRACE_ERROR("Fenra", "The name [%s] is already assigned", name);
        return false;
    }
    return labels.add_or_edit(point, name);
}

VPointIdProperties VDataManager::GetPointProperties(PointId point) {
    TPointPropertiesTable& table = m_Database->GetPointProperties();
    VPointIdProperties properties;
    if (!table.get(point, properties)) {
        // Reading can write: a point without a row gets a random colour, which is stored so that
        // the next call returns the same one.
        properties = MakeRandomProperties(m_AppData->m_RandomEngine);
        table.add(point, properties);
    }
    return properties;
}

bool VDataManager::SetPointProperties(PointId point, const VPointIdProperties& properties) {
    // This edits and does not add, so the row should exist already, from AddPoint or
    // GetPointProperties.
    return m_Database->GetPointProperties().edit(point, properties);
}

TVector3 VDataManager::GetPointColour(PointId point) const {
    constexpr TVector3 kGreen{0, 1, 0};
    // Being const, this cannot make the missing row as GetPointProperties does, so such a point
    // shows green.
    const VPointIdProperties* properties = FindValue(m_Database->GetPointProperties(), point);
    return properties ? properties->Color : kGreen;
}

std::vector<PointId> VDataManager::GetHeadBarPointIds() const {
    return m_Database->GetHeadBarPoints().keys();
}

bool VDataManager::IsHeadBarPoint(PointId point) const {
    return m_Database->GetHeadBarPoints().has_key(point);
}

TVector3 VDataManager::GetHeadBarPointPosition(PointId point) const {
    return ValueOrDefault(m_Database->GetHeadBarPoints(), point);
}

void VDataManager::GetHeadBarPoints(std::map<PointId, TVector3>& positions) const {
    positions.clear();
    for (const auto& row : m_Database->GetHeadBarPoints().rows) {
        // The hint saves a search when the rows come in ascending order; in another order the map
        // is still right.
        positions.emplace_hint(positions.end(), row.key, row.value);
    }
}

std::vector<PointId> VDataManager::GetHeadBarPointsTrackedOnSensor(SensorId sensor,
                                                                   FrameId frame) const {
    return GetHeadBarPointsTrackedOnAllSensors({sensor}, frame);
}

std::vector<PointId> VDataManager::GetHeadBarPointsTrackedOnAllSensors(
    const std::vector<SensorId>& sensors, FrameId frame) const {
    std::vector<PointId> points = GetHeadBarPointIds();
    for (const SensorId sensor : sensors) {
        // Each sensor thins out the list further, so a point must be tracked on all of them. With
        // no sensors every headbar point remains.
        std::erase_if(points, [&](PointId point) { return !HasTrackData(point, frame, sensor); });
    }
    return points;
}

}  // namespace Fenra
