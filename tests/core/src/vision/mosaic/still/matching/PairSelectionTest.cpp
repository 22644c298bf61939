/*
 * Checks which image pairs are proposed for matching: by order in the list, by ground position,
 * and from matches already found, for views that look aside, for separate groups and for flights
 * at different heights. The expected lists hold pairs with the smaller index first, in ascending
 * order, so a change of order fails as well as a missing pair. One test derives the ground
 * positions from image metadata.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <numbers>

#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "core/src/vision/mosaic/still/matching/PairSelection.h"

namespace quarnel::vision::sim {
namespace {

using Pairs = std::vector<ImagePair>;
using Centres = std::vector<std::optional<tnl_vector_2>>;

std::optional<tnl_vector_2> at(double east, double north) {
    return tnl_vector_2(east, north);
}

/// Of images that both see 100 x 100 pixels.
MatchedPair match(int first, int second, double shift) {
    MatchedPair pair{first, second, {{10, 10}, {90, 10}, {90, 90}, {10, 90}}, {}};
    for (const tnl_vector_2& point : pair.firstPoints) {
        pair.secondPoints.emplace_back(point.x() - shift, point.y());
    }
    return pair;
}

TEST(PairSelection, ASequenceReachesOverItsGaps) {
    EXPECT_EQ(listSequentialPairs(5, 2),
              (Pairs{{0, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}, {1, 4}, {2, 3}, {2, 4}, {3, 4}}));
    EXPECT_EQ(listSequentialPairs(3, 0), (Pairs{{0, 1}, {1, 2}}));
    // The largest unsigned value plus one would wrap to 0, so a gap limit this large must still
    // list all three pairs.
    EXPECT_EQ(listSequentialPairs(3, ~0U).size(), 3U);
    EXPECT_EQ(listSequentialPairs(1, 2), Pairs{});
}

TEST(PairSelection, NeighboursAreFoundWithoutATriangle) {
    // An image without a centre, like image 1 in the fifth case, is paired with each of the
    // others. In the third case the points lie on one line and are joined in their order along it:
    // 0, 2, 1, 3.
    const std::pair<Centres, Pairs> cases[] = {
        {{at(0, 0), at(3, 0)}, {{0, 1}}},
        {{at(0, 0), at(30, 0)}, {{0, 1}}},
        {{at(0, 0), at(20, 20), at(10, 10), at(30, 30)}, {{0, 2}, {1, 2}, {1, 3}}},
        {{at(0, 0), at(1, 1), at(0, 20), at(0, 40)}, {{0, 1}, {0, 2}, {1, 2}, {2, 3}}},
        {{at(0, 0), {}, at(0, 20), at(0, 40)}, {{0, 1}, {0, 2}, {1, 2}, {1, 3}, {2, 3}}},
        {Centres(3), {{0, 1}, {0, 2}, {1, 2}}},
    };
    for (const auto& [centres, pairs] : cases) EXPECT_EQ(listNeighbourPairs(centres), pairs);
}

TEST(PairSelection, ViewsThatLookAsideAreFoundThroughTheirNeighbours) {
    const std::vector matched{match(0, 1, 30), match(1, 2, 30), match(2, 3, 30)};
    const ImageSize frame{100, 100};
    const std::set<ImagePair> tried{{0, 1}, {1, 2}, {2, 3}};
    // Two shifts of 30 add up to 60 and leave 40 of 100 pixels shared. Images 0 and 3 would share
    // only 10 and are not listed.
    EXPECT_EQ(listMissedPairs(matched, tried, frame), (Pairs{{0, 2}, {1, 3}}));

    std::vector repeating = matched;
    // Says 10 pixels where the way through image 1 says 60, and links that contradict each other
    // must yield no pairs.
    repeating.push_back(match(0, 2, 10));
    EXPECT_EQ(listMissedPairs(repeating, tried, frame), Pairs{});
}

TEST(PairSelection, SeparateImagesAreTriedWithTheirNeighboursInTheListAndThenWithOthers) {
    const std::vector<MatchedPair> matched{{3, 1, {}, {}}, {3, 4, {}, {}}};
    const std::vector<int> connected = findFirstConnected(5, matched);
    // Each image gets the lowest index of its group: 3 links 1 and 4, so all three get 1. Pairs
    // within a group, such as 3 and 4, are then not proposed.
    EXPECT_EQ(connected, (std::vector{0, 1, 2, 1, 1}));
    const Pairs neighbours{{0, 1}, {1, 2}, {2, 3}}, others{{0, 2}, {0, 3}, {0, 4}, {2, 4}};
    EXPECT_EQ(listBridgingPairs(connected, {}, 0, 10), neighbours);
    const std::set<ImagePair> tried(neighbours.begin(), neighbours.end());
    EXPECT_EQ(listBridgingPairs(connected, tried, 0, 10), others);
    EXPECT_EQ(listBridgingPairs(connected, tried, 0, 2).size(), 2U);
    EXPECT_EQ(listBridgingPairs(connected, tried, 0, 0), Pairs{});
}

TEST(PairSelection, OnlyGroupsFromDifferentHeightsAreTriedAtOtherScales) {
    const std::vector matched{match(0, 1, 30), match(1, 2, 30), match(3, 4, 30), match(4, 5, 30)};
    const std::set<ImagePair> tried{{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 5}};
    const auto list = [&](const Centres& places) {
        return listPairsAcrossHeights(matched, tried, places, {100, 100});
    };
    const Centres low{at(0, 0), at(20, 0), at(40, 0)};
    const auto with = [&](Centres others) {
        others.insert(others.begin(), low.begin(), low.end());
        return others;
    };
    EXPECT_EQ(list(with({at(200, 0), at(200, 20), at(200, 40)})), Pairs{});
    // The first group moves 20 metres for 30 pixels. Here the second moves 30 metres, a scale 1.5
    // times as large, so the pair is listed although it was already tried. Unknown places do not
    // rule out a difference either.
    EXPECT_EQ(list(with({at(200, 0), at(200, 30), at(200, 60)})), (Pairs{{2, 3}}));
    EXPECT_EQ(list(with(Centres(3))), (Pairs{{2, 3}}));
}

TEST(PairSelection, AnEvenGridKeepsItsEdgesAndAStrayImageGetsNone) {
    Centres centres;
    for (int i = 0; i < 25; ++i) centres.push_back(at(20 * (i % 5), 20 * (i / 5)));
    centres.push_back(at(5e6, 3e6));
    const Pairs pairs = listNeighbourPairs(centres);
    for (int i = 0; i < 25; ++i) {
        EXPECT_EQ(std::ranges::count(pairs, ImagePair(i, i + 1)), i % 5 != 4) << i;
        EXPECT_EQ(std::ranges::count(pairs, ImagePair(i, i + 5)), i < 20) << i;
        EXPECT_EQ(std::ranges::count(pairs, ImagePair(i, 25)), 0) << i;
    }
}

TEST(PairSelection, CentresFollowTheViewAndCrossTheAntimeridian) {
    std::vector<ImageMetadata> records(5, {.latitude = 0, .longitude = 179.9999, .altitude = 100});
    records[1].longitude = -179.9999;
    records[1].altitude = -20;
    records[2].reset();
    // North, 45 degrees down; then so steeply that it sees the ground below.
    for (const auto& [record, degrees] : {std::pair{3, 45}, {4, 80}}) {
        const Eigen::Quaterniond q(
            Eigen::AngleAxisd(-std::numbers::pi * (90 + degrees) / 180, tnl_vector_3::UnitX()));
        // Eigen stores a quaternion as x, y, z, w, but the record takes w first.
        records[record].orientation = {q.w(), q.x(), q.y(), q.z()};
    }

    gis::FourCorners area;
    area.initialize(nullptr);
    const Centres centres = findFootprintCentres(records, area);
    // 0.0002 degrees at the equator are 22.26 metres; subtracting the longitudes directly would
    // give nearly a full circle.
    EXPECT_LT((*centres[1] - *centres[0] - tnl_vector_2(22.26, 0)).norm(), 0.01);
    EXPECT_FALSE(centres[2]);
    // From 100 metres up, a tilt of 45 degrees meets the ground 100 metres away, as its tangent is
    // 1.
    EXPECT_LT((*centres[3] - *centres[0] - tnl_vector_2(0, 100)).norm(), 0.5);
    EXPECT_EQ(*centres[4], *centres[0]);
}

}  // namespace
}  // namespace quarnel::vision::sim
