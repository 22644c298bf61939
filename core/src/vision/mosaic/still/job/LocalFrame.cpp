/*
 * Converts geographic positions to a local east-north-up frame in metres and gives the matrix that
 * leads from this frame to Earth-centred coordinates. `centredOn` chooses the origin, which
 * `toENU` and `getTransformToECEF` then share, so results of the two fit together only when they
 * come from the same frame.
 */
#include "core/src/vision/mosaic/still/job/LocalFrame.h"

#include "libs/numerics/tnl_exception.h"
#include "libs/numerics/tnl_median.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::vision::sim {

using gis::Geodesy;

std::optional<gis::GeoCoordinate> getPosition(const ImageMetadata& record) {
    if (!record.hasPosition()) return {};
    return gis::GeoCoordinate(record.latitude, record.longitude, record.altitude);
}

LocalFrame LocalFrame::centredOn(std::span<const gis::GeoCoordinate> places,
                                 const Geodesy* geodesy) {
    // Unlike longitudes, these coordinates have no edge.
    std::vector<double> x, y, z;
    for (const gis::GeoCoordinate& place : places) {
        const Point<double> ecef = Geodesy::convertEllipsoidGeodeticToECEF(place);
        x.push_back(ecef.getX());
        y.push_back(ecef.getY());
        z.push_back(ecef.getZ());
    }
    // Each axis has its own median, so with nine places in one town and one on another continent
    // the origin stays in the town.
    gis::GeoCoordinate origin =
        Geodesy::convertECEFtoEllipsoidGeodetic({tnl_median(x), tnl_median(y), tnl_median(z)});
    // The median point can lie far below the surface when the places are spread widely, so its
    // height means nothing.
    origin.setAltitude(0);
    return {origin, geodesy};
}

tnl_vector_3 LocalFrame::toENU(const gis::GeoCoordinate& place) const {
    // The choice must match `getTransformToECEF`: with a geodesy heights count from the geoid,
    // otherwise from the ellipsoid.
    const auto enu = _geodesy ? _geodesy->convertGeodeticToENU(_origin, place, Geodesy::GEOID)
                              : Geodesy::convertEllipsoidGeodeticToENU(_origin, place);
    return {enu.getX(), enu.getY(), enu.getZ()};
}

tnl_matrix_4x4 LocalFrame::getTransformToECEF() const {
    Matrix<double> transform;
    tnl_require(_geodesy ? _geodesy->getTransformENUtoECEF(transform, _origin, Geodesy::GEOID)
                         : Geodesy::getTransformEllipsoidENUtoECEF(transform, _origin));
    return tnl_matrix_4x4::NullaryExpr(
        [&](Eigen::Index row, Eigen::Index column) { return transform.getValue(row, column); });
}

}  // namespace quarnel::vision::sim
