#pragma once

#include <cstdint>
#include <string>

#include "Footprint.h"

/// The members of a frame's JSON object, without its braces: as much as is known of when it was
/// taken, from where, and which ground it shows. `camera` may be null.
std::string describeFrame(std::uint64_t number, std::uint64_t pts, const quarnel::Size& size,
                          const quarnel::gis::CameraMetadata* camera);

/// One more member, after a comma.
std::string describeFootprint(const Corners& corners);
