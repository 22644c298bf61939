/*
 * Exercises the public image functions for blending, resampling, copying, filtering, morphology
 * and measuring on tiny pictures with hand-computed bytes, using a direct per-pixel formula or
 * SciPy where there are too many values to list. Target pictures start with known content, which
 * shows what stays untouched outside a region. Where a target also serves as input, the expected
 * values come from its content before the call. Regions reaching outside a picture are refused by
 * most functions here, but insert clips them.
 */
#include "quarnel/image/ImageUtilities.h"

#include <gmock/gmock.h>

#include "tests/core/src/image/Pictures.h"
#include "tests/core/src/image/matrix/Fixtures.h"

namespace quarnel::test {
namespace {

using planes::bounds;
using testing::ElementsAre;

TEST(ImageUtilities, BlendsByPorterAndDuff) {
    const Picture first({1, 1}, Image::RGBA32, {200, 100, 0, 153});  // alpha 0.6
    const Picture second({1, 1}, Image::BGRA32, {250, 50, 10, 51});  // alpha 0.2
    // Indexed by the operation, so the rows must follow the enum's numbering. Results are
    // premultiplied and cut down to whole numbers. For OVER, red is 200 * 0.6 + 10 * 0.2 * 0.4 =
    // 120.8, stored as 120, and alpha is 255 * 0.68 = 173.4, stored as 173. The second picture
    // stores blue first, so its red is 10, not 250.
    const Bytes expected[] = {
        {120, 64, 20, 173}, {24, 12, 0, 30}, {96, 48, 0, 122}, {24, 16, 20, 51}, {96, 52, 20, 142}};
    Picture result({1, 1}, Image::RGBA32, {0});
    for (auto operation : {Image::OVER, Image::IN, Image::OUT, Image::ATOP, Image::XOR}) {
        ASSERT_TRUE(ImageUtilities::alphaBlend(result, first, second, bounds(first), operation));
        EXPECT_EQ(pixelsOf(result), expected[operation]);
    }
    EXPECT_FALSE(
        ImageUtilities::alphaBlend(result, first, second, {-1, 0, Size(1, 1)}, Image::OVER));
}

TEST(ImageUtilities, BlendsWholeRowsExactlyAndOnlyInTheRegion) {
    const Picture first = Picture::noise({77, 50}, Image::BGRA32, 1);
    const Picture second = Picture::noise({77, 50}, Image::BGRA32, 2);
    // The same seed makes this equal to the first picture; it is both the first operand and the
    // target of the blend.
    Picture result = Picture::noise({77, 50}, Image::BGRA32, 1);
    ASSERT_TRUE(result.alphaBlend(result, second, {3, 1, Size(71, 48)}, Image::OVER));

    const Bytes a = pixelsOf(first), b = pixelsOf(second);
    Bytes expected = a;
    for (std::size_t i = 0; i < a.size(); ++i) {
        const std::size_t x = i / 4 % 77, y = i / 4 / 77;
        if (x < 3 || x >= 74 || y < 1 || y >= 49) continue;
        // With four bytes per pixel, setting the two lowest bits of an index gives the alpha byte
        // of the same pixel.
        const int alphaA = a[i | 3], alphaB = b[i | 3];
        // Alpha blends by the same formula as a colour of 255, since its own weight is already in
        // the alpha factors.
        const int valueA = i % 4 == 3 ? 255 : a[i], valueB = i % 4 == 3 ? 255 : b[i];
        expected[i] = (valueA * alphaA * 255 + valueB * alphaB * (255 - alphaA)) / (255 * 255);
    }
    EXPECT_TRUE(pixelsOf(result) == expected);
}

TEST(ImageUtilities, ResamplesToTheNearestPixel) {
    const Picture source({4, 1}, Image::GREYSCALE, {1, 2, 3, 4});
    Picture result({4, 1}, Image::GREYSCALE, {9});
    vision::Homography transform;
    transform.setTranslation(0.8, 0);
    ASSERT_TRUE(ImageUtilities::insert(result, {-5, 0, Size(50, 1)}, source, {1, 0, Size(50, 1)},
                                       transform));
    // The transform works in picture coordinates, not relative to the regions. Target 2 reads
    // source 2 - 0.8 = 1.2, nearest 1, value 2, and target 3 reads source 2, value 3. Target 1
    // would read source 0, which lies left of the source region, so it stays 9.
    EXPECT_THAT(pixelsOf(result), ElementsAre(9, 9, 2, 3));
    transform.clear();
    EXPECT_FALSE(ImageUtilities::insert(result, bounds(result), source, bounds(source), transform));

    ASSERT_TRUE(ImageUtilities::scale(result, source, 0.5, 1));
    // At half width only two pixels are written, from source columns 0 and 2; the 2 and 3 behind
    // them are left from the insert above.
    EXPECT_THAT(pixelsOf(result), ElementsAre(1, 3, 2, 3));
    EXPECT_FALSE(ImageUtilities::scale(result, source, 2, 1));
}

TEST(ImageUtilities, CopiesChannelsAndRefusesRegionsOutside) {
    Picture colour({2, 1}, Image::BGR32, {1, 2, 3, 4});
    Picture grey({2, 1}, Image::GREYSCALE, {9});
    // Red is the third byte in BGR32, so the grey 9 replaces the second pixel's 3. The copy in the
    // other direction then reads red back as 3 and 9.
    ASSERT_TRUE(ImageUtilities::copy(colour, grey, Image::RED, {1, 0, Size(1, 1)}));
    EXPECT_THAT(pixelsOf(colour), ElementsAre(1, 2, 3, 4, 1, 2, 9, 4));
    ASSERT_TRUE(ImageUtilities::copy(grey, colour, Image::RED, bounds(grey)));
    EXPECT_THAT(pixelsOf(grey), ElementsAre(3, 9));
    // Two columns starting at x = 1 do not fit into a picture two pixels wide.
    EXPECT_FALSE(ImageUtilities::copy(grey, grey, bounds(grey), {1, 0}));
    EXPECT_FALSE(ImageUtilities::copy(grey, colour));
    EXPECT_FALSE(ImageUtilities::convert(grey, colour, Image::RGB24));
}

TEST(ImageUtilities, FilterEqualsSciPy) {
    const Doubles values = randomMatrix(7, 9);
    // The kernel is not symmetric, so applying it without mirroring would show. Its entries are
    // multiples of a quarter, which makes exact halves possible: these must round up, as isNear
    // allows no tolerance by default.
    const Doubles kernel = matrixOf({{0.5, -0.75, 0}, {0, 1, 0.25}, {0.25, 0, 0}});
    Image image;
    ASSERT_TRUE(values.toImage(image, true));
    ASSERT_TRUE(ImageUtilities::filter(image, image, kernel));
    Floats result;
    ASSERT_TRUE(ImageUtilities::toMatrix(result, image));
    EXPECT_TRUE(isNear(
        result, numpy("np.floor(scipy.ndimage.convolve(a, b, mode='nearest') + 0.5).clip(0, 255)",
                      values, kernel)));

    Doubles spectrum;
    ASSERT_TRUE(ImageUtilities::fft(spectrum, image));
    // The 9 columns are padded to the next power of two, 16. The first coefficient is the sum of
    // the pixels, which padding with zeros does not change.
    EXPECT_EQ(spectrum.getNumberOfColumns(), 16U);
    EXPECT_NEAR(spectrum(0, 0), result.sum(), 1e-9);
}

TEST(ImageUtilities, MorphologyThresholdsAndClipsItsWindow) {
    const Picture source({7, 1}, Image::GREYSCALE, {200, 127, 126, 0, 0, 0, 0});
    Picture result({7, 1}, Image::GREYSCALE, {9});
    ASSERT_TRUE(ImageUtilities::dilate(result, source, {4, 4}, {2, 0, Size(4, 1)}));
    // A pixel counts as set from 127 on, so 126 does not. The window of width 4 reaches two
    // columns to the left: x = 3 still sees the 127 at x = 1, x = 4 does not. Source pixels left
    // of the region are read too.
    EXPECT_THAT(pixelsOf(result), ElementsAre(9, 9, 255, 255, 0, 0, 9));
    // The window is cut at the picture's border, even for the largest possible height. At x = 0 it
    // covers just 200 and 127, both set; at x = 1 it includes 126 and erodes to 0.
    ASSERT_TRUE(ImageUtilities::erode(result, source, {3, ~0U}, bounds(source)));
    EXPECT_THAT(pixelsOf(result), ElementsAre(255, 0, 0, 0, 0, 0, 0));
    EXPECT_FALSE(ImageUtilities::erode(result, source, {3, 3}, {1, 0, Size(7, 1)}));
}

TEST(ImageUtilities, MeasuresWrappedImagesOfOddSizeWithinTheirPlanes) {
    // A 3 x 3 picture in this format has only one sample in each chroma plane, so the last column
    // and row have none of their own. The image refers to these buffers, which must therefore
    // outlive it.
    Bytes y(9, 235), u{128}, v{128};
    unsigned char* planes[] = {y.data(), u.data(), v.data()};
    Image image;
    ASSERT_TRUE(image.assignReference(planes, Size(3, 3), Image::YUV420, Image::TOP_LEFT, 3));
    double means[3];
    ASSERT_TRUE(ImageUtilities::mean(means, image, bounds(image)));
    EXPECT_THAT(means, ElementsAre(235, 128, 128));

    Picture grey({3, 3}, Image::GREYSCALE, {0});
    const double weights[] = {0.25, 0.25, 0};
    ASSERT_TRUE(ImageUtilities::toGreyscale(grey, image, weights));
    int counters[256];
    ASSERT_TRUE(ImageUtilities::getLuminosityHistogram(counters, grey));
    // Luma 235 with neutral chroma is white in video range, and two weights of a quarter give
    // about half of 255.
    EXPECT_EQ(counters[127], 9);
}

TEST(ImageUtilities, FindsThePeakOfAQuadratic) {
    double x = 9, y = 9, peak = 9;
    // Samples a quadratic with the value 10 at its extremum (peakX, -0.5) on a grid from -1 to 1,
    // stored row by row. A negative yCurvature makes it a maximum, a positive one a saddle.
    const auto fit = [&](double peakX, double yCurvature) {
        double grid[3][3];
        for (int i = 0; i < 9; ++i) {
            const double dx = i % 3 - 1 - peakX, dy = i / 3 - 1 + 0.5;
            grid[i / 3][i % 3] = 10 - dx * dx + yCurvature * dy * dy + 0.5 * dx * dy;
        }
        return ImageUtilities::subpixelMaxima(x, y, peak, grid);
    };
    ASSERT_TRUE(fit(0.25, -2));
    EXPECT_TRUE(isNear(matrixOf({{x, y, peak}}), matrixOf({{0.25, -0.5, 10}}), 1e-6));
    // A peak at x = 1.5 lies beyond the outermost sample, so the fit is rejected.
    EXPECT_FALSE(fit(1.5, -2));
    // For a saddle the call succeeds but falls back to the centre. The && makes sure the fit has
    // run before x and y are read.
    EXPECT_TRUE(fit(0.25, 2) && x == 0 && y == 0) << "a saddle";
}

}  // namespace
}  // namespace quarnel::test
