/*
 * Puts a synthetic camera pan through real video coding and checks the mosaics that come out.
 * Frames from a Pan are piped to ffmpeg, read back through a transport stream source and an H.264
 * decoder, and stitched by a Session, first without and then with geographic footprints. A Python
 * script compares each mosaic with the source photograph. Encoding has to finish before the source
 * opens the file.
 */
#include <sstream>

#include "quarnel/image/Mask.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "quarnel/vision/MPEG2TSVideoSource.h"
#include "tests/core/src/vision/mosaic/video/batch/Fixtures.h"

namespace quarnel::test {
namespace {

// The stream's clock runs at 90 kHz: ffmpeg's offset of 10 seconds gives 10 * 90,000 = 900,000,
// and 30 frames a second leave 90,000 / 30 = 3000 ticks between frames.
constexpr std::uint64_t kFirstTimestamp = 900'000, kTicksPerFrame = 3000;

/// White bars on black, where a caption would be.
void addCaption(int, Image& image) {
    for (int y = 30; y < 46; ++y) {
        for (int x = 40; x < 140; ++x) {
            // Bars are four columns wide and eight apart, from x = 44 to 47, then 56 to 59, with
            // four black rows above and below.
            const int grey = x % 12 >= 8 && y >= 34 && y < 42 ? 255 : 0;
            image.setRGB(x, y, grey, grey, grey);
        }
    }
}

void encode(Pan& pan, const std::string& path) {
    std::string frames;
    Image image;
    for (std::uint64_t time = 0; pan.getNextImage(image, time, 0) == Pan::SUCCESS;) {
        for (int y = 0; y < Pan::kHeight; ++y) {
            const unsigned char* row = image.getBaseAddress() + y * image.getStride();
            // Rows are copied one by one, since rawvideo input has no padding, while the image's
            // stride may be longer than its 3 * kWidth bytes of pixels.
            frames.append(row, row + 3 * Pan::kWidth);
        }
    }
    Arguments command = words(
        "ffmpeg -v error -f rawvideo -pix_fmt rgb24 -s 320x240 -r 30 -i - -pix_fmt yuv420p -c:v "
        "libx264 -preset veryfast -threads 1 -g 25 -bf 2 -output_ts_offset 10 -muxdelay 0");
    command.push_back(path);
    run(command, frames);
}

void expectLikeThePhotograph(const vision::Mosaic& mosaic, const std::string& path) {
    Image image;
    ASSERT_TRUE(mosaic.getImage(image));
    ASSERT_TRUE(image.writePNG(path));
    double correlation = 0, coverage = 0;
    // Were the script to print no numbers, both values would stay zero and fail the limits below.
    std::istringstream(runPython("tests/core/src/vision/mosaic/video/batch/correlate.py",
                                 {path, photographPath("graf1.png")})) >>
        correlation >> coverage;
    EXPECT_GT(correlation, 0.9);
    EXPECT_GT(coverage, 0.75);
}

TEST(CodedVideo, ALoopWithACaptionBecomesThePhotograph) {
    const TemporaryDirectory folder;
    Pan pan(82, Pan::loop(72));
    pan.retouch = addCaption;
    encode(pan, folder / "pan.ts");

    thirdparty::mainconcept::h264::VideoDecoder decoder;
    vision::MPEG2TSVideoSource source(folder / "pan.ts", false);
    source.addDecoder(decoder, vision::MPEG2TSVideoSource::H264);
    Session session(source, folder.path());
    ASSERT_EQ(session.run(), SUCCESS);
    ASSERT_EQ(session.mosaics.size(), 1U);
    EXPECT_EQ(session.mosaics[0]->getStartTimestamp(), kFirstTimestamp);
    EXPECT_THAT(session.lines, testing::Contains(testing::ContainsRegex("Added [1-9]")));
    expectLikeThePhotograph(*session.mosaics[0], folder / "planar.png");

    vision::Mask mask;
    ASSERT_EQ(session.getMask(mask), SUCCESS);
    for (int x = 40; x < 140; ++x) EXPECT_FALSE(mask.getValue(x, 38)) << x;
    EXPECT_TRUE(mask.getValue(160, 120));

    const Footprints footprints(pan, [](int i) { return kFirstTimestamp + i * kTicksPerFrame; });
    ASSERT_EQ(session.setMetadata(&footprints, false), SUCCESS);
    ASSERT_EQ(session.render(), SUCCESS);
    ASSERT_EQ(session.mosaics.size(), 2U);
    expectLikeThePhotograph(*session.mosaics[1], folder / "registered.png");

    gis::GeoCoordinate northWest, southEast;
    session.mosaics[1]->getBoundingBox().getImageUpperLeft(northWest);
    session.mosaics[1]->getBoundingBox().getImageLowerRight(southEast);
    // Scaled by 1e5, degrees become photograph pixels, so the mosaic should span x from 10 to 790
    // and y from 10 to 630, within 2% of its size: 15.6 and 12.4 pixels.
    EXPECT_NEAR((northWest.getLongitude() - 20) * 1e5, 10, 0.02 * 780);
    EXPECT_NEAR((southEast.getLongitude() - 20) * 1e5, 790, 0.02 * 780);
    EXPECT_NEAR(northWest.getLatitude() * -1e5, 10, 0.02 * 620);
    EXPECT_NEAR(southEast.getLatitude() * -1e5, 630, 0.02 * 620);
}

}  // namespace
}  // namespace quarnel::test
