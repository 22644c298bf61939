#pragma once

#include "core/src/vision/mosaic/still/stage/Cluster.h"
#include "libs/multiview/tmv_radial_div_uu.h"
#include "quarnel/gis/Geodesy.h"

// From pixels to the ground, and from there to the globe.
namespace quarnel::vision::sim {

/// The lens of a cluster, for images of that size.
tmv_radial_div_uu makeLens(int width, int height, double radialCoefficient);

/// False for a coefficient so large that no ray reaches the corners of such an image.
bool lensCoversImage(int width, int height, double radialCoefficient);

/// Takes (x, y, 1) to the point of `plane` above it; for a plane without a normal, to the point at
/// infinity in that direction.
tnl_matrix_fixed<4, 3> makePlaneMatrix(const tnl_vector_4& plane);

/// The place of a homogeneous point of a georegistered cluster. Its altitude is above the geoid of
/// `geodesy`, or without one above the ellipsoid.
gis::GeoCoordinate toGeodetic(const ClusterGeometry& geometry, const tnl_vector_4& point,
                              const gis::Geodesy* geodesy);

}  // namespace quarnel::vision::sim
