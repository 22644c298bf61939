/*
 * Builds KML documents out of nested strings: single values go into elements, elements into larger
 * ones, and the last step wraps them in a declaration and a root element and writes the file.
 */
#include "core/src/vision/mosaic/still/targets/Kml.h"

#include <filesystem>

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/base/xml/Escape.h"

namespace quarnel::vision::sim::kml {

// Only the text is escaped. The name has to be a valid tag already.
std::string value(const std::string& name, const std::string& text) {
    return '<' + name + '>' + xml::escape(text) + "</" + name + ">\n";
}

// The lines go in unescaped, as they are markup already.
std::string element(const std::string& name, const std::string& lines) {
    return '<' + name + ">\n" + lines + "</" + name + ">\n";
}

std::string href(const std::string& path) {
    constexpr std::string_view kMeaningfulInUrls = "%#?:";
    std::string url;
    for (const char c : path) {
        // The percent sign is itself encoded, so a%b#1.png becomes a%25b%231.png and decodes to
        // the same name. A colon could pass for the end of a URL scheme.
        url += kMeaningfulInUrls.find(c) == std::string_view::npos ? std::string(1, c)
                                                                   : formatText("%%%02X", c);
    }
    return value("href", url);
}

std::string box(const std::string& name, const GeoExtent& extent) {
    const auto edge = [](const char* side, double degrees) {
        return value(side, formatText("%15.11f", degrees));
    };
    return element(name, edge("north", extent.north) + edge("south", extent.south) +
                             edge("east", extent.east) + edge("west", extent.west));
}

bool write(const std::string& path, const std::string& version, const std::string& lines) {
    const std::string declaration = R"(<?xml version="1.0" encoding="UTF-8"?>)";
    return files::writeAll(
        path, declaration + "\n<kml xmlns=\"" + version + "\">\n" + lines + "</kml>\n");
}

bool writeGroundOverlay(const std::string& path, const std::string& name, const GeoExtent& extent) {
    // Just the file name, so the link holds as long as both files share a folder.
    const std::string image = std::filesystem::path(path).replace_extension(".tif").filename();
    const std::string icon = element("Icon", href(image) + value("viewBoundScale", "0.75"));
    return write(path, kVersion22,
                 element("GroundOverlay",
                         value("name", "Ravell Mosaic " + name) + icon + box("LatLonBox", extent)));
}

}  // namespace quarnel::vision::sim::kml
