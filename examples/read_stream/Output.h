#pragma once

#include <quarnel/gis/CameraMetadata.h>
#include <quarnel/image/Image.h>

#include <cstdint>
#include <optional>
#include <ostream>
#include <string>

/// One line of JSON, with as much as is known. `camera` may be null.
std::string describeFrame(std::uint64_t number, std::optional<std::uint64_t> pts,
                          const quarnel::Size& size, const quarnel::gis::CameraMetadata* camera);

/// Appends a frame as planar YUV 4:2:0, without padding.
bool writeRaw(std::ostream& out, const quarnel::Image& image);
