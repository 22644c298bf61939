/*
 * Converts between geodetic, ECEF and local ENU coordinates in closed form on the WGS 84
 * ellipsoid. ECEF is the hub: the ENU conversions go through it and a frame built at the origin.
 * Heights are above the ellipsoid throughout, with no geoid or terrain, and no state is kept
 * between calls.
 */
#include "quarnel/gis/GISUtilities.h"

#include "core/src/gis/geodesy/LocalFrame.h"
#include "core/src/gis/geodesy/Wgs84.h"

namespace quarnel::gis {
namespace {

constexpr double square(double value) {
    return value * value;
}

constexpr double kA = wgs84::kSemiMajorAxis;
constexpr double kE2 = wgs84::kEccentricitySquared;
// The semi-minor axis squared, from e² = 1 - b²/a².
constexpr double kB2 = square(kA) * (1 - kE2);

}  // namespace

Point<double> GISUtilities::convertLLAtoECEF(const GeoCoordinate& point) {
    const double latitude = toRadians(point.getLatitude());
    const double longitude = toRadians(point.getLongitude());
    const double height = point.isAltitudeSet() ? point.getAltitude() : 0;
    // The distance from the surface to the polar axis along the vertical. It is a at the equator;
    // at a pole, times 1 - e², it gives b, the polar radius.
    const double normal = kA / std::sqrt(1 - kE2 * square(std::sin(latitude)));
    const double fromAxis = (normal + height) * std::cos(latitude);
    return {fromAxis * std::cos(longitude), fromAxis * std::sin(longitude),
            (normal * (1 - kE2) + height) * std::sin(latitude)};
}

// Heikkinen's closed form (1982), with its customary letters.
GeoCoordinate GISUtilities::convertECEFtoLLA(const Point<double>& ecef) {
    // On the equator z is 0, so F, c and P are 0, s and Q are 1, and r0 is a. U and V are then
    // both p - e²a, and the height comes out as p - a: a point 1000 m outside the ellipsoid gives
    // 1000.
    const double z = ecef.getZ();
    const double p = std::hypot(ecef.getX(), ecef.getY());
    const double F = 54 * kB2 * square(z);
    const double G = square(p) + (1 - kE2) * square(z) - kE2 * (square(kA) - kB2);
    const double c = square(kE2) * F * square(p) / (G * G * G);
    const double s = std::cbrt(1 + c + std::sqrt(c * c + 2 * c));
    const double P = F / (3 * square(s + 1 / s + 1) * square(G));
    const double Q = std::sqrt(1 + 2 * square(kE2) * P);

    // At the poles the radicand is 0, and rounding can take it below.
    const double radicand = square(kA) / 2 * (1 + 1 / Q) -
                            P * (1 - kE2) * square(z) / (Q * (1 + Q)) - P * square(p) / 2;
    const double r0 = std::sqrt(std::max(radicand, 0.0)) - P * kE2 * p / (1 + Q);
    const double U = std::sqrt(square(p - kE2 * r0) + square(z));
    const double V = std::sqrt(square(p - kE2 * r0) + (1 - kE2) * square(z));
    const double z0 = kB2 * z / (kA * V);

    // A plain `atan` is enough because p is never negative. On the polar axis p is 0, and the
    // infinite quotient gives 90 degrees with the sign of z.
    const double latitude = std::atan((z + kE2 / (1 - kE2) * z0) / p);
    const double longitude = std::atan2(ecef.getY(), ecef.getX());
    return {toDegrees(latitude), toDegrees(longitude), U * (1 - kB2 / (kA * V))};
}

Point<double> GISUtilities::convertLLAtoENU(const GeoCoordinate& origin,
                                            const GeoCoordinate& point) {
    // The frame is built anew on each call, which costs more than a kept one when many points
    // share an origin.
    return LocalFrame(origin, convertLLAtoECEF(origin)).fromECEF(convertLLAtoECEF(point));
}

GeoCoordinate GISUtilities::convertENUtoLLA(const GeoCoordinate& origin, const Point<double>& enu) {
    return convertECEFtoLLA(LocalFrame(origin, convertLLAtoECEF(origin)).toECEF(enu));
}

}  // namespace quarnel::gis
