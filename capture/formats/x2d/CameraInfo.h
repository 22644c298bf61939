#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

using VCameraInfoEntry = std::array<std::uint32_t, 5>;

/// What an X2D file says about one camera.
struct VCameraInfo {
    double m_AspectRatio = 1;
    std::uint32_t m_Width = 0;  ///< In pixels.
    std::uint32_t m_Height = 0;
    std::int32_t m_Id = 0;
    std::int32_t m_Index = 0;
    std::string m_Name;
    std::string m_Name2;  ///< The same as `m_Name` where the file has none.
    std::uint32_t m_Code = 0;
    std::vector<VCameraInfoEntry> m_Entries;
    double m_CameraValue = -1;

    bool operator==(const VCameraInfo&) const = default;
};

struct VCameraInfoList {
    std::vector<VCameraInfo> m_Cameras;
    double m_HeaderValue = 0;
};
