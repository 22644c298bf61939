/*
 * Checks the edge detector on drawn shapes whose outlines are known as formulas, and on
 * photographs by the number of points. The line detector gets edges either from such a detection
 * or from lists of points written by hand. Thresholds are compared with squared Sobel gradients,
 * so the tests turn a contrast into the energy it causes. Settings stay in a detector between
 * calls, and several tests rely on that or check that nothing else stays.
 */
#include <gtest/gtest.h>

#include "quarnel/vision/EdgeDetector.h"
#include "quarnel/vision/LineDetector.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using Edge = std::list<Point<double>>;
using Edges = std::list<Edge>;
using Lines = std::list<LineDetector::LineStruct>;

/// From 0 to 1 across one pixel.
double step(double distance) {
    return std::clamp(distance + 0.5, 0.0, 1.0);
}

std::size_t countPoints(const Edges& edges) {
    std::size_t count = 0;
    for (const Edge& edge : edges) count += edge.size();
    return count;
}

TEST(EdgeDetector, FollowsACircleInImageCoordinates) {
    // The signed distance to a circle of radius 40, negative inside. Its centre lies between
    // pixels, so a shift of the edge by a pixel exceeds the tolerance.
    const auto offCircle = [](double x, double y) { return std::hypot(x - 150.3, y - 100.6) - 40; };
    const GreyFrame disc({240, 180},
                         [&](int x, int y) { return 40 + 150 * step(offCircle(x, y)); });
    EdgeDetector detector;
    Edges edges;
    // The region starts at (91, 41) and reaches beyond the picture. Points counted from the corner
    // of the region would miss the circle by far.
    ASSERT_TRUE(detector.detect(edges, disc, {91, 41, {500, 500}}, false));
    // The circle is 2 * pi * 40 = 251 pixels long, so a few gaps are allowed but no missing
    // quarter.
    EXPECT_GT(countPoints(edges), 220U);
    EXPECT_LE(edges.size(), 4U);
    for (const Edge& edge : edges) {
        for (const auto& p : edge) EXPECT_LT(std::abs(offCircle(p.getX(), p.getY())), 1);
    }
    double low = 0, high = 0;
    ASSERT_TRUE(detector.getThresholds(low, high));
    EXPECT_DOUBLE_EQ(low, 0.4 * high);
}

TEST(EdgeDetector, WeakEdgesSurviveOnlyWhereTheyContinueStrongOnes) {
    // The left edge fades from a contrast of 100 to 1; the right one has 40 throughout.
    const GreyFrame scene({60, 100},
                          [](int x, int y) { return (x >= 20) * (100 - y) + (x >= 40) * 40; });
    // A vertical step of contrast c has a Sobel gradient of 4c, whose square is 16c².
    const auto energyOf = [](double contrast) { return 16 * contrast * contrast; };
    EdgeDetector detector;
    // The thresholds below are meant for the gradients of the unsmoothed picture, which a sigma of
    // -1 leaves as they are.
    detector.setSigma(-1);
    // A lower threshold above the upper one is refused.
    EXPECT_FALSE(detector.setThresholds(10, 5));
    ASSERT_TRUE(detector.setThresholds(energyOf(29.5), energyOf(80)));
    Edges edges;
    ASSERT_TRUE(detector.detect(edges, scene, scene.bounds(), false));
    // The right edge has 40 throughout, above the lower bound of 29.5 but never reaching 80, so it
    // is dropped. The left one reaches 80 in its upper rows and carries its weaker part along.
    ASSERT_EQ(edges.size(), 1U);
    EXPECT_EQ(edges.front().front(), Point<double>(20, 3));
    // In row 70 the contrast is 100 - 70 = 30, just above 29.5, and in row 71 it is 29.
    EXPECT_EQ(edges.front().back(), Point<double>(20, 70));

    Image video;  // Has 219 steps from black to white, so that 34.4 of grey are 29.5 of luma.
    ASSERT_TRUE(scene.convert(video, Image::YUV420));
    ASSERT_TRUE(detector.detect(edges, video, scene.bounds(), false));
    ASSERT_EQ(edges.size(), 1U);
    // The contrast falls to 34.4 at y = 65.6, so the edge ends earlier than in the grey picture.
    EXPECT_NEAR(edges.front().back().getY(), 65, 2);

    detector.setMinimumEdgeLength(60);
    // With a lower bound of 50 the left edge runs from row 3 to row 50. Those 48 points are fewer
    // than the 60 required, so nothing remains.
    ASSERT_TRUE(detector.setThresholds(energyOf(50), energyOf(80)));
    ASSERT_TRUE(detector.detect(edges, scene, scene.bounds(), false));
    EXPECT_TRUE(edges.empty());
}

TEST(EdgeDetector, MinorEdgesAddToThoseOfAPhotograph) {
    const GreyFrame photo("building.jpg");
    EdgeDetector detector;
    detector.setThresholds(2000, 20000);
    Edges plain, bridged;
    ASSERT_TRUE(detector.detect(plain, photo, photo.bounds(), false));
    ASSERT_TRUE(detector.detect(bridged, photo, photo.bounds(), true));
    EXPECT_GT(countPoints(plain), 10000U);
    EXPECT_GT(countPoints(bridged), 1.05 * countPoints(plain));
}

TEST(EdgeDetector, AutomaticThresholdsForgetTheLastImage) {
    const auto disc = [](int contrast) {
        return GreyFrame({80, 80}, [=](int x, int y) {
            return 100 + contrast * step(std::hypot(x - 40.3, y - 39.6) - 20);
        });
    };
    EdgeDetector detector;
    Edges fresh, bright, faint;
    ASSERT_TRUE(EdgeDetector().detect(fresh, disc(8), {0, 0, {80, 80}}, false));
    ASSERT_TRUE(detector.detect(bright, disc(150), {0, 0, {80, 80}}, false));
    ASSERT_TRUE(detector.detect(faint, disc(8), {0, 0, {80, 80}}, false));
    EXPECT_GT(countPoints(fresh), 100U);
    // Thresholds kept from the disc with a contrast of 150 would suppress one with 8. The used
    // detector must give exactly the points of a fresh one.
    EXPECT_EQ(faint, fresh);
}

TEST(EdgeDetector, AutomaticThresholdsKeepTexture) {
    const GreyFrame grass("grass.png");
    Edges edges;
    ASSERT_TRUE(EdgeDetector().detect(edges, grass, grass.bounds(), false));
    EXPECT_GT(countPoints(edges), 25000U);
}

TEST(EdgeDetector, FlatAndTinyRegionsGiveNothing) {
    const GreyFrame flat({40, 40}, [](int, int) { return 77; });
    EdgeDetector detector;
    Edges edges(1);
    double low = 0, high = 0;
    // A region 9 pixels wide is too small for the default minimum edge length, and one 11 wide is
    // enough. The flat picture then succeeds with an empty list, which also loses the edge put
    // there before.
    EXPECT_FALSE(detector.detect(edges, flat, {0, 0, {9, 40}}, true));
    EXPECT_TRUE(detector.detect(edges, flat, {0, 0, {11, 40}}, true));
    EXPECT_TRUE(edges.empty());
    detector.setMinimumEdgeLength(0);
    // The region is that of the larger picture and gets cut to 4 x 4, which is accepted now that
    // the minimum edge length is 0.
    EXPECT_TRUE(detector.detect(edges, GreyFrame({4, 4}, std::plus()), flat.bounds(), true));
    EXPECT_FALSE(detector.detect(edges, flat, {50, 50, {9, 9}}, true));
    EXPECT_FALSE(detector.getThresholds(low, high));
}

TEST(LineDetector, FindsTheSidesOfAPlantedWedge) {
    // Signed distances to the two sides, which meet at (100, 20). The factors form unit vectors,
    // so the results are in pixels, and the smaller of the two is positive inside the wedge alone.
    const auto offLeft = [](double x, double y) { return (0.8 * (x - 100) + 0.6 * (y - 20)); };
    const auto offRight = [](double x, double y) { return (0.28 * (y - 20) - 0.96 * (x - 100)); };
    const GreyFrame wedge({200, 120}, [&](int x, int y) {
        return 200 * step(std::min(offLeft(x, y), offRight(x, y)));
    });
    Edges edges;
    Lines lines;
    ASSERT_TRUE(EdgeDetector().detect(edges, wedge, wedge.bounds(), false));
    ASSERT_TRUE(LineDetector().detect(lines, edges, 4, 2));
    // The plus signs turn the two lambdas into plain function pointers. Each lambda has a type of
    // its own, and the list needs a common one.
    for (const auto offSide : {+offLeft, +offRight}) {
        EXPECT_TRUE(std::ranges::any_of(lines, [&](const LineDetector::LineStruct& line) {
            return (line.first - line.last).getLength() > 80 &&
                   std::abs(offSide(line.first.getX(), line.first.getY())) < 1 &&
                   std::abs(offSide(line.last.getX(), line.last.getY())) < 1;
        }));
    }
}

TEST(LineDetector, FollowsARoofThatWasEnteredAtItsTop) {
    Edge roof;
    for (int i = 0; i <= 20; ++i) roof.emplace_back(i, i);
    // After (20, 20) the points jump back to (-1, 1), as if the edge had been followed from its
    // top down one side and then down the other. The first line must come out turned round, from
    // (20, 20) to the top, so that the two join.
    for (int i = 1; i <= 20; ++i) roof.emplace_back(-i, i);
    Lines lines;
    ASSERT_TRUE(LineDetector().detect(lines, {roof}, 4, 1));
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines.front().first, Point<double>(20, 20));
    EXPECT_EQ(lines.front().last, Point<double>(0, 0));
    EXPECT_EQ(lines.back().last, Point<double>(-20, 20));
}

TEST(LineDetector, CutsAtCornersOnly) {
    Edge corner, loop{{0, 0}, {5, 0}, {5, 5}, {0, 0}};
    // Ten steps along x and then ten along y, with the corner at (10, 0). The third coordinate is
    // a constant 7, and the lines have to keep it.
    for (int i = 0; i <= 20; ++i) corner.emplace_back(std::min(i, 10), std::max(i - 10, 0), 7);
    const struct {
        Edges edges;
        unsigned int minimumLength;
        std::size_t lines;
    } cases[] = {{{corner}, 2, 2}, {{corner}, 0, 2}, {{corner}, 20, 1},
                 {{loop}, 1, 2},   {{}, 1, 0},       {{Edge(), Edge(1)}, 1, 1}};
    Lines lines;
    for (const auto& c : cases) {
        EXPECT_TRUE(LineDetector().detect(lines, c.edges, c.minimumLength, 1));
        EXPECT_EQ(lines.size(), c.lines) << &c - cases;
    }
    ASSERT_TRUE(LineDetector().detect(lines, {corner}, 2, 1));
    EXPECT_EQ(lines.front().last, Point<double>(10, 0, 7));
    EXPECT_EQ(lines.back().last, corner.back());
    // Edges without points make the call fail and empty the list, whereas an empty list of edges
    // above counts as success.
    EXPECT_FALSE(LineDetector().detect(lines, Edges(2), 1, 1));
    EXPECT_TRUE(lines.empty());
}

TEST(EdgeSmoothing, LowersTheGradientOfAStep) {
    // The step's Sobel gradient is 400, and 259 after smoothing with a sigma of 1.
    const test::GreyFrame step({40, 40}, [](int x, int) { return x < 20 ? 50 : 150; });
    EdgeDetector detector;
    std::list<std::list<Point<double>>> edges;
    for (const auto& [sigma, gradient] : {std::pair(0.0, 400.0), std::pair(1.0, 259.0)}) {
        detector.setSigma(sigma);
        for (const double bar : {gradient - 3, gradient + 3}) {
            // The upper threshold is a squared gradient, 3 below or above the expected one. The
            // edge must appear in the first case and vanish in the second, which pins the gradient
            // down to within 3.
            ASSERT_TRUE(detector.setThresholds(0, bar * bar));
            ASSERT_TRUE(detector.detect(edges, step, step.bounds(), false));
            EXPECT_EQ(edges.empty(), bar > gradient) << bar;
        }
    }
}

}  // namespace
}  // namespace quarnel::vision
