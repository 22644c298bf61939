/*
 * Renders mosaics from a Pan, laid out by the true positions of its frames, and compares the tiles
 * with the photograph they were cut from. The fixture is itself the render callback: run() clears
 * the tiles, hands over the layout and starts the renderer, whose tiles come back one by one and
 * are kept as BGR copies. Settings that a test makes on the video, layout or renderer stay in
 * force for its later runs.
 */
#include "core/src/vision/mosaic/video/layout/VLayout.h"
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"

namespace Tarrow {
namespace {

using quarnel::Image;

class Renderer : public testing::Test, protected IMosaicRenderer::IRenderCallback {
protected:
    Renderer() {
        layout.SetActiveArea(kArea);
        for (int frame = 0; frame < pan.frames; ++frame) {
            layout.AddFrame(Pan::timestampOf(frame), pan.intoPhotograph(Pan::timestampOf(frame)));
        }
        renderer->setMovieSource(&movie);
        renderer->setRenderCallback(this);
    }

    // Tile numbers start at 1, which lets an abortingTile of 0 stand for no abort. The tile is
    // stored before the abort, so aborting at 2 leaves two tiles.
    void tileRendered(int number, int, const IImageWrapper* tile) override {
        tiles.push_back(copyAsBGR(*tile));
        EXPECT_EQ(number, std::ssize(tiles));
        if (number == abortingTile) renderer->abort();
    }
    void georegisteredTileRendered(int number, int count, const IImageWrapper* tile,
                                   const GeoBounds& bounds) override {
        tileRendered(number, count, tile);
        extents.push_back(bounds);
    }

    int run() {
        tiles.clear();
        renderer->setLayout(&layout);
        return recorder.run(*renderer);
    }

    /// The mean difference between the first tile and the photograph, where frames cover both.
    double difference() {
        // Rows 60 to 229 lie in all three frames, as the last starts at row 50 and the first ends
        // at 239. The first corner is (0, 200), hence the row offset, and 2 - c pairs the BGR
        // tiles with the RGB photograph.
        double sum = 0;
        for (int y = 60; y < 230; ++y) {
            for (int x = 10; x < 500; ++x) {
                for (int c = 0; c < 3; ++c) {
                    sum += std::abs(tiles.at(0)(x, y, c) - pan.photograph(x, 200 + y, 2 - c));
                }
            }
        }
        return sum / (170 * 490 * 3);
    }

    void convertFrames(Image::ColorSpaceEnum space, Image::OriginEnum origin = Image::TOP_LEFT) {
        pan.retouch = [=](int, Image& image) {
            Image converted;
            ASSERT_TRUE(image.convert(converted, space));
            ASSERT_TRUE(converted.moveOrigin(image, origin));
        };
    }

    Pan pan{3, Pan::straight(101)};  // the mosaic is 520 x 288
    TarrowMovieSource movie{pan};
    VLayout layout;
    Recorder recorder;
    const Owned<IMosaicRenderer> renderer{createMosaicRenderer()};
    std::vector<tic_colour_image> tiles;
    std::vector<GeoBounds> extents;
    int abortingTile = 0;
};

constexpr double kDifference = 1;  // mean, in levels

TEST_F(Renderer, ReproducesThePhotographFromAnyColourSpace) {
    ASSERT_EQ(run(), ESuccess);
    EXPECT_THAT(recorder.lines,
                ElementsAre("MosaicRenderer: Images   3, duration  0.20s, native (  "
                            " 0x   0), render ( 520x 288),  1 tiles"));
    EXPECT_EQ(tiles.at(0).ipp_size(), tic_ipp_size(521, 289));
    EXPECT_EQ(tiles[0](520, 0, 1), 0);
    EXPECT_LT(difference(), kDifference);

    for (const auto space : {Image::BGR24, Image::RGBA32, Image::BGR32, Image::YUV444}) {
        convertFrames(space, space == Image::BGR32 ? Image::BOTTOM_LEFT : Image::TOP_LEFT);
        ASSERT_EQ(run(), ESuccess);
        EXPECT_LT(difference(), kDifference) << space;
    }
    convertFrames(Image::GREYSCALE);
    ASSERT_EQ(run(), ESuccess);
    EXPECT_GT(tiles[0](100, 100, 0), 0);
    EXPECT_EQ(tiles[0](100, 100, 0), tiles[0](100, 100, 2));
}

TEST_F(Renderer, DrawsTheEvenFieldOnlyOfInterlacedFrames) {
    std::vector<tic_colour_image> drawn;
    for (const int oddRows : {0, 255}) {
        // Refers to oddRows, so run() has to happen within the same turn of the loop.
        pan.retouch = [&](int, Image& image) {
            for (int y = 1; y < Pan::kHeight - 4; y += 2) {  // the last rows are never rebuilt
                std::fill_n(image.getBaseAddress() + y * image.getStride(), 3 * Pan::kWidth,
                            oddRows);
            }
        };
        ASSERT_EQ(run(), ESuccess);
        drawn.push_back(tiles.at(0));
    }
    EXPECT_TRUE(drawn[0].has_same_pixels(drawn[1]));
}

TEST_F(Renderer, SmallTilesGiveTheSamePictureFromOneReading) {
    ASSERT_EQ(run(), ESuccess);
    const tic_colour_image whole = tiles.at(0);

    pan.reads = 0;
    layout.SetGeoExtent({.north = 2, .south = 1, .west = 10, .east = 14});
    // In millions of pixels: 0.04 allows 40,000, and a quarter of 520 x 288 has 37,440.
    renderer->setMaximumTileArea(0.04);
    ASSERT_EQ(run(), ESuccess);
    ASSERT_EQ(tiles.size(), 4U);
    EXPECT_EQ(pan.reads, pan.frames);
    for (int i = 0; i < 4; ++i) {
        // Tiles go down one column before the next begins: tile 1 starts at row 144, tile 2 at
        // column 260. Neighbours share a row or column, hence 261 x 145.
        EXPECT_TRUE(tiles[i].has_same_pixels(whole.view(i / 2 * 260, i % 2 * 144, 261, 145))) << i;
        EXPECT_EQ(extents[i].west, 10 + i / 2 * 2);
        EXPECT_EQ(extents[i].south, 1.5 - i % 2 * 0.5);
    }

    abortingTile = 2;
    EXPECT_EQ(run(), EAborted);
    EXPECT_EQ(tiles.size(), 2U);

    // Fits the whole mosaic into one tile of the largest permitted area. Its number is 1, so
    // abortingTile, which is still 2, does not stop it.
    renderer->setScaleFactor(0);
    ASSERT_EQ(run(), ESuccess);
    ASSERT_EQ(tiles.size(), 1U);
    EXPECT_NEAR(tiles[0].width() * tiles[0].height(), 40'000, 500);
}

TEST_F(Renderer, HundredsOfFramesOnOneSpotDoNotOverflow) {
    layout = {};
    layout.SetActiveArea({150, 110, 20, 20});
    // 270 is more than 8 bits can count. With the area at (150, 110), pixel (10, 10) shows the
    // photograph at (150 + 10, 200 + 110 + 10).
    for (int i = 0; i < 270; ++i) layout.AddFrame(Pan::timestampOf(0), translation(0, 0));
    ASSERT_EQ(run(), ESuccess);
    EXPECT_NEAR(tiles.at(0)(10, 10, 1), pan.photograph(160, 320, 1), 1);
}

TEST_F(Renderer, LeavesOutWhatIsMaskedUnreadableOrOfAnotherSize) {
    tic_grey_image usable(Pan::kWidth, Pan::kHeight);
    usable.view(0, 0, 100, Pan::kHeight).fill(255);
    const ServerSideImage mask(usable);
    renderer->setMask(&mask);
    pan.frames = 2;
    pan.retouch = [](int frame, Image& image) { frame == 1 && image.setSize({64, 48}); };
    ASSERT_EQ(run(), ESuccess);
    EXPECT_GT(tiles.at(0)(99, 100, 1), 0);
    // Through the mask, frame 1 would fill columns 101 to 200 and frame 2 columns 202 to 301, so
    // black here shows that both were left out.
    for (const int x : {101, 150, 250}) EXPECT_EQ(tiles[0](x, 100, 1), 0);
    EXPECT_THAT(recorder.lines, ElementsAre(testing::_, HasSubstr("size has changed"),
                                            "MosaicRenderer: ERROR: Movie seek failed"));
}

TEST_F(Renderer, FailsWithoutDeliveringAnything) {
    // Each obstacle below stays in place while the next is added, so the test also fixes which
    // complaint wins: an empty layout is reported ahead of all the others.
    const auto expectFailure = [&](const char* reason) {
        EXPECT_EQ(run(), EFailure);
        EXPECT_THAT(recorder.lines.back(), HasSubstr(reason));
        EXPECT_TRUE(tiles.empty());
    };
    const ServerSideImage small(tic_grey_image(Pan::kWidth, Pan::kHeight - 1));
    renderer->setMask(&small);
    expectFailure("mask is smaller");
    pan.frames = 0;
    expectFailure("No frame");
    renderer->setScaleFactor(1e9);
    expectFailure("too large");
    renderer->setMaximumTileArea(0);
    expectFailure("not positive");
    layout = {};
    expectFailure("Layout is empty or not set");
}

}  // namespace
}  // namespace Tarrow
