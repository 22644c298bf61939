/*
 * Gives the four ground corners of a frame, from the metadata if it has them and otherwise worked
 * out from the camera's view. Both ways end in the same camera object, from which the corners are
 * read and checked together. That object is a copy, so the caller's metadata stays as it was.
 */
#include "Footprint.h"

#include <quarnel/gis/FourCorners.h>

#include <algorithm>
#include <cmath>

using namespace quarnel;
using gis::CameraMetadata;
using gis::FourCorners;
using gis::GeoCoordinate;

bool isKnown(const GeoCoordinate& point) {
    double latitude = 0, longitude = 0;
    return point.get(latitude, longitude) && std::isfinite(latitude) && std::isfinite(longitude);
}

std::optional<Corners> footprintOf(CameraMetadata camera, const Size& size) {
    if (!camera.areFourCornersSet(false)) {
        FourCorners footprint;
        footprint.initialize(nullptr);  // a Geodesy with an elevation model would bring in terrain
        footprint.setMode(FourCorners::FRAME_CENTER);
        // The cast matters: 1280 / 720 is 1 in integers, but about 1.78 here.
        footprint.repairMetadata(camera, double(size.getWidth()) / size.getHeight(), false);
        if (!footprint.update(camera) || !footprint.areAllPositionsValid()) return std::nullopt;
        footprint.get(camera);
    }
    Corners corners;
    // The order runs around the picture, so joining the corners in turn draws its outline without
    // crossing.
    camera.getImageUpperLeft(corners[0]);
    camera.getImageUpperRight(corners[1]);
    camera.getImageLowerRight(corners[2]);
    camera.getImageLowerLeft(corners[3]);
    // One unknown corner makes the whole footprint unknown.
    return std::ranges::all_of(corners, isKnown) ? std::optional(corners) : std::nullopt;
}
