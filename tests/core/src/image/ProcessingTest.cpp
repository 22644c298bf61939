/*
 * Tests operations that compute new pixels or measures: inserting, scaling, blending, filtering,
 * morphology, masking, deinterlacing and statistics. Larger noise pictures go through scipy, which
 * hands them to a Python script and returns its bytes, usually compared with a margin of one level
 * for rounding. Small pictures have results that can be worked out by hand. Many tests also run an
 * operation in place or check that unsuitable arguments are refused.
 */
#include <cmath>
#include <complex>
#include <numbers>

#include "quarnel/image/Homography.h"
#include "quarnel/image/Matrix.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

Bytes scipy(const std::string& operation, const Image& image, const std::vector<double>& numbers) {
    Arguments arguments{operation, std::to_string(image.getWidth()),
                        std::to_string(image.getHeight()),
                        std::to_string(image.getBytesPerPixel())};
    for (const double number : numbers) {
        // to_string writes six decimals, so the script sees rounded numbers if a test uses finer
        // ones.
        arguments.push_back(std::to_string(number));
    }
    const Bytes pixels = pixelsOf(image);
    const std::string result = runPython("tests/core/src/image/reference.py", arguments,
                                         std::string(pixels.begin(), pixels.end()));
    return {result.begin(), result.end()};
}

// The number of values must be rows times columns; nothing here checks it.
Matrix<double> matrixOf(unsigned int rows, unsigned int columns,
                        const std::vector<double>& values) {
    Matrix<double> matrix;
    EXPECT_TRUE(matrix.setRealValues(values.data(), rows, columns, Matrix<double>::ROW_MAJOR));
    return matrix;
}

TEST(ImageCopy, PlacesARegionOnlyWhereItFits) {
    const Picture source({2, 2}, Image::GREYSCALE, {1, 2, 3, 4});
    Picture destination({3, 2}, Image::GREYSCALE, {0});
    // Column 1 of the source, 2 and 4, goes to column 2. The calls below would cross an edge of
    // either image and are refused, not cut down.
    ASSERT_TRUE(source.copy(destination, Rectangle(1, 0, {1, 2}), Point(2, 0)));
    EXPECT_EQ(pixelsOf(destination), (Bytes{0, 0, 2, 0, 0, 4}));
    EXPECT_FALSE(source.copy(destination, Rectangle(0, 0, {2, 2}), Point(-1, 0)));
    EXPECT_FALSE(source.copy(destination, Rectangle(0, 0, {2, 2}), Point(2, 0)));
    EXPECT_FALSE(source.copy(destination, Rectangle(-1, 0, {2, 2})));
}

TEST(ImageInsert, PerspectiveMatchesSciPy) {
    const std::vector transform{0.91, 0.13, 4.37, -0.08, 1.07, 2.21, 0.0011, -0.0007, 1.0};
    const Picture source = Picture::noise({61, 47}, Image::RGB24);
    // Pixels that the source does not reach keep this 50, so the script has to use the same
    // background.
    Picture destination({61, 47}, Image::RGB24, {50});
    ASSERT_TRUE(source.insert(destination, matrixOf(3, 3, transform), true));
    EXPECT_LE(largestDifference(pixelsOf(destination), scipy("warp", source, transform)), 1);
}

TEST(ImageInsert, ShiftsTurnsAndRefuses) {
    const Picture source({2, 2}, Image::GREYSCALE, {1, 2, 3, 4});
    Picture destination({3, 3}, Image::GREYSCALE, {9});
    ASSERT_TRUE(source.insert(destination, 1, 1, 0, 1, false));
    const Bytes shifted = fromHex("090909 090102 090304");
    EXPECT_EQ(pixelsOf(destination), shifted);

    // A matrix of one row is no transform, and the region in the next call starts outside the
    // destination. Both must leave the pixels as they were.
    EXPECT_FALSE(source.insert(destination, matrixOf(1, 3, {1, 0, 0}), true));
    EXPECT_FALSE(source.insert(destination, Rectangle(-1, 0, {2, 2}), planes::bounds(source),
                               vision::Homography(), true));
    EXPECT_EQ(pixelsOf(destination), shifted);

    // A quarter turn with a shift of 2 takes (x, y) to (2 - y, x): the 2 at (2, 1) moves to (1,
    // 2). The image is both source and destination, so it must be read as it was before the first
    // write.
    ASSERT_TRUE(destination.insert(destination, 2, 0, std::numbers::pi / 2, 1, true));
    EXPECT_EQ(pixelsOf(destination), fromHex("090909 030109 040209"));
    destination.setOrigin(Image::BOTTOM_LEFT);
    // The two images now have different origins, and that is refused.
    EXPECT_FALSE(source.insert(destination, vision::Homography(), true));

    Picture yuv = Picture::noise({4, 4}, Image::YUV420);
    // YUV420 takes an affine matrix of two rows, even in place, but not the square one below with
    // 2 in its last element.
    EXPECT_TRUE(yuv.insert(yuv, matrixOf(2, 3, {2, 0, 0, 0, 2, 0}), false));
    EXPECT_FALSE(yuv.insert(yuv, matrixOf(3, 3, {1, 0, 0, 0, 1, 0, 0, 0, 2}), false));
}

TEST(ImageInsert, MirrorsAboutPixelCentres) {
    const Picture source({3, 1}, Image::GREYSCALE, {1, 2, 3});
    Picture destination({3, 1}, Image::GREYSCALE, {9});
    // The matrix takes x to 2 - x, so column 0 goes to 2 and column 1 stays. This is exact only if
    // whole coordinates mean pixel centres; with centres at one half the result would be shifted
    // by a column.
    ASSERT_TRUE(source.insert(destination, matrixOf(2, 3, {-1, 0, 2, 0, 1, 0}), false));
    EXPECT_EQ(pixelsOf(destination), (Bytes{3, 2, 1}));
}

TEST(ImageScale, MatchesSciPyAndRoundsTheSize) {
    const Picture source = Picture::noise({31, 20}, Image::RGB24);
    Image scaled;
    ASSERT_TRUE(source.scale(scaled, 1.5, 0.63));
    // A different output size fails here too, because runs of unequal length count as 256 apart.
    EXPECT_LE(largestDifference(pixelsOf(scaled), scipy("scale", source, {1.5, 0.63})), 1);
    // The factor 0.001 would leave no pixel and 1e300 does not fit any size.
    for (const double factor : {0.0, -1.0, 0.001, 1e300, double{NAN}}) {
        EXPECT_FALSE(source.scale(scaled, factor));
    }

    ASSERT_TRUE(Picture({10, 10}, Image::YUV420, {77}).scale(scaled, 1.3));
    // A side of 13 is not possible in YUV420, so it becomes 12, and the three planes take 12 * 12
    // * 3 / 2 bytes.
    EXPECT_EQ(pixelsOf(scaled), Bytes(12 * 12 * 3 / 2, 77));
    Picture filled({1, 1}, Image::RGB32, {9});
    ASSERT_TRUE(Picture({2, 2}, Image::RGB32, {5}).scale(filled, 0.5));
    // The fourth byte of RGB32 has no meaning, so it keeps the 9 it had before.
    EXPECT_EQ(pixelsOf(filled), (Bytes{5, 5, 5, 9}));
}

TEST(ImageBlend, PremultipliesAndChecksItsOperands) {
    const Picture front({1, 1}, Image::RGBA32, {255, 0, 0, 51});
    const Picture back({1, 1}, Image::RGBA32, {0, 0, 255, 255});
    Picture result({1, 1}, Image::RGBA32, {0});
    const Rectangle all = planes::bounds(front);
    ASSERT_TRUE(front.alphaBlend(result, back, all, Image::OVER));
    // An alpha of 51 is one fifth: the red is multiplied down to 51, and the opaque blue behind
    // keeps four fifths, 204.
    EXPECT_LE(largestDifference(pixelsOf(result), {51, 0, 204, 255}), 1);
    EXPECT_FALSE(front.alphaBlend(result, back, all, Image::AlphaBlendOperationEnum{5}));
    result.setColorSpace(Image::BGRA32);
    EXPECT_FALSE(front.alphaBlend(result, back, all, Image::OVER));
}

TEST(ImageFilter, AnAsymmetricKernelMatchesSciPyButForAlpha) {
    // The weights differ under any flip, so a kernel applied in mirrored order would show.
    const std::vector weights{0.3, 0.0,  -0.1, 0.05, 0.2, 0.0, 0.1, 0.4,
                              0.0, -0.2, 0.15, 0.0,  0.0, 0.1, 0.0};
    std::vector<double> numbers{3, 5};
    numbers.insert(numbers.end(), weights.begin(), weights.end());
    Picture image = Picture::noise({33, 21}, Image::RGBA32);
    const Bytes before = pixelsOf(image);
    Bytes expected = scipy("convolve", image, numbers);
    for (std::size_t i = 3; i < before.size(); i += 4) {
        // Alpha is not filtered, so the script's values for it are replaced by the original ones.
        expected[i] = before[i];
    }
    Image filtered;
    ASSERT_TRUE(image.filter(filtered, matrixOf(3, 5, weights)));
    EXPECT_LE(largestDifference(pixelsOf(filtered), expected), 1);
    ASSERT_TRUE(image.filter(image, matrixOf(3, 5, weights)));
    EXPECT_EQ(pixelsOf(image), pixelsOf(filtered));
    // A kernel with an even number of rows has no middle and is refused.
    EXPECT_FALSE(image.filter(filtered, matrixOf(2, 3, weights)));
}

TEST(ImageFilter, FixedKernels) {
    const Picture falling({3, 1}, Image::GREYSCALE, {30, 10, 0});
    Image result;
    ASSERT_TRUE(falling.applyHorizontalSobelFilter(result));
    // The left neighbour minus the right one, with edge pixels repeated, times 1 + 2 + 1: (30 -
    // 10) * 4 = 80, then 30 * 4 and 10 * 4.
    EXPECT_EQ(pixelsOf(result), (Bytes{80, 120, 40}));
    ASSERT_TRUE(Picture({1, 3}, Image::GREYSCALE, {30, 10, 0}).applyVerticalSobelFilter(result));
    EXPECT_EQ(pixelsOf(result), (Bytes{80, 120, 40}));
    ASSERT_TRUE(falling.applyLaplacianFilter(result));
    // Four times the pixel minus its neighbours: 120 - 30 - 10 - 30 - 30 = 20. The other two come
    // to -10 and are held at 0.
    EXPECT_EQ(pixelsOf(result), (Bytes{20, 0, 0}));
    ASSERT_TRUE(Picture({2, 2}, Image::YUV420, {128}).applyGaussianFilter(result, 1, 5));
    // The result is RGB with three bytes for each of four pixels. Luma 128 is stretched to (128 -
    // 16) * 255 / 219 = 130.
    EXPECT_EQ(pixelsOf(result), Bytes(12, 130));
    EXPECT_FALSE(falling.applyGaussianFilter(result, 1, 4));
}

TEST(ImageMorphology, ReadsAroundARegionOnlyWhereAllOfItsWindowsFit) {
    Picture image = Picture::noise({19, 13}, Image::BGR24);
    const Bytes expected = scipy("dilate", image, {4, 3});
    ASSERT_TRUE(image.dilate({4, 3}));
    EXPECT_EQ(pixelsOf(image), expected);

    Picture row({6, 1}, Image::GREYSCALE, {1, 5, 6, 7, 2, 9});
    ASSERT_TRUE(row.erode({3, 1}, Rectangle(1, 0, {3, 1})));
    // All windows fit into the image, so pixels beside the region count: column 1 becomes the
    // least of 1, 5 and 6. Each window reads the levels from before the change.
    EXPECT_EQ(pixelsOf(row), (Bytes{1, 1, 5, 2, 2, 9}));
    ASSERT_TRUE(row.dilate({3, 1}, Rectangle(3, 0, {3, 1})));
    // The region touches the right edge, so its last window does not fit and nothing outside the
    // region is read. Column 3 therefore ignores the 5 beside it and stays 2.
    EXPECT_EQ(pixelsOf(row), (Bytes{1, 1, 5, 2, 9, 9}));
    EXPECT_FALSE(row.dilate({3, 1}, Rectangle(0, 0, {2, 1})));
}

TEST(ImageMask, PaintsInEachColorSpace) {
    // Where the mask is zero the colour is painted; elsewhere the pixel stays.
    const Picture mask({2, 1}, Image::GREYSCALE, {1, 0});
    const std::pair<Image::ColorSpaceEnum, Bytes> cases[] = {
        {Image::GREYSCALE, {7, 76}},
        {Image::BGRA32, {7, 7, 7, 7, 0, 0, 255, 7}},
        {Image::YUV444, {7, 81, 7, 91, 7, 239}}};
    for (const auto& [space, expected] : cases) {
        Picture image({4, 2}, space, {7});
        // Without a region the mask must be as large as the image.
        EXPECT_FALSE(image.mask(mask, Color(255, 0, 0)));
        Image masked;
        ASSERT_TRUE(image.mask(masked, mask, Rectangle(1, 1, {2, 1}), Color(255, 0, 0)));
        EXPECT_EQ(pixelsOf(masked), expected);
    }
}

TEST(ImageMask, KeepsTheSourcesAlphaAndARefusedImage) {
    const Picture mask({2, 1}, Image::GREYSCALE, {1, 0});
    const Picture source({2, 1}, Image::RGBA32, {1, 2, 3, 4, 5, 6, 7, 8});
    Picture used({2, 1}, Image::RGBA32, {99});
    ASSERT_TRUE(source.mask(used, mask, Color(10, 20, 30)));
    // Alpha comes from the source even for the painted pixel: it is 8, neither opaque nor the 99
    // that was there.
    EXPECT_EQ(pixelsOf(used), (Bytes{1, 2, 3, 4, 10, 20, 30, 8}));

    Picture subsampled({4, 2}, Image::YUV422, {7});
    EXPECT_FALSE(subsampled.mask(subsampled, mask, Rectangle(0, 0, {2, 1}), Color(0, 0, 0)));
    EXPECT_EQ(subsampled.getSize(), Size(4, 2));
}

TEST(ImageDeinterlace, SparesTheLastTwoOddRows) {
    Picture image({1, 8}, Image::GREYSCALE, {10, 99, 13, 99, 20, 99, 30, 99});
    ASSERT_TRUE(image.deinterlace());
    // Odd rows become the mean of the rows around them, with halves going to the even number: 11.5
    // gives 12 and 16.5 gives 16.
    EXPECT_EQ(pixelsOf(image), (Bytes{10, 12, 13, 16, 20, 99, 30, 99}));
    EXPECT_FALSE(Picture({1, 5}, Image::GREYSCALE, {0}).deinterlace());
}

TEST(ImageMeasure, CentroidHistogramAndSums) {
    Point<unsigned int> centroid;
    // Multiplying by a level and dividing by it again must give back the exact position, so every
    // level is tried for one that ends just below.
    for (int level = 1; level < 256; ++level) {
        Picture dot({8, 4}, Image::GREYSCALE, {0});
        dot.setGrey(7, 3, static_cast<unsigned char>(level));
        ASSERT_TRUE(dot.getCentroid(centroid));
        ASSERT_EQ(centroid, Point(7U, 3U));
    }
    ASSERT_TRUE(
        Picture({2, 2}, Image::YUV444, {16, 16, 16, 16, 128, 128, 128, 128, 128, 128, 128, 128})
            .getCentroid(centroid));
    // Luma 16 is black, so there is no weight at all; the call still succeeds and gives the
    // corner.
    EXPECT_EQ(centroid, Point(0U, 0U));

    const Picture image({2, 2}, Image::GREYSCALE, {0, 51, 255, 0});
    double histogram[256];
    ASSERT_TRUE(image.getNormalizedLuminosityHistogram(histogram));
    EXPECT_EQ(histogram[0], 0.5);
    EXPECT_EQ(histogram[51], 0.25);
    EXPECT_FALSE(Image().getNormalizedLuminosityHistogram(histogram));

    Matrix<double> table;
    ASSERT_TRUE(image.toSummedAreaTable(table));
    EXPECT_DOUBLE_EQ(table(0, 1), 0.2);
    // Levels count as fractions of 255, and each entry sums everything above and to the left: (51
    // + 255) / 255 = 1.2.
    EXPECT_DOUBLE_EQ(table(1, 1), 1.2);
}

TEST(ImageMeasure, MatricesAreExactInDoubleAndWholeInFloat) {
    const Picture red({2, 1}, Image::BGRA32, {0, 0, 255, 40});
    Matrix<double> exact;
    Matrix<float> whole;
    ASSERT_TRUE(red.toMatrix(exact));
    ASSERT_TRUE(red.toMatrix(whole));
    // Red weighs 0.299 * 255 = 76.245; the float matrix gets it rounded to a whole level.
    EXPECT_DOUBLE_EQ(exact(0, 1), 76.245);
    EXPECT_EQ(whole(0, 1), 76);
    ASSERT_TRUE(red.toMatrix(whole, Image::ALPHA));
    EXPECT_EQ(whole(0, 1), 40);

    double memory[1];
    // The matrix now wraps room for one value, while the picture needs two columns, so it cannot
    // grow to take them.
    ASSERT_TRUE(exact.assignReference(memory, 1, 1, Matrix<double>::REAL));
    EXPECT_FALSE(red.toMatrix(exact));
}

TEST(ImageMeasure, TheSpectrumIsThatOfThePaddedPicture) {
    const Picture image = Picture::noise({3, 5}, Image::GREYSCALE);
    Matrix<double> spectrum;
    ASSERT_TRUE(image.fft(spectrum));
    // Each side is padded to a power of two: 5 rows to 8 and 3 columns to 4.
    ASSERT_EQ(spectrum.getNumberOfRows(), 8U);
    ASSERT_EQ(spectrum.getNumberOfColumns(), 4U);
    const Bytes levels = pixelsOf(image);
    for (unsigned int v = 0; v < 8; ++v) {
        for (unsigned int u = 0; u < 4; ++u) {
            std::complex<double> expected;
            // Sums over the picture's own pixels only, since zero padding adds nothing, but the
            // turns are counted over the padded sides. The pixel index splits into column i % 3
            // and row i / 3.
            for (unsigned int i = 0; i < levels.size(); ++i) {
                const double turns = u * (i % 3) / 4.0 + v * (i / 3) / 8.0;
                expected += std::polar<double>(levels[i], -2 * std::numbers::pi * turns);
            }
            const std::complex actual(spectrum.getRealValue(v, u),
                                      spectrum.getImaginaryValue(v, u));
            // The margin is relative to the first entry, the sum of all levels, which no other
            // entry exceeds in magnitude.
            EXPECT_LT(std::abs(actual - expected), 1e-5 * spectrum(0, 0));
        }
    }
}

}  // namespace
}  // namespace quarnel::test
