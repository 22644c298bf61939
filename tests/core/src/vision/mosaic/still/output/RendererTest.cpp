/*
 * Checks the renderer in memory, from the placing and brightness of images to size limits, problem
 * reports and aborts. Tests add images with their place on the plane, set the layout, then call
 * run, which replaces the target by an empty one before it renders, so results of an earlier run
 * do not mix in. Views and reported problems stay in the fixture from one run to the next unless a
 * test changes them. Expected grey levels are one above the input, because the renderer brightens
 * by one level.
 */
#include "core/src/vision/mosaic/still/output/Brightness.h"
#include "core/src/vision/mosaic/still/output/Renderer.h"

#include <gmock/gmock.h>

#include <Eigen/LU>

#include "core/src/vision/mosaic/still/files/PngWriter.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "core/src/vision/mosaic/still/output/Ground.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "quarnel/image/Image.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Photographs.h"
#include "tests/support/survey/TestStageContext.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;
using Facade = StillImageMosaicker;
using testing::HasSubstr;

// Keeps tiles in the order of their arrival and ignores their positions, so tests of a single tile
// read tiles.at(0). finished tells a completed rendering from an aborted one.
struct MemoryTarget : RenderTarget {
    MemoryTarget() : RenderTarget(runInOrder) {}
    bool writeTile(const tic_image_base& tile, int, int) override {
        tiles.push_back(tile);
        return true;
    }
    bool finish() override { return finished = true; }
    std::pair<int, int> size() const { return {_width, _height}; }
    GeoExtent extent() const { return _extent.value(); }

    std::vector<tic_image_base> tiles;
    bool finished = false;
};

class RendererTest : public testing::Test {
protected:
    /// `image` lands on the plane by `toPlane`.
    void add(const tic_grey_image& image, const tnl_matrix_3x3& toPlane, double gain = 1) {
        RenderJob::View view{folder / std::to_string(job.views.size()) + ".png",
                             {image.width(), image.height()},
                             tnl_matrix_3x4::Zero(),
                             0,
                             gain};
        view.camera.leftCols<3>() = toPlane.inverse();
        writePNG(view.path, image);
        job.views.push_back(view);
    }

    static tic_grey_image flat(int value, int width = 64, int height = 32) {
        tic_grey_image image(width, height);
        image.fill(value);
        return image;
    }

    Result run() {
        target = {};
        return render(job, target, context);
    }

    TemporaryDirectory folder;
    Cluster cluster;
    // The job refers to cluster, so what a test changes there later reaches the renderer. cluster
    // must therefore be declared first.
    RenderJob job{{}, cluster, {}, {}};
    MemoryTarget target;
    TestStageContext context;
};

TEST_F(RendererTest, OneImageComesOutOneLevelBrighterAndCanBeFlipped) {
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    add(image, translation(-50, 70));
    job.layout.scaleFactor = std::hypot(39, 29) / std::hypot(40, 30) * (1 + 1e-9);
    for (const bool flip : {false, true}) {
        job.layout.flipVertical = flip;
        ASSERT_EQ(run(), Facade::SUCCESS);
        ASSERT_EQ(target.size(), std::pair(639, 479));
        const tic_grey_image mosaic = target.tiles.at(0);
        int wrong = 0;
        for (int y = 1; y < 479; ++y) {
            for (int x = 0; x < 639; ++x) {
                wrong += mosaic(x, y) != std::min(image(x, flip ? 479 - y : y) + 1, 255);
            }
        }
        EXPECT_LT(wrong, 100);  // where the detail saturates
    }
}

TEST_F(RendererTest, BrightensWhatALensHasDarkened) {
    const Falloff falloff{0.4, 0.3};
    tic_grey_image image(320, 240);
    for (int y = 0; y < 240; ++y) {
        for (int x = 0; x < 320; ++x) {
            // Squared distance from the centre with half the diagonal as unit, 160 * 160 + 120 *
            // 120 = 40000, so it is about 1 in the corners.
            const double distance = tnl_vector_2(x - 159.5, y - 119.5).squaredNorm() / 40000;
            image(x, y) = static_cast<unsigned char>(160 * std::exp(-falloff.getLoss(distance)));
        }
    }
    add(image, translation(0, 0), 0.75);
    job.views[0].falloff = falloff;
    ASSERT_EQ(run(), Facade::SUCCESS);
    const tic_grey_image mosaic = target.tiles.at(0);
    for (int y = 1; y < mosaic.height(); ++y) {
        for (int x = 1; x < mosaic.width(); ++x) ASSERT_NEAR(mosaic(x, y), 121, 2) << x << ' ' << y;
    }
    // The contrast is stretched by the levels that are there now.
    for (const int level : {90, 120, 150}) {
        // After the correction the whole image has one level, 160 * 0.75 = 120, so each of the
        // darkened levels leads to 120.
        EXPECT_NEAR(findEvenLevels(image, falloff, 0.75)[level], 120, 2) << level;
    }
}

TEST_F(RendererTest, FineStripesDoNotBecomeCoarseOnesInASmallMosaic) {
    tic_grey_image stripes = flat(50, 640, 480);
    // Half the pixels have 50 and half 150, so averaging gives 100 and the mosaic 101. Sampling
    // single pixels at this small scale would give coarse stripes between 51 and 151.
    for (int x = 0; x < 640; x += 4) stripes.view(x, 0, 2, 480).fill(150);
    add(stripes, similarity(3, 1, {0, 0}));
    job.layout.scaleFactor = 0.27;
    ASSERT_EQ(run(), Facade::SUCCESS);
    const tic_grey_image mosaic = target.tiles.at(0);
    for (int y = 20; y < mosaic.height() - 20; ++y) {
        for (int x = 20; x < mosaic.width() - 20; ++x) ASSERT_NEAR(mosaic(x, y), 101, 12);
    }
}

TEST_F(RendererTest, CellsLargerThanATileLeaveNoHoles) {
    // Makes a very low, wide mosaic of 33 tiles, in which a hole would differ from 100 * 1.5 + 1 =
    // 151.
    add(flat(100, 32, 32), tnl_vector_3(1, 0.00005, 1).asDiagonal().toDenseMatrix(), 1.5);
    job.layout.scaleFactor = 1500;
    ASSERT_EQ(run(), Facade::SUCCESS);
    ASSERT_EQ(target.tiles.size(), 33U);
    for (const tic_grey_image tile : target.tiles) {
        EXPECT_TRUE(tile.has_same_pixels(flat(151, tile.width(), tile.height())));
    }
    EXPECT_THAT(context.progress, testing::Contains(1 / 33.0));
}

TEST_F(RendererTest, TurnsAnUprightMosaicOfAnyAreaOnItsSide) {
    add(flat(9, 160, 320), similarity(0, 1e4, {0, 0}));
    job.layout.rotateToFit = true;
    ASSERT_EQ(run(), Facade::SUCCESS);
    EXPECT_EQ(target.size(), std::pair(339, 169));
}

TEST_F(RendererTest, AHorizonDoesNotMakeTheMosaicImmense) {
    tnl_matrix_3x3 oblique = tnl_matrix_3x3::Identity();
    oblique(2, 1) = -0.996 / 31;  // The last row lies 250 times as far away as the first.
    add(flat(50), oblique);
    ASSERT_EQ(run(), Facade::SUCCESS);
    // The last row alone spans 63 * 250 = 15750 units where the first spans 63, so the size cannot
    // follow the farthest row.
    EXPECT_GT(target.size().first, 100);
    EXPECT_LT(target.size().first, 2000);
}

TEST_F(RendererTest, AMosaicOfManyKilometresShowsEachPlaceAtItsDegrees) {
    tic_grey_image image = flat(50, 1024, 1024);
    const tnl_vector_3 spot(990, 30, 1);
    image.view(988, 28, 5, 5).fill(250);
    const tnl_matrix_3x3 toPlane{{40, 0, -20480}, {0, -40, 20480}, {0, 0, 1}};  // metres
    add(image, toPlane);
    // add makes cameras for plane points (x, y, 1). Here the plane is z = 0 in space, with points
    // (x, y, 0, 1), so the third column moves to the fourth.
    job.views[0].camera.col(3) = job.views[0].camera.col(2);
    job.views[0].camera.col(2).setZero();
    job.layout.flipVertical = true;
    cluster.georegistered = true;
    cluster.geometry.plane = {0, 0, 1, 0};
    cluster.geometry.toECEF = LocalFrame({65, 24, 0}, nullptr).getTransformToECEF();
    ASSERT_EQ(run(), Facade::SUCCESS);

    const tnl_vector_3 ground = toPlane * spot;
    // Over 41 kilometres at 65 degrees north the meridians draw together noticeably, so degrees
    // are not proportional to metres in the plane.
    const gis::GeoCoordinate place =
        toGeodetic(cluster.geometry, {ground.x(), ground.y(), 0, 1}, nullptr);
    const auto [width, height] = target.size();
    const GeoExtent extent = target.extent();
    // Degrees count from the outer edge of the mosaic, pixel indices from the centre of the first
    // pixel, hence the -0.5.
    const tnl_vector_2 expected(
        (place.getLongitude() - extent.west) / (extent.east - extent.west) * width - 0.5,
        (place.getLatitude() - extent.north) / (extent.south - extent.north) * height - 0.5);
    const tic_grey_image mosaic = target.tiles.at(0);
    tnl_vector_3 sum(0, 0, 0);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) sum += (mosaic(x, y) > 60) * tnl_vector_3(x, y, 1);
    }
    EXPECT_LT((sum.head<2>() / sum.z() - expected).norm(), 0.7);
}

TEST_F(RendererTest, LeavesOutImagesThatDoNotFit) {
    job.views.push_back({folder / "missing.png", {64, 32}, tnl_matrix_3x4::Identity()});
    // With no usable image the rendering fails; with one left, as below, it succeeds and reports
    // the others.
    EXPECT_EQ(run(), Facade::UNSUPPORTED_IMAGE_FORMAT);
    add(flat(50), translation(0, 0));
    add(flat(200, 48, 32), translation(0, 0));
    job.views.back().size = {64, 32};  // as it was before somebody replaced the file
    add(flat(200), tnl_matrix_3x3::Zero());
    ASSERT_EQ(run(), Facade::SUCCESS);
    EXPECT_EQ(tic_grey_image(target.tiles.at(0))(20, 20), 51);
    for (const int view : {0, 2, 3}) {
        EXPECT_THAT(context.problems, HasSubstr("Leaving out the image " + job.views[view].path));
    }
}

TEST_F(RendererTest, ShowsGreyAndColouredImagesTogether) {
    add(flat(50), translation(0, 0));
    add(flat(0), translation(64, 0));
    Image coloured;
    coloured.setParameters({64, 32}, Image::RGB24, Image::TOP_LEFT);
    std::fill_n(coloured.getBaseAddress(), coloured.getStride() * 32, 90);
    job.views[1].path = folder / "coloured.jpg";
    ASSERT_TRUE(coloured.writeJPEG(job.views[1].path, Image::QUALITY_BEST));
    for (const bool isColoured : {false, true}) {
        ASSERT_EQ(run(), Facade::SUCCESS);
        const tic_image_base& tile = target.tiles.at(0);
        ASSERT_EQ(tile.is_colour(), isColoured);
        const tic_grey_image grey = isColoured ? tic_to_uchar1(tile) : tic_grey_image(tile);
        EXPECT_EQ(grey(20, 20), 51);
        EXPECT_EQ(grey(grey.width() - 20, 20), 91);
        // The first view decides whether tiles are coloured. Turning the list round leaves each
        // image at its place, so the same grey levels are expected.
        std::ranges::reverse(job.views);
    }
    EXPECT_EQ(context.problems, "");
}

TEST_F(RendererTest, TellsWhenTheLensDoesNotReachTheCorners) {
    add(flat(100), tnl_matrix_3x3::Identity());
    // The squared distance of a corner from the centre is (32 * 32 + 16 * 16) / (64 * 64) = 0.3125
    // in widths. For a positive k the model reaches squared distances up to 1 / (4 * k), so the
    // limit is k = 0.8.
    for (const auto& [k, reaches] : {std::pair{-5.0, true}, {0.79, true}, {0.81, false}}) {
        job.views[0].radialCoefficient = k;
        context.problems.clear();
        EXPECT_EQ(run(), Facade::SUCCESS);
        EXPECT_EQ(context.problems.empty(), reaches) << k << context.problems;
        EXPECT_EQ(lensCoversImage(64, 32, k), reaches);
    }
    // Distances are measured in widths, so the same picture upright has 1.25 in its corners and a
    // limit of 0.2.
    EXPECT_FALSE(lensCoversImage(32, 64, 0.3));
}

TEST_F(RendererTest, RefusesAMosaicWithoutPixelsOrWithTooMany) {
    add(flat(50), translation(0, 0));
    // 0 and -1 leave no pixels, while 1e9 asks for too many. 1e300 gives a size that does not even
    // fit an int, and NaN is neither smaller nor larger than a limit.
    for (const double scale : {0.0, -1.0, 1e9, 1e300, std::nan("")}) {
        job.layout.scaleFactor = scale;
        EXPECT_EQ(run(), Facade::OUT_OF_MEMORY) << scale;
    }
}

TEST_F(RendererTest, AnAbortAtAnyMomentWritesNothingHalfDone) {
    add(flat(50), translation(0, 0));
    add(flat(90), translation(20, 0));
    run();
    const tic_grey_image whole = target.tiles.at(0);
    long checks = 0;
    do {
        // Each round aborts one check later than the last, until a run completes. An aborted run
        // also returns SUCCESS and may deliver nothing, but a tile that it delivers has to be
        // complete.
        context.checksBeforeAbort = checks++;
        ASSERT_EQ(run(), Facade::SUCCESS);
        for (const tic_grey_image tile : target.tiles) EXPECT_TRUE(tile.has_same_pixels(whole));
    } while (!target.finished);
    EXPECT_GT(checks, 5);
}

}  // namespace
}  // namespace quarnel::vision::sim
