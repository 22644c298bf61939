/*
 * Simulates a camera that looks straight down while circling over made-up farmland. describeFlight
 * computes the pose for a moment, and paintGround fills the image for a given footprint by asking
 * colourAt about the ground under each pixel. Colours depend on nothing but the ground position,
 * so a field or tree looks the same in each frame and a tracker can follow it.
 */
#include "Scene.h"

#include <quarnel/gis/Geodesy.h>

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>

using namespace quarnel;
using gis::FourCorners;
using gis::Geodesy;

namespace {

// The centre of the circle, on a polder: the ground there really is at sea level.
constexpr double kLatitude = 52.53;
constexpr double kLongitude = 5.62;

constexpr unsigned long long kStartMicroseconds = 1'717'243'200'000'000;  // 2024-06-01 12:00 UTC
constexpr double kAltitude = 1500;                                        // metres
constexpr double kRadius = 900;                                           // metres
constexpr double kSpeed = 60;                                             // metres a second
constexpr double kFieldOfView = 30;                                       // degrees across

struct Colour {
    int red, green, blue;
};

/// Metres east (x) and north (y) of the circle's centre.
Point<double> onGround(const FourCorners& footprint, FourCorners::PositionEnum corner) {
    gis::GeoCoordinate place;
    footprint.getLocation(place, corner);
    // Uses the degree lengths at the centre's latitude, as describeFlight does, so that the two
    // conversions agree.
    return {(place.getLongitude() - kLongitude) * Geodesy::getLongitudeDegreeLength(kLatitude),
            (place.getLatitude() - kLatitude) * Geodesy::getLatitudeDegreeLength(kLatitude)};
}

/// Four in ten squares of a fine grid hold a tree, somewhere inside. They give a tracker corners.
bool isUnderTree(const Point<double>& ground) {
    constexpr double kSquare = 32, kLeastRadius = 3, kLargestRadius = 7;
    const double column = std::floor(ground.getX() / kSquare);
    const double row = std::floor(ground.getY() / kSquare);
    const std::uint32_t square = std::lround(column * 7919 + row * 104729);
    // Seeded by the square alone, so a tree stays put from frame to frame. The draws below must
    // keep their order, or the whole pattern changes.
    std::minstd_rand random(square * (square ^ 0x9E3779B9u));
    const auto between = [&](double low, double high) {
        return low + (high - low) * random() / random.max();
    };
    if (between(0, 1) > 0.4) return false;
    // The tree's centre lies between 7 and 25 m into the 32 m square, so even the largest tree
    // stays inside it and testing one square is enough.
    const double x = column * kSquare + between(kLargestRadius, kSquare - kLargestRadius);
    const double y = row * kSquare + between(kLargestRadius, kSquare - kLargestRadius);
    const double east = ground.getX() - x, north = ground.getY() - y;
    const double radius = between(kLeastRadius, kLargestRadius);
    return east * east + north * north < radius * radius;
}

/// A patchwork of ploughed fields between tracks, dotted with trees.
Colour colourAt(const Point<double>& ground) {
    constexpr Colour kCrops[] = {{86, 125, 60}, {112, 146, 72}, {190, 172, 98}, {134, 104, 74},
                                 {64, 102, 58}, {206, 190, 84}, {150, 160, 104}};
    constexpr Colour kTrack = {196, 190, 176};
    constexpr Colour kTree = {24, 52, 30};
    constexpr double kFieldWidth = 130, kFieldLength = 90, kTrackWidth = 4, kFurrowSpacing = 7;

    // Rounds down rather than towards zero: at -10 m the column is -1 and x is 120, so the pattern
    // runs on unbroken past the origin.
    const double column = std::floor(ground.getX() / kFieldWidth);
    const double row = std::floor(ground.getY() / kFieldLength);
    const double x = ground.getX() - column * kFieldWidth;
    const double y = ground.getY() - row * kFieldLength;
    if (x < kTrackWidth || y < kTrackWidth) return kTrack;
    if (isUnderTree(ground)) return kTree;

    const std::uint32_t field = std::lround(column * 7919 + row * 104729);
    // The shift applies to the product and keeps its upper 20 bits, which choose both the furrows'
    // direction and the crop.
    const std::uint32_t lot = field * (field ^ 0x9E3779B9u) >> 12;
    const double acrossFurrows = lot % 2 ? x : y;
    // Swings between -7 and 7. Crop channels run from 58 to 206, so the sums below stay within 51
    // to 213 and need no clamping.
    const int shade =
        std::lround(7 * std::sin(2 * std::numbers::pi * acrossFurrows / kFurrowSpacing));
    const Colour crop = kCrops[lot % std::size(kCrops)];
    return {crop.red + shade, crop.green + shade, crop.blue + shade};
}

}  // namespace

void describeFlight(misb::UASDatalinkMetadata& datalink, double seconds, double aspectRatio) {
    // Arc length over radius: 15 seconds make 900 m, or 1 radian.
    const double bearing = kSpeed * seconds / kRadius;  // radians, clockwise from north
    const double north = kRadius * std::cos(bearing);
    const double east = kRadius * std::sin(bearing);

    datalink.clear();
    datalink.setUNIXTimestamp(kStartMicroseconds + std::llround(seconds * 1e6));
    datalink.setMissionID("Synthetic flight");
    datalink.setSensorLatitude(kLatitude + north / Geodesy::getLatitudeDegreeLength(kLatitude));
    datalink.setSensorLongitude(kLongitude + east / Geodesy::getLongitudeDegreeLength(kLatitude));
    datalink.setSensorTrueAltitude(kAltitude);
    // The course is the tangent, a quarter turn clockwise from the bearing: due north of the
    // centre, the heading is 90 degrees.
    datalink.setPlatformHeadingAngle(std::fmod(bearing * 180 / std::numbers::pi + 90, 360));
    datalink.setPlatformPitchAngle(0);
    datalink.setPlatformRollAngle(0);
    datalink.setSensorRelativeAzimuthAngle(0);
    // Straight down with a level platform, which paintGround relies on.
    datalink.setSensorRelativeElevationAngle(-90);
    datalink.setSensorRelativeRollAngle(0);
    datalink.setSensorHorizontalFieldOfView(kFieldOfView);
    datalink.setSensorVerticalFieldOfView(FourCorners::getVerticalFoV(kFieldOfView, aspectRatio));
}

// Seen from straight above, level ground maps to the image without perspective.
void paintGround(Image& image, const FourCorners& footprint) {
    // Three corners are enough, since the footprint is taken for a parallelogram.
    const Point<double> origin = onGround(footprint, FourCorners::UPPER_LEFT);
    const Point<double> across = onGround(footprint, FourCorners::UPPER_RIGHT) - origin;
    const Point<double> down = onGround(footprint, FourCorners::LOWER_LEFT) - origin;
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        // The half aims at the middle of the pixel instead of its edge.
        const Point<double> rowStart = origin + down * ((y + 0.5) / image.getHeight());
        for (unsigned int x = 0; x < image.getWidth(); ++x) {
            const Colour colour = colourAt(rowStart + across * ((x + 0.5) / image.getWidth()));
            image.setRGB(x, y, colour.red, colour.green, colour.blue);
        }
    }
}
