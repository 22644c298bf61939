/*
 * Checks feature matching from the descriptor grid up to guided matching, along with mask filling,
 * the choice of levels and the stretching of 16-bit images. The matching tests draw random
 * features from a fixed seed, copy them through one known homography and spoil a few by hand, so
 * the right partner is known by its index. Each test builds its own data and can run alone.
 */
#include <gmock/gmock.h>

#include <random>

#include "core/src/vision/mosaic/still/matching/DescriptorGrid.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "core/src/vision/mosaic/still/matching/MaskFill.h"
#include "core/src/vision/mosaic/still/matching/MatchKernels.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace quarnel::vision::sim {
namespace {

FeatureList makeFeatures(int count, unsigned int seed) {
    std::mt19937 random(seed);
    FeatureList features(count);
    for (tic_feature& feature : features) {
        feature.x = random() % 1000;
        feature.y = random() % 800;
        feature.level = 1 + static_cast<int>(random() % 2);
        feature.n_orientations = 1;
        for (std::uint8_t& component : feature.descriptors[0]) component = 96 + random() % 64;
    }
    return features;
}

const tnl_matrix_3x3 kTruth{{0.98, 0.1, 40}, {-0.1, 1.01, 25}, {2e-5, -1e-5, 1}};

// Works on a copy and changes only x and y, so levels, descriptors and order stay and index i
// remains the true partner of index i.
FeatureList moved(FeatureList features) {
    for (tic_feature& feature : features) {
        const tnl_vector_2 p = tmv_transfer(kTruth, positionOf(feature));
        std::tie(feature.x, feature.y) = std::pair(p.x(), p.y());
    }
    return features;
}

TEST(MatchKernels, UnguidedMatchesAreDistinctMutualAndOfOneLevel) {
    const FeatureList a = makeFeatures(400, 1);
    FeatureList b = moved(a);
    // Levels are 1 or 2, so this picks the other one; feature 0 loses its partner though its
    // descriptor is unchanged.
    b[0].level = 3 - b[0].level;
    b[1].descriptors = makeFeatures(1, 2)[0].descriptors;
    // Feature 2 has two equally poor partners.
    for (int c = 3; c < 128; ++c) b[2].descriptors[0][c] += 4;
    // With the copy, the best distance for feature 2 is no smaller than the second best, so
    // neither is a distinct match.
    b.push_back(b[2]);
    // A second descriptor of the same feature is no rival.
    b[3].descriptors[1] = b[3].descriptors[0];
    b[3].n_orientations = 2;

    std::vector<Match> expected;
    for (int i = 3; i < 400; ++i) expected.emplace_back(i, i);
    EXPECT_THAT(matchFeaturesUnguided(a, b, 0.2), testing::UnorderedElementsAreArray(expected));
    EXPECT_THAT(matchFeaturesUnguided(a, {}, 0.75), testing::IsEmpty());
    EXPECT_THAT(matchFeaturesUnguided(Features(a).first(1), Features(a).first(1), 0.75),
                testing::IsEmpty());
}

TEST(MaskFill, TheSurroundingsGoOnAcrossACaption) {
    tic_grey_image ground(90, 70), captioned(90, 70), mask(90, 60);
    for (int y = 0; y < ground.height(); ++y) {
        for (int x = 0; x < ground.width(); ++x) {
            const bool isMasked = (x > 30 && x < 50 && y > 20 && y < 30) || (y > 50 && y < 60);
            ground(x, y) = static_cast<std::uint8_t>(x + y);
            captioned(x, y) = isMasked ? 255 : ground(x, y);
            if (y < mask.height()) mask(x, y) = isMasked ? 0 : 255;
        }
    }
    const tic_grey_image filled = fillMasked(captioned, mask);
    for (int y = 0; y < ground.height(); ++y) {
        for (int x = 0; x < ground.width(); ++x) {
            // Rows 60 to 69 lie below the mask and count as unmasked, so they must come back
            // unchanged.
            const bool isMasked = mask.in_range(x, y) && mask(x, y) == 0;
            EXPECT_NEAR(filled(x, y), ground(x, y), isMasked ? 12 : 0) << x << ' ' << y;
        }
    }
}

TEST(MatchKernels, AFullCellKeepsItsFirstSixteen) {
    FeatureList features = makeFeatures(17, 3);
    std::vector<int> indices;
    for (tic_feature& feature : features) {
        // Equal first three components put all 17 features in one cell, while the rest tell them
        // apart. The sixteenth is still found at distance 0; the seventeenth finds only others.
        std::fill_n(feature.descriptors[0].begin(), 3, 100);
        indices.push_back(static_cast<int>(indices.size()));
    }
    const DescriptorGrid grid(features, indices);
    EXPECT_EQ(grid.findBestTwo(features[15]).best, 0);
    EXPECT_GT(grid.findBestTwo(features[16]).best, 0);
}

TEST(MatchKernels, AFewGoodMatchesAmongBadOnesGuideToAllTheRest) {
    const FeatureList a = makeFeatures(300, 4);
    FeatureList b = moved(a);
    b[299].descriptors = makeFeatures(1, 5)[0].descriptors;
    std::vector<Match> seeds;
    for (int i = 0; i < 40; ++i) seeds.emplace_back(i, i < 15 ? i : i + 100);

    auto [H, inliers] = fitPairHomography(a, b, seeds, 5);
    EXPECT_EQ(inliers, std::vector(seeds.begin(), seeds.begin() + 15));
    // Moves projected points by about 3 pixels, inside the tolerance of 5. The guided search must
    // still pair all but feature 299, whose descriptor was replaced, and bring H itself back to
    // kTruth.
    H(0, 2) += 3 * H(2, 2);
    const std::vector<Match> matches = matchFeaturesGuided(a, b, H, 5);
    EXPECT_EQ(matches.size(), 299U);
    EXPECT_TRUE(std::ranges::all_of(matches, [](Match m) { return m.first == m.second; }));
    EXPECT_TRUE((H / H(2, 2)).isApprox(kTruth, 1e-5));

    tnl_matrix_3x3 singular = tnl_matrix_3x3::Zero();
    EXPECT_THAT(matchFeaturesGuided(a, b, singular, 5), testing::IsEmpty());
    EXPECT_EQ(countFeaturesInOverlap(a, singular, 1000, 800), 0);
}

TEST(MatchKernels, MatchesThatOnlyChanceBringsTogetherAreDropped) {
    const FeatureList a = makeFeatures(400, 5);
    FeatureList b = moved(a);
    std::mt19937 random(6);
    std::uniform_real_distribution<double> error(-8, 8);
    std::vector<Match> matches;
    int onWater = 0;
    for (int i = 0; i < 400; ++i) {
        matches.emplace_back(i, i);
        b[i].x += 5;  // as the ground's relief does
        if (a[i].x < 500) continue;
        ++onWater;
        b[i].x += error(random);
        b[i].y += error(random);
    }
    int right = 0, wrong = 0;
    // Neighbours share the shift of 5 pixels, whereas the errors beyond x = 500 are random. Many
    // of those still lie within the tolerance of 10, so the distance from kTruth alone cannot tell
    // them apart.
    for (const auto& [i, k] : dropChanceMatches(a, b, kTruth, 10, matches)) {
        ++(a[i].x < 500 ? right : wrong);
    }
    EXPECT_GE(right, 400 - onWater - 2);
    EXPECT_LT(wrong, onWater / 5);
}

TEST(MatchKernels, LensCorrectionUndoesTheDivisionModelWhereItCan) {
    FeatureList features(2);
    // The ideal point (900, 700) is 500 pixels from the centre, half the width, so the model
    // divides its offset by 1 + 0.9 * 0.25. At level 1 coordinates are halved, hence 450 below.
    features[0].x = 500 + 400 / (1 + 0.9 * 0.25);
    features[0].y = 400 + 300 / (1 + 0.9 * 0.25);
    features[0].level = 1;
    correctRadialDistortion(features, 1000, 800, 1, 0.9);
    EXPECT_TRUE(positionOf(features[0]).isApprox(tnl_vector_2(900, 700)));
    EXPECT_NEAR(features[0].level_x, 450, 1e-9);
    // This corner is 0.64 widths from the centre, but with 0.9 the model reaches only 1 / (2 *
    // sqrt(0.9)), about 0.53. The feature has no ideal point and is not counted in the overlap.
    EXPECT_TRUE(positionOf(features[1]).isZero());
    EXPECT_EQ(countFeaturesInOverlap(features, tnl_matrix_3x3::Identity(), 1000, 800), 1);
}

TEST(FeatureStage, ChoosesLevelsByWidth) {
    for (const auto [width, first, last] : {std::array{4000, 1, 3}, {1000, 0, 1}, {400, 0, 0}}) {
        EXPECT_EQ(LevelRange(width).first, first);
        EXPECT_EQ(LevelRange(width).last, last);
    }
}

TEST(FeatureStage, StretchesSixteenBitsEvenIfTheyAreFlat) {
    tic_ushort_image image(100, 1);
    EXPECT_EQ(stretchTo8Bits(image)(50, 0), 0);
    for (int x = 0; x < 100; ++x) image(x, 0) = 1000 + 10 * x;
    const tic_grey_image stretched = stretchTo8Bits(image);
    // Without cutting off the ends, 1050 at pixel 5 would become 50 * 255 / 990, about 13, instead
    // of 0.
    EXPECT_THAT((std::array{stretched(5, 0), stretched(50, 0), stretched(95, 0)}),
                testing::ElementsAre(0, 127, 255));
}

}  // namespace
}  // namespace quarnel::vision::sim
