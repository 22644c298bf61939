/*
 * Runs the image kernels on small pictures and compares whole results with bytes worked out by
 * hand, with a plain copy or formula, or, for correlation scores, with NumPy. Pictures often start
 * with a filler value, so pixels a kernel should leave alone are checked along with those it
 * writes. Several tests also make a call that must be refused, reported as false or as a
 * KernelStatus depending on the kernel. The tracking test depends on call order: a TrackingContext
 * takes a first picture, then an update with the next one, before features can be tracked.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "core/src/image/kernels/Kernels.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/core/src/image/matrix/Fixtures.h"

namespace quarnel::test {
namespace {

using enum KernelStatus;
using planes::bounds;
using testing::ElementsAre;
using Correlation = Kernels::CorrelationType;

// In YUV422 the chroma planes have half the width but full height, so a shift of (2, 1) must move
// chroma samples by (1, 1).
TEST(RegionKernels, WarpMovesChromaByItsOwnShare) {
    const Picture source = Picture::noise({8, 6}, Image::YUV422);
    vision::Homography shift;
    shift.setTranslation(2, 1);
    for (auto mode : {Kernels::WarpMode::ScaleAndShift, Kernels::WarpMode::Affine}) {
        // Moving 8 x 6 pixels by (2, 1) leaves 6 x 5 of them in view, so a plain region copy gives
        // the expected picture. The uncovered top row and two left columns must keep the filler 9.
        Picture expected({8, 6}, Image::YUV422, {9});
        ASSERT_TRUE(Kernels::copyRegion(expected, {2, 1, Size(6, 5)}, source, {0, 0, Size(6, 5)}));
        Picture result({8, 6}, Image::YUV422, {9});
        ASSERT_EQ(Kernels::warp(result, bounds(result), source, bounds(source), shift, mode), Ok);
        EXPECT_EQ(pixelsOf(result), pixelsOf(expected));
        // A target region starting at x = 1 with width 8 ends at column 9 of an 8 pixel wide
        // picture.
        EXPECT_EQ(Kernels::warp(result, {1, 0, Size(8, 6)}, source, bounds(source), shift, mode),
                  SizeMismatch);
        EXPECT_EQ(Kernels::warp(result, bounds(result), source, bounds(source), shift,
                                Kernels::WarpMode::Perspective),
                  Unsupported);
    }
}

TEST(RegionKernels, CopyThroughMasksAndOverThemselves) {
    Picture image({4, 2}, Image::YUV420, {0});
    // The twelve bytes are eight of luma, then two of U (9, 10) and two of V (11, 12).
    const Picture source({4, 2}, Image::YUV420, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    const Picture mask({4, 2}, Image::GREYSCALE, {0, 0, 255, 255});
    const Rectangle whole = bounds(image);
    // A mask without its own region is refused rather than taken to cover the whole picture.
    EXPECT_FALSE(Kernels::copyRegion(image, whole, source, whole, &mask, nullptr));
    ASSERT_TRUE(Kernels::copyRegion(image, whole, source, whole, &mask, &whole));
    // The mask opens columns 2 and 3 of both rows. Each chroma sample spans two columns, so only
    // the second one of each plane, 10 and 12, is copied.
    EXPECT_THAT(pixelsOf(image), ElementsAre(0, 0, 3, 4, 0, 0, 7, 8, 0, 10, 0, 12));

    Picture column({1, 3}, Image::GREYSCALE, {1, 2, 3});
    // Source rows 0 and 1 overlap target rows 1 and 2. Copying from the top down would read row 1
    // after overwriting it and give 1, 1, 1 instead of 1, 1, 2.
    ASSERT_TRUE(Kernels::copyRegion(column, {0, 1, Size(1, 2)}, column, {0, 0, Size(1, 2)}));
    EXPECT_THAT(pixelsOf(column), ElementsAre(1, 1, 2));
    EXPECT_FALSE(Kernels::copyRegion(column, {0, -1, Size(1, 2)}, column, {0, 0, Size(1, 2)}));
}

TEST(RegionKernels, FillWeighAndAverageInByteOrder) {
    Picture image({2, 1}, Image::BGRA32, {7});
    const unsigned char colour[] = {10, 20, 30, 40};
    // With false the fill leaves alpha at 7; the next call, with true, also writes the fourth
    // byte, 40.
    ASSERT_EQ(Kernels::setColorRegion(image, bounds(image), colour, false), Ok);
    ASSERT_EQ(Kernels::setColorRegion(image, {1, 0, Size(1, 1)}, colour, true), Ok);
    EXPECT_THAT(pixelsOf(image), ElementsAre(10, 20, 30, 7, 10, 20, 30, 40));

    unsigned char grey[2];
    // Weights are given for red, green and blue although BGRA stores blue first: 0.5 * 30 + 0.08 *
    // 20 + 0 * 10 = 16.6, rounded to 17. The means further down come in byte order instead and
    // leave out alpha.
    const double weights[] = {0.5, 0.08, 0};
    ASSERT_TRUE(Kernels::convertToWeightedGrey(grey, 2, image, weights));
    EXPECT_THAT(grey, ElementsAre(17, 17));
    double means[3];
    ASSERT_TRUE(Kernels::getRegionMeans(means, image, bounds(image)));
    EXPECT_THAT(means, ElementsAre(10, 20, 30));
    EXPECT_FALSE(Kernels::getRegionMeans(means, image, {1, 0, Size(2, 1)}));
}

TEST(RegionKernels, WeighRowsThatFillNoWholeVectors) {
    // An odd width leaves pixels over for a vector of any even length. The pattern of 11 bytes
    // shares no factor with 3 or 4 bytes per pixel, so it shifts against the channels from pixel
    // to pixel.
    constexpr unsigned int kWidth = 301;
    const double weights[] = {0.5, 0.25, 0.125};
    for (const auto space : {Image::RGB24, Image::BGRA32}) {
        const Picture image({kWidth, 1}, space, {0, 255, 90, 7, 31, 200, 64, 128, 1, 180, 77});
        unsigned char grey[kWidth];
        ASSERT_TRUE(Kernels::convertToWeightedGrey(grey, kWidth, image, weights));
        for (unsigned int x = 0; x < kWidth; ++x) {
            unsigned char red, green, blue;
            image.getRGB(x, 0, red, green, blue);
            // The weights are 4/8, 2/8 and 1/8, exact in binary, so integer arithmetic gives the
            // exact answer; adding 4 before dividing by 8 rounds halves up.
            EXPECT_EQ(grey[x], (4 * red + 2 * green + blue + 4) / 8) << x;
        }
    }
}

TEST(RegionKernels, LabelAreasThatTouchAtCornersAsOne) {
    // The 9 at the end of the lower row touches the one in the upper row only diagonally, yet both
    // get label 1. Labels are numbered in scan order, so the pair at the lower left becomes 2.
    Picture image({5, 2}, Image::GREYSCALE, {0, 0, 0, 9, 0, 9, 9, 0, 0, 9});
    int count = 0;
    ASSERT_EQ(Kernels::labelMarkers(image, count, bounds(image)), Ok);
    EXPECT_EQ(count, 2);
    EXPECT_THAT(pixelsOf(image), ElementsAre(0, 0, 0, 1, 0, 2, 2, 0, 0, 1));
    // Alternating pixels make 255 separate areas, which is more than the kernel accepts for a
    // greyscale picture.
    Picture crowded({510, 1}, Image::GREYSCALE, {9, 0});
    EXPECT_EQ(Kernels::labelMarkers(crowded, count, bounds(crowded)), Unsupported);
}

TEST(CorrelationKernels, ScoresEqualTheirDefinitions) {
    const Doubles search = randomMatrix(8, 10), pattern = randomMatrix(3, 4);
    Image searchImage, patternImage;
    // Random matrices hold whole numbers from 0 to 255, so turning them into pixels loses nothing
    // and NumPy can work on the same values.
    ASSERT_TRUE(search.toImage(searchImage, true));
    ASSERT_TRUE(pattern.toImage(patternImage, true));
    // Both the squared distance and the cross correlation are divided by the root of the product
    // of the two energies; the zero mean score is the Pearson coefficient, which corrcoef returns
    // off the diagonal.
    const std::string energy = " / np.sqrt((w * w).sum() * (p * p).sum())";
    const std::pair<Correlation, std::string> cases[] = {
        {Correlation::SquaredDistanceFull, "'full', lambda w, p: ((w - p) ** 2).sum()" + energy},
        {Correlation::CrossCorrelationSame, "'same', lambda w, p: (w * p).sum()" + energy},
        {Correlation::ZeroMeanCorrelationValid,
         "'valid', lambda w, p: np.corrcoef(w.flat, p.flat)[0, 1]"}};
    Floats scores;
    for (const auto& [type, definition] : cases) {
        ASSERT_EQ(Kernels::correlate(scores, searchImage, bounds(searchImage), patternImage,
                                     bounds(patternImage), type),
                  Ok);
        EXPECT_TRUE(
            isNear(scores, numpy("correlate(a, b, " + definition + ")", search, pattern), 1e-5));
    }
    EXPECT_EQ(Kernels::correlate(scores, searchImage, bounds(searchImage), patternImage,
                                 bounds(patternImage), Correlation{6}),
              Unsupported);
}

TEST(CorrelationKernels, FindAPlantedPatchButNotAFlatOne) {
    const Picture image = Picture::noise({200, 150}, Image::GREYSCALE);
    const Rectangle area(10, 20, Size(180, 120)), patch(77, 55, Size(21, 16));
    Floats scores;
    float best = 0;
    int x = 0, y = 0;
    ASSERT_EQ(
        Kernels::correlate(scores, image, area, image, patch, Correlation::SquaredDistanceValid),
        Ok);
    ASSERT_EQ(Kernels::findMinimum(best, x, y, scores), Ok);
    // Score positions count from the corner of the search area, so the patch at (77, 55) is found
    // at (77 - 10, 55 - 20) = (67, 35).
    EXPECT_EQ(Point(x, y), Point(67, 35));
    EXPECT_NEAR(best, 0, 1e-5);

    // A constant pattern has no variance, so the normalisation would divide zero by zero. The best
    // score must come out as 0, not NaN.
    const Picture flat({7, 7}, Image::GREYSCALE, {33});
    ASSERT_EQ(Kernels::correlate(scores, image, area, flat, bounds(flat),
                                 Correlation::ZeroMeanCorrelationValid),
              Ok);
    ASSERT_EQ(Kernels::findMaximum(best, x, y, scores), Ok);
    EXPECT_EQ(best, 0);
}

/// A smooth texture that can be drawn exactly at any shift.
Picture texture(double xShift, double yShift) {
    Bytes pixels;
    for (int row = 0; row < 120; ++row) {
        for (int column = 0; column < 160; ++column) {
            // Subtracting the shift moves the content by it: (3.3, -2.6) draws the texture 3.3
            // pixels further right and 2.6 higher. The amplitudes 50, 40 and 30 keep values
            // between 8 and 248, so no pixel is clipped.
            const double x = column - xShift, y = row - yShift;
            pixels.push_back(std::lround(128 + 50 * std::sin(0.21 * x + 0.05 * y) +
                                         40 * std::cos(0.23 * y - 0.07 * x) +
                                         30 * std::sin(0.002 * x * y)));
        }
    }
    return {{160, 120}, Image::GREYSCALE, pixels};
}

TEST(TrackingKernels, RecoverASubpixelShiftAndLoseWhatIsOutside) {
    std::list<vision::Feature> features;
    // Three features lie inside the picture, one at a fractional position; the last two, far
    // outside and not a number, must be reported as lost without making the call fail.
    for (double u : {40.0, 80.5, 120.0, -500.0, double{NAN}}) {
        features.emplace_back(u, 60, Size(15, 15));
    }
    std::list<double> distances;
    TrackingContext context;
    ASSERT_TRUE(Kernels::initializeTrackingPyramids(texture(0, 0), 3, context));
    // Tracking needs two pictures, and the context holds just the first one until the update
    // below.
    EXPECT_FALSE(Kernels::trackFeatures(features, 20, 0.01, 5, context));
    ASSERT_TRUE(Kernels::updateTrackingPyramids(texture(3.3, -2.6), context));
    ASSERT_TRUE(Kernels::trackFeatures(features, 20, 0.01, 5, context, nullptr, &distances));

    // Features and distances stay in the order they were added, so both lists can be popped in
    // step. What remains afterwards are the two lost features, each with distance -1.
    for (double u : {40.0, 80.5, 120.0}) {
        EXPECT_TRUE(features.front().isTracked());
        EXPECT_LT(features.front().getPositionDistance({u + 3.3, 60 - 2.6, Size()}), 0.1);
        EXPECT_NEAR(distances.front(), 0, 0.1);
        features.pop_front();
        distances.pop_front();
    }
    EXPECT_FALSE(features.front().isTracked());
    EXPECT_FALSE(features.back().isTracked());
    EXPECT_THAT(distances, ElementsAre(-1, -1));
}

TEST(TrackingKernels, PyramidsHalveRoundingUpAndDropAlpha) {
    // The list starts with five empty entries and must be cut to the three levels asked for.
    std::vector<std::unique_ptr<Image>> levels(5);
    ASSERT_TRUE(
        Kernels::buildGaussianLevels(levels, Picture({5, 3}, Image::BGRA32, {1, 2, 3, 4}), 3));
    ASSERT_EQ(levels.size(), 3U);
    EXPECT_EQ(levels[1]->getSize(), Size(3, 2));
    // Sizes go 5 x 3, 3 x 2, 2 x 1. Smoothing a single colour does not change it, so the last
    // level is two pixels of 1, 2, 3 without the alpha byte.
    EXPECT_THAT(pixelsOf(*levels[2]), ElementsAre(1, 2, 3, 1, 2, 3));
    // Halving 6 x 4 reaches 1 x 1 at the fourth level, and a request of 5 must still succeed in
    // each colour space.
    for (auto space : kColorSpaces) {
        EXPECT_TRUE(Kernels::buildTrackingPyramid(Picture::noise({6, 4}, space), 5)) << space;
    }
}

TEST(TrackingKernels, CornerMeasureIsScaledAndIgnoresEdges) {
    Picture image({20, 20}, Image::GREYSCALE, {0});
    Kernels::setGreyRegion(image, {10, 10, Size(10, 10)}, 255);
    float values[16][16];
    // Values are indexed from the region's corner (4, 4), so values[6][6] belongs to pixel (10,
    // 10), the corner of the bright square.
    ASSERT_TRUE(Kernels::computeMinEigenValues(values[0], image, {4, 4, Size(16, 16)}, 3, 3));
    // Around the corner pixel the Sobel products sum to xx = yy = 52 and xy = 16, in 255^2.
    EXPECT_NEAR(values[6][6], 255.0 * (52 - 16) / (12 * 12), 1e-3);
    // Column 12 is pixel (16, 10) on the straight top edge, where the horizontal gradient is zero
    // and so is the smaller eigenvalue.
    EXPECT_NEAR(values[6][12], 0, 1e-3);
}

}  // namespace
}  // namespace quarnel::test
