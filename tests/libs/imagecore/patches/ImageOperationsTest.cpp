/*
 * Checks image operations and patch correlation against SciPy and NumPy results for the same
 * random pixels, and against arithmetic that can be done by hand. Byte images become matrices of
 * doubles, which are compared with the reference matrices. The first test convolves a view inside
 * a larger image, so a mistake in the row stride shows up.
 */
#include <gmock/gmock.h>

#include "libs/imagecore/patches/ncc_match.h"
#include "libs/imagecore/patches/tip_ops_simple.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using ByteMatrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, std::uint8_t>;

// The map reads height times width bytes without gaps, while a view keeps the stride of its parent
// image, hence the clone.
tnl_matrix values(const ByteImage& image) {
    return ByteMatrix::Map(image.clone().row(0), image.height(), image.width()).cast<double>();
}

ByteImage noise(int width, int height) {
    auto image = ByteImage::packed(width, height);
    ByteMatrix::Map(image.row(0), height, width).setRandom();
    return image;
}

TEST(ImageOperations, ConvolutionsEqualSciPys) {
    const ByteImage image = noise(45, 12).view_if_inside(2, 1, 41, 9);
    const auto expected = reference("convolutions", {values(image), tnl_vector_3(1, 5, 10)});
    const tip_ops_abstract& ops = tip_ops_simple::instance();
    ByteImage out;
    // A kernel of three leaves out one column at either side: of 41 columns, 1 up to but not
    // including 40 are written. The shift by 4 divides by 16 and rounds down.
    EXPECT_EQ(ops.convolve_x(image, out, {1, 5, 10}, 4, {}), tip_rectangle(1, 0, 40, 9));
    EXPECT_EQ(
        difference(values(out.view_if_inside(1, 0, 39, 9)), (expected.at(0) / 16).array().floor()),
        0);
    // The kernel is 64 times the earlier one and 2 to the 10th is 64 times 16, so the quotient is
    // the same. The oversized region is clipped to the image.
    EXPECT_EQ(ops.convolve_y(image, out, {64, 320, 640}, 10, {-5, -5, 99, 99}),
              tip_rectangle(0, 1, 41, 8));
    EXPECT_EQ(
        difference(values(out.view_if_inside(0, 1, 41, 7)), (expected.at(1) / 16).array().floor()),
        0);
    EXPECT_THROW(ops.convolve_x(image, out, {1, 1}, 1, {}), std::invalid_argument);

    std::vector<float> kernel;
    ops.gaussian_kernel(kernel, 1, 0);
    EXPECT_NEAR(kernel.at(0), 0.383, 0.001);
}

TEST(ImageOperations, OnePixelsResponseEqualsTheFullConvolutions) {
    const tip_ops_abstract& ops = tip_ops_simple::instance();
    const tic_image<std::int16_t> image = noise(7, 7).cast<std::int16_t>();
    const std::vector across{3, -5, 1}, down{2, 7, -4}, up{-4, 7, 2};
    tic_image<std::int16_t> rows, both;
    ops.convolve_y(rows, both, down, 2, ops.convolve_x(image, rows, across, 1, {}));

    std::vector<int> column;
    ops.convolve_x_column(2, 4, image, across, column, 1);
    // The inner product does not flip its kernel as a convolution does, so it takes the reversed
    // one.
    EXPECT_EQ(ops.inner_product(up, column, 2), both(2, 4));
    EXPECT_THROW(ops.convolve_x_column(6, 4, image, across, column, 1), std::invalid_argument);
}

TEST(ImageOperations, ProductsWrapAndAnglesCountUpTheScreen) {
    const tip_ops_abstract& ops = tip_ops_simple::instance();
    tic_image<std::int16_t> factor(2, 1), product;
    factor.fill(-300);
    ops.multiply(factor, factor, product, 1, {1, 0, 9, 9});
    EXPECT_EQ(product(0, 0), 0);
    // 300 times 300 is 90000, halved by the shift to 45000, which exceeds 32767 and wraps.
    EXPECT_EQ(product(1, 0), 45000 - 65536);

    tic_image<float> dx(1, 1), dy(1, 1), angle, magnitude;
    dx.fill(3);
    dy.fill(4);
    ops.polar(dx, dy, angle, magnitude);
    EXPECT_FLOAT_EQ(angle(0, 0), -std::atan2(4, 3));
    EXPECT_FLOAT_EQ(magnitude(0, 0), 5);
}

TEST(Correlation, EqualsNumPysAndScoresFlatPatchesZero) {
    const ByteImage image = noise(30, 14);
    tic_image<float> patch = image.view_if_inside(4, 3, 7, 5).cast<float>();
    tnl_matrix scores;
    ASSERT_TRUE(ncc_match(patch, image, scores));
    const auto expected =
        reference("correlations", {values(image.view_if_inside(4, 3, 7, 5)), values(image)});
    EXPECT_LT(difference(scores, expected.at(0)), 5e-6);
    patch.fill(0.1f);
    ASSERT_TRUE(ncc_match(patch, image, scores));
    EXPECT_TRUE(scores.isZero(0));
    EXPECT_FALSE(ncc_match(patch, noise(6, 6), scores));
    EXPECT_TRUE(ttt_ncc_test());
}

}  // namespace
}  // namespace quarnel::test
