/*
 * Reads geoid heights from a file that holds a grid of two-byte values, four to a degree, in rows
 * from the north pole. getHeight either reads a single node or blends the four around the point,
 * first along the two parallels and then between them. The stream stays open between calls, and
 * every read seeks to its own node.
 */
#include "quarnel/gis/EGM96.h"

#include "core/src/gis/coordinates/Angles.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::gis {
namespace {

constexpr int kNodesPerDegree = 4;

/// The nodes on both sides of a latitude or longitude, and how far it is from the first to the
/// second.
struct Interval {
    // For 47.3 the nodes are 47.25 and 47.5, and the fraction is 0.2. On a node both are the same
    // and the fraction is 0.
    explicit Interval(double degrees)
        : first(std::floor(degrees * kNodesPerDegree) / kNodesPerDegree),
          second(std::ceil(degrees * kNodesPerDegree) / kNodesPerDegree),
          fraction((degrees - first) * kNodesPerDegree) {}

    double first, second, fraction;
};

}  // namespace

bool EGM96::initialize(const std::string& path) {
    // An open stream can't be opened again, so it is closed first. A path that doesn't exist
    // therefore leaves no file open, even if there was one before.
    _stream.close();
    if (FileUtilities::fileExists(path)) _stream.open(path, std::ios::binary);
    return _stream.is_open();
}

bool EGM96::getHeight(double& height, double latitude, double longitude, bool interpolate) {
    if (!_stream.is_open() || !isOnEarth(latitude, longitude)) return false;
    // The columns run eastwards from 0 to 360, so -0.1 becomes 359.9.
    if (longitude < 0) longitude += 360;

    if (!interpolate) {
        const auto node = readHeight(latitude, longitude);
        // A failed read leaves the caller's height as it was.
        height = node.value_or(height);
        return node.has_value();
    }
    const Interval parallels(latitude);
    const auto south = interpolateAlongParallel(parallels.first, longitude);
    const auto north = interpolateAlongParallel(parallels.second, longitude);
    if (!south || !north) return false;
    height = std::lerp(*south, *north, parallels.fraction);
    return true;
}

std::optional<double> EGM96::interpolateAlongParallel(double latitude, double longitude) {
    const Interval meridians(longitude);
    const auto west = readHeight(latitude, meridians.first);
    const auto east = readHeight(latitude, meridians.second);
    if (!west || !east) return std::nullopt;
    return std::lerp(*west, *east, meridians.fraction);
}

std::optional<double> EGM96::readHeight(double latitude, double longitude) {
    constexpr int kColumns = 360 * kNodesPerDegree;
    const int row = 90 * kNodesPerDegree - static_cast<int>(latitude * kNodesPerDegree);
    // The node at 360 degrees is the one at 0, so column 1440 wraps to 0. Interpolation at 359.9
    // depends on this for its eastern node.
    const int column = static_cast<int>(longitude * kNodesPerDegree) % kColumns;

    std::uint8_t node[2];
    // After a read that failed, seekg would do nothing until the error state is cleared.
    _stream.clear();
    // Row 1 and column 1, at 89.75 north and 0.25 east, start at byte (1440 + 1) * 2 = 2882.
    _stream.seekg((row * kColumns + column) * std::streamoff{sizeof node});
    if (!_stream.read(reinterpret_cast<char*>(node), sizeof node)) return std::nullopt;
    // The file holds hundredths.
    return bytes::load<std::int16_t>(node) * 0.01;
}

}  // namespace quarnel::gis
