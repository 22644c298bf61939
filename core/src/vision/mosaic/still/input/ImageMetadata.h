#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/vision/mosaic/still/input/ImageFrame.h"

namespace quarnel::gis {
class Geodesy;
}

namespace quarnel::vision::sim {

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

/// The images of a job that could be read, in the order given. Their sizes are known.
struct ImageSet {
    std::vector<std::string> paths;
    /// One for each path.
    std::vector<ImageMetadata> records;
    /// The files that the records were read from.
    std::vector<std::optional<files::Version>> versions;
    ImageFrame frame;

    /// In pixels of the frame, along x and y; only for an image that has them.
    tnl_vector_2 getFocalLengths(int image) const {
        const ImageMetadata& record = records[image];
        return frame.getScale(record.getSize()) *
               tnl_vector_2(record.focalLengthX, record.focalLengthY);
    }
    /// False once a file is gone, or another has taken its place.
    bool isUnchanged(int image) const { return files::version(paths[image]) == versions[image]; }
};

}  // namespace quarnel::vision::sim
