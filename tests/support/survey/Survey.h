#pragma once

#include <string>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

// A drone survey with known truth: tilted, overlapping views of a flat ground, as JPEG files with
// GPS and focal-length tags. Positions are metres east, north and up from the middle of the ground.
namespace quarnel::test {

struct SurveyOptions {
    /// The flight goes east and west along `rows` lines, from north to south, and the camera turns
    /// round with it.
    int columns = 4;
    int rows = 3;
    int width = 800;
    int height = 600;
    /// The share of a view that its neighbour also sees: along a line, and on the next line.
    double forwardOverlap = 0.7;
    double sideOverlap = 0.6;
    /// The most that a view turns about each axis, in degrees.
    double tilt = 4;
    /// The most that a GPS tag errs along each axis, in metres.
    double gpsError = 0.1;
    /// Of the division model about (width / 2, height / 2), in image widths.
    double radialCoefficient = 0;
    /// Views are between 1 / `gainRange` and `gainRange` times as bright as the ground.
    double gainRange = 1;
    /// The later half of the views are taken from this many times as high up.
    double laterHeight = 1;
    /// If not 0, every third view is turned upright and has this many times as many pixels a side.
    double uprightScale = 0;
    /// Pixels of a view across one pixel of the ground's picture.
    double magnification = 1;
    /// In red, green and blue; it is stretched over the ground. Without one, the ground is a
    /// collage of photographs that nowhere repeats itself.
    tic_colour_image photograph{};
    unsigned int seed = 1;
};

struct SurveyView {
    std::string path;
    tnl_vector_3 position;
    /// From positions to undistorted pixels.
    tnl_matrix_3x4 camera;
    int width = 0;
    int height = 0;
    double gain = 1;
};

struct Survey {
    // The middle of the ground, with its height above the ellipsoid.
    static constexpr double kLatitude = 46.5;
    static constexpr double kLongitude = -92.25;
    static constexpr double kAltitude = 200;
    static constexpr double kFlyingHeight = 60;

    std::vector<SurveyView> views;
    double focalLength = 0;  ///< In pixels.
    /// Red, green and blue, with north up.
    tic_colour_image ground;
    double metresPerGroundPixel = 0;

    std::vector<std::string> paths() const;
    /// The position of a pixel of `ground`, and the pixel at a place.
    tnl_vector_3 positionOf(const tnl_vector_2& pixel) const;
    tnl_vector_2 groundPixelAt(double latitude, double longitude) const;
};

/// Latitude, longitude and altitude.
tnl_vector_3 placeOf(const tnl_vector_3& position);

/// Writes "view_000.jpg" and so on into `folder`, which is created. Needs exiftool.
Survey renderSurvey(const std::string& folder, const SurveyOptions& options = {});

/// How well GeoTIFF tiles show the survey's ground.
struct MosaicScore {
    /// Of the brightness of their opaque pixels with that of the ground at the same places.
    double correlation = 0;
    /// The largest displacement of a patch of the ground, in its pixels.
    double worstShift = 0;
    /// The share of their pixels that is opaque, and the number of transparent ones enclosed.
    double coverage = 0;
    int holes = 0;
};

/// Reads the files with GDAL.
MosaicScore scoreMosaic(const Survey& survey, const std::vector<std::string>& tiles);

}  // namespace quarnel::test
