// What travels with the frames: headers, timestamps and user data; skipping; the subclass hooks.

#include <gmock/gmock.h>

#include <algorithm>

#include "libs/bytes/BitWriter.h"
#include "quarnel/base/Buffer.h"
#include "tests/core/src/codecs/mpeg2/video/Decoding.h"
#include "tests/support/media/RandomStream.h"

namespace quarnel::test {
namespace {

using namespace codecs::mpeg2;
using testing::ElementsAre;

/// Shown as I B B P, coded as I P B B.
Bytes fourPictures() {
    return encodeScene("-bf 2 -frames:v 4", 64, 48);
}

void insertUnit(Bytes& stream, std::size_t at, std::uint8_t code, const Bytes& payload) {
    stream.insert(stream.begin() + at, payload.begin(), payload.end());
    stream.insert(stream.begin() + at, {0, 0, 1, code});
}

/// "s" after the sequence header, and after each picture header its number in the stream.
Bytes withUserData(Bytes stream) {
    const auto firstSlices = findCodes(stream, 0x01);
    // Working from the last picture back keeps the positions already found valid, as each
    // insertion shifts only what follows it.
    for (std::size_t i = firstSlices.size(); i-- > 0;) {
        insertUnit(stream, firstSlices[i], 0xB2, {std::uint8_t('0' + i)});
    }
    insertUnit(stream, findCodes(stream, 0xB8)[0], 0xB2, {'s'});
    return stream;
}

std::string take(Buffer& buffer) {
    std::string text;
    buffer.read(text, buffer.getLength());
    return text;
}

/// What each call gave, feeding single bytes: the user data, and '#' for an image.
std::string traceUserData(VideoDecoder& decoder, const Bytes& stream) {
    std::string trace;
    Image image;
    Buffer userData;
    feed(decoder, stream, 1, [&] {
        // A call may yield user data, an image or both, as the bits of `type` tell, and zero ends
        // the loop. Data 0 with an image is noted as "0# ", an image alone as "# ".
        while (const auto type = decoder.decode(image, userData)) {
            trace += take(userData) + (type & VideoDecoder::DECODED_IMAGE ? "# " : " ");
        }
    });
    return trace;
}

TEST(VideoInterface, RefusesUseWithoutInitializationOrInput) {
    VideoDecoder decoder;
    Image image;
    Buffer buffer;
    buffer.write("abc");
    EXPECT_FALSE(decoder.read(buffer, 1));
    EXPECT_EQ(decoder.decode(image, buffer), VideoDecoder::DECODED_NONE);
    ASSERT_TRUE(decoder.initialize());
    EXPECT_FALSE(decoder.decode(image));
    EXPECT_FALSE(decoder.read(nullptr, 1));
    EXPECT_FALSE(decoder.read(buffer, 0));
    // The buffer holds 3 bytes, so asking for 4 must fail and take nothing: the next read of 2
    // leaves exactly 1.
    EXPECT_FALSE(decoder.read(buffer, 4));
    EXPECT_TRUE(decoder.read(buffer, 2));
    EXPECT_EQ(buffer.getLength(), 1u);
}

TEST(VideoInterface, ReportsHeadersAndCropsToTheDisplayExtension) {
    Bytes stream = encodeScene(
        "-frames:v 2 -r 30000/1001 -aspect 16:9 -maxrate 800k -bufsize 327680 "
        "-flags +ildct -top 1 -dc 10 -gop_timecode 01:02:03;04",
        90, 70);
    Bytes display, centre;
    // Extension 2: 0x23 holds the identifier, video format 1 (PAL) and the flag for the three
    // colour bytes, the last of which is matrix 3. The display size is 80 x 200.
    bytes::BitWriter(display)
        .write(8, 0x23)
        .write(24, 0x010203)
        .write(14, 80)
        .ones(1)
        .write(14, 200)
        .alignToByte();
    // Extension 7 with two frame centres, (1, 2) and (0xFFFF, 4). Each offset takes 17 bits with
    // its marker, so 3 is a 1 and the marker, and 9 is a 4 and the marker.
    bytes::BitWriter(centre)
        .write(4, 7)
        .write(17, 3)
        .write(17, 5)
        .write(17, 0x1FFFF)
        .write(17, 9)
        .alignToByte();
    insertUnit(stream, findCodes(stream, 0x01)[0], 0xB5, centre);
    insertUnit(stream, findCodes(stream, 0xB8)[0], 0xB5, display);

    VideoDecoder decoder;
    Image image(Image::YUV444, Image::TOP_LEFT);
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    ASSERT_TRUE(decoder.decode(image));
    // The display width of 80 crops the 90 columns; its height of 200 exceeds the 70 lines and
    // changes nothing. The image's YUV444 gives way to the stream's own planar format.
    EXPECT_EQ(image.getSize(), Size(80, 70));
    EXPECT_EQ(image.getColorSpace(), Image::YUV420);

    Sequence sequence;
    GOP gop;
    Picture shown, decoded;
    double period = 0, ratio = 0;
    unsigned byteRate = 0;
    ASSERT_TRUE(decoder.getSequence(sequence));
    ASSERT_TRUE(decoder.getGOP(gop));
    ASSERT_TRUE(decoder.getPicture(shown));
    ASSERT_TRUE(decoder.getDecodePicture(decoded));
    ASSERT_TRUE(decoder.getFramePeriod(period));
    ASSERT_TRUE(decoder.getAspectRatio(ratio));
    ASSERT_TRUE(decoder.getByteRate(byteRate));
    // The period is in milliseconds: 1001 / 30000 s is about 33.37 ms. The byte rate is 800000 /
    // 8, and the buffer size 327680 / 8.
    EXPECT_DOUBLE_EQ(period, 1001.0 / 30);
    EXPECT_DOUBLE_EQ(ratio, 16.0 / 9);
    EXPECT_EQ(byteRate, 100'000u);
    // An interlaced sequence rounds its height up to a multiple of 32, so 70 lines become 96, not
    // 80.
    EXPECT_EQ(Size(sequence.getWidth(), sequence.getHeight()), Size(96, 96));
    EXPECT_EQ(sequence.getVBVBufferSize(), 40'960u);
    EXPECT_EQ(sequence.getVideoFormat(), Sequence::FORMAT_PAL);
    EXPECT_EQ(sequence.getMatrixCoefficients(), 3);
    EXPECT_THAT((std::vector<int>{gop.getDropFrameFlag(), gop.getHours(), gop.getMinutes(),
                                  gop.getSeconds(), gop.getPictures()}),
                ElementsAre(1, 1, 2, 3, 4));
    EXPECT_EQ(shown.getCodingType(), Picture::CODING_I);
    EXPECT_EQ(shown.getIntraDCPrecision(), 2);
    EXPECT_TRUE(shown.getTopFieldFirstFlag());
    EXPECT_EQ(decoded.getCodingType(), Picture::CODING_P);

    int x = 0, y = 0;
    shown.getDisplayOffset(0, x, y);
    EXPECT_EQ(std::pair(x, y), std::pair(1, 2));
    decoded.getDisplayOffset(0, x, y);  // inherits the last one
    EXPECT_EQ(std::pair(x, y), std::pair(0xFFFF, 4));
}

TEST(VideoInterface, CopesWithAnOddSizeAnEmptyDisplayAndAHugeRate) {
    Bytes stream = encodeScene("-frames:v 2", 91, 71);
    const std::size_t extension = findCodes(stream, 0xB5)[0] + 4;
    // Five ones at the top of the 30-bit rate, in units of 50 bytes a second, make about 52 *
    // 10^9, more than 32 bits hold, so the result must stop at the largest value.
    stream[extension + 2] |= 0x1F;  // the top bits of the bit rate
    // Both display sizes are zero here and must not crop; 91 x 71 is rounded up to even numbers.
    insertUnit(stream, findCodes(stream, 0xB8)[0], 0xB5, fromHex("2A 0002 0000"));

    VideoDecoder decoder;
    Image image(Image::YUV420, Image::TOP_LEFT);
    unsigned byteRate = 0;
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    ASSERT_TRUE(decoder.decode(image));
    ASSERT_TRUE(decoder.getByteRate(byteRate));
    EXPECT_EQ(image.getSize(), Size(92, 72));
    EXPECT_EQ(byteRate, std::numeric_limits<unsigned>::max());
}

TEST(VideoInterface, EachPictureKeepsItsTimestamp) {
    // The numbers count picture headers in coded order. The P picture is coded before the B
    // pictures that are shown ahead of it, hence 0, 2, 3, 1. With field pictures every field is
    // numbered and a frame keeps the number of its first, so all are even.
    const std::pair<Bytes, std::vector<std::uint64_t>> cases[] = {
        {fourPictures(), {0, 2, 3, 1}},
        {encodeScene("-g 1 -frames:v 4", 64, 48), {0, 1, 2, 3}},
        {makeRandomStream({.fieldPictures = true}), {0, 2, 6, 8, 4, 10}},
    };
    for (const auto& [stream, expected] : cases) {
        auto cuts = findCodes(stream, 0x00);
        cuts.front() = 0;
        cuts.push_back(stream.size());
        VideoDecoder decoder;
        decoder.initialize();
        Image image;
        std::vector<std::uint64_t> timestamps;
        for (std::size_t picture = 0; picture + 1 < cuts.size(); ++picture) {
            decoder.setImageTimestamp(picture);
            decoder.read(&stream[cuts[picture]], cuts[picture + 1] - cuts[picture]);
            while (decoder.decode(image)) {
                EXPECT_TRUE(decoder.getImageTimestamp(timestamps.emplace_back()));
            }
        }
        EXPECT_EQ(timestamps, expected);
    }
}

TEST(VideoInterface, APictureKeepsItsTimestampWhereItsChunkEndsInItsHeader) {
    const Bytes stream = fourPictures();
    // The chunk ends after 1 or 3 bytes of the start code, or two bytes into the header. The
    // timestamp belongs to the picture whose start code begins in the chunk, even where the code
    // is not complete yet.
    for (const std::size_t reach : {1, 3, 6}) {
        VideoDecoder decoder;
        decoder.initialize();
        Image image;
        std::vector<std::uint64_t> timestamps;
        std::size_t from = 0;
        const auto readTo = [&](std::size_t end) {
            decoder.read(&stream[from], end - from);
            from = end;
            while (decoder.decode(image)) decoder.getImageTimestamp(timestamps.emplace_back());
        };
        for (const std::size_t start : findCodes(stream, 0x00)) {
            decoder.setImageTimestamp(start);
            readTo(start + reach);
        }
        readTo(stream.size());
        const auto starts = findCodes(stream, 0x00);
        EXPECT_THAT(timestamps, ElementsAre(starts[0], starts[2], starts[3], starts[1]));
    }
}

TEST(VideoInterface, DeliversUserDataInEitherOrder) {
    const Bytes stream = withUserData(fourPictures());
    VideoDecoder decoder;
    // Data comes with its own picture, in the order shown. A skipped picture still hands over its
    // data, without an image.
    EXPECT_EQ(traceUserData(decoder, stream), "s 0# 2# 3# 1# ");
    EXPECT_EQ(decoder.getUserDataType(), VideoDecoder::USER_DATA_PICTURE);
    EXPECT_EQ(traceUserData(decoder, withUserData(encodeScene("-g 1 -frames:v 3", 64, 48))),
              "s 0# 1# 2# ");

    decoder.setFramesToSkip(1);
    EXPECT_EQ(traceUserData(decoder, stream), "s 0 2# 3 1# ");

    decoder.reset();
    decoder.reorderUserData(false);
    // Without reordering, data comes in stream order and images follow apart from it; the final
    // image waits for the end code.
    EXPECT_EQ(traceUserData(decoder, stream), "s 0 1 # 2 # 3 # # ");
    decoder.setFramesToSkip(1);
    EXPECT_EQ(traceUserData(decoder, stream), "s 0 1 2 # 3 # ");
}

TEST(VideoInterface, DeliversUserDataAloneAndJoinsUnits) {
    Bytes stream = withUserData(fourPictures());
    insertUnit(stream, findCodes(stream, 0x01)[0], 0xB2, {'x'});
    VideoDecoder decoder;
    Buffer userData;
    std::vector<std::string> blocks;
    feed(decoder, stream, 7, [&] {
        while (decoder.decode(userData)) blocks.push_back(take(userData));
    });
    // Units in a row become one block, with 00 00 01 between them but not the code B2. The length
    // of 5 keeps the NULs from ending the string.
    EXPECT_THAT(blocks, ElementsAre("s", std::string("0\0\0\1x", 5), "2", "3", "1"));
}

TEST(VideoInterface, SkipsFrames) {
    const Bytes stream = encodeScene("-bf 2 -frames:v 9", 64, 48);
    const Frames all = decodeAll(stream);
    VideoDecoder decoder;
    decoder.initialize();
    decoder.setFramesToSkip(2);
    // Two frames are passed over before each one shown, counted in display order. getFramesSkipped
    // gives those ahead of the last image, not all six.
    EXPECT_EQ(decodeAll(decoder, stream), (Frames{all[2], all[5], all[8]}));
    EXPECT_EQ(decoder.getFramesSkipped(), 2u);

    decoder.setReturnOnSkippedFrames(true);
    Image image;
    std::string trace;
    feed(decoder, stream, 500, [&] {
        while (decoder.decode(image)) trace += decoder.lastFrameSkipped() ? '-' : '#';
    });
    EXPECT_EQ(trace, "--#--#--#");
}

TEST(VideoInterface, ConvertsToTheFirstImagesColorSpace) {
    for (const bool fieldPictures : {false, true}) {
        const Bytes stream = makeRandomStream({.chromaFormat = 2, .fieldPictures = fieldPictures});
        VideoDecoder decoder;
        const Frames converted = decodeAll(decoder, stream, 997, Image::BGR24);
        const Frames planar = decodeAll(stream);
        ASSERT_EQ(converted.size(), planar.size());
        const Bytes &yuv = planar.back(), &bgr = converted.back();
        const std::size_t pixels = bgr.size() / 3;
        for (std::size_t i = 0; i < pixels; ++i) {
            // BT.601 red from limited range. In 4:2:2 the Cr plane follows the luma and half as
            // many Cb samples, so it starts at 3/2 of the pixels, and i / 2 finds the sample
            // because the width is even.
            const double red = 1.164 * (yuv[i] - 16) + 1.596 * (yuv[pixels * 3 / 2 + i / 2] - 128);
            ASSERT_NEAR(bgr[3 * i + 2], std::clamp(red, 0.0, 255.0), 1.25) << i;
        }
    }
}

/// Notes the hooks: '[' a picture, '.' a slice, then its buffers and whether it is a second field.
class TracingDecoder : public VideoDecoder {
public:
    TracingDecoder() { setHWAccelerationEnabled(true); }

    std::string trace(const Bytes& stream) {
        unsigned index = 0;
        feed(*this, stream, 300, [&] {
            while (forwardDecode(nullptr, &index)) _trace += "show" + std::to_string(index);
        });
        return _trace;
    }

private:
    void stateReset() override { _trace += 'R'; }
    void pictureStart() override { _trace += '['; }
    void handleSlice(unsigned char* data, unsigned length, unsigned char code, unsigned column,
                     unsigned row) override {
        // A slice must not end in two zero bytes, such as those of the start code that follows it.
        EXPECT_NE(data[length - 1] | data[length - 2], 0);
        if (column == 0 && row + 1 == code && row < 3) _trace += '.';
    }
    void pictureEnd(Sequence*, Picture*, bool firstField, unsigned char matrices[][64]) override {
        // In the default intra matrix index 2 is 19 in row order but 16 in zigzag order, so this
        // checks that the hook gets rows. Matrix 3 is flat 16 by default.
        EXPECT_EQ(matrices[0][2], 19);
        EXPECT_EQ(matrices[3][63], 16);
        unsigned current, forward, backward;
        getFrameBufferIndices(current, forward, backward);
        for (const unsigned index : {current, forward, backward}) _trace += std::to_string(index);
        _trace += firstField ? "]" : "']";
    }

    std::string _trace;
};

TEST(VideoInterface, CallsTheHooksOfASubclass) {
    EXPECT_EQ(TracingDecoder().trace(fourPictures()),
              "RR[...200][...120]show2[...021]show0[...021]show0show1R");
    // Both fields of a frame share a buffer, and 2 is shown only after the second field of the
    // next reference.
    EXPECT_THAT(TracingDecoder().trace(makeRandomStream({.fieldPictures = true})),
                testing::StartsWith("RR[...200][...200'][...120][...120']show2"));
}

}  // namespace
}  // namespace quarnel::test
