/*
 * Builds one JSON object per frame and writes them in the order of arrival. Lines wait in a queue
 * until a correction with their timestamp is appended, or until a later correction or a flush
 * releases them unchanged. Timestamps must therefore rise from one add to the next.
 */
#include "Lines.h"

#include <cmath>
#include <sstream>

#include "FrameJson.h"

using quarnel::gis::CameraMetadata;

std::string describeAttitude(const CameraMetadata& camera) {
    using Getter = bool (CameraMetadata::*)(double&) const;
    constexpr std::pair<const char*, Getter> kAngles[] = {
        {"azimuth", &CameraMetadata::getCameraAzimuthAngle},
        {"elevation", &CameraMetadata::getCameraElevationAngle},
        {"roll", &CameraMetadata::getCameraRollAngle},
        {"horizontal_fov", &CameraMetadata::getFOVHorizontal},
        {"vertical_fov", &CameraMetadata::getFOVVertical},
    };
    std::ostringstream json;
    for (const auto& [name, get] : kAngles) {
        // JSON has no notation for NaN or infinity, so such angles are left out.
        if (double degrees = 0; (camera.*get)(degrees) && std::isfinite(degrees)) {
            json << ", \"" << name << "\": " << std::fixed << degrees;
        }
    }
    return json.str();
}

void Lines::add(std::string members, std::uint64_t timestamp) {
    _waiting.push_back({std::move(members), timestamp});
}

// With 100, 200 and 300 waiting, a correction for 200 writes 100 as it is, completes 200 and keeps
// 300. The line asked for must still be waiting.
void Lines::correct(const CameraMetadata& camera, bool registered) {
    std::uint64_t timestamp = 0;
    camera.getTimestamp(timestamp);
    while (_waiting.front().timestamp < timestamp) writeFirst();

    std::string& members = _waiting.front().members;
    members += R"(, "corrected": {"registered": )";
    members += (registered ? "true" : "false") + describeAttitude(camera);
    if (camera.areFourCornersSet(false)) {
        if (const auto corners = footprintOf(camera, {})) members += describeFootprint(*corners);
    }
    members += '}';
    writeFirst();
}

void Lines::flush() {
    while (!_waiting.empty()) writeFirst();
}

void Lines::writeFirst() {
    _out << '{' << _waiting.front().members << "}\n";
    _waiting.pop_front();
}
