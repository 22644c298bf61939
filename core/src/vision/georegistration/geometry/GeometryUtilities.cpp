/*
 * Builds camera matrices from metadata, locates ground points with their covariance from one view
 * or several, and fits a homography from pixels to longitude and latitude. Both point locators
 * pack cameras and pixels into one state vector with a joint covariance, then hand these to
 * `propagate` with a functor that maps a state to an ECEF position: `GroundFinder` for one view,
 * `Triangulator` for several. `report` turns the resulting mean into a geodetic point. The index
 * enums tie the packing to the unpacking, so an entry moved on one side must move on the other and
 * in the callers' covariances.
 */
#include "quarnel/vision/GeometryUtilities.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "core/src/vision/georegistration/geometry/Propagation.h"
#include "libs/checks/Check.h"
#include "libs/checks/Guarded.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/geometry/TriangulationUtils.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "quarnel/base/Math.h"
#include "quarnel/gis/DigitalElevationModel.h"
#include "quarnel/gis/FourCorners.h"

namespace quarnel::vision {
namespace {

using gis::CameraMetadata;
using gis::GeoCoordinate;
using gis::Geodesy;

// Three entries for the ECEF centre, three for the orientation and one for the horizontal field of
// view. The two enums below order the last four differently and use different angle units, so a
// covariance made for one state does not fit the other.
constexpr int kCameraParameters = 7;

/// The state of a single view. Its first seven entries are those of the metadata's covariance.
enum ViewState { kFoV = 3, kAzimuth, kElevation, kRoll, kAltitudeOffset, kPixel, kViewStates = 10 };

/// The state of each of several cameras, after its centre. All their pixels follow the last.
enum CameraState { kTwist = 3, kFoVRadians = 6 };

/// Runs `work`, in which a failed check of the numeric libraries means unusable input.
template <class Work>
bool quietly(Work work) {
    return checks::guarded([&] {
        // The handler throws, so a failed check leaves `work` at once instead of letting it
        // compute on with bad values. It is made inside the guarded call so that the exception
        // passes through `guarded`.
        const checks::ScopedFailureHandler handler(
            [](const char* expression, const char*, int) { throw std::domain_error(expression); });
        return work();
    });
}

tnl_matrix toDense(const Matrix<double>& matrix) {
    return tnl_matrix::NullaryExpr(matrix.getNumberOfRows(), matrix.getNumberOfColumns(),
                                   [&](auto row, auto column) { return matrix(row, column); });
}

// The buffer is handed over as row-major, which relies on `tnl_matrix` storing its entries row by
// row. A symmetric covariance would not show a mismatch, but a camera matrix or a homography would
// come out scrambled.
bool assign(Matrix<double>& matrix, const tnl_matrix& values) {
    return matrix.setToZeros(values.rows(), values.cols()) &&
           matrix.setRealValues(values.data(), values.rows(), values.cols(), matrix.ROW_MAJOR);
}

bool hasShape(const Matrix<double>& matrix, std::size_t rows, std::size_t columns) {
    return matrix.getNumberOfRows() == rows && matrix.getNumberOfColumns() == columns;
}

tnl_vector_3 toECEF(const Geodesy& geodesy, const GeoCoordinate& point,
                    Geodesy::VerticalDatumEnum datum) {
    const Point<double> ecef = geodesy.convertGeodeticToECEF(point, datum);
    return {ecef.getX(), ecef.getY(), ecef.getZ()};
}

// The altitude is relative to the geoid. `GroundFinder` sets its camera's sensor datum to match,
// and the two have to change together.
GeoCoordinate toGeodetic(const Geodesy& geodesy, const tnl_vector_3& ecef) {
    return geodesy.convertECEFtoGeodetic({ecef.x(), ecef.y(), ecef.z()}, Geodesy::GEOID);
}

// The covariance stays in ECEF axes although the point becomes geodetic. The point is written
// last, so it keeps its old value when there is no result or the covariance can't be stored.
bool report(GeoCoordinate& point, Matrix<double>& covariance,
            const std::optional<UncertainPoint>& result, const Geodesy& geodesy) {
    if (!result || !assign(covariance, result->covariance)) return false;
    point = toGeodetic(geodesy, result->mean);
    return true;
}

/// Makes the centre of `region` the two entries of the state at `index`.
void setPixel(tnl_vector& mean, tnl_matrix& covariance, Eigen::Index index,
              const Rectangle& region) {
    // The standard deviation is a quarter of the side, so the region reaches two deviations either
    // way from its centre. A side of 40 pixels gives 10 squared, or 100; a side of 0 counts as 1
    // and gives 0.0625, which keeps the variance above zero.
    const auto variance = [](unsigned int side) { return std::pow(std::max(side, 1U) * 0.25, 2); };
    mean.segment<2>(index) << region.getCenter().getX(), region.getCenter().getY();
    // Just the diagonal is written. The two pixel coordinates are independent of each other and of
    // the camera because the callers start from a zero matrix.
    covariance.diagonal().segment<2>(index) << variance(region.getWidth()),
        variance(region.getHeight());
}

/// Fields of view, in degrees, whose sines keep their ratio as the horizontal one varies.
struct FieldsOfView {
    double verticalFor(double otherHorizontal) const {
        const auto sine = [](double angle) { return std::sin(angle / Math::DEGREES_IN_RADIAN); };
        // With fields of 90 by 30 degrees, a horizontal field of 30 gives 0.5 * 0.5 / 1 = 0.25,
        // hence a vertical field of about 14.5 degrees.
        const double scaled = sine(vertical) * sine(otherHorizontal) / sine(horizontal);
        // Widening the horizontal field can push the scaled sine above 1, where `asin` would give
        // NaN. Fields of 60 by 90 degrees, widened to 90, give 1.155, which is cut to 1 and so to
        // 90 degrees.
        const double acute = std::asin(std::min(scaled, 1.0)) * Math::DEGREES_IN_RADIAN;
        // `asin` returns no more than 90 degrees, so a wide field needs the mirrored angle. A
        // vertical field of 120 degrees at an unchanged horizontal one gives 60 from `asin`, and
        // 180 - 60 restores 120.
        return vertical > 90 ? 180 - acute : acute;
    }

    double horizontal = 0;
    double vertical = 0;
};

/// Casts the ray of a `ViewState`.
class GroundFinder {
public:
    // Works on its own copy of the metadata, since each call overwrites the pose and the fields of
    // view there. The nominal fields are kept apart in `_fields`, so that the ratio of sines does
    // not drift from one state to the next. The geodesy is held by reference and must outlive this
    // object and its copies.
    GroundFinder(const CameraMetadata& camera, const Geodesy& geodesy, const Size& imageSize)
        : _camera(camera), _geodesy(geodesy), _imageSize(imageSize) {
        _footprint.initialize(&geodesy);
        _camera.setSensorVerticalDatum(Geodesy::GEOID);
        camera.getFOVHorizontal(_fields.horizontal);
        camera.getFOVVertical(_fields.vertical);
    }

    std::optional<tnl_vector_3> operator()(const tnl_vector& state) {
        GeoCoordinate location = toGeodetic(_geodesy, state.head<3>());
        // The offset acts along the local vertical, which is why it is added after the conversion
        // from ECEF. Its mean is zero, so it moves the camera just in the states that `propagate`
        // varies.
        location.setAltitude(location.getAltitude() + state[kAltitudeOffset]);
        _camera.setCameraLocation(location);
        _camera.setFOVHorizontal(state[kFoV]);
        // The state holds the horizontal field alone; the vertical one follows it, so that both
        // vary as with a single zoom.
        _camera.setFOVVertical(_fields.verticalFor(state[kFoV]));
        _camera.setCameraAzimuthAngle(state[kAzimuth]);
        _camera.setCameraElevationAngle(state[kElevation]);
        _camera.setCameraRollAngle(state[kRoll]);

        GeoCoordinate ground;
        const Point<double> pixel(state[kPixel], state[kPixel + 1]);
        // A state whose footprint can't be computed, or whose pixel has no ground position, yields
        // no point rather than a stale one.
        if (!_footprint.update(_camera) || !_footprint.imageToGround(ground, _imageSize, pixel)) {
            return std::nullopt;
        }
        // The ground altitude is in the footprint's own vertical datum, which may differ from the
        // geoid used for the camera.
        return toECEF(_geodesy, ground, _footprint.getVerticalDatum());
    }

private:
    CameraMetadata _camera;
    const Geodesy& _geodesy;
    Size _imageSize;
    FieldsOfView _fields;
    gis::FourCorners _footprint;
};

/// Triangulates from the `CameraState`s and pixels of `count` cameras.
struct Triangulator {
    /// The library scales each plane through a ray to unit length together with its distance from
    /// the origin. In metres, the planes that happen to pass near the Earth's centre would outweigh
    /// all others; in this unit no distance counts, and all planes weigh the same.
    static constexpr double kUnit = 1e9;

    std::optional<tnl_vector_3> operator()(const tnl_vector& state) const {
        std::vector<tmv_camera> cameras;
        std::vector<tnl_vector_2> pixels;
        for (int i = 0; i < count; ++i) {
            const auto camera = state.segment<kCameraParameters>(kCameraParameters * i);
            const double horizontal = camera[kFoVRadians] * Math::DEGREES_IN_RADIAN;
            const tnl_matrix_3x3 intrinsic = CameraUtils::KFromFOV(
                horizontal, fields.verticalFor(horizontal), size.getWidth(), size.getHeight());
            const tnl_matrix_3x3 rotation = R3x3FromTwistVector(camera.segment<3>(kTwist));
            // Lengths enter through the centre alone, so dividing it here and multiplying the
            // result by `kUnit` below is enough. A centre 6.4e6 metres from the origin becomes
            // 0.0064, small beside the unit normal of a plane.
            cameras.push_back(CameraUtils::ComposeP(intrinsic, rotation, camera.head<3>() / kUnit));
            // For two cameras the poses fill entries 0 to 13, and the pixels start at 14 and 16.
            pixels.emplace_back(state.segment<2>(kCameraParameters * count + 2 * i));
        }
        // Starting from NaN, a triangulation that writes nothing gives a point that is not finite
        // instead of a plausible position.
        auto point = tnl_not_a_number<tnl_vector_4>();
        const tnl_matrix_3x3 conditioner =
            ConditioningUtils::ConditionerFromImage(size.getWidth(), size.getHeight(), aspect);
        TriangulationUtils::TriangulateNView(point, conditioner, cameras, pixels);
        return kUnit * point.hnormalized();
    }

    int count;
    Size size;
    FieldsOfView fields = {};
    double aspect = 1;
};

/// Whether the points span the plane, rather than lie in a line.
bool spanPlane(const std::vector<tnl_vector_2>& points) {
    constexpr double kLeastFlatness = 1e-12;
    tnl_matrix_2x2 scatter = tnl_matrix_2x2::Zero();
    for (const tnl_vector_2& point : points) {
        scatter += (point - points.front()) * (point - points.front()).transpose();
    }
    return scatter.determinant() > kLeastFlatness * std::pow(scatter.trace(), 2);
}

void setFootprint(CameraMetadata& camera, const tnl_matrix_3x3& imageToGround,
                  const Geodesy* geodesy, const Size& imageSize) {
    const auto groundAt = [&](double across, double down) {
        const tnl_vector_3 pixel(across * imageSize.getWidth(), down * imageSize.getHeight(), 1);
        // The homography was fitted to (longitude, latitude), so x is the longitude, whereas
        // `GeoCoordinate` takes the latitude first.
        const tnl_vector_2 position = (imageToGround * pixel).hnormalized();
        GeoCoordinate ground(position.y(), position.x());
        if (geodesy && geodesy->usingDEM()) {
            ground.setAltitude(geodesy->getDigitalElevationModel()->getElevation(ground, true));
            // Elevations from the model are taken as heights above the geoid and brought to the
            // datum that the metadata declares for its frame centre.
            geodesy->convertHeight(ground, Geodesy::GEOID, camera.getFrameCenterVerticalDatum());
        }
        return ground;
    };
    // Corners are at the outer edges of the image, not at the middle of the last pixels: a 640 by
    // 480 image uses (640, 480) for the lower right and (320, 240) for the centre.
    camera.setImageUpperLeft(groundAt(0, 0));
    camera.setImageUpperRight(groundAt(1, 0));
    camera.setImageLowerRight(groundAt(1, 1));
    camera.setImageLowerLeft(groundAt(0, 1));
    camera.setImageCenter(groundAt(0.5, 0.5));
}

}  // namespace

bool GeometryUtilities::getCameraMatrixFromMetadata(Matrix<double>& cameraMatrix,
                                                    const CameraMetadata& camera,
                                                    const Geodesy* geodesy, const Size& imageSize) {
    tnl_matrix_3x3 intrinsic;
    tnl_matrix_3x4 extrinsic;
    // This call decides whether the metadata is usable and supplies the extrinsic matrix. On
    // failure `cameraMatrix` is left as it was.
    if (!getCameraMatricesFixed(geodesy, imageSize, camera, intrinsic, extrinsic)) return false;

    // That intrinsic matrix halves odd sizes in whole numbers; this one does not.
    FieldsOfView fields;
    camera.getFOVHorizontal(fields.horizontal);
    camera.getFOVVertical(fields.vertical);
    intrinsic = CameraUtils::KFromFOV(fields.horizontal, fields.vertical, imageSize.getWidth(),
                                      imageSize.getHeight());
    return checks::guarded([&] { return assign(cameraMatrix, intrinsic * extrinsic); });
}

bool GeometryUtilities::singleViewDEMIntersect(GeoCoordinate& point, Matrix<double>& covariance,
                                               const CameraMetadata& camera,
                                               double altitudeVariance, const Geodesy* geodesy,
                                               const Size& imageSize, const Rectangle& region,
                                               Method method) {
    if (!geodesy || !camera.isCameraCovarianceSet() || !camera.isCameraPoseSet()) return false;
    return quietly([&] {
        GeoCoordinate location;
        camera.getCameraLocation(location);
        // The zeros matter for the altitude offset, which is not set below.
        tnl_vector mean = tnl_vector::Zero(kViewStates);
        mean.head<3>() = toECEF(*geodesy, location, camera.getSensorVerticalDatum());
        camera.getFOVHorizontal(mean[kFoV]);
        camera.getCameraAzimuthAngle(mean[kAzimuth]);
        camera.getCameraElevationAngle(mean[kElevation]);
        camera.getCameraRollAngle(mean[kRoll]);

        Matrix<double> cameraCovariance;
        camera.getCameraCovariance(cameraCovariance);
        tnl_matrix spread = tnl_matrix::Zero(kViewStates, kViewStates);
        // The metadata's covariance must be 7 by 7, ordered as centre, horizontal field of view,
        // azimuth, elevation and roll, in the units of the mean above. The altitude variance comes
        // on top of it, without correlation to the pose.
        spread.topLeftCorner(kCameraParameters, kCameraParameters) = toDense(cameraCovariance);
        spread(kAltitudeOffset, kAltitudeOffset) = altitudeVariance;
        setPixel(mean, spread, kPixel, region);

        const GroundFinder groundOf(camera, *geodesy, imageSize);
        return report(point, covariance, propagate(mean, spread, method, groundOf), *geodesy);
    });
}

bool GeometryUtilities::multipleViewTriangulate(GeoCoordinate& point, Matrix<double>& covariance,
                                                const std::vector<Matrix<double>>& cameras,
                                                const Matrix<double>& cameraCovariance,
                                                const Geodesy* geodesy, const Size& imageSize,
                                                const std::vector<Rectangle>& regions) {
    const int count = static_cast<int>(cameras.size());
    // Three cameras give 21 pose entries and 27 states.
    const int poses = kCameraParameters * count, states = poses + 2 * count;
    if (!geodesy || count < 2 || regions.size() != cameras.size() ||
        !hasShape(cameraCovariance, poses, poses)) {
        return false;
    }
    return quietly([&] {
        // The vector starts uninitialised. The loop fills it completely, with seven pose entries
        // and two pixel entries for each camera.
        tnl_vector mean(states);
        tnl_matrix spread = tnl_matrix::Zero(states, states);
        spread.topLeftCorner(poses, poses) = toDense(cameraCovariance);
        Triangulator triangulator{count, imageSize};
        FieldsOfView& fields = triangulator.fields;
        for (int i = 0; i < count; ++i) {
            if (!hasShape(cameras[i], 3, 4)) return false;
            const DecomposedP camera = CameraUtils::DecomposeP(toDense(cameras[i]));
            // The fields and the aspect ratio are overwritten on each pass, so the triangulator
            // applies those of the last camera to all the views. It must not run before the loop
            // ends.
            CameraUtils::FOVFromK(camera.K, imageSize.getWidth(), imageSize.getHeight(),
                                  fields.horizontal, fields.vertical);
            triangulator.aspect = CameraUtils::AspectRatio(camera);
            // The order is that of `CameraState`, with the field of view in radians, and
            // `cameraCovariance` has to follow it.
            mean.segment<kCameraParameters>(kCameraParameters * i) << camera.C,
                TwistVectorFromR3x3(camera.R), fields.horizontal / Math::DEGREES_IN_RADIAN;
            setPixel(mean, spread, poses + 2 * i, regions[i]);
        }
        return report(point, covariance, propagate(mean, spread, UNSCENTED_TRANSFORM, triangulator),
                      *geodesy);
    });
}

bool GeometryUtilities::estimateImageToGroundHomography(
    Homography& homography, CameraMetadata& camera, const std::vector<Point<double>>& imagePoints,
    const std::vector<GeoCoordinate>& groundPoints, const Geodesy* geodesy, const Size& imageSize) {
    // A homography has eight degrees of freedom and each pair of points fixes two, so four pairs
    // are the least.
    if (imagePoints.size() < 4 || imagePoints.size() != groundPoints.size()) return false;
    return quietly([&] {
        std::vector<tnl_vector_2> pixels, positions;
        const double meridian = groundPoints.front().getLongitude();
        for (const Point<double>& pixel : imagePoints) {
            pixels.emplace_back(pixel.getX(), pixel.getY());
        }
        for (const GeoCoordinate& ground : groundPoints) {
            // Longitudes are unwrapped around the first point, so that a scene across the date
            // line stays in one piece. With the first at 179.9, a point at -179.9 differs by
            // -359.8, which `remainder` turns into 0.2, and it becomes 180.1.
            positions.emplace_back(meridian + std::remainder(ground.getLongitude() - meridian, 360),
                                   ground.getLatitude());
        }
        // Points in a line, in either plane, leave the homography undetermined.
        if (!spanPlane(pixels) || !spanPlane(positions)) return false;

        const tnl_matrix_3x3 fit = HomographyLinearAlgo::ComputeDLT(pixels, positions);
        if (!fit.allFinite() || !assign(homography, fit)) return false;
        // A width of zero asks for the homography alone and leaves the camera's corners as they
        // are.
        if (imageSize.getWidth() != 0) setFootprint(camera, fit, geodesy, imageSize);
        return true;
    });
}

}  // namespace quarnel::vision
