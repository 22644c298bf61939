/*
 * Compares the warp with SciPy for several sample types and channel counts, and pins its edge
 * rules with numbers worked by hand. Pixels live in plain vectors that the images merely borrow,
 * so a test reads the result from the vector it passed in. The SciPy comparison repeats the warp
 * for each SIMD target that Highway has compiled and the processor supports.
 */
#include "libs/imagecore/warp/Warp.h"

#include <gmock/gmock.h>
#include <hwy/targets.h>

#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "tests/support/Process.h"

namespace imagecore {
namespace {

using testing::ElementsAre;

constexpr int kWidth = 101;
constexpr int kHeight = 43;
constexpr tic_rectangle<int> kWhole{0, 0, kWidth, kHeight};

// The seed is fixed and the values stay below 256, so the float samples sent to Python equal the
// byte or 16-bit samples that are warped here.
template <typename Sample>
std::vector<Sample> noise(int channels) {
    std::mt19937 random(5);
    std::vector<Sample> samples(kWidth * kHeight * channels);
    for (Sample& sample : samples) sample = static_cast<Sample>(random() % 256);
    return samples;
}

template <typename Sample>
tic_image_base imageOf(const Sample* samples, int width, int height, int channels) {
    return tic_image_base::borrow(samples, width, height, sizeof(Sample) * width * channels,
                                  channels);
}

// The script receives sizes and coefficients as arguments and the samples as raw floats, and must
// return equally many floats. A negative one marks a pixel that the projection does not map into
// the box; there the warp must leave the 77 that the result was filled with.
template <typename Sample>
void expectSameAsSciPy(int channels, Interpolation interpolation, double tolerance) {
    const tic_rectangle<int> box{3, 2, 93, 41};
    const Projection projection{0.9371, 0.1213, -4.317, -0.0811, 1.0723, 3.711, 7e-4, -9e-4, 1};
    quarnel::test::Arguments arguments;
    for (int value : {kWidth, kHeight, channels, static_cast<int>(interpolation) - 1, box.x0,
                      box.y0, box.width(), box.height()}) {
        arguments.push_back(std::to_string(value));
    }
    // std::to_string keeps six decimals. That is exact for these coefficients, but a finer one
    // would reach Python rounded.
    for (double value : projection) arguments.push_back(std::to_string(value));
    std::vector<float> expected = noise<float>(channels);
    const std::string bytes = quarnel::test::runPython(
        "tests/libs/imagecore/warp/reference.py", arguments,
        {reinterpret_cast<const char*>(expected.data()), expected.size() * sizeof(float)});
    ASSERT_EQ(bytes.size(), expected.size() * sizeof(float));
    std::memcpy(expected.data(), bytes.data(), bytes.size());

    const std::vector<Sample> source = noise<Sample>(channels);
    for (const auto target : hwy::SupportedAndGeneratedTargets()) {
        SCOPED_TRACE(hwy::TargetName(target));
        hwy::SetSupportedTargetsForTest(target);
        std::vector<Sample> result(source.size(), 77);
        ASSERT_EQ(warp(imageOf(result.data(), kWidth, kHeight, channels), kWhole,
                       imageOf(source.data(), kWidth, kHeight, channels), box, projection,
                       {interpolation}),
                  WarpResult::Done);
        for (std::size_t i = 0; i < result.size(); ++i) {
            ASSERT_NEAR(result[i], expected[i] < 0 ? 77 : expected[i], tolerance)
                << "sample " << i << " of " << channels << " channels";
        }
    }
    // Zero lifts the restriction, so that later tests choose among the detected targets again.
    hwy::SetSupportedTargetsForTest(0);
}

TEST(Warp, PerspectiveEqualsSciPyAndLeavesUnmappedPixels) {
    for (int channels : {1, 3, 4}) {
        // Rounding to a whole sample may differ from the float reference by 0.5; the remaining
        // 0.001 is for float arithmetic.
        expectSameAsSciPy<std::uint8_t>(channels, Interpolation::Linear, 0.501);
    }
    expectSameAsSciPy<std::uint8_t>(3, Interpolation::Nearest, 0);
    expectSameAsSciPy<std::uint16_t>(1, Interpolation::Linear, 0.501);
    expectSameAsSciPy<float>(1, Interpolation::Linear, 1e-3);
}

TEST(Warp, IdentityOfEitherSignCopiesEveryPixel) {
    const auto source = noise<std::uint8_t>(3);
    for (auto interpolation :
         {Interpolation::Nearest, Interpolation::Linear, Interpolation::Cubic}) {
        // A projection is defined up to a factor, so -0.3 times the identity is still the
        // identity, though its divisor is negative.
        for (double scale : {1.0, -0.3}) {
            std::vector<std::uint8_t> result(source.size());
            warp(imageOf(result.data(), kWidth, kHeight, 3), {-5, -5, 1000, 1000},
                 imageOf(source.data(), kWidth, kHeight, 3), kWhole,
                 {scale, 0, 0, 0, scale, 0, 0, 0, scale}, {interpolation});
            EXPECT_EQ(result, source);
        }
    }
}

TEST(Warp, EdgesEndWhereTheOptionsSay) {
    const auto shifted = [](Edge edge) {
        const float source[] = {100, 200};
        std::vector<float> result(4, 20);
        warp(imageOf(result.data(), 4, 1, 1), {0, 0, 4, 1}, imageOf(source, 2, 1, 1), {0, 0, 2, 1},
             resizeProjection(1, 1, 1.25, 0), {Interpolation::Linear, edge});
        return result;
    };
    // The shift is 1.25, so result pixels 1, 2 and 3 read the source at -0.25, 0.75 and 1.75.
    // Pixel 2 gives 0.25 * 100 + 0.75 * 200 = 175 for each edge.
    EXPECT_THAT(shifted(Edge::Centres), ElementsAre(20, 20, 175, 20));
    EXPECT_THAT(shifted(Edge::Sides), ElementsAre(20, 100, 175, 20));
    // Smooth blends with the old 20: 0.75 * 100 + 0.25 * 20 = 80 on the left and 0.25 * 200 + 0.75
    // * 20 = 65 on the right.
    EXPECT_THAT(shifted(Edge::Smooth), ElementsAre(20, 80, 175, 65));
}

TEST(Warp, WildProjectionsStayInsideTheImages) {
    const auto source = noise<std::uint8_t>(3);
    std::vector<std::uint8_t> result(source.size());
    const auto apply = [&](const Projection& projection) {
        return warp(imageOf(result.data(), kWidth, kHeight, 3), kWhole,
                    imageOf(source.data(), kWidth, kHeight, 3), kWhole, projection,
                    {Interpolation::Linear, Edge::Smooth});
    };
    EXPECT_EQ(apply({1, 2, 0, 2, 4, 0, 0, 0, 1}), WarpResult::SingularTransform);
    EXPECT_EQ(apply({NAN, 0, 0, 0, 1, 0, 0, 0, 1}), WarpResult::SingularTransform);

    // Products of three such elements can overflow to infinity or vanish to zero. The results are
    // not compared; the loop only has to finish without touching memory outside the images.
    const double values[] = {0, 0, 1, 1, -1, 0.02, -0.03, 50, 1e-30, 1e30, -1e150, 1e-150};
    std::mt19937 random(9);
    for (int round = 0; round < 1000; ++round) {
        Projection projection;
        for (double& element : projection) element = values[random() % std::size(values)];
        apply(projection);
    }
}

}  // namespace
}  // namespace imagecore
