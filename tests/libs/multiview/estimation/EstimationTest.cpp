/*
 * Runs robust estimators of homographies, similarities and camera poses, and the Sampson
 * refinement, on synthetic matches whose true model is known. Planar tests go through estimate(),
 * which configures an estimator and runs it; camera tests go through resection(), which leaves
 * run() to the caller so that settings can still change. Besides accuracy, the tests demand that
 * lists of pure mismatches yield no model, however the mismatches repeat or cluster. The random
 * data come from fixed or counted seeds, so a failure can be reproduced.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <numbers>
#include <random>

#include "libs/multiview/estimation/ResectionRANSAC.h"
#include "libs/multiview/estimation/tmv_chi2_quantile.h"
#include "libs/multiview/estimation/tmv_fit_H_sampson.h"
#include "libs/multiview/estimation/tmv_msac.h"
#include "libs/multiview/estimation/tmv_msac_sampler.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/multiview/TwoViews.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const tnl_matrix_3x3 kH{{0.9, -0.2, 40}, {0.15, 1.1, -25}, {1e-4, -5e-5, 1}};

template <class Estimator = tmv_msac_H>
Estimator estimate(const PlanarMatches& m, double threshold, bool refine = true,
                   bool bailOut = false) {
    Estimator msac;
    msac.set_correspondences(m.first, m.second);
    msac.set_threshold(threshold);
    msac.set_refine(refine);
    msac.set_bail_out(bailOut);
    msac.run();
    return msac;
}

TEST(Msac, FindsAHomographyAmongFortyPercentOutliers) {
    // The threshold applies to squared distances: the 99% quantile 9.21 times the noise variance
    // 0.25 gives 2.3, the value that many tests below pass directly.
    const double threshold = tmv_chi2_quantile(2, 0.99) * 0.5 * 0.5;
    for (unsigned seed = 0; seed < 20; ++seed) {
        const PlanarMatches m(seed, 1000, kH, 0.5, 4);
        auto msac = estimate(m, threshold, true, seed % 2 == 1);
        EXPECT_LT(m.cornerError(msac.model()), 0.5) << seed;
        // Four in ten matches are wrong, which leaves 600 good ones, and 1% of those exceed a 99%
        // threshold: 600 * 0.99 = 594.
        EXPECT_NEAR(msac.inlier_count(), 594, 12) << seed;
        EXPECT_EQ(std::ranges::count(msac.inliers(), true), msac.inlier_count());
        EXPECT_LT(msac.iterations(), 100);

        const tmv_msac_H before = msac;
        // A second run has to start afresh, random sequence included, or the model would not be
        // equal to the last bit.
        msac.run();
        EXPECT_EQ(msac.model(), before.model());
        EXPECT_EQ(msac.inliers(), before.inliers());
    }
}

TEST(Msac, FindsASimilarity) {
    const PlanarMatches m(1, 300, tnl_matrix_3x3{{0.5, 0.7, 9}, {-0.7, 0.5, 4}, {0, 0, 1}}, 0.5, 6);
    const auto msac = estimate<tmv_msac_S>(m, 2.3);
    EXPECT_LT(m.cornerError(msac.model()), 0.5);
    EXPECT_LT(msac.best_score(), estimate<tmv_msac_S>(m, 2.3, false).best_score());

    // Two distinct matches already fix a similarity, so 300 copies of two exact matches are valid
    // input and count in full, unlike the repeated mismatches further below.
    PlanarMatches inTwoPlaces = m;
    for (int i = 0; i < 300; ++i) {
        inTwoPlaces.first[i] = m.first[i % 2];
        inTwoPlaces.second[i] = tmv_transform_points(m.H, {&m.first[i % 2], 1})[0];
    }
    EXPECT_EQ(estimate<tmv_msac_S>(inTwoPlaces, 2.3).inlier_count(), 300);
}

TEST(Msac, StopsWhenItShould) {
    // Four exact matches agree with the first sample, so one iteration is enough. Lists that are
    // too short or of unequal length give an empty inlier list, whereas a search that ran and
    // found nothing gives one false per match. A threshold of 0 admits not even exact matches, so
    // that search runs to its limit of 3000.
    EXPECT_EQ(estimate({1, 4, kH, 0, 0}, 1).iterations(), 1);
    EXPECT_THAT(estimate({1, 3, kH, 0, 0}, 1).inliers(), IsEmpty());
    const auto nothingBelowZero = estimate({1, 20, kH, 0, 0}, 0);
    EXPECT_EQ(nothingBelowZero.iterations(), 3000);
    EXPECT_EQ(nothingBelowZero.inliers(), std::vector<bool>(20));

    PlanarMatches m(1, 20, kH, 0, 0);
    m.second.assign(20, m.first[0]);
    EXPECT_EQ(estimate(m, 1).inliers(), std::vector<bool>(20));
    m.second = {m.first.begin(), m.first.end() - 1};
    EXPECT_THAT(estimate(m, 1).inliers(), IsEmpty());

    // The count is log(1 - 0.99) / log(1 - w^4). For w = 0.5 that is 4.605 / 0.0645 = 71.4,
    // reported as 71. For w = 0.1 it would be about 46000 and is cut to 10000, and w = 0, where
    // the denominator is zero, must end at the same limit.
    const std::pair<double, int> cases[] = {
        {1, 1}, {0.5, 71}, {0.1, 10000}, {1e-6, 10000}, {0, 10000}};
    for (const auto& [w, samples] : cases) {
        EXPECT_EQ(tmv_msac_required_iterations(w, 4, 0.99), samples);
    }
}

TEST(Msac, BailingOutKeepsTheModelWhereMismatchesLieTogether) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        PlanarMatches m(seed, 400, kH, 0.5, 0);
        // The mismatches fill the first 160 places, so a bail-out test that simply read the list
        // from the front would see nothing else and reject the true model. No element is swapped
        // with itself, since 60 * i + 7 is odd and therefore no multiple of 160.
        for (int i = 0; i < 160; ++i) std::swap(m.second[i], m.second[(i * 61 + 7) % 160]);
        EXPECT_LT(m.cornerError(estimate(m, 2.3, true, true).model()), 1) << seed;
    }
}

TEST(Msac, TellsAFewGoodMatchesFromNone) {
    const tnl_matrix_3x3 S{{0.95, 0.1, 12}, {-0.1, 0.95, 20}, {0, 0, 1}};
    for (unsigned seed = 0; seed < 20; ++seed) {
        // The last argument is the number of mismatches in each ten. That leaves 10 good matches
        // of 50, 5 of 8 (places 3 to 7) and, for the similarity, 4 of 20. With 10 in ten none is
        // left, and the estimators must return no inliers or the identity.
        const PlanarMatches ten(seed, 50, kH, 0.2, 8), five(seed, 8, kH, 0.2, 3);
        const PlanarMatches four(seed, 20, S, 0.2, 8);
        EXPECT_LT(ten.cornerError(estimate(ten, 2.3).model()), 10) << seed;
        EXPECT_EQ(estimate(five, 2.3).inlier_count(), 5) << seed;
        EXPECT_LT(four.cornerError(estimate<tmv_msac_S>(four, 2.3).model()), 10) << seed;
        for (const int size : {8, 20, 50}) {
            const PlanarMatches none(seed, size, kH, 0.2, 10);
            EXPECT_EQ(estimate(none, 2.3).inliers(), std::vector<bool>(size)) << seed;
            EXPECT_TRUE(estimate<tmv_msac_S>(none, 2.3).model().isIdentity()) << seed;
        }
    }
}

TEST(Msac, KeepsAHomographyWhereViewsShareAQuarterOfThePicture) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        PlanarMatches m(seed, 50, kH, 1, 4);
        for (int i = 0; i < 50; ++i) {
            if (i % 10 < 4) continue;
            // Good matches are squeezed into the top quarter of the first picture and mapped
            // again, with their original noise added back. The error is therefore taken from the
            // old pair before either point is overwritten. The 30 good matches then fix the
            // homography far less firmly.
            const tnl_vector_2 x = tmv_dehomogenize(m.first[i]), shared(x.x(), x.y() / 4);
            const tnl_vector_2 error = tmv_dehomogenize(m.second[i]) - tmv_transfer(kH, x);
            m.first[i] = tmv_homogenize(shared);
            m.second[i] = tmv_homogenize(tnl_vector_2(tmv_transfer(kH, shared) + error));
        }
        EXPECT_GE(estimate(m, 9).inlier_count(), 25) << seed;
    }
}

TEST(Msac, TakesRepeatedMatchesForOne) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        PlanarMatches m(seed, 200, kH, 0.2, 10);
        // Places 0 to 4 take match 0, places 5 to 9 match 5, and so on, leaving 40 distinct
        // mismatches. A homography through four of them gathers 20 matches, which must not count
        // as support.
        for (int i = 0; i < 200; ++i) {
            m.first[i] = m.first[i / 5 * 5];
            m.second[i] = m.second[i / 5 * 5];
        }
        EXPECT_EQ(estimate(m, 2.3).inlier_count(), 0) << seed;
        EXPECT_EQ(estimate<tmv_msac_S>(m, 2.3).inlier_count(), 0) << seed;

        // Now just four distinct mismatches remain, five copies of each. Some homography can pass
        // through all 20, so a perfect fit alone is no evidence.
        m.first.resize(20);
        m.second.resize(20);
        EXPECT_EQ(estimate(m, 2.3).inlier_count(), 0) << seed;
    }
}

TEST(Msac, FindsTheSameInliersInAnyUnit) {
    PlanarMatches m(1, 300, kH, 0.5, 3);
    const std::vector<bool> inPixels = estimate(m, 2.3).inliers();
    // A power of two changes the exponents and not the digits, so the scaled coordinates are
    // exact. The squared threshold shrinks by the square of the unit.
    const double unit = std::exp2(26);  // of the order of radians on the Earth
    for (auto* points : {&m.first, &m.second}) {
        for (tnl_vector_3& point : *points) point.z() *= unit;
    }
    EXPECT_EQ(estimate(m, 2.3 / unit / unit).inliers(), inPixels);
}

TEST(Msac, SamplersAndQuantiles) {
    std::vector<int> sample;
    srand48(35189);
    // The sampler must own its generator: had it drawn from the global one, the lrand48() calls
    // below would continue after its numbers instead of repeating them. The second index skips
    // position 0, which the first pick has taken by a swap, hence 1 + r % 999.
    tmv_msac_sampler2 shuffling(1000, 2, 35189);
    shuffling.draw(sample);
    const long first = lrand48() % 1000;
    EXPECT_THAT(sample, ElementsAre(first, 1 + lrand48() % 999));

    tmv_msac_sampler sorted;
    sorted.reset(4, 4);
    sorted.draw(sample);
    EXPECT_THAT(sample, ElementsAre(0, 1, 2, 3));
    EXPECT_THROW(sorted.reset(3, 4), tnl_exception);

    EXPECT_EQ(tmv_chi2_quantile(2, 0.9), 4.6051);
    EXPECT_EQ(tmv_chi2_quantile(10, 0.999), 29.5882);
    // Probabilities or degrees of freedom without an entry give 0. As quantiles are not negative,
    // the sum is 0 if and only if each term is.
    EXPECT_EQ(tmv_chi2_quantile(2, 0.97) + tmv_chi2_quantile(0, 0.9) + tmv_chi2_quantile(11, 0.9),
              0);
}

TEST(Sampson, CorrectionsCarryAMatchOntoTheHomography) {
    const tmv_H_sampson_metric metric(kH);
    const tnl_vector_2 x1(300, 200), x2 = tmv_transfer(kH, x1) + tnl_vector_2(2, -1);
    // The first two numbers belong to x1 and the last two to x2, and both are subtracted. The
    // factor 2, and the minus sign below, check that homogeneous scale drops out. A first-order
    // step lands near the homography, not on it, hence 1e-3.
    const tnl_vector_4 delta = metric.correction(2 * tmv_homogenize(x1), tmv_homogenize(x2));
    EXPECT_LT(difference(tmv_transfer(kH, x1 - delta.head<2>()), x2 - delta.tail<2>()), 1e-3);
    EXPECT_NEAR(metric.error(tmv_homogenize(x1), -tmv_homogenize(x2)), delta.squaredNorm(), 1e-12);
    // The third row must be ignored. The shift takes (5, 5) to (6, 5), which is 4 short of (10,
    // 5); each point moves 2 to close the gap, and 2 * 2 + 2 * 2 = 8.
    const tnl_matrix_3x3 shiftOverJunk{{1, 0, 1}, {0, 1, 0}, {7, 8, 9}};
    EXPECT_EQ(tmv_S_sampson_metric(shiftOverJunk).error({5, 5, 1}, {10, 5, 1}), 8);
}

TEST(Sampson, RefinementReachesTheLeastError) {
    const PlanarMatches exact(1, 30, kH, 0, 0), noisy(1, 100, kH, 1, 0);
    tnl_matrix_3x3 H = tnl_matrix_3x3::Identity();
    ASSERT_TRUE(tmv_fit_H_sampson(exact.first, exact.second, H));
    EXPECT_LT(exact.cornerError(H), 1e-6);

    const auto cost = [&](const tnl_matrix_3x3& M) {
        double sum = 0;
        for (int i = 0; i < 100; ++i) {
            sum += tmv_H_sampson_metric(M).error(noisy.first[i], noisy.second[i]);
        }
        return sum;
    };
    ASSERT_TRUE(tmv_fit_H_sampson(noisy.first, noisy.second, H));
    // Each of the nine entries is nudged down and then up by 0.01%. At a minimum each of these 18
    // steps must raise the cost.
    for (int k = 0; k < 18; ++k) {
        tnl_matrix_3x3 nudged = H;
        nudged(k / 2) *= k % 2 ? 1.0001 : 0.9999;
        EXPECT_GT(cost(nudged), cost(H));
    }

    const tnl_matrix_3x3 before = H;
    // Unequal lists, a second view collapsed to one point and a zero start are refused, and a
    // refusal leaves the caller's H as it was.
    EXPECT_FALSE(tmv_fit_H_sampson(noisy.first, exact.second, H));
    EXPECT_FALSE(tmv_fit_H_sampson(exact.first, std::vector(30, exact.first[0]), H));
    EXPECT_EQ(H, before);
    H.setZero();
    EXPECT_FALSE(tmv_fit_H_sampson(exact.first, exact.second, H));
}

ResectionRANSAC resection(const TwoViews& s, bool located) {
    ResectionRANSAC ransac;
    ransac.setCorrespondences(s.x1, s.X, std::vector(s.X.size(), 1.0));
    ransac.setIntrinsics(s.K);
    if (located) ransac.setLocation(s.C);
    return ransac;
}

TEST(Resection, UsesAllInliersAmongThirtyPercentOutliers) {
    std::mt19937 random;
    std::normal_distribution<double> normal;
    for (unsigned seed = 0; seed < 60; ++seed) {
        TwoViews s(seed, 100);
        for (int i = 0; i < 100; ++i) {
            const tnl_vector_2 noise{normal(random), normal(random)};
            // An outlier moves by 20 pixels plus 100 times the noise in the same direction, so it
            // ends at least 20 pixels away. Good points have a deviation of 0.7.
            s.x1[i] += i < 30 ? tnl_vector_2(20 * noise.normalized() + 100 * noise) : 0.7 * noise;
        }
        ResectionRANSAC ransac = resection(s, seed % 3 > 0);
        if (seed % 3 == 2) {
            // One seed in three starts from a focal length of 0.7 * 900 = 630 and must recover
            // 900. The principal point keeps its value because the third column is multiplied by
            // 1.
            ransac.setIntrinsics(s.K * tnl_vector_3(0.7, 0.7, 1).asDiagonal());
            ransac.setRefineFocalLength(true);
        }
        ASSERT_TRUE(ransac.run());
        const DecomposedP found = CameraUtils::DecomposeP(ransac.getCamera());
        const double angle = TwistVectorFromR3x3(found.R * s.R.transpose()).norm();
        // A fit to 70 points 250 px from the centre has a roll of deviation 0.02 degrees.
        // That of a camera that may also move is larger.
        EXPECT_LT(angle * 180 / std::numbers::pi, seed % 3 > 0 ? 0.06 : 0.3) << seed;
        EXPECT_NEAR(found.K(0, 0), 900, 2);
        std::vector<int> inliers;
        ransac.getInliers(inliers);
        // The outliers hold indices 0 to 29, so a first inlier of 30 or more shows that none
        // slipped in, given that the list ascends.
        EXPECT_GE(inliers.at(0), 30) << seed;
        EXPECT_GE(inliers.size(), 66) << seed;
        EXPECT_EQ(ransac.getInlierFraction(), inliers.size() / 100.0);
        EXPECT_NEAR(ransac.getResidual(), 0.75, 0.25);
    }
}

TEST(Resection, APoorSampleIsImprovedAmongEightyPercentOutliers) {
    for (unsigned seed = 0; seed < 40; ++seed) {
        TwoViews s(seed, 200);
        const std::vector<tnl_vector_2> exact = s.x1;
        std::mt19937 random(seed);
        std::normal_distribution<double> normal(0, 1.3);
        for (tnl_vector_2& x : s.x1) x += tnl_vector_2(normal(random), normal(random));
        // Rotating the first 160 image points by one place pairs them with the wrong world points,
        // which leaves 40 matches. These are checked against the positions saved before the noise.
        std::rotate(s.x1.begin(), s.x1.begin() + 1, s.x1.begin() + 160);
        ResectionRANSAC ransac = resection(s, false);
        ransac.setMaxIterations(1000);
        ASSERT_TRUE(ransac.run()) << seed;
        for (int i = 160; i < 200; ++i) {
            EXPECT_LT(difference(tmv_project(ransac.getCamera(), s.X[i]), exact[i]), 3) << seed;
        }
    }
}

TEST(Resection, TellsAFewGoodMatchesFromNone) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        TwoViews s(seed, 100);
        std::rotate(s.x1.begin(), s.x1.begin() + 1, s.x1.begin() + 60);
        EXPECT_TRUE(resection(s, false).run());
        // After this second rotation no image point stands beside its own world point, so the 40
        // good matches that made the run above succeed are gone.
        std::ranges::rotate(s.x1, s.x1.begin() + 7);
        for (const bool located : {false, true}) {
            ResectionRANSAC ransac = resection(s, located);
            EXPECT_FALSE(ransac.run()) << seed;
            EXPECT_EQ(ransac.getInlierCount(), 0);
        }
    }
    // Lists that name each mismatch several times are no better.
    TwoViews repeated(1, 100);
    std::ranges::rotate(repeated.x1, repeated.x1.begin() + 7);
    for (int i = 0; i < 100; ++i) {
        // Both lists copy from the same place, so a mismatch stays the same pair while it is
        // repeated five times.
        repeated.x1[i] = repeated.x1[i / 5 * 5];
        repeated.X[i] = repeated.X[i / 5 * 5];
    }
    EXPECT_FALSE(resection(repeated, false).run());
    EXPECT_FALSE(resection(repeated, true).run());
    // Chance alone brings as many together as a short list holds.
    TwoViews s(1, 20000);
    std::ranges::rotate(s.x1, s.x1.begin() + 7);
    for (const bool located : {false, true}) {
        ResectionRANSAC ransac = resection(s, located);
        // With sigma 4 a point counts within 4 * sqrt(9.21) = 12 pixels, and with 20000 candidates
        // many come that close by accident.
        ransac.setCorrespondences(s.x1, s.X, std::vector(s.X.size(), 4.0));
        EXPECT_FALSE(ransac.run());
    }
}

TEST(Resection, TellsMatchesFromMismatchesByHowFarThoseLie) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        TwoViews few(seed, 10), searched(seed, 50);
        std::mt19937 random(seed);
        std::uniform_real_distribution<double> uniform(-15, 15);
        const auto stray = [&] { return tnl_vector_2(uniform(random), uniform(random)); };
        for (int i = 0; i < 6; ++i) few.x1[i] += 20 * stray();
        EXPECT_TRUE(resection(few, true).run()) << seed;
        // These errors stay within 15 pixels per axis. At sigma 2 the accepted circle has an area
        // of 3.14 * 36.8 = 116 out of 900, so about 6 of 50 agree by chance. That is more than the
        // four good matches that suffice above, where the strays reach 300 pixels.
        for (tnl_vector_2& x : searched.x1) x += stray();
        ResectionRANSAC ransac = resection(searched, true);
        ransac.setCorrespondences(searched.x1, searched.X, std::vector(50, 2.0));
        EXPECT_FALSE(ransac.run()) << seed;
    }
}
TEST(Resection, KeepsMatchesThatANoisySampleMissesByLittle) {
    int complete = 0;
    for (unsigned seed = 0; seed < 200; ++seed) {
        TwoViews s(seed, 10);
        std::mt19937 random(seed);
        std::normal_distribution<double> normal;
        for (tnl_vector_2& x : s.x1) x += tnl_vector_2(normal(random), normal(random));
        ResectionRANSAC ransac = resection(s, false);
        EXPECT_TRUE(ransac.run()) << seed;
        // If 99% of the errors are within the threshold, ten matches are complete with a chance of
        // 0.99^10 = 0.90, or about 181 of 200 seeds.
        complete += ransac.getInlierCount() == 10;
    }
    EXPECT_GE(complete, 175);  // 1% of the errors exceed the threshold.
}
TEST(Resection, RefusesACameraThatPointsInOneCornerLeaveOpen) {
    int refused = 0;
    for (unsigned seed = 0; seed < 40; ++seed) {
        const TwoViews s(seed, 2000);
        std::vector<int> order(s.X.size());
        std::iota(order.begin(), order.end(), 0);
        // Sorting by x + y puts the points nearest one corner first. The camera is fitted to 25 of
        // them, but judged on the whole list, because a pose that suits the corner may be far off
        // elsewhere.
        std::ranges::sort(order, {}, [&](int i) { return s.x1[i].sum(); });
        std::mt19937 random(seed);
        std::normal_distribution<double> normal(0, 3);
        std::vector<tnl_vector_2> x;
        std::vector<tnl_vector_3> X;
        for (const int i : std::span(order).first(25)) {
            x.push_back(s.x1[i] + tnl_vector_2(normal(random), normal(random)));
            X.push_back(s.X[i]);
        }
        ResectionRANSAC ransac = resection(s, false);
        ransac.setCorrespondences(x, X, std::vector(25, 3.0));
        if (!ransac.run()) {
            ++refused;
            continue;
        }
        double worst = 0;
        for (const int i : order) {
            worst = std::max(worst, difference(tmv_project(ransac.getCamera(), s.X[i]), s.x1[i]));
        }
        EXPECT_LT(worst, 30) << seed;  // Of 1000 pixels.
    }
    // Refusing is allowed, but refusing for all seeds would pass the loop without testing
    // anything.
    EXPECT_LT(refused, 40);
}

TEST(Resection, ThresholdsInUnitsOfSigmaAndAdaptsItsEffort) {
    TwoViews s(1, 20);
    ResectionRANSAC ransac = resection(s, true);
    ASSERT_TRUE(ransac.run());
    EXPECT_EQ(ransac.getIterations(), 1);

    // With sigma 2 the first error is 3.1 sigma, and 9.61 exceeds 9.21; the third is 3 sigma, and
    // 9 does not. The second is far out at sigma 0.01. That leaves 18 inliers. An outlier costs
    // the threshold and an inlier its square, so the cost is 2 * 9.21034 + 9. The other points, at
    // sigma 0.01, outweigh these and hold the camera in place.
    s.x1[0].x() += 3.1 * 2;
    s.x1[1].y() -= 50;
    s.x1[2].x() -= 3 * 2;
    std::vector sigma(20, 0.01);
    sigma[0] = sigma[2] = 2;
    ransac.setCorrespondences(s.x1, s.X, sigma);
    ASSERT_TRUE(ransac.run());
    EXPECT_EQ(ransac.getInlierCount(), 18);
    EXPECT_NEAR(ransac.getCost(), 2 * 9.210340 + 9, 1e-5);
    EXPECT_EQ(ransac.getIterations(), 20);
    EXPECT_EQ(ransac.getCandidates(), 20);
}

TEST(Resection, FailsWithoutEnoughOrWithoutACandidate) {
    RecordedFailures failures;
    TwoViews s(1, 10);
    EXPECT_FALSE(resection({1, 9}, false).run());

    ResectionRANSAC ransac = resection(s, false);
    ASSERT_TRUE(ransac.run());
    ransac.setCorrespondences(s.x1, std::vector(10, s.X[0]), std::vector(10, 1.0));
    EXPECT_FALSE(ransac.run());
    // The failed run must also wipe the camera and inliers that the successful run before it left
    // behind.
    EXPECT_TRUE(ransac.getCamera().isZero());
    EXPECT_EQ(ransac.getInlierCount(), 0);

    ransac.setCorrespondences(s.x1, s.X, {});
    EXPECT_FALSE(ransac.run());
    ransac.setRefineFocalLength(true);
    EXPECT_FALSE(ransac.run());
    ransac.reset();
    EXPECT_FALSE(ransac.run());
    // Too few matches or no candidate are ordinary outcomes and record nothing. Missing sigmas, a
    // free focal length without a location, and absent intrinsics after reset() are misuse, and
    // each records one check in this order.
    EXPECT_THAT(failures.expressions,
                ElementsAre(testing::HasSubstr("sigma"), "haveLocation_ || !refineFocalLength_",
                            "haveIntrinsics_"));
}

}  // namespace
}  // namespace quarnel::test
