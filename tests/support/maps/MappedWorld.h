/*
 * Models a small world with known answers, for tests that match camera pictures against a map. One
 * `GroundPicture` gives the grey level at each place, and both `PaintedMap` and
 * `WorldCamera::photograph` sample it, so map and picture agree by construction. `HillTerrain`
 * gives the heights and converts between metres and coordinates for both. `WorldCamera::metadata`
 * describes the camera in the library's terms, so that a result can be checked against the pose
 * that made the picture.
 */
#pragma once

#include <Eigen/Geometry>
#include <cmath>
#include <functional>
#include <numbers>

#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/DigitalElevationModel.h"
#include "quarnel/gis/maps/MapClient.h"
#include "tests/support/frames/Frames.h"

// A patch of ground with a hill, its map, and cameras over it that owe nothing to the library's.
// Positions are metres north, east and down from sea level at the patch's origin.
namespace quarnel::test {

inline constexpr double kDegree = std::numbers::pi / 180;

/// The grey level of the ground.
using GroundPicture = std::function<double(double north, double east)>;

/// North up, centred on the origin, and mid-grey beyond its edges.
inline GroundPicture groundPhotograph(const tic_grey_image& photo, double metresPerPixel) {
    return [=](double north, double east) {
        // Rows run southwards, so north is subtracted. With a photo of 100 by 100 at 2 m a pixel,
        // the point 20 m north and 20 m east lies at x = 10 + 50 = 60 and y = 50 - 10 = 40.
        const double x = east / metresPerPixel + photo.width() / 2;
        const double y = photo.height() / 2 - north / metresPerPixel;
        // Interpolation also reads the next column and row, hence the 1: in a photo 100 wide, x
        // stays below 99 and the last column read is 99.
        if (x < 0 || y < 0 || x >= photo.width() - 1 || y >= photo.height() - 1) return 128.0;
        const int i = static_cast<int>(x), j = static_cast<int>(y);
        const auto along = [&](int row) {
            return std::lerp(photo(i, row), photo(i + 1, row), x - i);
        };
        // Bilinear: first along the two rows, then between them.
        return std::lerp(along(j), along(j + 1), y - j);
    };
}

struct HillTerrain : gis::DigitalElevationModel {
    double heightAt(double north, double east) const {
        // A bell-shaped hill with its top 30 m north and 50 m west of the origin. With a base of
        // 100 and a hill of 40 the top is at 140 m, and 173 m away from it the ground is down to
        // about 115 m.
        return base + hill * std::exp(-(std::pow(north - 30, 2) + std::pow(east + 50, 2)) / 3e4);
    }

    gis::GeoCoordinate coordinateOf(const tnl_vector_3& at) const {
        return {origin.getLatitude() + at.x() / metresNorth,
                origin.getLongitude() + at.y() / metresEast, -at.z()};
    }

    tnl_vector_3 positionOf(const gis::GeoCoordinate& at) const {
        return {(at.getLatitude() - origin.getLatitude()) * metresNorth,
                std::remainder(at.getLongitude() - origin.getLongitude(), 360) * metresEast,
                -at.getAltitude()};
    }

    HillTerrain* clone() const override { return new HillTerrain(*this); }
    bool initialize(const std::string&, double) override { return true; }
    bool getElevation(double& elevation, double latitude, double longitude, bool) override {
        const tnl_vector_3 at = positionOf({latitude, longitude});
        elevation = heightAt(at.x(), at.y());
        return true;
    }
    bool getElevations(std::vector<short>&, unsigned int&, double&, double&, gis::GeoCoordinate&,
                       const gis::GeoCoordinate&, bool) override {
        return false;
    }

    /// A degree of WGS 84 at latitude 45.
    static constexpr double metresNorth = 111'131.78, metresEast = 78'846.84;
    gis::GeoCoordinate origin{45, 7};
    double base = 100;
    double hill = 0;
};

/// Paints its tiles on request.
struct PaintedMap : gis::MapClient {
    // Keeps a reference, so the terrain must outlive the map, and later changes to it show in the
    // tiles.
    explicit PaintedMap(const HillTerrain& ground) : terrain(ground) {}
    // Done here because virtual calls no longer reach this class's overrides once its destructor
    // has finished.
    ~PaintedMap() override { reset(); }

    bool isInitialized() const override { return ready; }

    StatusEnum getMapTile(Image* image, const gis::TileTag& tile, bool greyscale) override {
        // Counted before the check below, so failed requests count too.
        ++requests;
        if (!picture) return FAILURE;
        double north = 0, south = 0, west = 0, east = 0;
        getTileBounds(north, south, west, east, tile);
        // The north-west corner, and then the step for one pixel. `step.x()` is negative because
        // rows go south: a tile of 256 pixels over 512 m steps by -2 m, and its first row is
        // sampled 1 m south of the edge, at the pixel's centre.
        const tnl_vector_3 first = terrain.positionOf({north, west});
        const tnl_vector_3 step = (terrain.positionOf({south, east}) - first) / getTileSize();
        const GreyFrame grey(Size(getTileSize(), getTileSize()), [&](int x, int y) {
            return picture(first.x() + (y + 0.5) * step.x(), first.y() + (x + 0.5) * step.y());
        });
        return grey.convert(*image, greyscale ? Image::GREYSCALE : Image::RGBA32) ? SUCCESS
                                                                                  : FAILURE;
    }

    gis::MapRequest* createRequest(Image*, const gis::TileTag&) override { return nullptr; }
    gis::MapRequest* createRequest(Image*, const Size&, const UTMBounds&) override {
        return nullptr;
    }
    gis::MapRequest* createRequest(Image*, double&, const GeoBounds&) override { return nullptr; }

    const HillTerrain& terrain;
    GroundPicture picture;  ///< Without one, every request fails.
    bool ready = true;
    int requests = 0;
};

/// A pinhole with square pixels. Angles are in degrees.
struct WorldCamera {
    /// From forward, right and down to the world's axes.
    Eigen::Matrix3d attitude() const {
        // Forward is the first axis and down the third, so a negative elevation looks down: at
        // azimuth 0 and elevation -60, forward becomes 0.5 north and 0.87 down.
        return (Eigen::AngleAxisd(azimuth * kDegree, tnl_vector_3::UnitZ()) *
                Eigen::AngleAxisd(elevation * kDegree, tnl_vector_3::UnitY()) *
                Eigen::AngleAxisd(roll * kDegree, tnl_vector_3::UnitX()))
            .toRotationMatrix();
    }

    tnl_vector_2 centre() const { return {size.getWidth() / 2.0, size.getHeight() / 2.0}; }
    // In pixels, from half the width: 640 pixels over 20 degrees give 320 / tan(10°), about 1815.
    double focalLength() const { return centre().x() / std::tan(fieldOfView * kDegree / 2); }

    /// Stands so that the boresight reaches the origin's base after `range` metres.
    void aimAtOrigin(const HillTerrain& terrain, double range) {
        // Uses the angles as they are now, so set them first. At elevation -60 and a range of 1000
        // m the camera stands 866 m above the base and 500 m back. The hill does not count, so it
        // may rise into the line of sight.
        position = tnl_vector_3(0, 0, -terrain.base) - range * attitude().col(0);
    }

    tnl_vector_2 project(const tnl_vector_3& point) const {
        // The transpose of a rotation is its inverse. The point must lie in front of the camera:
        // behind it the image comes out mirrored, and at depth 0 the division fails.
        const tnl_vector_3 seen = attitude().transpose() * (point - position);
        return centre() + focalLength() * seen.tail<2>() / seen.x();
    }

    /// For slopes that are gentler than the ray.
    tnl_vector_3 groundAt(const HillTerrain& terrain, const tnl_vector_2& pixel) const {
        const tnl_vector_2 offset = pixel - centre();
        const tnl_vector_3 ray = attitude() * tnl_vector_3(focalLength(), offset.x(), offset.y());
        tnl_vector_3 point = position;
        // Each round measures the height above the ground straight below and moves along the ray
        // until it has dropped by that much. From 500 m over flat ground the first step lands and
        // the second round finds 0. The ray must point downwards, or the steps lead away from the
        // ground.
        for (double above = HUGE_VAL; std::abs(above) > 0.01; point += ray * above / ray.z()) {
            above = -point.z() - terrain.heightAt(point.x(), point.y());
        }
        return point;
    }

    GreyFrame photograph(const HillTerrain& terrain, const GroundPicture& picture) const {
        return GreyFrame(size, [&](int x, int y) {
            // Samples the centre of the pixel, as `PaintedMap` does.
            const tnl_vector_3 ground = groundAt(terrain, {x + 0.5, y + 0.5});
            return picture(ground.x(), ground.y());
        });
    }

    gis::CameraMetadata metadata(const HillTerrain& terrain) const {
        gis::CameraMetadata camera;
        camera.setCameraLocation(terrain.coordinateOf(position));
        camera.setCameraAzimuthAngle(azimuth);
        camera.setCameraElevationAngle(elevation);
        camera.setCameraRollAngle(roll);
        camera.setFOVHorizontal(fieldOfView);
        // Follows from the focal length rather than from the ratio of the sides: 640 by 360 at 20
        // degrees gives about 11.33, where plain scaling would give 11.25.
        camera.setFOVVertical(2 * std::atan(centre().y() / focalLength()) / kDegree);
        return camera;
    }

    double azimuth = 30, elevation = -60, roll = 0, fieldOfView = 20;
    Size size{640, 360};
    // At sea level and so below the default base of 100 m; call `aimAtOrigin` or set a position
    // before taking pictures.
    tnl_vector_3 position = tnl_vector_3::Zero();
};

}  // namespace quarnel::test
