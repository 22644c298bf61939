/*
 * Checks tracking and registration on real photographs. A picture is warped by a known map, the
 * tracker, template matcher or aligner is asked to recover it, and the error is measured in
 * pixels. The fixture supplies a shared image, a box to register, and a blot with a mask that
 * hides it. Other cases change the exposure, add noise or hide part of the view, and some offer
 * input with no certain answer, which has to be refused instead of answered wrongly.
 */
#include <random>

#include "libs/imagecore/features/tic_corner_detector.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/registration/tic_image_aligner.h"
#include "libs/imagecore/registration/tic_multiscale_lucas_kanade_ipp.h"
#include "libs/imagecore/registration/tic_template_matcher.h"
#include "tests/libs/imagecore/Fixtures.h"

namespace {

class Registration : public Test {
protected:
    static tic_float_pyramid floatLevels(const tic_grey_image& pixels) {
        return tic_make_dyadic_pyramid(tic_to_float(pixels), 3);
    }

    /// A mask that hides `kBlot` and its surroundings.
    tic_grey_pyramid maskLevels() const {
        tic_grey_pyramid levels(image.width(), image.height(), 3);
        for (int i = 0; i < 3; ++i) {
            levels[i].fill(255);
            // At full size this hides 88 to 152 by 68 to 132, a margin of 12 pixels around the
            // blot. The numbers divide by 4, so the shifts stay exact on all three levels, and the
            // margin covers what smoothing spreads from the blot.
            levels[i].view(88 >> i, 68 >> i, 64 >> i, 64 >> i).fill(0);
        }
        return levels;
    }

    tic_grey_image blotted() const {
        // The clone is needed because a view writes into the pixels of its image, and the other
        // pictures of the test are made from the unblotted one.
        tic_grey_image copy = image.clone();
        copy.view(kBlot).fill(255);
        return copy;
    }

    // The largest distance between the places to which two maps send the corners of the box. The
    // difference of two affine maps is largest at a corner, so this bounds the error over the
    // whole box.
    static double cornerError(const tnl_matrix_3x3& a, const tnl_matrix_3x3& b) {
        double largest = 0;
        for (const int x : {kBox.x0, kBox.x1}) {
            for (const int y : {kBox.y0, kBox.y1}) {
                largest = std::max(largest, (mapPoint(a, {x, y}) - mapPoint(b, {x, y})).norm());
            }
        }
        return largest;
    }

    static constexpr Rect kBox{60, 48, 220, 180};
    static constexpr Rect kBlot{100, 80, 140, 120};
    const tic_grey_image image = greyPhotograph("aero1.jpg").view(160, 200, 300, 240);
};

TEST_F(Registration, LucasKanadeFollowsAShift) {
    tic_corner_detector detector;
    detector.set_threshold(0.25F);
    std::vector<tic_keypoint> corners;
    detector.detect(image.view(kBox), corners);
    std::vector<tnl_vector_2> points, guesses, ends;
    for (const tic_keypoint& corner : corners) {
        // The detector saw the box as an image of its own, so its origin is added back.
        points.emplace_back(corner.x + kBox.x0, corner.y + kBox.y0);
    }
    ASSERT_GE(points.size(), 20U);

    tic_multiscale_lucas_kanade_ipp tracker;
    std::vector<bool> found;
    std::vector<float> errors;
    // The second shift is beyond the reach of a search without a guess.
    for (const tnl_vector_2& shift : {tnl_vector_2(5.3, -3.6), tnl_vector_2(51.7, 30.2)}) {
        if (shift.x() > 50) {
            // The guess is 1.7 and 0.8 pixels off the true shift. For the first shift the list
            // stays empty, which means that no guess is given.
            for (const auto& point : points) guesses.push_back(point + tnl_vector_2(50, 31));
        }
        tracker.set_pyramids(
            tic_make_dyadic_pyramid(image, 3),
            tic_make_dyadic_pyramid(warped(image, translation(shift.x(), shift.y())), 3));
        tracker.track(points, guesses, ends, found, errors);
        EXPECT_THAT(found, Each(true));
        for (std::size_t i = 0; i < points.size(); ++i) {
            EXPECT_LT((ends[i] - points[i] - shift).norm(), 0.1) << i;
        }
    }

    // Without points the call leaves its outputs alone, so ends still has the size of the previous
    // run.
    tracker.track({}, {}, ends, found, errors);
    EXPECT_EQ(ends.size(), points.size());
    // Points far outside the picture or not even numbers are reported as not found, without a
    // failed check.
    tracker.track({{-99, 5}, {NAN, 1e30}}, {}, ends, found, errors);
    EXPECT_THAT(found, ElementsAre(false, false));
    RecordedFailures failures;
    // One point comes with many guesses. The check fails, but found still gets one entry per
    // point, so a caller may index it after a failure.
    tracker.track({points[0]}, guesses, ends, found, errors);
    EXPECT_THAT(found, ElementsAre(false));
    // Now the two pyramids differ in depth, which is the second recorded failure, and again all
    // points count as lost.
    tracker.set_pyramids(tic_make_dyadic_pyramid(image, 3), tic_make_dyadic_pyramid(image, 2));
    tracker.track(points, {}, ends, found, errors);
    EXPECT_THAT(found, Each(false));
    EXPECT_THAT(failures.expressions,
                ElementsAre("p2_predicted.size() == nFeatures", "m_pyr2.n_levels() == nLevels"));
}

TEST_F(Registration, LucasKanadeFollowsAPointAloneAsItDoesAmongOthers) {
    const tnl_vector_2 shift(5.3, -3.6);
    tic_multiscale_lucas_kanade_ipp tracker;
    // A small window is used together with points near the edges; (2, 2) lies closer to the corner
    // than half a window.
    tracker.set_window_size(7);
    tracker.set_pyramids(tic_make_dyadic_pyramid(image, 3),
                         tic_make_dyadic_pyramid(warped(image, translation(5.3, -3.6)), 3));
    // The first and the last make the others be sought in the whole picture.
    const std::vector<tnl_vector_2> points{{2, 2}, {75, 90}, {151, 121}, {233, 61}, {297, 237}};
    std::vector<tnl_vector_2> together, alone;
    std::vector<bool> found;
    std::vector<float> errors;
    tracker.track(points, {}, together, found, errors);
    // The middle points alone are compared. Sought by themselves they need a smaller part of the
    // picture, and that must not change the answer by more than a thousandth of a pixel.
    for (std::size_t i = 1; i < 4; ++i) {
        EXPECT_LT((together[i] - points[i] - shift).norm(), 0.2) << i;
        tracker.track({points[i]}, {}, alone, found, errors);
        EXPECT_LT((alone[0] - together[i]).norm(), 0.001) << i;
    }
}

TEST_F(Registration, LucasAndKanadeBearAChangeOfExposure) {
    std::vector<tnl_vector_2> points, ends;
    // Eight columns by five rows: the points run from (40, 40) to (250, 200), far enough inside
    // for the shift. They are not chosen for texture, unlike detected corners.
    for (int i = 0; i < 40; ++i) points.emplace_back(40 + 30 * (i % 8), 40 + 40 * (i / 8));
    tic_multiscale_lucas_kanade_ipp tracker;
    std::vector<bool> found;
    std::vector<float> errors;
    // Brighter by 12, darker by 25, and a lower contrast. The change is applied after the warp and
    // clamped to a byte, so the brightest or darkest pixels may lose detail.
    for (const auto& [gain, offset] : {std::pair(1.0, 12), {1.0, -25}, {0.85, 0}}) {
        tic_grey_image later = warped(image, translation(5.3, -3.6));
        std::transform(later.data(), later.data() + later.size(), later.data(),
                       [&](int grey) { return std::clamp(gain * grey + offset, 0.0, 255.0); });
        tracker.set_pyramids(tic_make_dyadic_pyramid(image, 3), tic_make_dyadic_pyramid(later, 3));
        tracker.track(points, {}, ends, found, errors);
        for (std::size_t i = 0; i < points.size(); ++i) {
            EXPECT_LT((ends[i] - points[i] - tnl_vector_2(5.3, -3.6)).norm(), 1) << i;
            EXPECT_LT(errors[i], 8);
        }
    }
}

TEST_F(Registration, LucasAndKanadeFollowMostPointsThroughAFlash) {
    const tic_grey_image before = greyPhotograph("aloeL.jpg").view(300, 300, 640, 480);
    tic_grey_image after = warped(before, translation(5.3, -3.6));
    // Subtracting 40 with a floor of 0 flattens the dark regions. The points there have nothing
    // left to follow, so more than 240 of the 300 are required and not all.
    std::transform(after.data(), after.data() + after.size(), after.data(),
                   [](int grey) { return std::max(grey - 40, 0); });
    std::vector<tnl_vector_2> points, ends;
    // Twenty columns by fifteen rows, up to (581, 422), so the shifted points stay inside 640 by
    // 480.
    for (int i = 0; i < 300; ++i) points.emplace_back(30 + 29 * (i % 20), 30 + 28 * (i / 20));
    tic_multiscale_lucas_kanade_ipp tracker;
    tracker.set_window_size(7);
    tracker.set_pyramids(tic_make_dyadic_pyramid(before, 4), tic_make_dyadic_pyramid(after, 4));
    std::vector<bool> found;
    std::vector<float> errors;
    tracker.track(points, {}, ends, found, errors);
    int followed = 0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        // A point counts when the tracker calls it found and it really lies within half a pixel; a
        // confident wrong answer is no success.
        followed += found[i] && (ends[i] - points[i] - tnl_vector_2(5.3, -3.6)).norm() < 0.5;
    }
    EXPECT_GT(followed, 240);
}

TEST_F(Registration, PointsStayInPlaceWhileACameraAdaptsToTheLight) {
    const auto frame = [&](int number) {
        tic_grey_image greys = image.clone();
        // Each frame is 0.2 grey levels brighter than the last, so rounding makes different pixels
        // jump by one at different frames. The last reaches at most 0.7 * 255 + 20 = 198.5, which
        // needs no clamping.
        std::transform(greys.data(), greys.data() + greys.size(), greys.data(),
                       [&](int grey) { return std::lround(0.7 * grey + 0.2 * number); });
        return tic_make_dyadic_pyramid(greys, 3);
    };
    std::vector<tnl_vector_2> starts;
    for (int i = 0; i < 40; ++i) starts.emplace_back(40 + 30 * (i % 8), 40 + 40 * (i / 8));
    std::vector<tnl_vector_2> points = starts, ends;
    tic_multiscale_lucas_kanade_ipp tracker;
    tracker.set_window_size(7);
    std::vector<bool> found;
    std::vector<float> errors;
    for (int i = 0; i < 100; ++i) {
        tracker.set_pyramids(frame(i), frame(i + 1));
        tracker.track(points, {}, ends, found, errors);
        // The ends become the next starts, so even a tiny bias in one direction would add up over
        // the 100 steps.
        points = ends;
    }
    double drift = 0;
    // Dividing by 40, the number of points, makes this the mean distance from the start.
    for (std::size_t i = 0; i < points.size(); ++i) drift += (points[i] - starts[i]).norm() / 40;
    EXPECT_LT(drift, 0.3);
}

TEST_F(Registration, TheTemplateMatcherFindsAShiftPastAMaskedBlot) {
    tic_multiscale_template_matcher matcher;
    // The template contains the white blot and the search image does not. Without the mask set
    // next, the blot would count as a difference at the right place.
    matcher.set_template(floatLevels(blotted()), kBox);
    matcher.set_template_mask(maskLevels());
    matcher.set_search(floatLevels(warped(image, translation(21.4, -13.7))), image.bounds());
    ASSERT_TRUE(matcher.run());
    EXPECT_LT((matcher.get_displacement() - tnl_vector_2(21.4, -13.7)).norm(), 0.3);
    // The matched rectangle is the template box moved by the displacement, fractions included: 220
    // + 21.4.
    EXPECT_NEAR(matcher.get_matched_rect().x1, kBox.x1 + 21.4, 0.3);
    EXPECT_GT(matcher.get_score(), -0.005);
    // The curvatures come in descending order. Both are positive at a real peak; a ridge would
    // bring the second near zero.
    EXPECT_GT(matcher.get_curvatures()[0], matcher.get_curvatures()[1]);
    EXPECT_GT(matcher.get_curvatures()[1], 0);

    // Stopping at level 2, where a pixel covers four of the original, gives a coarser answer, so
    // the tolerance grows to one pixel.
    matcher.set_stop_level(2);
    ASSERT_TRUE(matcher.run());
    EXPECT_LT((matcher.get_displacement() - tnl_vector_2(21.4, -13.7)).norm(), 1);
    // The search area is as large as the template and leaves a single placement, with no
    // neighbours to measure a peak by. The run fails and the curvatures are set to -1.
    matcher.set_search(floatLevels(image), kBox);
    EXPECT_FALSE(matcher.run());
    EXPECT_THAT(matcher.get_curvatures(), Each(-1));
    // The first area is smaller than the template and the second reaches beyond the image. These
    // are errors of the caller and throw, unlike a match that was merely not found.
    for (const Rect& bad : {kBox.grown(-8), image.bounds().grown(8)}) {
        matcher.set_search(floatLevels(image), bad);
        EXPECT_THROW(matcher.run(), tic_ipp_exception);
    }
}

TEST_F(Registration, SmallTemplatesAreFoundHoweverHighThePyramid) {
    const auto levels = [](const tic_grey_image& grey) {
        // Six levels shrink by 32 at the top, where a template of 24 pixels would be less than one
        // pixel wide. The matcher has to begin at a level where the template still means
        // something.
        return tic_make_dyadic_pyramid(tic_to_float(grey), 6);
    };
    tic_multiscale_template_matcher matcher;
    matcher.set_search(levels(warped(image, translation(5.3, -3.6))), image.bounds());
    int found = 0;
    // Four columns by three rows of templates, each sought in the whole image. One of the twelve
    // may fail.
    for (int i = 0; i < 12; ++i) {
        const int x = 30 + 60 * (i % 4), y = 30 + 60 * (i / 4);
        matcher.set_template(levels(image), {x, y, x + 24, y + 24});
        found +=
            matcher.run() && (matcher.get_displacement() - tnl_vector_2(5.3, -3.6)).norm() < 0.5;
    }
    EXPECT_GE(found, 11);
}

TEST_F(Registration, ATemplateThatNoiseHidesIsRefused) {
    // Both noisy pictures draw from this one generator, so their noise differs while the test
    // stays repeatable. The standard leaves the algorithm of normal_distribution open, so another
    // library may give other noise, which the loose counts allow for.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 10);
    const auto noisy = [&](const tic_grey_image& clean) {
        tic_float_image pixels = tic_to_float(clean);
        for (int y = 0; y < pixels.height(); ++y) {
            for (int x = 0; x < pixels.width(); ++x) pixels(x, y) += noise(random) / 255;
        }
        return pixels;
    };
    tic_template_matcher matcher;
    const tic_float_image before = noisy(image), after = noisy(image);
    int right = 0, wrong = 0;
    for (int y = 20; y < 210; y += 20) {
        for (int x = 20; x < 270; x += 20) {
            // There are 10 rows of 13 boxes, 130 in all. Grown by 20, the outermost still fit the
            // 300 by 240 image.
            const Rect box(x, y, x + 10, y + 10);
            matcher.set_template(before, box);
            matcher.set_search(after, box.grown(20));
            // Nothing has moved, so any displacement of 1.5 pixels or more is wrong. A refusal
            // counts for neither side, which lets the matcher give up on weak boxes but hardly
            // ever err.
            if (matcher.run()) ++(matcher.get_displacement().norm() < 1.5 ? right : wrong);
        }
    }
    EXPECT_GT(right, 60);
    EXPECT_LE(wrong, 1);
}

TEST_F(Registration, PlacementsWithNothingToCompareRankWorst) {
    const tic_float_image pixels = tic_to_float(image);
    tic_float_image dark = pixels.clone();
    // Placements in this black corner have no contrast, and a normalised score would divide by
    // zero there. They must not beat the true place.
    dark.view(0, 0, 20, 20).fill(0);
    tic_grey_image templateMask(300, 240), searchMask(300, 240);
    // This keeps the left half of the template, while the other mask hides the first ten columns
    // of the search image, so some placements have few or no pixels to compare.
    templateMask.view(30, 30, 6, 12).fill(255);
    searchMask.view(10, 0, 290, 240).fill(255);

    tic_template_matcher matcher;
    matcher.set_template(pixels, {30, 30, 42, 42});
    matcher.set_search(dark, {0, 0, 60, 60});
    for (int masks = 0; masks < 2; ++masks) {
        EXPECT_TRUE(matcher.run());
        EXPECT_LT(matcher.get_displacement().norm(), 0.5);
        // The masks are set after the first pass, so the same search runs once without and once
        // with them.
        matcher.set_template_mask(templateMask);
        matcher.set_search_mask(searchMask);
    }
    // A blank template fits everywhere equally well and is refused.
    matcher.set_template(tic_float_image(300, 240), {30, 30, 42, 42});
    EXPECT_FALSE(matcher.run());
}

TEST_F(Registration, TheAlignerRecoversAMapOfEachModel) {
    // The maps follow the numbering of the models: 0 shift, 1 rotation, 2 rotation with scale, 3
    // affine. Each needs at least the freedom of its model, so a weaker one could not reach the
    // tolerance.
    const tnl_matrix_3x3 maps[] = {
        translation(2.3, -1.6), similarity(1.5, 1, {140, 110}, {1.2, 2.1}),
        similarity(-1.2, 1.02, {140, 110}, {-2.2, 0.7}),
        tnl_matrix_3x3{{1.015, 0.02, -2.4}, {-0.01, 0.98, 5.2}, {0, 0, 1}}};
    for (int model = 0; model < 4; ++model) {
        tic_multiscale_image_aligner aligner;
        // Models 0 and 2 get the blotted template with its mask, the other two the plain one, so
        // both ways are covered.
        const bool masked = model % 2 == 0;
        aligner.set_template(floatLevels(masked ? blotted() : image), kBox);
        if (masked) aligner.set_mask(maskLevels(), kBox);
        aligner.set_image(floatLevels(warped(image, maps[model])), image.bounds());
        aligner.set_model(model);
        aligner.set_max_iterations(15);
        ASSERT_TRUE(aligner.run());
        EXPECT_LT(cornerError(aligner.get_transform(), maps[model]), 0.05) << model;
        // The error stays above zero because warping interpolates the pixels, and below 6 because
        // the maps agree. A zero would mean that nothing was compared.
        EXPECT_THAT(aligner.get_error_rms(), AllOf(Gt(0.5), Lt(6))) << model;
    }
}

TEST_F(Registration, TheAlignerLeavesOutWhatTheImageDoesNotShow) {
    // A part of the template moves out on the right.
    const Rect atEdge(200, 48, 300, 180);
    for (int model = 0; model < 4; ++model) {
        const tnl_matrix_3x3 map =
            model == 0 ? translation(14, -4.7) : similarity(1, 1, {150, 120}, {14, -4.7});
        tic_multiscale_image_aligner aligner;
        aligner.set_template(floatLevels(image), atEdge);
        // The image rectangle also cuts off the top and bottom 12 rows, a second limit that is
        // narrower than the picture itself.
        aligner.set_image(floatLevels(warped(image, map)), {0, 12, 300, 228});
        aligner.set_model(model);
        // The start is about 4 pixels short in x and 4.7 off in y, since the iteration needs to
        // begin near the answer.
        aligner.set_transform(translation(10, 0));
        aligner.set_max_iterations(15);
        ASSERT_TRUE(aligner.run());
        EXPECT_LT(cornerError(aligner.get_transform(), map), 0.05) << model;
        EXPECT_LT(aligner.get_error_rms(), 6) << model;
    }
}

TEST_F(Registration, TheAlignerRefusesWhatItCannotDetermine) {
    const tic_float_image pixels = tic_to_float(image);
    tic_float_image stripes(300, 240);
    for (int y = 0; y < 240; ++y) {
        // The value depends on x + y alone, so a move along the diagonal changes nothing and that
        // direction cannot be determined.
        for (int x = 0; x < 300; ++x) stripes(x, y) = std::sin(0.2F * (x + y));
    }
    tic_image_aligner aligner;
    tnl_matrix_3x3 transform = tnl_matrix_3x3::Identity();
    aligner.set_image(pixels, pixels.bounds());
    // Besides the stripes these are a blank template, one of 3 by 3 pixels, one as large as the
    // image, and one that lies outside it.
    const std::pair<tic_float_image, Rect> templates[] = {{stripes, kBox},
                                                          {tic_float_image(300, 240), kBox},
                                                          {pixels, {9, 9, 12, 12}},
                                                          {pixels, pixels.bounds()},
                                                          {pixels, {400, 0, 440, 40}}};
    for (const auto& [source, rect] : templates) {
        aligner.set_template(source, rect);
        EXPECT_FALSE(aligner.align(transform)) << rect;
    }
    aligner.set_template(pixels, kBox);
    // This start throws the template off the image, so there is no overlap to align. The good
    // start that follows shows that the failure leaves the aligner usable.
    tnl_matrix_3x3 astray = translation(900, 0);
    EXPECT_FALSE(aligner.align(astray));
    EXPECT_TRUE(aligner.align(transform));
    // Template and image are the same pixels at the same place, so the error is exactly 0 and not
    // just small.
    EXPECT_EQ(aligner.get_error_rms(), 0);
    // The first rectangle is a column wider than the template, 161 against 160. The second has the
    // right size but ends at 320, beyond the mask's 300 columns.
    for (const Rect& bad : {Rect(60, 48, 221, 180), Rect(160, 48, 320, 180)}) {
        aligner.set_mask(maskLevels()[0], bad);
        EXPECT_FALSE(aligner.align(transform));
    }
    // The failed runs must leave the caller's transform as it was, and the one success has nothing
    // to correct, so the comparison can be exact.
    EXPECT_EQ(transform, tnl_matrix_3x3::Identity());
}

}  // namespace
