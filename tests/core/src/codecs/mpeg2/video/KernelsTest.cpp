// The plain kernels against their definitions, and the vector ones on every instruction set.

#include <gtest/gtest.h>
#include <hwy/targets.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "core/src/codecs/mpeg2/video/kernels/IDCT.h"
#include "core/src/codecs/mpeg2/video/kernels/MotionCompensator.h"
#include "core/src/codecs/mpeg2/video/kernels/YUVToRGBConverter.h"
#include "tests/support/Files.h"
#include "tests/support/Mutator.h"

namespace quarnel::test {
namespace {

using namespace codecs::mpeg2;
using Block = std::array<double, 64>;
using Coefficients = std::array<std::int16_t, 64>;

// Makes Highway dispatch to one target at a time, so that the check runs on each instruction set
// that was both compiled in and found on this processor.
template <class Check>
void onEveryTarget(Check check) {
    for (const std::int64_t target : hwy::SupportedAndGeneratedTargets()) {
        SCOPED_TRACE(hwy::TargetName(target));
        hwy::SetSupportedTargetsForTest(target);
        check();
    }
    // Zero lifts the restriction; without it, later tests would stay on the last target of the
    // loop.
    hwy::SetSupportedTargetsForTest(0);
}

/// The exact transform, rounded and clamped to -limit .. limit - 1.
Block transformExactly(Block block, bool inverse, double limit) {
    static const Block kBasis = [] {
        Block basis;
        for (int i = 0; i < 64; ++i) {
            // Row i / 8 holds one frequency and column i % 8 one position. Row 0 is constant at
            // sqrt(1/8), so a flat block of 2 turns into a first coefficient of 16, and 16 back
            // into 2.
            basis[i] = i < 8 ? std::sqrt(0.125)
                             : std::cos((2 * (i % 8) + 1) * (i / 8) * std::numbers::pi / 16) / 2;
        }
        return basis;
    }();
    for (int pass = 0; pass < 2; ++pass) {
        Block transposed{};
        for (int i = 0; i < 64; ++i) {
            for (int k = 0; k < 8; ++k) {
                // Each pass transforms the rows and writes them out as columns, so the second pass
                // handles the other direction and puts the block upright again. The inverse reads
                // the same basis transposed, with k as the frequency instead of the position.
                transposed[i] +=
                    block[i % 8 * 8 + k] * kBasis[inverse ? 8 * k + i / 8 : i / 8 * 8 + k];
            }
        }
        block = transposed;
    }
    for (double& value : block) value = std::clamp(std::round(value), -limit, limit - 1);
    return block;
}

/// The signed samples, as far as predictions of 0 and 255 reveal them.
Block transformWith(IDCT& idct, const Block& coefficients) {
    std::array<std::uint8_t, 64> order, unused{}, above{}, below;
    std::iota(order.begin(), order.end(), 0);
    idct.prepareScanTables(order.data(), unused.data());
    Coefficients first, second;
    // The coefficients are placed through the order table, which prepareScanTables is free to
    // rewrite. Two copies are needed because each transform has to clear its input.
    for (int i = 0; i < 64; ++i) first[order[i]] = second[order[i]] = coefficients[i];
    below.fill(255);
    idct.transformCopy(first.data(), above.data(), 8);
    idct.transformAdd(64, second.data(), below.data(), 8);
    EXPECT_EQ(first, Coefficients{});
    EXPECT_EQ(second, Coefficients{});
    Block samples;
    // One prediction shows the positive samples and the other the negative: 40 gives 40 + 255 -
    // 255, and -30 gives 0 + 225 - 255. A sample of -256 comes out as -255, since 255 - 256 is
    // clamped to 0.
    for (int i = 0; i < 64; ++i) samples[i] = above[i] + below[i] - 255;
    return samples;
}

void expectIeee1180(IDCT& idct, int low, int high, int sign) {
    constexpr int kBlocks = 10'000;
    Mutator random(1180);
    Block errors{}, squares{};
    for (int round = 0; round < kBlocks; ++round) {
        Block samples;
        // Limits of 256 and 255 give samples of -256 to 255, which a sign of -1 mirrors to -255 to
        // 256.
        for (double& sample : samples) sample = sign * (int(random.below(low + high + 1)) - low);
        const Block coefficients = transformExactly(samples, false, 2048);
        const Block exact = transformExactly(coefficients, true, 256);
        const Block ours = transformWith(idct, coefficients);
        for (int i = 0; i < 64; ++i) {
            // transformWith cannot show less than -255, so the exact value is cut to match.
            const double error = ours[i] - std::max(exact[i], -255.0);
            // FAIL leaves the function at once, so the means below are checked only if no sample
            // was off by more than 1.
            if (std::abs(error) > 1) FAIL() << "an error of " << error;
            errors[i] += error / kBlocks;
            squares[i] += error * error / kBlocks;
        }
    }
    // The first and third limits hold for each of the 64 positions by itself, the second and
    // fourth for the mean over them all, in which errors of opposite sign cancel in the fourth.
    EXPECT_LE(std::ranges::max(squares), 0.06);
    EXPECT_LE(std::reduce(squares.begin(), squares.end()) / 64, 0.02);
    EXPECT_LE(std::max(std::ranges::max(errors), -std::ranges::min(errors)), 0.015);
    EXPECT_LE(std::abs(std::reduce(errors.begin(), errors.end())) / 64, 0.0015);
}

TEST(VideoKernels, BothTransformsMeetIeee1180) {
    IDCT plain;
    IntelIPPIDCT vector;
    for (IDCT* idct : {&plain, static_cast<IDCT*>(&vector)}) {
        for (const auto& [low, high] : {std::pair(256, 255), {5, 5}, {300, 300}}) {
            SCOPED_TRACE(testing::Message() << (idct == &plain ? "plain " : "vector ") << low);
            for (const int sign : {1, -1}) expectIeee1180(*idct, low, high, sign);
        }
        EXPECT_EQ(transformWith(*idct, {}), Block{});
    }
}

TEST(VideoKernels, TheTransformIsTheSameOnEveryProcessor) {
    Mutator random(3);
    Block coefficients;
    for (double& value : coefficients) value = int(random.below(200)) - 100;
    // Built before a target is forced, while the other transform is built anew under each one.
    IntelIPPIDCT best;
    onEveryTarget([&] {
        IntelIPPIDCT idct;
        EXPECT_EQ(transformWith(idct, coefficients), transformWith(best, coefficients));
    });
}

TEST(VideoKernels, FlatBlocksAreAddedAndClamped) {
    IDCT plain;
    IntelIPPIDCT vector;
    for (IDCT* idct : {&plain, static_cast<IDCT*>(&vector)}) {
        for (const auto& [dc, before, after] :
             {std::array{16, 7, 9}, {80, 250, 255}, {-80, 3, 0}, {2047, 0, 255}}) {
            Coefficients block{std::int16_t(dc)};
            // The last coefficient adds less than 0.25 to a sample, so it must not show in the
            // result, yet it has to be cleared with the rest. The first counts an eighth: 16 turns
            // 7 into 9.
            block[63] = 1;
            Bytes samples(64, before);
            idct->transformAdd(IDCT::kOnlyDC, block.data(), samples.data(), 8);
            EXPECT_EQ(samples, Bytes(64, after));
            EXPECT_EQ(block, Coefficients{});
        }
    }
}

TEST(VideoKernels, VectorPredictionsEqualThePlainOnes) {
    constexpr int kStride = 24;
    const Bytes reference = randomBytes(17 * kStride, 1);
    const auto predictions = [&](const MotionCompensator& compensator, int index, int rows) {
        // Both compensators start from the same random bytes, because averaging reads what is
        // already there, and a write outside the predicted rows shows up as a difference. The
        // lower 16 rows belong to predictAverage.
        Bytes samples = randomBytes(32 * kStride, 2);
        compensator.predict(index, &samples[0], &reference[1], kStride, rows);
        compensator.predictAverage(index, &samples[16 * kStride], &reference[1], kStride, rows);
        return samples;
    };
    onEveryTarget([&] {
        for (int index = 0; index <= 8; ++index) {
            for (const int rows : {1, 4, 8, 16}) {
                EXPECT_EQ(predictions(IntelIPPMotionCompensator(), index, rows),
                          predictions(MotionCompensator(), index, rows));
            }
        }
    });
}

// Chroma becomes a whole number of luma steps, rounded to the nearest, before the luma is
// stretched. For 145, 54, 34, red is offset by -129, which leaves 16 and so 0; green by 25 + 66,
// and 236 is clamped to 255; blue by -128, and 17 stretches to 1.
std::array<int, 3> toRGB(int y, int cb, int cr) {
    const auto offset = [](int gain, int chroma) {
        const int product = gain * (chroma - 128);
        return (product + (product > 0 ? 38154 : -38154)) / 76309;
    };
    const auto stretch = [](int value) {
        return std::clamp((76309 * (value - 16) + 32768) >> 16, 0, 255);
    };
    return {stretch(y + offset(104597, cr)), stretch(y + offset(-25675, cb) + offset(-53279, cr)),
            stretch(y + offset(132201, cb))};
}

void expectConversion(Image::ColorSpaceEnum space, int format) {
    constexpr int kWidth = 104;
    const Bytes y = randomBytes(16 * kWidth, 1), cb = randomBytes(16 * kWidth, 2),
                cr = randomBytes(16 * kWidth, 3);
    const std::uint8_t* planes[] = {y.data(), cb.data(), cr.data()};
    YUVToRGBConverter converter(space);
    converter.buildTables();
    converter.configure(kWidth, 32, format, 0);
    // Every byte starts as 77, so one written outside the lower 16 of the 32 rows fails the
    // comparison.
    Bytes actual(converter.getBufferSize(0), 77), expected = actual;
    converter.startFrame(actual.data(), 2, true);
    converter.convertRow(planes, 16);

    for (int i = 0; i < 16 * kWidth; ++i) {
        // Format 1 halves chroma in both directions, 2 only across and 3 not at all. In format 1,
        // row 3 and column 5 give (1 * 104 + 5) >> 1 = 54, the third sample of the second chroma
        // row.
        const int chroma = ((i / kWidth >> (format == 1)) * kWidth + i % kWidth) >> (format != 3);
        const auto [red, green, blue] = toRGB(y[i], cb[chroma], cr[chroma]);
        std::uint8_t* pixel = &expected[(16 * kWidth + i) * Image::getBytesPerPixel(space)];
        pixel[Image::getRedOffset(space)] = red;
        pixel[Image::getGreenOffset(space)] = green;
        pixel[Image::getBlueOffset(space)] = blue;
        if (space == Image::GREYSCALE) *pixel = (red + green + blue) / 3;
    }
    EXPECT_TRUE(actual == expected) << "colour space " << space << ", chroma format " << format;
}

TEST(VideoKernels, ConversionIsExactInEveryLayout) {
    ASSERT_EQ(toRGB(145, 54, 34), (std::array{0, 255, 1}));
    onEveryTarget([] {
        for (unsigned space = Image::RGB24; space <= Image::GREYSCALE; ++space) {
            for (const int format : {1, 2, 3}) {
                expectConversion(Image::ColorSpaceEnum(space), format);
            }
        }
    });
}

}  // namespace
}  // namespace quarnel::test
