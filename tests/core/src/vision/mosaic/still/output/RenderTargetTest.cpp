/*
 * Checks the three render targets by painting a plain mosaic into each and reading the files back
 * with GDAL or by following the links of the overlays. paint makes the calls in the order base
 * path, allocation, extent, tiles from left to right, finish. Most failures are provoked by
 * putting folders where files should go.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "core/src/vision/mosaic/still/targets/RenderTargetGeoTIFFs.h"
#include "core/src/vision/mosaic/still/targets/RenderTargetSimpleKML.h"
#include "core/src/vision/mosaic/still/targets/RenderTargetSuperKML.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;
using testing::HasSubstr;
using testing::Not;

/// As GDAL reads it.
std::string pixelOf(const std::string& path, int x, int y) {
    // GDAL prints one band per line; joined by spaces, a covered pixel reads "200 60 10 255 " with
    // a space at the end.
    std::string values =
        run({"gdallocationinfo", "-valonly", path, std::to_string(x), std::to_string(y)});
    std::ranges::replace(values, '\n', ' ');
    return values;
}

std::string follow(const std::string& kml) {
    return runPython("tests/core/src/vision/mosaic/still/output/follow_overlay.py", {kml});
}

/// Writes a brown mosaic, 0.001 degrees to the pixel, whose first `blank` columns are not covered.
bool paint(RenderTarget& target, const std::string& path, int width, int height, int blank = 1) {
    target.setBasePath(path);
    bool written = target.allocate(width, height, PixelFormat::Colour24) &&
                   target.setExtent(10, 10 - height * 0.001, 20 + width * 0.001, 20);
    for (int x = 0; x < width; x += kMacroTileSize) {
        // The tile is three rows taller than the mosaic, and the last one can be too wide: at
        // width 5000 it starts at 4096 and has 4096 columns where 904 are left. The target has to
        // cut off the rest.
        tic_colour_image tile(std::min(width, kMacroTileSize), height + 3);
        // The order is blue, green, red, so the files show 200 60 10.
        tile.fill(10, 60, 200);
        // This exact green marks pixels that no image covers; the targets give them alpha 0.
        if (x == 0) tile.view(0, 0, blank, height).fill(0, 128, 0);
        written &= target.writeTile(tile, x, 0);
    }
    return written && target.finish();
}

TEST(RenderTarget, GeoTiffTilesMeetAndAreReadByGdal) {
    const TemporaryDirectory folder;
    RenderTargetGeoTIFFs target;
    ASSERT_TRUE(paint(target, folder / "a/b", 5000, 70));
    const std::string info = run({"gdalinfo", folder / "a/b/Tile_01_00.tif"});
    EXPECT_THAT(info, HasSubstr("Size is 904, 70"));
    EXPECT_THAT(info, HasSubstr("ID[\"EPSG\",4326]"));
    EXPECT_THAT(info, HasSubstr("Upper Left  (  24.0960000,  10.0000000)"));
    EXPECT_THAT(info, HasSubstr("Lower Right (  25.0000000,   9.9300000)"));
    EXPECT_EQ(pixelOf(folder / "a/b/Tile_00_00.tif", 0, 69), "128 128 128 0 ");
    EXPECT_EQ(pixelOf(folder / "a/b/Tile_00_00.tif", 1, 69), "200 60 10 255 ");
    EXPECT_EQ(readText(folder / "a/b/Tile_00_00.kml"), R"(<?xml version="1.0" encoding="UTF-8"?>
<kml xmlns="http://www.opengis.net/kml/2.2">
<GroundOverlay>
<name>Ravell Mosaic Tile_00_00</name>
<Icon>
<href>Tile_00_00.tif</href>
<viewBoundScale>0.75</viewBoundScale>
</Icon>
<LatLonBox>
<north> 10.00000000000</north>
<south>  9.93000000000</south>
<east> 24.09600000000</east>
<west> 20.00000000000</west>
</LatLonBox>
</GroundOverlay>
</kml>
)");
}

TEST(RenderTarget, TheSimpleTargetWritesOneFileAndAnOverlayOnlyWithAnExtent) {
    const TemporaryDirectory folder;
    RenderTargetSimpleKML target;
    // These characters have a meaning in XML or in links, so the overlay resolves only if they are
    // escaped.
    ASSERT_TRUE(paint(target, folder / "a&<b#1", 4200, 40));
    EXPECT_EQ(follow(folder / "a&<b#1.kml"), "a&<b#1.tif 10 20\n");
    EXPECT_EQ(pixelOf(folder / "a&<b#1.tif", 0, 0), "0 128 0 0 ");
    EXPECT_EQ(pixelOf(folder / "a&<b#1.tif", 4199, 39), "200 60 10 255 ");

    tic_ushort_image deep(3, 2);
    deep(1, 1) = 51234;
    deep(2, 1) = 300;
    // The target is used again without an extent. The one from paint must not carry over, so
    // neither an EPSG code nor an overlay may appear.
    target.setBasePath(folder / "deep");
    EXPECT_FALSE(target.allocate(100000, 100000, PixelFormat::Grey8));
    EXPECT_FALSE(target.allocate(3, 2, PixelFormat::Colour48));
    ASSERT_TRUE(target.allocate(3, 2, PixelFormat::Grey16));
    EXPECT_FALSE(target.writeTile(tic_grey_image(3, 2), 0, 0));
    ASSERT_TRUE(target.writeTile(deep, 0, 0));
    ASSERT_TRUE(target.finish());
    EXPECT_EQ(pixelOf(folder / "deep.tif", 2, 1), "300 ");
    EXPECT_THAT(run({"gdalinfo", folder / "deep.tif"}), Not(HasSubstr("EPSG")));
    EXPECT_FALSE(std::filesystem::exists(folder / "deep.kml"));
}

TEST(RenderTarget, EveryLinkOfASuperOverlayResolves) {
    const TemporaryDirectory folder;
    RenderTargetSuperKML target;
    ASSERT_TRUE(paint(target, folder / "a&b", 4200, 600, 300));
    const std::string images = follow(folder / "a&b.kml");
    // Level 0 has 17 columns and 3 rows of 256 pixels, but the 300 blank columns cover column 0
    // whole, which is left out. Level 1 is half as large, 2100 by 300, and needs 9 by 2.
    EXPECT_EQ(std::ranges::count(images, '\n'), 9 * 2 + 16 * 3);
    EXPECT_THAT(images, testing::StartsWith("a&b/Level1/0/0.png 10 20\n"
                                            "a&b/Level0/1/0.png 10 20.256\n"));
    // Column 8 starts at 8 * 256 pixels of double size, 4096 in the mosaic, and row 1 at 512,
    // which is 10 - 0.512 degrees.
    EXPECT_THAT(images, HasSubstr("a&b/Level1/8/1.png 9.488 24.096\n"));
    EXPECT_EQ(pixelOf(folder / "a&b/Level1/8/1.png", 49, 41), "200 60 10 255 ");
    EXPECT_EQ(pixelOf(folder / "a&b/Level1/8/1.png", 50, 41), "128 128 128 0 ");

    ASSERT_TRUE(paint(target, folder / "small", 100, 100));
    EXPECT_EQ(follow(folder / "small.kml"), "small/Level0/0/0.png 10 20\n");
    EXPECT_FALSE(target.writeTile(tic_grey_image(100, 100), 0, 0));
}

TEST(RenderTarget, EveryFileThatCannotBeWrittenIsReported) {
    RenderTargetGeoTIFFs tiles;
    RenderTargetSimpleKML simple;
    RenderTargetSuperKML pyramid;
    const std::pair<RenderTarget*, const char*> cases[] = {{&tiles, "m/Tile_00_00.tif"},
                                                           {&tiles, "m/Tile_00_00.kml"},
                                                           {&simple, "m.tif"},
                                                           {&simple, "m.kml"},
                                                           {&pyramid, "m/Level0/0/0.png"},
                                                           {&pyramid, "m.kml"},
                                                           {&pyramid, "m/Level0/1/1.png"},
                                                           {&pyramid, "m/Level0/1/0.kml"}};
    for (const auto& [target, file] : cases) {
        const TemporaryDirectory folder;
        // A folder cannot be opened for writing as a file, so this output fails. Each case has a
        // fresh folder, while the targets are used again after their failures.
        std::filesystem::create_directories(folder / file);
        EXPECT_FALSE(paint(*target, folder / "m", 300, 300)) << file;
    }
    // On Linux this device opens normally but has no room for data, so the error appears only on
    // writing or closing.
    EXPECT_FALSE(writeGeoTIFF("/dev/full", tic_grey_image(8, 8), std::nullopt));
}

}  // namespace
}  // namespace quarnel::vision::sim
