/*
 * Checks that pictures pass unchanged, or within a small tolerance, between the image library and
 * BMP, PNG, TIFF, JPEG and JPEG 2000 files, with programs such as Pillow, ffmpeg, GDAL and
 * OpenJPEG's tools as outside judges. A Format bundles the readers and writers of one kind of
 * file, so that one test body can loop over several kinds. Pictures are mostly brought to one
 * layout by upright() before their bytes are compared with a program's output or with a .rgba file
 * from the Pillow script. Other tests patch valid files, or build odd ones, and expect a refusal.
 */
#include <gmock/gmock.h>
#include <tiffio.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <functional>
#include <map>
#include <numeric>

#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/image/files/Jpeg2000Screening.h"
#include "core/src/image/files/TiffReader.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/image/JPEG2000CompressionParameters.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

using Settings = JPEG2000CompressionParameters;
using testing::HasSubstr;

// The script is run in two ways: "read" prints the RGBA pixels of the named files one after
// another, and "make" fills a folder with samples, many of them beside a .rgba file with the
// pixels to expect.
constexpr char kPillow[] = "tests/core/src/image/files/pillow.py";

/// One format's members, for buffers and file names alike.
struct Format {
    std::string extension;
    std::function<bool(Image&, Buffer&)> readBuffer;
    std::function<bool(Image&, const std::string&)> readFile;
    std::function<bool(const Image&, Buffer&)> writeBuffer;
    std::function<bool(const Image&, const std::string&)> writeFile;

    // Each generic callable is stored twice, once for a Buffer and once for a path, so its body
    // must compile for both argument types.
    Format(std::string name, auto read, auto write)
        : extension(std::move(name)),
          readBuffer(read),
          readFile(read),
          writeBuffer(write),
          writeFile(write) {}

    // Reads from a fresh Buffer, because reading consumes what it takes. The caller's bytes stay
    // whole and can be damaged or read again.
    bool read(Image& image, const Bytes& file) const {
        Buffer buffer;
        return codecs::appendBytes(buffer, file) && readBuffer(image, buffer);
    }

    // A value is returned here, which rules out the ASSERT macros. After a failed write the test
    // goes on with whatever the buffer holds.
    Bytes write(const Image& image) const {
        Buffer buffer;
        EXPECT_TRUE(writeBuffer(image, buffer)) << extension;
        return codecs::storedBytes(buffer);
    }
};

// Lets the JPEG and JPEG 2000 readers pass a length for a Buffer and none for a path. The choice
// has to be made with if constexpr, as a std::string has no getLength().
template <typename Source>
constexpr bool kIsBuffer = std::is_same_v<Source, Buffer>;

const Format kBmp(
    "bmp", [](Image& image, auto& in) { return image.readBitmap(in); },
    [](const Image& image, auto& out) { return image.writeBitmap(out); });
const Format kPng(
    "png", [](Image& image, auto& in) { return image.readPNG(in); },
    [](const Image& image, auto& out) { return image.writePNG(out); });
// LZW loses nothing, so the tests that expect exact pixels can include this format.
const Format kTiff(
    "tif", [](Image& image, auto& in) { return image.readTIFF(in); },
    [](const Image& image, auto& out) { return image.writeTIFF(out, Image::LZW); });
const Format kJpeg(
    "jpg",
    []<typename Source>(Image& image, Source& in) {
        if constexpr (kIsBuffer<Source>) {
            return image.readJPEG(in, in.getLength());
        } else {
            return image.readJPEG(in);
        }
    },
    [](const Image& image, auto& out) { return image.writeJPEG(out, Image::QUALITY_BEST); });
const Format kJpeg2000(
    "jp2",
    []<typename Source>(Image& image, Source& in) {
        if constexpr (kIsBuffer<Source>) {
            return image.readJPEG2000(in, in.getLength());
        } else {
            return image.readJPEG2000(in);
        }
    },
    [](const Image& image, auto& out) { return image.writeJPEG2000(out, Settings()); });
const Format* const kFormats[] = {&kBmp, &kPng, &kTiff, &kJpeg, &kJpeg2000};

Bytes toBytes(std::string_view text) {
    return {text.begin(), text.end()};
}

/// The picture the right way up, in the given colour space.
Bytes upright(const Image& image, Image::ColorSpaceEnum space = Image::RGBA32) {
    // pixelsOf() gives bytes in whatever order the picture holds them, so both the colour space
    // and the first row must be settled before two pictures can be compared.
    Image result;
    EXPECT_TRUE(image.convert(result, space));
    EXPECT_TRUE(result.moveOrigin(result, Image::TOP_LEFT));
    return pixelsOf(result);
}

// Sets the fourth byte of every pixel to 255. It works on its own copy, so the caller can still
// compare the true alpha.
Bytes opaque(Bytes rgba) {
    for (std::size_t i = 3; i < rgba.size(); i += 4) {
        rgba[i] = 255;
    }
    return rgba;
}

class ImageFiles : public testing::Test {
protected:
    /// The pixels that ffmpeg finds in a file.
    Bytes ffmpeg(const std::string& input, const std::string& format) const {
        // The input is a piece of command line, not just a path: it may carry options that
        // describe a raw frame or a filter to apply. One frame goes to standard output without any
        // header, so the result can be compared byte for byte.
        return toBytes(run(words("ffmpeg -v error " + input + " -frames:v 1 -f rawvideo -pix_fmt " +
                                 format + " -")));
    }

    /// The pixels that OpenJPEG's own program finds in a file, as RGB.
    Bytes referenceDecode(const std::string& path, std::size_t length) const {
        run({"opj_decompress", "-i", path, "-o", _folder / "reference.ppm"});
        const Bytes file = readFile(_folder / "reference.ppm");
        // A PPM file starts with a text header, so the pixels are taken from the end: 71 x 45 in
        // RGB is the last 9585 bytes. A file shorter than that is returned whole and fails the
        // comparison, where an unchecked subtraction would point before its start.
        return {file.end() - static_cast<std::ptrdiff_t>(std::min(length, file.size())),
                file.end()};
    }

    // GoogleTest builds a new fixture for each test, so names such as a.tif can be used again
    // without meeting another test's file.
    TemporaryDirectory _folder;
};

TEST_F(ImageFiles, TiffShowsNothingOfTheHostsMemory) {
    for (unsigned int width = 8; width < 16; ++width) {  // Some lengths leave a gap.
        const Picture image = Picture::noise({width, 6}, Image::BGR32);
        Bytes files[2];
        for (int i : {0, 1}) {
            // Fills 20 heap blocks with the value i and frees them, so that memory the writer gets
            // next is likely to hold zeros in the first round and ones in the second. A byte
            // written without being set would then differ between the two files.
            void* used[20];
            for (void*& block : used) block = std::memset(std::malloc(2000), i, 2000);
            for (void* block : used) std::free(block);
            files[i] = kTiff.write(image);
        }
        EXPECT_EQ(files[0], files[1]) << width;
    }
}

TEST_F(ImageFiles, LosslessFilesShowTheSamePictureInPillow) {
    for (const Format* format : {&kBmp, &kPng, &kTiff, &kJpeg2000}) {
        // The list already holds "read" when the first path is added, so its size serves as a file
        // number and the first file is called 1. The script prints the pictures in the order of
        // the list, and the expected bytes must be gathered in that same order.
        Arguments arguments{"read"};
        Bytes expected;
        for (const Image::ColorSpaceEnum space : kColorSpaces) {
            for (const Image::OriginEnum origin : {Image::TOP_LEFT, Image::BOTTOM_LEFT}) {
                Picture image = Picture::noise({14, 6}, space);
                image.setOrigin(origin);
                arguments.push_back(_folder /
                                    (std::to_string(arguments.size()) + "." + format->extension));
                ASSERT_TRUE(format->writeFile(image, arguments.back()));
                // Writing to a buffer and writing to a path have to give identical files.
                EXPECT_EQ(format->write(image), readFile(arguments.back()));

                // JPEG 2000 files come back without their alpha here, so the expected picture is
                // made opaque for that format alone.
                const Bytes stored = format == &kJpeg2000 ? opaque(upright(image)) : upright(image);
                Image back;
                ASSERT_TRUE(format->readFile(back, arguments.back()));
                EXPECT_EQ(upright(back), stored) << arguments.back();
                // Pillow passes over the fourth byte of a BMP.
                const Bytes shown = format == &kBmp ? opaque(stored) : stored;
                expected.insert(expected.end(), shown.begin(), shown.end());
            }
        }
        // One run of the script covers all the files of a format, which spares starting Python for
        // each picture.
        EXPECT_EQ(largestDifference(toBytes(runPython(kPillow, arguments)), expected), 0)
            << format->extension;
    }
}

TEST_F(ImageFiles, ReadsWhatPillowWrites) {
    // The third member is the colour space that the reader must choose by itself. Grey stays
    // GREYSCALE from a PNG but becomes BGR24 from a TIFF, and the alpha of a JPEG 2000 file is
    // dropped.
    const struct {
        const Format& format;
        std::string name;
        Image::ColorSpaceEnum space;
    } samples[] = {
        {kBmp, "rgb.bmp", Image::BGR24},         {kBmp, "v5.bmp", Image::BGR24},
        {kPng, "rgb.png", Image::RGB24},         {kPng, "alpha.png", Image::RGBA32},
        {kPng, "grey.png", Image::GREYSCALE},    {kPng, "bits.png", Image::GREYSCALE},
        {kPng, "greyalpha.png", Image::RGBA32},  {kPng, "palette.png", Image::RGB24},
        {kPng, "clear.png", Image::RGBA32},      {kPng, "greykey.png", Image::GREYSCALE},
        {kPng, "rgbkey.png", Image::RGB24},      {kTiff, "rgb.tif", Image::BGR24},
        {kTiff, "alpha.tif", Image::BGRA32},     {kTiff, "grey.tif", Image::BGR24},
        {kTiff, "palette.tif", Image::BGR24},    {kJpeg2000, "rgb.jp2", Image::RGB24},
        {kTiff, "fax.tif", Image::BGR24},        {kTiff, "runs.tif", Image::BGR24},
        {kJpeg2000, "grey.j2k", Image::RGB24},   {kJpeg, "rgb.jpg", Image::RGB24},
        {kJpeg2000, "alpha.jp2", Image::RGB24},  {kJpeg, "cmyk.jpg", Image::RGB24},
        {kTiff, "greyalpha.tif", Image::BGRA32}, {kTiff, "kelvin.tif", Image::BGR24},
        {kTiff, "infrared.tif", Image::BGR24},   {kTiff, "counts.tif", Image::BGR24},
        {kTiff, "depths.tif", Image::BGR24},
    };
    runPython(kPillow, {"make", _folder.path()});
    for (const auto& [format, name, space] : samples) {
        Image image;
        ASSERT_TRUE(format.read(image, readFile(_folder / name))) << name;
        EXPECT_EQ(image.getColorSpace(), space) << name;
        EXPECT_EQ(largestDifference(upright(image), readFile(_folder / (name + ".rgba"))), 0)
            << name;
    }
}

TEST_F(ImageFiles, AJpegThatLacksAWholeScanIsRefused) {
    runPython(kPillow, {"make", _folder.path()});
    Bytes file = readFile(_folder / "rgb.jpg");
    constexpr std::uint8_t kStartOfScan[] = {0xFF, 0xDA};
    // FF DA is the marker that starts a scan, and entropy-coded data cannot contain it, since a
    // zero byte is stuffed after each FF there. Cutting at the last one removes that scan and the
    // end marker, while any earlier scans remain complete.
    file.erase(std::ranges::find_end(file, kStartOfScan).begin(), file.end());
    Image image;
    EXPECT_FALSE(kJpeg.read(image, file));
}

TEST_F(ImageFiles, TurnedPicturesComeAsTheyAreStored) {
    // The sides differ on purpose: a reader that obeyed the orientation tag would return 16 x 32
    // instead of 32 x 16.
    const Picture source = Picture::noise({32, 16}, Image::RGB24);
    for (const Format* format : {&kPng, &kJpeg, &kTiff}) {
        ASSERT_TRUE(format->writeFile(source, _folder / ("a." + format->extension)));
    }
    // Adds a TIFF whose strips are JPEG data in YCbCr. As that is lossy, the test compares the
    // picture before and after tagging and not with the source.
    run(words("gdal_translate -q -co COMPRESS=JPEG -co PHOTOMETRIC=YCBCR " + _folder / "a.png" +
              " " + _folder / "b.tif"));
    for (const std::string name : {"a.png", "a.jpg", "a.tif", "b.tif"}) {
        const Format& format = name == "a.png" ? kPng : name == "a.jpg" ? kJpeg : kTiff;
        Image before, after;
        ASSERT_TRUE(format.readFile(before, _folder / name));
        // With -n the 6 is taken as the stored number, which stands for a quarter turn. Only
        // metadata changes, so the pixels read afterwards must be the same.
        run(words("exiftool -q -overwrite_original -n -Orientation=6 " + _folder / name));
        ASSERT_TRUE(format.readFile(after, _folder / name));
        EXPECT_EQ(after.getSize(), source.getSize()) << name;
        EXPECT_EQ(pixelsOf(after), pixelsOf(before)) << name;
    }
}

TEST_F(ImageFiles, ABitmapKeepsItsFourthByte) {
    // A fourth byte of 0 in every pixel would mean a fully clear picture if taken as alpha. The
    // reader must neither replace it with 255 nor drop it.
    const Picture source({5, 3}, Image::BGRA32, {9, 9, 9, 0});
    Image image;
    ASSERT_TRUE(kBmp.read(image, kBmp.write(source)));
    EXPECT_EQ(pixelsOf(image), pixelsOf(source));
}

TEST_F(ImageFiles, DeepAndInterlacedFilesKeepTheirHighBytes) {
    // Six bytes make a pixel: three samples of 16 bits with the low byte first. The odd positions
    // are therefore the high bytes, and they alone form the expected 8-bit picture.
    Bytes samples = randomBytes(64 * 48 * 6, 2), high;
    for (std::size_t i = 1; i < samples.size(); i += 2) {
        // Dividing leaves high bytes of at most 63, so a reader that stretched the brightest
        // sample to white would be caught. The reduced value goes into both the file and the
        // expectation.
        high.push_back(samples[i] /= 4);  // Dark pictures are to stay so.
    }
    writeFile(_folder / "deep.raw", samples);
    for (const Format* format : {&kPng, &kTiff, &kJpeg2000}) {
        const std::string path = _folder / ("deep." + format->extension);
        // The +ildct flag asks for interlacing from encoders that offer it, which brings the row
        // order of interlaced PNG files into the test.
        run(words("ffmpeg -v error -f rawvideo -pix_fmt rgb48le -s 64x48 -i " +
                  _folder / "deep.raw" + " -flags +ildct " +
                  (format == &kJpeg2000 ? "-c:v libopenjpeg " : "") + path));
        Image image;
        ASSERT_TRUE(format->readFile(image, path)) << path;
        EXPECT_EQ(upright(image, Image::RGB24), high) << path;
    }
}

TEST_F(ImageFiles, TiffsOfAnyDepthAndLayoutShowTheSamePicture) {
    runPython(kPillow, {"make", _folder.path()});
    const std::string path = _folder / "a.tif";
    for (const std::string name : {"grey.png", "greyalpha.png", "rgb.png", "alpha.png"}) {
        // Each scaling keeps the 8-bit value in the top bits. A sample of 200 becomes 200 * 257 =
        // 51400, or C8C8, in 16 bits, and 200 * 16 = 3200 in 12 bits, and the high eight bits of
        // both are 200 again. The largest 12-bit value is 4080, not 4095, to keep that factor
        // whole.
        for (const std::string depth : {"", "-ot UInt16 -scale 0 255 0 65535 ",
                                        "-ot UInt16 -scale 0 255 0 4080 -co NBITS=12 "}) {
            // Strips, tiles with the samples together and tiles with a plane for each sample take
            // turns. Small tiles of 16 x 16 make it likely that a picture ends inside a tile.
            for (const std::string layout :
                 {"", "-co TILED=YES -co BLOCKXSIZE=16 -co BLOCKYSIZE=16 ",
                  "-co TILED=YES -co BLOCKXSIZE=16 -co BLOCKYSIZE=16 -co INTERLEAVE=BAND "}) {
                run(words("gdal_translate -q " + depth + layout + _folder / name + " " + path));
                Image image;
                ASSERT_TRUE(image.readTIFF(path)) << name << ' ' << depth << layout;
                EXPECT_EQ(largestDifference(upright(image), readFile(_folder / (name + ".rgba"))),
                          0)
                    << name << ' ' << depth << layout;
            }
        }
    }
}

TEST_F(ImageFiles, GreyTiffsOfAnyKindOfSampleShowTheSamePicture) {
    runPython(kPillow, {"make", _folder.path()});
    const std::string path = _folder / "a.tif";
    const Bytes truth = readFile(_folder / "grey.png.rgba");
    // One picture in many ranges: a grey of 200 is stored as 200 in plain Int16, as 200 * 256 -
    // 32640 = 18560 in the scaled one, and as about 0.784 in floats from 0 to 1. UInt32 appears
    // with both a narrow and a full range, so the sample type alone cannot tell the reader how to
    // scale.
    for (const char* kind :
         {"Int16", "Int16 -scale 0 255 -32640 32640", "Int32 -scale 0 255 0 65280", "UInt32",
          "UInt32 -scale 0 255 0 4294967295", "Float32", "Float64 -scale 0 255 0 1",
          "Float32 -scale 0 255 0 1 -co NBITS=16"}) {
        run(words("gdal_translate -q " + _folder / "grey.png" + " " + path + " -ot " + kind));
        Image image;
        ASSERT_TRUE(image.readTIFF(path)) << kind;
        EXPECT_EQ(largestDifference(upright(image), truth), 0) << kind;
    }
}

TEST_F(ImageFiles, TiffsInInkOrWithACaptionShowTheSamePicture) {
    runPython(kPillow, {"make", _folder.path()});
    // The second string is a caption of 5000 letters, which makes the metadata in the file large.
    // It is passed as one argument in a list, not through words().
    const std::string path = _folder / "a.tif", caption(5000, 'a');
    for (const char* options : {"rgb.png -co ENDIANNESS=BIG", "alpha.png -co PHOTOMETRIC=CMYK",
                                "alpha.png -co PHOTOMETRIC=CMYK -co TILED=YES"}) {
        // Each entry starts with a file name and goes on with options. Joining it to the folder
        // completes the path, and words() then parts it from the options.
        run(words("gdal_translate -q " + _folder / options + " " + path));
        run({"exiftool", "-q", "-overwrite_original", "-IPTC:Caption-Abstract=" + caption, path});
        Image image;
        ASSERT_TRUE(image.readTIFF(path)) << options;
        // Pillow reads the converted file itself, so both sides start from the same inks. A
        // difference of 1 leaves room for rounding.
        EXPECT_LE(largestDifference(upright(image), toBytes(runPython(kPillow, {"read", path}))), 1)
            << options;
    }
}

TEST_F(ImageFiles, ZeroIsBlackInATiffThatDoesNotSayAndWhiteInAFax) {
    runPython(kPillow, {"make", _folder.path()});
    for (const std::string name : {"grey.tif", "fax.tif"}) {
        Bytes file = readFile(_folder / name), picture = readFile(_folder / (name + ".rgba"));
        // A directory entry with the low byte first: tag 0106 (262, the photometric
        // interpretation), type 3 for SHORT, one value, and the value 1, which means that zero is
        // black. Raising the first byte makes it tag 263, and the entries stay in ascending order.
        const auto field = std::ranges::search(file, fromHex("0601 0300 01000000 0100"));
        ASSERT_FALSE(field.empty()) << name;
        ++field.front();  // becomes a tag that says nothing of it
        Image image;
        ASSERT_TRUE(kTiff.read(image, file)) << name;
        // Both files said that zero is black. Without the tag a fax is taken to have zero as
        // white, so its colours are expected inverted and its alpha unchanged, while the grey file
        // must look as before.
        for (std::size_t i = 0; i < picture.size() && name == "fax.tif"; ++i) {
            if (i % 4 != 3) picture[i] = 255 - picture[i];
        }
        EXPECT_EQ(largestDifference(upright(image), picture), 0) << name;
    }
}

/// GDAL registers its tags for all that a process opens.
void registerNoDataAsGdalDoes(TIFF* tiff) {
    // libtiff keeps the pointer to the name, so it needs static storage, and the old field
    // structure wants a plain char pointer. The false near the end of the entry means that
    // TIFFGetField returns the string without a count, so a reader that expects a count would
    // misread its arguments.
    static char name[] = "GDALNoDataValue";
    static const TIFFFieldInfo field{42113, -1, -1, TIFF_ASCII, FIELD_CUSTOM, true, false, name};
    TIFFMergeFieldInfo(tiff, &field, 1);
}

TEST_F(ImageFiles, TiffsAreReadBesideGdal) {
    runPython(kPillow, {"make", _folder.path()});
    // The extender is global to libtiff and runs for every file opened from here on, so the former
    // one is put back straight after the read. That read is checked with EXPECT, since an ASSERT
    // would leave the test with the extender still in place.
    const TIFFExtendProc usual = TIFFSetTagExtender(registerNoDataAsGdalDoes);
    Image image;
    EXPECT_TRUE(image.readTIFF(_folder / "kelvin.tif"));
    TIFFSetTagExtender(usual);
    EXPECT_EQ(upright(image), readFile(_folder / "kelvin.tif.rgba"));
}

TEST_F(ImageFiles, TiffsInLabHaveTheirColours) {
    runPython(kPillow, {"make", _folder.path()});
    Image image;
    ASSERT_TRUE(image.readTIFF(_folder / "lab.tif"));
    // The conversion from Lab rounds, so a difference of 2 per byte is allowed.
    EXPECT_LE(largestDifference(upright(image), readFile(_folder / "lab.tif.rgba")), 2);
}

TEST_F(ImageFiles, JpegMatchesTheReferenceDecoder) {
    for (const Image::ColorSpaceEnum space : {Image::GREYSCALE, Image::BGRA32, Image::YUV420}) {
        Picture source = Picture::noise({70, 50}, space);
        source.setOrigin(Image::BOTTOM_LEFT);
        ASSERT_TRUE(kJpeg.writeFile(source, _folder / "a.jpg"));
        Image image;
        ASSERT_TRUE(image.readJPEG(_folder / "a.jpg"));
        const Bytes pixels = pixelsOf(image);
        // djpeg prints a short text header before the pixels, so the comparison uses the end of
        // its output. The picture's own bytes are compared without upright(), which also fixes
        // that the reader returns the top row first.
        const std::string reference = run({"djpeg", _folder / "a.jpg"});
        EXPECT_LE(
            largestDifference(pixels, toBytes(reference.substr(reference.size() - pixels.size()))),
            1);
        // Noise in colour loses far more in a JPEG than grey does, so closeness to the source is
        // asked of the grey picture alone.
        if (space == Image::GREYSCALE) {
            EXPECT_LE(largestDifference(pixels, upright(source, space)), 2);
        }
    }
}

TEST_F(ImageFiles, ReadersTakeOnlyTheirOwnBytes) {
    const Picture source = Picture::noise({5, 3}, Image::RGB24);
    Buffer buffer;
    // The buffer now gets a BMP, a PNG, a JPEG and another BMP in a row. Each reader must stop
    // exactly at the end of its own file, or the next one starts at the wrong byte.
    ASSERT_TRUE(source.writeBitmap(buffer));
    ASSERT_TRUE(source.writePNG(buffer));
    ASSERT_TRUE(kJpeg.writeBuffer(source, buffer));
    ASSERT_TRUE(source.writeBitmap(buffer));
    Image image;
    // A refused read must leave the buffer as it was: the BMP is still at the front after this
    // one, and the JPEG is still whole after the two short lengths below.
    EXPECT_FALSE(image.readTIFF(buffer));
    EXPECT_TRUE(image.readBitmap(buffer));
    EXPECT_TRUE(image.readPNG(buffer));
    EXPECT_FALSE(image.readJPEG(buffer, 20));
    EXPECT_FALSE(image.readJPEG(buffer, 700)) << "The rest of the picture would be grey";
    EXPECT_TRUE(image.readJPEG(buffer, buffer.getLength()));
    EXPECT_TRUE(image.readBitmap(buffer));
    EXPECT_EQ(buffer.getLength(), 0U);
}

TEST_F(ImageFiles, FailuresAreReported) {
    const Picture source = Picture::noise({8, 8}, Image::RGB24);
    for (const Format* format : kFormats) {
        Image image;
        // Opening /dev/full succeeds and writing to it fails for lack of space, so a writer passes
        // only if it notices errors that come after the opening.
        EXPECT_FALSE(format->writeFile(source, "/dev/full")) << format->extension;
        EXPECT_FALSE(format->writeFile(source, _folder / "no/folder"));
        // The picture has no pixels yet, as no read in this loop succeeds. The writer must refuse
        // it without leaving a file behind, which the readFile() after the loop confirms by
        // throwing.
        EXPECT_FALSE(format->writeFile(image, _folder / "empty"));
        EXPECT_FALSE(format->readFile(image, _folder / "empty"));
        EXPECT_FALSE(format->readFile(image, _folder.path()));
    }
    EXPECT_THROW(readFile(_folder / "empty"), std::exception);
    EXPECT_FALSE(source.writeTIFF(_folder / "a.tif", Image::TIFFCompressionEnum{4}));
    const Picture wide({65'536, 1}, Image::RGB24, {128});
    EXPECT_FALSE(wide.writeTIFF(_folder / "a.tif", Image::JPEG)) << "Its widths have 16 bits";
}

TEST_F(ImageFiles, EveryTiffCompressionIsReadable) {
    // A single flat colour costs JPEG almost nothing, so a tolerance of 2 is enough there. The
    // other compressions must be exact.
    const Picture source({40, 24}, Image::RGB24, {200, 100, 50});
    for (const auto compression : {Image::NONE, Image::LZW, Image::DEFLATE, Image::JPEG}) {
        ASSERT_TRUE(source.writeTIFF(_folder / "a.tif", compression));
        EXPECT_LE(largestDifference(toBytes(runPython(kPillow, {"read", _folder / "a.tif"})),
                                    upright(source)),
                  compression == Image::JPEG ? 2 : 0)
            << compression;
    }
}

TEST_F(ImageFiles, ATiffWithADamagedStripIsRefused) {
    // The test relies on the data of the first strip coming straight after the 8-byte TIFF header.
    constexpr std::size_t kFirstStrip = 8;
    const Picture source = Picture::noise({40, 400}, Image::RGB24);
    runPython(kPillow, {"make", _folder.path()});
    ASSERT_TRUE(source.writeTIFF(_folder / "lzw.tif", Image::LZW));
    ASSERT_TRUE(source.writeTIFF(_folder / "deflate.tif", Image::DEFLATE));
    ASSERT_TRUE(source.writeTIFF(_folder / "jpeg.tif", Image::JPEG));
    for (const std::string name : {"lzw", "deflate", "jpeg", "fax", "runs"}) {
        Bytes file = readFile(_folder / (name + ".tif"));
        Image image;
        EXPECT_TRUE(kTiff.read(image, file)) << name;
        const Bytes before = upright(image);
        // Flips the highest and the lowest bit of the first compressed byte. The decoder must
        // report the error, and since the same Image is used again, a failed read must also leave
        // its former pixels alone.
        file[kFirstStrip] ^= 0x81;
        EXPECT_FALSE(kTiff.read(image, file)) << name;
        EXPECT_TRUE(upright(image) == before) << name;
    }
}

TEST_F(ImageFiles, AnOpaqueTiffOfManyRowsIsReadInLinearTime) {
    // Every alpha is 255, so the reader returns BGR24, which it can settle only after seeing all
    // rows. With 200,000 rows, going back over the earlier ones for each new row would make the
    // test conspicuously slow.
    const Picture source({8, 200'000}, Image::BGRA32, {1, 2, 3, 255});
    Image image;
    ASSERT_TRUE(source.writeTIFF(_folder / "a.tif", Image::NONE));
    ASSERT_TRUE(image.readTIFF(_folder / "a.tif"));
    EXPECT_EQ(image.getColorSpace(), Image::BGR24);
    EXPECT_EQ(image.getBaseAddress()[2], 3);
}

TEST_F(ImageFiles, AnInflatedSizeIsRefusedBeforeAllocating) {
    Picture image = Picture::noise({8, 8}, Image::RGB24);
    Bytes bitmap = kBmp.write(image);
    // The width of a BMP is at byte 18, after the 14-byte file header and the 4-byte size of the
    // next header. The file now claims 20000 x 8 pixels but holds the data of 8 x 8.
    bytes::LittleEndianWriter(bitmap).patch(18, 20000);
    Bytes jpeg = kJpeg.write(image);
    const auto frameHeader = std::ranges::search(jpeg, fromHex("ffc0")).begin() - jpeg.begin();
    // After the marker FFC0 come two bytes of length and one of precision, so height and width
    // start at offset 5. Both become 0x7000, or 28672, which claims about 822 million pixels.
    bytes::ByteWriter(jpeg).patch(static_cast<std::size_t>(frameHeader) + 5, 0x70007000U);
    EXPECT_FALSE(kBmp.read(image, bitmap));
    EXPECT_FALSE(kJpeg.read(image, jpeg));
    // Both refused reads went into the 8 x 8 picture, which must have kept its size.
    EXPECT_EQ(image.getSize(), Size(8, 8));
}

/// A 32 x 32 grey TIFF with some fields changed. Its directory is at offset 8.
Bytes tiffWith(std::map<std::uint16_t, std::uint16_t> fields) {
    // An entry takes 12 bytes, so 20 of them end at 8 + 2 + 240 = 250, and the 4-byte link to the
    // next directory still fits before the pixels. More than 20 fields would need a larger offset.
    constexpr std::uint16_t kPixelOffset = 256;
    // Eight bytes for each pixel are more than the deepest layout tried needs, three samples of 16
    // bits, so such a file is not refused for want of data.
    constexpr std::uint16_t kPixelBytes = 32 * 32 * 8;
    fields.insert({{256, 32}, {257, 32}, {258, 8}, {262, 1}, {277, 1}});
    fields.insert({{273, kPixelOffset}, {279, kPixelBytes}});
    Bytes file;
    bytes::LittleEndianWriter writer(file);
    writer.text("II").u16(42).u32(8).u16(static_cast<std::uint16_t>(fields.size()));
    for (const auto& [tag, value] : fields) {
        writer.u16(tag).u16(4).u32(1).u32(value);  // one LONG
    }
    // The zeros added here serve as black pixels and also as the link to the next directory, where
    // 0 means that there is none.
    file.resize(kPixelOffset + kPixelBytes);
    return file;
}

TEST_F(ImageFiles, UnsafeTiffLayoutsAreRefused) {
    enum : std::uint16_t {
        kWidth = 256,
        kLength = 257,
        kBits = 258,
        kPhotometric = 262,
        kSamples = 277,
        kPlanar = 284,
        kTileWidth = 322,
        kTileLength = 323,
        kSubDirectory = 330,
        kSampleFormat = 339,
    };
    Image image;
    EXPECT_TRUE(kTiff.read(image, tiffWith({{kBits, 1}, {kPlanar, 2}})));
    // The subdirectory points at offset 8, which is the main directory itself. A reader that
    // followed such links without limit would never finish.
    EXPECT_TRUE(kTiff.read(image, tiffWith({{kSubDirectory, 8}}))) << "its own thumbnail";
    // None of these may reach the decoder. The tile alone would take 32768 * 32768 bytes, a
    // gibibyte, for a picture of 32 x 32.
    const std::pair<const char*, Bytes> files[] = {
        {"three half floats", tiffWith({{kBits, 16}, {kSamples, 3}, {kSampleFormat, 3}})},
        {"colours with a sign", tiffWith({{kPhotometric, 2}, {kSamples, 3}, {kSampleFormat, 2}})},
        {"two planes of RGB", tiffWith({{kPhotometric, 2}, {kSamples, 2}, {kPlanar, 2}})},
        {"a vast tile", tiffWith({{kTileWidth, 32768}, {kTileLength, 32768}})},
    };
    for (const auto& [name, file] : files) {
        EXPECT_FALSE(kTiff.read(image, file)) << name;
    }

    // What its bytes can hold depends on the bits of a pixel.
    EXPECT_TRUE(imagefiles::sizeOfTiff(tiffWith({{kWidth, 8000}, {kLength, 8000}, {kBits, 1}})));
    EXPECT_FALSE(imagefiles::sizeOfTiff(tiffWith({{kWidth, 8000}, {kLength, 8000}})));
}

TEST_F(ImageFiles, Jpeg2000TilesAndPrecinctsNeedBytesInTheFile) {
    for (const Settings::FormatEnum format : {Settings::FORMAT_JP2, Settings::FORMAT_J2K}) {
        Settings settings;
        ASSERT_TRUE(settings.setFormat(format));
        ASSERT_TRUE(settings.setNumberOfResolutions(1));
        // The cinema profile writes explicit precinct sizes into the COD segment, which gives the
        // test a byte to patch. With one resolution there is one such byte.
        ASSERT_TRUE(settings.setProfile(Settings::PROFILE_CINEMA_2K_24));
        Buffer buffer;
        ASSERT_TRUE(Picture({255, 255}, Image::RGB24, {128}).writeJPEG2000(buffer, settings));
        const Bytes valid = codecs::storedBytes(buffer);
        // Overwrites bytes at an offset from the first occurrence of a marker and returns a
        // changed copy, so the patches do not add up.
        const auto patched = [&](const char* marker, std::ptrdiff_t offset, const char* values) {
            Bytes file = valid;
            std::ranges::copy(fromHex(values),
                              std::ranges::search(file, fromHex(marker)).begin() + offset);
            return file;
        };
        EXPECT_TRUE(imagefiles::hasPlausibleStructure(valid));
        // Byte 14 of the COD segment, counted from its marker, is the first precinct size. 0x11
        // means 2 x 2, so a 255 x 255 component would fall into 128 * 128 = 16384 precincts.
        EXPECT_FALSE(imagefiles::hasPlausibleStructure(patched("ff52", 14, "11"))) << "precincts";
        // The width fills bytes 6 to 9 of the SIZ segment. Setting byte 7 to 1 turns 255 into
        // 65536 + 255 = 65791.
        EXPECT_FALSE(imagefiles::hasPlausibleStructure(patched("ff51", 7, "01"))) << "a width";
        Bytes marked = valid;
        // The markers from FF30 to FF3F have no length field. A scan that expected one would take
        // the FF52 behind it for a length and lose its place.
        const Bytes markerWithoutSegment = fromHex("ff30");
        marked.insert(std::ranges::search(marked, fromHex("ff52")).begin(),
                      markerWithoutSegment.begin(), markerWithoutSegment.end());
        EXPECT_TRUE(imagefiles::hasPlausibleStructure(marked));
        Image image;
        // Offset 22 holds the width and height of a tile. Tiles of 1 x 1 would cut the picture
        // into 255 * 255 = 65025 of them.
        EXPECT_FALSE(kJpeg2000.read(image, patched("ff51", 22, "00000001 00000001"))) << "tiles";
    }
}

TEST_F(ImageFiles, ABlankJpeg2000PictureIsNoLargerThanPhotographs) {
    Settings settings;
    // A bare codestream is needed for the fixed offsets below: the SIZ marker is at byte 2, so the
    // picture's size is at 2 + 6 = 8 and the tile's at 2 + 22 = 24. In a JP2 file boxes come
    // first.
    ASSERT_TRUE(settings.setFormat(Settings::FORMAT_J2K));
    Buffer buffer;
    ASSERT_TRUE(Picture({256, 256}, Image::RGB24, {128}).writeJPEG2000(buffer, settings));
    Bytes file = codecs::storedBytes(buffer);
    // Changes the shared file in place, but every call writes all four numbers, so an earlier
    // claim leaves no trace. Tile and picture grow together, which keeps the count of tiles at
    // one.
    const auto claim = [&](std::uint32_t width, std::uint32_t height) {
        bytes::ByteWriter writer(file);
        for (const std::size_t corner : {8, 24}) {  // of the picture, and of its only tile
            writer.patch(corner, width);
            writer.patch(corner + 4, height);
        }
        Image image;
        return kJpeg2000.read(image, file);
    };
    // The same few bytes are believed for 24 million pixels, a size that cameras deliver, and
    // refused for 67 million.
    EXPECT_TRUE(claim(6000, 4000));
    EXPECT_FALSE(claim(8192, 8192));
}

TEST_F(ImageFiles, SurviveDamage) {
    testing::internal::CaptureStderr();  // the libraries complain there
    Mutator mutator(3);
    for (const Format* format : kFormats) {
        const Bytes valid = format->write(Picture::noise({12, 10}, Image::RGBA32));
        for (int round = 0; round < 300; ++round) {
            Image image;
            // Damaged files may be accepted or refused. What counts is that no reader crashes and
            // that an accepted picture has at most 2^27, or about 134 million, pixels. The product
            // is taken in 64 bits so that it cannot wrap round and pass.
            if (format->read(image, mutator.mutate(valid))) {
                EXPECT_LE(std::uint64_t{image.getWidth()} * image.getHeight(), 1U << 27);
            }
        }
    }
    // Ends the redirection begun above and drops the text. Without this call later messages would
    // stay captured.
    testing::internal::GetCapturedStderr();
}

TEST_F(ImageFiles, Jpeg2000SettingsReachTheCodestream) {
    Settings settings;
    ASSERT_TRUE(settings.setFormat(Settings::FORMAT_J2K));
    ASSERT_TRUE(settings.setTileSize({32, 32}));
    ASSERT_TRUE(settings.setCodeBlockSize({16, 8}));
    ASSERT_TRUE(settings.setNumberOfResolutions(3));
    ASSERT_TRUE(settings.setProgressionOrder(Settings::RPCL));
    // Two ratios make two layers. The last one, 1, keeps everything, which is why the full decode
    // below can equal the source exactly.
    ASSERT_TRUE(settings.setCompressionRatios({20, 1}));
    ASSERT_TRUE(settings.setImageOffset({3, 5}));
    ASSERT_TRUE(settings.setSOPEnabled(true));
    ASSERT_TRUE(settings.setEPHEnabled(true));
    ASSERT_TRUE(settings.setModeSwitchEnabled(Settings::VERTICALLY_CAUSAL, true));
    ASSERT_TRUE(settings.setComment("harbour"));
    const Picture source = Picture::noise({71, 45}, Image::RGB24);
    const std::string path = _folder / "a.j2k";
    ASSERT_TRUE(source.writeJPEG2000(path, settings));
    const std::string dump = run({"opj_dump", "-i", path});
    // The dump shows the settings in encoded form: blocks of 16 x 8 are 2^4 and 2^3, RPCL is order
    // 2, SOP (2) and EPH (4) add up to 0x6, and vertically causal contexts are bit 0x8.
    for (const char* field : {"x0=3, y0=5", "tdx=32", "cblkw=2^4", "cblkh=2^3", "numresolutions=3",
                              "prg=0x2", "numlayers=2", "csty=0x6", "cblksty=0x8", "mct=1"}) {
        EXPECT_THAT(dump, HasSubstr(field));
    }
    EXPECT_THAT(readText(path), HasSubstr("harbour"));
    EXPECT_EQ(referenceDecode(path, 71 * 45 * 3), pixelsOf(source));

    Image image;
    // Stops after the first layer, compressed 20 to 1, so the pixels must differ from the source.
    // The next read leaves out one resolution instead, and 71 x 45 halved and rounded up is 36 x
    // 23.
    ASSERT_TRUE(image.readJPEG2000(path, 0, 1));
    EXPECT_NE(pixelsOf(image), pixelsOf(source));
    ASSERT_TRUE(image.readJPEG2000(path, 1, 0));
    EXPECT_EQ(image.getSize(), Size(36, 23));

    ASSERT_TRUE(settings.setSubsamplingX(2));
    ASSERT_TRUE(source.writeJPEG2000(path, settings));
    ASSERT_TRUE(image.readJPEG2000(path));
    EXPECT_EQ(pixelsOf(image), pixelsOf(source));
    // The setter accepts this offset, and it is the writer that refuses it: the tiles would begin
    // at 4, to the right of the image offset of 3.
    ASSERT_TRUE(settings.setTilesOffset({4, 5}));
    EXPECT_FALSE(source.writeJPEG2000(path, settings));
}

TEST_F(ImageFiles, Jpeg2000ThatWasWrittenCanBeRead) {
    // The tolerance depends on the wavelet: the default one is reversible and must return every
    // byte, while 9/7 works in fractions and may be off by up to 4.
    const struct {
        const char* name;
        std::function<bool(Settings&)> change;
        int tolerance;
    } cases[] = {
        {"a narrow last tile",
         [](Settings& s) {
             // The picture is 45 wide, so tiles of 37 leave a last column of only 8 pixels.
             return s.setTileSize({37, 44});
         },
         0},
        {"a narrow last tile with 9/7",
         [](Settings& s) {
             return s.setTileSize({37, 44}) && s.setDWT97Enabled(true);
         },
         4},
        {"the largest shift", [](Settings& s) { return s.setROI(1, 37); }, 0},
        {"the largest shift with 9/7",
         [](Settings& s) { return s.setROI(0, 37) && s.setDWT97Enabled(true); }, 4},
        {"a shift and the bypass",
         [](Settings& s) { return s.setROI(0, 2) && s.setModeSwitchEnabled(s.BYPASS, true); }, 0},
        {"the longest comment", [](Settings& s) { return s.setComment(std::string(65531, 'x')); },
         0},
    };
    const Picture source = Picture::noise({45, 32}, Image::RGB24);
    const std::string path = _folder / "a.jp2";
    for (const auto& [name, change, tolerance] : cases) {
        Settings settings;
        Image image;
        ASSERT_TRUE(change(settings) && source.writeJPEG2000(path, settings)) << name;
        EXPECT_TRUE(image.readJPEG2000(path)) << name;
        EXPECT_LE(largestDifference(pixelsOf(image), pixelsOf(source)), tolerance) << name;
    }
    // The length of a comment segment has 16 bits and counts itself and a 2-byte type, which
    // leaves 65535 - 4 = 65531 characters. One more must make the write fail.
    Settings wordy;
    wordy.setComment(std::string(65532, 'x'));
    EXPECT_FALSE(source.writeJPEG2000(path, wordy));
}

TEST_F(ImageFiles, Jpeg2000LayersReachTheirPsnr) {
    const std::vector<float> decibels{25, 35};
    const Picture source = Picture::noise({128, 96}, Image::RGB24);
    const Bytes original = pixelsOf(source);
    Settings settings;
    ASSERT_TRUE(settings.setPSNRValues(decibels));
    ASSERT_TRUE(source.writeJPEG2000(_folder / "a.jp2", settings));
    for (unsigned int layer = 0; layer < decibels.size(); ++layer) {
        Image image;
        // The last argument limits how many layers are decoded, so layer + 1 stops exactly at the
        // layer whose value is checked.
        ASSERT_TRUE(image.readJPEG2000(_folder / "a.jp2", 0, layer + 1));
        const double squares =
            std::transform_reduce(original.begin(), original.end(), pixelsOf(image).begin(), 0.0,
                                  std::plus(), [](int a, int b) { return (a - b) * (a - b); });
        // PSNR compares the largest possible square, 255 * 255, with the mean squared error. 25
        // decibels correspond to a mean error of about 206 and 35 to about 21. The sum starts from
        // 0.0 and is therefore a double, which many squares cannot overflow.
        EXPECT_NEAR(10 * std::log10(255.0 * 255 * original.size() / squares), decibels[layer], 1);
    }
}

TEST_F(ImageFiles, Jpeg2000CinemaProfiles) {
    const std::string path = _folder / "a.j2k";
    Settings settings;
    ASSERT_TRUE(settings.setFormat(Settings::FORMAT_J2K));
    // More resolutions than the 2K profile permits: the writer must lower them to 6, as the dump
    // confirms.
    ASSERT_TRUE(settings.setNumberOfResolutions(8));
    ASSERT_TRUE(settings.setProfile(Settings::PROFILE_CINEMA_2K_48));
    ASSERT_TRUE(Picture({2048, 1080}, Image::GREYSCALE, {90}).writeJPEG2000(path, settings));
    // Bytes 6 and 7 of the codestream hold the capabilities field of the SIZ segment, and 3
    // announces the 2K cinema profile.
    EXPECT_EQ(readFile(path)[7], 3);
    EXPECT_THAT(run({"opj_dump", "-i", path}),
                testing::AllOf(HasSubstr("numresolutions=6"), HasSubstr("(7,7) (8,8)"),
                               HasSubstr("prg=0x4")));

    ASSERT_TRUE(settings.setProfile(Settings::PROFILE_CINEMA_4K_24));
    const Picture source = Picture::noise({130, 70}, Image::RGB24);
    ASSERT_TRUE(source.writeJPEG2000(path, settings));
    // A picture of 130 x 70 is far too small for 4K cinema, so the file must not announce the
    // profile. It is still written and has to decode to nearly the same pixels.
    EXPECT_EQ(readFile(path)[7], 0);
    EXPECT_LE(largestDifference(referenceDecode(path, 130 * 70 * 3), pixelsOf(source)), 4);
}

TEST_F(ImageFiles, Jpeg2000KeepsYuvPlanesAndTopBits) {
    const std::string path = _folder / "a.jp2";
    const std::string encode =
        "ffmpeg -v error -y -f lavfi -i testsrc=s=64x48 -frames:v 1 -c:v libopenjpeg -pix_fmt ";
    Image image;
    for (const std::string format : {"yuv420p", "yuv422p", "yuv444p"}) {
        run(words(encode + format + " " + path));
        ASSERT_TRUE(image.readJPEG2000(path));
        EXPECT_EQ(pixelsOf(image), ffmpeg("-i " + path, format)) << format;
    }
    // Four signed 12-bit samples with the high byte first: -2048, -1, 0 and 2047. Adding 2048 and
    // keeping the top eight of twelve bits gives 0, 127, 128 and 255, each of which is repeated
    // for three colours in the expected bytes.
    writeFile(_folder / "a.raw", fromHex("f800 ffff 0000 07ff"));
    run(words("opj_compress -n 1 -F 4,1,1,12,s -i " + _folder / "a.raw" + " -o " + path));
    ASSERT_TRUE(image.readJPEG2000(path));
    EXPECT_EQ(pixelsOf(image), fromHex("000000 7f7f7f 808080 ffffff"));
}

TEST(JPEG2000CompressionParameters, RefusesWhatDoesNotFit) {
    Settings settings;
    // A code block may hold at most 4096 samples: 64 * 128 = 8192 is too many, while 1024 * 4 just
    // fits.
    EXPECT_FALSE(settings.setCodeBlockSize({64, 128}));
    EXPECT_TRUE(settings.setCodeBlockSize({1024, 4}));
    EXPECT_TRUE(settings.setPSNRValues({30}));
    // PSNR values and compression ratios exclude each other. A refused call must leave the PSNR
    // mode on, and an accepted one, with up to 100 layers, switches it off.
    EXPECT_FALSE(settings.setCompressionRatios(std::vector<float>(101, 2)));
    EXPECT_TRUE(settings.getPSNRValuesEnabled());
    EXPECT_TRUE(settings.setCompressionRatios(std::vector<float>(100, 2)));
    EXPECT_FALSE(settings.getPSNRValuesEnabled());
    EXPECT_TRUE(settings.setImageOffset({10, 0}));
    // The tiles may not start beyond the image, and 5 lies below the image's vertical offset of 0.
    EXPECT_FALSE(settings.setTilesOffset({5, 5}));
    EXPECT_FALSE(settings.setROI(3, 1));

    // Choosing a cinema profile drops the ratios set before and locks the region, the tiles and
    // the wavelet until reset().
    settings.setProfile(Settings::PROFILE_CINEMA_2K_24);
    EXPECT_FALSE(settings.getCompressionRatiosEnabled());
    EXPECT_FALSE(settings.setROI(0, 1));
    EXPECT_FALSE(settings.setTileSize({8, 8}));
    EXPECT_FALSE(settings.setDWT97Enabled(false));
    settings.reset();
    // The setter does not check the value, so an order that JPEG 2000 lacks comes to light as a
    // failure to write.
    EXPECT_TRUE(settings.setProgressionOrder(Settings::ProgressionOrderEnum{7}));
    Buffer buffer;
    EXPECT_FALSE(Picture::noise({8, 8}, Image::RGB24).writeJPEG2000(buffer, settings));
}

TEST_F(ImageFiles, RawFramesEqualFfmpegs) {
    // The stride is in bytes: 48 pixels take 48 in the luma plane of a planar frame and 96 where
    // two bytes make a pixel. Each case names the ffmpeg layout, any extra filter and the planar
    // format in which the result is expected.
    const struct {
        bool (Image::*read)(const unsigned char*, unsigned int, const Size&);
        std::string layout, filters, planar;
        unsigned int stride;
    } cases[] = {
        {&Image::readYU12, "yuv420p", "", "yuv420p", 48},
        {&Image::readYV12, "yuv420p", ",swapuv", "yuv420p", 48},
        {&Image::readNV12, "nv12", "", "yuv420p", 48},
        {&Image::readYUYV, "yuyv422", "", "yuv422p", 96},
        {&Image::readUYVY, "uyvy422", "", "yuv422p", 96},
    };
    for (const auto& [read, layout, filters, planar, stride] : cases) {
        // Random bytes for a full 48 x 8 frame: 48 * 8 * 3 / 2 = 576 with 4:2:0 chroma and 768
        // with 4:2:2.
        const Bytes frame = randomBytes(48 * 8 * (planar == "yuv420p" ? 3 : 4) / 2, 5);
        writeFile(_folder / "frame", frame);
        Image image;
        // Takes 38 of the 48 pixels in a row, so the reader must skip the rest by the stride.
        // ffmpeg crops its frame to match.
        ASSERT_TRUE((image.*read)(frame.data(), stride, {38, 8}));
        EXPECT_EQ(pixelsOf(image),
                  ffmpeg("-f rawvideo -s 48x8 -pix_fmt " + layout + " -i " + _folder / "frame" +
                             " -vf format=" + planar + ",crop=38:8:0:0" + filters,
                         planar))
            << layout;
        // A row of 50 pixels does not fit the stride, 37 is odd and cannot share chroma between
        // pairs, and a null frame has nothing to read.
        EXPECT_FALSE((image.*read)(frame.data(), stride, {50, 8}));
        EXPECT_FALSE((image.*read)(frame.data(), stride, {37, 8}));
        EXPECT_FALSE((image.*read)(nullptr, stride, {38, 8}));
    }
}

TEST_F(ImageFiles, SuccessiveImagesAreTakenOneAtATime) {
    for (const Format* format : {&kBmp, &kPng, &kJpeg}) {
        SCOPED_TRACE(format->extension);
        std::vector<Bytes> files;
        Buffer buffer;
        // Small and large files alternate, so a reader that took in a fixed amount at a time would
        // swallow a small neighbour or stop short in a large file.
        for (const unsigned int side : {2, 300, 40, 90, 2}) {
            files.push_back(format->write(Picture::noise({side, side}, Image::RGB24, side)));
            codecs::appendBytes(buffer, files.back());
        }
        for (const Bytes& file : files) {
            Image alone, inRow;
            const unsigned int before = buffer.getLength();
            ASSERT_TRUE(format->read(alone, file));
            ASSERT_TRUE(format->readBuffer(inRow, buffer));
            // The buffer must shrink by exactly the size of the file, although the JPEG reader is
            // offered the whole remaining length.
            EXPECT_EQ(before - buffer.getLength(), file.size());
            EXPECT_TRUE(pixelsOf(inRow) == pixelsOf(alone));
        }
    }
}

TEST_F(ImageFiles, ReadingAnImageCostsTheSameWhateverFollowsIt) {
    const Bytes tail(16 << 20);
    for (const Format* format : {&kBmp, &kPng, &kJpeg}) {
        const Bytes file = format->write(Picture::noise({24, 24}, Image::RGB24, 1));
        const auto timeToRead = [&](codecs::ByteSpan following) {
            constexpr int kImages = 200;
            Buffer buffer;
            for (int i = 0; i < kImages; ++i) codecs::appendBytes(buffer, file);
            codecs::appendBytes(buffer, following);
            Image image;
            // std::clock() counts the processor time of this process, so other load on the machine
            // disturbs the comparison little. Filling the buffer is left out of the measurement.
            const std::clock_t start = std::clock();
            for (int i = 0; i < kImages; ++i) EXPECT_TRUE(format->readBuffer(image, buffer));
            return std::clock() - start;
        };
        // Copying what follows would move gigabytes.
        EXPECT_LT(timeToRead(tail), 4 * timeToRead({}) + CLOCKS_PER_SEC / 20) << format->extension;
    }
}

TEST_F(ImageFiles, AFailedJpeg2000IsConsumed) {
    Buffer buffer;
    codecs::appendBytes(buffer, Bytes(100, 7));
    // Unlike the failed JPEG reads above, this one uses up the 60 bytes it was given and leaves
    // 40. The next call asks for 41, more than there are, and must fail without taking any.
    EXPECT_FALSE(Image().readJPEG2000(buffer, 60));
    EXPECT_FALSE(Image().readJPEG2000(buffer, 41));
    EXPECT_EQ(buffer.getLength(), 40u);
}

}  // namespace
}  // namespace quarnel::test
