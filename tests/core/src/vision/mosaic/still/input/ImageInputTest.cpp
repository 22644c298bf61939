/*
 * Checks the way from picture files to an ImageSet. Metadata comes from Exif tags, from text in
 * the file or from an XML sidecar, and passes through a cache; readImages then collects the
 * records, spreads repeated positions and reports problems to the context. makeFrame works on
 * finished records and derives scales, places and lenses from them, so its tests need no files.
 * The fixture gives each test its own folder, with the cache inside it.
 */
#include "core/src/vision/mosaic/still/input/ImageInput.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <sstream>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/files/ImageHeader.h"
#include "core/src/vision/mosaic/still/files/PngWriter.h"
#include "core/src/vision/mosaic/still/files/TiffWriter.h"
#include "core/src/vision/mosaic/still/input/ImageTagReader.h"
#include "quarnel/vision/metadata/Metadata.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"
#include "tests/support/survey/TestStageContext.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

class ImageInputTest : public testing::Test {
protected:
    ImageInputTest() { cache.setFolder(folder / "cache"); }

    /// Of 640 x 480 pixels.
    ImageMetadata readTagged(const std::string& tags, bool expectComplete) {
        // The photograph is copied afresh because exiftool changes the file in place; -all= drops
        // its own tags before the given ones are set.
        writeFile(jpeg, readFile(photographPath("aero1.jpg")));
        run(words("exiftool -overwrite_original -n -all= " + tags + ' ' + jpeg));
        ImageMetadata record;
        // In these tests read returns true just when there is a position; a focal length alone
        // does not make a record complete.
        EXPECT_EQ(record.read(jpeg, nullptr), expectComplete) << tags;
        return record;
    }

    /// A picture with `text` in its first bytes.
    std::string withText(const std::string& name, const std::string& text) {
        writePNG(folder / name, tic_grey_image(40, 30));
        // The text follows the end of the picture, whose 1200 grey pixels are few enough to keep
        // it near the start of the file.
        writeText(folder / name, readText(folder / name) + text);
        return folder / name;
    }

    // A field of view of 90 degrees makes the focal length half the side: 20 pixels for the width
    // of 40 and 15 for the height of 30.
    std::string at(const std::string& name, double latitude, double longitude) {
        return withText(name, formatText("UAV Latitude = %f deg\nUAV Longitude = %f deg\n"
                                         "MSL Altitude = 70 m\nFOV (degrees) = 90 x 90 deg\n",
                                         latitude, longitude));
    }

    Result read(const std::vector<std::string>& paths) {
        return readImages(images, paths, cache, nullptr, context);
    }

    // Declared before jpeg, whose initialiser uses it, and so destroyed after the cache that lies
    // inside it.
    TemporaryDirectory folder;
    std::string jpeg = folder / "a.jpg";
    MosaicCache cache;
    TestStageContext context;
    ImageSet images;
};

TEST_F(ImageInputTest, FindsTheImagesOfAFolder) {
    for (const char* name : {"b.tif", "a.JPG", "c.txt", "B.jpeg"}) writeText(folder / name, "");
    std::filesystem::create_directory(folder / "d.png");
    // Extensions match in either case, the directory d.png is passed over, and capitals sort
    // before small letters.
    EXPECT_THAT(findImages(folder.path() + '/', true),
                ElementsAre(folder / "B.jpeg", folder / "a.JPG", folder / "b.tif"));
    EXPECT_THAT(findImages(folder / "none", false), testing::IsEmpty());
}

TEST_F(ImageInputTest, ZerosFromAReceiverWithoutAFixAreNoPosition) {
    EXPECT_FALSE(readTagged("-FocalLengthIn35mmFormat=27 -GPSLatitude=0 -GPSLatitudeRef=N "
                            "-GPSLongitude=0 -GPSLongitudeRef=E -GPSAltitude=12",
                            false)
                     .hasPosition());
}

TEST_F(ImageInputTest, ReadsExifTags) {
    ImageMetadata record = readTagged(
        "-Model=FC220 -FocalLengthIn35mmFormat=27 -GPSLatitude=12.3456789 -GPSLatitudeRef=S "
        "-GPSLongitude=98.7654321 -GPSLongitudeRef=W -GPSAltitude=123.5 "
        "-GPSAltitudeRef#=1",
        true);
    // 27 mm on a frame 36 mm wide give 640 * 27 / 36 = 480.
    EXPECT_DOUBLE_EQ(record.focalLengthY, 480);
    EXPECT_EQ(record.camera, "FC220");
    EXPECT_NEAR(record.latitude, -12.3456789, 1e-9);
    EXPECT_NEAR(record.longitude, -98.7654321, 1e-9);
    EXPECT_EQ(record.altitude, -123.5);
    std::ostringstream keys;
    ImageTagReader(loadImageHeader(jpeg)->tags).getDirectory(Tag::GPSDirectory).dump(keys);
    EXPECT_THAT(keys.str(), HasSubstr("1\n2\n3\n4\n5\n6\n"));

    const std::string tiff = folder / "a.tif", png = folder / "a.png";        // upright
    ASSERT_TRUE(writeGeoTIFF(tiff, tic_grey_image(480, 640), std::nullopt));  // little-endian
    ASSERT_TRUE(writePNG(png, tic_grey_image(480, 640)));
    for (const std::string& path : {tiff, png}) {
        run(words("exiftool -tagsFromFile " + jpeg + " -exif:all " + path));
        ImageMetadata copy;
        EXPECT_TRUE(copy.read(path, nullptr));
        // These pictures are 480 wide and 640 high, so the 36 mm go with the longer side; the
        // width would give 360.
        EXPECT_DOUBLE_EQ(copy.focalLengthX, 480);
        EXPECT_NEAR(copy.latitude, record.latitude, 1e-9);
    }

    const std::string plane =
        "-FocalLength=5 -FocalPlaneXResolution=2540 -FocalPlaneYResolution=5080";
    record = readTagged(plane + " -FocalLengthIn35mmFormat=0 -GPSAltitude=undef", false);
    // Without a unit the resolution is per inch: 2540 / 25.4 = 100 pixels per mm, times 5 mm. The
    // 35 mm length of zero counts as absent.
    EXPECT_DOUBLE_EQ(record.focalLengthX, 500);
    EXPECT_DOUBLE_EQ(record.focalLengthY, 1000);
    EXPECT_EQ(record.altitude, -1);
    // Unit 3 is the centimetre, so 254 pixels per mm * 5 = 1270; unit 4 is the millimetre, 2540 *
    // 5 = 12700.
    for (const auto& [unit, length] : {std::pair("3", 1270), {"4", 12700}}) {
        EXPECT_DOUBLE_EQ(
            readTagged(plane + " -FocalPlaneResolutionUnit#=" + unit, false).focalLengthX, length);
    }
}

TEST_F(ImageInputTest, ChangedPicturesKeepTheTagsOfTheCamerasOwn) {
    // The tags give the camera's size, the file has 640 x 480. With long side against long and
    // short against short, the larger ratio fits as the scale: the crop has 640 / 960 and 480 /
    // 480, hence 1. Zeros count as no size.
    const std::pair<const char*, double> changes[] = {
        {"-ExifImageWidth=1280 -ExifImageHeight=960", 0.5},  // scaled
        {"-ExifImageWidth=960 -ExifImageHeight=1280", 0.5},  // and turned
        {"-ExifImageWidth=960 -ExifImageHeight=480", 1},     // cropped
        {"-ExifImageWidth=0 -ExifImageHeight=0", 1},
    };
    for (const auto& [size, scale] : changes) {
        const std::string tags = std::string("-FocalLength=5 -FocalPlaneXResolution=2540 ") + size;
        EXPECT_DOUBLE_EQ(readTagged(tags + " -FocalPlaneYResolution=2540", false).focalLengthX,
                         500 * scale)
            << size;
    }
    // Here the 36 mm belong to the width before cropping: 960 * 18 / 36 = 480, not 640 * 18 / 36 =
    // 320.
    EXPECT_DOUBLE_EQ(
        readTagged("-FocalLengthIn35mmFormat=18 -ExifImageWidth=960 -ExifImageHeight=480", false)
            .focalLengthX,
        480);
}

TEST_F(ImageInputTest, InterpolatesTimedTextTagsInDecimalAndWithTheirSigns) {
    const std::string tags =
        "PrevLat:-0.30.36.0\nPrevLon:012.08.09.0\nPrevGPSAlt:1000\nPrevBarAlt:200\n"
        "NextLat:-0.33.00.0\nNextLon:012.08.45.0\nNextGPSAlt:1400\nNextBarAlt:200\n"
        "TimeToShutterMS:50\n";
    ImageMetadata record;
    EXPECT_FALSE(record.read(withText("a.png", tags), nullptr));
    // A time of zero between the fixes cannot be divided by, so it gives no position, just like a
    // missing one.
    EXPECT_FALSE(record.read(withText("a.png", tags + "TimeToGPSMS:0"), nullptr));
    EXPECT_FALSE(record.hasPosition());
    // The shutter is 50 / 200 = 0.25 of the way from Prev to Next: latitude goes from -0.51
    // towards -0.55 and reaches -0.52, and the altitude is (1100 + 200) / 100 = 13. The minus
    // before a zero must not get lost, nor 08 or 012 be taken for octal.
    ASSERT_TRUE(record.read(withText("a.png", tags + "TimeToGPSMS:200"), nullptr));
    EXPECT_NEAR(record.latitude, -0.52, 1e-12);
    EXPECT_NEAR(record.longitude, 12 + 8 / 60.0 + 18 / 3600.0, 1e-12);
    EXPECT_NEAR(record.altitude, 13, 1e-12);
}

TEST_F(ImageInputTest, ASidecarOverridesTheImageAndItsCachedRecord) {
    const std::string path = at("a.png", 5, 6);
    ImageMetadata record;
    ASSERT_TRUE(getImageMetadata(record, path, cache, nullptr));
    EXPECT_DOUBLE_EQ(record.focalLengthY, 15);

    const auto document = Metadata::createMetadata();
    Metadata::IImage& image = *document->getImage("a.png");
    image.getImageDimensions()->setWidth(41);
    image.getImageDimensions()->setHeight(30);
    image.getFieldOfView()->setWidthDegrees(90);
    image.getFieldOfView()->setHeightDegrees(90);
    image.getSensorPose()->getLocation()->setCoordinates({0, 0, 9});
    image.getSensorPose()->getOrientation();
    Metadata::saveMetadata((folder / "a.xml").c_str(), document);
    // The record is cached by now, so the sidecar has to be consulted even when the cache has an
    // answer.
    ASSERT_TRUE(getImageMetadata(record, path, cache, nullptr));
    EXPECT_EQ(record.altitude, 70);  // the document is for a picture of another size

    image.getImageDimensions()->setWidth(40);
    Metadata::saveMetadata((folder / "a.xml").c_str(), document);
    ASSERT_TRUE(getImageMetadata(record, path, cache, nullptr));
    EXPECT_DOUBLE_EQ(record.focalLengthX, 20);
    EXPECT_EQ(record.altitude, 9);
    // The camera's right, down and forwards are X, Y and Z, and there those are up, east and north:
    // a third of a turn about the diagonal.
    EXPECT_THAT(record.orientation,
                ElementsAre(testing::DoubleNear(0.5, 1e-9), testing::DoubleNear(-0.5, 1e-9),
                            testing::DoubleNear(-0.5, 1e-9), testing::DoubleNear(-0.5, 1e-9)));
}

TEST_F(ImageInputTest, SpreadsRepeatedPositionsPastImagesWithoutOne) {
    const std::vector paths{at("a.png", 10, 20), at("b.png", 10, 20), withText("c.png", ""),
                            at("d.png", 10, 20), at("e.png", 13, 26), at("f.png", 13, 26)};
    for (int pass = 0; pass < 2; ++pass) {
        context.problems.clear();
        ASSERT_EQ(read(paths), StillImageMosaicker::SUCCESS);
        std::vector<double> latitudes;
        for (const ImageMetadata& record : images.records) latitudes.push_back(record.latitude);
        // Images a, b and d share a position and e has the next, so the step is (13 - 10) / 3 = 1
        // in latitude and 6 / 3 = 2 in longitude. Nothing follows f, which goes on by the same
        // step; c keeps -1.
        EXPECT_THAT(latitudes, testing::Pointwise(testing::DoubleEq(), {10, 11, -1, 12, 13, 14}));
        EXPECT_DOUBLE_EQ(images.records[5].longitude, 28);
        EXPECT_EQ(context.problems.empty(), pass == 1);  // what is cached is not warned of
    }
    EXPECT_EQ(context.progress.back(), 1);
}

TEST_F(ImageInputTest, LeavesOutWhatItCannotUse) {
    writeText(jpeg, "no picture");
    const std::vector paths{jpeg, at("b.png", 1, 2), at("c.png", 3, 4)};
    ASSERT_EQ(read(paths), StillImageMosaicker::SUCCESS);
    EXPECT_THAT(images.paths, ElementsAre(paths[1], paths[2]));
    EXPECT_THAT(context.problems, HasSubstr("Failed to determine dimensions of the image " + jpeg));

    // An unreadable picture is skipped while others remain but is an error alone; a missing file
    // fails the whole call.
    EXPECT_EQ(read({jpeg}), StillImageMosaicker::UNKNOWN_IMAGE_DIMENSIONS);
    EXPECT_EQ(read({paths[1], folder / "none.jpg"}), StillImageMosaicker::FILE_MISSING);
    context.checksBeforeAbort = 1;
    read(paths);
    EXPECT_TRUE(images.paths.empty());
}

TEST(ImageSetTest, OtherCamerasAreScaledToShowTheGroundAlike) {
    const ImageMetadata usual{4000, 3000, 2800, 2800};
    // The scale is the ratio of focal lengths, 2800 / 2000 = 1.4, or that of the sizes, 4000 /
    // 2000 = 2, where the focal length is absent or absurd. For the crop, 2800 / 2750 is taken as
    // 1, while the zoomed 2856 keeps its 1 / 1.02.
    const std::tuple<ImageMetadata, double> cases[] = {
        {{3000, 4000, 2800, 2800}, 1},   {{2000, 1500, 1400, 1400}, 2},        {{2000, 1500}, 2},
        {{2000, 1500, 2000, 2000}, 1.4}, {{3000, 3000, 2750, 2750}, 1},  // a crop; the tags round
        {{4000, 3000, 3500, 3500}, 0.8}, {{4000, 3000, 2856, 2856}, 1 / 1.02},  // zoomed
        {{2000, 1500, 10, 10}, 2},                                              // a wrong tag
    };
    for (const auto& [other, scale] : cases) {
        ImageSet images{.records = {other, usual, usual}};
        images.makeFrame();
        EXPECT_THAT(images.scales, ElementsAre(testing::DoubleNear(scale, 1e-9), 1, 1));
        // Pixel centres have whole coordinates, so the middle of 4000 x 3000 is (1999.5, 1499.5),
        // and each picture is centred there.
        const tnl_vector_3 middle((other.width - 1) / 2.0, (other.height - 1) / 2.0, 1);
        EXPECT_LT((images.getPlace(0) * middle - tnl_vector_3(1999.5, 1499.5, 1)).norm(), 1e-9);
    }
}

TEST(ImageSetTest, AFirstPictureThatWasZoomedDoesNotEnlargeTheOthers) {
    const ImageMetadata wide{4000, 3000, 2800, 2800}, zoomed{4000, 3000, 5600, 5600};
    ImageSet images{.records = {zoomed, wide}};
    images.makeFrame();
    // The wider view is the reference; taking the first picture instead would enlarge the second
    // by 2.
    EXPECT_THAT(images.scales, ElementsAre(0.5, 1));
}

TEST(ImageSetTest, SizeFocalLengthAndModelTellLensesApart) {
    const auto taken = [](int width, int height, double focalLength, const char* camera) {
        ImageMetadata record{width, height, focalLength, focalLength};
        record.camera = camera;
        return record;
    };
    ImageSet images{.records = {taken(4000, 3000, 2800, "A"), taken(3000, 4000, 2810, "A"),
                                taken(4000, 3000, 2800, "B"), taken(4000, 3000, 5600, "A"),
                                taken(4000, 2250, 2800, "A"), taken(4000, 3000, -1, "A"),
                                taken(4000, 3000, -1, "A")}};
    images.makeFrame();
    // A lens is named by the index of the first image that has it. Turning the picture, or 2810
    // for 2800, makes no new lens, and the two images without a focal length share one.
    EXPECT_THAT(images.lenses, ElementsAre(0, 0, 2, 3, 4, 5, 5));
}

TEST_F(ImageInputTest, FiltersByAreaAndByDistance) {
    const std::vector paths{at("a.png", 1, 2), at("b.png", 1.01, 2), withText("c.png", "")};
    read(paths);  // caches the record that has no position
    std::vector<std::string> chosen;
    EXPECT_FALSE(filterImageList(chosen, paths, {-2, -2}, {1, 2}, cache, nullptr));
    // The first corner has the southern latitude and the eastern longitude, the second the
    // northern and western ones. a.png lies right on the edge and is in.
    EXPECT_TRUE(filterImageList(chosen, paths, {-2, 2}, {1, -2}, cache, nullptr));
    // 0.01 degrees of latitude near the equator are about 1106 m on the ellipsoid but 1112 m on a
    // sphere, so 1110 m tells the two apart. The calls add to the list: b.png comes from this one,
    // a.png from the one before.
    EXPECT_TRUE(filterImageList(chosen, paths, {1.02, 2}, 1110.0, cache, nullptr));
    EXPECT_THAT(chosen, ElementsAre(paths[0], paths[1]));
}

TEST_F(ImageInputTest, KnowsThatTheAntimeridianIsNoEdge) {
    const std::vector paths{at("a.png", -17, 179.5), at("b.png", -17, 179.5),
                            at("c.png", -17, -179.5), at("d.png", -17, 170)};
    ASSERT_EQ(read(paths), StillImageMosaicker::SUCCESS);
    // Half way from 179.5 to -179.5 the short way is 180, of either sign; a plain difference would
    // lead to 0.
    EXPECT_DOUBLE_EQ(std::abs(images.records[1].longitude), 180);
    std::vector<std::string> chosen;
    EXPECT_TRUE(filterImageList(chosen, paths, {-18, -179}, {-16, 179}, cache, nullptr));
    EXPECT_THAT(chosen, ElementsAre(paths[0], paths[1], paths[2]));
}

}  // namespace
}  // namespace quarnel::vision::sim
