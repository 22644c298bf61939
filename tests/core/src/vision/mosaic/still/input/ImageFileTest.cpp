/*
 * Checks that ImageFile loads pictures of several formats and depths, refuses truncated ones and
 * gets through damaged ones. External tools such as ffmpeg and gdal_translate make the pictures in
 * a temporary folder owned by each test. load comes first and says whether there is a picture;
 * format and getView then tell how to use it. The last test covers cleanKeyColour on an image in
 * memory.
 */
#include "core/src/vision/mosaic/still/files/ImageFile.h"

#include <gtest/gtest.h>

#include "core/src/vision/mosaic/still/files/PngWriter.h"
#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;

/// 33 x 20 pixels: orange, with a black top row.
std::string makePicture(const TemporaryDirectory& folder, const std::string& name,
                        const std::string& pixelFormat) {
    // A row of 33 pixels takes 99 bytes, no multiple of 4, so BMP rows need padding and a wrong
    // stride would show.
    std::string pixels(33 * 3, '\0');
    for (int i = 33; i < 33 * 20; ++i) pixels += {'\xFF', '\x91', '\0'};
    run(words(
            "ffmpeg -v error -f rawvideo -pix_fmt rgb24 -s 33x20 -i - -sws_dither none -pix_fmt " +
            pixelFormat + " " + folder / name),
        pixels);
    return folder / name;
}

TEST(ImageFile, LoadsEachDepthWithTheTopRowFirst) {
    const TemporaryDirectory folder;
    for (const auto& [name, layout] : {std::pair{"a.png", "rgb24"},
                                       {"b.bmp", "bgr24"},
                                       {"c.tif", "rgb48le"},
                                       {"d.png", "pal8"},
                                       {"e.jpg", "yuvj444p"}}) {
        // The view outlives the ImageFile, so its pixels must stay valid after that object is
        // gone.
        tic_colour_image view;
        {
            ImageFile file;
            ASSERT_TRUE(file.load(makePicture(folder, name, layout))) << name;
            ASSERT_EQ(file.format(), PixelFormat::Colour24) << name;
            file.getView(view);
        }
        // Channels run blue, green, red: orange has 255 in channel 2 and 0 in channel 0. The
        // bounds leave room for JPEG losses.
        EXPECT_LT(view(32, 0, 2), 30) << name;
        EXPECT_NEAR(view(32, 19, 0), 0, 4) << name;
        EXPECT_NEAR(view(32, 19, 2), 255, 4) << name;
    }
    ImageFile file;
    tic_grey_image grey;
    for (const auto& [name, layout] : {std::pair{"e.png", "gray16be"}, {"e.tif", "gray16le"}}) {
        ASSERT_TRUE(file.load(makePicture(folder, name, layout)));
        file.getView(grey);
        EXPECT_EQ(grey(5, 0), 0) << name;
        // Orange has a luma of about 161 of 255, yet 255 is expected, so taking the high byte of
        // the 16-bit value would not do.
        EXPECT_EQ(grey(5, 5), 255) << name;
    }
    ASSERT_TRUE(file.load(makePicture(folder, "f.png", "rgba")));
    // load accepts the file although its layout is unsupported, so callers must look at the format
    // as well.
    EXPECT_EQ(file.format(), PixelFormat::Invalid);

    // PNG content under a JPEG name fails, and the failure also clears the picture that the object
    // held before.
    writeFile(folder / "misnamed.jpg", readFile(folder / "a.png"));
    EXPECT_FALSE(file.load(folder / "misnamed.jpg"));
    EXPECT_EQ(file.getWidth(), 0);
    EXPECT_FALSE(readPNG(folder / "a.png", grey));
    EXPECT_FALSE(writePNG(folder / "g.png", tic_colour_image(4, 4)));
}

TEST(ImageFile, RefusesAJpegThatIsCutOffButNotOneWithHarmlessDamage) {
    const TemporaryDirectory folder;
    for (const char* coding : {"", "-progressive", "-restart 1"}) {
        const std::string path = folder / "a.jpg";
        run(words("jpegtran " + std::string(coding) + " -outfile " + path + " " +
                  photographPath("aero1.jpg")));
        const Bytes whole = readFile(path);
        // Each call starts from the intact bytes in memory, so the cuts do not add up.
        const auto loads = [&](std::size_t length, std::string_view suffix) {
            Bytes bytes(whole.begin(), whole.begin() + length);
            bytes.insert(bytes.end(), suffix.begin(), suffix.end());
            writeFile(path, bytes);
            return ImageFile().load(path);
        };
        EXPECT_FALSE(loads(whole.size() / 2, ""));
        EXPECT_FALSE(loads(whole.size() - 200, ""));
        EXPECT_TRUE(loads(whole.size() - 2, "")) << "without the end marker";
        EXPECT_TRUE(loads(whole.size() - 2, "some bytes too many \xFF\xD9"));
    }
}

TEST(ImageFile, RefusesOtherFilesThatAreCutOff) {
    const TemporaryDirectory folder;
    for (const char* output :
         {"b.tif", "c.tif -co COMPRESS=LZW", "d.tif -co TILED=YES", "e.bmp -of BMP", "f.png"}) {
        run(words("gdal_translate -q " + photographPath("aero1.jpg") + " " + folder / output));
        // The output may carry options after the file name, so the path is its first word.
        const std::string path = words(folder / output).front();
        EXPECT_TRUE(ImageFile().load(path)) << output;
        const Bytes whole = readFile(path);
        for (const std::size_t length : {whole.size() / 2, whole.size() - 20}) {
            writeFile(path, std::span(whole).first(length));
            EXPECT_FALSE(ImageFile().load(path)) << output;
        }
    }
}

TEST(ImageFile, SurvivesDamagedFiles) {
    const TemporaryDirectory folder;
    Mutator mutator(5);
    for (const auto& [name, layout] : {std::pair{"a.png", "rgb24"},
                                       {"a.bmp", "bgr24"},
                                       {"a.tif", "rgb24"},
                                       {"a.jpg", "yuvj420p"}}) {
        const std::string path = makePicture(folder, name, layout);
        if (path.ends_with("jpg")) {
            run(words("exiftool -GPSLatitude=1 -GPSLatitudeRef=N -FocalLength=4 " + path));
        }
        const Bytes valid = readFile(path);
        for (int round = 0; round < 1000; ++round) {
            writeFile(path, mutator.mutate(valid));
            // The results are ignored, since a mutation may leave a file readable; the calls only
            // have to return.
            ImageFile().load(path);
            ImageMetadata().read(path, nullptr);
        }
    }
}

TEST(KeyColour, CleaningReachesTwoPixelsButNotTheBorder) {
    tic_colour_image image(12, 12);
    image.fill(0, 160, 0);
    // A green value one lower than the rest is enough to turn the surroundings into the key
    // colour. Two pixels around (2, 6) are x from 0 to 4 and y from 4 to 8; column 0 is the border
    // and stays as it was, which leaves x from 1 to 4.
    image(2, 6, 1) = 159;
    cleanKeyColour(image, kKeyColour);
    for (int y = 0; y < 12; ++y) {
        for (int x = 0; x < 12; ++x) {
            EXPECT_EQ(hasColour(&image(x, y), kKeyColour), x >= 1 && x <= 4 && y >= 4 && y <= 8);
        }
    }
}

}  // namespace
}  // namespace quarnel::vision::sim
