/*
 * Blends small flat images whose result can be worked out by hand, then checks the splitting into
 * bands and the weights. An image enters as a low band and a detail band stored around 128; add()
 * gathers it with its weights, and compose() writes the tile, so it comes last.
 */
#include "core/src/vision/mosaic/TwoBandBlender.h"

#include <gtest/gtest.h>

#include "tests/support/photos/Photographs.h"

namespace quarnel::vision::mosaic {
namespace {

template <class Image>
Image filled(double value, int width = 8, int height = 4) {
    Image image(width, height);
    image.fill(value);
    return image;
}

template <class Image>
void add(TwoBandBlender<Image>& blender, const Bands<Image>& bands, int weight, double dx = 0) {
    const auto weights = filled<tic_grey_image>(weight, bands.low.width(), bands.low.height());
    ASSERT_EQ(blender.add(bands, weights, weights.bounds(), {2, -5, 1000, 1000},
                          {1, 0, dx, 0, 1, 0, 0, 0, 1}, imagecore::Interpolation::Nearest),
              imagecore::WarpResult::Done);
}

TEST(TwoBandBlender, AveragesTheLowBandAndTakesTheDetailOfTheFirstHeaviestImage) {
    const auto bands = [](int low, int detail) -> Bands<tic_grey_image> {
        return {filled<tic_grey_image>(low), filled<tic_grey_image>(128 + detail)};
    };
    const auto tile = filled<tic_grey_image>(7, 16, 4);
    TwoBandBlender blender(tile);
    add(blender, bands(100, 1), 10);
    add(blender, bands(200, 2), 30, 4);
    add(blender, bands(60, 3), 30, 6);
    add(blender, bands(255, 4), 0, 8);
    blender.compose(tile.bounds());

    // Columns 0 and 1 lie outside the target rectangle, and 14 and 15 have weight 0, so they keep
    // 7. Column 4 averages (100 * 10 + 200 * 30) / 40 = 175 and adds detail 2. Column 6 averages
    // 125.7, cut to 125, and takes detail 2 because the second image came before its equal. Column
    // 12 has 60 + 3.
    const int expected[] = {7, 7, 101, 101, 177, 177, 127, 127, 132, 132, 132, 132, 63, 63, 7, 7};
    for (int x = 0; x < 16; ++x) EXPECT_EQ(tile(x, 2), expected[x]) << x;
}

TEST(TwoBandBlender, WeightsAndBandsEndAtTheSameSlantedEdge) {
    const auto tile = filled<tic_grey_image>(100, 200, 40);
    const Bands<tic_grey_image> bands{filled<tic_grey_image>(100, 200, 20),
                                      filled<tic_grey_image>(128, 200, 20)};
    const auto weights = filled<tic_grey_image>(9, 200, 20);
    TwoBandBlender blender(tile);
    // The edge slants by 4 rows over 200 columns. Bands and tile hold the same value, so a pixel
    // weighted where its band is missing would show as a change.
    blender.add(bands, weights, weights.bounds(), tile.bounds(), {1, 0, 0, 0.02, 1, 5, 0, 0, 1},
                imagecore::Interpolation::Nearest);
    blender.compose(tile.bounds());
    EXPECT_TRUE(tile.has_same_pixels(filled<tic_grey_image>(100, 200, 40)));
}

TEST(TwoBandBlender, KeepsItsSumsUnderHundredsOfImages) {
    const auto tile = filled<tic_ushort_image>(0);
    TwoBandBlender blender(tile);
    const auto bands = splitBands(filled<tic_ushort_image>(50000), 2);
    // 300 * 255 * 50000 is 3,825,000,000, above the signed 32-bit range but within the unsigned
    // one.
    for (int i = 0; i < 300; ++i) add(blender, bands, 255);
    blender.compose(tile.bounds());
    EXPECT_NEAR(tile(4, 2), 50000, 1);
}

TEST(TwoBandBlender, TheBandsOfAPhotographOfOddSizeAddUpToIt) {
    const tic_colour_image image = test::colourPhotograph("aero1.jpg").view(0, 0, 333, 251);
    const auto [low, high] = splitBands(image, 4);
    double imageSteps = 0, lowSteps = 0;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 1; x < image.width(); ++x) {
            ASSERT_EQ(high(x, y, 1), std::clamp(image(x, y, 1) - low(x, y, 1) + 128, 0, 255));
            imageSteps += std::abs(image(x, y) - image(x - 1, y));
            lowSteps += std::abs(low(x, y) - low(x - 1, y));
        }
    }
    EXPECT_LT(lowSteps, imageSteps / 4);
    EXPECT_NEAR(low(332, 250), image(330, 248), 40);
    EXPECT_TRUE(splitBands(image, 0).low.has_same_pixels(image));

    const tic_colour_image reused = image.clone();
    // The high band is given the pixels of the source itself, so it overwrites the image it is
    // computed from.
    const auto inPlace = splitBands(reused, 4, {{}, reused});
    EXPECT_EQ(inPlace.high.row(0), reused.row(0));
    EXPECT_TRUE(inPlace.low.has_same_pixels(low) && inPlace.high.has_same_pixels(high));
}

TEST(TwoBandBlender, WeightsFallFromTheCentre) {
    const tic_grey_image weights = makeCentreWeights(101, 60, 1, 254);
    EXPECT_EQ(weights(50, 30), 255);
    // Halfway out in both directions: 1 + 254 * 0.75 * 0.75 = 143.9, cut to 143.
    EXPECT_EQ(weights(25, 15), 143);
    EXPECT_EQ(weights(0, 30), 1);
    EXPECT_EQ(weights(100, 30), 1);
    EXPECT_EQ(makeCentreWeights(1, 1, 11, 243)(0, 0), 11);
}

}  // namespace
}  // namespace quarnel::vision::mosaic
