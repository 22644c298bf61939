#include "Output.h"

#include <cmath>
#include <iomanip>
#include <sstream>

#include "Footprint.h"

using namespace quarnel;
using gis::CameraMetadata;
using gis::GeoCoordinate;

namespace {

constexpr int kDegreeDecimals = 8;  // a millimetre
constexpr int kMetreDecimals = 3;

void describeSensor(std::ostream& json, const CameraMetadata& camera) {
    if (std::uint64_t time = 0; camera.getTimestamp(time)) json << R"(, "time_us": )" << time;

    GeoCoordinate sensor;
    camera.getCameraLocation(sensor);
    if (isKnown(sensor)) {
        json << std::setprecision(kDegreeDecimals) << R"(, "latitude": )" << sensor.getLatitude()
             << R"(, "longitude": )" << sensor.getLongitude();
    }
    if (double altitude = 0; sensor.getAltitude(altitude) && std::isfinite(altitude)) {
        json << std::setprecision(kMetreDecimals) << R"(, "altitude": )" << altitude;
    }
}

void describeFootprint(std::ostream& json, const Corners& corners) {
    json << std::setprecision(kDegreeDecimals) << R"(, "footprint": [)";
    const char* separator = "";
    for (const GeoCoordinate& corner : corners) {
        json << separator << '[' << corner.getLongitude() << ", " << corner.getLatitude() << ']';
        separator = ", ";
    }
    json << ']';
}

}  // namespace

std::string describeFrame(std::uint64_t number, std::optional<std::uint64_t> pts, const Size& size,
                          const CameraMetadata* camera) {
    std::ostringstream json;
    json << std::fixed << R"({"frame": )" << number << R"(, "pts": )"
         << (pts ? std::to_string(*pts) : "null");
    if (camera) {
        describeSensor(json, *camera);
        if (const auto corners = footprintOf(*camera, size)) describeFootprint(json, *corners);
    }
    json << '}';
    return json.str();
}

bool writeRaw(std::ostream& out, const Image& image) {
    if (image.getColorSpace() != Image::YUV420) {
        Image converted;
        return image.convert(converted, Image::YUV420) && writeRaw(out, converted);
    }
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        const unsigned int subsampling = plane == 0 ? 1 : 2;
        const auto* row = reinterpret_cast<const char*>(image.getBaseAddress(plane));
        for (unsigned int y = 0; y < image.getHeight(); y += subsampling) {
            out.write(row, image.getWidth() / subsampling);
            row += image.getStride(plane);
        }
    }
    return out.flush().good();
}
