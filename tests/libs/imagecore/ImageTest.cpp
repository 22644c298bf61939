/*
 * Checks images and the geometry around them: how pixels are laid out, shared and copied, what
 * misuse is refused, and how rectangles, points and homographies move between levels and into
 * motion models. A view shares its picture's memory and keeps it alive, whereas copy_to makes
 * pixels of its own. Mapped points are divided by their last coordinate, so multiples of one
 * matrix mean the same map.
 */
#include <numbers>
#include <sstream>

#include "libs/imagecore/pyramid/tic_level_conversions.h"
#include "libs/imagecore/warp/tic_motion_model.h"
#include "tests/libs/imagecore/Fixtures.h"

namespace {

auto Refuses(const char* text) {
    return ThrowsMessage<tic_exception>(StrEq(text));
}

TEST(Image, CopiesAndWindowsShareAndOutliveThePixels) {
    tic_colour_image image(11, 4);
    // A row takes 11 * 3 = 33 bytes and is padded to 64.
    EXPECT_EQ(image.stride(), 64);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(image.data()) % 32, 0U);
    // 259 does not fit a byte and is stored as 259 - 256 = 3.
    image.fill(1, 2, 259);
    const tic_colour_image window = image.view(2, 1, 2, 1);
    // An unchanged size keeps the memory, so the window still starts 2 pixels of 3 bytes and one
    // row of 64 behind the image. The resize to 12 below takes new memory and leaves the old to
    // the window.
    image.resize(11, 4);
    EXPECT_EQ(window.data(), image.data() + 6 + 64);

    tic_colour_image copy;
    window.copy_to(copy);
    image(3, 1, 2) = 9;
    image.resize(12, 4);
    EXPECT_THAT(elements(window), ElementsAre(1, 2, 3, 1, 2, 9));
    EXPECT_THAT(elements(copy), ElementsAre(1, 2, 3, 1, 2, 3));
    EXPECT_THAT(elements(image), Each(0));

    tic_colour_image().copy_to(copy);
    EXPECT_EQ(copy.width(), 2);
    EXPECT_TRUE(tic_float_image(0, 3).empty());
    EXPECT_TRUE(image.view_if_inside(10, 0, 3, 1).empty());
    EXPECT_EQ(tic_image_base(5, 2, tic_colour, tic_64f).stride(), 120);
    EXPECT_EQ(tic_image_base(5, 2, tic_colour_padded, tic_16u).pixel_step(), 8);
}

TEST(Image, OneChannelOfAColourPictureIsAGreyImage) {
    auto colours = imageOf<std::uint8_t, 3>(2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    // Starts at the second byte and steps by 3, so the fill below may touch no byte of the other
    // two channels.
    auto green = tic_grey_image::strided(2, 2, colours.data() + 1, colours.stride(), 3);
    tic_grey_image copy;
    green.copy_to(copy);
    EXPECT_THAT(elements(copy), ElementsAre(2, 5, 8, 11));
    tic_float_image floats;
    EXPECT_THROW(green.to_float(floats), tic_ipp_exception);
    green.fill(0);
    EXPECT_THAT(elements(colours), ElementsAre(1, 0, 3, 4, 0, 6, 7, 0, 9, 10, 0, 12));
}

TEST(Image, MisuseThrowsAndChangesNothing) {
    std::uint8_t memory[4] = {};
    tic_grey_image borrowed(2, 2, memory, 2);
    tic_image_base owned(2, 2, tic_colour, tic_8u);
    const tic_image_base floats(2, 2, tic_grey, tic_32f);
    // Both pictures are 2 x 2, and still borrowed memory is refused as a target.
    EXPECT_THAT([&] { tic_grey_image(2, 2).copy_to(borrowed); },
                Refuses("Attempt to resize user-supplied image data"));
    EXPECT_THAT([&] { borrowed.reformat(owned); },
                Refuses("Attempt to reformat user-supplied image data"));
    EXPECT_THAT([&] { owned.reformat(floats); },
                Refuses("Attempt to change pixel-type of image after allocation"));
    EXPECT_THAT([&] { owned.allocate(9, 9, tic_grey, 6); },
                Refuses("Attempt to use invalid pixel type."));
    EXPECT_THAT([&] { return tic_grey_image(owned); },
                Refuses("Invalid plane count for specified pixel format"));
    EXPECT_THAT([&] { return tic_grey_image(floats); }, Refuses("Incompatible pixel types"));
    EXPECT_THAT([&] { owned.data<float>(); }, Refuses("Failed cast"));
    EXPECT_THAT([&] { tic_grey_image().data(); }, Refuses("Failed cast"));
    EXPECT_THROW(owned.resize(-1, 2), tic_exception);
    EXPECT_EQ(owned.width(), 2);

    for (const int format : {tic_alt_colour, tic_grey, tic_colour_padded}) {
        // Only the first format has three planes, like `owned`; the others must leave it unchanged
        // without throwing.
        owned.reformat(tic_image_base(format));
    }
    EXPECT_EQ(tic_colour_image(owned).format(), tic_alt_colour);
}

TEST(Rectangle, IntersectsRoundsAndReadsText) {
    // Rectangles that touch share one of width 0, which keeps its place; separate ones give the
    // default.
    EXPECT_EQ(Rect::intersect({0, 0, 10, 10}, {10, 0, 20, 10}), Rect(10, 0, 10, 10));
    EXPECT_EQ(Rect::intersect({0, 0, 10, 10}, {11, 0, 20, 10}), Rect());
    EXPECT_EQ(tic_rectangle_outer({1.2, 2, 3.5, 4.5}), Rect(1, 2, 4, 5));
    EXPECT_EQ(tic_rectangle_inner({1.2, 2, 3.5, 4.5}), Rect(2, 2, 3, 4));
    // An excess as small as 0.00005 does not widen the rectangle to 4.
    EXPECT_EQ(tic_rectangle_outer({-0.5, 0, 3.00005, 1}), Rect(0, 0, 3, 1));
    // Reads x, y, width and height, passes over the unit and the fifth number, and puts the edges
    // in order: 10 - 5 = 5 becomes the left one.
    EXPECT_EQ(tic_rectangle_from_string("10, +20px,-5,4,7"), Rect(5, 20, 10, 24));
    EXPECT_EQ(tic_rectangle_from_string("1,2,3"), Rect());
    // The matrix takes (x, y) to (-2y, 2x) / 2, that is (-y, x).
    EXPECT_EQ(
        tic_rectangle_bounding_box({0, 0, 2, 1}, tnl_matrix_3x3{{0, -2, 0}, {2, 0, 0}, {0, 0, 2}}),
        tic_rectangle<double>(-1, 0, 0, 2));
    std::ostringstream text;
    text << Rect(1, 2, 3, 4) << tic_rectangle<double>(0.5, 2, 3, 4);
    EXPECT_EQ(text.str(), "tic_rectangle<int> [ 1 2 3 4 ]tic_rectangle<double> [ 0.5 2 3 4 ]");
}

TEST(Levels, ConvertPointsRectanglesAndHomographiesAlike) {
    EXPECT_EQ(tic_dyadic_pyramid_convert_rect(2, {3, 5, 7, 9}, 0), Rect(12, 20, 28, 36));
    EXPECT_EQ(tic_dyadic_pyramid_convert_rect(0, {3, 5, 7, 9}, 1), Rect(2, 3, 4, 5));
    EXPECT_EQ(tic_scale_pyramid_convert_rect(0.5, 1, tic_rectangle<double>(30, 20, 10, 40), 0),
              tic_rectangle<double>(20, 40, 60, 80));
    const tnl_matrix_3x3 H{{1.1, 0.2, 3}, {-0.1, 0.9, 5}, {1e-3, 2e-3, 1}};
    const tnl_vector_2 coarse = mapPoint(tic_dyadic_pyramid_convert_homography(0, H, 2),
                                         tic_dyadic_pyramid_convert_point(0, 40, 24, 2));
    // Level 2 is a quarter of level 0 in size, so mapping there and then multiplying by 4 must
    // equal mapping at full size.
    EXPECT_LT(difference(coarse * 4, mapPoint(H, {40, 24})), 1e-12);
}

TEST(MotionModel, KeepsWhatItsKindCanHold) {
    const double c = std::sqrt(3.0), angle = std::numbers::pi / 6;
    // Turns by 30 degrees and doubles, as c is 2 cos 30° and 1 is 2 sin 30°. Parameters of 0 mean
    // the identity, so the last two kinds hold c - 1 in place of c.
    const tnl_matrix_3x3 H{{c, 1, 5}, {-1, c, 7}, {0.1, 0.2, 1}};
    const std::vector<double> expected[] = {{5, 7},
                                            {5, 7, angle},
                                            {5, 7, angle, 1},
                                            {5, 7, c - 1, 1, -1, c - 1},
                                            {5, 7, c - 1, 1, -1, c - 1, 0.1, 0.2}};
    for (int kind = 0; kind < 5; ++kind) {
        const auto model = tic_motion_model::create(kind);
        EXPECT_THAT(model->get_params(), Each(0));
        EXPECT_EQ(model->to_matrix(), tnl_matrix_3x3::Identity());
        model->set_params(expected[kind]);
        const tnl_matrix_3x3 matrix = model->to_matrix();
        if (kind >= tic_motion_similarity) {
            EXPECT_LT(difference(matrix.topRows(2), H.topRows(2)), 1e-12);
        }
        // 2 * H is the same map as H, so its scale has to be divided out, and a simple kind has to
        // take its own share from a richer map.
        for (const tnl_matrix_3x3& source : {tnl_matrix_3x3(2 * H), matrix}) {
            model->set_from_matrix(source);
            EXPECT_THAT(model->get_params(), Pointwise(DoubleNear(1e-12), expected[kind]));
        }
    }
}

}  // namespace
