/*
 * Checks how feature points are found, thinned out and described. Corners of a photograph are
 * compared with the local maxima of OpenCV's minimum eigenvalue response, while drawn images give
 * answers known beforehand. Detector settings stay in force from one detection to the next, so
 * within a test the order of the setter calls matters. The descriptor tests build tiny patches
 * from a linear ramp, where each sample can be computed from its coordinates.
 */
#include <gmock/gmock.h>

#include <opencv2/imgproc.hpp>

#include "libs/matching/features/DescriptorBuilderRaw.h"
#include "libs/matching/features/FeatureDetectorShiTomasi.h"
#include "libs/matching/features/SelectDistributed.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/photos/Photographs.h"

namespace Tessel {
namespace {

using namespace quarnel::test;
using testing::ElementsAre;

// Copies the points out of the detector's feature set, so a result can still be compared after the
// same detector has run again.
std::vector<FeaturePoint> detect(FeatureDetectorShiTomasi& detector, const auto& image) {
    detector.detect(image);
    std::vector<FeaturePoint> points;
    for (int i = 0; i < detector.features()->size(); ++i) {
        points.push_back(detector.features()->feature(i));
    }
    return points;
}

TEST(FeatureDetectorShiTomasi, FindsTheMaximaOfOpenCvsResponse) {
    tic_grey_image image = greyPhotograph("aero1.jpg");
    for (const int window : {3, 5}) {
        cv::Mat1f response, highest;
        cv::cornerMinEigenVal(cv::Mat(image.height(), image.width(), CV_8U, image.data()), response,
                              window, window);
        // The scaling happens in place, so the comparisons further down see the scaled response
        // too. After the dilation a pixel equals its old value only if nothing in the 5x5 square
        // around it is higher.
        cv::dilate(response *= 255, highest, cv::Mat::ones(5, 5, CV_8U));

        FeatureDetectorShiTomasi detector;
        window == 3 ? detector.setWindow3x3() : detector.setWindow5x5();
        // Whole coordinates are needed to look a corner up in the response matrix, and the huge
        // feature count below keeps the quota from dropping any maxima.
        detector.setSubpixel(false);
        detector.setQuality(2);
        detector.setFeatureCount(100000);
        detector.setRegion({100, 50, 500, 400});
        // Nearer to the region's edge the response depends on how the edge is extended.
        const cv::Rect inner(116, 66, 368, 318);
        int found = 0;
        for (const FeaturePoint& corner : detect(detector, image)) {
            const cv::Point at(corner.x, corner.y);
            EXPECT_TRUE(cv::Rect(110, 60, 380, 330).contains(at));
            if (!inner.contains(at)) continue;
            ++found;
            // Comparing with the dilated response checks two things at once: that the value is
            // right and that the corner is a local maximum. The count after the loop then shows
            // that no maximum above the quality of 2 was missed.
            ASSERT_NEAR(corner.response, highest(at), 1e-3);
        }
        EXPECT_GT(found, 100);
        EXPECT_EQ(found, cv::countNonZero(cv::Mat((response == highest) & (response > 2))(inner)));
    }
}

TEST(FeatureDetectorShiTomasi, FindsTheSameCornersInOneChannel) {
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    tic_colour_image colour(image.width(), image.height());
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) colour(x, y, 1) = image(x, y);
    }
    // The view steps over whole colour pixels, so neighbouring samples are not adjacent in memory.
    // A detector that ignored the pixel step would read the other channels.
    const auto channel = tic_grey_image::strided(image.width(), image.height(), &colour(0, 0, 1),
                                                 colour.stride(), colour.pixel_step());
    FeatureDetectorShiTomasi detector;
    const auto expected = detect(detector, image);
    ASSERT_FALSE(expected.empty());
    EXPECT_EQ(detect(detector, channel), expected);
}

TEST(FeatureDetectorShiTomasi, RefinedCornersFollowAFractionalShift) {
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    FeatureDetectorShiTomasi detector;
    detector.setFeatureCount(200);
    const auto before = detect(detector, image);
    std::vector<float> misses;
    for (const FeaturePoint& b : detect(detector, warped(image, translation(0.4, -0.3)))) {
        for (const FeaturePoint& a : before) {
            // The shift moves a corner by (0.4, -0.3), which is taken off again here. Pairs within
            // 2 pixels can still join different corners, which is why the median is judged and not
            // the mean.
            const float miss = std::hypot(b.x - a.x - 0.4f, b.y - a.y + 0.3f);
            if (miss < 2) misses.push_back(miss);
        }
    }
    ASSERT_GT(misses.size(), 150u);
    std::ranges::sort(misses);
    EXPECT_LT(misses[misses.size() / 2], 0.2);  // whole pixels miss by 0.5 at the least
}

TEST(FeatureDetectorShiTomasi, SharesTheTargetAmongLevels) {
    const auto pyramid = tic_make_dyadic_pyramid(greyPhotograph("aero1.jpg"), 3);
    FeatureDetectorShiTomasi detector;
    // The density counts features per pixel of level 0, here 70 for the 640x480 photograph. The
    // small surplus keeps rounding from turning 70 into 69. Each level gets half as many as the
    // one below: 40 + 20 + 10.
    detector.setDensity(70.0f / (640 * 480) + 1e-7f);
    int counts[3] = {};
    for (const FeaturePoint& corner : detect(detector, pyramid)) {
        ++counts[corner.level];
        EXPECT_EQ(corner.scale, 1 << corner.level);
        EXPECT_EQ(corner.x, corner.scale * corner.levelX);
    }
    EXPECT_THAT(counts, ElementsAre(40, 20, 10));
}

TEST(FeatureDetectorShiTomasi, KeepsToTheMaskAndTheImage) {
    RecordedFailures failures;
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    FeatureDetectorShiTomasi detector;
    const auto unmasked = detect(detector, image);
    tic_grey_image mask(640, 480);
    mask.fill(255);
    detector.setMask(mask);
    EXPECT_EQ(detect(detector, image), unmasked);
    // The mask was handed over before this fill, and the detector sees the change because it
    // shares the pixels. A value of 254 already excludes a pixel; only 255 admits it. The bound is
    // 399 and not 400 since refinement may move a corner slightly.
    mask.view(0, 0, 400, 480).fill(254);
    EXPECT_GE(std::ranges::min(detect(detector, image), {}, &FeaturePoint::x).x, 399);
    detector.setRegion({300, 300, 5000, 5000});
    EXPECT_FALSE(detect(detector, image).empty());
    // The first region lies to the right of the image, the second is too small to hold a corner
    // once its border is left out. Neither counts as misuse, so no failure is recorded.
    for (const auto& region : {tic_rectangle<int>(700, 0, 900, 100), {400, 100, 417, 117}}) {
        detector.setRegion(region);
        EXPECT_TRUE(detect(detector, image).empty());
    }
    EXPECT_THAT(failures.expressions, ElementsAre());

    detector.setRegion({});
    // A mask together with a pyramid is reported, and only level 0 yields corners. The next two
    // failures come from a mask of the wrong size and from asking for no features at all.
    EXPECT_EQ(detect(detector, tic_make_dyadic_pyramid(image, 2)).back().level, 0);
    detector.setMask(mask.view(0, 0, 100, 100));
    EXPECT_TRUE(detect(detector, image).empty());
    detector.setMask(tic_grey_image());
    detector.setFeatureCount(0);
    EXPECT_TRUE(detect(detector, image).empty());
    EXPECT_THAT(failures.expressions,
                ElementsAre(testing::_, testing::_, "!(m_featureCount == 0 && m_density == 0)"));
}

TEST(FeatureDetectorShiTomasi, FindsTheCrossingsOfADrawnBoard) {
    tic_grey_image board(96, 96);
    for (int y = 0; y < 96; ++y) {
        for (int x = 0; x < 96; ++x) board(x, y) = (x / 24 + y / 24) % 2 * 200;
    }
    FeatureDetectorShiTomasi detector;
    detector.setWindow3x3();
    const auto crossings = detect(detector, board);
    EXPECT_EQ(crossings.size(), 9u);
    for (const FeaturePoint& crossing : crossings) {
        // Squares of 24 pixels meet between pixels 23 and 24, at 23.5, so adding 0.5 gives a
        // multiple of 24. The remainder is the signed distance to the nearest one.
        EXPECT_NEAR(std::remainder(crossing.x + 0.5, 24), 0, 0.6);
        EXPECT_NEAR(std::remainder(crossing.y + 0.5, 24), 0, 0.6);
    }
}

TEST(FeatureDetectorShiTomasi, TheEdgeOfAMaskedBorderMakesNoCorners) {
    // Slanted stripes have none, unless they end.
    tic_grey_image stripes(200, 200), mask(200, 200);
    for (int y = 0; y < 200; ++y) {
        for (int x = 0; x < 200; ++x) {
            mask(x, y) = x < 40 ? 0 : 255;
            stripes(x, y) = x < 40 ? 16 : std::lround(128 + 100 * std::sin((2 * x + y) / 5.0));
        }
    }
    FeatureDetectorShiTomasi detector;
    EXPECT_FALSE(detect(detector, stripes).empty());
    detector.setMask(mask);
    for (const bool isWide : {true, false}) {
        isWide ? detector.setWindow5x5() : detector.setWindow3x3();
        // A corner just right of column 40 lies on an admitted pixel, but its window reaches
        // across the mask's edge, where the stripes end. Such corners must go too, for either
        // window size.
        EXPECT_TRUE(detect(detector, stripes).empty());
    }
}

TEST(SelectDistributed, WeakCellsGetTheirShareAndTheQuotaMayOvershoot) {
    std::vector<tic_corner_candidate> candidates;
    // Sixty strong candidates with responses 100 to 159 lie left of x = 50, ten weak ones with 1
    // to 10 lie right of it.
    for (int i = 0; i < 60; ++i) candidates.push_back({i % 50, i, 100.0f + i});
    for (int i = 0; i < 10; ++i) candidates.push_back({50 + i, i, 1.0f + i});
    const auto responses = [&](int target) {
        std::vector<float> values;
        for (const auto& corner : selectDistributed(candidates, 100, 100, target)) {
            values.push_back(corner.response);
        }
        return values;
    };
    EXPECT_THAT(responses(3), ElementsAre(159, 158, 157));
    // Six of either group make 12 where 11 were asked for. By response alone, all of them would
    // have come from the strong group.
    EXPECT_THAT(responses(11), ElementsAre(159, 158, 157, 156, 155, 154, 10, 9, 8, 7, 6, 5));
    EXPECT_EQ(responses(50).size(), 50u);
    EXPECT_EQ(responses(INT32_MAX).size(), 70u);
}

class DescriptorBuilderRawTest : public testing::Test {
protected:
    // On level 0 the pixel (x, y) is 2 x + 4 y; level 1 is flat.
    DescriptorBuilderRawTest() {
        for (int y = 0; y < 32; ++y) {
            for (int x = 0; x < 32; ++x) pyramid[0](x, y) = 2 * x + 4 * y;
        }
        pyramid[1].fill(100);
        builder.setPatchSize(2);
        builder.setNormalise(false);
    }

    // Each call starts a new feature set, because the builder refuses a feature that already has
    // descriptors.
    std::vector<int> patchAt(float x, float y) {
        features = std::make_shared<FeatureSet>();
        features->addFeature({x, y});
        builder.build(pyramid, features);
        const std::uint8_t* patch = features->descriptor(0, 0);
        return {patch, patch + features->descriptorLength()};
    }

    tic_grey_pyramid pyramid{32, 32, 2};
    DescriptorBuilderRaw builder;
    FeatureSetPtr features;
};

TEST_F(DescriptorBuilderRawTest, SamplesInsideAndAtTheBorder) {
    // The point rounds to (11, 5), and the patch starts one pixel up and left of it. Pixel (10, 4)
    // gives 2 * 10 + 4 * 4 = 36.
    EXPECT_THAT(patchAt(10.6f, 5.3f), ElementsAre(36, 38, 40, 42));
    EXPECT_THAT(patchAt(0, 0), ElementsAre(128, 128, 128, 6));
    EXPECT_THAT(patchAt(31, 5), ElementsAre(76, 128, 80, 128));
    builder.setSubpixel(true);
    EXPECT_THAT(patchAt(11, 5), ElementsAre(36, 38, 40, 42));
    // With subpixel sampling the point is not rounded: the first sample lies at (9.25, 4.3), which
    // gives 18.5 + 17.2 = 35.7.
    EXPECT_THAT(patchAt(10.25f, 5.3f), ElementsAre(36, 38, 40, 42));  // 35.7 rounded
    EXPECT_THAT(patchAt(30, 30), ElementsAre(174, 176, 178, 180));
    EXPECT_THAT(patchAt(30.25f, 5.3f), ElementsAre(75, 128, 79, 128));  // 75.7 truncated
    // Converting such values to an integer is undefined in C++, so they must be sorted out
    // beforehand; the patch is then filled with 128.
    EXPECT_THAT(patchAt(NAN, 1e20f), ElementsAre(128, 128, 128, 128));
    // Level 0 plus 3 exceeds the two levels of the pyramid, and the last one, flat at 100, is
    // used.
    builder.setLevelOffset(3);
    EXPECT_THAT(patchAt(20, 20), ElementsAre(100, 100, 100, 100));
}

TEST_F(DescriptorBuilderRawTest, NormalisesByClippingAndBuildsOnlyOnce) {
    builder.setNormalise(true);
    // The patch 36, 38, 40, 42 has the mean 39. The differences are -3, -1, 1 and 3, of which the
    // negative ones are clipped to 0.
    EXPECT_THAT(patchAt(11, 5), ElementsAre(0, 0, 1, 3));

    RecordedFailures failures;
    features->resize(3);
    // Feature 0 still has its descriptor from patchAt and 7 does not exist. Both are reported in
    // this order, while feature 2 is built all the same.
    builder.build(pyramid, {2, 0, 7}, features);
    ASSERT_TRUE(features->hasDescriptors(2));
    EXPECT_FALSE(features->hasDescriptors(1));
    EXPECT_EQ(failures.expressions.front(), "featureSet->numDescriptorsForFeature(idx) == 0");
    EXPECT_EQ(failures.expressions.back(), "idx < size()");
}

}  // namespace
}  // namespace Tessel
