/*
 * Follows image features from finding to storage: fitted and local maxima, the thinning of crowded
 * corners, detection on several levels, descriptors and their file. Expected values come from
 * arithmetic on small made-up inputs, from a plain search over all pairs, from Python, or from a
 * photograph warped by a known map. Results go to vectors passed by the caller, and some of these
 * are reused to show that old contents are dropped.
 */
#include <random>

#include "libs/imagecore/features/tic_corner_detector.h"
#include "libs/imagecore/features/tic_descriptors.h"
#include "libs/imagecore/features/tic_feature_file.h"
#include "libs/imagecore/features/tic_peaks.h"
#include "libs/imagecore/features/tic_space_buckets.h"
#include "libs/imagecore/features/tic_suppression.h"
#include "tests/libs/imagecore/Fixtures.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Matches.h"

namespace {

using Candidate = tic_corner_candidate;

// Describes the places, one x and y per row. Those without enough room around them give no
// feature, so the result can be shorter than the list and its indices can shift.
std::vector<tic_feature> describe(const tic_grey_image& image, const tnl_matrix& places) {
    const tic_grey_pyramid pyramid = tic_make_dyadic_pyramid(image, 1);
    std::vector<tic_keypoint> keypoints;
    for (const auto& place : places.rowwise()) {
        keypoints.push_back({.level_x = place[0], .level_y = place[1]});
    }
    std::vector<tic_feature> features;
    tic_assign_orientations(pyramid, 15, keypoints);
    tic_describe_keypoints(pyramid, keypoints, features);
    return features;
}

TEST(Peaks, TheFitFindsAQuadricsTopOrSaysWhyNot) {
    // A quadric with its top, 7, at x0 columns and -0.5 rows from the middle. Its second
    // derivatives are -4, 1 and 2 * yCurvature, so at -2 the eigenvalues are -4 - 1 and -4 + 1,
    // the -5 and -3 expected below.
    const auto sample = [](double x0, double yCurvature) -> tnl_matrix_3x3 {
        return tnl_matrix_3x3::NullaryExpr([=](Eigen::Index row, Eigen::Index column) {
            const double x = column - 1 - x0, y = row - 1 + 0.5;
            return 7 - 2 * x * x + x * y + yCurvature * y * y;
        });
    };
    double dx = 0, dy = 0, value = 0, smaller = 0, larger = 0;
    for (const bool weighted : {false, true}) {
        ASSERT_TRUE(
            tic_fit_quadratic_peak(sample(0.25, -2), dx, dy, value, smaller, larger, weighted));
        // Puts the top 1.5 columns out, beyond the samples. The refusal must leave dx and dy
        // alone, as the next statement still expects those of the fit before.
        EXPECT_FALSE(tic_fit_quadratic_peak(sample(1.5, -2), dx, dy, weighted));
        EXPECT_THAT((std::array{dx, dy, value, smaller, larger}),
                    Pointwise(DoubleNear(1e-6), {0.25, -0.5, 7.0, -5.0, -3.0}));
        // A curvature of +2 makes a saddle, which has no top. The fit still succeeds: weighted it
        // gives the saddle's 0.25, unweighted it stays at the middle column.
        EXPECT_TRUE(tic_fit_quadratic_peak(sample(0.25, 2), dx, dy, weighted));
        EXPECT_NEAR(dx, weighted ? 0.25 : 0, 1e-6);
        EXPECT_FALSE(tic_fit_quadratic_peak(tnl_matrix_3x3::Constant(3), dx, dy, value, weighted));
        EXPECT_EQ(value, 3);
        EXPECT_FALSE(tic_fit_quadratic_peak(sample(NAN, -2), dx, dy, weighted));
    }
}

TEST(Peaks, MaximaAreStrictAndSuppressionPrefersTheIsolated) {
    tic_float_image image(20, 9);
    image(3, 4) = image(5, 4) = image(10, 2) = image(19, 4) = 5;
    image(14, 6) = 1;
    std::vector<Candidate> found;
    // Neither of the equal heights at x = 3 and x = 5 counts; the one in the last column and the
    // one of height 1 drop out too. The rectangle may reach beyond the image.
    tic_find_local_maxima(image, 1, 1, {-5, -5, 99, 99}, found);
    EXPECT_THAT(found, ElementsAre(Candidate{10, 2, 5}));

    const std::vector<Candidate> all{{2, 0, 8}, {0, 0, 10}, {9, 0, 1}, {90, 0, 1}, {0, 1, 9}};
    // A rival counts if it is more than 1.2 times as strong. For the 8 that is the 10, at distance
    // 2; for the 1 at x = 9 it is the 8, at distance 7. The other three have none near and come
    // first, in the order given, while the 8 is left out.
    tic_select_corners_anms(4, 10, 1.2F, all, found);
    EXPECT_THAT(found, ElementsAre(all[1], all[3], all[4], all[2]));
    tic_select_corners_anms(1, 10, 1.2F, all, found);
    // One was asked for, but the three without a near rival are equal and stay together.
    EXPECT_THAT(found, SizeIs(3));
}

TEST(Peaks, CrowdedSuppressionFindsTheNearestRivalOfAll) {
    std::mt19937 random(1);
    std::vector<tic_rival> rivals;
    for (int i = 0; i < 3000; ++i) {
        const int x = random() % 90, y = random() % 60, strength = random() % 50;
        rivals.push_back({x, y, x / 20, y / 20, 1.0 * strength, 1.2 * strength});
    }
    const std::vector<double> distances = tic_suppression_distances(rivals, 500);
    for (std::size_t i = 0; i < rivals.size(); ++i) {
        double nearest = 500;
        for (const tic_rival& other : rivals) {
            // The limit is a squared distance, so a rival 21 to the side would count with 441. But
            // x = 19 and x = 40 lie in columns 0 and 2, and rivals are sought in adjacent cells
            // alone.
            const bool isNeighbour = std::abs(other.column - rivals[i].column) <= 1 &&
                                     std::abs(other.row - rivals[i].row) <= 1;
            // Passes over the point itself too, as its bar is not below its own strength.
            if (!isNeighbour || other.strength <= rivals[i].bar) continue;
            const int dx = other.x - rivals[i].x, dy = other.y - rivals[i].y;
            nearest = std::min<double>(nearest, dx * dx + dy * dy);
        }
        ASSERT_EQ(distances[i], nearest);
    }
}

TEST(SpaceBuckets, AnswerInsideTheirBoundsOnly) {
    tic_space_buckets buckets({{50, 50}, {8, 8}}, {1}, 4);
    RecordedFailures failures;
    buckets.insert(12, 12, 5);
    buckets.insert(13, 8, 6);
    buckets.insert({5, 99}, {5, 99}, {7, 8});
    buckets.insert({5, 5}, {5}, {9, 9});
    EXPECT_THAT(failures.expressions, ElementsAre("x >= x0_ && x <= x1_", "N == y.size()"));
    std::vector<int> near;
    buckets.query({8, 8}, near);
    EXPECT_THAT(near, ElementsAre(7, 1, 5));
    // The value offered for this very place is not found: x = 12 lies within the bounds, and 13
    // does not.
    buckets.query({13, 8}, near);
    EXPECT_THAT(near, IsEmpty());
}

TEST(Corners, FollowASubpixelShiftAndObeyTheCounts) {
    const tic_grey_image image = greyPhotograph("aero1.jpg");
    tic_multiscale_corner_params params;
    params.set_levels(1, 3);
    params.set_max_count(500);
    params.set_threshold(0.01F);
    params.set_bucketed(false);
    std::vector<tic_keypoint> before, after;
    tic_detect_multiscale_corners(params, tic_make_dyadic_pyramid(image, 5), before);
    tic_detect_multiscale_corners(
        params, tic_make_dyadic_pyramid(warped(image, translation(0.8, -0.6)), 5), after);
    EXPECT_EQ(std::ranges::count(before, 1, &tic_keypoint::level), 500);
    EXPECT_EQ(std::ranges::count(before, 2, &tic_keypoint::level), 176);
    const auto followed = std::ranges::count_if(before, [&](const tic_keypoint& a) {
        return std::ranges::any_of(after, [&](const tic_keypoint& b) {
            // The shift is exactly 1 long, so a corner that stayed where it was misses by twice
            // the 0.5 allowed.
            return std::hypot(b.x - a.x - 0.8, b.y - a.y + 0.6) < 0.5;
        });
    });
    EXPECT_GT(followed, std::ssize(before) / 2);

    tic_corner_detector detector;
    detector.set_threshold(0);
    // `after` still holds corners here, so the first round also shows that a picture too small for
    // the detector clears the output.
    for (const int width : {0, 1, 3, 8}) {
        detector.detect(image.view(200, 250, width, 20), after);
        EXPECT_THAT(after, IsEmpty());
    }
}

TEST(Corners, OfATurnedStripAreAsManyAndTheSame) {
    const tic_grey_image strip = greyPhotograph("aero1.jpg").view(0, 200, 640, 60);
    tic_grey_image turned(60, 640);
    for (int y = 0; y < 640; ++y) {
        for (int x = 0; x < 60; ++x) turned(x, y) = strip(y, x);
    }
    tic_corner_detector detector;
    detector.set_threshold(0.25F);
    detector.set_max_count(50);
    std::vector<tic_keypoint> lying, standing;
    detector.detect(strip, lying);
    detector.detect(turned, standing);
    EXPECT_THAT(lying, SizeIs(50));
    EXPECT_NEAR(standing.size(), 50, 5);
}

TEST(Corners, OfSymmetricLightsAreFoundOnce) {
    tic_grey_image night(100, 100);
    for (const int y : {20, 50, 80}) {
        // Squares of 2 to 5 pixels, four to a row. The even ones have their centre between pixels,
        // where neighbouring responses can tie, and must be neither lost nor counted twice. The
        // limit of 99 leaves room for doubles to show.
        for (const int side : {2, 3, 4, 5}) night.view(20 * side - 20, y, side, side).fill(255);
    }
    tic_corner_detector detector;
    detector.set_max_count(99);
    std::vector<tic_keypoint> found;
    detector.detect(night, found);
    EXPECT_THAT(found, SizeIs(12));
}

TEST(Corners, OfOneChannelAreThoseOfItsCopy) {
    const tic_grey_image image = smallPhotograph();
    tic_colour_image colour(image.width(), image.height());
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) colour(x, y, 1) = image(x, y);
    }
    tic_corner_detector detector;
    std::vector<tic_keypoint> expected, found;
    detector.detect(image, expected);
    // A blank picture between the two runs, so that corners left over from the first cannot pass
    // for those of the second.
    detector.detect(tic_grey_image(image.width(), image.height()), found);
    EXPECT_THAT(found, IsEmpty());
    detector.detect(tic_grey_image::strided(image.width(), image.height(), &colour(0, 0, 1),
                                            colour.stride(), colour.pixel_step()),
                    found);
    ASSERT_THAT(found, SizeIs(expected.size()));
    EXPECT_THAT(found, Not(IsEmpty()));
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_EQ(found[i].x, expected[i].x);
}

TEST(Descriptors, EqualNumPys) {
    const tic_grey_image image = smallPhotograph();
    const tnl_matrix places{{20, 40},     {33.3, 25.7}, {47.9, 61.2},
                            {60.5, 33.1}, {79.9, 61.9}, {52, 44}};
    const auto expected = askPython("descriptors", {matrixOf(image), places});
    const std::vector<tic_feature> features = describe(image, places);
    ASSERT_EQ(features.size(), expected.size());
    for (std::size_t i = 0; i < features.size(); ++i) {
        ASSERT_EQ(features[i].n_orientations, expected[i].rows());
        for (int k = 0; k < features[i].n_orientations; ++k) {
            EXPECT_NEAR(features[i].orientations[k], expected[i](k, 0), 1e-4);
            // Each row of the answer holds an angle and then the descriptor. The pointer can run
            // along it because tnl_matrix stores its elements row by row.
            const std::vector<double> values(&expected[i](k, 1),
                                             &expected[i](k, 1) + tic_descriptor_length);
            EXPECT_THAT(features[i].descriptors[k], Pointwise(DoubleNear(0.6), values));
        }
    }
}

TEST(Descriptors, NeedRoomButNoTexture) {
    // Room means 20 pixels to the first and last row and column, 0 and 99, so 19.5 is too little
    // and 79.1 too much. NAN compares false with everything, so a test for being outside would let
    // it in.
    const auto features = describe(tic_grey_image(100, 100),
                                   tnl_matrix{{19.5, 40}, {20, 40}, {40, 79.1}, {NAN, 1e30}});
    ASSERT_THAT(features, SizeIs(1));
    EXPECT_EQ(features[0].n_orientations, 1);
    EXPECT_EQ(features[0].orientations[0], 0);
}

TEST(Descriptors, MatchAPhotographTurnedAndScaled) {
    // Halfway between two levels, at 0.7, the facade's like windows give only 53%.
    for (const auto& [name, scale] : {std::pair{"aero1.jpg", 0.7}, {"building.jpg", 0.5}}) {
        const tic_grey_image image = greyPhotograph(name);
        const tnl_matrix_3x3 map = similarity(30, scale, {image.width() / 2, image.height() / 2});
        const auto [matches, correct] =
            countMatches(describePhotograph(image, 0, 0.002F),
                         describePhotograph(warped(image, map), 0, 0.002F), map);
        // Without this minimum, no matches at all would satisfy the next line, as 0 is at least
        // 0.7 * 0.
        EXPECT_GE(matches, 50) << name;
        EXPECT_GE(correct, 0.7 * matches) << name;
    }
}

TEST(FeatureFile, KeepsItsLayoutAndRefusesDamage) {
    const TemporaryDirectory folder;
    const std::string path = folder / "features";
    std::vector<tic_feature> features{{{1, 2, 4, 2, 0.25, 0.5, 8, 2, {1, -2}}}, {}}, read;
    features[0].descriptors[1].fill(7);
    ASSERT_TRUE(tic_write_feature_file(path, features));
    const Bytes bytes = readFile(path);
    // The count takes 4 bytes, each of the two features 68, and each of the two orientations 140
    // more: 420.
    ASSERT_EQ(bytes.size(), 4 + 68 + 2 * 140 + 68);
    EXPECT_EQ(toHex(std::span(bytes).first(80)),
              "02000000000000000000f03f0000000000000040000000000000104002000000000000000000d03f"
              "000000000000e03f000000000000204002000000000000000000f03f00000000000000c080000000");
    EXPECT_EQ(toHex(std::span(bytes).subspan(339, 13)), "070000003f0000003f0000003f");
    EXPECT_TRUE(tic_read_feature_file(path, read));
    EXPECT_EQ(read, features);

    // The count, the number of orientations, a descriptor's length, and the last byte.
    for (const std::size_t offset :
         {std::size_t{3}, std::size_t{56}, std::size_t{76}, bytes.size() - 1}) {
        Bytes damaged = bytes;
        damaged[offset] += 5;
        // The last round cuts the byte off instead of changing it. Before the first, `read` holds
        // both features, which a refusal has to clear.
        writeFile(path,
                  std::span(damaged).first(offset == bytes.size() - 1 ? offset : bytes.size()));
        EXPECT_FALSE(tic_read_feature_file(path, read)) << offset;
        EXPECT_THAT(read, IsEmpty());
    }
    // All zeros: a count of 0, and then 416 bytes that belong to no feature.
    writeFile(path, Bytes(bytes.size()));
    EXPECT_FALSE(tic_read_feature_file(path, read));
    Mutator mutator(3);
    for (int round = 0; round < 300; ++round) {
        writeFile(path, mutator.mutate(bytes));
        tic_read_feature_file(path, read);
    }
    EXPECT_FALSE(tic_read_feature_file(folder / "absent", read));
    EXPECT_FALSE(tic_read_feature_file(folder.path(), read));
    // Opening /dev/full works and writing to it fails. With buffered output that may show only on
    // flushing or closing, so the result of these has to count too.
    EXPECT_FALSE(tic_write_feature_file("/dev/full", features));
}

}  // namespace
