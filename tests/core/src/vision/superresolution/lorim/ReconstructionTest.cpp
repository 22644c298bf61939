/*
 * Checks the steps of the reconstruction one at a time: light correction, the sampling model, the
 * resampler, deblurring and plain upscaling. For results too laborious to work out by hand,
 * byNumPy() sends the planes to a Python script, and largestDifference() compares the bytes it
 * returns with ours in grey levels. The other tests use polynomials, flat images or short lists
 * whose results can be calculated. Numbers passed to the script repeat those set in C++ and have
 * to change with them.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "core/src/vision/superresolution/lorim/Deblur.h"
#include "core/src/vision/superresolution/lorim/MaskOutliers.h"
#include "core/src/vision/superresolution/lorim/PhotoCorrection.h"
#include "core/src/vision/superresolution/lorim/Planes.h"
#include "core/src/vision/superresolution/lorim/Resampler.h"
#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace Lorim {
namespace {

using namespace quarnel::test;

std::string byNumPy(const std::string& arguments, const std::vector<tic_grey_image>& planes) {
    std::string input;
    for (const tic_grey_image& plane : planes) {
        // Goes row by row because the rows of a view can lie further apart than its width.
        for (int y = 0; y < plane.height(); ++y) {
            input.append(plane.row(y), plane.row(y) + plane.width());
        }
    }
    return runPython("tests/core/src/vision/superresolution/lorim/reference.py", words(arguments),
                     input);
}

double largestDifference(const tic_grey_image& plane, std::string expected) {
    // Two bytes differ by 255 at most, so output of the wrong length, as from a script that
    // failed, exceeds whatever tolerance the caller sets.
    if (expected.size() != plane.size()) return 256;
    const tic_grey_image other(plane.width(), plane.height(),
                               reinterpret_cast<std::uint8_t*>(expected.data()), plane.width());
    return std::round((ModelValues(plane) - ModelValues(other)).cwiseAbs().maxCoeff() * 255);
}

tic_grey_image red(const tic_colour_image& image) {
    tic_grey_image plane;
    FirstPlane(image, plane);
    return plane;
}

tic_colour_image flat(int size, int level) {
    tic_colour_image image(size, size);
    image.fill(level);
    return image;
}

TEST(PhotoCorrection, FindsTheLineThatNumPyFindsAndUndoesAChangeOfLight) {
    const tic_colour_image reference = colourPhotograph("baboon.jpg").view(100, 50, 90, 70).clone();
    tic_colour_image frame = reference.clone();
    // Red 200 becomes 0.8 * 200 + 20 = 180, so the correction to find has gain 1.25 and offset
    // -25: 1.25 * 180 - 25 = 200. The patch below spoils 400 of 6300 pixels, which the fit has to
    // withstand; row 40, compared at the end, lies beneath it.
    ApplyPhotoCorrection({0.8, 0.9, 0.7}, {20, 5, 40}, frame);
    frame.view(0, 0, 20, 20).fill(30);

    PhotoCorrection correction;
    ChannelValues identityErrors, fitErrors;
    EstimatePhotoCorrection(reference, frame, correction, identityErrors, fitErrors);
    std::istringstream expected(byNumPy("line", {red(reference), red(frame)}));
    for (double ours :
         {correction.gains[0], correction.offsets[0], identityErrors[0], fitErrors[0]}) {
        double theirs = 0;
        ASSERT_TRUE(expected >> theirs);
        EXPECT_NEAR(ours, theirs, 1e-6);
    }
    ApplyPhotoCorrection(correction.gains, correction.offsets, frame);
    for (int x = 0; x < 90; ++x) {
        for (int c = 0; c < 3; ++c) ASSERT_NEAR(frame(x, 40, c), reference(x, 40, c), 1);
    }
}

TEST(PhotoCorrection, FlatChannelsAndTooFewSamplesGiveTheIdentity) {
    using Samples = std::vector<double>;
    const Samples level{7, 7, 7, 7, 7}, ramp{1, 2, 3, 4, 5};
    // Two points would define a line exactly, yet they count as too few, and a level channel gives
    // no usable slope. The results come in unset, so these paths have to write them as well.
    const std::pair<Samples, Samples> cases[] = {{{}, {}},         {{1}, {2}},
                                                 {{1, 2}, {3, 9}}, {level, ramp},
                                                 {ramp, level},    {level, Samples(5, 9)}};
    for (const auto& [reference, frame] : cases) {
        double gain, offset, identityError, fitError;
        FitIntensityLine(reference, frame, gain, offset, identityError, fitError);
        EXPECT_EQ(gain, 1);
        EXPECT_EQ(offset, 0);
        EXPECT_EQ(fitError, identityError);
    }
}

TEST(PhotoCorrection, MediansTakeTheUpperMiddleValue) {
    tic_colour_image median;
    // The empty image is left out. Of 1, 3, 5, 7 the middle pair is 3 and 5, and the upper one
    // counts; likewise the squares 1, 4, 9, 16 below give 9.
    TemporalMedian({{}, flat(2, 7), flat(2, 1), flat(2, 5), flat(2, 3)}, median);
    EXPECT_TRUE(median.has_same_pixels(flat(2, 5)));
    EXPECT_EQ(RoundedMean(std::vector<std::uint8_t>{254, 255}), 255);
    EXPECT_EQ(MedianOfSquares(std::vector<double>{-4, 1, -3, 2}), 9);
    EXPECT_EQ(MeanAbsoluteValue(std::vector<double>{-4, 1}), 2.5);
}

TEST(ImageModel, ReproducesPolynomialsAndTheirSlopes) {
    constexpr int W = 7, H = 6;
    const auto sampled = [](auto surface) {
        // Without eval() the returned expression would still refer to the parameter `surface`
        // after its lifetime.
        return tnl_vector::NullaryExpr(W * H, [&](Eigen::Index i) { return surface(i % W, i / W); })
            .eval();
    };
    const auto saddle = [](double x, double y) { return 2 * x - y + x * y; };
    const auto bowl = [&](double x, double y) { return saddle(x, y) + x * x - 3 * y * y; };
    // Cubic sampling reads columns floor(x) - 1 to floor(x) + 2. For x = 4.9 these are 3 to 6, the
    // last column; 0.5 would need -1, and 5 would need 7. The last three points therefore give
    // zeros, while bilinear sampling reaches all six.
    const std::vector<double> X{1, 4.9, 2.25, 0.5, 5, 6}, Y{1, 3.7, 1.5, 2, 2, 5};
    SparseMatrixRowStorage matrix;
    tnl_vector values(X.size());
    tnl_matrix slopes;

    // Fills the matrix for other points first, so that the next call has to replace what it held.
    BicubicSamplingMatrix(W, H, std::vector(6, 2.5), std::vector(6, 2.5), matrix);
    BicubicSamplingMatrix(W, H, X, Y, matrix);
    matrix.mult(sampled(bowl), values);
    BicubicGradients(W, H, sampled(bowl), X, Y, slopes);
    for (int i = 0; i < 6; ++i) {
        const bool inside = i < 3;
        EXPECT_NEAR(values[i], inside * bowl(X[i], Y[i]), 1e-12);
        EXPECT_NEAR(slopes(i, 0), inside * (2 + Y[i] + 2 * X[i]), 1e-12);
        EXPECT_NEAR(slopes(i, 1), inside * (X[i] - 1 - 6 * Y[i]), 1e-12);
    }

    BilinearSamplingMatrix(W, H, X, Y, matrix);
    matrix.mult(sampled(saddle), values);
    BilinearGradients(W, sampled(saddle), X, Y, slopes);
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(values[i], saddle(X[i], Y[i]), 1e-12);
    EXPECT_TRUE(slopes.row(1).isApprox(Eigen::RowVector2d(2 + Y[1], X[1] - 1)));
}

TEST(ImageModel, SamplesOnlyRecordedRowsInsideTheModel) {
    const tnl_matrix_3x3 P = Translation(2, 3) * Scaling(0.5);
    std::vector<int> xs, ys;
    // P takes the model's x from 1..4 to 2.5..4 and its y from 1..8 to 3.5..7. That leaves columns
    // 3 and 4 and rows 4 to 6, where the frame ends: row 5 when odd rows were recorded, rows 4 and
    // 6 when even ones were.
    SampleLocations({1, 1, 4, 8}, {0, 0, 9, 6}, P, OddRows, xs, ys);
    EXPECT_EQ(xs, (std::vector{3, 4}));
    EXPECT_EQ(ys, (std::vector{5, 5}));
    SampleLocations({1, 1, 4, 8}, {0, 0, 9, 6}, P, EvenRows, xs, ys);
    EXPECT_EQ(ys, (std::vector{4, 4, 6, 6}));
    // A matrix of zeros has no inverse, and the locations of the previous call must not survive
    // it.
    SampleLocations({1, 1, 4, 8}, {0, 0, 9, 6}, tnl_matrix_3x3::Zero(), AllRows, xs, ys);
    EXPECT_TRUE(xs.empty());
}

TEST(Resampler, SolvesTheLeastSquaresProblemThatNumPySolves) {
    const tic_colour_image photo = colourPhotograph("aero1.jpg");
    const std::vector chunks{photo.view(300, 200, 12, 12), photo.view(301, 200, 12, 12),
                             photo.view(300, 201, 12, 12)};
    Resampler resampler;
    resampler.SetChunks(chunks, {AllRows, AllRows, AllRows});
    resampler.SetHomographies({Translation(2.5, 2.5) * Scaling(0.5),
                               Translation(1.8, 2.1) * Scaling(0.5),
                               Translation(2.2, 1.3) * Scaling(0.5)});
    resampler.SetSize(12, 12);
    resampler.SetSmoothness(0.7);
    tic_grey_image plane;
    resampler.Resample(plane);
    EXPECT_LE(largestDifference(plane, byNumPy("resample 12 0.7 2.5 2.5 1.8 2.1 2.2 1.3",
                                               {red(chunks[0]), red(chunks[1]), red(chunks[2])})),
              1);
}

TEST(Resampler, OutliersAndMaskedPixelsKeepTheStartingValue) {
    tic_colour_image chunk = flat(10, 110);
    chunk(3, 3) = 121;
    tic_grey_image mask(10, 10), plane;
    mask(5, 5) = 1;
    Resampler resampler;
    resampler.SetChunks({chunk}, {OddRows});
    resampler.SetMasks({mask});
    resampler.SetHomographies({Scaling(1)});
    resampler.SetSize(10, 10);
    resampler.SetInitialEstimate(flat(10, 100));
    resampler.SetOutlierThreshold(20.0 / 255);
    resampler.Resample(plane);
    // The start is 100 and the limit 20 levels. An observed 110 is 10 away and is taken over; the
    // 121 at (3, 3) is 21 away and dropped; (5, 5) is masked, and row 4 is not among the odd rows.
    EXPECT_EQ(plane(4, 3), 110);
    EXPECT_EQ(plane(3, 3), 100);
    EXPECT_EQ(plane(5, 5), 100);
    EXPECT_EQ(plane(4, 4), 100);

    std::string report;
    const quarnel::checks::ScopedFailureHandler handler(
        [&](const char* text, const char*, int) { report = text; });
    // One row more than the initial estimate has.
    resampler.SetSize(10, 11);
    resampler.Resample(plane);
    EXPECT_EQ(report, "m_SR.width() == m_W && m_SR.height() == m_H");
}

TEST(Deblur, EqualsNumPy) {
    for (double radius : {0.5, 1.25, 2.5}) {
        tic_grey_image plane = greyPhotograph("building.jpg").view(300, 200, 94, 61).clone();
        const std::string expected = byNumPy("deblur 94 " + std::to_string(radius) + " 2", {plane});
        // Overwrites the plane, so the script must have had it before.
        Deblur(radius, 2, plane);
        EXPECT_LE(largestDifference(plane, expected), 1) << radius;
    }
    tic_grey_image tiny = red(flat(2, 77));
    Deblur(2.5, 1, tiny);
    EXPECT_TRUE(tiny.has_same_pixels(red(flat(2, 77))));
}

TEST(Upscale, KeepsTheSourcePixelsAndRepeatsTheLast) {
    const tic_colour_image small = colourPhotograph("baboon.jpg").view(50, 50, 9, 7);
    for (const auto upscale : {UpscaleBicubic, UpscaleBilinear}) {
        for (int k : {2, 3}) {
            const tic_colour_image large = upscale(small, k);
            ASSERT_EQ(large.bounds(), tic_rectangle(0, 0, 9 * k, 7 * k));
            for (int y = 0; y < 7 * k; ++y) {
                for (int x = 0; x < 9 * k; ++x) {
                    // Skips the interpolated pixels between source pixels. Past the last source
                    // row or column whole blocks repeat: for k = 2, pixel (17, 3) has to equal
                    // source pixel (8, 1).
                    if ((x % k != 0 || y % k != 0) && x <= 8 * k && y <= 6 * k) continue;
                    ASSERT_EQ(large(x, y, 2), small(x / k, y / k, 2)) << x << ' ' << y;
                }
            }
        }
    }
}

}  // namespace
}  // namespace Lorim
