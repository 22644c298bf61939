#pragma once

#include <quarnel/base/Size.h>
#include <quarnel/gis/CameraMetadata.h>

#include <array>
#include <optional>

/// Upper left, upper right, lower right, lower left.
using Corners = std::array<quarnel::gis::GeoCoordinate, 4>;

/// Whether latitude and longitude are set, and are not the NaN that a damaged set may hold.
bool isKnown(const quarnel::gis::GeoCoordinate& point);

/// The corners that the metadata states; else where the camera's view meets level ground, at the
/// height of the frame centre if that is given and otherwise at sea level.
std::optional<Corners> footprintOf(quarnel::gis::CameraMetadata camera, const quarnel::Size& size);
