// The uncertainty of a resected camera, by the unscented transform.

#include <cmath>

#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "core/src/vision/georegistration/structure/SFMEngine.h"
#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/solvers/ResectioningUtils.h"
#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::vision {
namespace {

/// Two in the image and three on the ground.
constexpr int kErrorSources = 5;

/// What is added to all image points and to all world points.
struct Disturbance {
    // Zero by default, so a disturbance that names one member leaves the other kind of point
    // unmoved.
    tnl_vector_2 image = tnl_vector_2::Zero();
    tnl_vector_3 world = tnl_vector_3::Zero();
};

// Works on its own copy of the points, so the stored inliers stay as they are.
template <class Vector>
std::vector<Vector> shifted(std::vector<Vector> points, const Vector& offset) {
    for (Vector& point : points) point += offset;
    return points;
}

/// Of one coordinate.
double rmsResidual(const tmv_camera& P, tmv_points_2d image, tmv_points_3d world) {
    double squares = 0;
    for (std::size_t i = 0; i < image.size(); ++i) {
        squares += (image[i] - tmv_project(P, world[i])).squaredNorm();
    }
    // A point has two coordinates, hence the half: a single point that is off by (3, 4) gives
    // sqrt(25 / 1 / 2), about 3.54. An empty list would divide by zero, so the caller turns it
    // away first.
    return std::sqrt(squares / image.size() / 2);
}

}  // namespace

bool SFMEngine::computeArbitraryCameraCovariance(double imageSigma, double horizontalSigma,
                                                 double verticalSigma,
                                                 tnl_matrix_4x4& covariance) const {
    const auto& [image, world] = _resectionInliers;
    // The solver below takes the centre as known, so the position must be the one fixed part.
    if (!QUARNEL_CHECK_AS(usingECEF(), "usingECEF_") ||
        !QUARNEL_CHECK_AS(_arbCamera.fixedPartFlags == kPosition,
                          "arbCamera_.fixedPartFlags == kPosition") ||
        image.empty()) {
        return false;
    }

    const DecomposedP nominal = CameraUtils::DecomposeP(_arbCamera.camera);
    const auto place = gis::Geodesy::convertECEFtoEllipsoidGeodetic(toPoint(nominal.C));
    const tnl_matrix_4x4 enu =
        GeodesyUtils(_settings.geodesy).makeENUtoECEF(place, gis::Geodesy::ELLIPSOID);
    // The residual of the fit is added to the given sigma, so a poor fit widens the result even
    // when that sigma is zero.
    const double pixels = rmsResidual(_arbCamera.camera, image, world) + imageSigma;
    // The first three columns of the matrix are the east, north and up axes at the camera, in
    // ECEF, which is the frame of the world points.
    const Disturbance deviations[kErrorSources] = {
        {.image = {pixels, 0}},
        {.image = {0, pixels}},
        {.world = horizontalSigma * enu.col(0).head<3>()},
        {.world = horizontalSigma * enu.col(1).head<3>()},
        {.world = verticalSigma * enu.col(2).head<3>()},
    };
    const auto fieldOfView = [this](const tnl_matrix_3x3& K) {
        double horizontal = 0, vertical = 0;
        CameraUtils::FOVFromK(K, _settings.imageWidth, _settings.imageHeight, horizontal, vertical);
        return horizontal;
    };

    covariance.setZero();
    for (const Disturbance& deviation : deviations) {
        // Five sources give ten solutions, at plus and minus sqrt(5) deviations, with a weight of
        // 1/10. If a deviation changes the result by g, its pair adds 2 * 5 * g * g^T / 10, which
        // is g * g^T, as it should be for a linear response.
        for (const double k : {std::sqrt(kErrorSources), -std::sqrt(kErrorSources)}) {
            tnl_matrix_3x3 K, R;
            ResectioningUtils::ResectWithKnownCentre(
                shifted<tnl_vector_2>(image, k * deviation.image),
                shifted<tnl_vector_3>(world, k * deviation.world), nominal.K, nominal.C, K, R);
            tnl_vector_4 change;
            // Measured from the nominal camera, not from the mean of the solutions. With the
            // nominal rotation undone on the right, the twist is about the camera's own axes.
            change << fieldOfView(K) - fieldOfView(nominal.K),
                TwistVectorFromR3x3(R * nominal.R.transpose());
            covariance += change * change.transpose() / (2 * kErrorSources);
        }
    }
    return true;
}

}  // namespace quarnel::vision
