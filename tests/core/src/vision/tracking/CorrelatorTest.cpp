/*
 * Checks a template correlator against OpenCV and against photographs warped by a known motion.
 * The fixture keeps the photo, the correlator and the places that receive its answers. A test
 * chooses metric and domain with initialize, runs correlate, and can then read the stored scores
 * in several ways without correlating again. A result is a homography whose translation says how
 * far the template has moved from its own place, not where it lies in the picture. A failed
 * correlate leaves no scores behind.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/MatrixViews.h"
#include "quarnel/vision/ImageCorrelator.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::GreyFrame;
using C = ImageCorrelator;

// The values of these enumerators index the table of OpenCV methods in the first test, so that
// table has to follow the numbering of the enum, not the order written here.
constexpr C::MetricEnum kMetrics[] = {C::SQUARED_DISTANCE, C::CROSS_CORRELATION,
                                      C::CORRELATION_COEFFICIENT};

struct Correlator : testing::Test {
    // Looks at the translation alone, in the last column of the matrix, and gives the Euclidean
    // distance from the expected shift.
    double missedBy(double x, double y) const {
        return std::hypot(result(0, 2) - x, result(1, 2) - y);
    }

    const GreyFrame photo{"aero1.jpg"};
    C correlator;
    Homography result;
    float score = 0;
    Matrix<float> map;
    std::vector<Homography> results;
    std::vector<float> scores;
};

TEST_F(Correlator, ScoresAreThoseOfOpenCV) {
    // A template of 40 by 30 fits a window of 130 by 100 in 91 by 71 places (130 - 40 + 1 and 100
    // - 30 + 1), which is the size both score maps must have to be compared.
    const Rectangle pattern(300, 200, {40, 30}), window(260, 170, {130, 100});
    const GreyFrame moved(photo, test::motionOf(photo, 1, 1, 3, 2));
    const int methods[] = {cv::TM_SQDIFF_NORMED, cv::TM_CCORR_NORMED, cv::TM_CCOEFF_NORMED};
    for (const C::MetricEnum metric : kMetrics) {
        correlator.initialize(metric, C::VALID);
        ASSERT_EQ(correlator.correlate(photo, pattern, moved, window), C::SUCCESS);
        ASSERT_TRUE(correlator.getScores(map));
        cv::Mat expected;
        cv::matchTemplate(planes::view(moved)(planes::toRect(window)),
                          planes::view(photo)(planes::toRect(pattern)), expected, methods[metric]);
        EXPECT_LT(cv::norm(elements::view(map), expected, cv::NORM_INF), 1e-3);
    }
}

TEST_F(Correlator, FindsShiftsInEveryMetricAndDomainAndLeavesExactMatchesAlone) {
    const Rectangle pattern(300, 200, {48, 41}), window(260, 170, {130, 100});
    const GreyFrame moved(photo, test::motionOf(photo, 0, 1, 12.4, -7.7));
    for (const C::MetricEnum metric : kMetrics) {
        for (const C::DomainEnum domain : {C::VALID, C::SAME, C::FULL}) {
            correlator.initialize(metric, domain);
            ASSERT_EQ(correlator.correlate(result, score, photo, pattern, moved, window),
                      C::SUCCESS);
            // The nearest whole shift, (12, -8), is hypot(0.4, 0.3) = 0.5 away from the truth, so
            // a limit of 0.3 can be met only by a subpixel result.
            EXPECT_LT(missedBy(12.4, -7.7), 0.3) << metric << domain;
            correlator.setCalculateSubpixel(false);
            // Reads the scores of the last correlate again; the changed setting needs no new run.
            ASSERT_TRUE(correlator.getBestResult(result, score));
            EXPECT_EQ(missedBy(12, -8), 0);

            // Refinement must be on for this half, which shows that it does not push an exact
            // match off its pixel.
            correlator.setCalculateSubpixel(true);
            ASSERT_EQ(correlator.correlate(result, score, photo, pattern, photo, window),
                      C::SUCCESS);
            EXPECT_EQ(missedBy(0, 0), 0);
            EXPECT_EQ(score, metric == C::SQUARED_DISTANCE ? 0 : 1);
        }
    }
}

TEST_F(Correlator, PyramidsNarrowTheSearch) {
    ImagePyramid first, second;
    first.buildGaussianPyramid(photo, 4);
    second.buildGaussianPyramid(GreyFrame(photo, test::motionOf(photo, 0, 1, -83.3, 51.6)), 4);
    const Rectangle pattern(203, 117, {250, 190});
    correlator.initialize(C::CORRELATION_COEFFICIENT, C::VALID);
    for (const auto mode : {C::BEST_CANDIDATE, C::THRESHOLDED_CANDIDATES}) {
        correlator.setPyramidCandidatesMode(mode);
        ASSERT_EQ(correlator.correlate(result, score, first, pattern, second, photo.bounds()),
                  C::SUCCESS);
        EXPECT_LT(missedBy(-83.3, 51.6), 0.3);
        ASSERT_TRUE(correlator.getScores(map));
        // With a single candidate the finest level is scored over just seven columns. The other
        // mode has to leave a map of another width, which proves that the setting had an effect.
        EXPECT_EQ(map.getNumberOfColumns() == 7, mode == C::BEST_CANDIDATE);
    }
    // Part of this template has left the picture.
    correlator.initialize(C::CORRELATION_COEFFICIENT, C::SAME);
    // The left edge lands at 70 - 83.3 = -13.3. The SAME domain allows such a placement, while
    // VALID keeps the template wholly inside.
    ASSERT_EQ(correlator.correlate(first, {70, 117, {250, 190}}, second), C::SUCCESS);
    ASSERT_TRUE(correlator.getBestResult(result, score));
    EXPECT_LT(missedBy(-83.3, 51.6), 0.3);

    // Both pyramids need the same number of levels; here 4 meet 3. The refusal also discards the
    // scores of the successful run above.
    second.setNumberOfLevels(3);
    EXPECT_EQ(correlator.correlate(first, pattern, second), C::INVALID_IMAGE);
    EXPECT_FALSE(correlator.getScores(map));
}

// On the coarsest level these are 8 pixels wide, and resemble other places as much.
TEST_F(Correlator, PyramidsTellSmallTemplatesFromWhatResemblesThem) {
    ImagePyramid first, second;
    first.buildGaussianPyramid(photo, 3);
    second.buildGaussianPyramid(GreyFrame(photo, test::motionOf(photo, 0, 1, 37, -22)), 3);
    correlator.initialize(C::CORRELATION_COEFFICIENT, C::VALID);
    int missed = 0;
    // Gives 13 rows of 19 templates, 247 in all. Misses are counted instead of asserted one by
    // one, so a failure tells how many there were.
    for (int y = 60; y < 360; y += 24) {
        for (int x = 60; x < 500; x += 24) {
            const Rectangle pattern(x, y, {32, 32});
            ASSERT_EQ(correlator.correlate(result, score, first, pattern, second, photo.bounds()),
                      C::SUCCESS);
            missed += missedBy(37, -22) > 1;
        }
    }
    EXPECT_EQ(missed, 0);
}

TEST_F(Correlator, RanksThresholdsAndSeparatesResults) {
    // With a template of one pixel, a placement is as good as its grey level is close to 100.
    const int greys[3][5] = {{10, 99, 10, 10, 97}, {98, 100, 10, 10, 10}, {10, 10, 10, 96, 10}};
    const GreyFrame image({5, 3}, [&](int x, int y) { return greys[y][x]; });
    const auto found = [&] {
        std::vector<int> levels;
        for (const Homography& h : results) {
            // A result is a shift from the template's place at (1, 1), hence the + 1: the 99 at
            // column 1, row 0 comes back as the shift (0, -1).
            levels.push_back(greys[std::lround(h(1, 2)) + 1][std::lround(h(0, 2)) + 1]);
        }
        EXPECT_EQ(scores.size(), levels.size());
        return levels;
    };
    correlator.initialize();
    correlator.setCalculateSubpixel(false);
    ASSERT_EQ(correlator.correlate(image, {1, 1, {1, 1}}, image), C::SUCCESS);
    ASSERT_TRUE(correlator.getBestResults(results, scores, 4));
    EXPECT_EQ(found(), (std::vector{100, 99, 98, 97}));
    ASSERT_TRUE(correlator.getBestResults(results, scores, 99));
    EXPECT_EQ(found().size(), 15U);
    // The separation adds the distances in x and y. From the 100 at (1, 1), the 99 and 98 are 1
    // away and dropped, the 97 at (4, 0) is 4 away, and the 96 at (3, 2) is 2 + 1 = 3 away and
    // just stays. The same 96 goes when 4 is asked for below.
    ASSERT_TRUE(correlator.getBestResults(results, scores, 3, 3));
    EXPECT_EQ(found(), (std::vector{100, 97, 96}));
    ASSERT_TRUE(correlator.getBestResults(results, scores, 9, ~0U));
    EXPECT_EQ(found(), (std::vector{100}));
    // Without a separation, thresholded results come row by row as they lie in the image, not
    // ranked; with one, the best comes first.
    ASSERT_TRUE(correlator.getThresholdedResults(results, scores, 0.1F));
    EXPECT_EQ(found(), (std::vector{99, 97, 98, 100, 96}));
    ASSERT_TRUE(correlator.getThresholdedResults(results, scores, 0.1F, 4));
    EXPECT_EQ(found(), (std::vector{100, 97}));
}

TEST_F(Correlator, FlatWindowsScoreZeroAndFailuresLeaveNoScores) {
    const GreyFrame flat({30, 30}, [](int, int) { return 80; });
    const Rectangle pattern(5, 5, {20, 10});
    Image colour;
    ASSERT_TRUE(flat.convert(colour, Image::RGB24));
    EXPECT_EQ(correlator.correlate(flat, pattern, flat), C::NOT_INITIALIZED);
    EXPECT_FALSE(correlator.getBestResults(results, scores, 1));

    correlator.initialize(C::CORRELATION_COEFFICIENT, C::VALID);
    for (const Image* image : {&photo, &flat}) {
        // A flat window has no variance, so its correlation coefficient would be 0 / 0. The score
        // must be a plain 0, which a NaN would not equal, whether or not the template is flat too.
        ASSERT_EQ(correlator.correlate(result, score, *image, pattern, flat, flat.bounds()),
                  C::SUCCESS);
        EXPECT_EQ(score, 0);
    }
    EXPECT_EQ(correlator.correlate(flat, pattern, colour), C::INVALID_IMAGE);
    EXPECT_FALSE(correlator.getBestResult(result, score));
    EXPECT_TRUE(correlator.getBestResults(results, scores, 5, 3));
    EXPECT_TRUE(results.empty());
    // The first window is 19 wide, one less than the template; the second ends at column 1 + 30 =
    // 31 of an image 30 wide.
    EXPECT_EQ(correlator.correlate(flat, pattern, flat, {0, 0, {19, 30}}), C::INVALID_ROI);
    EXPECT_EQ(correlator.correlate(flat, pattern, flat, {1, 0, {30, 30}}), C::INVALID_ROI);
    correlator.setMetric(C::MetricEnum(3));
    EXPECT_EQ(correlator.correlate(flat, pattern, flat), C::CORRELATION_FAILED);
}

}  // namespace
}  // namespace quarnel::vision
