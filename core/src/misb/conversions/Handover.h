#pragma once

#include <cmath>
#include <optional>

#include "quarnel/gis/CameraMetadata.h"

// What the conversions between sets and cameras share.
namespace quarnel::misb {

constexpr unsigned int kCornerCount = 4;
constexpr unsigned long long kMicrosecondsInSecond = 1'000'000;

/// The result of a getter that returns `bool` or a `StatusEnum`, if it is valid.
template <class Owner, class Result, class T>
std::optional<T> valueOf(const Owner& owner, Result (Owner::*getter)(T&) const) {
    T value{};
    const bool isValid = (owner.*getter)(value) == static_cast<Result>(1);
    return isValid ? std::optional(value) : std::nullopt;
}

/// Hands values to a target's setters, and remembers whether it took them all.
template <class Target>
class Handover {
public:
    explicit Handover(Target& target) : _target(target) {}

    bool allAccepted() const { return _allAccepted; }
    void note(bool accepted) { _allAccepted = _allAccepted && accepted; }

    template <class T, class Argument>
    void give(const std::optional<T>& value, bool (Target::*setter)(Argument)) {
        if (value) note((_target.*setter)(static_cast<Argument>(*value)));
    }

    template <class Source, class Getter, class Setter>
    void pass(const Source& source, Getter getter, Setter setter) {
        give(valueOf(source, getter), setter);
    }

private:
    Target& _target;
    bool _allAccepted = true;
};

/// A location of which any part may be missing.
struct Position {
    std::optional<double> latitude{};
    std::optional<double> longitude{};
    std::optional<double> altitude{};

    static Position of(const std::optional<gis::GeoCoordinate>& point) {
        if (!point) return {};
        return {valueOf(*point, &gis::GeoCoordinate::getLatitude),
                valueOf(*point, &gis::GeoCoordinate::getLongitude),
                valueOf(*point, &gis::GeoCoordinate::getAltitude)};
    }

    bool isComplete() const { return latitude && longitude; }

    /// Gives `point` the parts that are known; false when the latitude is refused.
    bool fill(gis::GeoCoordinate& point) const {
        if (longitude) point.setLongitude(*longitude);
        if (altitude) point.setAltitude(*altitude);
        return !latitude || point.setLatitude(*latitude);
    }
};

/// The corners of a camera's image, clockwise from the upper left as the sets number them.
struct CameraCorner {
    bool (gis::CameraMetadata::*get)(gis::GeoCoordinate&) const;
    void (gis::CameraMetadata::*set)(const gis::GeoCoordinate&);
};

constexpr CameraCorner kCameraCorners[kCornerCount] = {
    {&gis::CameraMetadata::getImageUpperLeft, &gis::CameraMetadata::setImageUpperLeft},
    {&gis::CameraMetadata::getImageUpperRight, &gis::CameraMetadata::setImageUpperRight},
    {&gis::CameraMetadata::getImageLowerRight, &gis::CameraMetadata::setImageLowerRight},
    {&gis::CameraMetadata::getImageLowerLeft, &gis::CameraMetadata::setImageLowerLeft},
};

inline Position cornerOf(const gis::CameraMetadata& camera, unsigned int corner) {
    return Position::of(valueOf(camera, kCameraCorners[corner].get));
}

/// False, with the camera unchanged, when the latitude is refused.
inline bool setCorner(gis::CameraMetadata& camera, unsigned int corner, const Position& position) {
    gis::GeoCoordinate point;
    if (!position.fill(point)) return false;
    (camera.*kCameraCorners[corner].set)(point);
    return true;
}

inline std::optional<unsigned long long> timestampOf(const gis::CameraMetadata& camera) {
    unsigned long long microseconds = 0;
    return camera.getTimestamp(microseconds) ? std::optional(microseconds) : std::nullopt;
}

/// Into -180 to 180, so that sums and differences of longitudes hold across the date line.
inline double wrapLongitude(double degrees) {
    return std::remainder(degrees, 360.0);
}

}  // namespace quarnel::misb
