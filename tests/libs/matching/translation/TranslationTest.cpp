/*
 * Checks two ways of finding the shift between images, ImageCorrelator and
 * CoarseTranslationEstimator, mostly on windows cut from one photograph with a known displacement.
 * Both are used in the same order: set the images and options, run correlate or estimate, then
 * read the shift and the scores, which belong to that last run. Where no shift can be found, both
 * must answer with zeros, and the recorder tells apart cases that are legitimate from those that
 * fail a check. The estimator's score maps are also compared value by value with those of a Python
 * script.
 */
#include <gmock/gmock.h>

#include <random>
#include <sstream>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/translation/CoarseTranslationEstimator.h"
#include "libs/matching/translation/ImageCorrelator.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace Tessel {
namespace {

using namespace quarnel::test;
using testing::ElementsAre;
using Estimator = CoarseTranslationEstimator;

constexpr Estimator::ScoreType kTypes[] = {Estimator::EMeanAbsDiff, Estimator::ESqrDistance,
                                           Estimator::ECrossCorr};
// Zero, whole and fractional shifts, all inside the search range of 12 by 11 that estimatorFor
// sets.
const tnl_vector_2 kShifts[] = {{0, 0}, {5, -3}, {-7.5, 2.25}, {0.4, 8.7}};

/// A window on an aerial photograph whose content has moved by `shift`.
tic_grey_image scene(const tnl_vector_2& shift = {0, 0}, int width = 160, int height = 120) {
    // Loaded once for all tests. With no shift the window starts at (150, 200) in the photograph;
    // a shift of (5, -3) brings that point to (5, -3) in the window.
    static const tic_grey_image photograph = greyPhotograph("aero1.jpg");
    return warped(photograph, translation(shift.x() - 150, shift.y() - 200), width, height);
}

// Runs the correlation first, so a following peaksOf reads the peaks of the same run.
tnl_vector_2 shiftOf(ImageCorrelator& correlator) {
    correlator.correlate();
    float dx, dy;
    correlator.getShift(dx, dy);
    return {dx, dy};
}

std::pair<float, float> peaksOf(const ImageCorrelator& correlator) {
    std::pair<float, float> peaks;
    correlator.getPeaks(peaks.first, peaks.second);
    return peaks;
}

TEST(ImageCorrelator, FindsKnownShiftsFromImageToImage) {
    ImageCorrelator correlator;
    for (const auto& [width, height] : {std::pair(160, 120), {255, 127}, {128, 256}}) {
        tnl_vector_2 position(0, 0);
        correlator.setReference(scene(position, width, height));
        for (const tnl_vector_2& shift : kShifts) {
            // The position adds up while the expected answer stays 2 * shift: swapImages turns the
            // current image into the next reference, so each step is measured against the one
            // before. The positions are (10, -6), (-5, -1.5) and (-4.2, 15.9) after the zero
            // shift.
            correlator.setCurrent(scene(position += 2 * shift, width, height));
            EXPECT_LT((shiftOf(correlator) - 2 * shift).norm(), 0.3) << width << ": " << shift;
            const auto [best, second] = peaksOf(correlator);
            EXPECT_LT(second, 0.3 * best);
            correlator.swapImages();
        }
    }
}

TEST(ImageCorrelator, FindsShiftsOfDarkNoisyImages) {
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 2);
    const auto dark = [&](const tnl_vector_2& shift) {
        tic_grey_image image = scene(shift, 320, 240);
        for (int i = 0; i < 320 * 240; ++i) {
            // Scaling leaves at most 76 of 255 grey levels. The generator runs on between calls,
            // so the two images get different noise and it cannot itself correlate at zero shift.
            // Clamping keeps the sum within a byte.
            image.data()[i] = std::clamp(image.data()[i] * 0.3f + noise(random), 0.0f, 255.0f);
        }
        return image;
    };
    ImageCorrelator correlator;
    correlator.setReference(dark({0, 0}));
    for (const tnl_vector_2& shift : {tnl_vector_2(6, -4), {-20, 12}, {45, 30}}) {
        correlator.setCurrent(dark(shift));
        EXPECT_LT((shiftOf(correlator) - shift).norm(), 1) << shift;
    }
}

TEST(ImageCorrelator, UnrelatedImagesGiveNoDistinctPeak) {
    ImageCorrelator correlator;
    correlator.setReference(scene());
    // This window starts at x = 400 in the photograph and the reference covers 150 to 310, so they
    // share nothing.
    correlator.setCurrent(scene({-250, 0}));
    correlator.correlate();
    const auto [best, second] = peaksOf(correlator);
    EXPECT_TRUE(second > 0.6 * best && second < best) << best << ' ' << second;
}

TEST(ImageCorrelator, GivesZerosWithoutTwoUsableImages) {
    RecordedFailures failures;
    ImageCorrelator correlator;
    const auto givesZeros = [&] {
        // The shift must be asked for first, since that runs the correlation whose peaks are then
        // compared.
        return shiftOf(correlator).isZero() && peaksOf(correlator) == std::pair(0.0f, 0.0f);
    };
    // The current image set here stays in use until the reset; below, just the reference changes.
    correlator.setCurrent(scene());
    EXPECT_TRUE(givesZeros());
    correlator.setReference(tic_grey_image(160, 120));
    EXPECT_TRUE(givesZeros());
    correlator.setReference(scene({0, 0}, 300, 120));
    EXPECT_TRUE(givesZeros());
    // A missing image and one without content pass silently; differing sizes fail a check.
    EXPECT_THAT(failures.expressions, ElementsAre("dft_[0].width() == dft_[1].width()"));
    correlator.setReference(scene({3, 3}));
    EXPECT_FALSE(givesZeros());
    correlator.reset();
    EXPECT_TRUE(givesZeros());

    // Images this small need not give a right answer, but it must be finite.
    for (const int size : {1, 2, 3, 7}) {
        correlator.setReference(scene({0, 0}, size, size));
        correlator.setCurrent(scene({2, 0}, size, size));
        EXPECT_TRUE(shiftOf(correlator).allFinite());
    }
}

// A shows the content of B moved by the translation to be found. The ScoreMaps test repeats this
// region and range as text for its script, so they have to change together.
Estimator estimatorFor(Estimator::ScoreType type, const tic_grey_image& A,
                       const tic_grey_image& B) {
    Estimator estimator;
    estimator.setScoreType(type);
    estimator.setImages(A, B);
    estimator.setRegion({16, 14, 140, 100});
    estimator.setSearchRange(12, 11);
    return estimator;
}

// Runs the estimate itself, so callers just set up the case. Without a peak, the translation, both
// scores and both curvatures are all zero.
bool hasNoPeak(Estimator& estimator) {
    estimator.estimate();
    double weak, strong;
    estimator.getPeakCurvatures(weak, strong);
    return estimator.getTranslation().isZero() && estimator.getBestScore() == 0 &&
           estimator.getSecondBestScore() == 0 && weak == 0 && strong == 0;
}

TEST(CoarseTranslationEstimator, FindsKnownShifts) {
    for (const auto type : kTypes) {
        for (const tnl_vector_2& shift : kShifts) {
            Estimator estimator = estimatorFor(type, scene(shift), scene());
            // An empty region is accepted for this score type, while cross-correlation fails a
            // check on it, as a later test shows.
            if (type == Estimator::EMeanAbsDiff) estimator.setRegion({});
            estimator.estimate();
            EXPECT_LT((estimator.getTranslation() - shift).norm(), 0.3) << type << ": " << shift;

            double weak, strong;
            estimator.getPeakCurvatures(weak, strong);
            EXPECT_TRUE(0 < weak);
            EXPECT_TRUE(weak < strong);
            const auto map = estimator.getScoreMap();
            // Differences are best when lowest and correlation when highest, so both the extreme
            // to compare with and the side on which the median lies depend on the type.
            const bool highestWins = type == Estimator::ECrossCorr;
            EXPECT_EQ(estimator.getBestScore(), highestWins ? map.maxCoeff() : map.minCoeff());
            EXPECT_EQ(estimator.getPeakNeighbourhood()(1, 1), estimator.getBestScore());
            EXPECT_EQ(estimator.getMedianScore() < estimator.getBestScore(), highestWins);
        }
    }
}

TEST(CoarseTranslationEstimator, GivesNoPeakForAShiftBeyondItsRange) {
    // The range ends at 12, one short of the true shift, so the best score in reach must not be
    // passed off as a match.
    Estimator estimator = estimatorFor(Estimator::EMeanAbsDiff, scene({13, 0}), scene());
    estimator.setRegion({});
    EXPECT_TRUE(hasNoPeak(estimator));
}

TEST(CoarseTranslationEstimator, BearsWhatOnlyOneImageShows) {
    // A bright ball comes in on a plain ground.
    const tic_grey_image table = tic_make_dyadic_pyramid(greyPhotograph("stuff.jpg"), 3)[2];
    // Both views come from one table, and this score type changes the pixels it is given, so each
    // gets its own copy. A point at x in the table lies at x - 15 in the first view and x - 8 in
    // the second, which gives -7; likewise y gives 7.
    Estimator estimator = estimatorFor(Estimator::EMeanAbsDiff, table.view(15, 45, 70, 60).clone(),
                                       table.view(8, 52, 70, 60).clone());
    estimator.setRegion({});
    estimator.estimate();
    EXPECT_LT((estimator.getTranslation() - tnl_vector_2(-7, 7)).norm(), 0.3);
}

TEST(CoarseTranslationEstimator, ScoreMapsEqualThoseOfOpenCvAndNumPy) {
    const TemporaryDirectory folder;
    const auto save = [&](const char* name, const tic_grey_image& image) {
        // The copy puts the rows directly one after another, so that the image can be written as a
        // single block.
        const tic_grey_image packed = image.clone();
        writeFile(folder / name, {packed.row(0), packed.size()});
        return folder / name;
    };
    tic_grey_image mask(160, 120);
    mask.fill(1);
    // The hole takes part of the region out of the score.
    mask.view(50, 40, 33, 21).fill(0);
    for (const auto type : kTypes) {
        const tic_grey_image A = scene({3.3, -2}), B = scene();
        // Both images are written out before the estimator sees them, because the mean difference
        // would alter their pixels.
        Arguments arguments{save("a", A), save("b", B), save("mask", mask), "160",
                            std::to_string(type)};
        for (const auto& word : words("16 14 140 100 12 11")) arguments.push_back(word);
        std::istringstream expected(
            runPython("tests/libs/matching/translation/score_map.py", arguments));

        Estimator estimator = estimatorFor(type, A, B);
        if (type == Estimator::EMeanAbsDiff) estimator.setMask(mask);
        estimator.estimate();
        const auto map = estimator.getScoreMap();
        // Shifts from -12 to 12 make 25 columns.
        ASSERT_EQ(map.cols(), 25);
        for (const float score : map.reshaped<Eigen::RowMajor>()) {
            double peer;
            ASSERT_TRUE(expected >> peer);
            ASSERT_NEAR(score, peer, 1e-4) << type;
        }
    }
}

TEST(CoarseTranslationEstimator, MeanDifferenceLevelsTheCallersImages) {
    tic_grey_image A(160, 120), B(160, 120);
    A.fill(30);
    A(0, 0) = 200;  // outside the region
    B.fill(250);
    Estimator estimator = estimatorFor(Estimator::EMeanAbsDiff, A, B);
    EXPECT_TRUE(hasNoPeak(estimator));
    // The region of A has a mean of 30, so 98 is added throughout, and 200 + 98 stops at 255. B
    // goes down from 250 by 122. The images were passed as const, yet the caller's pixels change.
    EXPECT_EQ(std::tuple(A(50, 50), A(0, 0), B(0, 0)), std::tuple(128, 255, 128));
}

TEST(CoarseTranslationEstimator, TheFirstOfEqualPeaksWins) {
    tic_grey_image tiles(160, 120);
    const tic_grey_image tile = scene();
    for (int y = 0; y < 120; ++y) {
        // The pattern repeats every 7 columns, so shifts of -7, 0 and 7 match equally well within
        // the range of 12, and -7 comes first. The clone below keeps the levelling of one image
        // from touching the other.
        for (int x = 0; x < 160; ++x) tiles(x, y) = tile(x % 7, y);
    }
    Estimator estimator = estimatorFor(Estimator::EMeanAbsDiff, tiles, tiles.clone());
    estimator.estimate();
    EXPECT_NEAR(estimator.getTranslation().x(), -7, 0.3);
    EXPECT_EQ(estimator.getSecondBestScore(), estimator.getBestScore());
}

TEST(CoarseTranslationEstimator, GivesNoPeakWhereItCannotScore) {
    RecordedFailures failures;
    Estimator estimator = estimatorFor(Estimator::EMeanAbsDiff, scene({1, 1}), scene());
    // With the mean difference, a region and a range larger than the image are no obstacle.
    estimator.setRegion({-50, -50, 500, 500});
    estimator.setSearchRange(200, 3);
    EXPECT_FALSE(hasNoPeak(estimator));
    // The map now covers x from -1 to 1, so the true shift of 1 lies on its edge and gives no
    // peak.
    estimator.setSearchRange(1, 8);
    EXPECT_TRUE(hasNoPeak(estimator));
    estimator.setSearchRange(8, 8);
    // The range would now hold the shift, but the mask admits no pixel. The scores must still be
    // finite, without a division by zero showing through.
    estimator.setMask(tic_grey_image(160, 120));
    EXPECT_TRUE(hasNoPeak(estimator));
    EXPECT_TRUE(estimator.getScoreMap().allFinite());
    EXPECT_THAT(failures.expressions, ElementsAre());

    // From here the settings do fail checks: first a mask of the wrong size, then the step to
    // cross-correlation with its call to setMask.
    estimator.setMask(tic_grey_image(10, 10));
    EXPECT_TRUE(hasNoPeak(estimator));
    estimator.setScoreType(Estimator::ECrossCorr);
    estimator.setMask({});
    // An empty region, one a column wider than the image, and one whose 16 columns are just twice
    // the range of 8. Each records one failed status.
    for (const auto& region : {tic_rectangle<int>(), {0, 0, 161, 120}, {0, 0, 16, 120}}) {
        estimator.setRegion(region);
        EXPECT_TRUE(hasNoPeak(estimator));
    }
    const char* const kStatus = "status == ippStsNoErr";
    EXPECT_THAT(failures.expressions,
                ElementsAre(testing::_, "m_scoreType != ECrossCorr", kStatus, kStatus, kStatus));
}

TEST(SumSquaredDifferences, SumsOverTheGivenBytes) {
    const std::uint8_t a[] = {0, 255, 7, 1}, b[] = {255, 0, 4, 9};
    // The sum is 130059, beyond 16 bits, with differences of both signs. The fourth pair lies past
    // the given length and would add 64.
    EXPECT_EQ(sumSquaredDifferences(a, b, 3), 2u * 255 * 255 + 9);
}

}  // namespace
}  // namespace Tessel
