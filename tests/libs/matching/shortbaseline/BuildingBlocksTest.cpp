/*
 * Checks two building blocks of short-baseline matching against answers worked out independently.
 * The grid must return what a plain scan of the same points returns, on random and on degenerate
 * clouds. The uniquifier receives offers in a set order and must end with matches in which no
 * feature occurs twice, while indices out of range count as recorded failures.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "libs/matching/shortbaseline/MatchUniquifier.h"
#include "libs/matching/shortbaseline/PointGrid.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace Tessel {
namespace {

TEST(PointGrid, FindsWhatASearchOfAllPointsFinds) {
    struct Cloud {
        int count;
        float stepX, stepY;
    };
    std::mt19937 random(1);
    for (const Cloud cloud :
         {Cloud{0, 1, 1}, {1, 1, 1}, {300, 1, 1}, {40, 0, 1}, {40, 1, 0}, {40, 1, 1e-30f}}) {
        // Whole steps put points on the rectangles' borders.
        const auto step = [&](int range) { return float(random() % range); };
        std::vector<GridPoint> points, found, touched;
        for (int i = 0; i < cloud.count; ++i) {
            points.push_back({i, step(40) * cloud.stepX, step(40) * cloud.stepY});
        }
        // NaN fails every comparison in the scan below, so index -1 is not expected and the grid
        // must leave it out too.
        points.push_back({-1, NAN, 3});
        const PointGrid grid(points);
        for (int round = 0; round < 300; ++round) {
            const float x0 = step(60) - 20, y0 = step(60) - 20;
            // Extents run from -2 to 22, so some rectangles are inverted and must yield nothing.
            // Round 0 reaches to 1e30, far beyond any point.
            const float x1 = round ? x0 + step(25) - 2 : 1e30f, y1 = y0 + step(25) - 2;
            std::vector<int> expected, indices;
            for (const GridPoint& p : points) {
                if (p.x >= x0 && p.x <= x1 && p.y >= y0 && p.y <= y1) expected.push_back(p.index);
            }
            grid.query(x0, y0, x1, y1, found);
            for (const GridPoint& p : found) indices.push_back(p.index);
            std::ranges::sort(indices);
            ASSERT_EQ(indices, expected);
            grid.queryCells(x0, y0, x1, y1, touched);
            EXPECT_GE(touched.size(), found.size());
        }
    }
}

TEST(MatchUniquifier, KeepsTheCheapestMatchOfEachFeature) {
    using Matches = std::vector<Match2View>;  // the score is the cost
    // In the first row 1-5 at cost 2 displaces 2-5, which frees feature 2 for 2-7. In the fifth,
    // 0-3 at cost 6 would beat 2-3 but loses to 0-1 at 5, so 2-3 stays. On a tie the earlier offer
    // stays.
    const std::pair<Matches, Matches> offersAndSurvivors[] = {
        {{{2, 5, 3}, {1, 5, 2}, {2, 7, 9}}, {{1, 5, 2}, {2, 7, 9}}},
        {{{0, 5, 3}, {0, 6, 2}, {1, 5, 9}}, {{0, 6, 2}, {1, 5, 9}}},
        {{{1, 1, 2}, {0, 1, 2}}, {{1, 1, 2}}},
        {{{0, 1, 5}, {2, 3, 5}, {0, 3, 4}}, {{0, 3, 4}}},
        {{{2, 3, 7}, {0, 1, 5}, {0, 3, 6}}, {{0, 1, 5}, {2, 3, 7}}},
        {{{3, 0, 1}, {0, -1, 1}}, {}},
    };
    quarnel::test::RecordedFailures failures;
    for (const auto& [offers, survivors] : offersAndSurvivors) {
        MatchUniquifier uniquifier(3, 8);
        for (const Match2View& offer : offers) uniquifier.add(offer, offer.score);
        // Starts with one dummy element, because getMatches must replace what the vector holds.
        Matches matches(1);
        uniquifier.getMatches(matches);
        EXPECT_EQ(matches, survivors);
    }
    EXPECT_EQ(failures.expressions.size(), 2u);
}

}  // namespace
}  // namespace Tessel
