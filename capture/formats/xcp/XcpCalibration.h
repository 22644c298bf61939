#pragma once

/// XCP files: the XML camera calibrations of an optical capture system. Values are as the file
/// has them, without units or scaling; those that it lacks are zero.

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct XcpSensorInfo {
    std::string urn, type, displayType;
    std::int32_t sensorWidth = 0, sensorHeight = 0;
    double pixelAspectRatio = 0;
};

struct XcpCameraCalibration {
    std::string urn;
    std::array<double, 3> rotation{};  ///< Along the axis, as long as the angle in radians.
    std::array<double, 3> position{};
    std::array<double, 2> principalPoint{};
    std::array<double, 2> radial{};
    double focalLength = 0;
    double imageError = 0;
};

struct XcpThresholdGrid {
    std::string urn;
    std::array<std::int32_t, 2> tileSize{};
    std::array<std::int32_t, 2> gridSize{};
    std::vector<std::uint16_t> thresholdRuns;  ///< Cells that are off, then on, and so on.
};

/// The three records above in one.
struct XcpCamera {
    std::int32_t deviceId = 0;
    std::string urn, type, displayType;
    std::int32_t sensorWidth = 0, sensorHeight = 0;
    double pixelAspectRatio = 0;
    double focalLength = 0;
    std::array<double, 2> principalPoint{};
    std::array<double, 3> position{};
    std::array<double, 3> rotation{};
    std::array<double, 2> radial{};
    double imageError = 0;
    bool isDV = false;
    std::array<std::int32_t, 2> gridSize{};
    std::array<std::int32_t, 2> tileSize{};
    std::vector<std::uint16_t> thresholdRuns;
};

/// The cameras of a file, in its order.
class XcpCalibration {
public:
    std::size_t Count() const { return m_Cameras.size(); }

    /// Both need an index below `Count`.
    const XcpCamera& At(std::size_t index) const { return m_Cameras.at(index); }
    void GetCamera(std::size_t index, XcpSensorInfo& sensor, XcpCameraCalibration& calibration,
                   XcpThresholdGrid& grid) const;

    /// Of several cameras with one id, the last is found.
    bool FindIndex(std::int32_t deviceId, std::size_t& index) const;

    void Add(XcpCamera camera);

private:
    std::vector<XcpCamera> m_Cameras;
    std::map<std::int32_t, std::size_t> m_Indices;
};

/// False when the file cannot be read, is not XML or has no `Cameras` element. A camera without
/// a readable id, or with an incomplete key frame, is left out, with a warning.
bool read_xcp_calibration(const std::string& path, XcpCalibration& result);

/// The same, as three parallel lists, which a failure leaves untouched.
bool read_xcp_file(const std::string& path, std::vector<XcpSensorInfo>& sensors,
                   std::vector<XcpCameraCalibration>& calibrations,
                   std::vector<XcpThresholdGrid>& grids);
