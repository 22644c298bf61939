/*
 * Sends metadata documents through loadMetadata() and saveMetadata() and checks what survives. The
 * fixture works through one file at path: load() writes text there and reads it as a document,
 * save() writes a document there and returns its text, so load(save(document)) is a full round
 * trip. The fixture is also the error handler, and errors holds the messages of the latest load().
 * Two outside tools confirm the results: xmllint checks files against the schema, and a Python
 * script checks the forms of a rotation.
 */
#include "quarnel/vision/metadata/Metadata.h"

#include <gmock/gmock.h>

#include <future>
#include <sstream>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "core/src/vision/mosaic/metadata/Schema.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace Metadata {
namespace {

using namespace quarnel::test;
using testing::HasSubstr;

constexpr char kRoot[] =
    R"(<mdxml version="1.0.0" xmlns="http://www.example.org/MetadataXML/1.0">)";

// Must match the writer's output byte for byte, in order, indentation and digits, because the
// tests compare saved files with it. 0.10000000000000000555 is the double nearest 0.1 at 20
// decimals. A quaternion holds the three imaginary parts alone; the real part follows from unit
// length, so 0.6 implies 0.8.
constexpr char kEverything[] = R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?>
<mdxml version="1.0.0" xmlns="http://www.example.org/MetadataXML/1.0">
  <imageMetadata id="">
  </imageMetadata>
  <imageMetadata id="a&amp;&lt;>&quot;é">
    <timeStamp>
      <date>2009-08-31</date>
      <time>07:05:09-05:00</time>
      <microSec>12345678901</microSec>
    </timeStamp>
    <imageDimensions>
      <widthPixels>640</widthPixels>
      <heightPixels>480</heightPixels>
    </imageDimensions>
    <fieldOfView>
      <widthDegrees>0.10000000000000000555</widthDegrees>
      <heightDegrees>-INF</heightDegrees>
    </fieldOfView>
    <lensModel>
      <modelName>a &gt; "b"</modelName>
      <parameters>
        <parameter name="k0">-0.5</parameter>
        <parameter name="k1">2</parameter>
      </parameters>
    </lensModel>
    <sensorPose>
      <location>
        <latitude>10</latitude>
        <longitude>-20.25</longitude>
        <altitudeMeters>30</altitudeMeters>
        <timeLagMicroSec>-7</timeLagMicroSec>
      </location>
      <orientation refFrame="global">
        <quaternion>0.50000000000 -0.50000000000 0.50000000000</quaternion>
        <timeLagMicroSec>8</timeLagMicroSec>
      </orientation>
    </sensorPose>
    <platformPose>
      <orientation refFrame="local">
        <quaternion>0.00000000000 0.60000000000 0.00000000000</quaternion>
        <timeLagMicroSec>0</timeLagMicroSec>
      </orientation>
    </platformPose>
    <geoRegistration>
      <slantRangeMeters>1500.5</slantRangeMeters>
      <imageCenter>
        <latitude>1</latitude>
        <longitude>2</longitude>
        <altitudeMeters>3</altitudeMeters>
      </imageCenter>
      <fourCorners>
        <bottomLeft>
          <latitude>4</latitude>
          <longitude>5</longitude>
          <altitudeMeters>0</altitudeMeters>
        </bottomLeft>
        <bottomRight>
          <latitude>6</latitude>
          <longitude>7</longitude>
          <altitudeMeters>0</altitudeMeters>
        </bottomRight>
      </fourCorners>
      <tiePoints>
        <tiePoint>
          <imageCoord>0.500000 99.250000</imageCoord>
          <latitude>8</latitude>
          <longitude>9</longitude>
          <altitudeMeters>10</altitudeMeters>
        </tiePoint>
      </tiePoints>
    </geoRegistration>
  </imageMetadata>
</mdxml>
)";

class MetadataTest : public testing::Test, public IErrorHandler {
protected:
    void warning(const char*) override {}
    void error(const char* message) override { errors += message; }

    std::shared_ptr<IMetadata> load(const std::string& text) {
        errors.clear();
        writeText(path, text);
        return loadMetadata(path.c_str(), this);
    }
    static std::string withImage(const std::string& contents) {
        // The brackets join the literal to a std::string first; a sum of kRoot and a literal would
        // add two pointers and not compile.
        return kRoot + ("<imageMetadata>" + contents) + "</imageMetadata></mdxml>";
    }
    std::string save(const std::shared_ptr<IMetadata>& document, int forms = QUATERNION) {
        EXPECT_TRUE(saveMetadata(path.c_str(), document, forms));
        return readText(path);
    }
    void expectValid(const std::string& file) {
        writeText(folder / "schema.xsd", kSchema);
        EXPECT_NO_THROW(run({"xmllint", "--noout", "--schema", folder / "schema.xsd", file}));
    }

    TemporaryDirectory folder;
    std::string path = folder / "image.xml";
    std::string errors;
};

TEST_F(MetadataTest, ReadsEveryElementAndWritesItBackAsItWas) {
    const auto document = load(kEverything);
    ASSERT_TRUE(document) << errors;
    IImage& image = *document->getImage("a&<>\"é");
    EXPECT_EQ(document->getNumberOfImages(), 2);
    EXPECT_EQ(image.getTimeStamp()->getDate()->getMonth(), 8);
    EXPECT_EQ(image.getTimeStamp()->getTime()->getUtcOffsetHours(), -5);
    EXPECT_EQ(image.getImageDimensions()->getHeight(), 480);
    EXPECT_EQ(image.getLensModel()->getParameter(1), ILensModel::Parameter("k1", 2));
    EXPECT_EQ(image.getSensorPose()->getLocation()->getLongitude(), -20.25);
    EXPECT_DOUBLE_EQ(image.getPlatformPose()->getOrientation()->getQuaternion().a, 0.8);
    EXPECT_EQ(image.getGeoRegistration()->getFourCorners()->getBottomRight()->getLatitude(), 6);
    EXPECT_EQ(image.getGeoRegistration()->getTiePoints()->getImageCoord(0)->getY(), 99.25);
    EXPECT_EQ(save(document), kEverything);
    expectValid(path);
}

TEST_F(MetadataTest, TheNamespaceMayHaveAnyHost) {
    const auto withNamespace = [](const std::string& name) {
        constexpr std::string_view kOurs = "http://www.example.org/MetadataXML/1.0";
        std::string document = kEverything;
        // replace() returns a reference to the local string, but the lambda's deduced type is a
        // value, so the caller gets a copy.
        return document.replace(document.find(kOurs), kOurs.size(), name);
    };
    for (const char* host : {"other.example.com", "10.0.0.1:8080"}) {
        const auto document =
            load(withNamespace("http://" + std::string(host) + "/MetadataXML/1.0"));
        ASSERT_TRUE(document) << errors;
        EXPECT_EQ(save(document), kEverything);
    }
    for (const char* other : {"http://www.example.org/MetadataXML/2.0",
                              "http://www.example.org/old/MetadataXML/1.0", "MetadataXML/1.0"}) {
        EXPECT_FALSE(load(withNamespace(other))) << other;
    }
}

TEST_F(MetadataTest, GettersCreateElementsOnlyWhereTheyAreToldTo) {
    const auto document = load(kEverything);
    IFourCorners& corners = *document->getImage(1)->getGeoRegistration()->getFourCorners();
    document->setNumberOfImages(4);
    EXPECT_FALSE(document->getImage(0)->getSensorPose());
    EXPECT_FALSE(corners.getTopLeft());
    // The count grew from 2 to 4, and the new entries stay empty until something is created in
    // them. Access by a new identifier creates an image even now.
    EXPECT_FALSE(document->getImage(2));
    EXPECT_TRUE(document->getImage("new")->getSensorPose());

    document->setCreateOnAccess(1);
    EXPECT_TRUE(corners.getTopLeft());
    EXPECT_TRUE(document->getImage(2)->getPlatformPose()->getLocation());
    // Five entries exist now: two read, one created at 2, an empty one at 3 and "new" at 4. Index
    // 5 is therefore past the end, and 3 is what the saved file leaves out.
    EXPECT_FALSE(document->getImage(5));
    document->getImage(1)->getGeoRegistration()->getTiePoints()->setNumberOfTiePoints(3);
    EXPECT_EQ(load(save(document))->getNumberOfImages(), 4);  // less the empty entries
}

TEST_F(MetadataTest, EveryFormOfARotationAgreesWithSciPyAndReadsBack) {
    const double third = std::sqrt(1 / 3.0);
    // q and -q are the same rotation, and a file without the real part cannot tell them apart, so
    // the second case has a negative one. The third has a real part of 0, and the fourth a middle
    // angle of 90 degrees, where the other two are no longer independent.
    for (const Quaternion q : {Quaternion{0.1, 0.7, -0.5, 0.5}, Quaternion{-0.7, 0.1, 0.5, -0.5},
                               Quaternion{0, third, third, third}, fromAngles({30, 90, 20})}) {
        const auto document = createMetadata();
        document->getImage("x")->getSensorPose()->getOrientation()->setQuaternion(q);
        Arguments arguments =
            words(quarnel::formatText("%.17f %.17f %.17f %.17f", q.a, q.b, q.c, q.d));
        for (const int form : {QUATERNION, ROTATION_MATRIX, TAIT_BRYAN_ANGLES}) {
            // Each form gets a file of its own, since save() writes to path and the script reads
            // all three after the loop.
            path = arguments.emplace_back(folder / std::to_string(form));
            const auto loaded = load(save(document, form));
            ASSERT_TRUE(loaded) << errors;
            const Quaternion back =
                loaded->getImage(0)->getSensorPose()->getOrientation()->getQuaternion();
            EXPECT_LT((toDirectionCosines(back) - toDirectionCosines(q)).norm(), 1e-9) << form;
            expectValid(path);
        }
        const Arguments angles =
            words(runPython("tests/core/src/vision/mosaic/metadata/rotation_forms.py", arguments));
        ASSERT_EQ(angles.size(), 3U);
        for (const std::string& angle : angles) EXPECT_LT(std::stod(angle), 1e-9);
        // Two forms in one orientation are written but refused on loading. This overwrites the
        // last file, so it waits until the script has read it.
        EXPECT_FALSE(load(save(document, QUATERNION | ROTATION_MATRIX)));
    }
    // With the middle angle at 90 or -90, the outer two turn about one axis and come back merged
    // into the roll: 20 + 30 = 50 and 20 - 30 = -10.
    EXPECT_NEAR(toAngles(fromAngles({30, 90, 20})).roll, 50, 1e-9);
    EXPECT_NEAR(toAngles(fromAngles({30, -90, 20})).roll, -10, 1e-9);
    // 3 * 0.36 = 1.08 exceeds 1, which leaves no real part for a unit quaternion, and NaN marks
    // it. Saving it must still give a document that loads.
    const Quaternion damaged = fromImaginaryPart({0.6, 0.6, 0.6});
    EXPECT_TRUE(std::isnan(damaged.a));
    const auto document = createMetadata();
    document->getImage("a")->getSensorPose()->getOrientation()->setQuaternion(damaged);
    for (const int form : {QUATERNION, ROTATION_MATRIX, TAIT_BRYAN_ANGLES}) {
        EXPECT_TRUE(load(save(document, form))) << errors;
    }
}

TEST_F(MetadataTest, ReadsEarthCentredLocationsBehindAnyProlog) {
    for (const char* prolog : {"<!-- note -->", "<?tool x?>", "<!DOCTYPE mdxml>"}) {
        // The point lies on the equator, on the y axis, so its longitude is 90. The equatorial
        // radius is 6378137 m, which leaves a height of 100 m. The plus sign and the line break
        // are part of what must be parsed.
        const auto document =
            load(prolog + withImage("<sensorPose><location><ecefCoord> 0 +6378237\n0 </ecefCoord>"
                                    "</location></sensorPose>"));
        ASSERT_TRUE(document) << errors;
        const LatLonAlt place =
            document->getImage(0)->getSensorPose()->getLocation()->getCoordinates();
        EXPECT_NEAR(place.latitude, 0, 1e-9);
        EXPECT_NEAR(place.longitude, 90, 1e-9);
        EXPECT_NEAR(place.altitude, 100, 1e-3);
    }
}

TEST_F(MetadataTest, ReadsOnlyWholeSecondsAndZonesOfWholeHours) {
    // A zone of half hours and a fraction of a second leave the time at midnight UTC, without
    // failing the document.
    for (const auto& [text, expected] : {std::pair{"12:30:08Z", "12:30:08Z"},
                                         {"09:08:00+03:00", "09:08:00+03:00"},
                                         {"12:30:00+05:30", "00:00:00Z"},
                                         {"12:30:00.5Z", "00:00:00Z"}}) {
        const auto document =
            load(withImage("<timeStamp><time>" + std::string(text) + "</time></timeStamp>"));
        EXPECT_EQ(document->getImage(0)->getTimeStamp()->getTime()->toString(), expected);
    }
}

TEST_F(MetadataTest, AValidTimeStampIsStillValidOnceSaved) {
    for (const std::string stamp : {"<date>2009-08-31Z</date>", "<microSec>-1</microSec>"}) {
        const auto document = load(withImage("<timeStamp>" + stamp + "</timeStamp>"));
        ASSERT_TRUE(document) << errors;
        const auto again = load(save(document));
        ASSERT_TRUE(again) << errors;
        EXPECT_EQ(again->getImage(0)->getTimeStamp()->getMicroSec(),
                  document->getImage(0)->getTimeStamp()->getMicroSec());
    }
}

TEST_F(MetadataTest, AnIdentifierThatIsNotTextLeavesTheDocumentReadable) {
    const auto document = createMetadata();
    // 0xE9 opens a UTF-8 sequence that the next byte does not continue, and XML 1.0 forbids the
    // control character 0x01, so each becomes U+FFFD.
    document->getImage("caf\xE9\x01.jpg");
    const auto again = load(save(document));
    ASSERT_TRUE(again) << errors;
    EXPECT_EQ(again->getImage(0)->getId(), "caf\uFFFD\uFFFD.jpg");
}

TEST_F(MetadataTest, RefusesAndReportsWhatIsInvalidOrNotItsOwn) {
    writeText(folder / "part.xml", "<imageMetadata/>");
    writeText(folder / "any.xsd", R"(<schema xmlns="http://www.w3.org/2001/XMLSchema">
                                     <element name="mdxml"/></schema>)");
    // The first three have an unknown element, a latitude above 90 and a root that is never
    // closed. The last two point at the files written above, an entity and a schema, and neither
    // may be used to make the document acceptable.
    for (const std::string& text : {
             withImage("<colour/>"),
             withImage("<geoRegistration><imageCenter><latitude>91</latitude>"
                       "<longitude>0</longitude></imageCenter></geoRegistration>"),
             std::string(kRoot),
             "<!DOCTYPE mdxml [<!ENTITY e SYSTEM '" + folder / "part.xml'>]>" + kRoot +
                 "&e;</mdxml>",
             "<mdxml xmlns:i='http://www.w3.org/2001/XMLSchema-instance' "
             "i:noNamespaceSchemaLocation='" +
                 folder / "any.xsd'/>",
         }) {
        EXPECT_FALSE(load(text)) << text;
        EXPECT_THAT(errors, HasSubstr("Error at file \"")) << text;
    }
    writeText(path, kEverything);
    EXPECT_FALSE(loadMetadata(("file://" + path).c_str(), this));
    EXPECT_THAT(errors, HasSubstr("unable to open"));
}

TEST_F(MetadataTest, ReportsFailedWrites) {
    EXPECT_FALSE(saveMetadata((folder / "none/a.xml").c_str(), createMetadata()));
    // On Linux this device opens for writing but fails each write for lack of space, so the error
    // appears only once data is flushed.
    EXPECT_FALSE(saveMetadata("/dev/full", createMetadata()));
    EXPECT_FALSE(saveMetadata(path.c_str(), nullptr));
}

TEST_F(MetadataTest, ThreadsSurviveDamagedDocumentsTogether) {
    writeText(path, kEverything);
    // Each thread damages its own copy in a file named after its seed, while both read path, which
    // is written before they start. What the damaged loads return does not matter; the intact
    // document must still load afterwards.
    const auto work = [&](int seed) {
        Mutator mutator(seed);
        const std::string file = folder / std::to_string(seed);
        for (int round = 0; round < 200; ++round) {
            writeFile(file, mutator.mutate(readFile(path)));
            loadMetadata(file.c_str());
        }
        EXPECT_TRUE(loadMetadata(path.c_str()));
    };
    // The future must be kept: a temporary one would wait in its destructor, and the two runs
    // would follow each other. Here it waits at the end of the test, while path and folder still
    // exist.
    const auto other = std::async(std::launch::async, work, 1);
    work(2);
}

}  // namespace
}  // namespace Metadata
