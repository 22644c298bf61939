/*
 * Tests the robust estimation of homographies and fundamental matrices on synthetic matches, and
 * the refinement of a homography. A scene collects matches that follow a known matrix, miss it by
 * a chosen amount or are random; an estimator is given them, runs, and is asked for its inliers
 * and model. Whether a run believes its result is a separate answer from the inliers it found, and
 * many tests check just that. Generators have fixed seeds, so a failure can be repeated.
 */
#include <gmock/gmock.h>

#include <cfloat>
#include <numeric>
#include <random>

#include "libs/matching/ransac/RANSACModels.h"
#include "libs/matching/ransac/RefineHomography.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace Tessel {
namespace {

using quarnel::test::RecordedFailures;
using testing::ElementsAre;
using testing::IsEmpty;

// The perspective is mild: over a 640x480 image the divisor stays between 0.9904 and 1.0256, well
// away from zero.
const tnl_matrix_3x3 kTruth{{1.02, 0.05, 12}, {-0.04, 0.97, -7}, {4e-5, -2e-5, 1}};

/// Builds matches whose indices differ from those of their features.
class Scene {
public:
    // One unused feature in B shifts its indices: match i joins feature i of A to feature i + 1 of
    // B. Code that takes a match index for a feature index then reads the wrong point.
    Scene() { matches->featuresB()->addFeature({}); }

    tnl_vector_2 anywhere() { return {uniform(0, 640), uniform(0, 480)}; }
    double uniform(double low, double high) {
        return low + (high - low) * m_random() / m_random.max();
    }

    void add(const tnl_vector_2& a, const tnl_vector_2& b, float scale = 1) {
        // The match comes first, since the current sizes are the indices that the two features
        // added next will get.
        matches->addMatch({matches->featuresA()->size(), matches->featuresB()->size()});
        matches->featuresA()->addFeature({float(a.x()), float(a.y()), scale});
        matches->featuresB()->addFeature({float(b.x()), float(b.y()), scale});
    }

    /// Matches that miss `kTruth` by `offset` and up to `noise`.
    void addPlanar(int count, double noise = 0, const tnl_vector_2& offset = {0, 0},
                   float scale = 1) {
        for (int i = 0; i < count; ++i) {
            const tnl_vector_2 a = anywhere(), miss{uniform(-noise, noise), uniform(-noise, noise)};
            add(a, tmv_transfer(kTruth, a) + offset + miss, scale);
        }
    }

    /// Matches with parallax along the lines through one epipole.
    void addRelief(int count, double lowest, double highest) {
        for (int i = 0; i < count; ++i) {
            const tnl_vector_2 a = anywhere(), b = tmv_transfer(kTruth, a);
            // The point moves along the line to (3000, 200), far outside the image. Whatever the
            // distance, the pair keeps satisfying the same fundamental matrix.
            add(a, b + uniform(lowest, highest) * (tnl_vector_2(3000, 200) - b).normalized());
        }
    }

    const MatchSet2ViewPtr matches = std::make_shared<MatchSet2View>(
        std::make_shared<FeatureSet>(), std::make_shared<FeatureSet>());

private:
    std::mt19937 m_random{5};
};

std::vector<int> firstIndices(int count) {
    std::vector<int> indices(count);
    std::iota(indices.begin(), indices.end(), 0);
    return indices;
}

// Returns match indices in the estimator's order and drops the verdict of run(). Tests that need
// the verdict call run() themselves.
std::vector<int> inliersOf(RANSACBase& ransac, const Scene& scene) {
    ransac.setMatches(scene.matches);
    ransac.run();
    std::vector<int> inliers;
    ransac.getInliers(inliers);
    return inliers;
}

// The largest distance in pixels at the corners of a 640x480 image. Errors of a homography grow
// towards the edges, so this also catches a fit that is good only where the matches lie.
double worstCornerError(const tnl_matrix_3x3& H) {
    double worst = 0;
    for (const tnl_vector_2& p : {tnl_vector_2(0, 0), {640, 0}, {0, 480}, {640, 480}}) {
        worst = std::max(worst, (tmv_transfer(H, p) - tmv_transfer(kTruth, p)).norm());
    }
    return worst;
}

/// Notes its samples. Every hypothesis fits the matches whose x in A is below `fitting`.
struct Probe : RANSACBase {
    Probe(int sampleSize, int fitting) : RANSACBase(sampleSize), fitting(fitting) {
        Scene scene;
        // The x coordinate in A equals the match index, which lets fitSample note the indices it
        // was given and decide by them which matches fit.
        for (int i = 0; i < 100; ++i) scene.add({i, 0}, {0, 0});
        setMatches(scene.matches);
    }
    std::string modelName() const override { return "probe"; }
    double inlierThreshold(double) const override { return 1; }
    int errorDimensions() const override { return 1; }
    void fitSample(const Points& a, const Points&) override {
        samples.emplace_back();
        for (const tnl_vector_2& point : a) samples.back().push_back(point.x());
        // With a threshold of 1, an error of 0 is an inlier and 9 is not, so exactly the first
        // `fitting` matches fit.
        keepBest([&](const Pair& pair) { return pair.a.x() < fitting ? 0.0 : 9.0; });
    }

    int fitting;
    std::vector<std::vector<int>> samples;
};

TEST(RANSAC, DrawsAFixedSequenceOfSamples) {
    Probe probe(7, 100);
    probe.run();
    probe.run();
    // All 100 matches fit at once, so each run stops after a single sample.
    ASSERT_EQ(probe.samples.size(), 2u);
    EXPECT_THAT(probe.samples[0], ElementsAre(6, 34, 80, 1, 37, 36, 15));
    // A second run carries on with the random sequence and does not start it again.
    EXPECT_NE(probe.samples[1], probe.samples[0]);
}

TEST(RANSAC, IteratesAsLongAsTheInlierFractionAsks) {
    struct Case {
        int sampleSize, inliers, maxIterations;
        double factor;
        int iterations;
    };
    // The count is factor * ln(0.001) / ln(1 - w^s) for inlier fraction w and sample size s,
    // rounded down and capped by the maximum. With w = 0.5 and s = 4 that is 107.03, doubled to
    // 214; with s = 7 it is 880. Nine inliers of 100 would ask for over 100000, so the cap of 300
    // holds.
    for (const Case c : {Case{4, 50, 1000, 10, 1000},
                         {4, 50, 250, 2, 214},
                         {7, 50, 1000, 1, 880},
                         {4, 9, 300, 1, 300},
                         {4, 0, 300, 1, 300},
                         {4, 100, 300, 10, 1},
                         {4, 50, 0, 10, 0}}) {
        Probe probe(c.sampleSize, c.inliers);
        probe.setMaxIterations(c.maxIterations);
        probe.setIterationFactor(c.factor);
        probe.run();
        EXPECT_EQ(probe.numIterations(), c.iterations) << c.inliers;
        // The probe offers one hypothesis per sample, so the two counts agree.
        EXPECT_EQ(probe.numHypotheses(), c.iterations);
        EXPECT_EQ(probe.numInliers(), c.iterations ? c.inliers : 0);  // the sample's own included
    }
}

TEST(RANSAC, RefusesWhatItCannotWorkOn) {
    RecordedFailures failures;
    RANSACHomography ransac;
    Scene scene;
    EXPECT_FALSE(ransac.run());
    EXPECT_THAT(failures.expressions, ElementsAre("m_numPutativeMatches != 0", "m_matches"));
    failures.expressions.clear();
    // Four matches determine a homography exactly, so up to four prove nothing. They are turned
    // down without a recorded failure, and the mask still has one entry per match.
    for (int count = 1; count <= 4; ++count) {
        scene.addPlanar(1);
        EXPECT_THAT(inliersOf(ransac, scene), IsEmpty());
        EXPECT_EQ(ransac.bestScore(), DBL_MAX);
        std::vector<bool> mask;
        ransac.getInlierMask(mask);
        EXPECT_EQ(mask, std::vector<bool>(count));
    }
    scene.addPlanar(1);
    // The fifth match is the first that can contradict a fit, and here it agrees.
    EXPECT_EQ(inliersOf(ransac, scene), firstIndices(5));
    RANSACLowParallax unset;
    EXPECT_THAT(inliersOf(unset, scene), IsEmpty());
    EXPECT_THAT(failures.expressions, ElementsAre("m_maxParallax > 0"));
}

TEST(RANSACHomography, SeparatesOutliersAndAllowsCoarseFeaturesMore) {
    Scene scene;
    scene.addPlanar(60);
    // Both single matches miss by 4 pixels, 16 when squared. At scale 2 this is divided by 4 and
    // passes the threshold of 5.991; at scale 1 it does not.
    scene.addPlanar(1, 0, {4, 0}, 2);
    scene.addPlanar(1, 0, {0, 4}, 1);
    scene.addPlanar(38, 40, {50, -50});
    RANSACHomography ransac;
    EXPECT_EQ(inliersOf(ransac, scene), firstIndices(61));
    EXPECT_LT(worstCornerError(ransac.bestHomography()), 0.01);
    // This is the 95% point of the chi-squared distribution with two degrees of freedom.
    EXPECT_NEAR(ransac.threshold(), 5.991, 1e-3);
    // The 39 outliers each cost the threshold, the coarse match costs 4 and the exact ones
    // nothing. The sum is divided by the 100 matches less the 4 of a sample, and the root is about
    // 1.57.
    EXPECT_NEAR(ransac.bestScore(), std::sqrt((39 * 5.991 + 4) / 96), 0.01);
    std::vector<bool> mask;
    ransac.getInlierMask(mask);
    ASSERT_EQ(mask.size(), 100u);
    ASSERT_TRUE(mask[60]);
    EXPECT_FALSE(mask[61]);
}

TEST(RANSACHomography, TellsARelationFromMismatches) {
    for (const int related : {0, 90}) {
        Scene scene;
        scene.addPlanar(related);
        while (scene.matches->numMatches() < 300) {
            const tnl_vector_2 a = scene.anywhere();
            scene.add(a, a + tnl_vector_2(scene.uniform(-50, 50), scene.uniform(-50, 50)), 2);
        }
        RANSACHomography ransac;
        ransac.setMatches(scene.matches);
        EXPECT_EQ(ransac.run(), related > 0);
        // Even unrelated matches yield at least eight inliers here, because they stay within 50
        // pixels and have the wide tolerance of scale 2. The verdict therefore cannot rest on a
        // fixed small count.
        EXPECT_GE(ransac.numInliers(), 8);
    }
}

TEST(RANSACHomography, BelievesAShortListThatAgrees) {
    for (const auto& [related, mismatches] : {std::pair(6, 0), {8, 0}, {12, 0}, {10, 10}}) {
        Scene scene;
        scene.addPlanar(related, 0.3);
        for (int i = 0; i < mismatches; ++i) scene.add(scene.anywhere(), scene.anywhere());
        RANSACHomography ransac;
        ransac.setMatches(scene.matches);
        EXPECT_TRUE(ransac.run()) << related;
    }
}

TEST(RANSACHomography, BelievesNoisyShortListsInPerspective) {
    // Each coordinate gets a variance of 0.5 in either image, so the difference between the images
    // has a variance of about 1.
    std::normal_distribution<double> normal(0, std::sqrt(0.5));
    std::mt19937 random(1);
    const auto noise = [&] { return tnl_vector_2(normal(random), normal(random)); };
    int believed = 0;
    for (int list = 0; list < 100; ++list) {
        Scene scene;
        const double slant = 1e-4 * normal(random);
        const tnl_matrix_3x3 truth{{1, 0, 9}, {0, 1, -5}, {slant, -slant, 1}};
        for (int i = 0; i < 10; ++i) {
            const tnl_vector_2 a = 2 * scene.anywhere();
            scene.add(a + noise(), tmv_transfer(truth, a) + noise());
        }
        RANSACHomography ransac;
        ransac.setMatches(scene.matches);
        believed += ransac.run();
    }
    EXPECT_GE(believed, 90);
}

TEST(RANSACHomography, PassesNearAllNoisyMatches) {
    Scene scene;
    // The largest miss is 1.5 in both coordinates, or 4.5 when squared. That is below 5.991, so
    // under the true matrix all of the 100 would be inliers.
    scene.addPlanar(100, 1.5);
    for (int i = 0; i < 300; ++i) scene.add(scene.anywhere(), scene.anywhere());
    RANSACHomography ransac;
    const std::vector<int> inliers = inliersOf(ransac, scene);
    EXPECT_GT(std::ranges::count_if(inliers, [](int match) { return match < 100; }), 95);
    EXPECT_LT(worstCornerError(ransac.bestHomography()), 1.5);
}

TEST(RANSACHomography, BelievesPositionsThatErrAsMuchAsItIsTold) {
    for (int seed = 0; seed < 20; ++seed) {
        std::mt19937 random(seed);
        std::normal_distribution<double> noise;
        const auto erring = [&](const tnl_vector_2& point) {
            return tnl_vector_2(point + tnl_vector_2(noise(random), noise(random)));
        };
        // The scene's own seed does not change, so all rounds use the same places and only the
        // noise differs.
        Scene scene;
        for (int i = 0; i < 54; ++i) {
            const tnl_vector_2 a = scene.anywhere();
            scene.add(erring(a), erring(tmv_transfer(kTruth, a)));
        }
        for (int i = 0; i < 6; ++i) scene.add(scene.anywhere(), scene.anywhere());
        RANSACHomography ransac;
        ransac.setMatches(scene.matches);
        EXPECT_TRUE(ransac.run()) << seed;
        EXPECT_LT(worstCornerError(ransac.bestHomography()), 6) << seed;
    }
}

TEST(RANSACHomography, FitsTheWholePictureWhereMostMatchesLieTogether) {
    Scene scene;
    for (int i = 0; i < 200; ++i) {
        // Nine of ten points fall into a corner of about 19 by 14 pixels, and every third match is
        // wrong. Of the 133 good matches only 13 are spread over the picture, and these alone can
        // hold the far corners in place.
        const tnl_vector_2 a = i % 10 == 0 ? scene.anywhere() : 0.03 * scene.anywhere();
        const tnl_vector_2 noise(scene.uniform(-0.7, 0.7), scene.uniform(-0.7, 0.7));
        scene.add(a, i % 3 == 1 ? scene.anywhere() : tmv_transfer(kTruth, a) + noise);
    }
    RANSACHomography ransac;
    ransac.setSigma(0.5);
    EXPECT_GT(inliersOf(ransac, scene).size(), 120);
    EXPECT_LT(worstCornerError(ransac.bestHomography()), 3);
}

TEST(RANSACHomography, IsNotBentByTheFewOfManyMismatchesThatAgreeFarFromMostMatches) {
    Scene scene;
    for (int i = 0; i < 1000; ++i) {
        const bool matches = i % 10 < 7;
        // The good matches fill only 192 by 144 pixels. Some of the 300 others, which miss by up
        // to 20 pixels over the whole image, agree by chance with a bent matrix and have more
        // leverage on it because they lie far away.
        const tnl_vector_2 a = (matches ? 0.3 : 1) * scene.anywhere();
        const double error = matches ? 0.7 : 20;
        scene.add(a, tmv_transfer(kTruth, a) +
                         tnl_vector_2(scene.uniform(-error, error), scene.uniform(-error, error)));
    }
    RANSACHomography ransac;
    ransac.setSigma(0.5);
    ransac.setMatches(scene.matches);
    EXPECT_TRUE(ransac.run());
    EXPECT_LT(worstCornerError(ransac.bestHomography()), 1.5);
}

TEST(RANSACHomography, TakesRepeatedMatchesForOne) {
    Scene scene;
    for (int i = 0; i < 40; ++i) {
        const tnl_vector_2 a = scene.anywhere(), b = scene.anywhere();
        // A matrix through four different matches gets 20 inliers of 200 from the copies alone,
        // though any four would do that. Support must be counted in distinct matches.
        for (int k = 0; k < 5; ++k) scene.add(a, b);
    }
    RANSACHomography ransac;
    ransac.setMatches(scene.matches);
    EXPECT_FALSE(ransac.run());
}

TEST(RANSACHomography, TakesNoMirrorImage) {
    Scene scene;
    for (int i = 0; i < 20; ++i) {
        const tnl_vector_2 a = scene.anywhere();
        // A homography that reverses the orientation fits these matches exactly. It must be
        // refused, and the best matrix remains the identity.
        scene.add(a, {-10 - a.x(), a.y()});
    }
    RANSACHomography ransac;
    EXPECT_THAT(inliersOf(ransac, scene), IsEmpty());
    EXPECT_TRUE(ransac.bestHomography().isIdentity());
}

TEST(RANSACHomography, MatchesAnObliqueViewWithALargeMap) {
    constexpr double kSkyRows = 100;
    // The divisor is y - 100, so row 100 is the horizon and only points more than 20 rows below it
    // are used. Row 120 maps to 60000 - 200000 / 20 = 50000. At such sizes a float has steps of
    // 1/256, and the estimate must cope with the large coordinates.
    const tnl_matrix_3x3 toMap{{800, 60000, -6256000}, {0, 60000, -6200000}, {0, 1, -kSkyRows}};
    Scene scene;
    while (scene.matches->numMatches() < 50) {
        const tnl_vector_2 a = scene.anywhere();
        if (a.y() > kSkyRows + 20) scene.add(a, tmv_transfer(toMap, a));
    }
    RANSACHomography ransac;
    EXPECT_EQ(inliersOf(ransac, scene), firstIndices(50));
}

TEST(RANSACHomography, RefusesMatchesInALine) {
    // Matches on a line leave the motion across it undetermined. One pixel of width is no better
    // when the noise itself spans one pixel; 60 pixels are enough.
    for (const double width : {0.0, 1.0, 60.0}) {
        Scene scene;
        for (int i = 0; i < 200; ++i) {
            const tnl_vector_2 a(scene.uniform(0, 640), 200 + scene.uniform(0, width));
            const tnl_vector_2 noise(scene.uniform(-0.5, 0.5), scene.uniform(-0.5, 0.5));
            scene.add(a, tmv_transfer(kTruth, a) + noise);
        }
        RANSACHomography ransac;
        ransac.setMatches(scene.matches);
        EXPECT_EQ(ransac.run(), width > 50) << width;
    }
}

TEST(RANSACEpipolar, FindsAFifthOfTheMatches) {
    Scene scene;
    scene.addRelief(400, -60, 60);
    for (int i = 0; i < 1600; ++i) scene.add(scene.anywhere(), scene.anywhere());
    RANSACEpipolar ransac;
    // Later runs draw other samples, so success must not hang on one lucky sequence.
    for (int run = 0; run < 4; ++run) {
        const std::vector<int> inliers = inliersOf(ransac, scene);
        EXPECT_GT(std::ranges::count_if(inliers, [](int match) { return match < 400; }), 360);
    }
}

TEST(RANSACEpipolar, TellsMatchesFromMismatchesThatASearchKeptNear) {
    struct Case {
        int related, mismatches;
        float scale;  // Of a feature, and so of its tolerance.
    };
    // An epipolar line limits a point in one direction only, so mismatches that lie within 15
    // pixels of the right place often pass by chance, more so at scale 2. A dozen exact matches
    // must be believed while 1000 of these are not.
    for (const Case c : {Case{12, 0, 1}, {15, 0, 1}, {300, 700, 1}, {0, 1000, 1}, {0, 1000, 2}}) {
        Scene scene;
        scene.addRelief(c.related, -30, 30);
        for (int i = 0; i < c.mismatches; ++i) {
            const tnl_vector_2 a = scene.anywhere(), b = tmv_transfer(kTruth, a);
            const tnl_vector_2 miss(scene.uniform(-15, 15), scene.uniform(-15, 15));
            scene.add(a, b + miss, c.scale);
        }
        RANSACEpipolar ransac;
        ransac.setMatches(scene.matches);
        EXPECT_EQ(ransac.run(), c.related > 0) << c.mismatches << " at scale " << c.scale;
    }
}

TEST(RANSACEpipolar, BelievesTheMatchesOfAPlane) {
    Scene scene;
    // Points of one plane fit a whole family of fundamental matrices, so the result is not unique.
    // The matches are related nevertheless, and the run has to say so.
    scene.addPlanar(20, 0.5);
    RANSACEpipolar ransac;
    ransac.setMatches(scene.matches);
    EXPECT_TRUE(ransac.run());
}

TEST(RANSACEpipolar, TakesRepeatedMatchesForOne) {
    Scene scene;
    std::vector<tnl_vector_2> places;
    for (int i = 0; i < 8; ++i) places.push_back(scene.anywhere());
    // Eight places give 49 matches. Seven distinct ones already determine a fundamental matrix,
    // which leaves a single one as evidence.
    for (int i = 0; i < 49; ++i) scene.add(places[i % 8], tmv_transfer(kTruth, places[i % 8]));
    RANSACEpipolar ransac;
    ransac.setMatches(scene.matches);
    EXPECT_FALSE(ransac.run());
}

TEST(RANSACEpipolar, TakesNoMismatchesInAStripForARelation) {
    for (const int count : {50, 200, 2000}) {
        Scene scene;
        const auto inStrip = [&] {
            return tnl_vector_2(scene.uniform(0, 640), scene.uniform(200, 210));
        };
        // Lines that run along the two strips pass close to all points, so random pairs look
        // consistent. Adding more of them must not make the relation credible.
        for (int i = 0; i < count; ++i) scene.add(inStrip(), inStrip());
        RANSACEpipolar ransac;
        ransac.setMatches(scene.matches);
        EXPECT_FALSE(ransac.run()) << count;
    }
}

TEST(RANSACEpipolar, OnlyTheLowParallaxModelBoundsTheMotionAlongTheLines) {
    Scene scene;
    scene.addRelief(70, -8, 8);
    scene.addRelief(5, 90, 120);
    // The epipole lies far to the right, so its lines run nearly level. An offset of 50 to 90
    // pixels downwards leads away from them, and neither model accepts these.
    scene.addPlanar(25, 20, {0, 70});

    RANSACEpipolar epipolar;
    epipolar.setSigma(0.1);
    EXPECT_EQ(inliersOf(epipolar, scene), firstIndices(75));
    // Seven matches can give up to three fundamental matrices, so one sample may yield several
    // hypotheses.
    EXPECT_GT(epipolar.numHypotheses(), epipolar.numIterations());
    RANSACLowParallax lowParallax;
    lowParallax.setSigma(0.1);
    lowParallax.setMaxParallax(20);
    EXPECT_EQ(inliersOf(lowParallax, scene), firstIndices(70));
    // The bound is loose because the parallax of up to 8 pixels leaves the plane only roughly
    // determined.
    EXPECT_LT(worstCornerError(lowParallax.bestHomography()), 30);

    const tnl_vector_2 a(100, 300), b = tmv_transfer(kTruth, a);
    for (const auto& F : {epipolar.bestFundamental(), lowParallax.bestFundamental()}) {
        // A point moved by the true matrix alone has no parallax, so it has to satisfy both
        // fundamental matrices.
        EXPECT_LT(MultiView::EpipolarSampsonDistance(F)(a, b), 1e-3);
    }
    EXPECT_EQ(RANSACHomography().modelName() + epipolar.modelName() + lowParallax.modelName(),
              "HFWeakF");
}

TEST(RefineHomography, ReachesTheTruthOverTheListedMatches) {
    Scene scene;
    scene.addPlanar(200, 0.5);
    scene.addPlanar(20, 30);
    tnl_matrix_3x3 H{{1, 0, 20}, {0, 1, -20}, {0, 0, 1}};
    double rms;
    // The last 20 matches miss by up to 30 pixels and are not in the list. Had they been used, the
    // error and the rms would exceed the bounds.
    EXPECT_TRUE(RefineHomography(*scene.matches, firstIndices(200), H, rms));
    EXPECT_LT(worstCornerError(H), 0.25);
    // The noise has a variance of 1/12 in two coordinates, of which each image takes half.
    EXPECT_NEAR(rms, std::sqrt(1.0 / 12 / 4), 0.01);
}

TEST(RefineHomography, WeighsCoarseFeaturesLess) {
    Scene scene;
    for (int i = 0; i < 30; ++i) {
        const tnl_vector_2 a = scene.anywhere(), b = tmv_transfer(kTruth, a);
        scene.add(a, b, 1);
        scene.add(a, b + tnl_vector_2(1.7, 0), 4);
    }
    tnl_matrix_3x3 H = kTruth;
    double rms;
    EXPECT_TRUE(RefineHomography(*scene.matches, H, rms));
    const tnl_vector_2 centre(320, 240);
    // The weight falls with the square of the scale, so a match at scale 4 counts 1/16. The shift
    // is the weighted mean (1.7 / 16) / (1 + 1 / 16) = 1.7 / 17 = 0.1.
    EXPECT_NEAR((tmv_transfer(H, centre) - tmv_transfer(kTruth, centre)).x(), 1.7 / 17, 0.005);
}

TEST(RefineHomography, AFailureLeavesTheMatrixAlone) {
    using Points = std::vector<tnl_vector_2>;
    const Points square{{0, 0}, {9, 0}, {9, 9}, {0, 9}}, broken{{0, 0}, {9, 0}, {9, 9}, {NAN, 9}};
    RecordedFailures failures;
    tnl_matrix_3x3 H = kTruth;
    double rms;
    EXPECT_FALSE(RefineHomography({}, {}, {}, H, rms));
    EXPECT_FALSE(RefineHomography({{1, 2}}, {{3, 4}}, {1}, H, rms));
    EXPECT_FALSE(RefineHomography(square, broken, {1, 1, 1, 1}, H, rms));
    EXPECT_FALSE(RefineHomography(square, square, {1, 1, 1, NAN}, H, rms));
    // Of the five failures only this one, a list of the wrong length, is reported as misuse. Too
    // few matches and values that are not numbers merely return false.
    EXPECT_FALSE(RefineHomography(square, square, {1}, H, rms));
    EXPECT_EQ(H, kTruth);
    EXPECT_THAT(failures.expressions, ElementsAre("x1.size() == N"));
}

}  // namespace
}  // namespace Tessel
