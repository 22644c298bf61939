/*
 * Checks contrast enhancement and debanding, both against NumPy on packed images and through the
 * arguments they must refuse. The enhancer measures histograms in one region, applies the result
 * in another, and keeps the histograms for later frames unless told to update them. The debander
 * takes only a frame and a region. Each has a fixture that initializes it, and in both cases an
 * empty region stands for a default and a YUV frame comes out as BGR24.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/core.hpp>

#include "core/src/image/PlaneViews.h"
#include "quarnel/vision/ColorEnhancer.h"
#include "quarnel/vision/Debander.h"
#include "tests/core/src/vision/enhancement/Fixtures.h"

namespace quarnel::vision {
namespace {

using namespace test;

constexpr Image::ColorSpaceEnum kPackedSpaces[] = {Image::RGB24, Image::BGRA32, Image::GREYSCALE};

struct ColorEnhancement : testing::Test {
    ColorEnhancement() { enhancer.initialize(); }

    // Enhances the whole frame with fixed levels, so that callers vary only the frame, the
    // measured region and whether to measure again.
    bool enhance(const Image& input, bool update, const Rectangle& measured = {}) {
        return enhancer.enhance(output, {}, input, measured, 0.01, 0.99, 0.5, update);
    }

    ColorEnhancer enhancer;
    Image output;
};

TEST_F(ColorEnhancement, EqualsNumPyInsideTheRegionAndCopiesTheRest) {
    // The two regions overlap but differ, so swapping the measured one with the enhanced one would
    // show. The numbers in the text for the script must stay equal to these.
    const Rectangle region(100, 31, {333, 400}), measured(50, 60, {301, 399});
    for (const auto space : kPackedSpaces) {
        Photo photo("aero1.jpg", space);
        const Bytes expected = byNumPy("enhance", photo, region, "50 60 301 399 0.02 0.97 0.4");
        ASSERT_TRUE(enhancer.enhance(output, region, photo, measured, 0.02, 0.97, 0.4, true));
        EXPECT_LE(largestDifference(pixelsOf(output), expected), 1) << space;
        // Working in place must give the same bytes as writing to a separate output, although the
        // measured region reaches into the enhanced one.
        ASSERT_TRUE(enhancer.enhance(photo, region, photo, measured, 0.02, 0.97, 0.4, true));
        EXPECT_TRUE(samePixels(photo, output));
    }
}

TEST_F(ColorEnhancement, SamplesTheCentreOfAYuvFrameByDefault) {
    const Photo photo("aero3.jpg", Image::YUV420);
    Image packed;
    ASSERT_TRUE(photo.convert(packed, Image::BGR24));
    // Bounds of -1 and 2 have to act like 0 and 1. The empty measured region becomes the frame
    // less a twentieth on each side: for 640 x 480 that is 32, 24 and 576 x 432.
    ASSERT_TRUE(enhancer.enhance(output, {}, photo, {}, -1, 2, 0.5, true));
    EXPECT_EQ(output.getColorSpace(), Image::BGR24);
    const Bytes expected =
        byNumPy("enhance", packed, planes::bounds(packed), "32 24 576 432 0 1 0.5");
    EXPECT_LE(largestDifference(pixelsOf(output), expected), 1);
}

TEST_F(ColorEnhancement, StretchesEachFrameByItsOwnHistogramHoweverNarrow) {
    // Includes flat frames, whose histogram has no width to stretch. The fourth list is the third
    // plus one, so that a frame almost like the one before still has to be measured anew.
    for (const Bytes& levels :
         {Bytes{128}, Bytes{0}, Bytes{90, 90, 95, 99, 101}, Bytes{91, 91, 96, 100, 102},
          Bytes{5, 5, 7, 8, 3}, Bytes{200, 200, 249, 250, 255}}) {
        const Picture frame({20, 20}, Image::GREYSCALE, levels);
        ASSERT_TRUE(enhance(frame, true));
        const Bytes expected =
            byNumPy("enhance", frame, planes::bounds(frame), "1 1 18 18 0.01 0.99 0.5");
        EXPECT_LE(largestDifference(pixelsOf(output), expected), 1) << int{levels[0]};
    }
}

TEST_F(ColorEnhancement, DoesNotTakeADarkPictureForItsBorders) {
    Photo night("leuvenA.jpg", Image::GREYSCALE);
    const cv::Mat pixels = planes::view(night);
    // The view shares the picture's memory and -1 keeps its type, so this darkens the photograph
    // itself: a level of 120 becomes 12.
    pixels.convertTo(pixels, -1, 0.1);
    // Share of pixels that are exactly 0.
    const auto countBlack = [](const Image& image) {
        const cv::Mat view = planes::view(image);
        return static_cast<double>(view.total() - cv::countNonZero(view)) / view.total();
    };
    // The input must hold hardly any black, or the limit below would say nothing about the
    // enhancer.
    ASSERT_LT(countBlack(night), 0.01);
    ASSERT_TRUE(enhance(night, true));
    EXPECT_LT(countBlack(output), 0.05);
}

TEST_F(ColorEnhancement, KeepsHistogramsForFramesOfTheSameChannels) {
    const Photo first("aero1.jpg"), second("aero3.jpg"), larger("building.jpg");
    const Photo grey("aero3.jpg", Image::GREYSCALE), swapped("aero3.jpg", Image::BGR24);
    const Rectangle usual(10, 10, {300, 300});
    // Measures one frame, then enhances the next without and with an update. Different outputs
    // mean that the kept histograms were used. A change of size or region does not discard them,
    // while a change of channel order or count does.
    const auto reuses = [&](const Image& before, const Image& next, const Rectangle& measured) {
        EXPECT_TRUE(enhance(before, true, usual));
        EXPECT_TRUE(enhance(next, false, measured));
        const Bytes kept = pixelsOf(output);
        EXPECT_TRUE(enhance(next, true, measured));
        return kept != pixelsOf(output);
    };
    EXPECT_TRUE(reuses(first, second, usual));
    EXPECT_TRUE(reuses(first, second, {11, 10, {300, 300}})) << "the region follows something";
    EXPECT_TRUE(reuses(first, larger, usual));
    EXPECT_FALSE(reuses(first, swapped, usual));
    EXPECT_FALSE(reuses(first, grey, usual));
    EXPECT_FALSE(reuses(grey, first, usual));
}

TEST_F(ColorEnhancement, RefusesBadArguments) {
    const auto frame = Picture::noise({40, 30}, Image::RGB24);
    EXPECT_FALSE(ColorEnhancer().enhance(output, {}, frame, {}, 0, 1, 0.5, true));
    EXPECT_FALSE(enhance(Image(), true));
    // The measured region ends at column 41 of a frame 40 wide.
    EXPECT_FALSE(enhance(frame, true, {1, 0, {40, 30}}));
    EXPECT_FALSE(enhancer.enhance(output, {0, -1, {4, 4}}, frame, {}, 0, 1, 0.5, true));
    EXPECT_FALSE(enhancer.enhance(output, {}, frame, {}, 0.6, 0.4, 0.5, true));
    EXPECT_FALSE(enhancer.enhance(output, {}, frame, {}, 0, NAN, 0.5, true));
    EXPECT_FALSE(enhancer.enhance(output, {}, frame, {}, 0, 1, NAN, true));
    // Not a number is refused as the upper bound and as the last level, but accepted as the lower
    // bound; a change in how the bounds are compared would show here.
    EXPECT_TRUE(enhancer.enhance(output, {}, frame, {}, NAN, 1, 0.5, true));
}

struct Debanding : testing::Test {
    Debanding() { debander.initialize(); }

    Debander debander;
    Image output;
};

TEST_F(Debanding, EqualsNumPyInsideTheRegionAndCopiesTheRest) {
    for (const auto space : kPackedSpaces) {
        // The grey case uses 128 columns, the narrowest width accepted, and the others an odd
        // width that is no multiple of a power of two.
        const Rectangle region(100, 17, {space == Image::GREYSCALE ? 128U : 533U, 200});
        Photo photo("aero1.jpg", space);
        ASSERT_TRUE(debander.deband(output, photo, region));
        // No rounding difference is allowed here, unlike in the enhancer's comparison.
        EXPECT_EQ(largestDifference(pixelsOf(output), byNumPy("deband", photo, region)), 0)
            << space;
        ASSERT_TRUE(debander.deband(photo, photo, region));
        EXPECT_TRUE(samePixels(photo, output));
    }
}

TEST_F(Debanding, TakesTheWholeOfAYuvFrameByDefault) {
    const auto frame = Picture::noise({1000, 8}, Image::YUV422);
    Image packed;
    ASSERT_TRUE(frame.convert(packed, Image::BGR24));
    // A height of 0 makes the region empty whatever its corner and width, so the whole frame is
    // taken.
    ASSERT_TRUE(debander.deband(output, frame, {3, 3, {200, 0}}));
    EXPECT_EQ(output.getColorSpace(), Image::BGR24);
    EXPECT_TRUE(pixelsOf(output) == byNumPy("deband", packed, planes::bounds(packed)));
}

TEST_F(Debanding, RefusesBadArguments) {
    const auto frame = Picture::noise({200, 4}, Image::RGB24);
    EXPECT_FALSE(Debander().deband(output, frame, {}));
    EXPECT_FALSE(debander.deband(output, frame, {0, 0, {127, 4}}));
    // Wide enough, but 73 + 128 = 201 passes the edge of a frame 200 wide.
    EXPECT_FALSE(debander.deband(output, frame, {73, 0, {128, 4}}));
    EXPECT_FALSE(debander.deband(output, Picture::noise({127, 4}, Image::RGB24), {}));
    EXPECT_FALSE(debander.deband(output, Image(), {}));
}

}  // namespace
}  // namespace quarnel::vision
