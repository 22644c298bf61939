/*
 * Checks the geometry that layouts and rendering build on, with inputs small enough to work out
 * the results by hand. Maps made of shifts and scales go through the overlap, distortion and
 * straightening functions, tracking pairs become graphs of frames, and corner samples are
 * interpolated in time. The last test cuts boxes into tiles. Maps that reach the horizon or hold
 * NaN show what the functions do with hopeless input.
 */
#include <Eigen/LU>

#include "core/src/vision/mosaic/video/layout/CornerTrack.h"
#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/layout/Straightening.h"
#include "core/src/vision/mosaic/video/rendering/Tiling.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"

namespace Tarrow {
namespace {

using testing::DoubleNear;

// The third coordinate is 1 - 0.01 x and reaches zero at x = 100, so what lies there is mapped to
// infinity.
const Homography kBeyondHorizon{{1, 0, 0}, {0, 1, 0}, {-0.01, 0, 1}};

double costOf(const Homographies& set) {
    return ScaleDistortionCost(0, 0, kRect.x1, kRect.y1, set);
}

TEST(LayoutGeometry, MeasuresOverlapAndDistortion) {
    EXPECT_DOUBLE_EQ(FrameOverlap(-translation(kRect.x1 / 4.0, 0), kRect), 0.75);
    EXPECT_DOUBLE_EQ(FrameOverlap(scaleAndShift(0.5), kRect), 1);
    EXPECT_EQ(FrameOverlap(translation(1000, 0), kRect), 0);
    EXPECT_EQ(FrameOverlap(kBeyondHorizon.inverse(), kRect), 0);
    EXPECT_EQ(FrameOverlap(Homography::Zero(), kRect), 0);

    // The areas are 4, 1/4 and 1 times that of the frame. Taken as 4, 4 and 1, since shrinking
    // counts like growing, less 1 and squared, they give 9, 9 and 0, with a mean of 6.
    EXPECT_DOUBLE_EQ(costOf({scaleAndShift(2), scaleAndShift(0.5), translation(9, 9)}), 6);
    EXPECT_EQ(costOf({translation(0, 0), kBeyondHorizon}), kInfiniteCost);
}

TEST(Straightening, ChoosesTheMiddleScale) {
    Homographies set{scaleAndShift(1), scaleAndShift(1.2), scaleAndShift(1.44)};
    int index = -1;
    double cost = 0;
    ASSERT_TRUE(ChooseReferenceFrame(kRect, index, cost, set));
    EXPECT_EQ(index, 1);
    EXPECT_NEAR(cost, 2 * 0.44 * 0.44 / 3, 1e-12);
    // The maps are now relative to the chosen frame: 1.44 / 1.2 = 1.2.
    EXPECT_LT(cornerError(set[2], scaleAndShift(1.2)), 1e-9);

    const Homographies hopeless{translation(0, 0), Homography::Constant(NAN)};
    EXPECT_FALSE(ChooseReferenceFrame(kRect, index, cost, set = hopeless));
    // The second map holds NaN, which equals nothing, so the first one has to show that a failure
    // leaves the set alone.
    EXPECT_EQ(set[0], hopeless[0]);
}

TEST(Straightening, LevelsASlantedStripAndLaysItFlat) {
    Homographies set;
    for (int i = -2; i <= 2; ++i) set.push_back(translation(100 * i, 100 * i));
    ApplyVirtualRotation(0.5, 0, scaleAndShift(kRect.x1 / 0.25, kRect.x1 / 2.0, kRect.y1 / 2.0),
                         set);
    const double slanted = costOf(set);
    RectifyByVirtualRotation(kRect, set);
    EXPECT_GT(slanted, 0.05);
    EXPECT_LT(costOf(set), 1e-9);

    MinimiseMosaicHeight(kRect, set);
    // The strip climbs at 45 degrees. Once it lies flat, its frames stand at that angle, and a w
    // by h rectangle turned so is (w + h) / sqrt(2) high.
    EXPECT_NEAR(MosaicBoundingBox(kRect, set).height(), (kRect.x1 + kRect.y1) / std::sqrt(2), 0.01);
}

TEST(MatchGraph, SplitsAndChains) {
    const double width = kRect.width();
    VTrackingData pairs;
    pairs.add(20, 10, translation(0.2 * width, 0));
    pairs.add(30, 40, translation(1, 1));
    pairs.add(20, 25, translation(-0.5 * width, 0));
    EXPECT_THAT(BuildMatchGraph(pairs).GetTimestamps(), ElementsAre(10, 20, 30, 40, 25));

    const std::vector<MatchGraph> segments = SplitIntoSegments(pairs);
    ASSERT_EQ(segments.size(), 2U);
    EXPECT_THAT(segments[0].GetTimestamps(), ElementsAre(10, 20, 25));
    int a = -1, b = -1;
    Homography H;
    // The pair was added from 20 to 10, but the edge runs from the earlier frame to the later,
    // which inverts the translation.
    segments[0].GetEdge(0, a, b, H);
    EXPECT_EQ(std::pair(a, b), std::pair(0, 1));
    EXPECT_LT(cornerError(H, translation(-0.2 * width, 0)), 1e-9);

    Homographies intoMiddle;
    segments[0].ChainHomographies(intoMiddle, 1);
    EXPECT_LT(cornerError(intoMiddle[0], translation(-0.2 * width, 0)), 1e-9);
    EXPECT_LT(cornerError(intoMiddle[2], translation(0.5 * width, 0)), 1e-9);
    std::vector<double> distances;
    segments[0].ComputeOverlapDistances(distances, kRect, 0);
    EXPECT_THAT(distances, ElementsAre(0, DoubleNear(0.2, 1e-9), DoubleNear(0.7, 1e-9)));
}

TEST(CornerTrack, InterpolatesMetresEastAndSouth) {
    std::vector<FrameCornerRecord> samples(3);
    for (int i = 0; i < 3; ++i) {
        samples[i].setTimestamp(100 + 100 * i);
        samples[i].setCorner(FrameCornerRecord::EUpperRight, 0.001 * i, 0.002 * i);
    }
    samples[1].setCorner(FrameCornerRecord::EUpperLeft, 0, 0);
    CornerTrack track;
    BuildCornerTracks(0, 0, samples, track);

    GroundCorners corners;
    EXPECT_FALSE(InterpolateCornerTrack(track, 99, corners));
    EXPECT_FALSE(InterpolateCornerTrack(track, 301, corners));
    // 225 is a quarter of the way from the second sample to the third, hence 1.25 steps of 0.001
    // degrees north and 0.002 east. South counts as positive, so corners[3] is negative.
    ASSERT_TRUE(InterpolateCornerTrack(track, 225, corners));
    EXPECT_NEAR(corners[2], 0.0025 * 111'319.5, 0.01);  // the lengths of a degree at the equator
    EXPECT_NEAR(corners[3], -0.00125 * 110'574.3, 0.01);
    // Of the samples at 200 and 300, only the first has an upper left corner, and one is not
    // enough to interpolate.
    EXPECT_EQ(corners[0], kUnknownPosition);
}

TEST(Tiling, HalvesTheLongerSide) {
    const Box box(0, 0, 40, 40);
    EXPECT_THAT(SplitIntoTiles(box, 1600), ElementsAre(box));
    // One halving leaves 800, just above the limit, so the other side is halved, too, and the
    // tiles hold 400.
    EXPECT_THAT(SplitIntoTiles(box, 799), ElementsAre(Box(0, 0, 20, 20), Box(20, 0, 40, 20),
                                                      Box(0, 20, 20, 40), Box(20, 20, 40, 40)));
    for (const Box& absurd : {Box(0, 0, NAN, 1), Box(0, 0, 1e9, 0), Box(0, 0, 1e6, 1e6)}) {
        EXPECT_TRUE(SplitIntoTiles(absurd, 100).empty());
    }
    EXPECT_EQ(AutomaticScale(box, 1600), 1);
    // The largest scale that keeps within the limit is sqrt(144 / 1600) = 0.3.
    EXPECT_THAT(AutomaticScale(box, 144), testing::AllOf(testing::Le(0.3), testing::Gt(0.2998)));
}

}  // namespace
}  // namespace Tarrow
