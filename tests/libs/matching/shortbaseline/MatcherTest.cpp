/*
 * Tests the short-baseline matcher first on hand-made features, then on photographs. The synthetic
 * sets give each feature a descriptor of one repeated byte, so differences between descriptors can
 * be read off the numbers, and the expected pairs follow from position, level and value. The
 * photograph tests warp one picture by a known matrix, detect and describe corners in both views,
 * match and extend them, and compare the outcome with that matrix. Unusable input must leave no
 * matches and show up among the recorded failures.
 */
#include <gmock/gmock.h>

#include <set>

#include "libs/matching/features/DescriptorBuilderRaw.h"
#include "libs/matching/features/FeatureDetectorShiTomasi.h"
#include "libs/matching/ransac/RANSACModels.h"
#include "libs/matching/ransac/RefineHomography.h"
#include "libs/matching/shortbaseline/ShortBaselineMatcher.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/photos/Photographs.h"

namespace Tessel {
namespace {

using namespace quarnel::test;
using testing::ElementsAre;
using Pairs = std::vector<std::pair<int, int>>;

/// A feature whose descriptor is sixteen times the same byte.
struct Flat {
    float x, y;
    int value = 0;
    int level = 0;
};

FeatureSetPtr described(std::initializer_list<Flat> flats, int length = 16) {
    auto features = std::make_shared<FeatureSet>();
    features->setDescriptorLength(length);
    for (const Flat& flat : flats) {
        // Positions are given in full-size pixels, but onLevel takes them in pixels of the level:
        // x = 800 on level 1 is stored as 400.
        const float scale = 1 << flat.level;
        features->addFeature(FeaturePoint::onLevel(flat.level, flat.x / scale, flat.y / scale));
        // The descriptor belongs to the feature just added, hence size() - 1; addFeature has to
        // come first.
        std::fill_n(features->setNumDescriptorsForFeature(features->size() - 1, 1), length,
                    flat.value);
    }
    return features;
}

Pairs pairsOf(const ShortBaselineMatcher& matcher) {
    Pairs pairs;
    for (int i = 0; i < matcher.getMatches()->numMatches(); ++i) {
        const Match2View& match = matcher.getMatches()->match(i);
        pairs.emplace_back(match.idxA, match.idxB);
    }
    return pairs;
}

TEST(ShortBaselineMatcher, AppliesEachTestAndCountsIt) {
    ShortBaselineMatcher matcher;
    // Groups lie 200 pixels apart so that they don't disturb each other. The second feature
    // differs from its partner by 10. The third has candidates at 3 and 4, too close to tell
    // apart. The fourth and fifth both want the 52 at x = 600, and the fifth gets it with a
    // difference of 1 against 2.
    matcher.match(described({{0, 0, 50},       // matched
                             {200, 0, 50},     // too different
                             {400, 0, 50},     // ambiguous
                             {600, 0, 50},     // loses to the next
                             {610, 0, 53},     //
                             {800, 0, 50, 1},  // its partner is on another level
                             {0, 0, 50, 2}}),  // B has no such level
                  described({{50, -50, 52},
                             {0, 0, 58},
                             {200, 0, 60},
                             {400, 0, 53},
                             {410, 0, 46},
                             {600, 0, 52},
                             {800, 0, 50},
                             {0, 500, 0, 1}}));
    EXPECT_EQ(pairsOf(matcher), (Pairs{{0, 0}, {4, 5}}));
    // The best candidate differs by 2 and the second best, the 58, by 8, which gives the ratio
    // 0.25.
    EXPECT_EQ(matcher.getMatches()->match(0), (Match2View{0, 0, 2, 0.25f}));
    const auto& stats = matcher.statistics();
    EXPECT_EQ(std::tuple(stats.matches, stats.withoutCandidate, stats.rejected),
              std::tuple(2, 1, 2));
    // Two matches are 25 percent of B's eight features, not of A's seven. The two rejections split
    // evenly, one for difference and one for ratio.
    EXPECT_EQ(std::tuple(stats.percentMatched, stats.percentRejectedForDifference,
                         stats.percentRejectedForRatio),
              std::tuple(25, 50, 50));
}

TEST(ShortBaselineMatcher, TakesNoRepetitionOfWhatLiesJustOutsideTheWindow) {
    ShortBaselineMatcher matcher;
    // Each A feature has a candidate 40 pixels away, inside the window, that differs by 4, and
    // another 80 pixels away, outside it. For the first the outer one differs by 0 and vetoes the
    // match. For the second it differs by 3, which is better than 4 but not by enough.
    matcher.match(described({{0, 0, 50}, {0, 500, 50}}),
                  described({{40, 0, 54}, {80, 0, 50}, {40, 500, 54}, {80, 500, 47}}));
    EXPECT_EQ(pairsOf(matcher), (Pairs{{1, 2}}));
    EXPECT_EQ(matcher.statistics().rejected, 1);
}

TEST(ShortBaselineMatcher, SearchesAroundThePredictionAndAlongEpipolarLines) {
    const auto A = described({{0, 0}, {0, 200}, {0, 400, 0, 2}});
    const auto B = described({{85, 3}, {95, 200}, {40, 403, 0, 2}});
    ShortBaselineMatcher matcher;
    const auto matched = [&](ShortBaselineMatcher::PredictionMode mode) {
        matcher.match(A, B);
        EXPECT_EQ(matcher.statistics().mode, mode);
        return pairsOf(matcher);
    };
    // The prediction puts the first feature 45 pixels from its partner in x and the second 55,
    // which is too far.
    matcher.setTranslation(40, 0);
    EXPECT_EQ(matched(ShortBaselineMatcher::Translation), (Pairs{{0, 0}, {2, 2}}));
    // The factor 2 leaves the homography the same but makes its last element 2, so the predictions
    // below come out right only if they are divided by it.
    matcher.setHomography(2 * translation(60, 0));
    tnl_vector_2 inA, inB;
    matcher.predictAtoB(1, 2, inB.x(), inB.y());
    matcher.predictBtoA(1, 2, inA.x(), inA.y());
    EXPECT_EQ(inB, tnl_vector_2(61, 2));
    EXPECT_EQ(inA, tnl_vector_2(-59, 2));
    EXPECT_EQ(matched(ShortBaselineMatcher::Homography).size(), 3u);

    // The homography is still set, yet the mode becomes Epipolar. The first pair is 2 pixels off
    // its line and fails at tolerance 1, while the third is also 2 off but passes, because on
    // level 2 that is half a pixel.
    matcher.setFundamental(tnl_matrix_3x3{{0, 0, 0}, {0, 0, -1}, {0, 1, 1}}, 1);  // yB = yA + 1
    EXPECT_EQ(matched(ShortBaselineMatcher::Epipolar), (Pairs{{1, 1}, {2, 2}}));
    // The flag decides which image each point is in. With true, y = 2 lies in B and y = 0 in A, so
    // the line is at 1 and the distance 1. With false the line is at 3 and the distance 3.
    EXPECT_TRUE(matcher.isEpipolarConsistent({0, 2}, {9, 0}, true, 1));
    EXPECT_FALSE(matcher.isEpipolarConsistent({0, 2}, {9, 0}, false, 1));
    matcher.clearFundamental();
    // Without a prediction the search is centred on the feature's own position, so just the
    // partner 40 pixels away is found.
    matcher.clearPrediction();
    EXPECT_EQ(matched(ShortBaselineMatcher::NoPrediction), (Pairs{{2, 2}}));
}

TEST(ShortBaselineMatcher, ReportsUnusableInput) {
    RecordedFailures failures;
    ShortBaselineMatcher matcher;
    // 25 is not a multiple of 16, which the first expected expression demands. The next call has
    // valid lengths that differ between the sets.
    matcher.match(described({{0, 0}}, 25), described({{0, 0}}, 25));
    matcher.match(described({{0, 0}}, 64), described({{0, 0}}, 16));
    EXPECT_EQ(pairsOf(matcher), Pairs{});
    // Two empty sets are reported twice by this one call, which is why kEmpty is expected two
    // times.
    matcher.matchAndExtend({}, {}, described({}), described({}));
    const char* const kEmpty = "!(fA->isEmpty() && fB->isEmpty())";
    EXPECT_THAT(failures.expressions,
                ElementsAre("(descLen & 0x0F) == 0", testing::_, kEmpty, kEmpty));
}

TEST(ShortBaselineMatcher, ExtendsByTrackingInBothDirections) {
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    tic_grey_image moved = warped(image, translation(22, -4));
    // Whitens the place where A's last feature would arrive, at (512, 406), so that tracking finds
    // nothing to hold on to.
    moved.view(480, 380, 60, 60).fill(255);
    const auto pyramidA = tic_make_dyadic_pyramid(image, 2);
    const auto pyramidB = tic_make_dyadic_pyramid(moved, 2);

    // No two descriptors are alike, so only tracking can match these.
    const auto A = described({{200, 300, 0, 1},  // nothing at its end: a new feature
                              {300, 300},        // one free feature there: a link
                              {400, 300},        // two there: no match
                              {300, 10},         // ends too near the border
                              {490, 410}});      // is covered up
    // The true motion is (22, -4), so the first of these lies one pixel diagonally from where A's
    // second feature ends, and the next two lie one pixel either side of where its third ends. The
    // last one has no partner in A and is for the way back.
    const auto B = described({{323, 297, 99}, {421, 296, 99}, {423, 296, 99}, {122, 396, 99, 1}});
    ShortBaselineMatcher matcher;
    // One pixel off the true motion on each axis, so tracking has to correct the prediction.
    matcher.setTranslation(21, -3);
    matcher.matchAndExtend(pyramidA, pyramidB, A, B);

    const Pairs pairs = pairsOf(matcher);
    ASSERT_EQ(pairs.size(), 4u);
    // Indices 4 in B and 5 in A are one past the given features: tracking added them at the ends
    // of tracks that met no feature.
    EXPECT_EQ(Pairs(pairs.begin(), pairs.begin() + 3), (Pairs{{0, 4}, {1, 0}, {5, 3}}));
    // Going back, both B features near (422, 296) end beside the still unmatched feature 2 of A.
    // One of them gets it, and the test leaves open which.
    EXPECT_TRUE(pairs[3] == std::pair(2, 1) || pairs[3] == std::pair(2, 2));
    EXPECT_LT(std::hypot(B->feature(4).x - 222, B->feature(4).y - 296), 0.1);
    // B's last feature goes back to (122 - 22, 396 + 4) = (100, 400), which is (50, 200) in pixels
    // of level 1.
    EXPECT_LT(std::hypot(A->feature(5).levelX - 50, A->feature(5).levelY - 200), 0.1);
    const auto& forward = matcher.statistics().extensionAtoB;
    // The feature that ends between two others counts as accepted although it gives no match. Of
    // the two rejected, one left the usable area, hence 50 percent.
    EXPECT_EQ(std::tuple(forward.accepted, forward.rejected, forward.percentOutOfRange),
              std::tuple(3, 2, 50));
    EXPECT_EQ(matcher.statistics().extensionBtoA.accepted, 3);
}

FeatureSetPtr describedCorners(const tic_grey_pyramid& pyramid) {
    FeatureDetectorShiTomasi detector;
    detector.setFeatureCount(500);
    detector.detect(pyramid);
    DescriptorBuilderRaw builder;
    builder.setSubpixel(true);
    builder.setLevelOffset(1);
    // The descriptors are written into the detector's own feature set, which is then returned, so
    // build has to follow detect.
    builder.build(pyramid, detector.features());
    return detector.features();
}

TEST(ShortBaselineMatcher, RegistersPhotographsWithinHalfAPixel) {
    tnl_matrix_3x3 truth = similarity(3, 1.03, {240, 180}, {14, -9});
    // A slight perspective term, so that a similarity or an affine map could not pass for the
    // answer.
    truth(2, 0) = 3e-5;
    for (const char* name : {"aero1.jpg", "building.jpg", "graf1.png"}) {
        const tic_grey_image photograph = greyPhotograph(name);
        const tnl_matrix_3x3 toA = translation(-80, -60);
        const auto A = tic_make_dyadic_pyramid(warped(photograph, toA, 480, 360), 4);
        // Both views are cut from the photograph itself, A by toA and B by truth * toA, so truth
        // maps A to B exactly and neither view is resampled twice.
        const auto B = tic_make_dyadic_pyramid(warped(photograph, truth * toA, 480, 360), 4);
        ShortBaselineMatcher matcher;
        matcher.matchAndExtend(A, B, describedCorners(A), describedCorners(B));
        EXPECT_GT(matcher.statistics().descriptorMatches, 100) << name;
        // Tracking has to add more than 30 matches to those found by descriptors.
        EXPECT_GT(matcher.getMatches()->numMatches(), matcher.statistics().descriptorMatches + 30);
        std::set<int> inA, inB;
        for (const auto& [a, b] : pairsOf(matcher)) {
            // insert reports false for an index seen before, so this fails if a feature is matched
            // twice, including those added by tracking.
            EXPECT_TRUE(inA.insert(a).second);
            EXPECT_TRUE(inB.insert(b).second);
        }

        RANSACHomography ransac;
        ransac.setMatches(matcher.getMatches());
        ASSERT_TRUE(ransac.run());
        std::vector<int> inliers;
        ransac.getInliers(inliers);
        tnl_matrix_3x3 H = ransac.bestHomography();
        double rms;
        // H goes in as the RANSAC estimate and comes out refined on its inliers.
        ASSERT_TRUE(RefineHomography(*matcher.getMatches(), inliers, H, rms));
        // The corners are compared because errors of a homography tend to be largest far from the
        // middle of the points it was fitted to.
        for (const tnl_vector_2& corner : {tnl_vector_2(0, 0), {479, 0}, {0, 359}, {479, 359}}) {
            EXPECT_LT((mapPoint(H, corner) - mapPoint(truth, corner)).norm(), 0.5) << name;
        }
    }
}

TEST(ShortBaselineMatcher, MatchesNoRepetitionsWhereTheMotionLeavesTheWindow) {
    for (const char* name : {"building.jpg", "aloeL.jpg", "left01.jpg"}) {
        const tic_grey_image photograph = greyPhotograph(name);
        const tnl_matrix_3x3 toA = translation(-80, -60);
        const auto A = tic_make_dyadic_pyramid(warped(photograph, toA, 480, 360), 4);
        // The shift of (40, 24) stays within the search window; (70, 42) and (-90, -54) leave it.
        // These pictures hold repeated structure that could match wrongly there, so the right
        // answer is no match at all.
        for (const double shift : {40, 70, -90}) {
            const tnl_matrix_3x3 toB = translation(shift, 0.6 * shift) * toA;
            const auto B = tic_make_dyadic_pyramid(warped(photograph, toB, 480, 360), 4);
            ShortBaselineMatcher matcher;
            matcher.matchAndExtend(A, B, describedCorners(A), describedCorners(B));
            if (shift == 40) {
                EXPECT_GT(matcher.getMatches()->numMatches(), 100) << name;
            } else {
                EXPECT_EQ(matcher.getMatches()->numMatches(), 0) << name << " by " << shift;
            }
        }
    }
}

}  // namespace
}  // namespace Tessel
