#include <gmock/gmock.h>

#include <cmath>

#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/Slicer.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamTranscoder.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoEncoder.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using test::Bytes;
using H264Encoder = thirdparty::mainconcept::h264::VideoEncoder;

Bytes bytesOf(Buffer& buffer) {
    Bytes bytes(buffer.getLength());
    buffer.read(bytes.data(), bytes.size());
    return bytes;
}

std::vector<Bytes> slice(const Bytes& stream, std::uint64_t sliceLength, unsigned int room) {
    Slicer slicer;
    slicer.initialize(sliceLength);
    std::vector<Bytes> slices(1);
    Bytes out(room);
    for (std::size_t at = 0; at < stream.size(); at += 1001) {
        slicer.read(&stream[at], std::min<std::size_t>(1001, stream.size() - at));
        unsigned int length;
        Slicer::StatusEnum status;
        do {
            status = slicer.write(out.data(), room, length);
            slices.back().insert(slices.back().end(), out.begin(), out.begin() + length);
            if (status == Slicer::SLICE_COMPLETE) slices.emplace_back();
        } while (length > 0 || status == Slicer::SLICE_COMPLETE);
    }
    return slices;
}

TEST(Slicer, EachSliceDecodesAloneAndTheFramesAddUp) {
    // Forty audio streams make a map table of several packets.
    std::string manyStreams = "-map 0:v";
    for (int i = 0; i < 40; ++i) manyStreams += " -map 1:a";
    for (const test::ClipRecipe& recipe :
         {test::ClipRecipe{.bFrames = 2},
          {.video = "mpeg2video", .audio = "mp2", .options = manyStreams + " -b:a 32k"}}) {
        const test::Clip clip(recipe);
        const std::vector<Bytes> slices = slice(clip.bytes(), 1, 1000);
        EXPECT_GE(slices.size(), 3u);

        std::vector<std::string> frames;
        for (const Bytes& bytes : slices) {
            const test::Clip alone(bytes);
            EXPECT_EQ(test::probe(alone.path(), "stream").size(), recipe.audio.empty() ? 1u : 41u);
            for (const std::string& hash : test::frameHashes(alone.path())) frames.push_back(hash);
        }
        EXPECT_EQ(frames, test::frameHashes(clip.path()));
    }
}

TEST(Slicer, RefusesTooLittleRoomWithoutLoss) {
    const Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    Slicer slicer;
    Buffer out;
    EXPECT_EQ(slicer.write(out), Slicer::NOT_INITIALIZED);
    ASSERT_TRUE(slicer.initialize(0) && slicer.read(stream.data(), stream.size()));
    unsigned char little[400];
    unsigned int length;
    EXPECT_EQ(slicer.write(little, sizeof little, length), Slicer::INVALID_ARGUMENTS);
    EXPECT_EQ(slicer.write(out), Slicer::NEED_MORE_DATA);
    EXPECT_THAT(slice(stream, 0, 564), testing::ElementsAre(bytesOf(out)));
}

TEST(Slicer, GivesWholePacketsForDamagedInput) {
    const Bytes valid = test::Clip({.width = 64, .height = 48}).bytes();
    test::Mutator mutator(143);
    for (int round = 0; round < 200; ++round) {
        for (const Bytes& bytes : slice(mutator.mutate(valid), 2000, 1000))
            EXPECT_EQ(bytes.size() % 188, 0u);
    }
}

struct Transcoding : testing::Test {
    Transcoding() {
        decoder.initialize();
        encoder.initialize(H264Encoder::PROFILE_HIGH, 30, 10, 3, Size(88, 72), 25.0, 1'000'000);
    }

    VideoDecoder decoder;
    H264Encoder encoder;
    VideoTranscoder video{&decoder, &encoder, Size(88, 72)};
    Buffer out;
};

TEST_F(Transcoding, AnElementaryStreamKeepsEveryFrameAtTheNewSize) {
    const test::Clip clip({.format = "mpeg2video", .video = "mpeg2video", .bFrames = 2});
    const Bytes stream = clip.bytes();
    ASSERT_EQ(video.transcode(out, stream.data(), stream.size()), VideoTranscoder::SUCCESS);
    ASSERT_EQ(video.finish(out), VideoTranscoder::SUCCESS);

    const Bytes large = test::decodeVideo(clip.path());
    const Bytes small = test::decodeVideo(test::Clip(bytesOf(out)).path());
    ASSERT_EQ(4 * small.size(), large.size());
    double squares = 0;
    for (std::size_t frame = 0; frame < 30; ++frame) {
        for (std::size_t i = 0; i < 88 * 72; ++i) {
            const std::size_t source = i / 88 * 2 * 176 + i % 88 * 2;
            squares += std::pow(small[frame * 9504 + i] - large[frame * 38016 + source], 2);
        }
    }
    EXPECT_LT(std::sqrt(squares / (30 * 88 * 72)), 2);
}

TEST_F(Transcoding, ATransportStreamKeepsItsTimesAndItsMetadata) {
    constexpr unsigned short kVideoPID = 0x100, kMetadataPID = 0x101;
    const test::Clip clip({.video = "mpeg2video", .frames = 150, .bFrames = 2});
    const Bytes stream = clip.bytes();
    const Bytes klv = test::fromHex("060E2B34020B01010E01030101000000 04 01024C51");

    // The tables of the output are the caller's.
    TransportStreamEncoder multiplexer;
    ProgramAssociationTable association;
    ProgramMapTable program;
    Buffer input, descriptor, none;
    descriptor.write(std::string("\x05\x04KLVA"));
    ASSERT_TRUE(association.setTransportStreamID(1) && association.addSection(0, {{1, 0x1000}}));
    ASSERT_TRUE(program.setProgramNumber(1) && program.addElementaryStream(kVideoPID, 0x1B, none) &&
                program.addElementaryStream(kMetadataPID, 0x06, descriptor));
    ASSERT_TRUE(multiplexer.initialize() && multiplexer.encode(association, out) &&
                multiplexer.encode(program, 0x1000, out));

    TransportStreamTranscoder transcoder(&video);
    ASSERT_TRUE(transcoder.initialize());
    Bytes allMetadata;
    for (std::size_t at = 0; at < stream.size(); at += 188 * 20) {
        input.write(&stream[at], std::min<std::size_t>(188 * 20, stream.size() - at));
        Buffer payload;
        payload.write(klv.data(), klv.size());
        PESPacket packet(&payload, 0xBD, true, at, false, 0);
        multiplexer.encode(packet, kMetadataPID, input);
        allMetadata.insert(allMetadata.end(), klv.begin(), klv.end());
        ASSERT_EQ(transcoder.transcode(out, input, input.getLength()),
                  TransportStreamTranscoder::SUCCESS);
    }
    ASSERT_EQ(transcoder.finish(out), TransportStreamTranscoder::SUCCESS);

    const test::Clip result(bytesOf(out));
    const auto times = [](const test::Clip& of) {
        std::multiset<std::int64_t> all;
        for (const auto& packet : test::probePackets(of.path()))
            all.insert(packet.pts.value_or(-1));
        return all;
    };
    EXPECT_EQ(times(result), times(clip));
    EXPECT_EQ(test::frameHashes(result.path()).size(), 150u);
    EXPECT_EQ(test::extractStream(result.path(), "d:0"), allMetadata);
    unsigned int byteRate;
    ASSERT_TRUE(transcoder.getByteRate(byteRate));
    EXPECT_NEAR(byteRate, result.bytes().size() / 6.0, byteRate * 0.15);
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
