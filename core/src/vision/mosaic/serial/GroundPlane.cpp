/*
 * Ties the mosaic to the Earth by a window of recent frame corners, each known in the newest
 * frame's pixels and in Earth-centred metres. For an accepted frame, `advance` carries the old
 * corners into it, and `add` then appends its own and trims the window. `remap` drops strays,
 * projects the rest onto a local plane and fits the map to it. The two corner lists run in
 * parallel, four entries to a frame, so entries must be added and removed in both together.
 */
#include "core/src/vision/mosaic/serial/GroundPlane.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <functional>

#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/numerics/tnl_median.h"
#include "quarnel/gis/GISUtilities.h"

namespace quarnel::vision::serial {
namespace {

using gis::CameraMetadata;
using gis::GeoCoordinate;
using gis::GISUtilities;

/// In the order in which a `Homography` maps the corners of a rectangle.
constexpr struct {
    bool (CameraMetadata::*get)(GeoCoordinate&) const;
    void (CameraMetadata::*set)(const GeoCoordinate&);
} kCorners[] = {
    {&CameraMetadata::getImageLowerLeft, &CameraMetadata::setImageLowerLeft},
    {&CameraMetadata::getImageLowerRight, &CameraMetadata::setImageLowerRight},
    {&CameraMetadata::getImageUpperRight, &CameraMetadata::setImageUpperRight},
    {&CameraMetadata::getImageUpperLeft, &CameraMetadata::setImageUpperLeft},
};

// Wraps into 0 up to 360, so that it also works across the 180th meridian: from 170 to -170 the
// difference is -340 and the result 20.
double degreesEast(double from, double to) {
    const double difference = to - from;
    return difference - 360 * std::floor(difference / 360);
}

}  // namespace

// The corners are held in the newest frame's pixels, so a new frame needs this before its own are
// added. The given map leads back, hence the inverse.
void GroundPlane::advance(const Homography& toPrevious) {
    Homography fromPrevious;
    if (!toPrevious.invert(fromPrevious)) return;
    for (tnl_vector_3& corner : _corners) {
        const Point<double> moved = fromPrevious * Point<double>(corner.x(), corner.y());
        corner = {moved.getX(), moved.getY(), 1};
    }
}

void GroundPlane::add(const Size& frameSize, const CameraMetadata& metadata) {
    ++_frameCount;
    const std::vector<Point<double>> corners = Homography() * Rectangle(0, 0, frameSize);
    for (std::size_t i = 0; i < corners.size(); ++i) {
        GeoCoordinate ground;
        std::invoke(kCorners[i].get, metadata, ground);
        const Point<double> earth = GISUtilities::convertLLAtoECEF(ground);
        _corners.emplace_back(corners[i].getX(), corners[i].getY(), 1);
        _earthCorners.emplace_back(earth.getX(), earth.getY(), earth.getZ());
        growBoundingBox(ground);
    }
    keepLatestFrames();
}

/// A real lens bends the chain of frames, so that only those around the newest tell where it lies.
void GroundPlane::keepLatestFrames() {
    constexpr std::ptrdiff_t kMostFrames = 50;  // They average out the noise where a camera rests.
    const auto newest = _corners.end() - 4;
    const double diagonal = (newest[2] - newest[0]).norm();
    auto oldest = _corners.begin();
    // Stops at the newest frame at the latest, whose distance is 0. With a diagonal of 2203 pixels
    // and a steady 100 pixels a frame, the frame 22 back stays (2200) and the one 23 back goes
    // (2300).
    while (newest - oldest >= 4 * kMostFrames || (newest[0] - oldest[0]).norm() > diagonal) {
        oldest += 4;
    }
    // Goes first, as erasing from `_corners` would invalidate `oldest`.
    _earthCorners.erase(_earthCorners.begin(), _earthCorners.begin() + (oldest - _corners.begin()));
    _corners.erase(_corners.begin(), oldest);
}

Point<double> GroundPlane::middleOfFrames() const {
    tnl_vector_3 sum = tnl_vector_3::Zero();
    for (const tnl_vector_3& corner : _corners) sum += corner;
    // Each corner has a third coordinate of 1, so the sum's third is their number.
    return {sum.x() / sum.z(), sum.y() / sum.z()};
}

/// Of `_corners` or `_earthCorners`, those of frames that their metadata places near the others.
std::vector<tnl_vector_3> GroundPlane::withoutStrays(
    const std::vector<tnl_vector_3>& corners) const {
    std::vector<tnl_vector_3> middles;
    for (auto corner = _earthCorners.begin(); corner != _earthCorners.end(); corner += 4) {
        middles.emplace_back((corner[0] + corner[1] + corner[2] + corner[3]) / 4);
    }
    tnl_vector_3 median;
    for (int axis = 0; axis < 3; ++axis) {
        std::vector<double> values;
        for (const tnl_vector_3& middle : middles) values.push_back(middle[axis]);
        median[axis] = tnl_mean_median(std::move(values));
    }
    std::vector<tnl_vector_3> kept;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        // Rounds down to the first corner of the same frame: for i = 6 it is 4. The choice rests
        // on `_earthCorners` alone, so both lists lose the same frames and what is kept still
        // pairs up by index.
        const tnl_vector_3* footprint = &_earthCorners[i / 4 * 4];
        const double diagonal = (footprint[2] - footprint[0]).norm();
        if ((middles[i / 4] - median).norm() <= diagonal) kept.push_back(corners[i]);
    }
    return kept;
}

void GroundPlane::forgetFrames() {
    _frameCount = 0;
    _corners.clear();
    _earthCorners.clear();
}

bool GroundPlane::hasLeftOrigin() const {
    // Above the curved Earth, the plane misplaces what lies so far out by 1.5 m.
    constexpr double kFarthest = 50'000;
    // A single corner nearer than that is enough to stay. Without any corners this is true.
    return std::ranges::none_of(
        convertCornersToLocalCartesian(_origin),
        [](const tnl_vector_3& corner) { return corner.head<2>().norm() < kFarthest; });
}

std::optional<Homography> GroundPlane::remap(bool keepOrigin) {
    const std::vector<tnl_vector_3> corners = withoutStrays(_corners);
    if (corners.empty()) return std::nullopt;
    const GeoCoordinate origin = keepOrigin ? _origin : getLocalCartesianOrigin();
    tnl_matrix_3x3 fit;
    if (!tmv_H_from_matches(corners, convertCornersToLocalCartesian(origin), fit)) {
        return std::nullopt;
    }

    // Corners that all name one place differ by rounding alone, and would shrink the mosaic to it.
    constexpr double kLeastMetres = 1e-3;
    const auto onPlane = [&](std::size_t fromEnd) -> tnl_vector_2 {
        return (fit * _corners[_corners.size() - fromEnd]).hnormalized();
    };
    const tnl_vector_2 rising = onPlane(2) - onPlane(4), falling = onPlane(3) - onPlane(1);
    // Half the cross product of the diagonals is the newest frame's area on the plane. For 40 m by
    // 30 m they are (40, -30) and (40, 30), which gives 2400 / 2 = 1200. The negated test below
    // also turns away NaN.
    const double area = std::abs(rising.x() * falling.y() - rising.y() * falling.x()) / 2;
    if (!(area > kLeastMetres * kLeastMetres)) return std::nullopt;

    Homography map;
    map.setRealValues(fit.data(), 3, 3, Homography::ROW_MAJOR);
    if (!map.normalize(Homography::NORM_DETERMINANT)) return std::nullopt;
    // Stored only now, so that a failed fit leaves the plane in use with its own origin.
    _origin = origin;
    return map;
}

GeoCoordinate GroundPlane::getLocalCartesianOrigin() const {
    const std::vector<tnl_vector_3> corners = withoutStrays(_earthCorners);
    tnl_vector_3 mean = tnl_vector_3::Zero();
    for (const tnl_vector_3& corner : corners) mean += corner;
    // Averaged in metres, as longitudes 179 and -179 would average to 0. `remap` has made sure
    // that there is a corner to divide by.
    mean /= static_cast<double>(corners.size());
    return GISUtilities::convertECEFtoLLA({mean.x(), mean.y(), mean.z()});
}

std::vector<tnl_vector_3> GroundPlane::convertCornersToLocalCartesian(
    const GeoCoordinate& origin) const {
    tnl_matrix_4x4 toLocal = tnl_matrix_4x4::Zero();
    getTransformECEFtoENUFixed(toLocal, nullptr, origin, gis::Geodesy::ELLIPSOID);
    std::vector<tnl_vector_3> points;
    for (const tnl_vector_3& corner : withoutStrays(_earthCorners)) {
        const tnl_vector_2 eastNorth = toLocal.topRows<2>() * corner.homogeneous();
        // Height is dropped, and north negated so that y grows southwards.
        points.emplace_back(eastNorth.x(), -eastNorth.y(), 1);
    }
    return points;
}

void GroundPlane::saveCanvasFourCorners(const Rectangle& canvas, const Homography& placement) {
    Homography toPlane;
    if (!placement.invert(toPlane)) return;
    const std::vector<Point<double>> corners = toPlane * canvas;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        std::invoke(
            kCorners[i].set, _canvasCorners,
            GISUtilities::convertENUtoLLA(_origin, {corners[i].getX(), -corners[i].getY()}));
    }
}

void GroundPlane::growBoundingBox(const GeoCoordinate& corner) {
    GeoCoordinate northWest = corner, southEast = corner;
    _boundingBox.getImageUpperLeft(northWest);
    _boundingBox.getImageLowerRight(southEast);

    const double north = std::max(northWest.getLatitude(), corner.getLatitude());
    const double south = std::min(southEast.getLatitude(), corner.getLatitude());
    double west = northWest.getLongitude(), east = southEast.getLongitude();
    // The corner becomes the west edge if that lies at most half a turn east of it. For a box from
    // 170 to 175 and a corner at -175, the west edge is 345 degrees on and stays, while the corner
    // is 10 degrees past the east edge, which moves to -175.
    if (degreesEast(corner.getLongitude(), west) <= 180) west = corner.getLongitude();
    if (degreesEast(east, corner.getLongitude()) <= 180) east = corner.getLongitude();

    _boundingBox.setImageUpperLeft({north, west});
    _boundingBox.setImageUpperRight({north, east});
    _boundingBox.setImageLowerRight({south, east});
    _boundingBox.setImageLowerLeft({south, west});
}

}  // namespace quarnel::vision::serial
