#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

namespace quarnel::gis {
class Geodesy;
}

namespace quarnel::vision::sim {

/// In pixels.
struct ImageSize {
    int width = 0;
    int height = 0;

    int getLongerSide() const { return std::max(width, height); }
    /// At least one pixel.
    ImageSize scale(double factor) const {
        const auto scaled = [factor](int side) {
            return std::max(static_cast<int>(std::lround(side * factor)), 1);
        };
        return {scaled(width), scaled(height)};
    }
    bool operator==(const ImageSize&) const = default;
};

/// What is known of one image before it is matched. An unknown value is -1.
struct ImageMetadata {
    static constexpr int kUnknown = -1;

    int width = kUnknown;
    int height = kUnknown;
    /// In pixels.
    double focalLengthX = kUnknown;
    double focalLengthY = kUnknown;
    /// Of the camera, in degrees and metres.
    double latitude = kUnknown;
    double longitude = kUnknown;
    double altitude = kUnknown;
    /// A unit quaternion: w, x, y, z. The transpose of its rotation matrix takes east, north and up
    /// to the camera's axes: right, down and forwards.
    std::array<double, 4> orientation{kUnknown, kUnknown, kUnknown, kUnknown};
    /// Whether the image came with the position of the one before it. Either the receiver was
    /// slower than the camera, or the camera stood still.
    bool repeatsPosition = false;
    /// Its model, as the tags name it; empty if they don't.
    std::string camera;

    ImageSize getSize() const { return {width, height}; }
    bool hasDimensions() const { return width != kUnknown && height != kUnknown; }
    bool hasFocalLength() const { return focalLengthX != kUnknown && focalLengthY != kUnknown; }
    bool hasPosition() const {
        return latitude != kUnknown && longitude != kUnknown && altitude != kUnknown;
    }
    bool hasOrientation() const { return std::ranges::count(orientation, kUnknown) == 0; }
    void reset() { *this = {}; }
    bool operator==(const ImageMetadata&) const = default;

    /// Fills a new record from the image's ".xml" sidecar, or else from its EXIF tags and the text
    /// that some cameras put in the header. False, with all that was found, unless one of these
    /// sources was complete. `geodesy` may be null.
    bool read(const std::string& path, const gis::Geodesy* geodesy);

    // The sources. Each overwrites the values that it finds.

    /// Refuses a document for a picture of another size.
    bool readXML(const std::string& path, const gis::Geodesy* geodesy);
    bool readEXIF(const std::string& path);
    /// Needs the dimensions.
    bool readTextTags(const std::string& path);
    /// Interpolates between the GPS fixes before and after the exposure.
    bool readTimedTextTags(const std::string& path);
};

/// The image's path with the extension ".xml".
std::string getSidecarPath(const std::string& imagePath);

}  // namespace quarnel::vision::sim
