// Pixels into and out of image segments.

#include "tests/core/src/nitf/Support.h"

namespace quarnel::nitf {
namespace {

using test::Bytes;
using test::Picture;
using test::pixelsOf;

// Has to be installed on the machine. Its path is put into commands that are split into words, so
// it must hold no spaces, and GDAL cuts 101 by 67 pixels out of it from column 200, row 100.
const std::string kPhotograph = "/usr/share/doc/opencv-doc/examples/data/butterfly.jpg";

/// Empty when the image is refused.
Bytes decoded(const NITF& file, unsigned int index = 0) {
    ImageSubheader subheader;
    Image image;
    return file.get(subheader, image, index) ? pixelsOf(image) : Bytes();
}

// Stores the data under the given subheader in a fresh file and reads them back. Insertion must
// succeed even for data that a test wants refused, so an empty result means that reading turned
// them down.
Bytes decoded(const ImageSubheader& subheader, const Bytes& data) {
    Buffer buffer;
    buffer.write(std::string(data.begin(), data.end()));
    NITF file;
    EXPECT_TRUE(file.insert(buffer, subheader));
    return decoded(file);
}

Bytes converted(const Image& image, Image::ColorSpaceEnum space) {
    Image result;
    EXPECT_TRUE(image.convert(result, space));
    return pixelsOf(result);
}

Bytes joined(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

/// One block of 8-bit samples, with a band for each letter.
ImageSubheader layout(unsigned int width, unsigned int height, const std::string& bands = "M") {
    ImageSubheader subheader;
    subheader.setNumberOfSignificantColumnsInImage(width);
    subheader.setNumberOfSignificantRowsInImage(height);
    // The block is as large as the image, so rows have no padding until a test sets another block
    // size.
    subheader.setNumberOfPixelsPerBlockHorizontal(width);
    subheader.setNumberOfPixelsPerBlockVertical(height);
    subheader.setImageRepresentation(bands.size() == 1 ? "MONO" : "MULTI");
    subheader.setNumberOfBands(bands.size());
    for (unsigned int band = 0; band < bands.size(); ++band) {
        subheader.setBandRepresentation(band, bands.substr(band, 1));
    }
    return subheader;
}

// One file collects a noise picture per colour space. Two expectations are kept apart: stored has
// the samples as they lie in the picture, which is how GDAL returns them, while expected has them
// as our reader returns them.
TEST(ImageSegments, GdalAndWeReadEveryColourSpace) {
    NITF file;
    Bytes stored;
    for (const Image::ColorSpaceEnum space : test::kColorSpaces) {
        // The last is wider than a block's field allows.
        const auto picture = Picture::noise(Size(space == Image::YUV444 ? 10000 : 38, 6), space);
        ASSERT_TRUE(file.insert(picture, ImageSubheader()));
        stored =
            joined(stored, picture.isYUV() ? converted(picture, Image::RGB24) : pixelsOf(picture));

        Bytes expected = picture.isYUV() ? converted(picture, Image::RGB24) : pixelsOf(picture);
        // A red offset other than 0 is taken to mean blue first: B G R becomes R G B, and a fourth
        // byte keeps its place.
        for (std::size_t i = 0; picture.getRedOffset() != 0 && i < expected.size();
             i += picture.getBytesPerPixel()) {
            std::swap(expected[i], expected[i + 2]);
        }
        // The unused fourth byte holds noise in the picture but is read back as 255.
        for (std::size_t i = 3; picture.getBytesPerPixel() == 4 && i < expected.size(); i += 4) {
            if (!picture.hasAlpha()) expected[i] = 255;
        }
        // The enum value doubles as the segment's index, so kColorSpaces has to list the spaces in
        // the order of their values, from 0.
        EXPECT_EQ(decoded(file, space), expected) << space;
    }
    const test::TemporaryDirectory folder;
    ASSERT_TRUE(file.write(folder / "ours.ntf"));
    EXPECT_TRUE(gdalPixels(folder / "ours.ntf") == stored);
    // The 10000 columns of the wide picture don't fit into four digits, so its block width is
    // written as 0000, next to 0006 for the height.
    EXPECT_THAT(bytesOf(file), testing::HasSubstr("0P000100010000000608"));
}

// With the origin at the bottom left, the first row in memory, 1 2, is the lowest one and must be
// stored last.
TEST(ImageSegments, RowsAreStoredFromTheTop) {
    Picture picture(Size(2, 2), Image::GREYSCALE, {1, 2, 3, 4});
    picture.setOrigin(Image::BOTTOM_LEFT);
    NITF file;
    ASSERT_TRUE(file.insert(picture, ImageSubheader()));
    EXPECT_EQ(decoded(file), (Bytes{3, 4, 1, 2}));
    EXPECT_FALSE(file.insert(Image(), ImageSubheader()));
    EXPECT_FALSE(file.insert(Image(), ImageSubheader(), Image::QUALITY_LOW));
}

// A JPEG gets into a segment by encoding an image at some quality or by taking over a JPEG file
// from its path. The indices below depend on the order: 0 is colour, 1 grey, 2 the file.
TEST(ImageSegments, GdalReadsOurJpeg) {
    Image color, grey;
    ASSERT_TRUE(color.readJPEG(kPhotograph));
    ASSERT_TRUE(color.toGreyscale(grey));
    NITF file;
    ASSERT_TRUE(file.insert(color, ImageSubheader(), Image::QUALITY_VERY_HIGH));
    ASSERT_TRUE(file.insert(grey, ImageSubheader(), Image::QUALITY_BEST));
    ASSERT_TRUE(file.insert(kPhotograph, ImageSubheader()));
    EXPECT_LE(test::largestDifference(decoded(file, 1), pixelsOf(grey)), 2);
    EXPECT_TRUE(decoded(file, 2) == pixelsOf(color));
    const test::TemporaryDirectory folder;
    ASSERT_TRUE(file.write(folder / "ours.ntf"));
    // GDAL is compared with our decoding, not with the sources, so the loss from encoding doesn't
    // use up the tolerance.
    EXPECT_LE(test::largestDifference(
                  gdalPixels(folder / "ours.ntf"),
                  joined(joined(decoded(file, 0), decoded(file, 1)), decoded(file, 2))),
              2);

    ImageSubheader subheader;
    Buffer stream;
    ASSERT_TRUE(file.get(subheader, stream, 0));
    EXPECT_EQ(subheader.getImageRepresentation() + subheader.getCompressionRateCode(),
              "YCbCr60100.0");
    // The 31 bytes end with the marker after the application segment: 2 for ffd8, 2 for ffe6, 25
    // by the length 0019, which counts itself, and 2 for ffdb.
    const std::string start = drain(stream).substr(0, 31);
    EXPECT_EQ(test::toHex(Bytes(start.begin(), start.end())),
              "ffd8ffe600194e4954460002005000010001010800010002080101"
              "0000ffdb");
    EXPECT_FALSE(file.insert(folder / "ours.ntf", ImageSubheader()));
    EXPECT_FALSE(file.insert(folder / "missing.jpg", ImageSubheader()));
}

TEST(ImageSegments, WeReadGdalsFiles) {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "theirs.ntf";
    // A block of 128 by 128 holds the whole 101 by 67 picture plus padding. Blocks of 32 would
    // need 4 across and 3 down, and such an image is refused, though its file must still be
    // rewritten byte for byte.
    const struct {
        const char* options;
        bool decodes;
    } cases[] = {{"-co IC=NC", true},
                 {"-b 2", true},
                 {"-co BLOCKSIZE=128", true},
                 {"-co IC=C3", true},
                 {"-co IC=C3 -co BLOCKSIZE=128", true},
                 {"-co IC=M3 -co BLOCKSIZE=128", true},
                 {"-co IC=C8 -co JPEG2000_DRIVER=JP2OpenJPEG", true},
                 {"-co BLOCKSIZE=32", false},
                 {"-b 1 -ot Float32", false}};
    for (const auto& [options, decodes] : cases) {
        SCOPED_TRACE(options);
        test::run(test::words("gdal_translate -q -of NITF -srcwin 200 100 101 67 " +
                              std::string(options) + ' ' + kPhotograph + ' ' + path));
        NITF file;
        ASSERT_TRUE(file.read(path));
        EXPECT_TRUE(bytesOf(file) == test::readText(path));
        EXPECT_TRUE(decoded(file) == (decodes ? gdalPixels(path) : Bytes()));
    }
}

// The decoder must take its 8 bits from the top of the actual bits (ABPP), not from the top of the
// 16-bit samples.
TEST(ImageSegments, ASensorsBitsCountWithinADeeperCodestream) {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "theirs.ntf";
    const auto decode = [&](const std::string& options) {
        test::run(test::words("gdal_translate -q -of NITF -b 1 -srcwin 200 100 101 67 " + options +
                              ' ' + kPhotograph + ' ' + path));
        NITF file;
        EXPECT_TRUE(file.read(path));
        return decoded(file);
    };
    Bytes dark;  // As JPEG 2000, grey comes in three channels.
    // Both scalings below leave a quarter of the level. A level of 200 becomes 800 in 12 bits,
    // whose upper 8 are 800 / 16 = 50; scaled to 0..64 in 8 bits it is 50 directly.
    for (const std::uint8_t level : decode("")) dark.insert(dark.end(), 3, level / 4);
    for (const std::string bits : {"1020 -co ABPP=12", "64 -co ABPP=8 -co QUALITY=100"}) {
        EXPECT_LE(test::largestDifference(decode("-ot UInt16 -scale 0 255 0 " + bits +
                                                 " -co IC=C8 -co JPEG2000_DRIVER=JP2OpenJPEG"),
                                          dark),
                  8)
            << bits;
    }
}

TEST(ImageSegments, WeReadGdalsPalette) {
    const test::TemporaryDirectory folder;
    test::writeText(folder / "palette.vrt", R"(<VRTDataset rasterXSize="5" rasterYSize="4">
        <VRTRasterBand dataType="Byte" band="1"><ColorInterp>Palette</ColorInterp><ColorTable>
        <Entry c1="1" c2="2" c3="3"/><Entry c1="4" c2="5" c3="6"/>
        </ColorTable></VRTRasterBand></VRTDataset>)");
    test::run({"gdal_translate", "-q", "-of", "NITF", "-co", "TEXT=DATA_0=after",
               folder / "palette.vrt", folder / "palette.ntf"});
    NITF file;
    ImageSubheader subheader;
    Buffer indices;
    ASSERT_TRUE(file.read(folder / "palette.ntf"));
    ASSERT_TRUE(file.get(subheader, indices, 0));
    EXPECT_EQ(indices.getLength(), 20U);
    const Bytes tables = subheader.getBandDataOfTheLUT(0);
    const std::size_t entries = subheader.getBandNumberOfLUTEntries(0);
    ASSERT_EQ(tables.size(), 3 * entries);
    // The table has the reds first, then the greens, then the blues. With two entries it would be
    // 1 4 2 5 3 6, and colour 1 would sit at 1, 3 and 5.
    EXPECT_EQ((Bytes{tables[1], tables[entries + 1], tables[2 * entries + 1]}), (Bytes{4, 5, 6}));
    EXPECT_EQ(bytesOf(file), test::readText(folder / "palette.ntf"));
    EXPECT_EQ(decoded(file), Bytes());

    NITF grey;
    // The subheader still carries the palette, which must not end up in the file of a grey
    // picture.
    ASSERT_TRUE(grey.insert(Picture::noise(Size(5, 4), Image::GREYSCALE), subheader));
    ASSERT_TRUE(grey.write(folder / "grey.ntf"));
    EXPECT_THAT(test::run({"gdalinfo", folder / "grey.ntf"}),
                testing::Not(testing::HasSubstr("Color Table")));
}

// The components of a bare codestream don't tell their colours, so the band names decide. Random
// planes, compressed without loss or colour transform, show which one went where.
TEST(ImageSegments, ABareCodestreamHasTheColoursOfItsSubheader) {
    const test::TemporaryDirectory folder;
    const Bytes planes = test::randomBytes(3 * 16 * 12, 1);
    test::writeFile(folder / "planes.raw", planes);
    test::run(test::words("opj_compress -n 2 -mct 0 -F 16,12,3,8,u -i " + (folder / "planes.raw") +
                          " -o " + (folder / "planes.j2k")));
    const auto plane = [&](int index) {
        return Bytes(planes.begin() + index * 192, planes.begin() + (index + 1) * 192);
    };
    ImageSubheader subheader = layout(16, 12, "RGB");
    subheader.setImageRepresentation("YCbCr601");
    subheader.setImageCompression("C8");
    for (const std::vector<std::string>& names :
         {std::vector<std::string>{"Y", "Cb", "Cr"}, {"Cr", "Cb", "Y"}}) {
        for (unsigned int band = 0; band < 3; ++band) {
            subheader.setBandRepresentation(band, names[band]);
        }
        // The result has the order Y, Cb, Cr. With the names reversed, Y is the third component,
        // so planes 2, 1, 0 are expected.
        const bool lumaFirst = names[0] == "Y";
        EXPECT_EQ(decoded(subheader, test::readFile(folder / "planes.j2k")),
                  joined(joined(plane(lumaFirst ? 0 : 2), plane(1)), plane(lumaFirst ? 2 : 0)));
    }
    subheader.setNumberOfBands(4);  // one more than the codestream has
    EXPECT_EQ(decoded(subheader, test::readFile(folder / "planes.j2k")).size(), planes.size());
}

TEST(ImageSegments, Jpeg2000OfFourBandsOrSubsampledColoursDecodes) {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "a.j2k";
    test::writeFile(folder / "a.raw", test::randomBytes(4 * 16 * 12, 1));
    // The second format halves the last two components both ways and so takes 192 + 48 + 48 = 288
    // of the 768 bytes.
    for (const auto& [bands, format] : {std::pair("RGBN", "4,8,u"), {"RGB", "3,8,u@1x1:2x2:2x2"}}) {
        test::run(test::words("opj_compress -n 2 -mct 0 -F 16,12," + std::string(format) + " -i " +
                              (folder / "a.raw") + " -o " + path));
        Image image;
        ASSERT_TRUE(image.readJPEG2000(path));
        ImageSubheader subheader = layout(16, 12, bands);
        subheader.setImageCompression("C8");
        EXPECT_EQ(decoded(subheader, test::readFile(path)), pixelsOf(image)) << bands;
    }
}

TEST(ImageSegments, BandsFollowTheirModeAndNames) {
    const Bytes data{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    // P interleaves by pixel, R by row, B by band. In mode R the first row is 1 2 for red, 3 4 for
    // green and 5 6 for blue, hence 1 3 5 and 2 4 6. In GRB the greens come first, so the first
    // pixel is 5 1 9; in MBGR the M moves to the end. Three blank names come out reversed. RGMM,
    // which has no B, and mode S are refused.
    const struct {
        const char* mode;
        std::string bands;
        Bytes pixels;
    } cases[] = {{"P", "RGB", data},
                 {"R", "RGB", {1, 3, 5, 2, 4, 6, 7, 9, 11, 8, 10, 12}},
                 {"B", "RGB", {1, 5, 9, 2, 6, 10, 3, 7, 11, 4, 8, 12}},
                 {"B", "GRB", {5, 1, 9, 6, 2, 10, 7, 3, 11, 8, 4, 12}},
                 {"P", "   ", {3, 2, 1, 6, 5, 4, 9, 8, 7, 12, 11, 10}},
                 {"P", "MBGR", {4, 3, 2, 1, 8, 7, 6, 5, 12, 11, 10, 9}},
                 {"P", "RGMM", {}},
                 {"S", "RGB", {}}};
    for (const auto& [mode, bands, pixels] : cases) {
        ImageSubheader subheader = bands.size() == 3 ? layout(2, 2, bands) : layout(3, 1, bands);
        subheader.setImageMode(mode);
        EXPECT_EQ(decoded(subheader, data), pixels) << mode << ' ' << bands;
    }
}

TEST(ImageSegments, WideSamplesKeepTheirMostSignificantBits) {
    const Bytes wide{0xAB, 0xCD, 0x12, 0x34};
    // Samples are two bytes, high byte first. Justified right, 12 bits of 0xABCD are 0xBCD, which
    // gives 0xBC; justified left they are 0xABC, which gives 0xAB. 17 bits exceed the sample and
    // are refused.
    const struct {
        unsigned int significant;
        const char* justification;
        Bytes samples, pixels;
    } cases[] = {{12, "R", wide, {0xBC, 0x23}},
                 {12, "L", wide, {0xAB, 0x12}},
                 {16, "R", wide, {0xAB, 0x12}},
                 {8, "R", wide, {0xCD, 0x34}},
                 {17, "R", wide, {}},
                 {12, "R", {0x01, 0x23, 0, 0}, {0x12, 0}},
                 {16, "R", {0x01, 0x23, 0, 0}, {0x01, 0}}};
    for (const auto& [significant, justification, samples, pixels] : cases) {
        ImageSubheader subheader = layout(2, 1);
        subheader.setNumberOfBitsPerPixelPerBand(16);
        subheader.setActualBitsPerPixelPerBand(significant);
        subheader.setPixelJustification(justification);
        EXPECT_EQ(decoded(subheader, samples), pixels) << significant << justification;
    }
}

TEST(ImageSegments, NarrowSamplesFillTheRange) {
    // The largest value is stretched to 255 and the result rounded: 5 of 4 bits gives 5 * 255 / 15
    // = 85, and 64 of 7 bits gives 128.5, so 129. Justified left, 0x50 counts as 5.
    const struct {
        unsigned int significant;
        const char* justification;
        Bytes data, pixels;
    } cases[] = {{1, "R", {0, 1, 1}, {0, 255, 255}},
                 {4, "R", {0, 5, 15}, {0, 85, 255}},
                 {4, "L", {0x00, 0x50, 0xF0}, {0, 85, 255}},
                 {7, "R", {0, 64, 127}, {0, 129, 255}}};
    for (const auto& [significant, justification, data, pixels] : cases) {
        ImageSubheader subheader = layout(3, 1);
        subheader.setActualBitsPerPixelPerBand(significant);
        subheader.setPixelJustification(justification);
        EXPECT_EQ(decoded(subheader, data), pixels) << significant << justification;
    }
}

// Samples are indices here and aren't stretched, even with 2 significant bits. Index 3 lies past
// the three entries and gets the last one, 7.
TEST(ImageSegments, AGreyLookUpTableIsApplied) {
    ImageSubheader subheader = layout(4, 1);
    ASSERT_TRUE(subheader.setBandNumberOfLUTS(0, 1));
    ASSERT_TRUE(subheader.setBandNumberOfLUTEntries(0, 3));
    std::vector<unsigned char> greys{250, 100, 7};
    ASSERT_TRUE(subheader.setBandDataOfTheLUT(0, greys));
    for (const unsigned int significant : {8, 2}) {
        subheader.setActualBitsPerPixelPerBand(significant);
        EXPECT_EQ(decoded(subheader, {0, 1, 2, 3}), (Bytes{250, 100, 7, 7})) << significant;
    }
}

TEST(ImageSegments, PaddingIsSkippedAndShortDataAreRefused) {
    ImageSubheader subheader = layout(2, 2);
    EXPECT_EQ(decoded(subheader, {1, 2, 3}), Bytes());
    // Rows now take 3 bytes, the third of which is skipped, so two rows need 6 bytes and 4 are too
    // few.
    subheader.setNumberOfPixelsPerBlockHorizontal(3);
    EXPECT_EQ(decoded(subheader, {1, 2, 0, 3, 4, 0}), (Bytes{1, 2, 3, 4}));
    EXPECT_EQ(decoded(subheader, {1, 2, 3, 4}), Bytes());
    // With a block narrower than the image, 4 bytes are read as rows without padding and 6 are
    // refused.
    subheader.setNumberOfPixelsPerBlockHorizontal(1);
    EXPECT_EQ(decoded(subheader, {1, 2, 0, 3, 4, 0}), Bytes());
    EXPECT_EQ(decoded(subheader, {1, 2, 3, 4}), (Bytes{1, 2, 3, 4}));
}

TEST(ImageSegments, MaskTablesAreFollowed) {
    ImageSubheader subheader = layout(2, 1);
    subheader.setImageCompression("NM");
    // Data without a table are read as they are. Otherwise the first four bytes say where the
    // pixels start: 0x0A is 10, right after 4 + 2 + 2 + 2 bytes. 0x13 is 19, which adds the byte
    // 7F and two tables of 4 bytes; the entry 1 then skips EE.
    for (const char* data : {"0102", "0000000A 0000 0000 0000 0102",
                             "00000013 0004 0004 0008 7F 00000001 00000001 EE 0102"}) {
        EXPECT_EQ(decoded(subheader, test::fromHex(data)), (Bytes{1, 2})) << data;
    }
    // Refused are a block marked absent by FFFFFFFF, an offset of 2 that points into the table
    // itself, and one pixel where two are due.
    for (const char* data : {"0000000E 0004 0000 0000 FFFFFFFF 0102",
                             "00000002 0000 0000 0000 0102", "0000000A 0000 0000 0000 01"}) {
        EXPECT_EQ(decoded(subheader, test::fromHex(data)), Bytes()) << data;
    }
}

TEST(ImageSegments, JpegMayBeSmallerThanItsPictureButNotAPartOfIt) {
    Buffer buffer;
    ASSERT_TRUE(ImageSubheader::writeJPEG(buffer, Picture::noise(Size(32, 32), Image::GREYSCALE),
                                          Image::QUALITY_HIGH));
    const std::string text = drain(buffer);
    const Bytes stream(text.begin(), text.end());
    const auto asJpeg = [](ImageSubheader subheader) {
        subheader.setImageCompression("C3");
        return subheader;
    };
    EXPECT_EQ(decoded(asJpeg(layout(32, 32)), joined({0xFF, 0xFF, 0xFF}, stream)).size(), 1024U);
    EXPECT_EQ(decoded(asJpeg(layout(32, 32)), Bytes(stream.begin(), stream.end() - 100)), Bytes());
    const Bytes data(stream.begin(), stream.end() - 2), end(stream.end() - 2, stream.end());
    const auto filledUp = [&](const Bytes& filling, const Bytes& rest) {
        return decoded(asJpeg(layout(32, 32)), joined(joined(data, filling), rest));
    };
    // Zeros before the end marker are put up with, but the marker itself has to come.
    EXPECT_EQ(filledUp(Bytes(99, 0), end), filledUp({}, end)) << "as cameras do it";
    EXPECT_EQ(filledUp(Bytes(99, 0), {}), Bytes());
    for (const int zeros : {3, 20}) {
        // This sets a restart marker after each row of 8 by 8 blocks. 32 lines make four such rows
        // with three markers between them, FFD0 to FFD2. jpegtran works without loss, so the
        // pixels must equal those of the plain stream.
        std::string padded = test::run({"jpegtran", "-restart", "1"}, text);
        for (const char* restart : {"\xFF\xD0", "\xFF\xD1", "\xFF\xD2"}) {
            padded.insert(padded.find(restart), zeros, 0);
        }
        const Bytes restarted(padded.begin(), padded.end() - 2);
        const auto filledUpTo = [&](const Bytes& filling) {
            return decoded(asJpeg(layout(32, 32)), joined(joined(restarted, filling), end));
        };
        EXPECT_EQ(filledUpTo(Bytes(99, 0)), filledUp({}, end)) << zeros;
        EXPECT_EQ(filledUpTo(Bytes(data.end() - 12, data.end())), Bytes()) << zeros;
    }
    EXPECT_EQ(filledUp(Bytes(data.end() - 99, data.end()), end), Bytes()) << "of a picture";
    // The stream's own size counts: 32 by 32 pixels come back, not the 64 by 64 declared.
    EXPECT_EQ(decoded(asJpeg(layout(64, 64)), stream).size(), 1024U);
    EXPECT_EQ(decoded(asJpeg(layout(32, 32, "RGB")), stream), Bytes());
}

}  // namespace
}  // namespace quarnel::nitf
