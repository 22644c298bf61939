/*
 * Sends generated clips through VideoTranscoder and TransportStreamTranscoder, then decodes or
 * probes the output and compares it with the source. The fixture owns a decoder, an encoder, a
 * transcoder that points to both, and the output buffer; tests that need another decoder put their
 * own transcoder around the same encoder. Where the complete output matters, input goes through
 * transcode, in one piece or many, and finish has to follow before the output is examined, since
 * pictures may still be held back until then.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamTranscoder.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoEncoder.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using test::Bytes;
using H264Decoder = thirdparty::mainconcept::h264::VideoDecoder;
using H264Encoder = thirdparty::mainconcept::h264::VideoEncoder;

Bytes bytesOf(Buffer& buffer) {
    Bytes bytes(buffer.getLength());
    buffer.read(bytes.data(), bytes.size());
    return bytes;
}

// A multiset ignores the order of the packets, which reordering may change, but still notices a
// time that is lost or doubled. Packets without a time count as -1.
std::multiset<std::int64_t> timesOf(const test::Clip& clip) {
    std::multiset<std::int64_t> times;
    for (const auto& packet : test::probePackets(clip.path())) {
        times.insert(packet.pts.value_or(-1));
    }
    return times;
}

struct Transcoding : testing::Test {
    Transcoding() {
        decoder.initialize();
        encoder.initialize(H264Encoder::PROFILE_HIGH, 30, 10, 3, Size(88, 72), 25.0, 1'000'000);
    }

    VideoDecoder decoder;
    H264Encoder encoder;
    // Receives its pointers before the constructor's body initializes the two coders. It has to
    // stay declared after them, so that they are built first and destroyed last.
    VideoTranscoder video{&decoder, &encoder, Size(88, 72)};
    Buffer out;
};

/// Gives planes, where the transcoder's image would ask for RGB.
struct PlanarDecoder : VideoDecoder {
    using VideoDecoder::decode;
    bool decode(Image& image) override {
        // An image that already holds planes keeps its format; any other is switched to YUV420
        // first, and if that fails nothing is decoded.
        return (image.isYUV() || image.setColorSpace(Image::YUV420)) && VideoDecoder::decode(image);
    }
};

/// Transcodes 30 frames to half their size, and compares the first `planes` of each.
void expectHalved(VideoTranscoder& video, int planes) {
    const test::Clip clip({.format = "mpeg2video", .video = "mpeg2video", .bFrames = 2});
    const Bytes stream = clip.bytes();
    Buffer out;
    ASSERT_EQ(video.transcode(out, stream.data(), stream.size()), VideoTranscoder::SUCCESS);
    ASSERT_EQ(video.finish(out), VideoTranscoder::SUCCESS);

    const Bytes large = test::decodeVideo(clip.path());
    const Bytes small = test::decodeVideo(test::Clip(bytesOf(out)).path());
    // Half the width and height mean a quarter of the bytes. The indices below rely on this ratio,
    // with 88 * 72 * 3 / 2 = 9504 bytes for a small frame.
    ASSERT_EQ(4 * small.size(), large.size());
    for (int plane = 0, start = 0; plane < planes; ++plane) {
        const int width = plane == 0 ? 88 : 44;
        const int samples = width * (plane == 0 ? 72 : 36);
        // Of the four pixels that share a chroma sample, the last decides.
        const int last = plane == 0 ? 0 : 2 * width + 1;
        double squares = 0;
        for (int at = start; at < 30 * 9504; at += 9504) {
            for (int i = 0; i < samples; ++i) {
                // Row r and column c of the small plane match row 2r and column 2c of the large
                // one, which is twice as wide. For luma, i = 89 is row 1 and column 1, so the
                // source is 352 + 2 = 354. For chroma, last moves one row down and one column
                // right.
                const int source = i / width * 4 * width + i % width * 2 + last;
                squares += std::pow(small[at + i] - large[4 * at + source], 2);
            }
        }
        EXPECT_LT(std::sqrt(squares / (30 * samples)), 2) << "plane " << plane;
        // The planes of a frame lie one after another, at 0, 6336 and 7920; in the large frame
        // each start is four times that.
        start += samples;
    }
}

TEST_F(Transcoding, AnElementaryStreamKeepsEveryFrameAtTheNewSize) {
    expectHalved(video, 1);
}

TEST_F(Transcoding, ChromaPlanesAreResizedToo) {
    PlanarDecoder planar;
    planar.initialize();
    VideoTranscoder transcoder(&planar, &encoder, Size(88, 72));
    expectHalved(transcoder, 3);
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
    ASSERT_TRUE(association.setTransportStreamID(1));
    ASSERT_TRUE(association.addSection(0, {{1, 0x1000}}));
    ASSERT_TRUE(program.setProgramNumber(1));
    // The type is that of H.264, which the video has only after transcoding, and the transcoded
    // packets must arrive under the PID declared here.
    ASSERT_TRUE(program.addElementaryStream(kVideoPID, 0x1B, none));
    ASSERT_TRUE(program.addElementaryStream(kMetadataPID, 0x06, descriptor));
    ASSERT_TRUE(multiplexer.initialize());
    ASSERT_TRUE(multiplexer.encode(association, out));
    ASSERT_TRUE(multiplexer.encode(program, 0x1000, out));

    TransportStreamTranscoder transcoder(&video);
    ASSERT_TRUE(transcoder.initialize());
    Bytes allMetadata;
    // Pieces of 20 whole transport packets keep the stream aligned, so a metadata packet can be
    // slipped in after each. Its time is simply the byte position, which rises with every piece.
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
    EXPECT_EQ(timesOf(result), timesOf(clip));
    EXPECT_EQ(test::frameHashes(result.path()).size(), 150u);
    EXPECT_EQ(test::extractStream(result.path(), "d:0"), allMetadata);
    unsigned int byteRate;
    ASSERT_TRUE(transcoder.getByteRate(byteRate));
    // The 150 frames last 6 s at 25 a second. The measured size includes the tables and the
    // metadata.
    EXPECT_NEAR(byteRate, result.bytes().size() / 6.0, byteRate * 0.15);
}

TEST_F(Transcoding, PicturesStayInOrderAfterLostPackets) {
    struct : PlanarDecoder {
        bool decode(Image& image) override {
            const bool isDecoded = PlanarDecoder::decode(image);
            // Notes the time of each picture in the order in which the decoder gives it out, which
            // the final check needs.
            if (isDecoded) getImageTimestamp(times.emplace_back());
            return isDecoded;
        }
        std::vector<std::uint64_t> times;
    } watched;
    watched.initialize();
    VideoTranscoder watchedVideo(&watched, &encoder, Size(88, 72));
    TransportStreamTranscoder transcoder(&watchedVideo);
    ASSERT_TRUE(transcoder.initialize());

    Bytes stream = test::Clip({.video = "mpeg2video", .frames = 150, .bFrames = 2}).bytes();
    // The later gap is cut first, so that the earlier position still counts from the original
    // stream. The other way round, the second cut would begin at what was packet 475.
    for (const std::size_t packet : {400, 200}) {
        const auto lost = stream.begin() + packet * 188;
        stream.erase(lost, lost + 75 * 188);
    }
    ASSERT_EQ(transcoder.transcode(out, stream.data(), stream.size()),
              TransportStreamTranscoder::SUCCESS);
    ASSERT_EQ(transcoder.finish(out), TransportStreamTranscoder::SUCCESS);
    // Being sorted would prove nothing if hardly a picture came through, so more than half of the
    // 150 must.
    EXPECT_GT(watched.times.size(), 75u);
    EXPECT_TRUE(std::ranges::is_sorted(watched.times));
}

TEST_F(Transcoding, TheByteRateIsThatOfTheRecordingThatWasJoinedOn) {
    TransportStreamTranscoder transcoder(&video);
    ASSERT_TRUE(transcoder.initialize());
    std::vector<unsigned int> rates;
    for (const int frameRate : {25, 50}) {
        const Bytes stream =
            test::Clip({.video = "mpeg2video", .frames = 100, .frameRate = frameRate}).bytes();
        for (std::size_t at = 0; at < stream.size(); at += 188) {
            ASSERT_EQ(transcoder.transcode(out, &stream[at], 188),
                      TransportStreamTranscoder::SUCCESS);
        }
        // Asked once after each recording, without a reset or finish in between, so the second
        // answer comes from a transcoder that has seen both.
        ASSERT_TRUE(transcoder.getByteRate(rates.emplace_back()));
    }
    // The same number of frames in half the time doubles the rate. An average over both
    // recordings, 200 frames in 6 s, would give only about 1.33 times the first and fail.
    EXPECT_NEAR(rates[1], 2 * rates[0], 0.3 * rates[0]);
}

TEST_F(Transcoding, TheByteRateOfSlowVideoIsToldToo) {
    TransportStreamTranscoder transcoder(&video);
    ASSERT_TRUE(transcoder.initialize());
    const Bytes stream = test::Clip({.video = "mpeg2video", .frames = 60, .frameRate = 1}).bytes();
    for (std::size_t at = 0; at < stream.size(); at += 188) {
        ASSERT_EQ(transcoder.transcode(out, &stream[at], 188), TransportStreamTranscoder::SUCCESS);
    }
    unsigned int byteRate = 0;
    ASSERT_TRUE(transcoder.getByteRate(byteRate));
    // The margin accepts any duration from about 27 s to 80 s for the output so far, as finish has
    // not been called.
    EXPECT_NEAR(byteRate, out.getLength() / 40.0, out.getLength() / 80.0);  // of over 40 s
}

// Unlike ours, the plug-in's decoder refuses input, and the end of it, until it is drained.
TEST_F(Transcoding, ReorderedH264KeepsItsTimesAlsoAfterAReset) {
    const test::Clip clip({.bFrames = 2});
    const Bytes stream = clip.bytes();
    H264Decoder plugIn;
    ASSERT_TRUE(plugIn.initialize());
    VideoTranscoder converter(&plugIn, &encoder, Size(88, 72));
    TransportStreamTranscoder transcoder(&converter);
    ASSERT_TRUE(transcoder.initialize());
    // Stops in the middle of the stream, so that pictures can be pending when the reset comes; the
    // result is deliberately left unchecked.
    transcoder.transcode(out, stream.data(), stream.size() / 2);
    transcoder.reset();
    unsigned int byteRate;
    EXPECT_FALSE(transcoder.getByteRate(byteRate));

    // Output from before the reset is dropped. A picture that survived it would then appear as an
    // additional time in the comparison at the end.
    out.clear();
    out.write(stream.data(), 3 * 188);  // ffmpeg's tables
    ASSERT_EQ(transcoder.transcode(out, stream.data(), stream.size()),
              TransportStreamTranscoder::SUCCESS);
    ASSERT_EQ(transcoder.finish(out), TransportStreamTranscoder::SUCCESS);
    EXPECT_EQ(timesOf(test::Clip(bytesOf(out))), timesOf(clip));
}

TEST_F(Transcoding, InputThatWaitsAtTheFlushIsNotLost) {
    H264Decoder plugIn;
    ASSERT_TRUE(plugIn.initialize());
    for (const auto& [source, recipe] :
         {std::pair<codecs::VideoDecoder*, test::ClipRecipe>{&plugIn, {.format = "h264"}},
          {&decoder, {.format = "mpeg2video", .video = "mpeg2video"}}}) {
        SCOPED_TRACE(recipe.format);
        const Bytes stream = test::Clip(recipe).bytes();
        VideoTranscoder converter(source, &encoder, Size(88, 72));
        converter.reset();
        // The whole stream goes in before anything is taken out, so each picture has to come
        // through the flush and the loop that follows.
        ASSERT_EQ(converter.read(stream.data(), stream.size(), 0, false), VideoTranscoder::SUCCESS);
        EXPECT_EQ(converter.flush(), VideoTranscoder::SUCCESS);

        int pictures = 0;
        std::uint64_t timestamp;
        // write gives one picture per call, and anything but SUCCESS ends the loop; the count then
        // shows whether one was lost.
        for (bool isTimed; converter.write(out, timestamp, isTimed) == VideoTranscoder::SUCCESS;) {
            ++pictures;
        }
        EXPECT_EQ(pictures, recipe.frames);
    }
}

TEST_F(Transcoding, RefusesVideoOfAnotherCodec) {
    TransportStreamTranscoder transcoder(&video);
    ASSERT_TRUE(transcoder.initialize());
    const Bytes first = test::Clip({.video = "mpeg2video"}).bytes();
    const Bytes second = test::Clip(test::ClipRecipe()).bytes();
    EXPECT_EQ(transcoder.transcode(out, first.data(), first.size()), transcoder.SUCCESS);
    // The same transcoder continues without a reset, and its decoder is for MPEG-2, so the H.264
    // stream must end in an error instead of in damaged pictures.
    EXPECT_EQ(transcoder.transcode(out, second.data(), second.size()),
              transcoder.VIDEO_TRANSCODER_ERROR);
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
