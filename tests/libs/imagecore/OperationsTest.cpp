/*
 * Checks the image operations on whole images: warps, pyramids, filters, conversions,
 * deinterlacing, crops, tone tables and accumulators. Warps, pyramids and filters run on a
 * photograph and are compared with matrices that askPython returns for the same input, within a
 * tolerance that reflects the rounding of the pixel type. The other tests use a few hand-made
 * pixels whose results can be worked out on paper. Several tests fill an output with a marker
 * value first, so that a pixel wrongly written or wrongly left alone shows up. RecordedFailures
 * collects the text of failed checks where a call reports bad input and carries on.
 */
#include <random>

#include "libs/imagecore/ops/tic_accumulators.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/ops/tic_filter.h"
#include "libs/imagecore/ops/tic_tone.h"
#include "libs/imagecore/pyramid/tic_decimate.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/imagecore/pyramid/tic_scale_pyramid.h"
#include "libs/imagecore/warp/tic_warp.h"
#include "tests/libs/imagecore/Fixtures.h"

namespace {

TEST(Warps, EqualSciPyAndRefuseBadArguments) {
    const tic_float_image image = tic_to_float(smallPhotograph());
    // The order matters: maps[i] goes to warps[i], so each function gets a map that its model can
    // represent. The last map has a bottom row other than 0, 0, 1, which makes it truly
    // projective.
    const std::vector<tnl_matrix> maps = {
        translation(3.3, -2.6), similarity(-11, 1, {50.1, 40.2}),
        tnl_matrix_3x3{{0.93, 0.12, -4.31}, {-0.08, 1.07, 3.71}, {0, 0, 1}},
        tnl_matrix_3x3{{0.93, 0.12, -4.31}, {-0.08, 1.07, 3.71}, {7e-4, -9e-4, 1}}};
    const auto expected = askPython("warps", {matrixOf(image), maps[0], maps[1], maps[2], maps[3]});
    tic_warp_function<tic_float_image>* const warps[] = {
        tic_warp_translation_32f_C1, tic_warp_rotation_32f_C1, tic_warp_affine_32f_C1,
        tic_warp_projective_32f_C1};
    // Rect holds two corners, so this one is 94 wide and 77 high. The matrix block below takes the
    // row first, hence block(3, 5, 77, 94).
    const Rect target(5, 3, 99, 80);
    tic_float_image result(image.width(), image.height());
    for (int i = 0; i < 4; ++i) {
        // The marker -1 lies outside the range of the picture, so the five columns left of the
        // target reveal a warp that writes outside its rectangle.
        result.fill(-1);
        warps[i](image, image.bounds(), result, target, tic_motion_model_projective(maps[i]),
                 tic_linear);
        EXPECT_LT(difference(matrixOf(result.view(target)), expected.at(i).block(3, 5, 77, 94)),
                  1e-4)
            << i;
        EXPECT_THAT(elements(result.view(0, 0, 5, 83)), Each(-1));
    }

    // The second row of the upper 2 by 2 part is twice the first, so its determinant is 1 * 4 - 2
    // * 2 = 0 and the map has no inverse to sample through.
    const tic_motion_model_affine identity,
        singular(tnl_matrix_3x3{{1, 2, 0}, {2, 4, 0}, {0, 0, 1}});
    const auto refused = ThrowsMessage<tic_ipp_exception>(StartsWith("error : "));
    result.fill(-1);
    // One rectangle is a column wider than the 101 pixels of the image, one starts left of it and
    // one has no width. Each is tried as source and as target, since both have to be checked.
    for (const Rect& bad : {Rect(0, 0, 102, 9), Rect(-1, 0, 9, 9), Rect(4, 4, 4, 9)}) {
        EXPECT_THAT([&] { warps[2](image, bad, result, target, identity, tic_linear); }, refused);
        EXPECT_THAT([&] { warps[2](image, target, result, bad, identity, tic_linear); }, refused);
    }
    EXPECT_THAT([&] { warps[2](image, target, result, target, identity, 3); }, refused);
    EXPECT_THAT([&] { warps[2](image, target, result, target, singular, tic_cubic); }, refused);
    // The result was refilled after the good warps, so this shows that a refusal comes before the
    // first pixel is written.
    EXPECT_THAT(elements(result), Each(-1));
}

TEST(Pyramids, EqualNumPyInEveryPixelType) {
    const tic_grey_image image = smallPhotograph();
    const auto expected = askPython("pyramid", {matrixOf(image)});
    tic_colour_image colours;
    // The photograph is the green channel between two blank ones, so green must come out exactly
    // as in the grey pyramid, and a mix-up of channels would show.
    tic_merge_channels(tic_grey_image(101, 83), image, tic_grey_image(101, 83), colours);
    const auto grey = tic_make_dyadic_pyramid(image, 4);
    // The last argument is the finest level that is kept. With 1, index 0 holds level 1, which is
    // why the colour and 16-bit pyramids are read at level - 1 below.
    const auto colour = tic_make_dyadic_pyramid(colours, 4, 1);
    const auto floats = tic_make_dyadic_pyramid(tic_convert_to_float(image), 4);
    const auto shorts = tic_make_dyadic_pyramid_16u(image.cast<std::uint16_t>(), 4, 1);
    for (int level = 1; level < 4; ++level) {
        tic_grey_image red, green, blue;
        tic_split_channels(colour[level - 1], red, green, blue);
        EXPECT_TRUE(green.has_same_pixels(grey[level]));
        EXPECT_LE(difference(matrixOf(grey[level]), expected.at(level)), 1);
        EXPECT_LT(difference(matrixOf(floats[level]), expected.at(level)), 1e-3);
        // A bound of 0.501 allows one rounding to the nearest integer and no more, even at level
        // 3, so rounding errors must not add up from level to level. The 8-bit levels are allowed
        // a whole grey level.
        EXPECT_LT(difference(matrixOf(shorts[level - 1]), expected.at(level)), 0.501);
    }
}

TEST(Pyramids, ReuseShareAndCopyTheirLevels) {
    const tic_grey_image image = smallPhotograph();
    tic_grey_pyramid pyramid = tic_make_dyadic_pyramid(image, 4), copy;
    // The sub-pyramid starts at level 2, where 101 by 83 has been halved twice, rounding up: 51 by
    // 42, then 26 by 21.
    const tic_grey_pyramid shared = pyramid.sub_pyramid(3, 2);
    pyramid.copy_to(copy);
    // Rebuilding from a blank image reuses the buffers, so the sub-pyramid turns to zeros with its
    // parent, while the copy made before keeps the photograph.
    tic_build_dyadic_pyramid(tic_grey_image(101, 83), 4, 0, pyramid);
    EXPECT_THAT(elements(shared[0]), AllOf(SizeIs(26 * 21), Each(0)));
    tic_grey_image decimated;
    tic_decimate(image, 2, decimated);
    EXPECT_TRUE(decimated.has_same_pixels(copy[2]));

    RecordedFailures failures;
    // Two levels are asked of a pyramid that has four. The check is recorded, yet all four levels
    // are built: 5 by 3 becomes 3 by 2, then 2 by 1, then 1 by 1.
    tic_build_dyadic_pyramid(image.view(0, 0, 5, 3), 2, 0, pyramid);
    EXPECT_EQ(pyramid[1].ipp_size(), tic_ipp_size(3, 2));
    EXPECT_EQ(pyramid[3].ipp_size(), tic_ipp_size(1, 1));
    // An unhandled pixel type is reported and leaves the output as it was, still 26 wide from the
    // decimation above.
    tic_decimate(tic_ushort_image(8, 8), 1, decimated);
    EXPECT_EQ(decimated.width(), 26);
    // An absurd number of halvings has to end at one pixel, without a recorded failure and without
    // looping on for long.
    tic_decimate(image, 1 << 30, decimated);
    EXPECT_EQ(decimated.ipp_size(), tic_ipp_size(1, 1));
    EXPECT_THAT(failures.expressions,
                ElementsAre("pyr.is_empty() || (n_levels-finest_level) == pyr.n_levels()",
                            "!\"Unhandled image type\""));

    // The sizes fit two octaves of three steps: 2 * 3 + 1 = 7 levels, and level 1 is smaller by
    // the cube root of 2, 79.4 by 39.7, rounded up to 80 by 40.
    tic_scale_pyramid scales(100, 50, 2, 3), other;
    scales.copy_to(other);
    // Filling the coarsest level after copy_to shows that the copy owns separate pixels.
    scales[6].fill(1);
    EXPECT_EQ(other.n_levels(), 7);
    EXPECT_EQ(other[1].ipp_size(), tic_ipp_size(80, 40));
    EXPECT_THAT(elements(other[6]), Each(0));
}

TEST(Filters, EqualSciPyAndClearTheBordersOfUsedOutputs) {
    const tic_grey_image image = smallPhotograph();
    const tic_float_image floats = tic_convert_to_float(image);
    const auto expected = askPython("filters", {matrixOf(image)});
    std::vector<tic_short_image> s(8);
    std::vector<tic_float_image> f(8);
    // The outputs start out full of 7. The comparisons cover the border too, so a filter that
    // skips the border without clearing it fails.
    for (auto& used : s) (used = tic_short_image(101, 83)).fill(7);
    for (auto& used : f) (used = tic_float_image(101, 83)).fill(7);
    tic_grey_image smooth = image.clone();
    // Source and destination are the same image, so the smoothing must not read pixels that it has
    // already replaced.
    tic_gauss5x5_8u(smooth, smooth);
    tic_gauss5x5_32f(floats, f[0]);
    image.sobel(s[1], s[2]);
    floats.sobel(f[1], f[2]);
    image.sobel_second(s[3], s[4], s[5]);
    // Slots follow the order of the Python results: 0 smoothed, 1 and 2 first derivatives, 3 to 5
    // second derivatives, 6 magnitude and 7 orientation.
    s[1].magnitude_orientation(s[2], s[6], s[7]);
    f[1].magnitude_orientation(f[2], f[6], f[7]);

    EXPECT_LE(difference(matrixOf(smooth), expected.at(0)), 0.5);
    for (int i = 1; i < 7; ++i) EXPECT_LT(difference(matrixOf(s[i]), expected.at(i)), 0.501) << i;
    // The short orientation is a fixed-point number with 1024 steps to the unit of the
    // floating-point one.
    EXPECT_LT(difference(matrixOf(s[7]), expected.at(7) * 1024), 0.501);
    for (int i : {0, 1, 2, 6}) EXPECT_LT(difference(matrixOf(f[i]), expected.at(i)), 1e-4) << i;
    EXPECT_LT(difference(matrixOf(f[7]), expected.at(7)), 1e-6);

    // The rows are 5 3 and 9 4. Along x this gives 3 - 5 = -2 and 4 - 9 = -5, along y 9 - 5 = 4
    // and 4 - 3 = 1. The last column or row has no neighbour and becomes 0.
    imageOf(2, {5, 3, 9, 4}).forward_differences(s[0], s[1]);
    EXPECT_THAT(elements(s[0]), ElementsAre(-2, 0, -5, 0));
    EXPECT_THAT(elements(s[1]), ElementsAre(4, 1, 0, 0));
    // Four columns cannot hold a five-pixel window, so the whole output counts as border and is
    // cleared.
    tic_gauss5x5_8u(image.view(0, 0, 4, 9), smooth);
    EXPECT_THAT(elements(smooth), Each(0));
}

TEST(Conversions, RoundAndSaturateAsStated) {
    const auto floats = imageOf<float>(5, {-1, 0.5, 1.5, 0.25, 3});
    tic_grey_image bytes;
    // This conversion cuts off the fraction: 0.5 * 255 = 127.5 gives 127. The call to to_uchar
    // below rounds the same value to 128. Both clamp to 0 and 255.
    floats.float_to_uchar(bytes);
    EXPECT_THAT(elements(bytes), ElementsAre(0, 127, 255, 63, 255));
    // The range of the image, -1 to 3, is stretched over the bytes: 0.5 lies at 1.5 / 4 of it, and
    // 0.375 * 255 = 95.6 is cut to 95.
    floats.float_to_uchar_auto(bytes);
    EXPECT_THAT(elements(bytes), ElementsAre(0, 95, 159, 79, 255));
    floats.to_uchar(bytes);
    EXPECT_THAT(elements(bytes), ElementsAre(0, 128, 255, 64, 255));
    // A constant image has a range of zero, which must not be divided by. The result is black.
    imageOf<float>(2, {4, 4}).float_to_uchar_auto(bytes);
    EXPECT_THAT(elements(bytes), Each(0));
    EXPECT_THAT(elements(tic_float_to_ushort(imageOf<float>(3, {-3, 1.6, 1e12}))),
                ElementsAre(0, 2, 65535));
    // The weights are those of luma: pure red gives 0.299 * 255 = 76 and pure blue 0.114 * 255 =
    // 29.
    EXPECT_THAT(elements(tic_to_uchar1(imageOf<std::uint8_t, 3>(2, {255, 0, 0, 0, 0, 255}))),
                ElementsAre(76, 29));

    const auto image = imageOf(3, {0, 1, 2, 3, 255, 51, 6, 7, 8});
    image.subsample(2, bytes);
    EXPECT_THAT(elements(bytes), ElementsAre(0, 2, 6, 8));
    tic_float_image cut;
    Rect rect;
    // The right edge 4 passes the width of 3, so the crop is refused and not clipped. The next one
    // fits, scales 255 and 51 to 1.0 and 0.2, and reports its rectangle in the coordinates of the
    // cut.
    EXPECT_FALSE(tic_crop_to_float(image, {1, 1, 4, 2}, cut, rect));
    ASSERT_TRUE(tic_crop_to_float(image, {1, 1, 3, 2}, cut, rect));
    EXPECT_THAT(elements(cut), Pointwise(DoubleNear(1e-6), {1.0, 0.2}));
    EXPECT_EQ(rect, Rect(0, 0, 2, 1));
}

TEST(Deinterlacing, TheCopyHoldsNothingOfTheOtherField) {
    auto frame = imageOf(1, {0, 200, 10, 210, 21, 220, 30, 230, 40, 240});
    tic_grey_image field;
    // The even rows 0, 10, 21, 30, 40 stay and the odd ones become rounded means: between 10 and
    // 21 lies 15.5, stored as 16. The last row has no even row below it and repeats 40.
    tic_deinterlace(frame, true, field);
    EXPECT_THAT(elements(field), ElementsAre(0, 5, 10, 16, 21, 26, 30, 35, 40, 40));
    tic_deinterlace(frame, false, field);
    EXPECT_THAT(elements(field), ElementsAre(200, 200, 205, 210, 215, 220, 225, 230, 235, 240));
    // Of three rows, only the middle one belongs to the odd field, so it has to fill the whole
    // copy.
    tic_deinterlace(frame.view(0, 0, 1, 3), false, field);
    EXPECT_THAT(elements(field), Each(200));
    // The member works in place and differs from the copy at the end: rows 7 and 9 keep the 230
    // and 240 of the other field.
    frame.deinterlace(true);
    EXPECT_THAT(elements(frame), ElementsAre(0, 5, 10, 16, 21, 26, 30, 230, 40, 240));
}

TEST(Deinterlacing, IsForFramesWhoseFieldsHaveMovedApart) {
    const tic_grey_image scene = greyPhotograph("graf1.png");
    // The odd rows come from a picture that is `right` and `down` pixels away.
    const auto showsTwoFields = [&](int right, int down, int stripes, int noise) {
        // The generator restarts with the same seed at every call, so a failing combination can be
        // repeated by itself.
        std::minstd_rand random(1);
        tic_grey_image frame(640, 480);
        for (int y = 0; y < frame.height(); ++y) {
            const int dx = y % 2 * right, dy = y % 2 * down;
            for (int x = 0; x < frame.width(); ++x) {
                // The stripes belong to the scene and move with it. In a frame at rest they
                // brighten every other row, which looks much like combing and must not be taken
                // for it. The offset of 80 keeps shifted reads inside the picture.
                const int light = scene(80 + x + dx, 80 + y + dy) + (y + dy) % 2 * stripes;
                frame(x, y) = std::clamp<int>(light + random() % (noise + 1), 0, 255);
            }
        }
        return tic_shows_two_fields(frame);
    };
    for (const auto& [stripes, noise] : {std::pair(0, 0), {60, 0}, {0, 30}}) {
        EXPECT_FALSE(showsTwoFields(0, 0, stripes, noise));
        for (const auto& [right, down] : {std::pair(1, 0), {0, 1}, {-1, -2}, {4, 1}, {15, 0}}) {
            EXPECT_TRUE(showsTwoFields(right, down, stripes, noise))
                << right << ' ' << down << ' ' << stripes << ' ' << noise;
        }
    }
    // Five by five pixels are too few to judge, and the answer is then no.
    EXPECT_FALSE(tic_shows_two_fields(scene.view(0, 0, 5, 5)));
}

TEST(Deinterlacing, IsNoticedWhereverAVideoBeginsToNeedIt) {
    const tic_grey_image scene = greyPhotograph("graf1.png").view(0, 0, 640, 480);
    tic_grey_image combed = scene.clone();
    // Odd rows are taken from six pixels further right. Copying 600 pixels ends at column 606,
    // inside the row of 640; the last 40 columns stay uncombed.
    for (int y = 1; y < 480; y += 2) std::copy_n(scene.row(y) + 6, 600, combed.row(y));
    tic_interlace_detector detector;
    // A long stretch of plain video comes first, since it must neither raise a false alarm nor
    // outweigh the combed frames that follow.
    for (int i = 0; i < 100; ++i) ASSERT_FALSE(detector.add(scene));
    int unnoticed = 0;
    while (unnoticed < 8 && !detector.add(combed)) ++unnoticed;
    EXPECT_LT(unnoticed, 8);
    // Once combing was noticed, a plain frame does not take the decision back.
    EXPECT_TRUE(detector.add(scene));
}

TEST(Crops, StayInsideBothImages) {
    const auto image = imageOf(3, {1, 2, 3, 4, 5, 6});
    EXPECT_THAT(elements(tic_crop(image, 1, 0, 2, 2)), ElementsAre(2, 3, 5, 6));
    RecordedFailures failures;
    // Both the width and the height are exceeded, 2 + 2 > 3 and 1 + 2 > 2, and both are recorded.
    // The negative start adds the third failure. An empty image comes back either way.
    EXPECT_TRUE(tic_crop(image, 2, 1, 2, 2).empty());
    EXPECT_TRUE(tic_crop(image, -1, 0, 2, 2).empty());
    EXPECT_THAT(failures.expressions,
                ElementsAre("src_x0+w <= src.width()", "src_y0+h <= src.height()", _));

    tic_grey_image target(4, 2);
    // Clipping moves both rectangles together. Two columns are lost on the left of the source and
    // one row at the top of the target, so 4 5 from the second row lands at (2, 0).
    tic_copy_rect_clipped(image, -2, 0, 9, 2, target, 0, -1);
    tic_copy_rect_clipped(image, 3, 0, 5, 5, target, 0, 0);
    // A negative size extends the rectangle backwards from its corner: it covers source pixel (2,
    // 0), the 3, and target pixel (0, 1). The call before it starts at the right edge and copies
    // nothing.
    tic_copy_rect_clipped(image, 3, 1, -1, -1, target, 1, 2);
    EXPECT_THAT(elements(target), ElementsAre(0, 0, 4, 5, 3, 0, 0, 0));
}

TEST(MaskedRuns, BecomeRampsAlongRowsAndColumns) {
    tic_grey_image image(24, 13), mask(24, 13);
    image.view(15, 0, 9, 13).fill(80);
    image.view(10, 6, 3, 1).fill(255);
    mask.view(10, 6, 3, 1).fill(1);
    RecordedFailures failures;
    // The rectangle is one column wider than the image, which is recorded as a failure.
    tic_fill_masked_runs(image, mask, 0, {0, 0, 25, 13});
    EXPECT_THAT(failures.expressions, SizeIs(1));
    tic_fill_masked_runs(image, mask, 0, image.bounds());
    // The run is widened by two pixels at both ends, so the row ramp climbs from 0 at x = 7 to 80
    // at x = 15 in tens. Masked pixels are averaged with their column ramp, here 0: (30 + 0) / 2 =
    // 15. The widened ends have no column run and keep 10, 20, 60 and 70.
    EXPECT_THAT(elements(image.view(7, 6, 9, 1)), ElementsAre(0, 10, 20, 15, 20, 25, 60, 70, 80));
}

TEST(Tones, TablesStretchAndApplyInsideTheirRectangle) {
    EXPECT_THAT((std::array{tic_gain_offset_lut(2, 0)[128], tic_gain_offset_lut(1, -10)[10],
                            tic_gain_offset_lut(1, -10)[11]}),
                ElementsAre(255, 0, 1));
    tic_histogram histogram(256);
    // An empty histogram offers no levels to stretch, and the table leaves 51 as it is.
    EXPECT_EQ(tic_auto_levels_lut(0.01F, 0.995F, 0.5F, histogram)[51], 51);
    histogram[2] = histogram[200] = 5000;  // an extreme level and the peak
    std::fill(&histogram[50], &histogram[151], 10);
    // The two tall bins are left out, so the stretch runs from 50 to 150: level 75 lies a quarter
    // of the way, and 0.25 * 255 = 63.75 is cut to 63.
    const tic_lut linear = tic_auto_levels_lut(0, 0.999F, 0.5F, histogram);
    EXPECT_THAT((std::array{linear[50], linear[75], linear[150], linear[151]}),
                ElementsAre(0, 63, 255, 255));
    // The third argument is where the middle of the range should land. Since 0.5 to the power 0.5
    // is 0.7071, level 75 gives 0.25 to the power 0.5, or 127. A target of 0.01 would need a power
    // above 6, but the result 31 shows a limit of 1.5.
    EXPECT_EQ(tic_auto_levels_lut(0, 0.999F, 0.7071F, histogram)[75], 127);
    EXPECT_EQ(tic_auto_levels_lut(0, 0.999F, 0.01F, histogram)[75], 31);
    // Equal quantiles meet near level 100 and would leave no range to divide by. Level 96 still
    // gives a quarter of the output, so the range is widened around them.
    EXPECT_EQ(tic_auto_levels_lut(0.5F, 0.5F, 0.5F, histogram)[96], 63);
    tic_histogram night(256);
    std::fill(&night[1], &night[30], 10);
    // The peak at 10 barely rises above its neighbours. If dark levels were dropped here as level
    // 2 was above, level 3 would become 0.
    night[10] = 11;
    EXPECT_GT(tic_auto_levels_lut(0.01F, 0.995F, 0.5F, night)[3], 0) << "no border";

    auto image = imageOf<std::uint8_t, 3>(2, {1, 2, 3, 4, 5, 6});
    // One table per channel, applied in place to the second pixel alone: 4 falls below the stretch
    // and gives 0, 5 is doubled to 10 and 6 becomes 7.
    tic_apply_luts_8u_C3({linear, tic_gain_offset_lut(2, 0), tic_gain_offset_lut(1, 1)}, image,
                         image, {1, 0, 2, 1});
    EXPECT_THAT(elements(image), ElementsAre(1, 2, 3, 0, 10, 7));
    EXPECT_EQ(tic_histogram_8u_C3(image, image.bounds())[1][10], 1);
    EXPECT_THROW(tic_histogram_8u_C3(image, {0, 0, 3, 1}), tic_exception);
    tic_grey_image bytes(1, 1);
    // A table made for 256 levels cannot serve 16-bit pixels and is refused.
    EXPECT_THROW(tic_apply_lut_16u_to_8u(linear, tic_ushort_image(1, 1), bytes, bytes.bounds()),
                 tic_exception);
}

TEST(Accumulators, FindBordersThatTakeLessThanAQuarter) {
    // The edges found are the first and last bright column and row, so 80 becomes 79. A left
    // border of 30 columns is too wide to be one and gives 0. In the last case the bright part
    // ends at column 75, a full quarter short, and the right edge becomes the width, 100.
    const std::pair<Rect, Rect> cases[] = {{{0, 0, 100, 40}, {0, 0, 99, 39}},
                                           {{10, 3, 80, 36}, {10, 3, 79, 35}},
                                           {{30, 0, 100, 40}, {0, 0, 99, 39}},
                                           {{0, 0, 76, 40}, {0, 0, 100, 39}}};
    for (const auto& [bright, expected] : cases) {
        tic_max_accumulator accumulator;
        tic_grey_image frame(100, 40);
        frame.view(bright).fill(32);
        accumulator.add(frame);
        // A black frame afterwards must not shrink the area, because the accumulator keeps the
        // maximum of each pixel.
        accumulator.add(tic_grey_image(100, 40));
        EXPECT_EQ(accumulator.active_area(), expected);
        EXPECT_THROW(accumulator.add(tic_grey_image(101, 40)), tic_exception);
    }
}

TEST(Accumulators, MaskWhatStandsOutInThreeFramesOfFour) {
    tic_overlay_accumulator accumulator;
    tic_grey_image mask, expected(60, 30);
    for (int n = 0; n < 20; ++n) {
        // No mask is given before 20 frames have been added.
        EXPECT_FALSE(accumulator.mask(mask));
        tic_grey_image frame(60, 30);
        // Bright in 15 of 20 frames is exactly three quarters and is masked; the 14 of the next
        // point are too few.
        frame(15, 15) = n < 15 ? 200 : 0;
        frame(40, 15) = n < 14 ? 200 : 0;
        frame(2, 15) = 200;  // in the margin
        accumulator.add(frame);
    }
    ASSERT_TRUE(accumulator.mask(mask));
    expected.fill(255);
    // The mask is 0 where something stands out, and it reaches five pixels around the point: 15 -
    // 5 = 10, over 11 columns and rows.
    expected.view(10, 10, 11, 11).fill(0);
    EXPECT_TRUE(mask.has_same_pixels(expected));
}

}  // namespace
