// Whole streams, against ffmpeg and in both directions.

#include "tests/core/src/codecs/mpeg2/video/Decoding.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "libs/bytes/BitWriter.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"
#include "tests/support/media/RandomStream.h"

namespace quarnel::test {
namespace {

using codecs::DirectionEnum;

// Requires as many samples as ffmpeg gives and at least 50 dB of PSNR in each frame, a mean
// squared error of about 0.65. Equal frames divide by zero, which gives infinity and passes.
void expectLikeFfmpeg(const Bytes& stream) {
    const Clip clip(stream);
    const std::string expected = run(words("ffmpeg -v error -f mpegvideo -i " + clip.path() +
                                           " -fps_mode passthrough -f rawvideo -"));
    const Frames frames = decodeAll(stream);
    ASSERT_FALSE(frames.empty());
    ASSERT_EQ(frames.size() * frames[0].size(), expected.size());
    const auto* sample = reinterpret_cast<const std::uint8_t*>(expected.data());
    for (std::size_t index = 0; index < frames.size(); ++index) {
        double squares = 0;
        for (const int ours : frames[index]) squares += std::pow(ours - *sample++, 2);
        EXPECT_GE(10 * std::log10(255.0 * 255 * frames[index].size() / squares), 50)
            << "frame " << index;
    }
}

Bytes joined(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

Bytes withoutEndCode(Bytes stream) {
    stream.resize(stream.size() - 4);
    return stream;
}

TEST(VideoDecoding, MatchesFfmpegOnItsStreams) {
    // The first entry stays 8, the fixed weight of the intra DC. The rest run from 9 to 48 and
    // differ across the diagonal, such as 16 at index 1 and 25 at index 8, so a transposed matrix
    // would show.
    std::string matrix = "8";
    for (int i = 1; i < 64; ++i) matrix += "," + std::to_string(9 + i * 7 % 40);
    for (const std::string& options : std::vector<std::string>{
             "-c:v mpeg1video -bf 2",
             "-c:v mpeg1video -qscale:v 1 -qmin 1",
             "-bf 2 -b:v 60k",
             "-bf 2 -qscale:v 1 -qmin 1 -dc 11",
             "-bf 2 -vf interlace -r 25 -flags +ilme+ildct -top 1",
             "-bf 2 -vf interlace -r 25 -flags +ilme+ildct -pix_fmt yuv422p",
             "-bf 1 -alternate_scan 1 -dc 9",
             "-intra_vlc 1 -qscale:v 1 -qmin 1",
             "-bf 2 -non_linear_quant 1 -qmax 28 -lumi_mask 0.3 -scplx_mask 0.5",
             "-bf 2 -intra_matrix " + matrix + " -inter_matrix " + matrix,
             "-flags +low_delay -ps 300",
         }) {
        SCOPED_TRACE(options);
        expectLikeFfmpeg(encodeScene(options));
    }
}

TEST(VideoDecoding, MatchesFfmpegAtUnusualSizes) {
    // 90 x 70 does not fill its macroblocks. 2900 lines pass the 175 * 16 = 2800 that slice start
    // codes can number alone, and a width of 4112 does not fit the sequence header's 12 bits. The
    // box blanks all but the first macroblock, inviting skipped runs longer than the 33 that one
    // address increment covers.
    expectLikeFfmpeg(encodeScene("-bf 2", 90, 70));
    const std::string bt601 = "-bf 2 -frames:v 5 -colorspace smpte170m ";
    expectLikeFfmpeg(encodeScene(bt601, 16, 2900));
    expectLikeFfmpeg(encodeScene(bt601 + "-vf drawbox=t=fill:x=16", 4112, 16));
}

TEST(VideoDecoding, MatchesFfmpegOnDualPrime) {
    // Dual prime is allowed only where no B pictures lie between a P picture and its reference,
    // hence -R 0 in the second set.
    for (const std::string options : {"-I 1 -R 2", "-I 1 -R 0 --dualprime-mpeg2"}) {
        SCOPED_TRACE(options);
        expectLikeFfmpeg(encodeWithMjpegTools(options));
    }
}

TEST(VideoDecoding, MatchesFfmpegOnFieldPicturesAndRareSyntax) {
    for (const int chromaFormat : {1, 2, 3}) {
        for (const bool fieldPictures : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "chroma " << chromaFormat << ", fields " << fieldPictures);
            expectLikeFfmpeg(makeRandomStream({chromaFormat, fieldPictures, chromaFormat == 2}));
        }
    }
}

TEST(VideoDecoding, DecodesDPicturesAndMacroblockStuffing) {
    Bytes stream = fromHex("000001b3 020010 13 ffffe018 00000100 0027fff8 00000101");
    bytes::BitWriter bits(stream);
    bits.write(6, 0b00001'0);
    for (int macroblock = 0; macroblock < 2; ++macroblock) {
        bits.write(11, 0b00000001111).ones(2);  // stuffing, the increment and the type
        // 101 announces a 3-bit difference and 111 is +7; 100 and 00 are differences of zero. The
        // closing 1 is the end_of_macroblock bit, which only D pictures have.
        bits.write(6, 0b101'111).write(9, 0b100'100'100).write(4, 0).ones(1);  // luma rises by 7
    }
    bits.alignToByte().write(32, 0x1B7);

    Bytes expected(32 * 16 * 3 / 2, 128);
    // The DC prediction starts at 128 and carries over to the next macroblock: 128 + 7 = 135, then
    // 135 + 7 = 142.
    for (int i = 0; i < 32 * 16; ++i) expected[i] = i % 32 < 16 ? 135 : 142;
    EXPECT_EQ(decodeAll(stream), Frames{expected});
}

/// An I picture's slice of two flat macroblocks, whose luma is 135 and 142.
void writeTwoShades(bytes::BitWriter& bits) {
    bits.write(32, 0x101).write(6, 0b00001'0);
    for (int macroblock = 0; macroblock < 2; ++macroblock) {
        // Increment and type take one bit each, then comes a first luma block of +7. Unlike in a D
        // picture, each block closes with the end-of-block code 10.
        bits.ones(2).write(8, 0b101'111'10);
        for (int block = 1; block < 4; ++block) bits.write(5, 0b100'10);
        bits.write(8, 0b00'10'00'10);
    }
    bits.alignToByte();
}

TEST(VideoDecoding, VectorsStopAtTheEdgesOfTheReference) {
    Bytes stream = fromHex("000001b3 020010 13 ffffe018 00000100 000ffff8");
    bytes::BitWriter bits(stream);
    writeTwoShades(bits);
    bits.write(32, 0x100).write(32, 0x0057FFFB).write(8, 0x80);  // P, f_code 7
    bits.write(32, 0x101).write(6, 0b00001'0);
    // Motion code 4 with f_code 7 gives 3 * 64 + 1 = 193 half samples. The second macroblock adds
    // -(6 * 64 + 1) = -385 to that and lands on -192. Both point far outside the 32 x 16 picture,
    // so the first repeats the right edge, 142, and the second the left edge, 135.
    bits.write(4, 0b1'001).write(13, 0b000011'0'000000).write(13, 0b000011'0'000000);    // +193
    bits.write(4, 0b1'001).write(14, 0b0000011'1'000000).write(14, 0b0000011'1'000000);  // -192
    bits.alignToByte().write(32, 0x1B7);

    Bytes swapped(32 * 16 * 3 / 2, 128);
    for (int i = 0; i < 32 * 16; ++i) swapped[i] = i % 32 < 16 ? 142 : 135;
    EXPECT_EQ(decodeAll(stream).at(1), swapped);
}

TEST(VideoDecoding, FieldVectorsInFramePicturesDoNotWrapVertically) {
    Bytes stream = fromHex(
        "000001b3 010020 13 ffffe018 000001b5 148200010000"
        "00000100 000ffff8 000001b5 8ffff34000");
    bytes::BitWriter bits(stream);
    writeTwoShades(bits);
    bits.write(32, 0x100).write(32, 0x0057FFFB).write(8, 0x80);
    bits.write(32, 0x1B5).write(32, 0x811FF300).write(8, 0);  // f_code 1
    bits.write(32, 0x101).write(6, 0b00001'0).write(6, 0b1'001'01);
    // Both fields take the reference's top field, 16 half lines down, which is 8 field lines or 16
    // frame lines, inside the lower macroblock. f_code 1 reaches from -16 to 15; wrapped to -16,
    // the vector would leave the picture at the top and give 135.
    for (int field = 0; field < 2; ++field) bits.write(13, 0b0'1'0000001100'0);  // (0, +16)
    bits.alignToByte().write(32, 0x1B7);

    EXPECT_EQ(decodeAll(stream).at(1).front(), 142);
}

TEST(VideoDecoding, AnEndCodeAfterACutOffHeaderReleasesTheHeldPicture) {
    const Bytes stream = encodeScene("-frames:v 3", 64, 48);
    // The added P header stops after two bytes, so it must yield no frame of its own, yet not keep
    // the last reference from coming out.
    EXPECT_EQ(decodeAll(joined(withoutEndCode(stream), fromHex("00000100 00d7 000001b7"))),
              decodeAll(stream));
}

TEST(VideoDecoding, RecoversFromAnOversizeSliceAndALostFirstSlice) {
    Bytes stream = encodeScene("-g 1 -frames:v 4", 64, 48);
    const Frames intact = decodeAll(stream);
    // Renumbering the third picture's first slice as 2 leaves that picture without one. The
    // filling goes in front of the first picture's third slice, so it lengthens the second slice
    // past the buffer.
    stream[findCodes(stream, 0x01)[2] + 3] = 0x02;
    stream.insert(stream.begin() + findCodes(stream, 0x03)[0], VideoDecoder::BUFFER_SIZE, 0xFF);
    const Frames frames = decodeAll(stream);
    ASSERT_EQ(frames.size(), 3u);
    EXPECT_NE(frames[0], intact[0]);
    EXPECT_EQ(frames[1], intact[1]);
    EXPECT_EQ(frames[2], intact[3]);
}

TEST(VideoDecoding, ALostFieldCostsItsFrameAlone) {
    const Bytes stream = makeRandomStream({.fieldPictures = true});
    const Frames intact = decodeAll(stream);
    const auto without = [&](int field) {
        auto fields = findCodes(stream, 0x00);
        fields.push_back(findCodes(stream, 0xB7).back());
        Bytes rest = stream;
        rest.erase(rest.begin() + fields[field], rest.begin() + fields[field + 1]);
        return decodeAll(rest);
    };
    // Those of a B picture, and the second of a reference, also of the last one.
    Frames others = intact;
    // Fields 6 and 7 make up the B picture shown third, and either one missing removes it. Field 3
    // belongs to a reference, which is still shown, so the count stays that of the intact stream.
    others.erase(others.begin() + 2);
    EXPECT_EQ(without(6), others);
    EXPECT_EQ(without(7), others);
    const Frames frames = without(3);
    ASSERT_EQ(frames.size(), intact.size());
    EXPECT_EQ(frames[0], intact[0]);
    EXPECT_EQ(without(11).size(), intact.size());
}

TEST(VideoDecoding, ChunksOfOneByteChangeNothing) {
    const Bytes stream = encodeScene("-bf 2 -b:v 100k", 64, 48);
    VideoDecoder decoder;
    EXPECT_EQ(decodeAll(decoder, stream, 1), decodeAll(stream));
}

TEST(VideoDecoding, OnlyAnEndCodeReleasesTheLastPictures) {
    VideoDecoder decoder;
    // Two of the 20 pictures stay inside, and flush() does not bring them out. The end code does
    // when fed to the same decoder, so initialize(), which feed calls again, must not discard
    // them.
    EXPECT_EQ(decodeAll(decoder, withoutEndCode(encodeScene(""))).size(), 18u);
    Image image;
    EXPECT_TRUE(decoder.flush());
    EXPECT_FALSE(decoder.decode(image));
    EXPECT_EQ(decodeAll(decoder, fromHex("000001b7")).size(), 2u);
}

TEST(VideoDecoding, DropsTheLeadingPicturesOfAnOpenGroup) {
    const Bytes stream = encodeScene("-bf 2");
    const Frames all = decodeAll(stream);
    const std::size_t insideFirstGroup = findCodes(stream, 0x00)[1];
    EXPECT_EQ(decodeAll(std::span(stream).subspan(insideFirstGroup)),
              Frames(all.begin() + 6, all.end()));
}

TEST(VideoDecoding, FollowsAChangeOfChromaFormatOrSize) {
    const Bytes first = encodeScene("");
    for (const Bytes& second : {encodeScene("-pix_fmt yuv422p"), encodeScene("", 320, 240)}) {
        // Without the end code, the new sequence header itself has to bring out the pictures still
        // held from the first stream.
        const Frames frames = decodeAll(joined(withoutEndCode(first), second));
        ASSERT_EQ(frames.size(), 40u);
        EXPECT_EQ(Frames(frames.begin(), frames.begin() + 20), decodeAll(first));
        EXPECT_EQ(Frames(frames.begin() + 20, frames.end()), decodeAll(second));
    }
}

TEST(VideoDecoding, GivesTheColoursThatTheStreamDescribes) {
    const Bytes stream = joined(withoutEndCode(encodeScene("-bf 2 -colorspace bt709")),
                                encodeScene("-bf 2 -colorspace smpte170m"));
    const Bytes expected = decodeVideo(Clip(stream).path(), "bgr24");
    // Covers both ways to BGR: converting a decoded YUV image, and letting the decoder write BGR.
    // Each half of the stream must get its own matrix.
    for (const auto colorSpace : {Image::YUV420, Image::BGR24}) {
        VideoDecoder decoder;
        Image image(colorSpace, Image::TOP_LEFT), colors;
        Bytes shown;
        feed(decoder, stream, 997, [&] {
            while (decoder.decode(image) && image.convert(colors, Image::BGR24)) {
                shown = joined(std::move(shown), samplesOf(colors));
            }
        });
        ASSERT_EQ(shown.size(), expected.size());
        double difference = 0;
        for (std::size_t i = 0; i < shown.size(); ++i) difference += abs(shown[i] - expected[i]);
        EXPECT_LT(difference / shown.size(), 1.5) << colorSpace;
    }
}

TEST(VideoDecoding, ReversePlayIsForwardPlayReversed) {
    for (const Bytes& stream : {
             encodeScene("-bf 2 -flags +cgop -sc_threshold 1000000000"),
             encodeScene("-bf 2"),
             encodeScene("-g 1"),
             withoutEndCode(encodeScene("")),
             joined(encodeScene("-frames:v 7"), encodeScene("-flags +low_delay", 64, 48)),
         }) {
        Frames expected = decodeAll(stream);
        std::ranges::reverse(expected);
        for (const std::size_t longestChunk : {1, 50'000}) {
            VideoDecoder decoder;
            decoder.setDirection(DirectionEnum::REVERSE);
            decoder.scanInReverse(false);
            const Frames frames = decodeAll(decoder, stream, longestChunk);
            EXPECT_EQ(frames.size(), expected.size());
            EXPECT_TRUE(frames == expected);
        }
    }
}

TEST(VideoDecoding, ReversesAGroupTooLargeToHoldAtOnce) {
    // Frames of 8 MB, cheap to make and to decode: only their corners are coded.
    Bytes stream = encodeScene("-g 40 -bf 2 -frames:v 44 -sc_threshold 1000000000", 64, 48);
    // Every sequence header is patched, as one with the old size would change the picture size
    // midway. At 2560 * 2160 * 1.5 bytes a frame, a group of 40 takes about 330 MB.
    for (const std::size_t at : findCodes(stream, 0xB3)) {
        std::ranges::copy(fromHex("A00870"), stream.begin() + at + 4);  // 2560 x 2160
    }
    const auto corners = [&](DirectionEnum direction) {
        VideoDecoder decoder;
        decoder.setDirection(direction);
        decoder.scanInReverse(false);
        Image image(Image::YUV420, Image::TOP_LEFT);
        Frames frames;
        feed(decoder, stream, 5000, [&] {
            while (decoder.decode(image)) {
                frames.emplace_back(image.getBaseAddress(), image.getBaseAddress() + 32);
            }
        });
        return frames;
    };
    Frames expected = corners(DirectionEnum::FORWARD);
    ASSERT_EQ(expected.size(), 44u);
    std::ranges::reverse(expected);
    EXPECT_EQ(corners(DirectionEnum::REVERSE), expected);
}

TEST(VideoDecoding, PassesOverASequenceOfAbsurdSize) {
    const Bytes stream = encodeScene("-frames:v 12");
    Bytes damaged = stream;
    const std::size_t extension = findCodes(stream, 0xB5)[0];
    // Sets both extension bits of each size, which adds 3 * 4096 = 12288: 176 x 144 becomes 12464
    // x 12432. Only the first sequence extension is changed, so the second group, from frame 6,
    // decodes again.
    damaged[extension + 5] |= 0x01;  // the top bits of the width and the height
    damaged[extension + 6] |= 0xE0;
    const Frames all = decodeAll(stream);
    EXPECT_TRUE(decodeAll(damaged) == Frames(all.begin() + 6, all.end()));
}

TEST(VideoDecoding, TakesNoColorSpaceBeforeItHasInput) {
    const Bytes stream = encodeScene("-frames:v 2");
    VideoDecoder decoder;
    // A failed call with an RGB image must not settle the output format, for the YUV images that
    // follow have to be filled as usual.
    Image early(Image::RGB24, Image::TOP_LEFT);
    EXPECT_FALSE(decoder.initialize() && decoder.decode(early));
    EXPECT_TRUE(decodeAll(decoder, stream) == decodeAll(stream));
}

TEST(VideoDecoding, ReversePlayScansAndSkips) {
    const Bytes stream = encodeScene("-frames:v 18");
    const Frames all = decodeAll(stream);
    VideoDecoder decoder;
    decoder.setDirection(DirectionEnum::REVERSE);
    EXPECT_FALSE(decoder.setImageTimestamp(1));
    EXPECT_EQ(decodeAll(decoder, stream), (Frames{all[12], all[6], all[0]}));
    EXPECT_EQ(decoder.getFramesSkipped(), 5u);

    decoder.reset();
    decoder.scanInReverse(false);
    decoder.setFramesToSkip(4);
    // Counting back from 17, four frames are passed over before each one shown: 17 to 14, then 13;
    // 12 to 9, then 8; 7 to 4, then 3.
    EXPECT_EQ(decodeAll(decoder, stream), (Frames{all[13], all[8], all[3]}));

    const Bytes fields = makeRandomStream({.fieldPictures = true});
    decoder.reset();
    decoder.scanInReverse(true);
    EXPECT_EQ(decodeAll(decoder, fields).size(), 1u);
    EXPECT_EQ(decoder.getFramesSkipped(), decodeAll(fields).size() - 1);
}

TEST(VideoDecoding, SurvivesDamage) {
    const Bytes streams[] = {
        encodeScene("-c:v mpeg1video -bf 2 -frames:v 8", 48, 32),
        encodeScene("-bf 2 -flags +ilme+ildct -pix_fmt yuv422p -frames:v 8", 48, 32),
    };
    Mutator mutator(2);
    for (int round = 0; round < 1200; ++round) {
        Bytes stream = streams[round % 2];
        // Random coding extensions reach field pictures, every motion type and the longest vectors.
        for (const std::size_t at : findCodes(stream, 0xB5)) {
            if (round % 3 == 0 && stream[at + 4] >> 4 == 8) {
                stream[at + 5 + mutator.below(3)] = mutator.below(256);
            }
        }
        VideoDecoder decoder;
        // The divisors 2, 3, 5 and 7 share no factor, so each mix of stream, changed extensions,
        // direction and color space recurs every 210 rounds, at least five times in 1200.
        decoder.setDirection(round % 5 ? DirectionEnum::FORWARD : DirectionEnum::REVERSE);
        decoder.scanInReverse(false);
        Image image(round % 7 ? Image::YUV420 : Image::BGR24, Image::TOP_LEFT);
        feed(decoder, mutator.mutate(stream), 4000, [&] {
            while (decoder.decode(image)) ASSERT_NE(image.getBaseAddress(), nullptr);
        });
    }
}

}  // namespace
}  // namespace quarnel::test
