#include <gmock/gmock.h>

#include <algorithm>

#include "quarnel/thirdparty/mainconcept/jpeg2000/Encoder.h"
#include "quarnel/thirdparty/mainconcept/jpeg2000/VideoDecoder.h"
#include "tests/plugins/support/Video.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using namespace thirdparty::mainconcept::jpeg2000;

const Size kSize(160, 120);

Bytes encodeScene(Encoder& encoder, Image::ColorSpaceEnum colorSpace, Image::OriginEnum origin) {
    Image image;
    paintScene(image, kSize, 0, colorSpace, origin);
    Buffer out;
    EXPECT_TRUE(encoder.encode(out, image));
    Bytes bytes(out.getLength());
    out.read(bytes.data(), bytes.size());
    return bytes;
}

Bytes scenePixels(Image::ColorSpaceEnum colorSpace) {
    Image image;
    paintScene(image, kSize, 0, colorSpace);
    return packedPixels(image);
}

TEST(JPEG2000Encoder, WritesTheStructureThatWasAskedForWithoutLoss) {
    Encoder encoder;
    ASSERT_TRUE(encoder.initialize(kSize, Image::BGRA32, {5, 6}, {7, 8}, 4, {1, 2.5, 100},
                                   Encoder::PROGRESSION_RLCP, Encoder::STREAM_JP2,
                                   Encoder::DWT_REVERSIBLE_5_3, true));
    const Bytes bytes = encodeScene(encoder, Image::RGB24, Image::BOTTOM_LEFT);
    const TemporaryDirectory folder;
    writeFile(folder / "image.jp2", bytes);
    const std::string dump = run({"opj_dump", "-i", folder / "image.jp2"});
    for (const char* fact :
         {"numcomps=4", "numresolutions=5", "numlayers=3", "prg=0x1", "cblkw=2^5", "cblkh=2^6",
          "qmfbid=1", "(7,8) (7,8) (7,8) (7,8) (7,8)"}) {
        EXPECT_THAT(dump, testing::HasSubstr(fact));
    }
    EXPECT_TRUE(decodeVideo(folder / "image.jp2", "bgra") == scenePixels(Image::BGRA32));

    Decoder decoder;
    Image image;
    EXPECT_FALSE(decoder.decode(image, bytes.data(), bytes.size()));
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.decode(image, bytes.data(), bytes.size()));
    EXPECT_TRUE(packedPixels(image) == scenePixels(Image::BGR24));
}

TEST(JPEG2000Encoder, KeepsToItsRateAndItsLimits) {
    Encoder encoder;
    ASSERT_TRUE(encoder.initialize(kSize, Image::BGR32, {6, 6}, {15, 15}, 3, {2},
                                   Encoder::PROGRESSION_LRCP, Encoder::STREAM_CODESTREAM,
                                   Encoder::DWT_IRREVERSIBLE_9_7, true));
    const Bytes bytes = encodeScene(encoder, Image::BGR32, Image::TOP_LEFT);
    EXPECT_NEAR(bytes.size(), 0.02 * 160 * 120 * 3, 60);
    EXPECT_GE(worstPSNR({decodeVideo(Clip(bytes).path(), "bgr24")}, {scenePixels(Image::BGR24)}),
              30);

    Image image;
    Buffer out;
    paintScene(image, Size(161, 120), 0, Image::BGR32);
    EXPECT_FALSE(encoder.encode(out, image));
    EXPECT_FALSE(encoder.initialize(kSize, Image::BGR32));

    paintScene(image, Size(3, 1), 0, Image::BGR24);
    const auto works = [&](const Size& block, const Size& precinct, unsigned int levels,
                           const std::list<double>& rates) {
        encoder.reset();
        return encoder.initialize(image.getSize(), Image::BGR24, block, precinct, levels, rates, {},
                                  {}, {}, false) &&
               encoder.encode(out, image);
    };
    EXPECT_TRUE(works({6, 6}, {15, 15}, 6, {100}));
    EXPECT_FALSE(works({4, 6}, {15, 15}, 3, {5}));
    EXPECT_FALSE(works({6, 6}, {15, 8}, 3, {5}));
    EXPECT_FALSE(works({6, 6}, {7, 7}, 7, {5}));
    EXPECT_FALSE(works({6, 6}, {7, 7}, 3, {0}));
    EXPECT_FALSE(works({6, 6}, {7, 7}, 3, {100.5}));
    EXPECT_FALSE(works({6, 6}, {7, 7}, 3, {1, 2, 3, 4, 5, 6, 7}));
}

Clip losslessCodestreams() {
    return Clip({.format = "image2pipe",
                 .video = "libopenjpeg",
                 .width = 48,
                 .height = 32,
                 .frames = 3,
                 .options = "-pix_fmt rgb24 -format j2k -numresolution 3"});
}

TEST(JPEG2000VideoDecoder, FindsItsFramesAndDecodesThemExactly) {
    const Clip clip = losslessCodestreams();
    const Pictures expected = referencePictures(clip, 48 * 32 * 3, "bgr24");
    Bytes stream = clip.bytes();
    stream.insert(stream.begin(), {0xFF, 0x4F, 0xFF, 0x00, 0xFF});
    for (const std::size_t chunk : {1, 1'000'000}) {
        VideoDecoder decoder;
        EXPECT_TRUE(decoder.setImageTimestamp(77));
        std::vector<std::uint64_t> timestamps;
        const auto note = [&] { decoder.getImageTimestamp(timestamps.emplace_back(0)); };
        EXPECT_TRUE(play(decoder, stream, chunk, Image::YUV420, note) == expected);
        EXPECT_THAT(timestamps, testing::ElementsAre(77, 0, 0));
    }
}

TEST(JPEG2000VideoDecoder, GivesTheColoursOfSubsampledVideo) {
    for (const std::string format : {"yuv420p", "yuv422p"}) {
        const Clip clip({.format = "image2pipe",
                         .video = "libopenjpeg",
                         .frames = 2,
                         .options = "-format j2k -pix_fmt " + format});
        VideoDecoder decoder;
        EXPECT_GE(
            worstPSNR(play(decoder, clip.bytes()), referencePictures(clip, 176 * 144 * 3, "bgr24")),
            35)
            << format;
    }
}

TEST(JPEG2000VideoDecoder, DamagedFramesDoNotHideThoseBehind) {
    const Clip clip = losslessCodestreams();
    Bytes stream = clip.bytes();
    const Bytes start = fromHex("FF4FFF51");
    auto frame = stream.begin();
    for (int damaged = 0; damaged < 2; ++damaged) {
        frame = std::search(frame, stream.end(), start.begin(), start.end()) + start.size();
        std::fill_n(frame, 9, 0);
    }
    VideoDecoder decoder;
    EXPECT_TRUE(play(decoder, stream, stream.size()) ==
                Pictures{referencePictures(clip, 48 * 32 * 3, "bgr24").at(2)});
}

TEST(JPEG2000VideoDecoder, SurvivesDamage) {
    const Bytes valid = losslessCodestreams().bytes();
    Mutator mutator(3);
    for (int round = 0; round < 150; ++round) {
        VideoDecoder decoder;
        play(decoder, mutator.mutate(valid), 1 + mutator.below(3000));
    }
}

TEST(JPEG2000Decoder, GivesFullRangeColoursAndScalesShortSamples) {
    const TemporaryDirectory folder;
    const auto decode = [&](const Bytes& file) {
        Decoder decoder;
        Image image;
        EXPECT_TRUE(decoder.initialize());
        EXPECT_TRUE(decoder.decode(image, file.data(), file.size()));
        return packedPixels(image);
    };

    // ffmpeg marks YUV as sYCC, and stores the samples as they are.
    const std::string ycc = folder / "ycc.jp2";
    const std::string scene = "ffmpeg -v error -f lavfi -i testsrc=64x48 -frames 1 ";
    const std::string samples = run(words(scene + "-pix_fmt yuvj444p -f rawvideo -"));
    run(words("ffmpeg -v error -f rawvideo -s 64x48 -pix_fmt yuv444p -i - -c:v libopenjpeg " + ycc),
        samples);
    const std::string colours = run(words(scene + "-pix_fmt bgr24 -f rawvideo -"));
    EXPECT_GE(worstPSNR({decode(readFile(ycc))}, {Bytes(colours.begin(), colours.end())}), 48);

    writeFile(folder / "grey.raw", Bytes{0, 1, 8, 15});
    run(words("opj_compress -n 1 -F 4,1,1,4,u -i " + folder / "grey.raw" + " -o " +
              folder / "grey.j2k"));
    EXPECT_EQ(decode(readFile(folder / "grey.j2k")),
              (Bytes{0, 0, 0, 17, 17, 17, 136, 136, 136, 255, 255, 255}));
}

}  // namespace
}  // namespace quarnel::test
