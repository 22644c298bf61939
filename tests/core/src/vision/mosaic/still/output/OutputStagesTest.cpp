// The last two stages, given the true cameras of a survey.

#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <filesystem>
#include <set>

#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "core/src/vision/mosaic/still/files/ImageFile.h"
#include "core/src/vision/mosaic/still/input/ImageInput.h"
#include "core/src/vision/mosaic/still/output/MetadataStage.h"
#include "core/src/vision/mosaic/still/output/OutputNames.h"
#include "core/src/vision/mosaic/still/output/RenderStage.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/metadata/Metadata.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/survey/Survey.h"
#include "tests/support/survey/TestStageContext.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;
using Facade = StillImageMosaicker;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Renders a small survey with known cameras, reads its pictures and describes them as one finished
// cluster, so that rendering and metadata are tested apart from the estimation before them. Tests
// call fly first, alter clusters, keys, cache or settings where needed, then call render or
// describe. The folder is declared first because settings and mosaic are initialised from it, and
// it is destroyed last.
class OutputStagesTest : public testing::Test {
protected:
    void fly(int columns, int rows) {
        survey = renderSurvey(folder / "views", {.columns = columns,
                                                 .rows = rows,
                                                 .width = 480,
                                                 .height = 352,
                                                 .radialCoefficient = -0.1,
                                                 .gainRange = 1.25});
        cache.setFolder(folder / "cache");
        ASSERT_EQ(readImages(images, survey.paths(), cache, nullptr, context), Facade::SUCCESS);
        Cluster& cluster = clusters.emplace_back();
        for (const SurveyView& view : survey.views) {
            // Until the last line of the loop adds a key, the number of keys is the index of the
            // current image.
            cluster.images.push_back(static_cast<int>(keys.size()));
            // A camera is the same at any scale, also a negative one.
            cluster.geometry.cameras.push_back(view.camera * (keys.size() % 2 ? -0.5 : 1));
            // Rendering multiplies by the gain, so the inverse takes out the brightness that the
            // survey gave this view.
            cluster.gains.push_back(1 / view.gain);
            keys.push_back({{}, cache.hashKey("t" + view.path), cache.hashKey("h" + view.path)});
        }
        Matrix<double> toECEF;
        gis::Geodesy::getTransformEllipsoidENUtoECEF(
            toECEF, {Survey::kLatitude, Survey::kLongitude, Survey::kAltitude});
        for (int i = 0; i < 16; ++i) cluster.geometry.toECEF(i / 4, i % 4) = toECEF(i / 4, i % 4);
        cluster.geometry.plane = {0, 0, 1, 0};
        cluster.geometry.radialCoefficients.assign(survey.views.size(), -0.1);
        cluster.orthorectified = cluster.georegistered = true;
    }

    Result render() {
        return renderMosaics(images, keys, clusters, settings, cache, nullptr, context);
    }
    Result describe() { return writeMetadata(images, clusters, folder / "xml", nullptr, context); }

    TemporaryDirectory folder;
    Survey survey;
    MosaicCache cache;
    ImageSet images;
    std::vector<ImageKeys> keys;
    std::vector<Cluster> clusters;
    RenderSettings settings{folder / "out", Facade::SIMPLE_KML, 1};
    TestStageContext context;
    const std::string mosaic = folder / "out/Mosaic_000.tif";
};

TEST_F(OutputStagesTest, TilesShowTheGroundWhereItIs) {
    fly(9, 1);
    // Nine views in a row at this scale are wider than one tile, so the seam between two tiles is
    // tested too.
    settings = {folder / "out", Facade::GEOTIFF_TILES, 2.4};
    ASSERT_EQ(render(), Facade::SUCCESS) << context.problems;
    const std::vector tiles = findImages(folder / "out/Mosaic_000", true);
    ASSERT_EQ(tiles.size(), 2U);
    const MosaicScore score = scoreMosaic(survey, tiles);
    EXPECT_GT(score.correlation, 0.98);
    EXPECT_LE(score.worstShift, 1);
    EXPECT_EQ(score.holes, 0);
}

TEST_F(OutputStagesTest, ThreadsDoNotChangeThePixelsNorLevelsTheTransparency) {
    fly(3, 2);
    ASSERT_EQ(render(), Facade::SUCCESS);
    const Bytes plain = readFile(mosaic);
    const double coverage = scoreMosaic(survey, {mosaic}).coverage;
    context.threads = 1;
    render();
    EXPECT_TRUE(readFile(mosaic) == plain);

    tic_histogram dark(256);
    std::fill_n(&dark[20], 130, 10);
    // Only image 1 gets a histogram, filled from level 20 to 149. The colours must change, but
    // pixels may not turn transparent or stop being so, which the coverage would show.
    cache.saveHistograms(keys[1].histograms, {dark, dark, dark});
    settings.autoLevelAdjustment = true;
    render();
    EXPECT_FALSE(readFile(mosaic) == plain);
    EXPECT_NEAR(scoreMosaic(survey, {mosaic}).coverage, coverage, 1e-4);
}

TEST_F(OutputStagesTest, LevelsStretchWhatTheGainsLeave) {
    fly(2, 1);
    // A gain of 0.4 takes even 255 down to 102, so green values above 180 can come only from the
    // stretching of the levels.
    clusters[0].gains = {0.4, 0.4};
    tic_histogram even(256);
    std::fill_n(&even[10], 240, 10);
    for (const ImageKeys& key : keys) cache.saveHistograms(key.histograms, {even, even, even});
    settings.autoLevelAdjustment = true;
    ASSERT_EQ(render(), Facade::SUCCESS);
    Image pixels;
    ASSERT_TRUE(pixels.readTIFF(mosaic));
    unsigned int bright = 0;
    for (unsigned int y = 0; y < pixels.getHeight(); ++y) {
        for (unsigned int x = 0; x < pixels.getWidth(); ++x) {
            unsigned char red = 0, green = 0, blue = 0;
            pixels.getRGB(x, y, red, green, blue);
            bright += green > 180;
        }
    }
    EXPECT_GT(bright, pixels.getWidth() * pixels.getHeight() / 50);
}

TEST_F(OutputStagesTest, APreviewUsesThumbnailsAndOrthoImagesTheOriginals) {
    fly(3, 1);
    tic_grey_image thumbnail(240, 176);
    thumbnail.fill(100);
    // Image 0 gets no thumbnail, so the preview is made of the other two and the result is
    // FILE_MISSING. The thumbnails are flat, so the correlation of the ortho image shows that it
    // comes from the original picture.
    for (const int i : {1, 2}) cache.saveThumbnail(keys[i].thumbnail, thumbnail);
    clusters[0].gains[1] = clusters[0].gains[2] = 1.2;
    settings = {folder / "out", Facade::PREVIEW, 1, false, true};
    // fly read the images with the same context, and progress left from there would disturb the
    // ascending order expected below.
    context.progress.clear();
    EXPECT_EQ(render(), Facade::FILE_MISSING);
    ImageFile file;
    tic_grey_image preview;
    ASSERT_TRUE(file.load(folder / "out/Preview_000.tif"));
    file.getView(preview);
    EXPECT_NEAR(preview.width(), 330, 40);
    // 100 * 1.2 is 120, and the renderer comes out one level brighter.
    EXPECT_EQ(preview(preview.width() / 2, preview.height() / 2), 121);
    EXPECT_GT(scoreMosaic(survey, {folder / "out/view_000.jpg.tif"}).correlation, 0.95);
    EXPECT_TRUE(std::ranges::is_sorted(context.progress));
    EXPECT_EQ(context.progress.back(), 1);
}

TEST_F(OutputStagesTest, ARenderingRemovesWhatIsLeftOfTheMosaicsThatItReplacesAndNothingElse) {
    fly(9, 1);
    const auto renderAs = [&](Facade::RenderTypeEnum type, double scale, bool writeOrthoImages) {
        settings = {folder / "out", type, scale, false, writeOrthoImages};
        ASSERT_EQ(render(), Facade::SUCCESS) << context.problems;
    };
    const auto listFolder = [&] {
        std::set<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(folder / "out")) {
            if (entry.is_regular_file()) names.insert(fs::relative(entry.path(), folder / "out"));
        }
        return names;
    };
    renderAs(Facade::SIMPLE_KML, 0.2, true);
    renderAs(Facade::GEOTIFF_TILES, 2.4, false);
    // Has the name of an overlay that the renderer wrote, but other text. It must survive when the
    // second tile goes.
    writeText(folder / "out/Mosaic_000/Tile_01_00.kml", "mine");
    std::set<std::string> expected = listFolder();
    // One file, then the mosaic and nine ortho images with an overlay each, then two tiles with an
    // overlay each: 25 files.
    EXPECT_EQ(expected.size(), 1 + 2 * (1 + 9) + 2 * 2U);

    // An abort at the first check still returns success and must leave the files of the previous
    // mosaic in place.
    context.checksBeforeAbort = 0;
    renderAs(Facade::GEOTIFF_TILES, 0.2, false);
    EXPECT_EQ(listFolder(), expected);
    context.checksBeforeAbort = 1L << 60;
    renderAs(Facade::GEOTIFF_TILES, 0.2, false);
    // At scale 0.2 a single tile is enough, so the old second tile would show a piece of a mosaic
    // that no longer exists.
    expected.erase("Mosaic_000/Tile_01_00.tif");
    EXPECT_EQ(listFolder(), expected);

    clusters[0].georegistered = false;  // so that an overlay would show the mosaic where it was
    renderAs(Facade::SIMPLE_KML, 0.2, false);
    expected.erase("Mosaic_000.kml");
    EXPECT_EQ(listFolder(), expected);
}

TEST_F(OutputStagesTest, MetadataGivesEachCameraAndItsFootprint) {
    fly(2, 2);
    ASSERT_EQ(describe(), Facade::SUCCESS);
    EXPECT_EQ(context.progress.back(), 1);
    for (const SurveyView& view : survey.views) {
        const fs::path name = fs::path(view.path).filename();
        const auto document =
            Metadata::loadMetadata((folder / "xml/" + name.stem().string() + ".xml").c_str());
        ASSERT_TRUE(document);
        Metadata::IImage& image = *document->getImage(0);
        EXPECT_EQ(image.getId(), name);
        // The pinhole angle, twice the arctangent of 240 / 400, without the lens distortion.
        EXPECT_NEAR(image.getFieldOfView()->getWidthDegrees(), 61.9275, 1e-3);
        EXPECT_EQ(image.getLensModel()->getParameter(0).second, -0.1);

        const auto [latitude, longitude, altitude] =
            image.getSensorPose()->getLocation()->getCoordinates();
        EXPECT_LT((tnl_vector_2(latitude, longitude) - placeOf(view.position).head<2>()).norm(),
                  1e-7);
        EXPECT_NEAR(altitude, placeOf(view.position)[2], 1e-2);

        const tnl_matrix_3x3 intrinsics{{400, 0, 240}, {0, 400, 176}, {0, 0, 1}};
        // The quaternion turns earth-centred axes into camera axes. Multiplied by the turn from
        // local to earth-centred axes it gives the rotation in the survey's frame, and with the
        // intrinsics the left part of the camera matrix. The factor of -0.5 on odd images must
        // have dropped out.
        const tnl_matrix_3x3 rotation =
            toDirectionCosines(image.getSensorPose()->getOrientation()->getQuaternion()) *
            clusters[0].geometry.toECEF.topLeftCorner<3, 3>();
        EXPECT_TRUE((intrinsics * rotation).isApprox(view.camera.leftCols<3>(), 1e-6));

        const Metadata::ILocation& corner =
            *image.getGeoRegistration()->getFourCorners()->getTopRight();
        // Works backwards: the corner written to the metadata is looked up on the ground,
        // projected with the true camera and bent by the lens, and must land on the last pixel of
        // the top row. The division model takes distances in image widths, hence 480.
        const tnl_vector_3 ground =
            survey.positionOf(survey.groundPixelAt(corner.getLatitude(), corner.getLongitude()));
        const tnl_vector_2 centre(240, 176);
        const tnl_vector_2 ideal = (view.camera * ground.homogeneous()).hnormalized() - centre;
        const tnl_vector_2 seen = centre + ideal / (1 - 0.1 * (ideal / 480).squaredNorm());
        EXPECT_LT((seen - tnl_vector_2(479, 0)).norm(), 0.05);
    }
}

TEST_F(OutputStagesTest, AFailureFailsTheStageButNotTheOtherOutputs) {
    fly(2, 1);
    clusters.push_back(clusters[0]);
    // A folder where the file should go makes writing the first mosaic fail; the second cluster
    // must still be written.
    fs::create_directories(mosaic);
    EXPECT_EQ(render(), Facade::INVALID_MOSAIC_FOLDER);
    EXPECT_THAT(context.problems, HasSubstr("Failed to render mosaic cluster"));
    EXPECT_TRUE(fs::exists(folder / "out/Mosaic_001.kml"));
    // A picture file in place of the output folder, so that nothing can be created inside it.
    settings.mosaicFolder = images.paths[0];
    EXPECT_EQ(render(), Facade::INVALID_MOSAIC_FOLDER);

    clusters.pop_back();
    fs::create_directories(folder / "xml/view_000.xml");
    EXPECT_EQ(describe(), Facade::INVALID_OUTPUT_FOLDER);
    EXPECT_TRUE(fs::exists(folder / "xml/view_001.xml"));
}

TEST_F(OutputStagesTest, PicturesOfOneNameFromTwoFoldersHaveOutputsOfTheirOwn) {
    fly(3, 1);
    EXPECT_EQ(describe(), Facade::SUCCESS);
    const std::string second = readText(folder / "xml/view_001.xml");

    const std::string moved = folder / "card/view_001.jpg";
    fs::create_directories(folder / "card");
    fs::copy_file(images.paths[2], moved);
    images.paths[2] = moved;
    // The copy is a file of its own, so its version is taken anew along with the path.
    images.versions[2] = files::version(moved);
    settings.writeOrthoImages = true;
    EXPECT_EQ(render(), Facade::SUCCESS) << context.problems;
    EXPECT_EQ(describe(), Facade::SUCCESS) << context.problems;
    EXPECT_TRUE(fs::exists(folder / "out/view_001_2.jpg.tif"));
    EXPECT_TRUE(fs::exists(folder / "xml/view_001_2.xml"));
    EXPECT_EQ(readText(folder / "xml/view_001.xml"), second);
    // 2/a cannot become a_2, since a real picture has that name, and takes the next free number.
    EXPECT_EQ(nameOutputs(std::vector<std::string>{"1/a", "1/a_2", "2/a", "3/a"}),
              (std::vector<std::string>{"a", "a_2", "a_3", "a_4"}));
}

}  // namespace
}  // namespace quarnel::vision::sim
