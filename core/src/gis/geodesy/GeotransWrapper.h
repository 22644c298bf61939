#pragma once

#include <CoordinateConversionException.h>

#include <exception>
#include <string>

#include "quarnel/base/Logger.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/MGRSCoordinate.h"
#include "quarnel/gis/UTMCoordinate.h"

// The GEOTRANS converters in the SDK's types and units. They throw: call them inside `attempt`.
namespace quarnel::gis::geotrans {

Point<double> toECEF(const GeoCoordinate& point);
GeoCoordinate toGeodetic(const Point<double>& ecef);
GeoCoordinate toGeodetic(const UTMCoordinate& utm);
GeoCoordinate toGeodetic(const MGRSCoordinate& mgrs);
UTMCoordinate toUTM(const GeoCoordinate& point);
UTMCoordinate toUTM(const MGRSCoordinate& mgrs);
MGRSCoordinate toMGRS(const GeoCoordinate& point);
MGRSCoordinate toMGRS(const UTMCoordinate& utm);

inline void log(const char* method, const std::string& message) {
    Logger::log("GeotransWrapper", method, message);
}

/// What `operation` returns; if it throws, the reason is logged after `failure` and the result is
/// a default value.
template <class Operation>
auto attempt(const char* method, const char* failure, Operation operation)
    -> decltype(operation()) {
    try {
        return operation();
    } catch (MSP::CCS::CoordinateConversionException& exception) {
        log(method, std::string(failure) + exception.getMessage());
    } catch (const std::exception&) {
        log(method, "Unknown exception.");
    }
    return {};
}

}  // namespace quarnel::gis::geotrans
