/*
 * Checks the tile arithmetic of the map client: tile bounds against PROJ, the choice of levels,
 * the sets of tiles that cover an area, image sizes, reference system codes and elevation grids.
 * Rows and columns count from the equator and the prime meridian, with rows growing northwards,
 * and normalized Mercator coordinates run from -1 to 1. The fixture is itself a client, so tests
 * call its methods directly, and a tile size or datum set in one test is gone in the next.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "quarnel/gis/Geodesy.h"
#include "quarnel/gis/SRTM.h"
#include "quarnel/gis/maps/GoogleMapsClient.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::gis {
namespace {

using testing::ElementsAre;

struct Geometry : testing::Test, GoogleMapsClient {
    std::vector<TileTag> tiles;
    int columns = 0;
};

TEST_F(Geometry, TilesLieWherePROJPutsThem) {
    test::Mutator random(5);
    std::ostringstream corners;
    corners.precision(17);
    for (unsigned int level = 1; level <= TileTag::MAXIMUM_LEVEL; ++level) {
        // A level has 2 * half tiles across, numbered from -half to half - 1. The two fixed tiles
        // are the north-west and south-east corners of the world.
        const int half = 1 << (level - 1);
        const auto any = [&] { return static_cast<int>(random.below(2 * half)) - half; };
        for (const auto& [row, column] :
             {std::pair(half - 1, -half), {-half, half - 1}, {any(), any()}, {any(), any()}}) {
            tiles.emplace_back(row, column, level);
            // The steps give the south-west corner, the middle and the north-east corner. The
            // middle is taken in Mercator, so it is not the mean of the two latitudes.
            for (const double step : {0.0, 0.5, 1.0}) {
                corners << (column + step) / half << ' ' << (row + step) / half << '\n';
            }
        }
    }
    std::istringstream expected(
        test::runPython("tests/core/src/gis/maps/reference.py", {"degrees"}, corners.str()));
    for (const TileTag& tile : tiles) {
        EXPECT_TRUE(isValidTile(tile));
        double north, south, west, east, reference;
        getTileBounds(north, south, west, east, tile);
        const GeoCoordinate center = getCenter(tile);
        // Has to follow the order of the reference: longitude before latitude, and the three steps
        // from south-west to north-east.
        for (const double ours :
             {west, south, center.getLongitude(), center.getLatitude(), east, north}) {
            ASSERT_TRUE(expected >> reference);
            EXPECT_NEAR(ours, reference, 1e-9);
        }
    }
}

TEST_F(Geometry, TagsAndTileSizes) {
    EXPECT_EQ(TileTag(0, 0, 30).getLevel(), 21u);
    EXPECT_TRUE(TileTag().isValid());
    // A tag's own check is wider than the client's: row -3 passes at level 2, whereas the client
    // allows only -1 and 0 at level 1, so row 1 fails there.
    EXPECT_TRUE(TileTag(-3, 2, 2).isValid());
    EXPECT_FALSE(TileTag(4, 0, 2).isValid());
    // INT_MIN has no positive counterpart in an int, so a check that negates it would overflow.
    EXPECT_FALSE(TileTag(0, INT_MIN, 2).isValid());
    EXPECT_FALSE(isValidTile({1, 0, 1}));
    EXPECT_FALSE(isValidTile({}));
    // The row decides first and then the column; the higher level on the left makes no difference.
    EXPECT_TRUE(TileTag(-1, 5, 9) < TileTag(0, -5, 3));
    EXPECT_TRUE(TileTag(0, -5, 9) < TileTag(0, 0, 3));

    EXPECT_FALSE(setTileSize(577));
    EXPECT_FALSE(setTileSize(255));
    EXPECT_TRUE(setTileSize(576));
    EXPECT_TRUE(setTileSize(512));
    // With tiles of 512 pixels, tile 0 of level 2 reaches from 0 to 180 degrees. With four tiles
    // across it would end at 90 and have its centre at 45.
    EXPECT_DOUBLE_EQ(getCenter(TileTag(0, 0, 2)).getLongitude(), 90);
}

TEST_F(Geometry, ProjectsUpToTheEdgeOfTheWorld) {
    EXPECT_NEAR(latitudeToNormalizedMercator(85), 0.99672, 1e-5);
    // Web Mercator ends near 85.05 degrees, and latitudes beyond that are held at the edge.
    EXPECT_EQ(latitudeToNormalizedMercator(86), 1);
    EXPECT_EQ(latitudeToNormalizedMercator(-90), -1);
    EXPECT_NEAR(latitudeToPixels(85, 2), 0.99672 * 360, 1e-2);
    EXPECT_NEAR(pixelsToLatitude(latitudeToPixels(-33, 7), 7), -33, 1e-12);
    computeCoveringTileSet(tiles, columns, GeoBounds({89, 1}, {80, 2}), 3u);
    // Latitude 80 lies at about 0.775, and 0.775 * 4 = 3.1 falls in row 3. Latitude 89 is held at
    // 1, which must count as row 3 too, because row 4 doesn't exist.
    EXPECT_THAT(tiles, ElementsAre(TileTag(3, 0, 3)));
}

TEST_F(Geometry, CoversFromTheNorthWest) {
    for (const auto& [edge, width] : {std::pair(0.999, 2), {1.0, 4}, {1e300, 2'000'000'001}}) {
        computeCoveringTileSet(tiles, columns, edge, -edge, -edge, edge, 1u);
        // Tiles are listed row by row from the north, each row from west to east. Edges beyond the
        // world add no tiles, although the column count does grow with them.
        EXPECT_THAT(tiles, ElementsAre(TileTag(0, -1, 1), TileTag(0, 0, 1), TileTag(-1, -1, 1),
                                       TileTag(-1, 0, 1)));
        EXPECT_EQ(columns, width);
    }
    computeCoveringTileSet(tiles, columns, -1, -1, 1, 1, 21u);
    EXPECT_TRUE(tiles.empty());
}

TEST_F(Geometry, CoversAcrossTheAntimeridian) {
    const GeoBounds fiji({1, 179}, {-1, -179});
    computeCoveringTileSet(tiles, columns, fiji, 3u);
    // Tiles are 45 degrees wide at level 3. Column 3 ends at 180 and column -4 begins there, so
    // the western one comes first.
    EXPECT_THAT(tiles, ElementsAre(TileTag(0, 3, 3), TileTag(0, -4, 3), TileTag(-1, 3, 3),
                                   TileTag(-1, -4, 3)));
    EXPECT_EQ(columns, 2);
    const GeoBounds elsewhere({1, 9}, {-1, 11});
    for (const GeoBounds& bounds : {fiji, elsewhere}) {
        computeCoveringTileSet(tiles, columns, bounds, Size(200, 200));
        // Both areas are 2 degrees wide, about 364 pixels at level 8 but only 182 at level 7, too
        // few for 200. Taking the Fiji width as 358 degrees would give a much lower level.
        EXPECT_EQ(tiles.at(0).getLevel(), 8u);
    }
}

TEST_F(Geometry, PicksLevels) {
    EXPECT_EQ(calculateLevel(1.0, 0), 17u);
    EXPECT_NEAR(calculateResolution(17, 0), 1.1943, 1e-4);
    EXPECT_EQ(calculateLevel(1e9, 0), 0u);
    EXPECT_EQ(calculateLevel(1e-9, 0), 21u);

    // A pixel of level 10 has 153 m at the equator and 77 m at 60 degrees.
    computeCoveringTileSet(tiles, columns, GeoBounds({70, 1}, {60, 1.1}), 70.0);
    EXPECT_EQ(tiles.at(0).getLevel(), 10u);
    computeCoveringTileSet(tiles, columns, GeoBounds({60, 1}, {-1, 1.1}), 70.0);
    // This area reaches the equator, where level 10 is too coarse at 153 m, so the next level with
    // about 76 m is taken.
    EXPECT_EQ(tiles.at(0).getLevel(), 11u);
    // One degree is 182 pixels at level 8.
    computeCoveringTileSet(tiles, columns, GeoBounds({1, 0}, {0, 1}), Size(100, 100));
    // Level 7 would give only 91 pixels, fewer than the 100 asked for.
    EXPECT_EQ(tiles.at(0).getLevel(), 8u);
    computeCoveringTileSet(tiles, columns, 0.1, 0.1, 0.2, 0.2, 1.0 / 1024);
    // Here the resolution is in normalized units. Level 3 has 2048 pixels over a width of 2, which
    // is 1/1024 for each.
    EXPECT_EQ(tiles.at(0).getLevel(), 3u);
}

TEST_F(Geometry, FitsAMapToTheLargestImage) {
    // At 10 metres per pixel the first map would need 1000 pixels, so the resolution grows to
    // 10000 / 640 = 15.625. The last one fits as it is, and 100.4 by 50.6 is rounded to the
    // nearest pixel.
    const std::tuple<double, double, Size, double> cases[] = {{10000, 5000, {640, 320}, 15.625},
                                                              {8000, 12800, {400, 640}, 20},
                                                              {1004, 506, {100, 51}, 10}};
    for (const auto& [width, height, expectedSize, expectedResolution] : cases) {
        Size size;
        // Goes in as the wanted resolution and comes out as the one used, so each case starts
        // afresh.
        double resolution = 10;
        ASSERT_TRUE(MapClient::calculateImageSize(size, resolution, width, height));
        EXPECT_EQ(size, expectedSize);
        EXPECT_EQ(resolution, expectedResolution);
    }
}

TEST_F(Geometry, NamesReferenceSystems) {
    // UTM codes are a base plus the zone, such as 32700 + 7 for the south. Plain datums ignore the
    // zone, and an empty string stands for a refusal.
    const std::tuple<DatumEnum, long, char, std::string> cases[] = {
        {WGS72, 1, 'N', "EPSG:4322"},
        {OSGB36, 1, 'N', "EPSG:4277"},
        {WGS84_UTM, 7, 'S', "EPSG:32707"},
        {WGS84_UTM, 61, 'N', ""},
        {NAD83_UTM, 10, 'N', "EPSG:26910"},
        {NAD83_UTM, 1, 'N', ""},
        {NAD83_UTM, 10, 'S', ""}};
    std::string code;
    for (const auto& [datum, zone, hemisphere, expected] : cases) {
        setDatum(datum);
        const UTMCoordinate corner(zone, hemisphere, 5e5, 5e6);
        EXPECT_EQ(getEPSGCode(code, &corner) ? code : "", expected);
    }
    // The datum is still the UTM one from the last case, and without a corner there is no zone to
    // build a code from.
    EXPECT_FALSE(getEPSGCode(code));
}

TEST_F(Geometry, SamplesHeightsFromEdgeToEdge) {
    struct Slope : SRTM {
        using SRTM::getElevation;
        // A linear slope has heights that can be worked out by hand. Returning 0 without
        // interpolation makes the checks fail if the grid doesn't ask for it.
        double getElevation(double latitude, double longitude, bool interpolate) override {
            return interpolate ? 100 * latitude + longitude : 0;
        }
    } slope;
    const TileTag tile(2, -3, 4);
    double north, south, west, east;
    getTileBounds(north, south, west, east, tile);
    Matrix<float> grid;
    computeElevationGrid(grid, tile, slope);
    EXPECT_FLOAT_EQ(grid(0, 0), 100 * north + west);
    EXPECT_FLOAT_EQ(grid(15, 0), 100 * south + west);
    EXPECT_FLOAT_EQ(grid(0, 15), 100 * north + east);
    // Index 5 of 15 is a third of the way. The rows run evenly in Mercator from 3/8 down to 2/8,
    // giving 1/3, and the columns from -67.5 to -45 degrees, giving -60.
    EXPECT_FLOAT_EQ(grid(5, 5), 100 * normalizedMercatorToLatitude(1.0 / 3) - 60);
}

}  // namespace
}  // namespace quarnel::gis
