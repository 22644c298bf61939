#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// Between cameras, image positions and the ground, with the uncertainty of the result.
///
/// An image spans (0, 0) to (width, height). A region stands for its centre, with a standard
/// deviation of a quarter of its sides. Resulting points have heights above the geoid, and their
/// covariances are 3 x 3, in Earth-centred (ECEF) square metres. Equal input gives equal results.
class QUARNEL_API GeometryUtilities {
public:
    enum Method : int { MONTE_CARLO = 0, UNSCENTED_TRANSFORM = 1 };

    static constexpr unsigned int MONTE_CARLO_SAMPLES = 1000;

    /// The 3 x 4 matrix from homogeneous ECEF points to pixels. Needs the whole pose.
    static bool getCameraMatrixFromMetadata(Matrix<double>& cameraMatrix,
                                            const gis::CameraMetadata& camera,
                                            const gis::Geodesy* geodesy, const Size& imageSize);

    /// Where the ray through `region` meets the terrain, whose height has `altitudeVariance`.
    /// Needs the whole pose and its covariance. False if any sample's ray misses the ground.
    static bool singleViewDEMIntersect(gis::GeoCoordinate& point, Matrix<double>& covariance,
                                       const gis::CameraMetadata& camera, double altitudeVariance,
                                       const gis::Geodesy* geodesy, const Size& imageSize,
                                       const Rectangle& region, Method method);

    /// The point that two or more 3 x 4 cameras see in their regions, by the unscented transform.
    ///
    /// `cameraCovariance` has seven rows for each camera: its centre, the twist vector of its
    /// rotation, and its horizontal field of view in radians. Principal points are taken to be at
    /// the centre, and all cameras to have the proportions of the last. False for parallel rays.
    static bool multipleViewTriangulate(gis::GeoCoordinate& point, Matrix<double>& covariance,
                                        const std::vector<Matrix<double>>& cameras,
                                        const Matrix<double>& cameraCovariance,
                                        const gis::Geodesy* geodesy, const Size& imageSize,
                                        const std::vector<Rectangle>& regions);

    /// Fits the map from pixels to (longitude, latitude) to four or more tie points that are not in
    /// a line. Across the antimeridian its longitudes run on beyond 180 degrees.
    ///
    /// Unless `imageSize` has no width, `camera` gets the image's corners and centre, with heights
    /// if `geodesy`, which may be null, has an elevation model.
    static bool estimateImageToGroundHomography(Homography& homography, gis::CameraMetadata& camera,
                                                const std::vector<Point<double>>& imagePoints,
                                                const std::vector<gis::GeoCoordinate>& groundPoints,
                                                const gis::Geodesy* geodesy, const Size& imageSize);
};

}  // namespace quarnel::vision
