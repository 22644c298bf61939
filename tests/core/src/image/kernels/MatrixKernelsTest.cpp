/*
 * Compares matrix transforms and filters with NumPy and SciPy, and checks picture conversion and
 * region arithmetic against small results worked out by hand. Reference expressions run in Python
 * through the fixtures and return complex matrices, so spectra and real results go through the
 * same comparison. The region test is one long chain in which each kernel works on what the
 * previous one left in the matrix, so its steps cannot be reordered or removed singly.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "core/src/image/kernels/Kernels.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/core/src/image/matrix/Fixtures.h"

namespace quarnel::test {
namespace {

using enum KernelStatus;
using testing::ElementsAre;

TEST(MatrixSpectrum, TransformsEqualNumPy) {
    const struct {
        Doubles values;
        // The shape after each side is filled with zeros up to a power of two, which NumPy is told
        // to use as well.
        const char* padded;
    } cases[] = {{randomMatrix(13, 5), "(16, 8)"},
                 {randomMatrix(3, 1), "(4, 1)"},
                 {randomMatrix(1, 7), "(1, 8)"},
                 {randomMatrix(4, 6, Doubles::COMPLEX), "(4, 8)"}};
    for (const auto& [values, padded] : cases) {
        const Doubles expected = numpy(std::string("np.fft.fft2(a, ") + padded + ")", values);
        Doubles spectrum;
        ASSERT_TRUE(values.fft(spectrum));
        EXPECT_TRUE(isNear(spectrum, expected, 1e-9)) << padded;
        Floats single;
        single = values;
        ASSERT_TRUE(single.fft(single));
        // The first coefficient is the sum of the real parts, so the single precision tolerance
        // grows with the size of the values.
        EXPECT_TRUE(isNear(single, expected, 1e-5 * expected(0, 0))) << padded;
        ASSERT_TRUE(spectrum.ifft(spectrum));
        // The inverse has the padded shape, so only the first element is compared; it would be off
        // by a factor if the scaling by the number of elements were missing.
        EXPECT_NEAR(spectrum(0, 0), values(0, 0), 1e-9);
    }
    // Both sides are powers of two already, so ifft2 needs no padded shape here.
    Doubles values = randomMatrix(4, 8);
    const Doubles expected = numpy("np.fft.fftshift(np.fft.ifft2(a))", values);
    ASSERT_TRUE(values.ifft(values));
    values.fftShift();
    EXPECT_TRUE(isNear(values, expected, 1e-9));
}

TEST(MatrixSpectrum, FiltersEqualSciPy) {
    const Doubles values = randomMatrix(9, 11);
    Doubles kernel = randomMatrix(3, 5);
    Doubles result;
    ASSERT_TRUE(values.filter(result, kernel));
    EXPECT_TRUE(isNear(
        result, numpy("scipy.ndimage.convolve(a, b, mode='nearest')", values, kernel), 1e-6));
    // SciPy's radius is truncate * sigma = 2 * 1.5 = 3, which gives the same 7 taps.
    ASSERT_TRUE(kernel.setToGaussianFilter(1.5, 7));
    ASSERT_TRUE(values.filter(result, kernel));
    EXPECT_TRUE(isNear(
        result, numpy("scipy.ndimage.gaussian_filter(a, 1.5, mode='nearest', truncate=2)", values),
        1e-9));
    // A kernel with an even number of rows has no centre and is refused.
    EXPECT_FALSE(values.filter(result, randomMatrix(2, 3)));
    EXPECT_FALSE(kernel.setToGaussianFilter(NAN, 3));
}

TEST(MatrixPictures, ShowValuesMagnitudesAndPhases) {
    Image image;
    ASSERT_TRUE(matrixOf({{-1, 0, 5, 9.99, 10, NAN}}).toImage(image, 0, 10));
    // The range 0 to 10 maps to 0 to 255 with fractions dropped: 5 gives 127.5, stored as 127.
    // Values below the range and NaN become 0. The conversion without a range, tested next, rounds
    // instead, so 3.7 becomes 4.
    EXPECT_THAT(pixelsOf(image), ElementsAre(0, 0, 127, 254, 255, 0));
    ASSERT_TRUE(matrixOf<float>({{3.7F, 300}}).toImage(image, true));
    EXPECT_THAT(pixelsOf(image), ElementsAre(4, 255));
    EXPECT_FALSE(matrixOf({{2, 2}}).toImage(image, false));

    Doubles values = matrixOf({{0, -10, 100}});
    ASSERT_TRUE(
        values.setImaginaryValues(Doubles(values).getBaseAddress(), 1, 3, Doubles::ROW_MAJOR));
    values.setRealValues(0);
    ASSERT_TRUE(values.toPhaseImage(image));
    // With real parts of zero the phases are 0, -90 and 90 degrees. The full turn from -180 to 180
    // degrees maps to 0 to 255: 127.5, 63.75 and 191.25, here rounded.
    EXPECT_THAT(pixelsOf(image), ElementsAre(128, 64, 191));
    image.setColorSpace(Image::RGBA32);
    ASSERT_TRUE(matrixOf({{-5, 10, 1000}}).toMagnitudeImage(image));
    // The scale is logarithmic: 10 has a third of the logarithm of 1000, and 85 is a third of 255.
    // The negative value is black, and the alpha byte is 0.
    EXPECT_THAT(pixelsOf(image), ElementsAre(0, 0, 0, 0, 85, 85, 85, 0, 255, 255, 255, 0));
}

TEST(MatrixKernels, MoveRegionsBySubpixelsAndTurns) {
    const Rectangle whole(0, 0, Size(3, 3));
    Floats ramp;
    ramp.setDimensions(3, 3);
    EXPECT_EQ(Kernels::ramp(ramp, 0, 1, false, false), Unsupported);
    // Starts at 1 and grows by 2 along each row, giving 1, 3, 5 three times. The call above sets
    // neither direction and is refused.
    ASSERT_EQ(Kernels::ramp(ramp, 1, 2, true, false), Ok);

    Floats result = ramp;
    ASSERT_EQ(Kernels::resizeShiftRegion(result, {1, 1, Size(2, 1)}, result, whole, 1, 1, 0.5, 0),
              Ok);
    // With scale 1, the shift of 0.5 reads columns 0.5 and 1.5, halfway between 1, 3 and 5, hence
    // 2 and 4.
    EXPECT_TRUE(isNear(result, matrixOf({{1, 3, 5}, {1, 2, 4}, {1, 3, 5}})));
    ASSERT_EQ(Kernels::rotateRegion(result, whole, ramp, whole, 90, 0, 2), Ok);
    // The quarter turn sends column x to row -x, and the shift of 2 brings it back into view as
    // row 2 - x, so the column of fives ends on top.
    EXPECT_TRUE(isNear(result, matrixOf({{5, 5, 5}, {3, 3, 3}, {1, 1, 1}}), 1e-6));

    vision::Homography transform;
    transform.setValues(matrixOf({{2, -1, 0.5}, {0, 1, 0}}));
    EXPECT_EQ(Kernels::warpAffineRegion(result, {-1, 0, Size(2, 2)}, ramp, whole, transform),
              SizeMismatch);
    Rectangle bound;
    ASSERT_EQ(Kernels::getAffineBound(bound, {10, 0, Size(5, 3)}, transform), Ok);
    // The corner pixels have x from 10 to 14 and y from 0 to 2. With 2x - y + 0.5 they reach from
    // 18.5 to 28.5, so the width is the difference 10, not a count of pixels.
    EXPECT_EQ(bound, Rectangle(18, 0, Size(10, 2)));
}

TEST(MatrixKernels, CombineOnlyTheirRegions) {
    const Rectangle left(0, 0, Size(2, 1)), right(1, 0, Size(2, 1));
    const Floats other = matrixOf<float>({{2, 4, 0}});
    Floats m;
    // Maps 0 to 255 onto 1 to 6, so 51 becomes 1 + 51 * 5 / 255 = 2 and the chain starts with 1,
    // 2, 6.
    ASSERT_EQ(Kernels::scaleToRange(m, Picture({3, 1}, Image::GREYSCALE, {0, 51, 255}),
                                    {0, 0, Size(3, 1)}, 1, 6),
              Ok);
    // The kernel call is an argument, so it has finished before the matrix is compared.
    const auto gives = [&](KernelStatus status, float a, float b, float c) {
        return status == Ok && isNear(m, matrixOf<float>({{a, b, c}}));
    };
    EXPECT_TRUE(gives(Kernels::addInPlace(m, right, other, left), 1, 4, 10));
    // Source and target overlap: copying from left to right in place would spread the first value
    // and give 1, 1, 1.
    EXPECT_TRUE(gives(Kernels::copyFloatRegion(m, right, m, left), 1, 1, 4));
    EXPECT_TRUE(gives(Kernels::addSquareInPlace(m, left, other, left), 5, 17, 4));
    EXPECT_TRUE(gives(Kernels::subtractInPlace(m, left, other, right), 1, 17, 4));
    EXPECT_TRUE(gives(Kernels::threshold(m, right, 6, true), 1, 6, 4));
    EXPECT_TRUE(gives(Kernels::divideInPlace(m, right, other, left), 1, 3, 1));
    EXPECT_TRUE(gives(Kernels::squareInPlace(m, left), 1, 9, 1));
    EXPECT_TRUE(gives(Kernels::multiplyInPlace(m, other, Size(1, 1), {2, 0}, {1, 0}), 1, 9, 4));

    Picture mask({3, 1}, Image::GREYSCALE, {7});
    ASSERT_EQ(Kernels::compareToMask(mask, left, m, right, 4, Kernels::Comparison::Greater), Ok);
    EXPECT_THAT(pixelsOf(mask), ElementsAre(255, 0, 7));
    EXPECT_EQ(Kernels::addConstantInPlace(m, {-1, 0, Size(2, 1)}, 1), SizeMismatch);
    // A bad region of the operand gives Unsupported, whereas the target's own region above gives
    // SizeMismatch.
    EXPECT_EQ(Kernels::subtractInPlace(m, left, other, {2, 0, Size(2, 1)}), Unsupported);
    // Adding the width 2 to this offset wraps around to 1 in unsigned arithmetic, so a plain check
    // of the sum would let it through.
    EXPECT_EQ(Kernels::multiply(m, m, other, Size(2, 1), {0, 0}, {~0U, 0}, {0, 0}), Unsupported);
    EXPECT_EQ(Kernels::divideInPlace(m, right, other, right), DivisionByZero);
    // The division is still carried out: 4 / 0 is stored as infinity although the status reports
    // an error.
    EXPECT_EQ(m(0, 2), INFINITY);
}

TEST(MatrixKernels, MultiplyComplexNumbersAsSuch) {
    Floats z;
    z.setParameters(1, 1, Floats::COMPLEX);
    z.setValue(0, 0, 1, 2);
    EXPECT_EQ(Kernels::multiplyInPlace(z, matrixOf<float>({{1}})), Unsupported);
    // (1 + 2i) squared is 1 - 4 + 4i = -3 + 4i. Target and operand are the same matrix, so both
    // parts must be read before either is written.
    ASSERT_EQ(Kernels::multiplyInPlace(z, z), Ok);
    EXPECT_EQ(z(0, 0), -3);
    EXPECT_EQ(z.getImaginaryValue(0, 0), 4);
}

}  // namespace
}  // namespace quarnel::test
