/*
 * Tests how an image lays out and wraps memory, converts between colour spaces, copies regions and
 * channels, and draws. Conversions are judged by a reference in floating point: samplesAt reads a
 * pixel, rgbAt and yuvAt turn it into either model, expectedAt works out the target's value, and
 * errorAgainstBT601 returns the largest deviation. That comparison runs for all pairs of colour
 * spaces on each available instruction set. The other tests compare exact bytes of small pictures.
 */
#include "quarnel/image/Image.h"

#include <hwy/targets.h>

#include <array>
#include <climits>
#include <cmath>

#include "quarnel/image/ImageUtilities.h"
#include "tests/core/src/image/Pictures.h"

namespace quarnel::test {
namespace {

using Triple = std::array<double, 3>;
using Levels = std::array<unsigned char, 3>;

TEST(ImageStorage, ReallocatesOnlyWhenTheLayoutChanges) {
    Picture image = Picture::noise({6, 4}, Image::RGB32);
    const Bytes before = pixelsOf(image);
    // Both formats have one plane with four bytes per pixel, so this only relabels the memory: the
    // bytes stay as they are and are not converted.
    ASSERT_TRUE(image.setColorSpace(Image::BGRA32));
    EXPECT_EQ(pixelsOf(image), before);

    ASSERT_TRUE(image.setColorSpace(Image::YUV420));
    // At 6 by 4 pixels the chroma planes of YUV420 have two rows, hence two strides.
    EXPECT_EQ(image.getEndAddress(1), image.getBaseAddress(1) + 2 * image.getStride(1));
    const unsigned char* luma = image.getBaseAddress();
    ASSERT_TRUE(image.setColorSpace(Image::GREYSCALE));
    // Grey needs only the first plane, so the luma stays where it was and the other planes are
    // dropped.
    EXPECT_EQ(image.getBaseAddress(), luma);
    EXPECT_EQ(image.getNumberOfPlanes(), 1U);

    ASSERT_TRUE(image.setSize({0, 5}));
    EXPECT_EQ(image.getHeight(), 5U);
    // With a width of zero the height is still recorded, but there is no memory to point to.
    EXPECT_EQ(image.getEndAddress(), nullptr);
}

TEST(ImageStorage, AnImpossibleShapeLeavesItEmpty) {
    // YUV422 needs an even width and YUV420 an even height. The third row would take 0x40000001 *
    // 4 bytes, which wraps to 4 in 32 bits and must not pass as a tiny image.
    const std::pair<Size, Image::ColorSpaceEnum> shapes[] = {{{3, 2}, Image::YUV422},
                                                             {{2, 3}, Image::YUV420},
                                                             {{0x40000001, 1}, Image::RGBA32},
                                                             {{2, 2}, Image::ColorSpaceEnum{10}}};
    for (const auto& [size, space] : shapes) {
        Picture image = Picture::noise({4, 4}, Image::BGR24);
        EXPECT_FALSE(image.setParameters(size, space, Image::BOTTOM_LEFT));
        // A refusal empties the image but leaves its former colour space in place.
        EXPECT_EQ(image.getSize(), Size());
        EXPECT_EQ(image.getColorSpace(), Image::BGR24);
    }
}

TEST(ImageStorage, AWrappedRegionKeepsItsShapeAndItsSurroundings) {
    Bytes memory(12, 9);
    Image view;
    // Two RGB24 pixels need 6 bytes, more than the stride of 4. The next call offers one pointer
    // for three planes, and the one after has a row of 2^32 bytes, which is 0 in 32 bits.
    EXPECT_FALSE(view.assignReference(&memory[5], {2, 2}, Image::RGB24, 4, Image::TOP_LEFT));
    EXPECT_FALSE(view.assignReference(&memory[5], {2, 2}, Image::YUV444, 4, Image::TOP_LEFT));
    EXPECT_FALSE(view.assignReference(&memory[5], {0x40000000, 1}, Image::RGB32, Image::TOP_LEFT));
    // The view covers bytes 5, 6, 9 and 10 of the twelve. The nines around them show whether
    // anything writes outside it.
    ASSERT_TRUE(view.assignReference(&memory[5], {2, 2}, Image::GREYSCALE, 4, Image::TOP_LEFT));
    // Memory that belongs to someone else cannot be resized.
    EXPECT_FALSE(view.setSize({2, 1}));

    view.clear();
    EXPECT_EQ(memory, fromHex("09090909 09000009 09000009"));
    // The view already has the size and format of the result, so the levels are written through it
    // into the wrapped memory.
    ASSERT_TRUE(Picture({2, 2}, Image::YUV420, {1, 2, 3, 4}).toGreyscale(view));
    EXPECT_EQ(memory, fromHex("09090909 09010209 09030409"));
    EXPECT_TRUE(view.releaseReference());
    EXPECT_FALSE(view.releaseReference());
}

TEST(PixelColors, Truncate) {
    Levels c;
    Image::convertRGBToYUV(c[0], c[1], c[2], 255, 0, 0);
    // Fractions are cut before the offset is added: U is 128 - 37.8, which gives 128 - 37 = 91 and
    // not 90.
    EXPECT_EQ(c, (Levels{81, 91, 239}));
    Image::convertYUVToRGB(c[0], c[1], c[2], 235, 128, 128);
    EXPECT_EQ(c, (Levels{254, 254, 254}));
    Image::convertYUVToRGB(c[0], c[1], c[2], 0, 0, 0);
    // Red and blue fall below zero and are held at 0, while green comes to about 135.5 and is cut.
    EXPECT_EQ(c, (Levels{0, 135, 0}));

    double h, s, v;
    Image::convertRGBToHSV(h, s, v, 200, 100, 50);
    // The hue is 60 * (100 - 50) / (200 - 50) = 20 degrees.
    EXPECT_NEAR(h, 20, 1e-12);
    Image::convertHSVToRGB(c[0], c[1], c[2], h, s, v);
    EXPECT_EQ(c, (Levels{200, 99, 49}));
    Image::convertHSVToRGB(c[0], c[1], c[2], 360, 1, 1);
    EXPECT_EQ(c, (Levels{255, 0, 0}));
    Image::convertHSVToRGB(c[0], c[1], c[2], -10, 0.5, 1);
    // A negative hue falls into no sector, so all channels keep the base value (1 - 0.5) * 255 =
    // 127.5, cut to 127.
    EXPECT_EQ(c, (Levels{127, 127, 127}));
}

TEST(PixelColors, CylindricalModelsCoverEverySector) {
    // These are 300 colours from a fixed seed. Each may come back one level off because the way
    // back cuts fractions.
    const Bytes colors = randomBytes(900, 4);
    for (std::size_t i = 0; i < colors.size(); i += 3) {
        const Bytes color(&colors[i], &colors[i] + 3);
        Bytes back(3);
        double h, s, third;
        Image::convertRGBToHSV(h, s, third, color[0], color[1], color[2]);
        Image::convertHSVToRGB(back[0], back[1], back[2], h, s, third);
        EXPECT_LE(largestDifference(back, color), 1);
        Image::convertRGBToHSL(h, s, third, color[0], color[1], color[2]);
        Image::convertHSLToRGB(back[0], back[1], back[2], h, s, third);
        EXPECT_LE(largestDifference(back, color), 1);
    }
}

// BT.601 from its defining constants.
constexpr double kRed = 0.299;
constexpr double kBlue = 0.114;
// Green takes the rest, 0.587, so the weights add up to one and a grey keeps its level.
constexpr double kGreen = 1 - kRed - kBlue;

double lumaOf(const Triple& rgb) {
    return kRed * rgb[0] + kGreen * rgb[1] + kBlue * rgb[2];
}

// Gives Y, U and V for a YUV image and red, green and blue otherwise, whatever the byte order in
// memory.
Triple samplesAt(const Image& image, unsigned int x, unsigned int y) {
    Levels c;
    image.isYUV() ? image.getYUV(x, y, c[0], c[1], c[2]) : image.getRGB(x, y, c[0], c[1], c[2]);
    return {double(c[0]), double(c[1]), double(c[2])};
}

Triple rgbAt(const Image& image, unsigned int x, unsigned int y) {
    const Triple c = samplesAt(image, x, y);
    if (image.isRGB()) {
        return c;
    }
    // Luma from 16 to 235 is stretched to the full range, and chroma reaches 112 to either side of
    // 128. Green is not stored, so it is solved from the luma once red and blue are known.
    const double luma = (c[0] - 16) * 255 / 219;
    const double b = luma + (c[1] - 128) * 255 / 112 * (1 - kBlue);
    const double r = luma + (c[2] - 128) * 255 / 112 * (1 - kRed);
    const double g = (luma - kRed * r - kBlue * b) / kGreen;
    // Noise holds many YUV triples that no RGB colour has; they must be clamped as a conversion to
    // bytes does.
    return {std::clamp(r, 0.0, 255.0), std::clamp(g, 0.0, 255.0), std::clamp(b, 0.0, 255.0)};
}

Triple yuvAt(const Image& image, unsigned int x, unsigned int y) {
    const Triple c = samplesAt(image, x, y);
    if (image.isYUV()) {
        return c;
    }
    // The inverse of the steps in rgbAt. Pure red has luma 76.245 and gives about 81.5, 90.2 and
    // 240.
    const double luma = lumaOf(c);
    return {16 + luma * 219 / 255, 128 + (c[2] - luma) * 112 / 255 / (1 - kBlue),
            128 + (c[0] - luma) * 112 / 255 / (1 - kRed)};
}

Triple expectedAt(const Image& source, Image::ColorSpaceEnum target, unsigned int x,
                  unsigned int y) {
    if (target == Image::GREYSCALE) {
        // A YUV source gives its stored luma as it is, without stretching it to the full range.
        const double grey = source.isYUV() ? yuvAt(source, x, y)[0] : lumaOf(rgbAt(source, x, y));
        return {grey, grey, grey};
    }
    if (Image::isRGB(target)) {
        return rgbAt(source, x, y);
    }
    // Flipping the lowest bit finds the other pixel of a pair: 2 and 3 lead to each other.
    // Subsampled sides are even, so that neighbour exists. The loops always add four quarters:
    // four pixels for YUV420, two pixels twice for YUV422, one pixel four times for YUV444.
    const unsigned int besideX = target == Image::YUV444 ? x : x ^ 1;
    const unsigned int besideY = target == Image::YUV420 ? y ^ 1 : y;
    Triple expected{yuvAt(source, x, y)[0], 0, 0};
    for (const unsigned int row : {y, besideY}) {
        for (const unsigned int column : {x, besideX}) {
            expected[1] += yuvAt(source, column, row)[1] / 4;
            expected[2] += yuvAt(source, column, row)[2] / 4;
        }
    }
    return expected;
}

double errorAgainstBT601(const Image& converted, const Image& source) {
    double error = 0;
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        for (unsigned int x = 0; x < source.getWidth(); ++x) {
            const Triple expected = expectedAt(source, converted.getColorSpace(), x, y);
            const Triple actual = samplesAt(converted, x, y);
            for (int i = 0; i < 3; ++i) {
                error = std::max(error, std::abs(actual[i] - expected[i]));
            }
        }
    }
    return error;
}

void expectAllPairsFollowBT601(const Size& size) {
    for (const Image::ColorSpaceEnum from : kColorSpaces) {
        // An empty image tries out whether the colour space allows this size at all, such as an
        // odd width for YUV422.
        if (!Image().setParameters(size, from, Image::TOP_LEFT)) {
            continue;
        }
        const Picture source = Picture::noise(size, from);
        for (const Image::ColorSpaceEnum to : kColorSpaces) {
            Image converted;
            const bool possible = Image().setParameters(size, to, Image::TOP_LEFT);
            // The conversion must succeed for exactly those targets that can have this size, and
            // must refuse the others.
            ASSERT_EQ(source.convert(converted, to), possible) << from << " to " << to;
            if (possible) {
                EXPECT_LE(errorAgainstBT601(converted, source), 2) << from << " to " << to;
            }
        }
    }
}

TEST(ImageConvert, FollowsBT601OnEveryInstructionSet) {
    for (const std::int64_t target : hwy::SupportedAndGeneratedTargets()) {
        SCOPED_TRACE(hwy::TargetName(target));
        // Limits the run-time dispatch to one instruction set, so each compiled variant that this
        // processor supports gets its turn.
        hwy::SetSupportedTargetsForTest(target);
        // The first size suits all colour spaces, 67 by 3 leaves out the subsampled ones, and 2 by
        // 1 allows YUV422 but not YUV420.
        for (const Size& size : {Size(134, 4), Size(67, 3), Size(2, 1), Size(1, 1)}) {
            expectAllPairsFollowBT601(size);
        }
    }
    // Zero lifts the limit, which is global and would otherwise hold for later tests in this
    // process.
    hwy::SetSupportedTargetsForTest(0);
}

TEST(ImageConvert, TreatsTheFourthByteByItsMeaning) {
    const struct {
        Image::ColorSpaceEnum from, to;
        int fourth;
    } cases[] = {
        {Image::RGB32, Image::RGBA32, 255},   {Image::RGBA32, Image::RGB32, 7},
        {Image::RGBA32, Image::BGRA32, 7},    {Image::RGB32, Image::BGRA32, 255},
        {Image::RGB24, Image::BGR32, 99},     {Image::RGB24, Image::BGRA32, 255},
        {Image::GREYSCALE, Image::RGB32, 99}, {Image::GREYSCALE, Image::BGRA32, 255},
        {Image::YUV420, Image::BGR32, 255},   {Image::YUV422, Image::BGR32, 99},
    };
    for (const auto& [from, to, fourth] : cases) {
        // The target starts with 99 and the source holds 7, so the last byte tells what happened:
        // 7 was copied, 255 was set as opaque, and 99 was left alone as padding. YUV420 sets the
        // padding as well, unlike YUV422.
        Picture converted({2, 2}, to, {99});
        ASSERT_TRUE(Picture({2, 2}, from, {7}).convert(converted, to));
        EXPECT_EQ(pixelsOf(converted).back(), fourth) << from << " to " << to;
    }
}

TEST(ImageConvert, StaysInsideWrappedPlanesOfOddSize) {
    // A side of 3 leaves 3 / 2 = 1 chroma sample, though setParameters refuses such a size. The
    // buffers hold exactly that, so a step past the sample leaves its vector.
    Bytes y(9, 120), u(1, 90), v(1, 200);
    unsigned char* memory[] = {y.data(), u.data(), v.data()};
    Image wrapped;
    ASSERT_TRUE(wrapped.assignReference(memory, {3, 3}, Image::YUV420, Image::TOP_LEFT, 3));
    Image converted;
    ASSERT_TRUE(wrapped.convert(converted, Image::YUV444));
    // The last row and column have no chroma of their own and take the sample before them.
    EXPECT_EQ(samplesAt(converted, 2, 2), (Triple{120, 90, 200}));
    ASSERT_TRUE(wrapped.convert(converted, Image::RGB24));
    EXPECT_EQ(samplesAt(converted, 2, 2), samplesAt(converted, 0, 0));
    EXPECT_TRUE(converted.convert(wrapped, Image::YUV420));
    EXPECT_TRUE(wrapped.clip(converted, 1, 1, {2, 2}));
    wrapped.draw(Rectangle(0, 0, {3, 3}), 1, 1, 2, 3, 4);
    wrapped.clear();
    // Clearing sets chroma to 128, which is neutral, and not to zero.
    EXPECT_EQ(u, Bytes{128});
}

TEST(ImageConvert, WorksInPlaceAndChecksItsWeights) {
    Picture image({1, 1}, Image::BGR24, {10, 20, 200});
    Image grey;
    // The sum is 1.1 and is refused. NaN must be refused too, although every ordered comparison
    // with it is false.
    const double tooMuch[] = {0.5, 0.5, 0.1};
    const double unknown[] = {NAN, 0, 0};
    const double red[] = {1, 0, 0};
    EXPECT_FALSE(image.toGreyscale(grey, tooMuch));
    EXPECT_FALSE(image.toGreyscale(grey, unknown));
    // Pixels grow from three bytes to four while source and target are the same image, so the
    // source must survive until it has been read.
    ASSERT_TRUE(image.convert(image, Image::RGBA32));
    EXPECT_EQ(pixelsOf(image), (Bytes{200, 20, 10, 255}));
    ASSERT_TRUE(image.toGreyscale(image, red));
    EXPECT_EQ(pixelsOf(image), Bytes{200});
}

TEST(ImageUtilitiesConvert, TruncatesAndRepeats) {
    const struct {
        // Unlike Image's own conversion this one cuts fractions: the U samples 10 to 13 average
        // 11.5 and give 0b. Grey from YUV is not the luma either: 0x51 becomes 0x54, which agrees
        // with the mean of red, green and blue.
        Image::ColorSpaceEnum from, to;
        const char *source, *expected;
    } cases[] = {
        {Image::YUV444, Image::YUV420, "01020304 0a0b0c0d 00000003", "01020304 0b 00"},
        {Image::YUV444, Image::YUV422, "01020304 0a0b0c0d 00000003", "01020304 0a0c 0001"},
        {Image::YUV420, Image::YUV444, "01020304 05 06", "01020304 05050505 06060606"},
        {Image::YUV420, Image::GREYSCALE, "51515151 5b ef", "54545454"},
        {Image::RGB24, Image::YUV420, "ff0000 000000 ff0000 000000", "51105110 6d b7"},
        {Image::RGBA32, Image::BGR24, "01020304", "030201 030201 030201 030201"},
    };
    for (const auto& [from, to, source, expected] : cases) {
        Picture converted({2, 2}, to, {0});
        ASSERT_TRUE(ImageUtilities::convert(converted, Picture({2, 2}, from, fromHex(source)), to));
        EXPECT_EQ(pixelsOf(converted), fromHex(expected)) << from << " to " << to;
    }
}

TEST(ImageCopy, ClipsAndFlipsEveryColorSpace) {
    for (const Image::ColorSpaceEnum space : kColorSpaces) {
        const Picture source = Picture::noise({8, 6}, space);
        Image clipped, flipped;
        ASSERT_TRUE(source.clip(clipped, 3, 1, {4, 2}));
        // The clip starts at (3, 1), so its pixel (3, 1) is (6, 2) in the source. Odd offsets
        // begin in the middle of a chroma block of the subsampled spaces.
        EXPECT_EQ(samplesAt(clipped, 3, 1), samplesAt(source, 6, 2)) << space;
        ASSERT_TRUE(source.moveOrigin(flipped, Image::BOTTOM_LEFT));
        // Row 1 of six becomes row 6 - 1 - 1 = 4.
        EXPECT_EQ(samplesAt(flipped, 5, 1), samplesAt(source, 5, 4)) << space;
        // Regions that leave the image are refused, not cut down. In the last one 2 + UINT_MAX
        // wraps to 1 and must not pass as inside.
        for (const Rectangle& outside : {Rectangle(-2, 0, {2, 2}), Rectangle(6, 0, {4, 2}),
                                         Rectangle(2, 2, {0, 2}), Rectangle(2, 0, {UINT_MAX, 2})}) {
            EXPECT_FALSE(source.clip(clipped, outside));
        }
    }
}

TEST(ImageCopy, ClearsOnlyTheVisiblePartOfARegion) {
    Picture image({4, 2}, Image::YUV420, {9});
    // Clearing does cut the region down: rows -5 to 0 leave row 0, and only column 3 is reached.
    // The chroma sample of that block turns neutral, which also affects its other pixels.
    image.clear(Rectangle(3, -5, {UINT_MAX, 6}));
    EXPECT_EQ(pixelsOf(image), fromHex("09090900 09090909 0980 0980"));
}

TEST(ImageCopy, MovesChannelsByTheirMeaning) {
    const Picture source({2, 1}, Image::BGR24, {1, 2, 3, 4, 5, 6});
    Picture grey({2, 1}, Image::GREYSCALE, {0});
    Picture rgb({2, 1}, Image::RGB24, {0});
    Picture rgba({2, 1}, Image::RGBA32, {0});
    ASSERT_TRUE(source.getChannel(grey, Image::RED));
    ASSERT_TRUE(rgba.setChannel(grey, Image::ALPHA));
    // Red is the third byte in BGR24, so 3 and 6 end up as the two alpha values.
    EXPECT_EQ(pixelsOf(rgba), (Bytes{0, 0, 0, 3, 0, 0, 0, 6}));
    ASSERT_TRUE(rgb.setChannel(source, Image::BLUE, Rectangle(1, 0, {1, 1})));
    EXPECT_EQ(pixelsOf(rgb), (Bytes{0, 0, 0, 0, 0, 4}));
    // BGR24 has no alpha, a single channel cannot go into an RGBA32 image, and a grey image has no
    // red channel.
    EXPECT_FALSE(source.getChannel(grey, Image::ALPHA));
    EXPECT_FALSE(source.getChannel(rgba, Image::RED));
    EXPECT_FALSE(grey.setChannel(grey, Image::RED));
}

TEST(ImageDraw, OutlinesAndClips) {
    Picture image({5, 4}, Image::GREYSCALE, {0});
    image.draw(Rectangle(1, 1, {4, 3}), 1, 0, 1, 2, 255);
    EXPECT_EQ(pixelsOf(image), fromHex("0000000000 0001010101 0001000001 0001010101"));

    image.clear();
    // The left side lies at column -1 and disappears; it is not moved to the image's border.
    image.draw(Rectangle(-1, 0, {3, 3}), 1, 0, 1, 2, 255);
    EXPECT_EQ(pixelsOf(image), fromHex("0101000000 0001000000 0101000000 0000000000"));

    image.clear();
    // Width grows downwards from the points, so rows 0 and 1 stay empty even with the largest
    // width. The extreme coordinates would overflow if their difference were taken as int.
    image.draw(std::list{Point(INT_MIN, 2), Point(INT_MAX, 2)}, UINT_MAX, 3, 3, 3, 255);
    EXPECT_EQ(pixelsOf(image), fromHex("0000000000 0000000000 0303030303 0303030303"));

    Picture yuv({2, 4}, Image::YUV420, {0});
    yuv.draw(std::list{Point(0, 1), Point(1, 1)}, 2, 255, 0, 0, 255);
    EXPECT_EQ(pixelsOf(yuv), fromHex("0000 5151 5151 0000 5b00 ef00"));
}

}  // namespace
}  // namespace quarnel::test
