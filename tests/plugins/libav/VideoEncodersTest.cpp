#include <gmock/gmock.h>

#include <algorithm>

#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoEncoder.h"
#include "quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h"
#include "quarnel/thirdparty/mainconcept/mpeg4/VideoEncoder.h"
#include "tests/plugins/support/Video.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using testing::IsSupersetOf;
using H264 = thirdparty::mainconcept::h264::VideoEncoder;
using MPEG2 = thirdparty::mainconcept::mpeg2::VideoEncoder;
using MPEG4 = thirdparty::mainconcept::mpeg4::VideoEncoder;

const Size kSize(96, 64);
constexpr std::size_t kPictureBytes = 96 * 64 * 3 / 2;
constexpr unsigned int kRate = 1'000'000;

Bytes unreadBytes(Buffer& buffer) {
    Bytes bytes(buffer.getLength());
    buffer.read(bytes.data(), bytes.size());
    return bytes;
}

Bytes finishStream(codecs::VideoEncoder& encoder) {
    Buffer out;
    EXPECT_TRUE(encoder.finish());
    EXPECT_TRUE(encoder.write(out));
    return unreadBytes(out);
}

/// Encodes the scene, and has ffmpeg check its header, picture types, quality and timestamps.
/// Returns the bits a picture.
double checkStream(codecs::VideoEncoder& encoder, const std::string& types,
                   const ProbeRecord& header) {
    Pictures scene;
    for (std::size_t index = 0; index < types.size(); ++index) {
        Image image;
        paintScene(image, kSize, index, Image::YUV420);
        scene.push_back(packedPixels(image));
        EXPECT_TRUE(index == 1 ? encoder.encode(image) : encoder.encode(image, 1000 + index));
    }
    EXPECT_TRUE(encoder.finish());

    Buffer out;
    std::vector<std::uint64_t> timestamps;  // in decoding order, 0 for none
    std::uint64_t timestamp = 0;
    for (bool valid = false; encoder.write(out, timestamp, valid);) {
        timestamps.push_back(valid ? timestamp : 0);
    }
    EXPECT_EQ(timestamps.size(), types.size());

    const Bytes bytes = unreadBytes(out);
    const Clip clip(bytes);
    EXPECT_THAT(probe(clip.path(), "stream").at(0), IsSupersetOf(header));
    EXPECT_GE(worstPSNR(referencePictures(clip, kPictureBytes), scene), 30);
    std::string probedTypes;
    for (const ProbeRecord& frame : probe(clip.path(), "frame")) {
        const std::size_t index = probedTypes.size();
        EXPECT_EQ(timestamps.at(std::stoi(frame.at("coded_picture_number"))),
                  index == 1 ? 0 : 1000 + index);
        probedTypes += frame.at("pict_type");
    }
    EXPECT_EQ(probedTypes, types);
    encoder.reset();
    return 8.0 * bytes.size() / types.size();
}

TEST(H264Encoder, WritesTheStreamThatWasAskedFor) {
    H264 encoder;
    encoder.setAspectRatioCode(14);
    ASSERT_TRUE(encoder.initialize(H264::PROFILE_MAIN, 31, 7, 3, kSize, 25, kRate, 2 * kRate));
    checkStream(encoder, "IBBPBBPIBBPBBPI",
                {{"profile", "Main"},
                 {"level", "31"},
                 {"sample_aspect_ratio", "4:3"},
                 {"r_frame_rate", "25/1"}});

    encoder.setPerformanceLevel(0);
    ASSERT_TRUE(encoder.initialize(H264::PROFILE_HIGH, 40, 1, 3, kSize, 25, kRate, kRate));
    checkStream(encoder, "IIII", {{"profile", "High"}, {"level", "40"}});

    ASSERT_TRUE(encoder.initialize(H264::PROFILE_BASELINE, 30, 0, 3, kSize, 5, 100'000));
    const double bits =
        checkStream(encoder, 'I' + std::string(99, 'P'), {{"profile", "Constrained Baseline"}});
    EXPECT_NEAR(bits * 5, 100'000, 2'000);
}

TEST(H264Encoder, OpensEveryPresetAndRefusesBadSettings) {
    H264 encoder;
    for (unsigned int type = 0; type <= 12; ++type) {
        EXPECT_EQ(encoder.initialize(H264::VideoTypeEnum(type), H264::VideoFormatEnum(type % 2)),
                  type < 12);
        encoder.reset();
    }
    EXPECT_FALSE(encoder.initialize(H264::PROFILE_MAIN, 31, 7, 3, kSize, 25, kRate, kRate - 1));
    EXPECT_FALSE(encoder.initialize(H264::ProfileEnum(3), 31, 7, 3, kSize, 25, kRate));
    EXPECT_FALSE(encoder.initialize(H264::PROFILE_MAIN, 31, 7, 3, Size(95, 64), 25, kRate));
    EXPECT_FALSE(encoder.initialize(H264::PROFILE_MAIN, 35, 7, 3, kSize, 25, kRate));
    ASSERT_TRUE(encoder.initialize());
    EXPECT_EQ(encoder.getVideoSize(), Size(1920, 1080));
    EXPECT_FALSE(encoder.initialize());
    EXPECT_FALSE(encoder.setAspectRatioCode(2));
    EXPECT_FALSE(encoder.setPerformanceLevel(1));
}

TEST(H264Encoder, MessagesComeBackWithTheirFrames) {
    const auto payloadOf = [](int index) {
        Bytes payload(255 + index, 0);  // needs a two-byte length and emulation prevention
        payload[20] = index;
        return payload;
    };
    H264 encoder;
    ASSERT_TRUE(encoder.initialize(H264::PROFILE_MAIN, 31, 5, 3, kSize, 25, kRate));
    Image image;
    codecs::h264::SEIMessage message;
    for (int index = 0; index < 10; ++index) {
        paintScene(image, kSize, index, Image::BGR24);
        message.set(6, payloadOf(index).data(), 1);
        EXPECT_FALSE(encoder.encode(image, message));
        message.set(5, payloadOf(index).data(), 255 + index);
        EXPECT_TRUE(encoder.encode(image, index, message));
    }
    const Bytes stream = finishStream(encoder);
    EXPECT_FALSE(encoder.encode(image));

    thirdparty::mainconcept::h264::VideoDecoder decoder;
    decoder.initialize();
    int index = 0;
    const auto collect = [&] {
        while (const auto decoded = decoder.decode(image, message)) {
            EXPECT_EQ(decoded, decoder.DECODED_IMAGE_AND_SEI_MESSAGE);
            Buffer payload;
            message.getPayload(payload);
            EXPECT_EQ(unreadBytes(payload), payloadOf(index++));
        }
    };
    decoder.read(stream.data(), stream.size());
    collect();
    decoder.flush();
    collect();
    EXPECT_EQ(index, 10);
}

TEST(H264Encoder, LowDelayHandsEachPictureToTheListenerAtOnce) {
    struct Collector : codecs::VideoEncoderListener {
        void frameEncoded() override {
            ++pictures;
            unsigned char piece[7];
            for (unsigned int count = 0; encoder.write(piece, sizeof piece, count) && count > 0;) {
                stream.insert(stream.end(), piece, piece + count);
            }
        }
        H264 encoder;
        Bytes stream;
        int pictures = 0;
    } collector;
    collector.encoder.setListener(&collector);
    collector.encoder.setLowDelayEnabled(true);
    ASSERT_TRUE(collector.encoder.initialize(H264::PROFILE_HIGH, 31, 5, 3, kSize, 25, kRate));
    for (int index = 1; index <= 6; ++index) {
        Image image;
        paintScene(image, kSize, index, Image::RGB24);
        collector.encoder.encode(image);
        EXPECT_EQ(collector.pictures, index);
    }
    EXPECT_TRUE(finishStream(collector.encoder).empty());
    EXPECT_EQ(frameHashes(Clip(collector.stream).path()).size(), 6u);
}

TEST(VideoEncoders, TakeEveryColourSpaceOriginAndLargerImages) {
    H264 decimating;
    MPEG2 cropping;
    ASSERT_TRUE(
        decimating.initialize(H264::PROFILE_HIGH, 31, 1, 1, kSize, 25, 4 * kRate, 4 * kRate));
    ASSERT_TRUE(cropping.initialize(MPEG2::FORMAT_PAL, kSize, 1, 1, 2 * kRate, false));

    Pictures decimated, cropped;
    const auto expected = [](const Image& source, unsigned int step) {
        Image upright, rgb, picked, yuv;
        source.moveOrigin(upright, Image::TOP_LEFT);
        upright.convert(rgb, Image::RGB24);
        picked.setSize(kSize);
        for (unsigned int y = 0; y < kSize.getHeight(); ++y) {
            for (unsigned int x = 0; x < kSize.getWidth(); ++x) {
                unsigned char r, g, b;
                rgb.getRGB(x * step, y * step, r, g, b);
                picked.setRGB(x, y, r, g, b);
            }
        }
        picked.convert(yuv, Image::YUV420);
        return packedPixels(yuv);
    };
    Image image;
    for (unsigned int space = Image::RGB24; space <= Image::YUV444; ++space) {
        for (const auto origin : {Image::TOP_LEFT, Image::BOTTOM_LEFT}) {
            for (const unsigned int scale : {1, 2}) {
                paintScene(image, Size(96 * scale, 64 * scale), space, Image::ColorSpaceEnum(space),
                           origin);
                EXPECT_TRUE(decimating.encode(image));
                EXPECT_TRUE(cropping.encode(image));
                decimated.push_back(expected(image, scale));
                cropped.push_back(expected(image, 1));
            }
        }
    }
    paintScene(image, Size(95, 64), 0, Image::BGR24);
    EXPECT_FALSE(decimating.encode(image));
    EXPECT_FALSE(cropping.encode(image));
    EXPECT_GE(
        worstPSNR(referencePictures(Clip(finishStream(decimating)), kPictureBytes), decimated), 33);
    EXPECT_GE(worstPSNR(referencePictures(Clip(finishStream(cropping)), kPictureBytes), cropped),
              33);
}

TEST(MPEG2Encoder, WritesTheStreamThatWasAskedFor) {
    MPEG2 encoder;
    encoder.setAspectRatioCode(3);
    ASSERT_TRUE(encoder.initialize(MPEG2::FORMAT_PAL, kSize, 6, 3, kRate, false));
    const double bits = checkStream(encoder, "IBBPBBIBBPBBI",
                                    {{"profile", "Main"},
                                     {"level", "8"},
                                     {"display_aspect_ratio", "16:9"},
                                     {"r_frame_rate", "25/1"}});
    EXPECT_NEAR(bits * 25, kRate, 1000);

    encoder.setPerformanceLevel(31);
    ASSERT_TRUE(encoder.initialize(MPEG2::PROFILE_HIGH, MPEG2::LEVEL_HIGH, 15.0, MPEG2::FORMAT_NTSC,
                                   kSize, 5, 3, kRate, 2 * kRate, 0));
    checkStream(encoder, "IBBPBIBBPBI",
                {{"profile", "High"}, {"level", "4"}, {"r_frame_rate", "15/1"}});

    ASSERT_TRUE(encoder.initialize(MPEG2::PROFILE_SIMPLE, MPEG2::LEVEL_MAIN, 29.97,
                                   MPEG2::FORMAT_NTSC, kSize, 4, 3, kRate));
    checkStream(encoder, "IPPPIP", {{"profile", "Simple"}, {"r_frame_rate", "30000/1001"}});

    ASSERT_TRUE(encoder.initialize(MPEG2::FORMAT_NTSC, kSize, 4, 2, kRate, true));
    checkStream(encoder, "IBPBI", {{"codec_name", "mpeg1video"}});
}

TEST(MPEG2Encoder, StatesLowRatesAsTheStandardDoes) {
    for (const double rate : {5.0, 10.0, 12.0, 15.0, 20.0}) {
        MPEG2 encoder;
        ASSERT_TRUE(encoder.initialize(MPEG2::PROFILE_MAIN, MPEG2::LEVEL_MAIN, rate,
                                       MPEG2::FORMAT_PAL, kSize, 15, 3, kRate));
        Image image;
        paintScene(image, kSize, 0, Image::YUV420);
        ASSERT_TRUE(encoder.encode(image));
        const Clip clip(finishStream(encoder));
        codecs::mpeg2::VideoUtilities video;
        EXPECT_TRUE(video.initialize(clip.path(), false));
        EXPECT_NEAR(video.getFrameRate(), rate, 1e-9);
    }
}

TEST(MPEG2Encoder, ChecksItsLimits) {
    const auto opens = [](const Size& size, unsigned int n, unsigned int m, double frameRate) {
        MPEG2 encoder;
        Image image;
        paintScene(image, size, 0, Image::BGR24);
        return encoder.initialize(MPEG2::PROFILE_MAIN, MPEG2::LEVEL_MAIN, frameRate,
                                  MPEG2::FORMAT_NTSC, size, n, m, 4 * kRate) &&
               encoder.encode(image) && !finishStream(encoder).empty();
    };
    EXPECT_TRUE(opens({16, 16}, 1, 1, 60));
    EXPECT_TRUE(opens({17, 19}, 128, 8, 1));
    EXPECT_FALSE(opens({15, 480}, 15, 3, 25));
    EXPECT_FALSE(opens({4096, 16}, 15, 3, 25));  // The standard has no header for it.
    EXPECT_FALSE(opens(kSize, 0, 1, 25));
    EXPECT_FALSE(opens(kSize, 129, 1, 25));
    EXPECT_FALSE(opens(kSize, 15, 9, 25));
    EXPECT_FALSE(opens(kSize, 15, 3, 0));
    EXPECT_FALSE(opens(kSize, 15, 3, 60.5));
}

TEST(MPEG2Encoder, UserDataStaysWithItsPicture) {
    MPEG2 encoder;
    ASSERT_TRUE(encoder.initialize(MPEG2::FORMAT_PAL, kSize, 6, 3, kRate, false));
    Image image;
    Buffer userData;
    for (int index = 0; index < 7; ++index) {
        paintScene(image, kSize, index, Image::YUV420);
        userData.clear();
        userData.write("frame " + std::to_string(index));
        EXPECT_TRUE(encoder.encode(image, index, userData));
    }
    userData.write(fromHex("00000100").data(), 4);
    EXPECT_FALSE(encoder.encode(image, userData));
    encoder.finish();

    std::string stream;
    Buffer out;
    std::uint64_t index = 0;
    for (bool valid = false; encoder.write(out, index, valid);) {
        std::string picture;
        out.read(picture, out.getLength());
        EXPECT_THAT(picture,
                    testing::HasSubstr(std::string("\0\0\1\xB2", 4) + "frame " +
                                       std::to_string(index) + std::string("\0\0\1\1", 4)));
        stream += picture;
    }
    EXPECT_TRUE(stream.ends_with(std::string("\0\0\1\xB7", 4)));
    EXPECT_EQ(frameHashes(Clip(Bytes(stream.begin(), stream.end())).path()).size(), 7u);
}

TEST(VideoEncoders, KeepTheirTimesInATransportStream) {
    constexpr unsigned short kPID = 0x100;
    constexpr std::uint64_t kTicks = 3600;
    const auto expectTimes = [](codecs::VideoEncoder& encoder, unsigned char streamType) {
        codecs::mpeg2::ProgramAssociationTable association;
        association.setTransportStreamID(1);
        association.addSection(0, {{1, 0x1000}});
        codecs::mpeg2::ProgramMapTable program;
        program.setProgramNumber(1);
        program.setPCRPID(kPID);
        program.addElementaryStream(kPID, streamType, {});
        codecs::mpeg2::TransportStreamEncoder multiplexer;
        Buffer stream;
        ASSERT_TRUE(multiplexer.initialize());
        ASSERT_TRUE(multiplexer.encode(association, stream));
        ASSERT_TRUE(multiplexer.encode(program, 0x1000, stream));

        Image image;
        std::vector<std::string> expected;
        for (int index = 1; index <= 20; ++index) {
            paintScene(image, kSize, index, Image::YUV420);
            EXPECT_TRUE(encoder.encode(image, index * kTicks));
            expected.push_back(std::to_string(index * kTicks));
        }
        encoder.finish();
        Buffer picture;
        std::uint64_t pts = 0;
        for (bool valid = false; encoder.write(picture, pts, valid); picture.clear()) {
            codecs::mpeg2::PESPacket packet(&picture, 0xE0, true, pts, false, 0);
            EXPECT_TRUE(multiplexer.encode(packet, kPID, stream));
        }
        std::vector<std::string> times;
        for (const ProbeRecord& frame : probe(Clip(unreadBytes(stream)).path(), "frame")) {
            times.push_back(frame.at("pts"));
        }
        EXPECT_EQ(times, expected);
        encoder.reset();
    };
    for (const unsigned int bPictures : {0, 2}) {
        for (const unsigned int highestRate : {kRate, 2 * kRate}) {  // constant and variable
            SCOPED_TRACE(testing::Message() << bPictures << ", " << highestRate);
            H264 h264;
            MPEG2 mpeg2;
            MPEG4 mpeg4;
            ASSERT_TRUE(h264.initialize(H264::PROFILE_MAIN, 31, 7, bPictures + 1, kSize, 25, kRate,
                                        highestRate));
            expectTimes(h264, 0x1B);
            ASSERT_TRUE(mpeg2.initialize(MPEG2::PROFILE_MAIN, MPEG2::LEVEL_MAIN, 25,
                                         MPEG2::FORMAT_PAL, kSize, 7, bPictures + 1, kRate,
                                         highestRate, highestRate == kRate ? kRate : 0));
            expectTimes(mpeg2, 0x02);
            ASSERT_TRUE(highestRate == kRate ? mpeg4.initialize(MPEG4::ADVANCED_SIMPLE_L4, kSize, 7,
                                                                bPictures, kRate, 25)
                                             : mpeg4.initialize(MPEG4::ADVANCED_SIMPLE_L4, kSize, 7,
                                                                bPictures, kRate, highestRate, 25));
            expectTimes(mpeg4, 0x10);
        }
    }
}

TEST(MPEG4Encoder, WritesTheStreamThatWasAskedFor) {
    MPEG4 encoder;
    EXPECT_FALSE(encoder.setAspectRatioCode(6));
    encoder.setPixelAspectRatio({7, 5});
    ASSERT_TRUE(encoder.initialize(MPEG4::ADVANCED_SIMPLE_L4, kSize, 6, 2, kRate, 2 * kRate, 25));
    checkStream(encoder, "IBBPBBIBBPBBI",
                {{"profile", "Advanced Simple Profile"},
                 {"level", "4"},
                 {"sample_aspect_ratio", "7:5"},
                 {"color_space", "smpte170m"}});

    ASSERT_TRUE(encoder.initialize(MPEG4::SIMPLE_L3, kSize, 4, 2, kRate, 25));
    std::string types;
    while (types.size() < 100) types += "IPPP";
    const double bits =
        checkStream(encoder, types, {{"profile", "Simple Profile"}, {"level", "3"}});
    EXPECT_NEAR(bits * 25, kRate, kRate / 100);  // nothing is stuffed behind the last picture

    EXPECT_FALSE(encoder.initialize(MPEG4::SIMPLE_L3, Size(1921, 1080), 25));
    EXPECT_FALSE(encoder.initialize(MPEG4::SIMPLE_L3, kSize, 0));
    EXPECT_FALSE(encoder.initialize(MPEG4::SIMPLE_L3, kSize, 0, 0, kRate, 25));
    EXPECT_FALSE(encoder.initialize(MPEG4::SIMPLE_L3, kSize, 15, 4, kRate, 25));
    // A transcoder that starts again does so like this, and keeps to the rate that was asked for.
    ASSERT_TRUE(encoder.initialize());
    EXPECT_EQ(encoder.getGroupLength(), 4u);
    EXPECT_EQ(encoder.getTargetBitRate(), kRate);
}

}  // namespace
}  // namespace quarnel::test
