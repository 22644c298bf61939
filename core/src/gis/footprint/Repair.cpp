// The members of FourCorners that fill gaps in camera metadata.

#include <optional>

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/footprint/ImagePoints.h"
#include "core/src/gis/footprint/Quadrilateral.h"
#include "core/src/gis/geodesy/Earth.h"

namespace quarnel::gis {
namespace {

using enum FourCorners::PositionEnum;

// A caller's ratio of exactly 1 is taken as a placeholder, which the ground points may replace.
constexpr double kUnknownAspectRatio = 1;

constexpr double square(double value) {
    return value * value;
}
// An aspect ratio scales tangents, not angles, so fields of view are converted to this form before
// they are scaled. 90 degrees gives 1.
double halfTangent(double fieldOfView) {
    return std::tan(toRadians(fieldOfView) / 2);
}
double fieldOfView(double halfTangent) {
    return toDegrees(2 * std::atan(halfTangent));
}

/// By `PositionEnum`.
using GroundPoints = std::array<std::optional<GeoCoordinate>, 5>;

/// A centre without altitude gives all points one height: the terrain's, which is also written
/// back, or else sea level.
GroundPoints readGroundPoints(CameraMetadata& metadata, const Geodesy* terrain) {
    // Stays empty when the centre is missing or has an altitude, and then the points keep the
    // heights they came with.
    std::optional<double> height;
    if (GeoCoordinate center; metadata.getImageCenter(center) && !center.isAltitudeSet()) {
        // The height found next is above the geoid, so the datum has to say so. Sightings reads
        // this datum later, which is why the points must be read before it is built.
        metadata.setFrameCenterVerticalDatum(Geodesy::GEOID);
        height =
            earthOf(terrain).getGeoidHeightFromAGL(center.getLatitude(), center.getLongitude(), 0);
    }

    GroundPoints points;
    for (const ImagePoint& point : kImagePoints) {
        GeoCoordinate ground;
        if (!(metadata.*point.get)(ground)) continue;
        if (height) ground.setAltitude(*height);
        if (height && terrain) (metadata.*point.set)(ground);
        points[point.position] = ground;
    }
    return points;
}

/// What the camera sees of the ground points that its metadata has.
class Sightings {
public:
    Sightings(const Geodesy& earth, const CameraMetadata& metadata, const GroundPoints& points) {
        const Geodesy::VerticalDatumEnum groundDatum = metadata.getFrameCenterVerticalDatum();
        GeoCoordinate camera;
        metadata.getCameraLocation(camera);
        // Both ends of each line of sight need heights in the same datum, or the directions would
        // tilt. The callers make sure beforehand that the camera location is set.
        earth.convertHeight(camera, metadata.getSensorVerticalDatum(), groundDatum);
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (!points[i]) continue;
            _directions[i] = earth.convertGeodeticToNED(camera, *points[i], groundDatum);
            // Unit length gives near and far points the same weight when repairMetadata() sums
            // them up.
            _directions[i].normalize();
        }
    }

    /// A unit NED vector, or zero for a point that is missing.
    const Point<double>& direction(FourCorners::PositionEnum position) const {
        return _directions[position];
    }

    /// In radians; 0 when a point is missing.
    double angle(FourCorners::PositionEnum a, FourCorners::PositionEnum b) const {
        const Point<double>&u = direction(a), &w = direction(b);
        // Unlike an arc cosine of the dot product, this stays accurate for small angles.
        return std::atan2(u.cross(w).getLength(), u.dot(w) + 0.0);  // atan2(0, -0) would be pi.
    }

private:
    std::array<Point<double>, 5> _directions;
};

/// The tangent of half the angle under which two opposite edges are seen, from those that are
/// known.
double edgeTangent(double angle, double oppositeAngle) {
    // Two known angles are averaged and then halved, hence 4: 0.4 and 0.6 give tan(0.25). With 0.4
    // alone it is tan(0.2), and with neither it is 0, which means unknown.
    const bool hasBoth = angle > 0 && oppositeAngle > 0;
    return std::tan((angle + oppositeAngle) / (hasBoth ? 4 : 2));
}

/// The view of a pinhole camera whose half fields of view have the tangents tH and tV. Each
/// measure is 0 when it is not known.
struct ViewMeasures {
    double width = 0;     ///< tH / sqrt(1 + tV^2), from the top and bottom edges.
    double height = 0;    ///< tV / sqrt(1 + tH^2), from the left and right edges.
    double diagonal = 0;  ///< sqrt(tH^2 + tV^2), from the centre and the corners.
};

/// Nothing when the points cannot be those of a camera's view.
std::optional<ViewMeasures> measureView(const Sightings& seen, const GroundPoints& points) {
    std::vector<GeoCoordinate> corners;
    double diagonalAngles = 0;
    for (const ImagePoint& corner : kImageCorners) {
        if (points[corner.position]) corners.push_back(*points[corner.position]);
        // Adds 0 for a missing corner, so the sum fits the number of corners found. Without a
        // centre it stays 0.
        diagonalAngles += seen.angle(CENTER, corner.position);
    }
    if (corners.size() == 4) {
        bool clockwise = false;
        // A camera's image lands on the ground unmirrored, so four corners must turn clockwise as
        // seen from above.
        if (!Quadrilateral::ofFootprint(corners).isConvex(clockwise) || !clockwise) return {};
    }

    ViewMeasures view;
    view.width =
        edgeTangent(seen.angle(UPPER_LEFT, UPPER_RIGHT), seen.angle(LOWER_LEFT, LOWER_RIGHT));
    view.height =
        edgeTangent(seen.angle(UPPER_LEFT, LOWER_LEFT), seen.angle(UPPER_RIGHT, LOWER_RIGHT));
    if (!corners.empty()) view.diagonal = std::tan(diagonalAngles / corners.size());
    // Two opposite corners share no edge and are refused. A single corner may pass, as its angle
    // to the centre gives the diagonal.
    if (corners.size() != 1 && !(view.width > 0 || view.height > 0)) return {};
    return view;
}

double estimateAspectRatio(const ViewMeasures& view, double given) {
    const auto [width, height, diagonal] = view;
    if (width > 0 && height > 0) {
        constexpr double kBand = FourCorners::ASPECT_RATIO_PRECISION;
        // Solves the two measures for tH / tV. With tH = 1 and tV = 0.5, width is 0.894 and height
        // 0.354, and the result is 2.
        const double measured =
            std::sqrt((square(height) + 1) / (square(width) + 1)) * width / height;
        // Ground points are inexact, so the given ratio stands as long as it lies near the
        // measured one.
        return isWithin(given, measured * kBand, measured / kBand) ? given : measured;
    }
    const double edge = std::max(width, height);
    // With edges in one direction only, the diagonal has to supply the other. An unknown diagonal
    // is 0 and ends here, which also keeps the divisor below positive.
    if (given != kUnknownAspectRatio || edge == 0 || square(diagonal) <= square(edge)) return given;
    // For the same view, a width of 0.894 and a diagonal of 1.118 give 2. When the edge is the
    // height this is tV / tH, so it is inverted on return.
    const double edgeOverOther =
        edge * std::sqrt((square(diagonal) + 1) / (square(diagonal) - square(edge)));
    return width > 0 ? edgeOverOther : 1 / edgeOverOther;
}

/// In radians; not a positive number when no camera has such a view.
double estimateHorizontalFoV(const ViewMeasures& view, double aspect) {
    const auto [width, height, diagonal] = view;
    const auto halfAngle = [](double opposite, double adjacentSquared) {
        // NaN marks a measure that is too large for the aspect ratio, and the caller's test for a
        // positive angle rejects it.
        return adjacentSquared > 0 ? std::atan2(opposite, std::sqrt(adjacentSquared)) : NAN;
    };
    // Putting tV = tH / aspect into the width formula gives tH = aspect * width / sqrt(aspect^2 -
    // width^2). For aspect 2 and width 0.894 that is 1, or 45 degrees.
    const double byWidth = halfAngle(aspect * width, square(aspect) - square(width));
    const double byHeight = halfAngle(aspect * height, 1 - square(aspect * height));
    // The sum of two half angles is the mean of two estimates of the full angle.
    if (width > 0 && height > 0) return byWidth + byHeight;
    if (width > 0) return 2 * byWidth;
    if (height > 0) return 2 * byHeight;
    return 2 * halfAngle(aspect * diagonal, square(aspect) + 1);
}

/// The rotation R that maximises the trace of transpose(R) * `correlation` (Wahba's problem).
bool getBestRotation(Matrix<double>& rotation, const Matrix<double>& correlation) {
    Matrix<double> u, s, v;
    double determinant = 0;
    // With correlation = U * S * V^T, the best orthogonal matrix is U * V^T. Its determinant tells
    // whether that is a rotation or a reflection.
    if (!correlation.svd(u, s, v) || !(u * v.transpose()).determinant(determinant)) return false;
    Matrix<double> mirror;
    mirror.setToIdentity(3);
    // Flips the third axis when the product would be a reflection, so that the result is always a
    // proper rotation.
    mirror(2, 2) = determinant < 0 ? -1 : 1;
    rotation = u * mirror * v.transpose();
    return true;
}

}  // namespace

double FourCorners::getVerticalFoV(double horizontalFOV, double aspectRatio) {
    if (!(horizontalFOV > 0 && aspectRatio > 0)) return 0;
    // For 90 degrees and a ratio of 2 the tangent 1 becomes 0.5, which is 53.13 degrees and not
    // 45.
    return fieldOfView(halfTangent(horizontalFOV) / aspectRatio);
}

double FourCorners::getHorizontalFoV(double verticalFOV, double aspectRatio) {
    return verticalFOV > 0 ? fieldOfView(halfTangent(verticalFOV) * aspectRatio) : 0;
}

bool FourCorners::repairFoVs(CameraMetadata& metadata, double aspectRatio, bool useTerrain) const {
    double horizontal = 0, vertical = 0;
    metadata.getFOVHorizontal(horizontal);
    metadata.getFOVVertical(vertical);
    // Metadata that has both angles is left untouched.
    if (horizontal > 0 && vertical > 0) return true;

    bool derived = false;
    // At most one of these two lines runs, since both angles being positive has returned above.
    if (horizontal > 0) derived = metadata.setFOVVertical(getVerticalFoV(horizontal, aspectRatio));
    if (vertical > 0) derived = metadata.setFOVHorizontal(getHorizontalFoV(vertical, aspectRatio));
    // An angle derived from the placeholder ratio is provisional: the ground points may still
    // improve it, and if they cannot, it remains as the result.
    if (derived && aspectRatio != kUnknownAspectRatio) return true;
    if (!metadata.isCameraLocationSet()) return derived;

    const GroundPoints points = readGroundPoints(metadata, useTerrain ? _geodesy : nullptr);
    const Sightings seen(earthOf(_geodesy), metadata, points);
    const auto view = measureView(seen, points);
    if (!view) return derived;

    const double aspect = estimateAspectRatio(*view, aspectRatio);
    const double angle = estimateHorizontalFoV(*view, aspect);
    if (!(angle > 0)) return derived;
    // Replaces both angles, including one that was given, so that they agree with the estimated
    // aspect ratio.
    return metadata.setFOVVertical(toDegrees(2 * std::atan2(std::tan(angle / 2), aspect))) &&
           metadata.setFOVHorizontal(toDegrees(angle));
}

bool FourCorners::repairMetadata(CameraMetadata& metadata, double aspectRatio,
                                 bool useTerrain) const {
    // Comes first because the rays through the image points below depend on both fields of view.
    if (!repairFoVs(metadata, aspectRatio, useTerrain)) return false;
    if (metadata.isCameraPoseSet()) return true;

    double horizontal = 0, vertical = 0;
    metadata.getFOVHorizontal(horizontal);
    metadata.getFOVVertical(vertical);
    if (!metadata.isCameraLocationSet() || !(horizontal > 0 && vertical > 0)) return false;

    const GroundPoints points = readGroundPoints(metadata, useTerrain ? _geodesy : nullptr);
    // A single direction would leave the rotation about itself open, so at least two points are
    // needed.
    if (std::ranges::count_if(points, [](const auto& point) { return point.has_value(); }) < 2) {
        return false;
    }
    const Sightings seen(earthOf(_geodesy), metadata, points);

    Matrix<double> correlation;
    for (const ImagePoint& point : kImagePoints) {
        // In the camera's frame: forward, right, down. With half tangents 1 and 0.5 the upper left
        // corner is (1, -1, -0.5) before it is normalised.
        Point<double> ray(1, point.right * halfTangent(horizontal),
                          point.down * halfTangent(vertical));
        ray.normalize();
        // Pairs what is seen in NED with where it is in the image. A missing point has a zero
        // direction and adds nothing.
        correlation.addOuterProduct(seen.direction(point.position), ray);
    }
    Matrix<double> rotation;
    return getBestRotation(rotation, correlation) && setAttitude(metadata, rotation);
}

// Finds the scale of the image at which its shallowest corner looks down at just the minimum
// angle. It may also widen the view, if that corner is steeper than needed. The camera stays as it
// is, and the outputs are written only on success.
bool FourCorners::calculateFieldOfViewContraction(double& horizontalFOV, double& verticalFOV,
                                                  double minimumLookdownAngle) const {
    constexpr double kTolerance = 1e-6;
    constexpr int kMostSteps = 10;
    const PositionStruct& center = _positions[CENTER];
    // The centre does not move when the image is scaled, so it must already look down more steeply
    // than the limit.
    if (!_camera.isKnown() || !center.valid || !(center.lookdownAngle > minimumLookdownAngle)) {
        return false;
    }

    const auto lookdownOf = [this](const ImagePoint& point) {
        return _positions[point.position].lookdownAngle;
    };
    const ImagePoint shallowest = std::ranges::min(kImageCorners, {}, lookdownOf);

    // The margin is 0 at the wanted angle, and close to linear in the scale of the image.
    const double limit = std::tan(toRadians(minimumLookdownAngle));
    const auto marginAt = [limit](double angle) {
        return std::sin(angle) - std::cos(angle) * limit;
    };
    const double centerMargin = marginAt(toRadians(center.lookdownAngle));
    double margin = marginAt(toRadians(lookdownOf(shallowest)));
    double scale = 1;
    for (int step = 0; !(std::abs(margin) < kTolerance); ++step) {
        // Equal margins would divide by nearly zero below. The step count also ends a loop whose
        // margin has become NaN.
        if (step == kMostSteps || std::abs(centerMargin - margin) < kTolerance) return false;
        // Draws a line from the centre, at scale 0, to the corner, and moves to where it crosses
        // 0: margins of 0.5 and -0.5 halve the scale.
        scale *= centerMargin / (centerMargin - margin);
        const Point<double> ray = _camera.ray(shallowest.right * scale, shallowest.down * scale);
        margin = marginAt(clampedAsin(ray.getZ()));
    }
    // One scale for both tangents preserves the aspect ratio, which scaling the angles would not.
    horizontalFOV = fieldOfView(_camera.horizontalTangent * scale);
    verticalFOV = fieldOfView(_camera.verticalTangent * scale);
    return true;
}

}  // namespace quarnel::gis
