/*
 * Runs the corner detector and its two helpers, findMostIsolated and getHaarDescriptor, on drawn
 * pictures and photographs and compares the results with known positions, counts and values. The
 * fixture holds an initialized detector, a chessboard and one list of corners. A detection that
 * succeeds replaces the contents of that list, so the assertions after a call speak of the latest
 * call. The suppression tests go without the detector: they fill a matrix of strengths by hand and
 * check the order and values that come back.
 */
#include <gtest/gtest.h>

#include <bit>
#include <map>
#include <random>

#include "core/src/vision/features/corners/AdaptiveSuppression.h"
#include "core/src/vision/features/corners/HaarDescriptor.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/vision/FeatureDetector.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;

// The constructor initializes the detector, without which detectCorners returns false, as the
// first test shows with a fresh FeatureDetector.
struct Corners : testing::Test {
    Corners() { detector.initialize(); }

    // The distance from the point to the nearest corner found. For an empty list it is HUGE_VAL,
    // so an upper bound on it fails when nothing was found, while a lower bound holds.
    double distanceTo(const Point<double>& point) const {
        double least = HUGE_VAL;
        for (const Feature& corner : corners) {
            least = std::min(least, (corner.getPosition() - point).getLength());
        }
        return least;
    }

    FeatureDetector detector;
    std::list<Feature> corners;
    /// Squares of 32 pixels, whose crossings lie between pixels.
    const GreyFrame board{{128, 96}, [](int x, int y) { return (x / 32 + y / 32) % 2 * 200; }};
};

TEST_F(Corners, EveryMethodFindsTheCrossingsAndHonoursTheMask) {
    Image colour;
    ASSERT_TRUE(board.convert(colour, Image::BGR24));
    Mask mask;
    mask.setSize(board.getSize());
    mask.clear({80, 0, {48, 96}});
    // The region reaches far beyond the picture of 128 x 96, which detectCorners must accept.
    const Rectangle region(5, 3, {301, 301});
    // The first pair gives the type that the other braces are converted to, and its 3U keeps the
    // sides unsigned as Size needs them. The side of 4 stands for windows without a middle pixel.
    for (const auto& [side, adaptive] : {std::pair(3U, false), {5, false}, {5, true}, {4, false}}) {
        SCOPED_TRACE(side);
        const Size window(side, side);
        const double reach = side == 3 ? 1 : 2.2;  // A wider window fits at several places.
        ASSERT_TRUE(detector.detectCorners(corners, colour, region, window, 6, 10, 1, false));
        ASSERT_EQ(corners.size(), 6U);
        if (adaptive) {
            // There is room for 99 corners here, but the board has six crossings and no more may
            // be made up.
            ASSERT_TRUE(detector.detectCorners(corners, colour, window, 99, 10, 1, true));
            EXPECT_EQ(corners.size(), 6U);
        }
        for (double x : {31.5, 63.5, 95.5}) {
            for (double y : {31.5, 63.5}) EXPECT_LT(distanceTo({x, y}), reach);
        }
        EXPECT_EQ(corners.back().getSize(), window);

        // A minimum distance of 0 and a count of 99 leave the mask and the region as the limits on
        // where corners appear.
        ASSERT_TRUE(
            detector.detectCorners(corners, colour, region, mask, window, 99, 0, 1, adaptive));
        EXPECT_LT(distanceTo({63.5, 31.5}), reach);
        // The mask is cleared from x = 80 on, 15.5 pixels to the left of this crossing. What is
        // found outside the cleared part is therefore farther away than 15.
        EXPECT_GT(distanceTo({95.5, 31.5}), 15);
    }
    // The mask no longer has the size of the picture, so the call must fail, and it leaves the
    // corners of the call before in the list.
    mask.setSize(64, 48);
    EXPECT_FALSE(detector.detectCorners(corners, board, region, mask, {3, 3}, 6, 10, 1, false));
    EXPECT_FALSE(corners.empty());
    EXPECT_FALSE(FeatureDetector().detectCorners(corners, board, {3, 3}, 6, 10, 1, false));
    // A window larger than the picture is no error but gives an empty list. The width is the
    // largest unsigned number, so adding to it would wrap around to a small one.
    EXPECT_TRUE(detector.detectCorners(corners, board, {~0U, 200}, 6, 10, 1, false));
    EXPECT_TRUE(corners.empty());
}

TEST_F(Corners, KeepTheirDistanceAndTheirRanks) {
    const GreyFrame photo("building.jpg");
    ASSERT_TRUE(detector.detectCorners(corners, photo, {5, 5}, 100, 6, 1, false));
    ASSERT_GT(corners.size(), 50U);
    double closest = HUGE_VAL;
    for (const Feature& a : corners) {
        for (const Feature& b : corners) {
            // Comparing addresses skips the pair of a corner with itself, whose distance of 0
            // would otherwise always be the least.
            if (&a != &b) closest = std::min(closest, a.getPositionDistance(b));
        }
    }
    // The closest pair must lie between 6 and 6.5: not below the distance asked for, but near it,
    // so that no more is suppressed than necessary.
    EXPECT_NEAR(closest, 6.25, 0.25);
    EXPECT_TRUE(std::ranges::is_sorted(corners, {}, &Feature::getID));
    // The last ID exceeds the number of corners, so IDs are not just positions in the list but
    // leave gaps.
    EXPECT_GT(corners.back().getID(), corners.size());
    EXPECT_LT(corners.back().getID(), 1000U);
}

TEST_F(Corners, AreAsManyAsFitWhereTheStrongestCrowd) {
    const GreyFrame photo("building.jpg");
    // With 50 pixels between corners the count of 100 must still be reached, although the
    // strongest lie close together.
    ASSERT_TRUE(detector.detectCorners(corners, photo, {5, 5}, 100, 50, 0.2, false));
    EXPECT_EQ(corners.size(), 100U);
    EXPECT_TRUE(std::ranges::is_sorted(corners, std::less(), &Feature::getID));
}

TEST_F(Corners, AdaptiveOnesAreTheStrongestWithinTheirDistance) {
    const GreyFrame photo("building.jpg");
    for (const int distance : {10, 40, 150, 5000}) {
        SCOPED_TRACE(distance);
        // Asking for a single corner without adaptive suppression yields the strongest, which the
        // adaptive call must then put first at any distance.
        ASSERT_TRUE(detector.detectCorners(corners, photo, {5, 5}, 1, 0, 0.2, false));
        const Point<double> strongest = corners.front().getPosition();
        ASSERT_TRUE(detector.detectCorners(corners, photo, {5, 5}, 999, distance, 0.2, true));
        EXPECT_EQ(corners.front().getPosition(), strongest);
        for (const Feature& a : corners) {
            for (const Feature& b : corners) {
                const Point<double> way = a.getPosition() - b.getPosition();
                // Two corners are far enough apart if they differ by more than the distance along
                // one axis. The space kept free is thus a square, not a circle: a way of (11, 0)
                // passes for 10, and one of (9, 9) does not, though it is 12.7 long.
                EXPECT_TRUE(&a == &b || std::abs(way.getX()) > distance ||
                            std::abs(way.getY()) > distance);
            }
        }
    }
    // The list is still that of the last distance, 5000, which leaves room for the strongest
    // corner alone.
    EXPECT_EQ(corners.size(), 1U);
}

TEST_F(Corners, AFlatPictureHasNone) {
    const GreyFrame flat({60, 40}, [](int, int) { return 90; });
    for (const bool adaptive : {false, true}) {
        ASSERT_TRUE(detector.detectCorners(corners, flat, {5, 5}, 9, 10, 0, adaptive));
        EXPECT_TRUE(corners.empty()) << adaptive;
    }
}

TEST_F(Corners, AdaptiveOnesAreNotMadeOfNoise) {
    // Beside a building is a plain sky, all over both the grain of a dark day, which upscaled video
    // makes coarser. Black bars have none.
    const GreyFrame photo("building.jpg");
    for (const int grainSide : {1, 2}) {
        for (const int bar : {0, 40}) {
            // The generator starts from the same seed in each case, so the cases differ in grain
            // size and bar but not in the random numbers.
            std::mt19937 random(1);
            std::normal_distribution<double> noise(0, 3);
            std::array<double, 250 * 500> grains;
            std::ranges::generate(grains, [&] { return noise(random); });
            // The return type is spelled out because the branches return an int and a double, from
            // which a lambda cannot deduce one type.
            const GreyFrame noisy({500, 500}, [&](int x, int y) -> double {
                if (y < bar) return 16;
                unsigned char grey = 200;
                if (x >= 250) photo.getGrey(x, y, grey);
                // Dividing the coordinates by grainSide repeats each grain over a block of that
                // side: with 2, the pixels (0, 0) to (1, 1) share grain 0. The remainder keeps the
                // index inside the array, so the pattern repeats further down.
                return grey + grains[(y / grainSide * 500 + x / grainSide) % grains.size()];
            });
            ASSERT_TRUE(detector.detectCorners(corners, noisy, {5, 5}, 100, 8, 0.001, true));
            EXPECT_EQ(corners.size(), 100U);
            // The sky ends at x = 250. Corners from 240 on are left out of the count, since a
            // window there can already touch the building.
            EXPECT_LT(
                std::ranges::count_if(corners, [](const Feature& f) { return f.getU() < 240; }), 5)
                << grainSide << ' ' << bar;
        }
    }
}

TEST_F(Corners, AdaptiveOnesAreNotMadeOfWhatCompressionLeavesOfNoise) {
    const GreyFrame photo("building.jpg");
    for (const int strength : {2, 4, 12}) {
        // The same seed again, so that the noise has the same pattern at each strength and just
        // its size changes.
        std::mt19937 random(1);
        std::normal_distribution<double> noise(0, strength);
        const GreyFrame noisy({500, 500}, [&](int x, int y) {
            unsigned char grey = 200;
            if (x >= 250) photo.getGrey(x, y, grey);
            return grey + noise(random);
        });
        for (const int quality : {10, 30, 50, 70}) {
            Buffer file;
            Image compressed;
            ASSERT_TRUE(noisy.writeJPEG(file, Image::JPEGQualityEnum{quality}));
            ASSERT_TRUE(compressed.readJPEG(file, file.getLength()));
            ASSERT_TRUE(detector.detectCorners(corners, compressed, {5, 5}, 100, 8, 0.001, true));
            EXPECT_EQ(corners.size(), 100U);
            // Fewer than 5 of the 100 corners may lie in the sky, whatever mix of noise and JPEG
            // quality the picture went through.
            EXPECT_LT(
                std::ranges::count_if(corners, [](const Feature& f) { return f.getU() < 240; }), 5)
                << strength << ' ' << quality;
        }
    }
}

TEST_F(Corners, AdaptiveOnesAreNotMadeOfManyEqualFaintOnes) {
    // A row of twelve squares, bright and less so, and all around the blocks of a compressed sky.
    const GreyFrame sky({480, 320}, [](int x, int y) {
        // From 84 to 420 there are 336 / 28 = 12 periods, each starting with a square 14 pixels
        // wide and high.
        const bool isSquare = y >= 240 && y < 254 && x >= 84 && x < 420 && x % 28 < 14;
        // The squares have greys of 140, 180 and 220 in turn. The background alternates between
        // 100 and 101 in blocks of 16, so its crossings are corners too, but extremely faint.
        return isSquare ? 140 + x / 28 % 3 * 40 : 100 + (x / 16 + y / 16) % 2;
    });
    ASSERT_TRUE(detector.detectCorners(corners, sky, {5, 5}, 80, 8, 0, true));
    // The squares have 48 corners, so the other 32 must come from the faint blocks without pushing
    // out one of the 48, which the loop below looks for one by one.
    EXPECT_EQ(corners.size(), 80U);
    for (int x = 84; x < 420; x += 28) {
        for (const double side : {0, 13}) {
            EXPECT_LT(distanceTo({x + side, 240}), 4) << x;
            EXPECT_LT(distanceTo({x + side, 253}), 4) << x;
        }
    }
}

TEST_F(Corners, TheEdgeOfAPictureOrARegionMakesNone) {
    // Slanted stripes have no corners, unless they end.
    const GreyFrame stripes({200, 200},
                            [](int x, int y) { return 128 + 100 * sin((2 * x + y) / 5.0); });
    for (const Rectangle& region : {stripes.bounds(), Rectangle(50, 60, {80, 70})}) {
        for (const unsigned int side : {3, 5}) {
            for (const bool adaptive : {false, true}) {
                ASSERT_TRUE(detector.detectCorners(corners, stripes, region, {side, side}, 50, 3,
                                                   0.3, adaptive));
                EXPECT_TRUE(corners.empty());
            }
        }
        ASSERT_TRUE(detector.detectCorners(corners, stripes, region, {7, 7}, 50, 3, 1000, false));
        for (const Feature& corner : corners) {
            // A window of 7 reaches 3 pixels from its centre, and a gradient taken from neighbours
            // needs one more. So corners keep 4 pixels from the left and upper borders of the
            // region.
            EXPECT_GE(corner.getU(), region.getX() + 4);
            EXPECT_GE(corner.getV(), region.getY() + 4);
        }
    }
}

TEST_F(Corners, TheEdgeOfAMaskedBorderMakesNone) {
    const GreyFrame stripes(
        {200, 200}, [](int x, int y) { return x < 40 ? 16 : 128 + 100 * sin((2 * x + y) / 5.0); });
    Mask mask;
    mask.setSize(stripes.getSize());
    // The masked area covers exactly the flat border, so the first column that is not masked is
    // the one where the stripes end.
    mask.set({{0, 0, {40, 200}}}, false);
    for (const unsigned int side : {3, 5}) {
        for (const bool adaptive : {false, true}) {
            ASSERT_TRUE(detector.detectCorners(corners, stripes, stripes.bounds(), mask,
                                               {side, side}, 50, 3, 0.3, adaptive));
            EXPECT_TRUE(corners.empty());
        }
    }
}

TEST(AdaptiveSuppression, RanksByTheDistanceToAClearlyStrongerCandidate) {
    cv::Mat_<float> strengths(100, 200, kNoCandidate);
    strengths(10, 10) = 4;
    strengths(10, 13) = 5;
    strengths(12, 13) = 4.5;
    strengths(90, 150) = 1;
    const auto ranked = findMostIsolated(strengths, 9);
    ASSERT_EQ(ranked.size(), 4U);
    // Pairs of x and value. A candidate without a clearly stronger one nearby gets 10000 * (1 +
    // strength), others at most the squared distance to it; clearly stronger means more than 1.2
    // times. For 4.5 the limit is 5.4, so the 5 beside it does not count and the value is 55000.
    // For 4 the limit is 4.8, and the 5 three pixels away gives 9.
    const double expected[][2] = {{13, 60000}, {13, 55000}, {150, 20000}, {10, 9}};
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(ranked[i].x, expected[i][0]);
        EXPECT_DOUBLE_EQ(ranked[i].value, expected[i][1]);
    }
    // A dull picture has the same corners, and so has a turned one.
    for (float& strength : strengths) strength *= strength > 0 ? 1e-4F : 1;
    // The transposed matrix swaps x and y, so the expected x values are compared with y.
    const auto dull = findMostIsolated(cv::Mat_<float>(strengths.t()), 9);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(dull.at(i).y, expected[i][0]);
}

TEST(AdaptiveSuppression, SpreadsCornersOverWidePicturesToo) {
    cv::Mat_<float> strengths(1, 4000, kNoCandidate);
    strengths(0, 1000) = 5;
    strengths(0, 1150) = 4;
    strengths(0, 3000) = 1;
    const auto ranked = findMostIsolated(strengths, 3);
    ASSERT_EQ(ranked.size(), 3U);
    EXPECT_EQ(ranked[1].x, 3000);
    // The 5 exceeds 1.2 * 4 and is 150 pixels away, which gives 22500. The lone corner at 3000
    // must still rank before it, though 10000 * (1 + 1) would be just 20000: in a picture this
    // wide a candidate without a rival has to be worth more.
    EXPECT_EQ(ranked[2].value, 150 * 150);
}

// Recomputes the values by brute force and demands the same order. Pixels are grouped in cells,
// and a pixel is compared with those in its own and the eight adjoining cells, not with the whole
// picture.
TEST(AdaptiveSuppression, AgreesWithComparingEveryPairOfPixels) {
    cv::Mat_<float> strengths(40, 90);
    cv::RNG(5).fill(strengths, cv::RNG::UNIFORM, 0, 9);
    // The side of a cell follows from the longer side of the matrix, here 1 + 90 / 20 = 5.
    const int side = 1 + 90 / 20;
    std::vector<std::tuple<double, int, int>> expected;
    for (int y = 0; y < strengths.rows; ++y) {
        for (int x = 0; x < strengths.cols; ++x) {
            double value = 10000 * (1.0 + strengths(y, x));
            // For y = 7 the cell is 1, so v runs from 0 to 14. The bounds are cut off at the rim
            // of the matrix.
            for (int v = std::max(y / side - 1, 0) * side;
                 v < std::min((y / side + 2) * side, strengths.rows); ++v) {
                for (int u = std::max(x / side - 1, 0) * side;
                     u < std::min((x / side + 2) * side, strengths.cols); ++u) {
                    if (strengths(v, u) <= 1.2 * strengths(y, x)) continue;
                    value = std::min<double>(value, std::pow(u - x, 2) + std::pow(v - y, 2));
                }
            }
            // The negative value makes an ascending sort put the largest first, and equal values
            // then go by y and x. Squared distances are often equal, so the order of ties matters.
            expected.emplace_back(-value, y, x);
        }
    }
    std::ranges::sort(expected);
    // Both counts are below the 3600 pixels, so the result must be the exact beginning of the full
    // ranking.
    for (const std::size_t count : {20, 2000}) {
        const auto ranked = findMostIsolated(strengths, count);
        ASSERT_EQ(ranked.size(), count);
        for (std::size_t i = 0; i < count; ++i) {
            EXPECT_EQ(std::tuple(-ranked[i].value, ranked[i].y, ranked[i].x), expected[i]);
        }
    }
}

TEST_F(Corners, ThresholdIsAPercentileOfTheGradientEnergy) {
    // Slopes of 1 on the left half and 3 on the right: energies of 8² and 24².
    const GreyFrame ramps({100, 20}, [](int x, int) { return x < 50 ? x : 3 * x - 100; });
    EXPECT_EQ(detector.calculateCornerThreshold(ramps, 100), 576);
    // The lower energy is 64 / 576 = 0.111 of the highest. The result expected is the next full
    // hundredth of the highest, 0.12 * 576 = 69.12, and not 64 itself.
    EXPECT_NEAR(detector.calculateCornerThreshold(ramps, 40), 0.12 * 576, 1e-9);
    EXPECT_NEAR(detector.calculateCornerThreshold(ramps, 60), 576, 1e-9);
    for (double percent : {0.0, -1.0, 101.0, std::nan("")}) {
        EXPECT_EQ(detector.calculateCornerThreshold(ramps, percent), 0);
    }
    EXPECT_EQ(detector.calculateCornerThreshold(board, {0, 0, {20, 20}}, 50), 0) << "flat";
    // The region ends at x = 110 in a picture 100 wide. Unlike detectCorners, this method does not
    // cut it to the picture but returns 0.
    EXPECT_EQ(detector.calculateCornerThreshold(ramps, {90, 0, {20, 20}}, 50), 0);

    Mask mask;
    mask.setSize(ramps.getSize());
    mask.clear({45, 0, {55, 20}});
    // The region contains both slopes, but the mask is cleared from x = 45 on, which leaves the
    // slope of 1 and its energy of 64.
    EXPECT_EQ(detector.calculateCornerThreshold(ramps, {20, 1, {61, 15}}, mask, 100), 64);
    mask.setSize(10, 10);
    EXPECT_EQ(detector.calculateCornerThreshold(ramps, ramps.bounds(), mask, 100), 0);
}

TEST_F(Corners, PyramidLevelsShareTheCountAndReportAtLevelZero) {
    const GreyFrame photo("building.jpg");
    ImagePyramid pyramid;
    ASSERT_TRUE(pyramid.buildGaussianPyramid(photo, 6));
    Mask mask;
    mask.setSize(photo.getSize());
    mask.clear({0, 0, {400, photo.getHeight()}});
    // A leftover corner that the call has to remove, or it would disturb the counts by width
    // below.
    corners.emplace_back();
    ASSERT_TRUE(detector.detectCorners(corners, pyramid, photo.bounds(), mask, {5, 5}, 100, 3, 0.01,
                                       true, true));
    std::map<unsigned int, int> byWidth;
    for (const Feature& corner : corners) {
        ++byWidth[corner.getWidth()];
        EXPECT_GE(corner.getU(), 400);
        // Corners are reported in pixels of level 0, so a window of 5 found on level n is 5 * 2^n
        // wide there. A width of 20 gives a step of 4, whose two trailing zero bits name level 2.
        const unsigned int step = corner.getWidth() / 5;
        const Image* level = nullptr;
        ASSERT_TRUE(pyramid.getImage(level, std::countr_zero(step)));
        EXPECT_EQ(corner.getDescriptor(),
                  getHaarDescriptor(*level, corner.getU() / step, corner.getV() / step));
    }
    // Each level gets a quarter of the count of the one before, rounded from 100: 25, 6.25 and
    // 1.56 become 25, 6 and 2. The next would get 0.39, so levels 4 and 5 have none.
    EXPECT_EQ(byWidth, (std::map<unsigned int, int>{{5, 100}, {10, 25}, {20, 6}, {40, 2}}));
    EXPECT_FALSE(detector.detectCorners(corners, ImagePyramid(), {5, 5}, 9, 3, 1, true, true));
}

TEST_F(Corners, HaarDescriptorSeparatesTheLowFrequencies) {
    const auto only = [](int index, double value) {
        std::vector<double> values(15);
        values[index] = value;
        return values;
    };
    // Uses at() for the descriptor found, so one that is too short throws instead of being read
    // past its end.
    const auto expectAt = [&](int x, int y, const std::vector<double>& expected) {
        const std::vector<double> found = getHaarDescriptor(board, x, y);
        for (int i = 0; i < 15; ++i) EXPECT_NEAR(found.at(i), expected[i], 1e-12) << x << " " << i;
    };
    // Here dark lies above bright, which sets value 0 alone. Dark to the left of bright sets value
    // 1, and a crossing sets value 2. The results are -1, not -200, so the contrast is divided
    // out.
    expectAt(15, 31, only(0, -1));
    expectAt(31, 15, only(1, -1));
    expectAt(31, 31, only(2, -1));
    // The middle of a bright square has no contrast to divide by, and the result must be zeros.
    expectAt(45, 15, only(0, 0));
    // Half of the window lies above the picture and counts as black, so the upper rim of a bright
    // square looks like the edge in the first case.
    expectAt(45, -1, only(0, -1));
}

}  // namespace
}  // namespace quarnel::vision
