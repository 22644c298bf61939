/*
 * Checks three steps of following a textured object on small made-up inputs: placing the object
 * from matched points, drawing a contour round edge points, and marking the pixels that changed
 * between two frames. The matching tests give points known offsets and seen positions, so the
 * right placement is known beforehand, and then alter a point or a limit to see the score or the
 * pairs follow. The contour and difference tests take values on both sides of a threshold.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "core/src/vision/objects/textured/Contour.h"
#include "core/src/vision/objects/textured/FrameDifference.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"

namespace quarnel::vision::objects {
namespace {

struct Texture {
    /// A confirmed point that weighs 2, with one candidate.
    TexturePoint& add(const Vector& offset, const Vector& seen, unsigned int id) {
        TexturePoint& point = storage.emplace_back();
        point.feature.setScale(1);
        point.offset = offset;
        point.matchCount = 30;
        TexturePoint& candidate = point.candidates.emplace_back();
        candidate.feature = Feature(seen.getX(), seen.getY(), Size(5, 5), id);
        candidate.status = TexturePoint::MATCHED;
        candidate.weight = 1;
        points.push_back(&point);
        return point;
    }

    // A list leaves its elements in place as it grows, so the pointers in points and the
    // references that add returns stay valid.
    std::list<TexturePoint> storage;
    std::vector<TexturePoint*> points;
};

TEST(GeometryMatch, AgreementOutweighsALoneStrongPoint) {
    Texture texture;
    // Alone, this point puts the centre at (70, 70) with a candidate weight of 50. The other two
    // agree on (50, 50), from 45 + 5 and 55 - 5, and win with weights of 1.
    texture.add({0, 0}, {70, 70}, 1).candidates.front().weight = 50;
    texture.add({-5, 0}, {45, 50}, 2);
    TexturePoint& exact = texture.add({5, 0}, {55, 50}, 3);
    GeometryMatch match = matchTranslation(texture.points);
    EXPECT_EQ(match.placement.centre, Vector(50, 50));
    EXPECT_EQ(match.score, (2 + 2) * 1.5);

    exact.status = TexturePoint::SUSPECT;
    // A suspect point counts 1 where a confirmed one counts 2, so the score drops from 6 to 4.5.
    EXPECT_EQ(matchTranslation(texture.points).score, (2 + 1) * 1.5);

    // One blob cannot serve two points, but corners do not compete.
    exact.candidates.front().feature.setID(2);
    EXPECT_EQ(matchTranslation(texture.points).pairs.size(), 1U);
    exact.candidates.front().status = TexturePoint::TRACKED_CORNER;
    EXPECT_EQ(matchTranslation(texture.points).pairs.size(), 2U);
}

TEST(GeometryMatch, FindsASimilarityWithinItsLimits) {
    const Placement truth{{80, 60}, 0.04, 1.015};
    EXPECT_LT(truth({10, 0}).getY(), 60);
    Texture texture;
    texture.add({3, 3}, {10, 10}, 0);
    for (const Vector& offset : {Vector(-20, 4), Vector(15, -18), Vector(22, 9), Vector(1, 25)}) {
        // The size is read before the point is added, so the ids run from 1 to 4 and no two points
        // compete for a blob.
        texture.add(offset, truth(offset), texture.points.size());
    }
    const GeometryMatch match = matchSimilarity(texture.points, {0.05, 0.02, 1});
    // The first point is seen at (10, 10), though the truth would put it near (83, 63), so it must
    // stay out of the pairs.
    EXPECT_EQ(match.pairs.size(), 4U);
    EXPECT_NEAR(match.placement.angle, truth.angle, 1e-9);
    EXPECT_NEAR(match.placement.scale, truth.scale, 1e-9);
    EXPECT_LT(squaredDistance(match.placement.centre, truth.centre), 1e-12);
    // Each limit now lies just below what the truth needs: the angle is 0.04, and the scale
    // departs from 1 by 0.015.
    EXPECT_EQ(matchSimilarity(texture.points, {0.03, 0.02, 1}).score, 0);
    EXPECT_EQ(matchSimilarity(texture.points, {0.05, 0.01, 1}).score, 0);

    Texture swapped;
    // These two fit a common centre of (50, 50) only after half a turn, far beyond the angle
    // limit.
    swapped.add({-10, -5}, {60, 55}, 1);
    swapped.add({10, 5}, {40, 45}, 2);
    EXPECT_EQ(matchSimilarity(swapped.points, {0.05, 0.02, 1}).score, 0);
}

TEST(Contour, JoinsTheOutermostEdgePoints) {
    const auto circle = [](const Vector& centre, double radius) {
        std::list<Vector> points;
        for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.02) {
            points.push_back(centre + Vector(std::cos(angle), std::sin(angle)) * radius);
        }
        return points;
    };
    const Rectangle region(0, 0, Size(100, 100));
    const Edges edges{circle({51, 50}, 30), circle({50, 50}, 8), {{99, 99}}};
    const auto contour = getContour(edges, region, {});
    ASSERT_TRUE(contour);
    // The area is a share of the region: a radius of 30 in 100 by 100 pixels gives pi * 900 /
    // 10000.
    EXPECT_NEAR(contour->area, std::numbers::pi * 0.09, 0.015);
    EXPECT_LT(squaredDistance(contour->centroid, {51, 50}), 1);
    EXPECT_FALSE(contour->contains({80, 80}));  // The stray point was dropped.

    const Feature nearRim(50, 77, Size(20, 20));
    EXPECT_TRUE(contour->contains(nearRim, 0.5));
    EXPECT_FALSE(contour->contains(nearRim, 0.75));
    // The trailing half is moved along.
    EXPECT_GT(getContour(edges, region, {10, 1})->centroid.getX(), 53);
    EXPECT_FALSE(getContour({}, region, {}));
    EXPECT_FALSE(getContour({{{10, 10}, {11, 11}, {90, 90}}}, region, {}));
}

TEST(FrameDifference, NeedsMuchLumaOrSomeOfEverything) {
    const auto changes = [](int luma, int chroma) {
        Image frames[2];
        for (int i = 0; i < 2; ++i) {
            frames[i].setParameters(Size(16, 16), Image::YUV420, Image::TOP_LEFT);
            for (int n = 0; n < 256; ++n) {
                frames[i].setYUV(n % 16, n / 16, 100 + i * luma, 100 + i * chroma,
                                 100 - i * chroma);
            }
        }
        Homography toPrevious;
        toPrevious.setTranslation(-6, 0);
        Image difference;
        EXPECT_TRUE(
            subtractImages(difference, frames[1], frames[0], {0, 0, Size(16, 16)}, toPrevious));
        // Both frames are uniform, so only the shift can set this column apart: six columns on, 13
        // leaves the frame of 16 and stays 0, while 3 still has a counterpart.
        EXPECT_EQ(difference.getBaseAddress()[13], 0);
        return difference.getBaseAddress()[3] == 255;
    };
    // A luma change of 40 is enough by itself; below that, luma and both chroma channels must
    // change by 5. The chroma channels move in opposite directions, so the size of a change counts
    // and not its sign.
    EXPECT_TRUE(changes(40, 0));
    EXPECT_FALSE(changes(39, 4));
    EXPECT_TRUE(changes(5, 5));
    EXPECT_FALSE(changes(4, 50));
}

}  // namespace
}  // namespace quarnel::vision::objects
