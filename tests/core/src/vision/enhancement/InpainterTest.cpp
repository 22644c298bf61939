/*
 * Checks the filling of masked holes by scratching photographs along known curves and comparing
 * the mended pixels with the originals. The inpainter is first initialized with a mask, a region
 * of it and an algorithm, and then applied to a region of the same size in a frame. The fixture
 * owns the mask and walks its holes in frame coordinates, both to paint the scratches and to
 * measure the error.
 */
#include "quarnel/vision/Inpainter.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/src/vision/enhancement/Fixtures.h"

namespace quarnel::vision {
namespace {

using namespace test;

constexpr Inpainter::AlgorithmEnum kAlgorithms[] = {Inpainter::TELEA, Inpainter::NAVIER_STOKES};

struct Inpainting : testing::Test {
    Inpainting() {
        mask.setSize(320, 220);
        mask.clear();
        // Draws two thin curves: a slope that falls one row every two columns, from row 20 to 179,
        // and a sine between columns 120 and 180. The sine's row wraps at 220, so the first 100
        // rows are crossed twice.
        for (int i = 0; i < 320; ++i) {
            mask.setValue(i, 20 + i / 2, true);
            mask.setValue(150 + std::lround(30 * std::sin(i * 0.03)), i % 220, true);
        }
    }

    /// Calls `visit` with the offset in `pixelsOf` of each colour byte under the scratches.
    void forEachHole(const Image& frame, auto visit) const {
        const unsigned int bytes = frame.getBytesPerPixel();
        for (unsigned int y = 0; y < 200; ++y) {
            for (unsigned int x = 0; x < 300; ++x) {
                if (!mask.getValue(inMask.getX() + x, inMask.getY() + y)) continue;
                // The same step x, y is added to both regions' corners. Mask pixel (10, 25) is
                // step (0, 20) and so frame pixel (120, 20); in RGB24 at a width of 500 its first
                // byte is (20 * 500 + 120) * 3 = 30360.
                const auto pixel = (inFrame.getY() + y) * frame.getWidth() + inFrame.getX() + x;
                // Stops before the alpha, which is not to be mended; a grey pixel has just one
                // byte.
                for (unsigned int c = 0; c < std::min(bytes, 3U); ++c) visit(pixel * bytes + c);
            }
        }
    }

    Picture scratched(const Image& frame, unsigned char level) const {
        Bytes pixels = pixelsOf(frame);
        forEachHole(frame, [&](std::size_t i) { pixels[i] = level; });
        return {frame.getSize(), frame.getColorSpace(), pixels};
    }

    // The corners differ on purpose, so that mixing up mask and frame coordinates would show. Both
    // sizes must be equal.
    const Rectangle inMask{10, 5, {300, 200}};
    const Rectangle inFrame{120, 0, {300, 200}};
    Mask mask;
    Inpainter inpainter;
    Image output;
};

TEST_F(Inpainting, MendsThinScratchesAndTouchesNothingElse) {
    for (const auto algorithm : kAlgorithms) {
        ASSERT_TRUE(inpainter.initialize(mask, inMask, 2, algorithm));
        for (const auto space : {Image::RGB24, Image::BGRA32, Image::GREYSCALE}) {
            const Photo photo("fruits.jpg", space);
            ASSERT_TRUE(inpainter.inpaint(output, scratched(photo, 255), inFrame));
            // Painting the holes black in both pictures leaves only the surroundings and the alpha
            // to compare, and these must match exactly.
            EXPECT_TRUE(samePixels(scratched(output, 0), scratched(photo, 0)));

            const Bytes mended = pixelsOf(output), truth = pixelsOf(photo);
            double error = 0, count = 0;
            // Averages the absolute error over the hole bytes alone; over the whole frame the
            // untouched pixels would hide it.
            forEachHole(photo, [&](std::size_t i) {
                error += std::abs(mended[i] - truth[i]);
                ++count;
            });
            RecordProperty(std::to_string(algorithm) + "_" + std::to_string(space),
                           std::to_string(error / count));
            EXPECT_LT(error / count, 5) << algorithm << ' ' << space;

            ASSERT_TRUE(inpainter.inpaint(output, scratched(photo, 0), inFrame));
            EXPECT_TRUE(pixelsOf(output) == mended) << "what the holes held does not matter";
        }
    }
}

TEST_F(Inpainting, FillsRegionsAsThinAsOneRow) {
    ASSERT_TRUE(mask.setSize(9, 1));
    mask.clear();
    mask.setValue(1, 0, true);
    // The 255 lies in the hole and must give way to the 80 around it, here with input and output
    // being the same image.
    Picture frame({9, 1}, Image::GREYSCALE, {80, 255, 80, 80, 80, 80, 80, 80, 80});
    ASSERT_TRUE(inpainter.initialize(mask, planes::bounds(frame), 1, Inpainter::NAVIER_STOKES));
    ASSERT_TRUE(inpainter.inpaint(frame, frame, planes::bounds(frame)));
    EXPECT_EQ(pixelsOf(frame), Bytes(9, 80));
}

TEST_F(Inpainting, RefusesWhatDoesNotFit) {
    // The width of 420 is just what the frame region needs, 120 + 300.
    const auto frame = Picture::noise({420, 202}, Image::YUV420);
    ASSERT_TRUE(inpainter.initialize(mask, inMask, 1, Inpainter::TELEA));
    EXPECT_TRUE(inpainter.inpaint(output, frame, inFrame));
    EXPECT_EQ(output.getColorSpace(), Image::RGB24);
    // 201 rows fit into this frame but not the 200 rows of the mask region; below, 121 + 300
    // passes the right edge by one.
    EXPECT_FALSE(inpainter.inpaint(output, frame, {0, 0, {300, 201}}));
    EXPECT_FALSE(inpainter.inpaint(output, frame, {121, 0, {300, 200}}));

    // A failed initialization also drops the earlier valid one, so the inpainter refuses to work
    // afterwards.
    EXPECT_FALSE(inpainter.initialize(mask, inMask, 0.5, Inpainter::TELEA));
    EXPECT_FALSE(inpainter.isInitialized());
    EXPECT_FALSE(inpainter.inpaint(output, frame, inFrame));
    // 21 + 300 = 321 is one column more than the mask has.
    EXPECT_FALSE(inpainter.initialize(mask, {21, 0, {300, 200}}, 3, Inpainter::TELEA));
    EXPECT_FALSE(inpainter.initialize(mask, {}, 3, Inpainter::TELEA));
    mask.clear();
    mask.reverse();
    EXPECT_FALSE(inpainter.initialize(mask, inMask, 3, Inpainter::TELEA)) << "all is to be filled";
}

}  // namespace
}  // namespace quarnel::vision
