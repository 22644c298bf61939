/*
 * Renders a painted world through ImageSynthesizer and checks the pictures by their pixels. The
 * Synthesizer fixture ties one terrain to the map, the geodesy and the camera, so a test changes
 * the scene by altering those members and rendering again. expectMarkersInPlace() checks both
 * directions, from ground to pixel in the image and back through imageToGround(), which works on
 * the view last synthesized. The last test drives TerrainMesh directly, with a matrix simple
 * enough to work out by hand.
 */
#include "quarnel/vision/ImageSynthesizer.h"

#include <gtest/gtest.h>

#include <sstream>

#include "core/src/vision/georegistration/synthesis/TerrainMesh.h"
#include "quarnel/base/Logger.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/maps/MappedWorld.h"

namespace quarnel::vision {
namespace {

using enum ImageSynthesizer::ResultEnum;

constexpr double kMarkerSpacing = 60;

/// Bright discs on a dark ground, which is never black.
double markers(double north, double east) {
    // The remainder is the signed offset from the nearest multiple of 60, between -30 and 30, so a
    // disc of radius 4 surrounds each grid point: 57 gives -3, inside it.
    const double x = std::remainder(north, kMarkerSpacing),
                 y = std::remainder(east, kMarkerSpacing);
    return x * x + y * y < 16 ? 250 : 50;
}

int greyAt(const Image& image, int x, int y) {
    unsigned char red = 0, green = 0, blue = 0;
    image.getRGB(x, y, red, green, blue);
    return green;
}

int blackPixels(const Image& image) {
    int count = 0;
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        for (unsigned int x = 0; x < image.getWidth(); ++x) count += greyAt(image, x, y) == 0;
    }
    return count;
}

struct Synthesizer : testing::Test {
    Synthesizer() {
        map.picture = markers;
        geodesy.initialize("", &terrain);
        camera.size = {321, 240};
        camera.aimAtOrigin(terrain, 1000);
        EXPECT_TRUE(synthesizer.initialize(&map, &geodesy));
    }

    auto render() { return synthesizer.synthesize(image, camera.size, camera.metadata(terrain)); }

    /// Each marker in view is drawn where the camera sees it, and located where it lies.
    void expectMarkersInPlace() {
        constexpr int kReach = 12;
        int seen = 0;
        for (int i = 0; i < 81; ++i) {
            const double north = (i / 9 - 4) * kMarkerSpacing, east = (i % 9 - 4) * kMarkerSpacing;
            const tnl_vector_3 marker(north, east, -terrain.heightAt(north, east));
            const tnl_vector_2 pixel = camera.project(marker);
            // Skips a marker whose window would leave the image. With a centre of 160.5, x must
            // stay between 13 and 308, so the loops read columns 1 to 320 of 321.
            if (((pixel - camera.centre()).cwiseAbs() - camera.centre()).maxCoeff() > -kReach - 1) {
                continue;
            }
            // The third component counts the bright pixels, and hnormalized() divides by it to
            // give their centroid. With no bright pixel this is 0 / 0, and the comparison with NaN
            // fails the test.
            tnl_vector_3 sum = tnl_vector_3::Zero();
            for (int y = pixel.y() - kReach; y <= pixel.y() + kReach; ++y) {
                for (int x = pixel.x() - kReach; x <= pixel.x() + kReach; ++x) {
                    if (greyAt(image, x, y) > 150) sum += tnl_vector_3(x + 0.5, y + 0.5, 1);
                }
            }
            EXPECT_LT((sum.hnormalized() - pixel).norm(), 2) << north << ' ' << east;
            gis::GeoCoordinate ground;
            ASSERT_TRUE(synthesizer.imageToGround(ground, Point<double>(pixel.x(), pixel.y())));
            EXPECT_LT((terrain.positionOf(ground) - marker).norm(), 0.5);
            ++seen;
        }
        EXPECT_GT(seen, 15);
        EXPECT_EQ(blackPixels(image), 0);
    }

    // Declared before the map, which is constructed from it.
    test::HillTerrain terrain;
    test::PaintedMap map{terrain};
    gis::Geodesy geodesy;
    test::WorldCamera camera;
    ImageSynthesizer synthesizer;
    Image image;
    gis::GeoCoordinate anywhere;
};

TEST_F(Synthesizer, DrawsMarkersWhereTheCameraSeesThem) {
    // At 179.9995 degrees the meridian of 180 is at most 56 m east of the origin, so the markers
    // from 60 eastwards lie across it.
    const struct {
        const char* name;
        double hill, longitude, roll;
        bool grey;
    } cases[] = {{"level", 0, 7, 0, true},
                 {"hill", 70, 7, 25, true},
                 {"antimeridian", 70, 179.9995, 0, true},
                 {"colour, from tiles with alpha", 0, -100, -90, false}};
    for (const auto& scene : cases) {
        SCOPED_TRACE(scene.name);
        terrain.hill = scene.hill;
        terrain.origin.setLongitude(scene.longitude);
        camera.roll = scene.roll;
        synthesizer.reset();
        synthesizer.setGrayScale(scene.grey);
        ASSERT_EQ(render(), SUCCESS);
        EXPECT_EQ(image.getColorSpace(), scene.grey ? Image::GREYSCALE : Image::RGB24);
        expectMarkersInPlace();
    }
}

TEST_F(Synthesizer, LocatesGroundAboveTheGeoidWhateverTheCamerasDatum) {
    geodesy.initialize(gis::kGeoidFolder, &terrain);
    gis::CameraMetadata metadata = camera.metadata(terrain);
    const gis::GeoCoordinate location = terrain.coordinateOf(camera.position);
    // The camera stays in one place while its height is restated in each datum, so the same ground
    // point must come out. The camera is aimed at the origin, and z points down, hence
    // -terrain.base.
    for (const auto datum : {gis::Geodesy::GEOID, gis::Geodesy::ELLIPSOID, gis::Geodesy::AGL}) {
        metadata.setCameraLocation(geodesy.convertHeight(location, gis::Geodesy::GEOID, datum));
        metadata.setSensorVerticalDatum(datum);
        ASSERT_EQ(synthesizer.synthesize(image, camera.size, metadata), SUCCESS);
        gis::GeoCoordinate ground;
        ASSERT_TRUE(synthesizer.imageToGround(ground, Point<double>(160.5, 120)));
        EXPECT_LT((terrain.positionOf(ground) - tnl_vector_3(0, 0, -terrain.base)).norm(), 0.5)
            << datum;
    }
}

TEST_F(Synthesizer, KeepsOnlyTheTilesOfTheLastView) {
    const auto fetched = [&] {
        map.requests = 0;
        EXPECT_EQ(render(), SUCCESS);
        return map.requests;
    };
    // The switch to grey reuses the tiles of the first view, and a sideways move fetches just the
    // part that is new. Moving back fetches again, since the tiles left behind were dropped.
    // Returning to colour fetches the full count, as for a first view.
    const int all = fetched();
    synthesizer.setGrayScale(true);
    EXPECT_EQ(fetched(), 0);
    camera.position.y() += 150;
    const int some = fetched();
    EXPECT_TRUE(some > 0);
    EXPECT_TRUE(some < all);
    camera.position.y() -= 150;
    EXPECT_GT(fetched(), 0);
    synthesizer.setGrayScale(false);
    EXPECT_EQ(fetched(), all);
}

TEST_F(Synthesizer, NarrowsAViewThatReachesTheHorizon) {
    camera.size = {64, 64};
    camera.elevation = -9;
    EXPECT_EQ(render(), FOOTPRINT_ERROR);
    gis::CameraMetadata metadata = camera.metadata(terrain);
    // This overload writes the narrowed field of view back to the metadata. A view of 8 degrees
    // about an axis at -9 has its upper edge at -5; at -4, below, the axis itself is already above
    // that.
    ASSERT_EQ(synthesizer.synthesize(metadata, image, camera.size), SUCCESS);
    double vertical = 0;
    metadata.getFOVVertical(vertical);
    EXPECT_NEAR(vertical, 8, 0.1);

    camera.elevation = -4;
    metadata = camera.metadata(terrain);
    std::ostringstream log;
    Logger::setStream(&log);
    EXPECT_EQ(synthesizer.synthesize(metadata, image, camera.size), FOOTPRINT_ERROR);
    Logger::setStream(nullptr);
    EXPECT_NE(log.str().find("Failed to shrink FoV below horizon"), std::string::npos);
    EXPECT_FALSE(synthesizer.imageToGround(anywhere, Point<int>(32, 32)));
}

TEST_F(Synthesizer, ReportsWhatItLacks) {
    ImageSynthesizer other;
    EXPECT_FALSE(other.initialize(&map, nullptr));
    map.ready = false;
    EXPECT_FALSE(other.initialize(&map, &geodesy));
    EXPECT_EQ(other.synthesize(image, camera.size, camera.metadata(terrain)), NOT_READY);
    EXPECT_TRUE(synthesizer.initialize(nullptr, nullptr));
    EXPECT_EQ(synthesizer.synthesize(image, camera.size, gis::CameraMetadata()), NOT_READY);
    EXPECT_EQ(synthesizer.synthesize(image, Size(0, 9), camera.metadata(terrain)), IMAGE_ERROR);

    ASSERT_EQ(render(), SUCCESS);
    map.picture = nullptr;
    // Moves to ground whose tiles are not held, or the failing map might not be asked.
    camera.position.x() += 500;
    EXPECT_EQ(render(), MAP_ERROR);
    EXPECT_EQ(blackPixels(image), 0);

    geodesy.setDigitalElevationModel(nullptr);
    EXPECT_EQ(render(), NOT_READY);
    EXPECT_EQ(blackPixels(image), 321 * 240);
    EXPECT_FALSE(synthesizer.imageToGround(anywhere, Point<int>(1, 1)));
}

TEST_F(Synthesizer, LeavesNothingOfAnEarlierView) {
    ASSERT_EQ(render(), SUCCESS);
    map.setMaximumTileLevel(8);  // Every triangle then reaches too far beyond the image.
    ASSERT_EQ(render(), SUCCESS);
    EXPECT_EQ(blackPixels(image), 321 * 240);
}

TEST(TerrainMesh, PaintsNearGroundOverFarAndNoneFromBelow) {
    const auto flat = [](int grey) {
        return test::GreyFrame({4, 4}, [=](int, int) { return grey; });
    };
    const test::GreyFrame high = flat(200), low = flat(100), inverted = flat(30);
    Image output;
    output.setParameters({20, 20}, Image::GREYSCALE, Image::TOP_LEFT);
    output.clear();

    // Straight down from 10 m.
    TerrainMesh mesh(tnl_matrix_3x4{{10, 0, -10, 100}, {0, -10, -10, 100}, {0, 0, -1, 10}});
    const auto add = [&](const Image& texture, float height, double west, double east) {
        Matrix<float> elevations;
        elevations.setToZeros(2, 2);
        elevations.setValues(height);
        mesh.addTile(texture, elevations, {{west, 4}, {east, 4}, {west, -4}, {east, -4}});
    };
    // The matrix maps x to 10 + 10x / (10 - height), and y likewise with its sign turned. high
    // thus covers columns 2 to 10, low 6 to 14, and inverted, with west and east swapped so that
    // it faces down, 0 to 20.
    add(high, 5, -4, 0);
    add(low, 0, -4, 4);
    add(inverted, 6, 4, -4);
    mesh.paint(output);
    // Column 8 has both tiles and shows the nearer one, 12 has low without high, and 16 has just
    // the inverted tile, which stays unpainted although it is the highest.
    EXPECT_NEAR(greyAt(output, 8, 10), 200, 1);
    EXPECT_NEAR(greyAt(output, 12, 10), 100, 1);
    EXPECT_EQ(greyAt(output, 16, 10), 0);
}

}  // namespace
}  // namespace quarnel::vision
