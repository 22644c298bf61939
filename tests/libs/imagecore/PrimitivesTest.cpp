/*
 * Checks the low-level pixel primitives, which take raw pointers, row steps in bytes and a region
 * size, and return a status. The helpers unary and inPlace allocate the destination, work out the
 * steps, expect status 0 and hand back the pixels for comparison. Images are a few pixels large,
 * so that the expected values can be followed by hand. They pin down what is easily mistaken in
 * such calls: operand order, rounding, saturation, and which pixels around a region are read or
 * written.
 */
#include "libs/imagecore/primitives/tic_ipp_entries.h"
#include "tests/libs/imagecore/Fixtures.h"

namespace {

using Floats = std::vector<float>;
constexpr tic_ipp_size kSquare(2, 2);

/// What a primitive makes of `src`, which has `size` pixels in rows without gaps.
template <class To, class From>
std::vector<To> unary(const auto& primitive, const std::vector<From>& src, tic_ipp_size size,
                      int count, auto... more) {
    // The count is the number of elements in the whole destination, not in a row. Dividing by the
    // height gives the step, so three channels of one pixel are passed as 3.
    std::vector<To> dst(count);
    EXPECT_EQ(primitive(src.data(), sizeof(From) * src.size() / size.height, dst.data(),
                        sizeof(To) * count / size.height, size, more...),
              0);
    return dst;
}

// Source and destination are both 2 by 2 with one channel, and the steps rely on it. The
// destination is taken by value, so the caller's pixels can be used again.
template <class T>
std::vector<T> inPlace(const auto& primitive, const std::vector<T>& src, std::vector<T> dst,
                       auto... more) {
    EXPECT_EQ(primitive(src.data(), 2 * sizeof(T), dst.data(), 2 * sizeof(T), kSquare, more...), 0);
    return dst;
}

TEST(Primitives, RefuseWithAStatusThatTheCheckThrows) {
    Bytes pixels(4, 9);
    EXPECT_EQ(tic_ipp_set_8u_C1R(1, nullptr, 2, kSquare), tic_ipp_null_pointer);
    EXPECT_EQ(tic_ipp_set_8u_C3R(nullptr, pixels.data(), 3, {1, 1}), tic_ipp_null_pointer);
    EXPECT_EQ(tic_ipp_set_8u_C1R(1, pixels.data(), 2, {0, 2}), tic_ipp_bad_size);
    // A step of one byte is shorter than a row of two pixels, so rows would overlap.
    EXPECT_EQ(tic_ipp_set_8u_C1R(1, pixels.data(), 1, kSquare), tic_ipp_bad_step);
    // The region fills a corner without any neighbours, which the colour interpolation needs. The
    // accepted call further down leaves at least two pixels on all sides.
    EXPECT_EQ(
        tic_ipp_cfa_to_rgb_8u_C1C3R(pixels.data(), {0, 0, 1, 1}, kSquare, 2, &pixels[1], 3, 0),
        tic_ipp_bad_size);
    EXPECT_THAT(pixels, Each(9));
    // A positive status is handed back, while an error status is thrown with its message.
    EXPECT_EQ(tic_ipp_check(3), 3);
    EXPECT_THAT([] { tic_ipp_check(tic_ipp_bad_size); },
                ThrowsMessage<tic_ipp_exception>(StrEq("error : Invalid size")));
    // The corners (2, 3) and (10, 7) become an origin with width 8 and height 4.
    EXPECT_EQ(tic_ipp_rect_of({2, 3, 10, 7}), (tic_ipp_rect{2, 3, 8, 4}));
}

TEST(Primitives, RearrangePixels) {
    const Bytes grey{1, 2, 3, 4}, colour{10, 20, 30};
    // Entry i names the source channel for destination channel i. Entry 3 points past the three
    // channels of a colour pixel and so selects the constant 7.
    const int reversed[] = {2, 1, 0, 3};
    EXPECT_THAT(unary<std::uint8_t>(tic_ipp_mirror_8u_C1R, grey, kSquare, 4, 0),
                ElementsAre(3, 4, 1, 2));
    EXPECT_THAT(unary<std::uint8_t>(tic_ipp_swap_channels_8u_C3C4R, colour, {1, 1}, 4, reversed, 7),
                ElementsAre(30, 20, 10, 7));
    EXPECT_THAT(unary<std::uint8_t>(tic_ipp_swap_channels_8u_C4C3R, grey, {1, 1}, 3, reversed),
                ElementsAre(3, 2, 1));
    EXPECT_THAT(unary<float>(tic_ipp_copy_subpix_8u32f_C1R, grey, kSquare, 4, 0.0F, 0.0F),
                ElementsAre(1, 2, 3, 4));
    // A quarter of a pixel mixes 0.75 * 0 + 0.25 * 4 = 1. The second result also reads the 8
    // beyond the region, so the source must have one more column than the size says.
    EXPECT_THAT(unary<float>(tic_ipp_copy_subpix_8u32f_C1R, Bytes{0, 4, 8}, {2, 1}, 2, 0.25F, 0.0F),
                ElementsAre(1, 5));
    // Any mask value other than 0 copies the pixel; the others keep their 9.
    EXPECT_THAT(inPlace(tic_ipp_copy_8u_C1MR, grey, {9, 9, 9, 9}, Bytes{0, 1, 255, 0}.data(), 2),
                ElementsAre(9, 2, 3, 9));

    Bytes out(6);
    // The source row 1 2 is placed one row down and one column in, and the rest is filled with 8.
    tic_ipp_copy_const_border_8u_C1R(grey.data(), 2, {2, 1}, out.data(), 3, {3, 2}, 1, 1, 8);
    EXPECT_THAT(out, ElementsAre(8, 8, 8, 8, 1, 2));
    tic_ipp_image_ramp_8u_C1R(out.data(), 3, {3, 2}, 5, 2, 0);
    // The size covers the first row only, so the second keeps the ramp 5 7 9 and shows which way
    // it ran.
    tic_ipp_mirror_8u_C1IR(out.data(), 3, {3, 1}, 1);
    EXPECT_THAT(out, ElementsAre(9, 7, 5, 5, 7, 9));
    tic_ipp_set_8u_C3R(colour.data(), out.data(), 3, {1, 2});
    EXPECT_THAT(out, ElementsAre(10, 20, 30, 10, 20, 30));
}

TEST(Primitives, ConvertColoursAndTypes) {
    // The fraction is dropped, too large a value saturates, and NaN becomes 0.
    EXPECT_THAT(
        unary<std::uint8_t>(tic_ipp_convert_32f8u_C1R, Floats{-2, 1.9F, 1e20F, NAN}, kSquare, 4),
        ElementsAre(0, 1, 255, 0));
    // The range -1 to 1 is mapped to the bytes: (0.6 + 1) / 2 * 255 = 204. Values outside it are
    // clamped.
    EXPECT_THAT(
        unary<std::uint8_t>(tic_ipp_scale_32f8u_C3R, Floats{-1, 0.6F, 3}, {1, 1}, 3, -1.0F, 1.0F),
        ElementsAre(0, 204, 255));
    EXPECT_THAT(unary<std::uint8_t>(tic_ipp_rgb_to_gray_8u_AC4C1R, Bytes{255, 0, 0, 99}, {1, 1}, 1),
                ElementsAre(76));
    // Hue is scaled to a byte: green lies at 120 of 360 degrees, a third of 255, which is 85.
    EXPECT_THAT(unary<std::uint8_t>(tic_ipp_rgb_to_hsv_8u_C3R, Bytes{0, 200, 0}, {1, 1}, 3),
                ElementsAre(85, 255, 200));

    Bytes rgb{200, 100, 50}, yuv(3);
    std::uint8_t* const planes[] = {&yuv[0], &yuv[1], &yuv[2]};
    tic_ipp_rgb_to_yuv_8u_C3P3R(rgb.data(), 3, planes, 1, {1, 1});
    // Y is 0.299 * 200 + 0.587 * 100 + 0.114 * 50 = 124. U and V are offset by 128: blue is darker
    // than Y, so U falls below it, and red is brighter, so V rises above.
    EXPECT_THAT(yuv, ElementsAre(124, 92, 195));
    Bytes back(3);
    tic_ipp_yuv_to_rgb_8u_P3C3R(planes, 1, back.data(), 3, {1, 1});
    EXPECT_THAT(back, Pointwise(DoubleNear(1), rgb));

    // Each row is the 2 by 2 tile of one grid, as indices into rgb, with the upper two pixels
    // first.
    const int channelAt[4][4] = {{2, 1, 1, 0}, {0, 1, 1, 2}, {1, 2, 0, 1}, {1, 0, 2, 1}};
    for (int grid = 0; grid < 4; ++grid) {
        Bytes mosaic(36);
        // The tile index is made of row parity and column parity. Pixel 13 is row 2, column 1,
        // which gives entry 1. The mosaic shows one flat colour, so interpolation has to return it
        // exactly at any position.
        for (int i = 0; i < 36; ++i) mosaic[i] = rgb[channelAt[grid][i / 6 % 2 * 2 + i % 2]];
        tic_ipp_cfa_to_rgb_8u_C1C3R(mosaic.data(), {3, 2, 1, 1}, {6, 6}, 6, back.data(), 3, grid);
        EXPECT_EQ(back, rgb) << grid;
    }
}

TEST(Primitives, ArithmeticTakesTheFirstSourceFromTheSecond) {
    const Bytes bytes{1, 2, 200, 9};
    const Floats floats{1, 2, 4, 8};
    // The destination is the minuend: 5 - 1 = 4, while 5 - 200 stops at 0.
    EXPECT_THAT(inPlace(tic_ipp_sub_8u_C1IRSfs, bytes, {5, 5, 5, 9}, 0), ElementsAre(4, 3, 0, 0));
    // The scale factor divides by a power of two, so -1 doubles: (200 - 9) * 2 saturates at 255.
    EXPECT_THAT(inPlace(tic_ipp_sub_8u_C1IRSfs, bytes, {5, 5, 5, 200}, -1),
                ElementsAre(8, 6, 0, 255));
    // Halves go to the even number: 3 / 2 = 1.5 gives 2, and so does 5 / 2 = 2.5. The sum 450 is
    // halved before it is saturated.
    EXPECT_THAT(inPlace(tic_ipp_add_8u_C1IRSfs, bytes, {2, 3, 250, 1}, 1),
                ElementsAre(2, 2, 225, 5));
    EXPECT_THAT(inPlace(tic_ipp_div_32f_C1IR, floats, {8, 8, 8, 8}), ElementsAre(8, 4, 2, 1));
    EXPECT_THAT(inPlace(tic_ipp_add_square_32f_C1IR, floats, floats), ElementsAre(2, 6, 20, 72));

    Floats values = floats;
    tic_ipp_mul_c_32f_C1IR(4, values.data(), 8, kSquare);
    tic_ipp_add_c_32f_C1IR(-7, values.data(), 8, kSquare);
    // By now the values are -3, 1, 9, 25. The negative one must be raised to 0 before the square
    // root, which gives 0, 1, 3, 5; then the 5 passes the limit of 3 and becomes -1.
    tic_ipp_threshold_lt_32f_C1IR(values.data(), 8, kSquare, 0);
    tic_ipp_sqrt_32f_C1IR(values.data(), 8, kSquare);
    tic_ipp_threshold_gt_val_32f_C1IR(values.data(), 8, kSquare, 3, -1);
    // Division by zero returns an error and leaves the values as they were.
    EXPECT_LT(tic_ipp_div_c_32f_C1IR(0, values.data(), 8, kSquare), 0);
    EXPECT_THAT(values, ElementsAre(0, 1, 3, -1));
    tic_ipp_add_8u32f_C1IMR(bytes.data(), 2, Bytes{1, 0, 1, 0}.data(), 2, values.data(), 8,
                            kSquare);
    EXPECT_THAT(values, ElementsAre(1, 1, 203, -1));

    // The rows compare 1, 2 and 200 with 2, in the order less, less or equal, equal, greater or
    // equal, greater. A pixel that passes becomes 255.
    const Bytes expected[] = {{255, 0, 0}, {255, 255, 0}, {0, 255, 0}, {0, 255, 255}, {0, 0, 255}};
    Bytes result(3);
    for (int comparison = 0; comparison < 5; ++comparison) {
        tic_ipp_compare_c_8u_C1R(bytes.data(), 3, 2, result.data(), 3, {3, 1}, comparison);
        EXPECT_EQ(result, expected[comparison]);
    }
    // No byte exceeds 255, so nothing may pass, not even where the limit is the largest value of
    // its type.
    tic_ipp_compare_c_8u_C1R(Bytes{0, 255, 9}.data(), 3, 255, result.data(), 3, {3, 1},
                             tic_ipp_greater);
    EXPECT_THAT(result, Each(0));
}

TEST(Primitives, Measure) {
    const Bytes a{3, 4, 0, 0}, b{0, 8, 0, 6}, mask{1, 1, 0, 0};
    double results[5];
    tic_ipp_mean_8u_C1R(a.data(), 2, kSquare, &results[0]);
    tic_ipp_norm_l2_8u_C1R(a.data(), 2, kSquare, &results[1]);
    tic_ipp_norm_diff_l1_8u_C1R(a.data(), 2, b.data(), 2, kSquare, &results[2]);
    tic_ipp_norm_diff_l2_8u_C1MR(a.data(), 2, b.data(), 2, mask.data(), 2, kSquare, &results[3]);
    tic_ipp_norm_rel_l1_8u_C1R(a.data(), 2, b.data(), 2, kSquare, &results[4]);
    // The differences are 3, 4, 0 and 6, with sum 13. The mask keeps the first row, whose length
    // is 5. The relative norm divides by the sum of the second image, 14.
    EXPECT_THAT(results, Pointwise(DoubleNear(1e-12), {1.75, 5.0, 13.0, 5.0, 13 / 14.0}));

    std::uint8_t least = 9;
    int x = 9, y = 9, counts[2], levels[3];
    tic_ipp_min_indx_8u_C1R(a.data(), 2, kSquare, &least, &x, &y);
    // Zero occurs twice in the second row, and the first place in row order is reported.
    EXPECT_THAT((std::array<int, 3>{least, x, y}), ElementsAre(0, 0, 1));
    tic_ipp_histogram_even_8u_C1R(b.data(), 2, kSquare, counts, levels, 3, 0, 8);
    EXPECT_THAT(levels, ElementsAre(0, 4, 8));
    // Three levels bound two bins. The upper end is exclusive: 0 and 0 fall in the first bin, 6 in
    // the second, and 8 in neither.
    EXPECT_THAT(counts, ElementsAre(2, 1));
}

TEST(Primitives, FiltersReadAroundTheirRegionAndWriteOnlyInside) {
    Floats pixels{1, 2, 3, 4, 5, 6, 7, 8, 9}, out(2);
    // The pointer names the centre of the 3 by 3 image and the filter reads around it. The
    // vertical filter takes the left column minus the right, 16 - 24; the horizontal one takes the
    // bottom row minus the top, 32 - 8.
    tic_ipp_filter_sobel_vert_32f_C1R(&pixels[4], 12, &out[0], 4, {1, 1});
    tic_ipp_filter_sobel_horiz_32f_C1R(&pixels[4], 12, &out[1], 4, {1, 1});
    EXPECT_THAT(out, ElementsAre(-8, 24));
    // One operand is reversed, as convolution demands: 2 * 1 + 1 * 10 = 12. Correlation would give
    // 21. Three pixels and two weights leave two complete positions.
    tic_ipp_conv_valid_32f_C1R(Floats{1, 10}.data(), 8, {2, 1}, pixels.data(), 12, {3, 1},
                               out.data(), 8);
    EXPECT_THAT(out, ElementsAre(12, 23));
    tic_ipp_dilate3x3_32f_C1IR(&pixels[4], 12, {1, 1});
    EXPECT_THAT(pixels, ElementsAre(1, 2, 3, 4, 9, 6, 7, 8, 9));

    Floats larger(36), smaller(4);
    // A flat image must stay flat up to its edges, so the weights have to sum to one at the border
    // too. Three pixels become six on the way up and two on the way down.
    tic_ipp_pyr_up_gauss5x5_32f_C1R(Floats(9, 5).data(), 12, larger.data(), 24, {3, 3});
    tic_ipp_pyr_down_gauss5x5_32f_C1R(larger.data(), 24, smaller.data(), 8, {3, 3});
    EXPECT_THAT(larger, Each(5));
    EXPECT_THAT(smaller, Each(5));
}

TEST(Primitives, ResampleFromTheSourceRectangle) {
    const Floats src{1, 2, 3, 4, 5, 6};
    Floats dst(4);
    // The samples lie at -0.25, 0.25, 0.75 and 1.25 of the pair 5 6. The first stays 5 instead of
    // being mixed with the 4 beside it, because nothing outside the source rectangle is used.
    tic_ipp_resize_32f_C1R(src.data(), {3, 2}, 12, {1, 1, 2, 1}, dst.data(), 16, {4, 1}, 2, 1,
                           tic_ipp_interpolation(1));
    EXPECT_THAT(dst, ElementsAre(5, 5.25, 5.75, 6));
    // The source point (2, 1) is brought to the middle of the 2 by 2 result, which therefore shows
    // the two right-hand columns.
    tic_ipp_resize_center_32f_C1R(src.data(), {3, 2}, 12, {0, 0, 3, 2}, dst.data(), 8, kSquare, 1,
                                  1, 2, 1, 2);
    EXPECT_THAT(dst, ElementsAre(2, 3, 5, 6));
    // The turn is counter-clockwise about the first pixel and would move the second column out at
    // the top. The shift of 1 down brings it back as the first row, 2 5.
    tic_ipp_rotate_32f_C1R(src.data(), {3, 2}, 12, {0, 0, 3, 2}, dst.data(), 8, {0, 0, 2, 2}, 90, 0,
                           1, 1);
    EXPECT_THAT(dst, ElementsAre(2, 5, 1, 4));
    const double shift[2][3] = {{1, 0, -1}, {0, 1, 0}};
    // The matrix maps source to destination, so pixel (1, 1) comes from (2, 1), the 6. The
    // destination rectangle leaves the other three pixels from the rotation in place.
    tic_ipp_warp_affine_32f_C1R(src.data(), {3, 2}, 12, {0, 0, 3, 2}, dst.data(), 8, {1, 1, 1, 1},
                                shift, 1);
    EXPECT_THAT(dst, ElementsAre(2, 5, 1, 6));
    EXPECT_THROW(tic_ipp_warp_affine_32f_C1R(src.data(), {3, 2}, 12, {0, 0, 4, 2}, dst.data(), 8,
                                             {0, 0, 2, 2}, shift, 1),
                 tic_ipp_exception);
}

}  // namespace
