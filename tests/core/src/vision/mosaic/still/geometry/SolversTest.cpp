/*
 * Checks the solvers on small made-up inputs whose answers are known beforehand: image pairs are
 * split into clusters, pairwise transforms are chained into one transform per image, a reference
 * image is chosen, homographies become cameras, and gains and lens falloff are told apart. Each
 * test builds the truth first, derives the solver's input from it and compares the result within a
 * tolerance. Throughout, a pair's T leads from the first image to the second, so that T *
 * transform[first] should equal transform[second]. The tests share no state and may run in
 * whichever order.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>

#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"
#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"
#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"
#include "core/src/vision/mosaic/still/geometry/OrthoCameras.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::vision::sim {
namespace {

using test::similarity;
using test::translation;
using testing::DoubleNear;
using testing::ElementsAre;

TEST(ClusterGraph, ComponentsComeInOrderAndKeepTheirOwnPairs) {
    const std::vector<MatchedPair> pairs{{5, 1}, {0, 6}, {3, 5}, {2, 7}, {7, 8}, {8, 2}};
    // The pairs link 1-3-5, 2-7-8 and 0-6, while image 4 has no pair. A least size of 3 leaves two
    // clusters; a least size of 2 adds {0, 6}, but still not the lone image 4.
    const std::vector<Cluster> clusters = extractClusters(9, pairs, 3);
    ASSERT_EQ(clusters.size(), 2U);
    EXPECT_THAT(clusters[0].images, ElementsAre(1, 3, 5));
    EXPECT_THAT(clusters[1].images, ElementsAre(2, 7, 8));
    EXPECT_EQ(extractClusters(9, pairs, 2).size(), 3U);

    const std::vector<MatchedPair> within = getClusterPairs(clusters[0], pairs);
    ASSERT_EQ(within.size(), 2U);
    // Cluster pairs are numbered by place within the cluster, not by image. In {1, 3, 5} image 5
    // has place 2 and image 1 place 0, so the pair {5, 1} becomes (2, 0) and keeps its direction.
    EXPECT_EQ(ImagePair(within[0].first, within[0].second), ImagePair(2, 0));
}

TEST(GlobalAlignment, RecoversALongChainFromItsFirstImage) {
    std::vector<tnl_matrix_3x3> truth{tnl_matrix_3x3::Identity()};
    std::vector<PairTransform> pairs;
    for (int i = 1; i < 150; ++i) {
        // The turn runs through -3 to 3 and sums to zero over seven links, so the chain wanders
        // without curling up. Small errors at the links would add up over the 149 of them, which
        // is why the last image is the one compared.
        pairs.push_back({i - 1, i, similarity(i % 7 - 3, 1, {0, 0}, {0.3, 0.01})});
        truth.push_back(pairs.back().T * truth.back());
    }
    EXPECT_TRUE(GlobalAlignment::align(150, pairs).back().isApprox(truth.back(), 1e-3));
    const std::vector<PairTransform> still{{0, 1, tnl_matrix_3x3::Identity()}};
    EXPECT_TRUE(GlobalAlignment::align(2, still)[1].isIdentity(1e-6));
}

TEST(GlobalAlignment, PriorsSetTheScaleAndOneMayBeMissing) {
    const std::vector<PairTransform> pairs{{0, 1, translation(0.5, 0)},
                                           {1, 2, translation(0.5, 0)}};
    const std::vector<std::optional<tnl_vector_2>> priors{
        tnl_vector_2(0, 0), {}, tnl_vector_2(-2, 0)};
    // The pairs put image 2 at -1, but its prior says -2, so everything doubles. Image 1, which
    // has no prior, then lies at -1, and its transform takes that to 0.5 * -1 + 0.5 = 0.
    const tnl_matrix_3x3 expected{{0.5, 0, 0.5}, {0, 0.5, 0}, {0, 0, 1}};
    EXPECT_TRUE(GlobalAlignment::alignWithPositions(pairs, priors)[1].isApprox(expected, 1e-4));
}

TEST(GlobalAlignment, ImagesThatShrankAreRestored) {
    // The second pair runs from image 2 to image 1, so image 2 can be reached only by going
    // through a pair backwards.
    const std::vector<PairTransform> pairs{{0, 1, similarity(90, 1, {0, 0}, {0.5, 0})},
                                           {2, 1, translation(0, 0.3)}};
    const std::vector shrunk{similarity(0, 1, {0, 0}), similarity(90, 0.5, {1, 1}),
                             similarity(90, 0.1, {9, 9})};
    const std::vector<tnl_matrix_3x3> rigid = GlobalAlignment::makeRigid(pairs, shrunk);
    for (const auto& [first, second, T, weight] : pairs) {
        EXPECT_TRUE((T * rigid[first]).isApprox(rigid[second], 1e-5));
    }
    // The pairs alone would hold at a common scale as well; a determinant of 1 shows that the
    // scale is back to one.
    EXPECT_NEAR(rigid[2].determinant(), 1, 1e-9);
}

TEST(OptimizeStage, TheReferenceIsTheImageThatDistortsTheOthersLeast) {
    const tnl_matrix_3x3 tilt{{1, 0, 0}, {0, 1, 0}, {2e-4, 0, 1}};
    std::vector<tnl_matrix_3x3> homographies{tilt, translation(-50, 0), translation(-5000, 0)};
    // Taken beforehand, because chooseReferenceFrame rewrites the homographies in place.
    // Afterwards the reference must be the identity while the mapping between the other images
    // stays as it was.
    const tnl_matrix_3x3 between = homographies[2] * homographies[0].inverse();
    const int reference = chooseReferenceFrame(homographies, 1000, 800);
    ASSERT_GT(reference, 0);
    EXPECT_TRUE(homographies[reference].isIdentity());
    EXPECT_TRUE((homographies[2] * homographies[0].inverse()).isApprox(between));
}

TEST(OrthoCameras, SteepViewsGiveTheirTiltsWhateverTheScaleOfTheHomographies) {
    const tnl_matrix_3x3 K{{900, 0, 500}, {0, 900, 400}, {0, 0, 1}};
    const tnl_matrix_3x3 frame{{2, 0.3, 5}, {0.1, 1, -3}, {0.01, 0.02, 1}};
    std::vector<tnl_matrix_3x3> homographies;
    std::vector<tnl_vector_3> verticals;
    for (int i = 0; i < 5; ++i) {
        // The turns about x go from 2.6 to 3.4 radians, so they pass through pi and lean to both
        // sides of it.
        const tnl_matrix_3x3 R = (Eigen::AngleAxisd(2.6 + 0.2 * i, tnl_vector_3::UnitX()) *
                                  Eigen::AngleAxisd(1.3 * i, tnl_vector_3::UnitZ()))
                                     .matrix();
        tnl_matrix_3x3 view = R;
        // For ground points with z = 0 the third column of a rotation is not needed, so the
        // translation -R * centre takes its place and the 3x3 matrix maps the plane to the view.
        view.col(2) = -R * tnl_vector_3(7 * i, i * i, 50);
        // The factors -2.5 to 1.5 skip zero but change sign, and the common frame is projective.
        // Neither may affect the result, since homographies are fixed only up to such factors.
        homographies.push_back((i - 2.5) * K * view * frame);
        verticals.push_back(R.col(2));
    }
    const std::vector<tnl_matrix_3x4> cameras = initialOrthoCameras(K, homographies);
    ASSERT_EQ(cameras.size(), 5U);
    for (int i = 0; i < 5; ++i) EXPECT_TRUE(cameras[i].col(2).isApprox(verticals[i], 1e-6)) << i;

    // Views from one place determine no plane.
    EXPECT_TRUE(initialOrthoCameras(K, std::vector(3, K)).empty());
}

TEST(GainBalancer, MeasuresAnOverlapThatMissesTheDiagonal) {
    tic_grey_image a(200, 200), b(200, 200);
    for (int y = 0; y < 200; ++y) {
        std::fill_n(a.row(y), 200, 60);
        std::fill_n(b.row(y), 200, 120);
    }
    // Column x of a meets column x - 120 of b, and row y meets y + 120, so the overlap is an 80 by
    // 80 corner. No point with x = y lies in it, and sampling along the diagonal would find
    // nothing.
    const tnl_matrix_3x3 H = translation(-120, 120);
    EXPECT_EQ(GainBalancer::estimateGainRatio(a, b, H), 2);
    EXPECT_FALSE(GainBalancer::estimateGainRatio(a, tic_grey_image(200, 200), H));
    EXPECT_FALSE(GainBalancer::estimateGainRatio({}, b, H));
}

TEST(GainBalancer, TellsWhatALensDarkensFromTheExposures) {
    const Falloff truth{0.4, 0.3};
    const tic_grey_image ground = test::greyPhotograph("building.jpg");
    const auto show = [&](int left, int top, const Falloff& falloff) {
        tic_grey_image view(240, 180);
        for (int y = 0; y < 180; ++y) {
            for (int x = 0; x < 240; ++x) {
                // The half diagonal of a 240 by 180 view is 150 pixels, and 150 squared is 22500,
                // so the squared distance is 1 at the corners.
                const double distance = tnl_vector_2(x - 119.5, y - 89.5).squaredNorm() / 22500;
                view(x, y) =
                    static_cast<unsigned char>((1 - 0.1 * (left % 3)) * ground(left + x, top + y) *
                                               std::exp(-falloff.getLoss(distance)));
            }
        }
        return view;
    };
    std::vector<GainBalancer::LensPair> pairs;
    for (int i = 0; i < 12; ++i) {
        const int left = i * 31 % 200, top = i * 17 % 60, dx = 50 + 7 * i, dy = 10 * i % 70;
        // The second lens darkens nothing.
        pairs.push_back(
            {0, i % 2,
             GainBalancer::sampleOverlap(show(left, top, truth),
                                         show(left + dx, top + dy, i % 2 ? Falloff() : truth),
                                         translation(-dx, -dy))});
    }
    const std::vector<Falloff> falloffs = GainBalancer::solveFalloffs(2, pairs);
    for (const double distance : {0.3, 0.6, 1.0}) {
        EXPECT_NEAR(falloffs[0].getLoss(distance), truth.getLoss(distance), 0.03) << distance;
    }
    EXPECT_EQ(falloffs[1], Falloff());
}

TEST(GainBalancer, DoesNotTakeTheShadeOfACloudForALens) {
    std::vector<GainBalancer::Sample> overlap;
    for (int y = -80; y <= 80; y += 20) {
        for (int x = -10; x <= 110; x += 10) {
            const auto distance = [&](int from) {
                return ((x - from) * (x - from) + y * y) / 22500.0;
            };
            // The step at x = 40 resembles a falloff, as the left part is nearer to the first
            // centre. But one lens would give inverse ratios at mirrored places, whereas here 0.7
            // at x = 0 faces 1 at x = 100.
            overlap.push_back({distance(0), distance(100), x < 40 ? 0.7 : 1});
        }
    }
    const GainBalancer::LensPair pair{0, 0, overlap};
    EXPECT_EQ(GainBalancer::solveFalloffs(1, std::span(&pair, 1))[0], Falloff());
}

TEST(GainBalancer, SharesARatioAsThePriorAllows) {
    const auto solve = [](double ratio, double lambda) {
        return GainBalancer::solveGains(2, std::vector<GainBalancer::PairRatio>{{0, 1, ratio}},
                                        lambda);
    };
    // With a prior of 1, the logarithm of 8 is split into three equal parts: one for each gain,
    // giving 2 and 0.5, and one left unexplained. Without a prior the two gains take it all, so 9
    // becomes 3 and 1/3.
    EXPECT_THAT(solve(8, 1), ElementsAre(DoubleNear(2, 1e-6), DoubleNear(0.5, 1e-6)));
    EXPECT_THAT(solve(9, 0), ElementsAre(DoubleNear(3, 1e-6), DoubleNear(1.0 / 3, 1e-6)));
    EXPECT_THAT(solve(1, 1), ElementsAre(1, 1));
}

}  // namespace
}  // namespace quarnel::vision::sim
