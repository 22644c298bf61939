/*
 * Builds JSON text piece by piece in a string stream. Each optional member brings its own leading
 * comma, so it can be left out without harm to the rest. The frame number and pts come first and
 * are always there, which gives those commas something to follow.
 */
#include "FrameJson.h"

#include <cmath>
#include <iomanip>
#include <sstream>

using namespace quarnel;
using gis::CameraMetadata;
using gis::GeoCoordinate;

namespace {

constexpr int kDegreeDecimals = 8;  // a millimetre
constexpr int kMetreDecimals = 3;

// Expects a stream already set to fixed notation, and sets the number of decimals itself before
// each kind of value, since that setting stays in force.
void describeSensor(std::ostream& json, const CameraMetadata& camera) {
    if (std::uint64_t time = 0; camera.getTimestamp(time)) json << R"(, "time_us": )" << time;

    GeoCoordinate sensor;
    camera.getCameraLocation(sensor);
    // Latitude and longitude appear together or not at all.
    if (isKnown(sensor)) {
        json << std::setprecision(kDegreeDecimals) << R"(, "latitude": )" << sensor.getLatitude()
             << R"(, "longitude": )" << sensor.getLongitude();
    }
    // JSON has no NaN or infinity, so such an altitude is left out. It is tested apart from the
    // position, and either can appear without the other.
    if (double altitude = 0; sensor.getAltitude(altitude) && std::isfinite(altitude)) {
        json << std::setprecision(kMetreDecimals) << R"(, "altitude": )" << altitude;
    }
}

}  // namespace

std::string describeFootprint(const Corners& corners) {
    std::ostringstream json;
    json << std::fixed << std::setprecision(kDegreeDecimals) << R"(, "footprint": [)";
    const char* separator = "";
    for (const GeoCoordinate& corner : corners) {
        // Longitude comes first here, as in GeoJSON.
        json << separator << '[' << corner.getLongitude() << ", " << corner.getLatitude() << ']';
        separator = ", ";
    }
    json << ']';
    return json.str();
}

std::string describeFrame(std::uint64_t number, std::uint64_t pts, const Size& size,
                          const CameraMetadata* camera) {
    std::ostringstream json;
    // Fixed notation holds for all later numbers in this stream and keeps small degrees out of
    // exponent form.
    json << std::fixed << R"("frame": )" << number << R"(, "pts": )" << pts;
    if (camera) {
        describeSensor(json, *camera);
        if (const auto corners = footprintOf(*camera, size)) json << describeFootprint(*corners);
    }
    return json.str();
}
