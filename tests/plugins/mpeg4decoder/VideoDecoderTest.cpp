/*
 * Checks the MPEG-4 video decoder against clips made from recipes and against what ffmpeg and its
 * probe report about them. The bytes of a clip go through play, or through read and takePictures
 * directly where a test has to act between packets, and the pictures are compared by PSNR or for
 * equality. Because the decoder holds pictures back, the manual loops flush at the end and take
 * pictures once more. Several tests count on where the key pictures of kRecipe fall, so its
 * numbers can't be changed alone.
 */
#include "quarnel/thirdparty/mainconcept/mpeg4/VideoDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/plugins/support/Video.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using thirdparty::mainconcept::mpeg4::VideoDecoder;

// With a key picture every 9 and two B-VOPs between references, the pictures 0, 9, 18 and 27 are
// I-VOPs. The stream stores them in decoding order: I0 P3 B1 B2 P6 B4 B5 I9 B7 B8 P12. Tests below
// use packet indices 7 and 10 and picture index 9 from this order.
const ClipRecipe kRecipe = {.format = "m4v",
                            .video = "mpeg4",
                            .frames = 28,
                            .keyInterval = 9,
                            .bFrames = 2,
                            .options = "-vf setsar=10/11"};

TEST(MPEG4Decoder, AgreesWithFfmpegInBothDirections) {
    const Clip clip(kRecipe);
    const Pictures expected = referencePictures(clip, 176 * 144 * 3 / 2);
    // Single bytes split every start code and header across reads, while 5000 bytes can hold
    // several small pictures at once. The result must not depend on the chunk size.
    for (const std::size_t chunk : {1, 5000}) {
        VideoDecoder decoder;
        EXPECT_GE(worstPSNR(play(decoder, clip.bytes(), chunk), expected), 50);

        double value = 0;
        Size size;
        EXPECT_TRUE(decoder.getFrameSize(size));
        EXPECT_EQ(size, Size(176, 144));
        EXPECT_TRUE(decoder.getAspectRatio(value));
        // The pixels are not square: 176 / 144 is multiplied by the 10/11 from setsar, which gives
        // about 1.111.
        EXPECT_DOUBLE_EQ(value, 176.0 / 144 * 10 / 11);
        EXPECT_TRUE(decoder.getFramePeriod(value));
        EXPECT_DOUBLE_EQ(value, 40);

        decoder.setDirection(codecs::DirectionEnum::REVERSE);
        // Reverse play starts out by scanning, which shows just the I-VOPs, last one first. After
        // scanInReverse(false) below, all 28 pictures must come out backwards.
        EXPECT_GE(worstPSNR(play(decoder, clip.bytes(), chunk),
                            {expected[27], expected[18], expected[9], expected[0]}),
                  50);
        decoder.reset();
        decoder.scanInReverse(false);
        EXPECT_GE(
            worstPSNR(play(decoder, clip.bytes(), chunk), {expected.rbegin(), expected.rend()}),
            50);
    }
}

// A decoder that begins with an open group meets pictures that lean on what came before.
TEST(MPEG4Decoder, KeepsInterlacedPicturesOfOpenGroups) {
    ClipRecipe recipe = kRecipe;
    recipe.options = "-flags +ildct+ilme";
    const Clip clip(recipe);
    const Bytes bytes = clip.bytes();
    Pictures expected = referencePictures(clip, 176 * 144 * 3 / 2);
    VideoDecoder decoder;
    // Packet 7 is I9 in decoding order. B7 and B8 follow it in the stream but also need P6, which
    // this decoder never received, so the first picture expected is number 9.
    const ProbedPacket secondKey = probePackets(clip.path())[7];
    ASSERT_TRUE(secondKey.key);
    EXPECT_GE(worstPSNR(play(decoder, std::span(bytes).subspan(*secondKey.position)),
                        {expected.begin() + 9, expected.end()}),
              50);

    decoder.setDirection(codecs::DirectionEnum::REVERSE);
    decoder.scanInReverse(false);
    std::ranges::reverse(expected);
    EXPECT_GE(worstPSNR(play(decoder, bytes), expected), 50);
}

TEST(MPEG4Decoder, TimestampsAndTypesFollowTheirPictures) {
    const Clip clip(kRecipe);
    const Bytes bytes = clip.bytes();
    using Shown = std::vector<std::pair<std::uint64_t, char>>;
    // Uses the byte position of a packet as its timestamp, so that a shown picture can be traced
    // to the packet it came from. ffmpeg's pkt_pos gives the same number for comparison.
    const auto shownBy = [&, units = probePackets(clip.path())](VideoDecoder& decoder) {
        Shown shown;
        Pictures pictures;
        const auto note = [&] {
            // The timestamp is pushed as 0 and then filled in place by the next line. The coding
            // type picks the letter, so 0 becomes 'I' and 2 becomes 'B'.
            shown.emplace_back(0, "IPBS"[decoder.getVOPCodingType()]);
            EXPECT_TRUE(decoder.getImageTimestamp(shown.back().first));
        };
        // The same decoder is passed in three times, so it has to start over here.
        decoder.initialize();
        decoder.reset();
        for (const ProbedPacket& unit : units) {
            decoder.setImageTimestamp(*unit.position);
            decoder.read(&bytes[*unit.position], unit.size);
            takePictures(decoder, pictures, Image::BGR24, note);
        }
        decoder.flush();
        takePictures(decoder, pictures, Image::BGR24, note);
        return shown;
    };
    Shown expected;
    for (const ProbeRecord& frame : probe(clip.path(), "frame")) {
        expected.emplace_back(std::stoull(frame.at("pkt_pos")), frame.at("pict_type")[0]);
    }
    VideoDecoder decoder;
    EXPECT_EQ(shownBy(decoder), expected);

    decoder.setFrameReorderingEnabled(false);
    // Pairs sort by position first, and positions grow in decoding order, which is the order
    // expected without reordering.
    std::ranges::sort(expected);
    EXPECT_EQ(shownBy(decoder), expected);

    decoder.setFrameReorderingEnabled(true);
    decoder.setSkipMode(VideoDecoder::SKIP_B_VOPS);
    // The list is still sorted by position. That is right even with reordering on, since I- and
    // P-VOPs alone are decoded and shown in the same order.
    std::erase_if(expected, [](const auto& picture) { return picture.second == 'B'; });
    EXPECT_EQ(shownBy(decoder), expected);
}

class FlushedMPEG4 : public testing::TestWithParam<std::string> {};

// Xvid fills the places of B-VOPs that it sends early with VOPs that are not coded.
INSTANTIATE_TEST_SUITE_P(Encoders, FlushedMPEG4, testing::Values("mpeg4", "libxvid"));

TEST_P(FlushedMPEG4, GoesOnAtAnyPicture) {
    ClipRecipe recipe = kRecipe;
    recipe.video = GetParam();
    const Clip clip(recipe);
    const Bytes bytes = clip.bytes();
    const auto units = probePackets(clip.path());
    VideoDecoder undisturbed;
    const Pictures expected = play(undisturbed, bytes);
    // The last round flushes after every picture.
    for (std::size_t flushed = 0; flushed <= units.size(); ++flushed) {
        VideoDecoder decoder;
        decoder.initialize();
        Pictures pictures;
        // A flush between whole pictures loses no data, so none of them may be flagged.
        const auto check = [&] { EXPECT_FALSE(decoder.frameHasErrors()); };
        for (std::size_t i = 0; i < units.size(); ++i) {
            decoder.read(&bytes[*units[i].position], units[i].size);
            takePictures(decoder, pictures, Image::YUV420, check);
            // In the last round flushed equals units.size(), which no i reaches, hence the
            // separate condition. The last packet is followed by a flush in all rounds, or the
            // picture still held would be missing.
            if (i == flushed || flushed == units.size() || i + 1 == units.size()) decoder.flush();
            takePictures(decoder, pictures, Image::YUV420, check);
        }
        // A flush can release a held reference before the B-VOPs that would have been shown ahead
        // of it, so just the set of pictures has to match, not their order.
        EXPECT_TRUE(std::ranges::is_permutation(pictures, expected)) << "after " << flushed;
    }
}

TEST(MPEG4Decoder, FlagsWhatLeansOnAPictureThatAFlushHasCut) {
    const Clip clip(kRecipe);
    const Bytes bytes = clip.bytes();
    VideoDecoder undisturbed;
    const Pictures expected = play(undisturbed, bytes);
    VideoDecoder decoder;
    decoder.initialize();
    Pictures whole;
    Pictures taken;
    const auto take = [&] {
        takePictures(decoder, taken, Image::YUV420, [&] {
            if (!decoder.frameHasErrors()) whole.push_back(taken.back());
        });
    };
    const ProbedPacket cut = probePackets(clip.path())[10];  // the P-VOP behind the second I-VOP
    const std::size_t middle = *cut.position + cut.size / 2;
    // The first part ends inside P12 and the flush drops its rest; the second part begins with
    // bytes that have no header in front.
    for (const auto& [start, end] : {std::pair(std::size_t{0}, middle), {middle, bytes.size()}}) {
        decoder.read(&bytes[start], end - start);
        take();
        decoder.flush();
        take();
    }
    EXPECT_EQ(taken.size(), expected.size());
    // P12 is cut, and the pictures 10 to 17 lean on it directly or through P15. From 0 to 9 and
    // from 18 to 27 nothing is affected, which leaves 20 and puts the bound well below.
    EXPECT_GT(whole.size(), 15u);
    // A picture without the error flag must equal an undisturbed one exactly; a slightly wrong one
    // that is not flagged fails here.
    for (const auto& picture : whole) EXPECT_TRUE(std::ranges::count(expected, picture));
}

TEST(MPEG4Decoder, KeepsEveryPictureWhereTheSizeChanges) {
    const Clip small(kRecipe);
    const Clip smaller({.format = "m4v", .video = "mpeg4", .width = 96, .height = 64});
    Bytes stream = small.bytes();
    // The second stream follows without a flush, so the decoder must still deliver the last
    // picture it holds at 176x144 before it goes over to 96x64.
    std::ranges::copy(smaller.bytes(), std::back_inserter(stream));
    Pictures expected = referencePictures(small, 176 * 144 * 3 / 2);
    std::ranges::copy(referencePictures(smaller, 96 * 64 * 3 / 2), std::back_inserter(expected));
    VideoDecoder decoder;
    EXPECT_GE(worstPSNR(play(decoder, stream, 5000), expected), 50);
}

TEST(MPEG4Decoder, SurvivesDamage) {
    const Bytes valid = Clip({.format = "m4v",
                              .video = "mpeg4",
                              .width = 64,
                              .height = 48,
                              .frames = 12,
                              .keyInterval = 6,
                              .bFrames = 2})
                            .bytes();
    Mutator mutator(4);
    // Nothing is compared: the test passes if all rounds end without a crash or an exception. The
    // remainders by 2 and 3 pair both directions with both output formats within six rounds.
    for (int round = 0; round < 300; ++round) {
        VideoDecoder decoder;
        decoder.setDirection(static_cast<codecs::DirectionEnum>(round % 2));
        decoder.scanInReverse(false);
        play(decoder, mutator.mutate(valid), 1 + mutator.below(2000),
             round % 3 ? Image::YUV420 : Image::BGR24);
    }
}

}  // namespace
}  // namespace quarnel::test
