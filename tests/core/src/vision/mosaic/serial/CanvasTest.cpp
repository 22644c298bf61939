/*
 * Checks how pixels get onto the serial mosaic's canvas, through fills, warps and blending, and
 * how maps that bend a frame too much are told apart. The first tests work on small images of one
 * grey. The blending tests share a fixture that allocates the canvas and its weights, centres it
 * and clears it before strokes are laid on. Expected greys therefore depend on where the fixture
 * puts the frame's centre.
 */
#include "core/src/vision/mosaic/serial/Canvas.h"

#include <gtest/gtest.h>

#include "core/src/vision/mosaic/serial/CanvasOperations.h"
#include "core/src/vision/mosaic/serial/Distortion.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision::serial {
namespace {

using Bytes = std::array<int, 4>;

// Gives the bytes in memory order, not as red, green and blue. It reads four of them, so the image
// needs four bytes per pixel.
Bytes bytesAt(const Image& image, int x, int y) {
    const unsigned char* pixel = RegionKernels::getPixelAddress(image, {x, y});
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

struct Plain : Image {
    Plain(const Size& size, unsigned char grey, ColorSpaceEnum space = BGRA32) {
        setParameters(size, space, TOP_LEFT);
        clear();
        fillColorRectangle(*this, {0, 0, size}, {grey, grey, grey, 255});
    }
};

TEST(CanvasOperations, FillInTheImagesByteOrderOrNotAtAll) {
    const Color color(10, 20, 30, 40);
    Plain rgba({8, 6}, 0, Image::RGBA32), bgra({8, 6}, 0), rgb({8, 6}, 0, Image::RGB24);
    EXPECT_TRUE(fillColorRectangle(rgba, {4, 3, Size(4, 3)}, color));
    EXPECT_TRUE(fillColorRectangle(bgra, {4, 3, Size(4, 3)}, color));
    EXPECT_EQ(bytesAt(rgba, 7, 5), (Bytes{10, 20, 30, 40}));
    EXPECT_EQ(bytesAt(bgra, 4, 3), (Bytes{30, 20, 10, 40}));
    EXPECT_EQ(bytesAt(bgra, 3, 3), (Bytes{0, 0, 0, 255}));

    Plain grey({8, 6}, 0, Image::GREYSCALE);
    EXPECT_FALSE(fillColorRectangle(rgb, {0, 0, Size(1, 1)}, color));
    EXPECT_FALSE(fillGreyRectangle(rgba, {0, 0, Size(1, 1)}, 1));
    // The first reaches column 8 of an image whose columns end at 7, the second is empty. Both are
    // refused, not clipped.
    for (const Rectangle& bad : {Rectangle(4, 3, Size(5, 3)), Rectangle(1, 1, Size(0, 2))}) {
        EXPECT_FALSE(fillColorRectangle(rgba, bad, color));
        EXPECT_FALSE(fillGreyRectangle(grey, bad, 1));
    }
}

TEST(CanvasOperations, WarpRemakesADestinationOfAnotherKind) {
    const Plain source({8, 8}, 90);
    Plain destination({100, 100}, 7, Image::RGBA32);
    const auto warp = [&](const Size& from) {
        return warpIntoCanvas(destination, {2, 2, Size(48, 48)}, source, {0, 0, from}, Homography(),
                              Interpolation::Linear);
    };
    ASSERT_TRUE(warp({8, 8}));
    // 48 pixels from 2 on need 50, so the destination of 100 by 100 gives way to a smaller one.
    EXPECT_EQ(destination.getSize(), Size(50, 50));
    EXPECT_EQ(bytesAt(destination, 4, 4), (Bytes{90, 90, 90, 255}));
    EXPECT_EQ(bytesAt(destination, 20, 4), Bytes{});
    EXPECT_FALSE(warp({9, 8}));
}

TEST(Distortion, JudgesSidesDiagonalsAndArea) {
    const Rectangle region(0, 0, Size(100, 100));
    // The figures fit a change measured as 1 - smaller / larger. An area of 1.21 gives 0.174,
    // between 0.15 and 0.18, and a side doubled or halved gives 0.5. The shear keeps the area and
    // lengthens a side by 4%, but changes the diagonals by about 14%. A tolerance of 0 switches
    // the check off, even for NaN.
    const struct {
        tnl_matrix_3x3 map;
        double tolerance;
        bool distorted;
    } cases[] = {
        {test::similarity(70, 1, {0, 0}, {500, 9}), 0.001, false},
        {test::similarity(0, 1.1, {0, 0}), 0.15, true},  // By its area alone.
        {test::similarity(0, 1.1, {0, 0}), 0.18, false},
        {tnl_matrix_3x3{{2, 0, 0}, {0, 0.5, 0}, {0, 0, 1}}, 0.5, false},
        {tnl_matrix_3x3{{2, 0, 0}, {0, 0.5, 0}, {0, 0, 1}}, 0.49, true},
        {tnl_matrix_3x3{{1, 0.3, 0}, {0, 1, 0}, {0, 0, 1}}, 0.1, true},  // By its diagonals alone.
        {tnl_not_a_number<tnl_matrix_3x3>(), 1, true},
        {tnl_not_a_number<tnl_matrix_3x3>(), 0, false},
    };
    for (const auto& [map, tolerance, distorted] : cases) {
        EXPECT_EQ(isTooDistorted(test::toHomography(map), region, tolerance), distorted) << map;
    }
    EXPECT_FALSE(twists(test::toHomography(test::similarity(180, 3, {0, 0})), region));
    // The third row divides by 1 - 0.02 y, which passes zero at y = 50, inside the region.
    EXPECT_TRUE(
        twists(test::toHomography(tnl_matrix_3x3{{1, 0, 0}, {0, 1, 0}, {0, -0.02, 1}}), region));
}

struct BlendedCanvas : testing::Test {
    BlendedCanvas() {
        EXPECT_TRUE(canvas.allocate({100, 60}, 1));
        EXPECT_TRUE(canvas.allocateWeights());
        // The centre of a 40 by 40 frame comes to (50, 30), so column x of an unshifted frame lies
        // at x + 30.
        canvas.centerOn({20, 20});
        canvas.clearBuffers(background);
    }

    static Stroke strokeOf(const Image& frame, double shift) {
        return {frame,
                {0, 0, frame.getSize()},
                nullptr,
                test::toHomography(test::translation(shift, 0))};
    }

    int greyAt(int x) const { return bytesAt(canvas.image(), x, 30)[0]; }

    const Color background{64, 64, 64};
    const Plain dark{{40, 40}, 100}, light{{40, 40}, 200};
    Canvas canvas;
};

TEST_F(BlendedCanvas, KeepsEachPixelFromTheNearestFrameCentre) {
    ASSERT_TRUE(canvas.blend(strokeOf(dark, 0)));
    ASSERT_TRUE(canvas.blend(strokeOf(light, 0)));
    EXPECT_EQ(greyAt(50), 100);
    ASSERT_TRUE(canvas.blend(strokeOf(light, 20.5)));
    // The centres are now at 50 and 70.5, which puts the border between the frames at 60.25.
    EXPECT_EQ(greyAt(59), 100);
    EXPECT_EQ(greyAt(62), 200);
    // Column 90 falls on column 39.5 of the frame, half a pixel past its last one.
    EXPECT_EQ(greyAt(90), (64 + 200) / 2) << "the edge fades into the canvas";
    EXPECT_EQ(greyAt(91), 64);
}

TEST_F(BlendedCanvas, AMaskedPixelIsLeftToOtherFrames) {
    Mask mask;
    mask.setSize({40, 40});
    mask.clear({15, 0, Size(10, 40)});
    Stroke masked = strokeOf(dark, 0);
    masked.mask = &mask;
    ASSERT_TRUE(canvas.blend(masked));
    EXPECT_EQ(greyAt(50), 64);
    // Had the hidden pixel kept a weight, the first frame, centred at 50, would win here over this
    // one, centred at 60.
    ASSERT_TRUE(canvas.blend(strokeOf(light, 10)));
    EXPECT_EQ(greyAt(50), 200);

    // Nor does what it hides shine through at its edges.
    Plain captioned({40, 40}, 100);
    fillColorRectangle(captioned, {15, 0, Size(10, 40)}, {255, 255, 255, 255});
    Stroke moved = strokeOf(captioned, 0.4);
    moved.mask = &mask;
    canvas.clearBuffers(background);
    ASSERT_TRUE(canvas.blend(moved));
    EXPECT_EQ(greyAt(40), 100);
    // With a shift of 0.4, pixels beside the mask would mix in the white caption and rise above
    // 100.
    for (int x = 30; x < 70; ++x) EXPECT_LE(greyAt(x), 100) << x;
}

TEST_F(BlendedCanvas, ScrollsByMoreThanItsWidth) {
    ASSERT_TRUE(canvas.follow(strokeOf(dark, 0), background));
    ASSERT_TRUE(canvas.blend(strokeOf(dark, 0)));
    // The distance is ten canvas widths. The canvas is looked at after the last call, so one call
    // need not cover it.
    for (int i = 0; i < 120; ++i) ASSERT_TRUE(canvas.follow(strokeOf(light, 1000), background));
    EXPECT_EQ(greyAt(50), 64);
    ASSERT_TRUE(canvas.blend(strokeOf(light, 1000)));
    EXPECT_EQ(greyAt(50), 200);
}

}  // namespace
}  // namespace quarnel::vision::serial
