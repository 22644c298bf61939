#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>

#include "core/src/vision/georegistration/metadata/SteppedValue.h"
#include "libs/numerics/tnl_matrix.h"
#include "quarnel/gis/CameraMetadata.h"

namespace quarnel::vision {

/// Keeps a platform's metadata, and gives it smoothed for any time: the fields of view by linear
/// interpolation, the location and the attitude by a parabola through what lies within 1.5 s and
/// 0.5 s. Between samples further apart they follow a curve. Rounded locations are taken to have
/// changed steadily, and repeated ones to hold for the first record that has them. Times are in
/// microseconds.
class MetadataPrefilter {
public:
    /// Whether a time outside the samples gets the nearest of them, and the location that a
    /// straight course of up to 2.5 s leads to. By default it gets nothing.
    void setClampRequests(bool clamp) { _clampRequests = clamp; }
    void clear();
    bool isEmpty() const { return _fov.empty(); }

    /// Needs a timestamp, a whole pose and the datum of the records before it. What is not later
    /// than the last sample is dropped, as is a location or an attitude that repeats it, until it
    /// has stood still for 2.5 s. A location that jumps by 10 km is held back until a later
    /// one bears it out.
    void push(const gis::CameraMetadata& md);
    /// On failure `out` holds only the timestamp.
    bool getSample(std::uint64_t time, gis::CameraMetadata& out) const;
    /// Gives `record` that time, and moves it by what the pose has changed since its own.
    void moveOn(gis::CameraMetadata& record, std::uint64_t time) const;
    /// Whether `time` is within 0.5 s of a record, or between two that are at most 2.5 s apart.
    /// Elsewhere the sample's location is a guess.
    bool knowsLocation(std::uint64_t time) const;
    /// The last sample before `time` stays, and serves what follows it.
    void discardBefore(std::uint64_t time);

    template <class Value>
    struct Sample {
        std::uint64_t time;
        Value value;
    };
    /// In rising order of time.
    template <class Value>
    using Series = std::deque<Sample<Value>>;

private:
    struct Attitude {
        tnl_matrix_3x3 toNorthEastDown;  ///< From the camera.
        tnl_matrix_3x3 axes;             ///< From there to Earth-centred axes.
    };

    void pushLocation(const Sample<tnl_vector_3>& sample, bool isWholeRepeated);
    void keepLocation(const Sample<tnl_vector_3>& sample, bool isWholeRepeated);
    bool canAnswer(std::uint64_t time) const;
    /// Whether a location that repeats is an old one, rather than a rounded one.
    bool holdsLocations() const;
    tnl_vector_3 locationAt(std::uint64_t time) const;
    bool repeatsAttitude(const tnl_matrix_3x3& attitude) const;
    /// From the camera to Earth-centred axes. `location` is the camera's at about that time.
    tnl_matrix_3x3 attitudeAt(std::uint64_t time, const tnl_vector_3& location) const;

    bool _clampRequests = false;
    Series<tnl_vector_2> _fov;  ///< Horizontal and vertical.
    /// Latitude, longitude and altitude, where one of the first two is new.
    Series<tnl_vector_3> _loc;
    /// All locations but those of records that are held.
    Series<tnl_vector_3> _everyLoc;
    std::array<SteppedValue, 3> _steps;     ///< Its axes, in metres or nearly so.
    bool _holdsLocations = true;            ///< By what has been pushed.
    std::uint64_t _moved = 0, _turned = 0;  ///< When location and attitude changed last.
    Series<Attitude> _rot;
    std::optional<Sample<tnl_vector_3>> _jump;
    gis::Geodesy::VerticalDatumEnum _heightDatum = gis::Geodesy::GEOID;
};

}  // namespace quarnel::vision
