/*
 * Connects pixels, the ground plane and the globe: a lens model centred on the image, a matrix
 * that lifts plane coordinates into space, and the conversion of cluster points by way of ECEF.
 */
#include "core/src/vision/mosaic/still/output/Ground.h"

namespace quarnel::vision::sim {

tmv_radial_div_uu makeLens(int width, int height, double radialCoefficient) {
    tmv_radial_div_uu lens;
    lens.set(width / 2, height / 2, radialCoefficient, width, height, width, height);
    return lens;
}

bool lensCoversImage(int width, int height, double radialCoefficient) {
    double x = 0, y = 0;
    // With the centre at half the size, rounded down, no pixel is farther from it than (0, 0), so
    // this corner answers for all.
    return makeLens(width, height, radialCoefficient).undistort(0, 0, x, y);
}

tnl_matrix_fixed<4, 3> makePlaneMatrix(const tnl_vector_4& plane) {
    tnl_matrix_fixed<4, 3> matrix = tnl_matrix_fixed<4, 3>::Identity();
    if (plane.head<3>().norm() == 0) return matrix;
    // Solves the plane's equation for z. The plane (0, 0, 1, -5) gives the row (0, 0, 5), so z is
    // 5 everywhere.
    matrix.row(2) = -tnl_vector_3(plane[0], plane[1], plane[3]) / plane[2];
    matrix(3, 2) = 1;
    return matrix;
}

gis::GeoCoordinate toGeodetic(const ClusterGeometry& geometry, const tnl_vector_4& point,
                              const gis::Geodesy* geodesy) {
    const tnl_vector_4 p = geometry.toECEF * point;
    const Point<double> ecef(p[0] / p[3], p[1] / p[3], p[2] / p[3]);
    return geodesy ? geodesy->convertECEFtoGeodetic(ecef, gis::Geodesy::GEOID)
                   : gis::Geodesy::convertECEFtoEllipsoidGeodetic(ecef);
}

}  // namespace quarnel::vision::sim
