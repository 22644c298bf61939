/*
 * Moves photographs by known maps and checks that tracking and refinement find those maps again to
 * a fraction of a pixel, and that warping applies them. The Tracking fixture hands its frames, a
 * reference and a region to one tracker, which a test may use several times. The tracker returns
 * lists with one entry per followed frame or field, in the order of GetFrameIndices(). Its maps
 * lead from the region's coordinates to pixels of a chunk, the square cut out around the region.
 */
#include <gtest/gtest.h>

#include "core/src/vision/superresolution/lorim/FrameWarper.h"
#include "core/src/vision/superresolution/lorim/RegistrationRefiner.h"
#include "core/src/vision/superresolution/lorim/Tracker.h"
#include "libs/checks/Check.h"
#include "tests/support/photos/Photographs.h"

namespace Lorim {
namespace {

using namespace quarnel::test;

/// How far two maps put the corners of a square apart.
double cornerError(const tnl_matrix_3x3& a, const tnl_matrix_3x3& b, double size) {
    double error = 0;
    for (const tnl_vector_2& p : {tnl_vector_2(0, 0), {size, 0}, {0, size}, {size, size}}) {
        const double distance = (mapPoint(a, p) - mapPoint(b, p)).norm();
        // Written as a negation so that a distance of NaN is stored too. A map full of NaNs then
        // gives NaN, which fails EXPECT_LT, where a plain greater-than would leave a perfect 0.
        if (!(distance <= error)) error = distance;
    }
    return error;
}

struct Tracking : testing::Test {
    bool track(int reference, int x, int y, bool interlaced = false, int side = 64) {
        tracker.SetImages(frames);
        tracker.SetImageSize(640, 480, interlaced);
        tracker.SetReference(reference);
        tracker.SetROI(x, y, side, side);
        return tracker.Track();
    }

    const tic_colour_image photo = colourPhotograph("aero1.jpg");
    std::vector<tic_colour_image> frames;
    Tracker tracker;
};

TEST_F(Tracking, FollowsBothWaysUntilACutOrTheEdge) {
    const auto motion = [](int i) {
        return similarity(i - 3, 1 + 0.01 * (i - 3), {432, 232}, {31.3 * (i - 3), 7.7 * (i - 3)});
    };
    for (int i = 0; i < 10; ++i) frames.push_back(warped(photo, motion(i)));
    // Another picture acts as a cut: going back from frame 3, the tracker has to stop at 2. Going
    // forward it ends at 7, as the motion carries the region towards the right edge.
    frames[1] = colourPhotograph("aero3.jpg");
    ASSERT_TRUE(track(3, 400, 200));
    ASSERT_EQ(tracker.GetFrameIndices(), (std::vector{2, 3, 4, 5, 6, 7}));
    EXPECT_TRUE(tracker.GetMaskChunks().empty());

    for (int k = 0; k < 6; ++k) {
        // A chunk is 192 pixels wide and has the region's rounded centre at 96. In frame 7 the
        // centre is (557.2, 262.8), hence pixel (557, 263) below; chunk column 191 would be frame
        // column 652, past the last, 639.
        const tnl_vector_2 centre = mapPoint(motion(k + 2), {432, 232}).array().round();
        const tnl_matrix_3x3 truth =
            Translation(96 - centre.x(), 96 - centre.y()) * motion(k + 2) * Translation(400, 200);
        EXPECT_LT(cornerError(tracker.GetHomographies()[k], truth, 64), 0.1) << k;
    }
    const tic_colour_image last = tracker.GetChunks().back();
    EXPECT_EQ(last(96, 96, 1), frames[7](557, 263, 1));
    EXPECT_EQ(last(191, 96, 1), 128) << "beyond the frame";
}

TEST_F(Tracking, AMaskHidesWhatDoesNotMoveWithTheScene) {
    tic_grey_image mask(640, 480);
    mask.view(310, 210, 12, 12).fill(255);
    for (int i = 0; i < 3; ++i) {
        frames.push_back(warped(photo, Translation(1.25 * i, 0)));
        frames.back().view(313, 213, 6, 6).fill(0);
    }
    tracker.SetMask(mask);
    ASSERT_TRUE(track(0, 300, 200));
    ASSERT_EQ(tracker.GetMaskChunks().size(), 3U);
    // In frame 1 the centre is at 333.25, so the chunk starts at column 333 - 96 = 237 and the
    // region at 301.25 - 237 = 64.25. The mask has to be cut at the same place.
    EXPECT_LT(cornerError(tracker.GetHomographies()[1], Translation(64.25, 64), 64), 0.1);
    EXPECT_TRUE(tracker.GetMaskChunks()[1].has_same_pixels(mask.view(237, 136, 192, 192)));
}

TEST_F(Tracking, FollowsRegionsAsSmallAsANumberPlate) {
    for (int i = 0; i < 5; ++i) frames.push_back(warped(photo, Translation(3.4 * i, 1.8 * i)));
    for (const int side : {16, 24}) {
        ASSERT_TRUE(track(2, 300, 200, false, side));
        ASSERT_EQ(tracker.GetFrameIndices().size(), 5U) << side;
        // From the third frame to the last.
        EXPECT_LT(cornerError(tracker.GetHomographies()[4], Translation(63.8, 63.6), side), 0.3);
    }
}

TEST_F(Tracking, FieldsAgreeWithTheReferenceOnOddRowsToo) {
    frames = {photo.clone(), photo.clone()};
    ASSERT_TRUE(track(1, 300, 201, true));
    EXPECT_EQ(tracker.GetFrameIndices(), (std::vector{0, 1, 2, 3}));
    EXPECT_EQ(tracker.GetFieldModes(), (std::vector{1, 2, 1, 2}));
    for (const tnl_matrix_3x3& map : tracker.GetHomographies()) {
        // The centre is in row 233, yet the chunk starts at row 136 and not 137: an even start
        // keeps odd rows odd inside the chunk. The region's row 201 is then 65 rows down.
        EXPECT_LT(cornerError(map, Translation(64, 65), 64), 0.3);
    }
    EXPECT_TRUE(frames[1].has_same_pixels(photo));
}

TEST_F(Tracking, NeedsItsMarginAndAReference) {
    frames = {photo};
    // The margin is 64 pixels: 351 + 64 + 64 = 479 stays below the height of 480, while 352
    // reaches it and is refused.
    EXPECT_TRUE(track(0, 64, 351));
    EXPECT_FALSE(track(0, 63, 351));
    EXPECT_FALSE(track(0, 64, 352));
    EXPECT_TRUE(tracker.GetChunks().empty());

    std::string report;
    const quarnel::checks::ScopedFailureHandler handler(
        [&](const char* text, const char*, int) { report = text; });
    EXPECT_FALSE(track(1, 100, 100));
    EXPECT_EQ(report, "m_Ref < m_Images.size()");
}

TEST(FrameWarper, MissesOnlyChunksThatDoNotCoverTheCentre) {
    tic_colour_image chunk = colourPhotograph("aero1.jpg").view(0, 0, 40, 40).clone();
    // Dark pixels right at the centre must not be taken for missing ones.
    chunk.view(14, 10, 3, 3).fill(4);
    FrameWarper warper;
    warper.SetSize(10, 8);
    warper.SetChunks({chunk, chunk});
    // The second map puts the centre at about x = 40, just outside columns 0 to 39.
    warper.SetHomographies({Translation(10, 7), Translation(35, 7)});
    std::vector<tic_colour_image> images;
    EXPECT_EQ(warper.Warp(images), std::vector{1});
    EXPECT_TRUE(images[0].has_same_pixels(chunk.view(10, 7, 10, 8)));
    EXPECT_TRUE(images[1].empty());
}

TEST(RegistrationRefiner, RecoversAnAffineMapDespiteAnIntruder) {
    const tic_grey_image model = greyPhotograph("aero1.jpg").view(250, 200, 128, 128);
    const tnl_matrix_3x3 truth{{0.51, 0.02, 5.3}, {-0.01, 0.49, 7.6}, {0, 0, 1}};
    const tnl_matrix_3x3 start = similarity(0.2, 1.003, {40, 40}, {0.2, -0.15}) * truth;
    tic_grey_image observed = warped(model, truth, 80, 80), mask(80, 80);
    observed.view(30, 30, 10, 10).fill(0);

    RegistrationRefiner refiner;
    refiner.SetModelImage(model);
    refiner.SetObservedImage(observed, AllRows);
    refiner.SetOutlierThreshold(20.0 / 255);
    const auto refine = [&] {
        // Set again for each refinement, so that they all begin equally far from the truth.
        refiner.SetHomography(start);
        refiner.Refine();
        return refiner.GetHomography();
    };
    EXPECT_LT(cornerError(refine(), truth, 128), 0.01);
    EXPECT_NEAR(refiner.GetInlierPercent(), 96.8, 0.2);
    EXPECT_LT(refiner.GetFinalRms(), refiner.GetInitialRms());

    mask.view(30, 30, 10, 10).fill(1);
    refiner.SetObservedMask(mask);
    refine();
    EXPECT_EQ(refiner.GetInlierPercent(), 100);
    // Rounding errors spread evenly over one grey level have an RMS of 1 / sqrt(12), about 0.289.
    EXPECT_NEAR(refiner.GetFinalRms(), 0.29, 0.03) << "that of rounding";

    refiner.SetOutlierThreshold(0);
    // When no samples are left to fit, the starting map has to come back.
    EXPECT_TRUE(refine().isApprox(start));
    mask.fill(1);
    EXPECT_EQ(refine(), start);
}

}  // namespace
}  // namespace Lorim
