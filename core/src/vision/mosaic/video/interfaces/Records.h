#pragma once

#include <array>
#include <cstdint>

// The plain values of `Tarrow`, the library that turns a movie into mosaics.
namespace Tarrow {

/// A time on the movie source's clock.
using Ticks = std::uint64_t;

/// Negative when `to` is the earlier.
constexpr std::int64_t ticksBetween(Ticks from, Ticks to) {
    return static_cast<std::int64_t>(to - from);
}

/// Timestamps are ordered as signed numbers.
constexpr bool isEarlier(Ticks a, Ticks b) {
    return static_cast<std::int64_t>(a) < static_cast<std::int64_t>(b);
}

/// Pixels of a frame. The size runs from the first column and row to the last, so that one pixel
/// has the size 0.
struct AreaRect {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;

    /// False when neither side is a number other than 0.
    bool isSet() const { return width < 0 || width > 0 || height < 0 || height > 0; }
    bool operator==(const AreaRect&) const = default;
};

/// In degrees. Across the antimeridian `east` goes on beyond 180.
struct GeoBounds {
    double north = 0;
    double south = 0;
    double west = 0;
    double east = 0;
};

/// Where the corners of one frame lie on the ground, in degrees.
class FrameCornerRecord {
public:
    enum ECorner : int { EUpperLeft, EUpperRight, ELowerRight, ELowerLeft };
    static constexpr ECorner kCorners[] = {EUpperLeft, EUpperRight, ELowerRight, ELowerLeft};

    void clear() { *this = {}; }

    Ticks getTimestamp() const { return _timestamp; }
    void setTimestamp(Ticks timestamp) { _timestamp = timestamp; }

    void setCorner(ECorner corner, double latitude, double longitude) {
        _corners[corner] = {true, latitude, longitude};
    }
    /// False, with nothing written, unless the corner is set.
    bool getCorner(ECorner corner, double& latitude, double& longitude) const {
        if (!_corners[corner].isSet) return false;
        latitude = _corners[corner].latitude;
        longitude = _corners[corner].longitude;
        return true;
    }

    int countCorners() const {
        int count = 0;
        for (const Corner& corner : _corners) count += corner.isSet;
        return count;
    }

private:
    struct Corner {
        bool isSet = false;
        double latitude = 0;
        double longitude = 0;
    };

    Ticks _timestamp = 0;
    std::array<Corner, 4> _corners = {};
};

}  // namespace Tarrow
