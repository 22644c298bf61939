#include "quarnel/gis/EGM96.h"

#include "core/src/gis/coordinates/Angles.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::gis {

bool EGM96::initialize(const std::string& path) {
    _stream.close();
    if (FileUtilities::fileExists(path)) _stream.open(path, std::ios::binary);
    return _stream.is_open();
}

bool EGM96::getHeight(double& height, double latitude, double longitude, bool interpolate) {
    if (!_stream.is_open() || !isOnEarth(latitude, longitude)) return false;
    if (longitude < 0) longitude += 360;

    if (!interpolate) {
        const auto node = readHeight(latitude, longitude);
        height = node.value_or(height);
        return node.has_value();
    }
    const auto south = interpolateAlongParallel(std::floor(latitude), longitude);
    const auto north = interpolateAlongParallel(std::ceil(latitude), longitude);
    if (!south || !north) return false;
    height = std::lerp(*south, *north, latitude - std::floor(latitude));
    return true;
}

std::optional<double> EGM96::interpolateAlongParallel(double latitude, double longitude) {
    const auto west = readHeight(latitude, std::floor(longitude));
    const auto east = readHeight(latitude, std::ceil(longitude));
    if (!west || !east) return std::nullopt;
    return std::lerp(*west, *east, longitude - std::floor(longitude));
}

std::optional<double> EGM96::readHeight(double latitude, double longitude) {
    constexpr int kNodesPerDegree = 4;
    constexpr int kColumns = 360 * kNodesPerDegree;
    const int row = 90 * kNodesPerDegree - static_cast<int>(latitude * kNodesPerDegree);
    const int column = static_cast<int>(longitude * kNodesPerDegree) % kColumns;

    std::uint8_t node[2];
    _stream.clear();
    _stream.seekg((row * kColumns + column) * std::streamoff{sizeof node});
    if (!_stream.read(reinterpret_cast<char*>(node), sizeof node)) return std::nullopt;
    return bytes::load<std::int16_t>(node) * 0.01;
}

}  // namespace quarnel::gis
