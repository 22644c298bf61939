/*
 * Checks the program stream decoders, forward and reverse, against ffmpeg, and has ffmpeg decode
 * what the encoder writes. Other tests compare headers byte by byte, or feed the encoder's output
 * back to the decoders with bad maps and false start codes mixed in. The last one damages a stream
 * at random.
 */
#include <gmock/gmock.h>

#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamEncoder.h"
#include "tests/core/src/codecs/mpeg2/systems/Demultiplexing.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using testing::ElementsAre;

constexpr int kVideo = 0xE0;
constexpr int kAudio = 0xC0;

ProgramStreamMap mapOfOneStream() {
    ProgramStreamMap map;
    Buffer none;
    map.setVersionNumber(3);
    map.addElementaryStream(0x1B, kVideo, none);
    return map;
}

TEST(ProgramStream, GivesWhatFfmpegGivesInBothDirections) {
    for (const char* format : {"vob", "mpeg"}) {  // The second has MPEG-1 headers.
        SCOPED_TRACE(format);
        const test::Clip clip(
            {.format = format, .video = "mpeg2video", .audio = "mp2", .bFrames = 2});
        const Deliveries ours = demultiplex<ProgramStreamDecoder>(clip.bytes());
        EXPECT_EQ(joinPayloads(ours.at(kVideo)), test::extractStream(clip.path(), "v:0"));
        EXPECT_EQ(joinPayloads(ours.at(kAudio)), test::extractStream(clip.path(), "a:0"));
        // With at most 3 bytes a chunk, no start code of 4 bytes arrives whole.
        EXPECT_TRUE(demultiplex<ProgramStreamDecoder>(clip.bytes(), 3) == ours);
        EXPECT_TRUE(demultiplex<ProgramReverseStreamDecoder>(clip.bytes()) == ours);
        EXPECT_TRUE(demultiplex<ProgramReverseStreamDecoder>(clip.bytes(), 3) == ours);

        std::map<std::int64_t, std::int64_t> ourTimes;
        std::map<std::int64_t, std::int64_t> theirTimes;
        for (const Delivery& packet : ours.at(kVideo)) {
            // Keyed by the byte offset of the packet, which ffmpeg reports as the position.
            // Packets without a timestamp are left out on both sides, so the count below guards
            // against comparing two empty maps.
            if (packet.pts) ourTimes[packet.offset] = *packet.pts;
        }
        for (const auto& picture : test::probePackets(clip.path())) {
            if (picture.pts && picture.position) theirTimes[*picture.position] = *picture.pts;
        }
        EXPECT_GT(ourTimes.size(), 5u);
        EXPECT_EQ(ourTimes, theirTimes);
    }
}

TEST(ProgramStream, FfmpegReadsOurStreamWithPicturesThatMustBeSplit) {
    // Noise coded without loss makes each picture larger than 65536 bytes, more than the 16-bit
    // length of a packet can state. Being lossless, it must also give the same frame hashes after
    // the split.
    const test::Clip source({.width = 352,
                             .height = 288,
                             .frames = 4,
                             .options = "-vf noise=alls=40:allf=t -qp 0 -preset ultrafast"});
    Filled video(test::extractStream(source.path()));
    ProgramStreamEncoder encoder;
    encoder.initialize();
    Buffer out;
    for (const auto& picture : test::probePackets(source.path())) {
        ASSERT_GT(picture.size, 65536u);
        Filled payload(*takeBytes(video, picture.size));
        PESPacket packet(&payload, kVideo, true, *picture.pts, false, 0);
        // The clock is a 90 kHz count shifted above 9 bits of extension, here 9000 ticks or 0.1 s
        // before the picture is due.
        ASSERT_TRUE(encoder.encodePackHeader(out, (*picture.pts - 9000) << 9, 50000, 2));
        ASSERT_TRUE(encoder.encode(mapOfOneStream(), out));
        ASSERT_TRUE(encoder.encode(packet, out));
    }
    encoder.endStream(out);
    const test::Clip ours(storedBytes(out));
    EXPECT_THAT(test::frameHashes(ours.path()),
                testing::AllOf(testing::SizeIs(4), test::frameHashes(source.path())));
}

TEST(ProgramStream, WritesPackAndSystemHeaders) {
    ProgramStreamEncoder encoder;
    Buffer out;
    // A rate of 0 is written as 1, and 9 stuffing bytes, too many for the three-bit count, as one.
    encoder.encodePackHeader(out, 0, 0, 9);
    EXPECT_EQ(takeHex(out), "000001ba44000400040100000701ff");
    encoder.encodePackHeader(out, 0x1'2345'6789ull << 9 | 299, 0x3FFFFF, 0);
    EXPECT_EQ(takeHex(out), "000001ba6634573c4e57ffffff00");
    // The expected bytes show the limits: an audio bound of 40 becomes 32, a video bound of 20
    // becomes 16, and the stream with id 0x40 is left out.
    encoder.encodeSystemHeader(out, {{0xE0, true, 0x123}, {0x40, false, 1}}, 1, 40, true, false,
                               false, true, 20);
    EXPECT_EQ(takeHex(out), "000001bb0009800003827000e0e123");
}

TEST(ProgramStream, WritesNoMapThatIsTooLongToRead) {
    ProgramStreamEncoder encoder;
    encoder.initialize();
    // Besides the descriptors the map's length counts 10 bytes: 2 for the version, 2 + 2 for
    // lengths, 4 for the checksum. So 1008 gives 1018, the most the standard allows.
    for (const unsigned int length : {1008u, 1009u}) {
        ProgramStreamMap map;
        Filled descriptors(Bytes(length, 0));
        map.setProgramStreamInformation(descriptors, length);
        Buffer out;
        ProgramStreamDecoder decoder;
        const bool isWritten = encoder.encode(map, out);
        EXPECT_EQ(isWritten, length == 1008);
        demultiplex(decoder, storedBytes(out));
        EXPECT_EQ(decoder.get(map), isWritten);
    }
}

TEST(ProgramStream, SkipsBadMapsAndFalseStartCodes) {
    ProgramStreamEncoder encoder;
    encoder.initialize();
    Buffer out;
    encoder.encode(mapOfOneStream(), out);
    // One map too short to hold its fields, and one whose length runs past the stream.
    appendBytes(out, test::fromHex("000001bc 0002 0000  000001bc ffff"));
    // This map has a fitting length but a wrong checksum. It carries version 9, so finding version
    // 3 below shows that it was not taken.
    appendBytes(out, test::fromHex("000001bc 000a e9ff 0000 0000 12345678"));
    const std::uint64_t offset = out.getLength();
    // The payload contains the start of an audio packet. Its length of 0x7fff reaches beyond the
    // stream, which matters to the reverse decoder, as it meets these bytes before the real
    // header.
    Filled payload("11 000001c0 7fff 22");
    PESPacket packet(&payload, kAudio, false, 0, false, 0);
    encoder.encode(packet, out);

    ProgramStreamDecoder forward;
    ProgramReverseStreamDecoder reverse;
    for (ProgramDemultiplexer* decoder : std::array<ProgramDemultiplexer*, 2>{&forward, &reverse}) {
        EXPECT_THAT(demultiplex(*decoder, storedBytes(out), 9).at(kAudio),
                    ElementsAre(Delivery{offset, {}, {}, storedBytes(payload)}));
        ProgramStreamMap map;
        ASSERT_TRUE(decoder->get(map));
        EXPECT_EQ(map.getVersionNumber(), 3);
        EXPECT_EQ(map.getNumberOfElementaryStreams(), 1u);
        decoder->reset();
        EXPECT_FALSE(decoder->get(map));
    }
    const Bytes stream = storedBytes(out);
    EXPECT_TRUE(reverse.read(stream.data(), stream.size()));
    // A second read is refused while the first chunk has not been decoded, so callers must drain
    // between reads, as `feed` does.
    EXPECT_FALSE(reverse.read(stream.data(), stream.size()));
}

TEST(ProgramStream, SurvivesDamage) {
    Bytes stream = test::Clip({.format = "mpeg", .video = "mpeg2video", .frames = 2}).bytes();
    Bytes map;
    mapOfOneStream().write(map);
    // Puts a map in front, so that damage reaches the map parser too. The checks are those in
    // `feed`: each read must still succeed.
    stream.insert(stream.begin(), map.begin(), map.end());
    test::Mutator mutator(5);
    for (int round = 0; round < 500; ++round) {
        const Bytes damaged = mutator.mutate(stream);
        demultiplex<ProgramStreamDecoder>(damaged);
        demultiplex<ProgramReverseStreamDecoder>(damaged);
    }
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
