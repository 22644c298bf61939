#pragma once

#include <optional>
#include <string>

#include "core/src/vision/mosaic/video/interfaces/Records.h"

// The lines of the metadata file: a header, and then for each frame its timestamp and the latitude
// and longitude of its four corners, between commas. -1 stands for a value that is not set.
namespace quarnel::vision::BatchVideoMosaickerSupplement::MetadataFile {

/// Both end in a line feed.
std::string header();
std::string format(const Tarrow::FrameCornerRecord& record);

bool hasNineFields(const std::string& line);
/// Nothing when one of the nine fields is not a number.
std::optional<Tarrow::FrameCornerRecord> parse(const std::string& line);

}  // namespace quarnel::vision::BatchVideoMosaickerSupplement::MetadataFile
