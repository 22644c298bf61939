/*
 * Tests how points in two images are matched by nearness and similarity: a grid finds neighbours,
 * a set keeps matches one-to-one, and the matcher has to do both. Similarities come from a small
 * table, so expected matches can be worked out by hand. As called here, the set prefers low values
 * and the matcher high ones.
 */
#include <gmock/gmock.h>

#include "libs/multiview/guided/tmv_guided_matches.h"
#include "libs/numerics/tnl_random.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Points = std::vector<tmv_point_2f>;

struct Table : tim_similarity_server {
    explicit Table(tnl_matrix scores) : scores(std::move(scores)) {}
    float similarity(int i, int j) const override { return static_cast<float>(scores(i, j)); }
    tnl_matrix scores;
};

TEST(PointGrid, MissesNoPointWithinItsRadius) {
    tnl_sample_uniform uniform;
    const auto anywhere = [&] {
        return tnl_vector_2{uniform(-50, 90), uniform(0, 60)}.cast<float>().eval();
    };
    Points points(300);
    std::ranges::generate(points, anywhere);
    points[7].x() = NAN;
    tmv_point_grid grid;
    grid.build(points, 7);
    std::vector<int> found;
    for (int query = 0; query < 200; ++query) {
        const tmv_point_2f at = 1.2f * anywhere();
        grid.query(at, found);
        for (int i = 0; i < 300; ++i) {
            const float distance = (points[i] - at).norm();
            // The grid may add points up to 20 away, so those from 7 to 20 are left open; nearer
            // ones must come exactly once. Point 7 has a NaN distance, which fails both
            // comparisons.
            if (distance < 7 || distance > 20) {
                EXPECT_EQ(std::ranges::count(found, i), distance < 7);
            }
        }
    }
}

TEST(MatchSet, StaysOneToOne) {
    tmv_match_set set;
    EXPECT_TRUE(set.insert(5, 0, 3, false));
    EXPECT_TRUE(set.insert(1, 1, 4, false));
    EXPECT_FALSE(set.insert(5, 1, 3, false));
    // 2 beats the 3 held by 5 and the 4 held by 1, so both matches go, which leaves 1 and 0 free
    // for the next line.
    EXPECT_TRUE(set.insert(5, 1, 2, false));
    EXPECT_TRUE(set.insert(1, 0, 9, false));
    EXPECT_TRUE(set.insert(5, 1, 1, false));
    EXPECT_THAT(set.matches(), ElementsAre(tmv_match{1, 0, 9}, tmv_match{5, 1, 1}));
}

TEST(GuidedMatches, KeepTheBestWithinTheRadius) {
    const Points first{{0, 0}, {1, 0}, {0, 1}, {50, 0}, {90, 0}};
    const Points second{{1, 1}, {2, 2}, {53, 4}, {90, 1}};
    // Point 1 takes second point 0 with 6, ahead of point 0's 5 and point 2's equal 6. The losers
    // do not fall back on second point 1.
    const Table table(
        tnl_matrix{{5, 4, 9, 9}, {6, 2, 9, 9}, {6, 3, 9, 9}, {9, 9, 9, 9}, {9, 9, 9, 1}});
    // Point 3 is exactly the radius away, and point 4 has exactly the least similarity.
    EXPECT_THAT(tmv_guided_matches(table, 1, first, second, 5), ElementsAre(tmv_match{1, 0, 6}));
    // Results index the full lists, not the selections.
    EXPECT_THAT(tmv_guided_matches(table, 0, first, {4, 2, 1}, second, {1, 3}, 5),
                ElementsAre(tmv_match{2, 1, 3}, tmv_match{4, 3, 1}));
    EXPECT_THAT(tmv_guided_matches(table, 0, first, {}, 5), IsEmpty());
    EXPECT_THAT(tmv_guided_matches(table, 0, first, second, 0), IsEmpty());
    EXPECT_THROW(tmv_guided_matches(table, 0, first, {5}, second, {0}, 5), tnl_exception);
}

TEST(GuidedMatches, SurviveAPointPredictedFarAway) {
    const Points first{{0, 0}, {300, 200}};
    const Table table(tnl_matrix::Ones(2, 3));
    for (const float far : {2e5f, 1e7f, -1e12f, 1e30f}) {
        const Points second{{301, 203}, {far, far}, {-2, 2}};
        EXPECT_THAT(tmv_guided_matches(table, 0, first, second, 5),
                    ElementsAre(tmv_match{0, 2, 1}, tmv_match{1, 0, 1}))
            << far;
    }
}

}  // namespace
