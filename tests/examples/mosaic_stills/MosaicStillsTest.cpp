/*
 * Renders surveys of overlapping pictures, takes tags away from some of them, and runs
 * mosaic_stills on the folder. The program reads from "views" and writes tiles to "out", and the
 * tests judge its messages, the tiles it leaves and, through scoreMosaic, how well the tiles match
 * the survey. They go from full tags over a missing focal length to no tags at all.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/survey/Survey.h"

namespace quarnel::test {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

ProcessResult mosaicStills(const TemporaryDirectory& folder) {
    return Process({buildPath("bin/mosaic_stills"), folder / "views", folder / "out"}).wait();
}

TEST(MosaicStills, AStripWiderThanATileShowsItsGround) {
    const TemporaryDirectory folder;
    // 11 columns of 2 rows give 22 pictures; the text file added below is the 23rd image in the
    // count.
    const Survey survey = renderSurvey(folder / "views", {.columns = 11,
                                                          .rows = 2,
                                                          .width = 1800,
                                                          .height = 600,
                                                          .forwardOverlap = 0.6,
                                                          .tilt = 2,
                                                          .radialCoefficient = -0.05,
                                                          .gainRange = 1.25,
                                                          .magnification = 2});
    // This view has to join by its overlap alone, since the 22 joined images include it. Without
    // -overwrite_original exiftool would leave a backup in the folder that the program reads.
    run({"exiftool", "-GPS:all=", "-overwrite_original", survey.views[0].path});
    writeText(folder / "views/zzz.jpg", "not a picture");
    const ProcessResult result = mosaicStills(folder);
    ASSERT_EQ(result.status, 0) << result.errors;
    EXPECT_THAT(result.output, EndsWith("\n22 of 23 images in the largest mosaic\n"));
    EXPECT_THAT(result.errors, HasSubstr("zzz.jpg"));

    // The second tile exists only because the strip is wider than one tile.
    const std::vector tiles{folder / "out/Tile_00_00.tif", folder / "out/Tile_01_00.tif"};
    EXPECT_THAT(run({"gdalinfo", tiles[1]}), HasSubstr("WGS 84"));
    const MosaicScore score = scoreMosaic(survey, tiles);
    EXPECT_GT(score.correlation, 0.95);
    EXPECT_LT(score.worstShift, 3);
}

TEST(MosaicStills, PositionsWithoutAFocalLengthStillPlaceTheMosaic) {
    for (const unsigned int seed : {1, 3}) {
        const TemporaryDirectory folder;
        // Views straight down would not tell the focal length.
        const Survey survey =
            renderSurvey(folder / "views", {.columns = 3, .rows = 2, .tilt = 4, .seed = seed});
        // The positions stay in the pictures, so the program has to assume a field of view and
        // still place the mosaic well.
        run({"exiftool", "-FocalLengthIn35mmFormat=", "-overwrite_original", folder / "views"});
        EXPECT_THAT(mosaicStills(folder).errors, HasSubstr("Assuming a field of view"));
        EXPECT_GT(scoreMosaic(survey, {folder / "out/Tile_00_00.tif"}).correlation, 0.94) << seed;
    }
}

TEST(MosaicStills, PicturesWithoutTagsStillJoinAndOneAloneIsRefused) {
    const TemporaryDirectory folder;
    const Survey survey = renderSurvey(folder / "views", {.columns = 3, .rows = 1});
    run({"exiftool", "-all=", "-overwrite_original", folder / "views"});
    std::filesystem::create_directory(folder / "out");
    // Stands for a tile that a larger mosaic left behind; a new run has to remove it, or it would
    // pass for part of the result.
    writeText(folder / "out/Tile_07_07.tif", "from an earlier run");
    ProcessResult result = mosaicStills(folder);
    EXPECT_THAT(result.output, EndsWith("\n3 of 3 images in the largest mosaic\n"));
    EXPECT_THAT(result.errors, HasSubstr("will not be georegistered"));
    EXPECT_TRUE(std::filesystem::exists(folder / "out/Tile_00_00.tif"));
    EXPECT_FALSE(std::filesystem::exists(folder / "out/Tile_07_07.tif"));

    // Two of the three pictures go, and a single one has nothing to overlap with.
    for (const int i : {0, 1}) std::filesystem::remove(survey.views[i].path);
    result = mosaicStills(folder);
    EXPECT_EQ(result.status, 1);
    EXPECT_THAT(result.errors, HasSubstr("do not overlap"));
}

}  // namespace
}  // namespace quarnel::test
