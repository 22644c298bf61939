/*
 * Turns the `Camera` elements of an XCP file into camera records and finds them by position or
 * device id. The text is read whole and parsed, then each element passes through identity, sensor
 * and key frame in turn, and is added only if its id and any key frame are readable. Attribute
 * values are copied into strings, so the records outlive the XML document. The three-list form
 * reads into a local calibration first and then splits each camera.
 */
#include "capture/formats/xcp/XcpCalibration.h"

#include <cmath>
#include <limits>
#include <optional>

#include "capture/formats/xcp/XcpValues.h"
#include "capture/formats/xcp/XmlDocument.h"
#include "capture/utils/File64.h"
#include "libs/diagnostics/Log.h"

namespace {

using Node = VXmlDocument::Node;

// The fallback serves only an absent attribute; one that is present but empty gives an empty
// string.
std::string Attribute(const Node& node, const char* name, const std::string& fallback = {}) {
    const auto* attribute = node.first_attribute(name);
    return attribute ? std::string(attribute->value(), attribute->value_size()) : fallback;
}

bool ReadNumbers(const Node& node, const char* name, std::span<double> values) {
    return Xcp::ParseNumbers(Attribute(node, name), values);
}

// Normalises the quaternion, then scales its vector part to the angle 2 * atan2(sine, w). For (0,
// 0, 0.7071, 0.7071) the sine is 0.7071 and the angle 1.5708, so the result is about (0, 0,
// 1.5708). A negative `w` gives an angle above pi, which is not reduced to the shorter turn.
std::array<double, 3> ToRotationVector(std::array<double, 4> quaternion) {
    constexpr double kSmallestSine = 10 * std::numeric_limits<double>::epsilon();
    // These names are references, so the division below changes them too. An all-zero quaternion
    // skips it and ends as a zero vector.
    auto& [x, y, z, w] = quaternion;
    if (const double length = std::hypot(std::hypot(x, y, z), w); length > 0) {
        for (double& component : quaternion) component /= length;
    }
    const double sine = std::hypot(x, y, z);
    // Near a sine of zero the division is unusable, and the vector part is too small for the scale
    // to matter.
    const double scale = sine < kSmallestSine ? 1 : 2 * std::atan2(sine, w) / sine;
    return {x * scale, y * scale, z * scale};
}

// Needs `deviceId` to be set, since the urn may be made from it. An id of -1 becomes
// "dv:4294967295" for a DV camera, but "qv:-1" for another that has no DEVICEURN.
void ReadIdentity(const Node& node, XcpCamera& camera) {
    camera.isDV = Attribute(node, "ISDV") == "1";
    if (camera.isDV) {
        camera.urn = "dv:" + std::to_string(static_cast<std::uint32_t>(camera.deviceId));
        camera.type = Attribute(node, "NAME");
        camera.displayType = "Video Camera";
    } else {
        camera.urn = Attribute(node, "DEVICEURN", "qv:" + std::to_string(camera.deviceId));
        camera.type = Attribute(node, "TYPE");
        camera.displayType = Attribute(node, "DISPLAY_TYPE");
    }
}

// Nothing here rejects a camera: fields that are absent or unreadable keep their zeros, and
// without a `ThresholdGrid` the runs stay empty.
void ReadSensor(const Node& node, XcpCamera& camera) {
    const auto [width, height] = Xcp::ParseIntegerPair(Attribute(node, "SENSOR_SIZE"));
    camera.sensorWidth = width;
    camera.sensorHeight = height;
    ReadNumbers(node, "PIXEL_ASPECT_RATIO", {&camera.pixelAspectRatio, 1});
    if (const Node* grid = node.first_node("ThresholdGrid")) {
        camera.thresholdRuns = Xcp::ParseThresholdRuns(Attribute(*grid, "DATA"));
        camera.gridSize = Xcp::ParseIntegerPair(Attribute(*grid, "GRID_SIZE"));
        camera.tileSize = Xcp::ParseIntegerPair(Attribute(*grid, "TILE_SIZE"));
    }
}

bool ReadKeyFrame(const Node& node, XcpCamera& camera) {
    std::array<double, 4> quaternion{};
    // The size of each span sets how many numbers its attribute must hold. ORIENTATION goes to the
    // local array, as it is converted only once all the attributes have been read.
    const std::pair<const char*, std::span<double>> attributes[] = {
        {"FOCAL_LENGTH", {&camera.focalLength, 1}},
        {"PRINCIPAL_POINT", camera.principalPoint},
        {"POSITION", camera.position},
        {"ORIENTATION", quaternion},
        {"PANDREL_RADIAL", camera.radial},
        {"IMAGE_ERROR", {&camera.imageError, 1}}};
    for (const auto& [name, values] : attributes) {
        if (ReadNumbers(node, name, values)) continue;
        VANTRACE_WARN("Fenra", "XCP camera [%s] is left out: its %s is [%s].", camera.urn, name,
                      Attribute(node, name));
        // Attributes before the failing one are already stored in `camera`, so the caller must
        // discard it.
        return false;
    }
    camera.rotation = ToRotationVector(quaternion);
    return true;
}

std::optional<XcpCamera> ReadCamera(const Node& node) {
    XcpCamera camera;
    const std::string id = Attribute(node, "DEVICEID");
    if (!Xcp::ParseInteger(id, camera.deviceId)) {
        VANTRACE_WARN("Fenra", "An XCP camera is left out: its DEVICEID is [%s].", id);
        return std::nullopt;
    }
    ReadIdentity(node, camera);
    ReadSensor(node, camera);
    const Node* keyFrames = node.first_node("KeyFrames");
    const Node* keyFrame = keyFrames ? keyFrames->first_node("KeyFrame") : nullptr;
    // A camera with no key frame is kept, with its calibration at zero; one with a bad key frame
    // is dropped. Only the first `KeyFrame` counts.
    if (keyFrame && !ReadKeyFrame(*keyFrame, camera)) return std::nullopt;
    return camera;
}

}  // namespace

// The lists below fill the records by member order. Several neighbours share a type, such as
// rotation and position, or tile and grid size, so a swap would still compile.
void XcpCalibration::GetCamera(std::size_t index, XcpSensorInfo& sensor,
                               XcpCameraCalibration& calibration, XcpThresholdGrid& grid) const {
    const XcpCamera& camera = At(index);
    sensor = {camera.urn,         camera.type,         camera.displayType,
              camera.sensorWidth, camera.sensorHeight, camera.pixelAspectRatio};
    calibration = {camera.urn,    camera.rotation,    camera.position,  camera.principalPoint,
                   camera.radial, camera.focalLength, camera.imageError};
    grid = {camera.urn, camera.tileSize, camera.gridSize, camera.thresholdRuns};
}

bool XcpCalibration::FindIndex(std::int32_t deviceId, std::size_t& index) const {
    const auto found = m_Indices.find(deviceId);
    if (found == m_Indices.end()) return false;
    index = found->second;
    return true;
}

// `Count` is taken before the camera is appended, so it is the index that the camera will get.
// With ids 5, 7, 5 all three stay in the list, and id 5 leads to index 2.
void XcpCalibration::Add(XcpCamera camera) {
    m_Indices[camera.deviceId] = Count();
    m_Cameras.push_back(std::move(camera));
}

bool read_xcp_calibration(const std::string& path, XcpCalibration& result) {
    // O_NONBLOCK keeps the open from waiting for a writer if the path names a pipe.
    const VFileDescriptor file(FileOpen64(path.c_str(), O_RDONLY | O_NONBLOCK));
    const std::int64_t size = file.GetSize();
    if (size < 0) return false;
    // From here on a failure leaves `result` empty, while a negative size above leaves it as it
    // was.
    result = {};

    std::string text(size, '\0');
    VXmlDocument document;
    if (FileRead64(file.Get(), text.data(), size) != 0 || !document.Parse(std::move(text))) {
        return false;
    }
    const Node* cameras = document.Find("Cameras");
    if (!cameras) return false;
    for (const Node* node = cameras->first_node("Camera"); node;
         node = node->next_sibling("Camera")) {
        if (auto camera = ReadCamera(*node)) result.Add(std::move(*camera));
    }
    // Also reached when `Cameras` holds no usable camera, so success can come with a `Count` of 0.
    return true;
}

bool read_xcp_file(const std::string& path, std::vector<XcpSensorInfo>& sensors,
                   std::vector<XcpCameraCalibration>& calibrations,
                   std::vector<XcpThresholdGrid>& grids) {
    XcpCalibration file;
    if (!read_xcp_calibration(path, file)) return false;
    sensors.resize(file.Count());
    calibrations.resize(file.Count());
    grids.resize(file.Count());
    for (std::size_t index = 0; index < file.Count(); ++index) {
        file.GetCamera(index, sensors[index], calibrations[index], grids[index]);
    }
    return true;
}
