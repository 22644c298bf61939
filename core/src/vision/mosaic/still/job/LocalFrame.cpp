#include "core/src/vision/mosaic/still/job/LocalFrame.h"

#include <cmath>

#include "libs/numerics/tnl_exception.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::vision::sim {

using gis::Geodesy;

std::optional<gis::GeoCoordinate> getPosition(const ImageMetadata& record) {
    if (!record.hasPosition()) return {};
    return gis::GeoCoordinate(record.latitude, record.longitude, record.altitude);
}

LocalFrame LocalFrame::centredOn(std::span<const gis::GeoCoordinate> places,
                                 const Geodesy* geodesy) {
    // Longitudes count from the first, so that a survey may cross the antimeridian.
    const double meridian = places.front().getLongitude();
    tnl_vector_2 mean = tnl_vector_2::Zero();
    for (const gis::GeoCoordinate& place : places) {
        mean +=
            tnl_vector_2(place.getLatitude(), std::remainder(place.getLongitude() - meridian, 360));
    }
    mean /= static_cast<double>(places.size());
    return {{mean[0], std::remainder(meridian + mean[1], 360), 0}, geodesy};
}

tnl_vector_3 LocalFrame::toENU(const gis::GeoCoordinate& place) const {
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
