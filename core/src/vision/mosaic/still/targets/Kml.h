#pragma once

#include <string>

#include "core/src/vision/mosaic/still/files/TiffWriter.h"

// Pieces of KML, with one element a line.
namespace quarnel::vision::sim::kml {

// The namespaces.
inline constexpr char kVersion21[] = "http://earth.google.com/kml/2.1";
inline constexpr char kVersion22[] = "http://www.opengis.net/kml/2.2";

/// `<name>text</name>`, with the text escaped.
std::string value(const std::string& name, const std::string& text);
/// `lines` between two tags.
std::string element(const std::string& name, const std::string& lines);
/// A link to the file at a relative path.
std::string href(const std::string& path);
/// The four edges, in an element of that name.
std::string box(const std::string& name, const GeoExtent& extent);

/// Writes a document in the namespace `version` around `lines`.
bool write(const std::string& path, const std::string& version, const std::string& lines);

/// Writes a document that lays the ".tif" of the same name on the ground.
bool writeGroundOverlay(const std::string& path, const std::string& name, const GeoExtent& extent);

}  // namespace quarnel::vision::sim::kml
