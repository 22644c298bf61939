/*
 * Builds events with their details, encodes them as XML, and checks the text, what other parsers
 * make of it and what comes back. Bytes go into a Decoder with read, and a successful decode takes
 * one document out and merges it into the given Event; each detail comes back as XML text that a
 * matching class reads itself. The helpers turn a failed write into the word refused, so that
 * results and failures compare as strings. Further tests cover time zones, size limits, damaged
 * input and values out of bounds.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "quarnel/codecs/cot/DXF.h"
#include "quarnel/codecs/cot/Decoder.h"
#include "quarnel/codecs/cot/Ellipse.h"
#include "quarnel/codecs/cot/Encoder.h"
#include "quarnel/codecs/cot/FlowTags.h"
#include "quarnel/codecs/cot/Image.h"
#include "quarnel/codecs/cot/Link.h"
#include "quarnel/codecs/cot/Polyline.h"
#include "quarnel/codecs/cot/Remarks.h"
#include "quarnel/codecs/cot/Sensor.h"
#include "quarnel/codecs/cot/Shape.h"
#include "quarnel/codecs/cot/Spatial.h"
#include "quarnel/codecs/cot/Track.h"
#include "quarnel/codecs/cot/UID.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::codecs::cot {
namespace {

const Timestamp kTime(2013, 5, 6, 7, 8, 9, 0);

std::string textOf(Buffer& buffer) {
    std::string text;
    buffer.read(text, buffer.getLength());
    return text;
}

// On failure the text left in the buffer follows the word, so a result of exactly refused also
// proves that nothing was written before the error.
std::string written(Fragment& fragment) {
    Buffer xml;
    return fragment.write(xml) ? textOf(xml) : "refused" + textOf(xml);
}

// Serves the Decoder and the detail classes alike. For a Decoder, true means only that the bytes
// were accepted; whether they held an event shows in decode.
bool read(auto& reader, const std::string& text) {
    Buffer xml;
    xml.write(text);
    return reader.read(xml);
}

std::string encoded(const Event& event) {
    Buffer xml;
    return Encoder().encode(event, xml) ? textOf(xml) : "refused" + textOf(xml);
}

Event plainEvent() {
    Event event;
    event.set("a-f-A", "one", kTime, kTime, kTime, "m-g", 0, 0, 0, 0, 0);
    return event;
}

// Gives neighbouring numbers different values, 1 to 6 in the attitude for example, so that a
// swapped pair shows in the dump. The byte-by-byte test reads the details back in the order in
// which they are added here, so change both together.
Event fullEvent() {
    Event event;
    // These values probe the formatting: 5'000'000 ns become .005000000, year 987 becomes 0987,
    // longitude -77.123456789012 keeps nine decimals and version 3.14 keeps one. The uid holds
    // characters that must be escaped in an attribute.
    EXPECT_TRUE(event.set("a-f-A", "Zürich <&\">", kTime, Timestamp(2013, 5, 6, 7, 8, 9, 5'000'000),
                          Timestamp(987, 1, 2, 3, 4, 5, 0), "m-g", 38.8976763, -77.123456789012,
                          12.5, 9999999, 0.25, 3.14, Event::SIMULATION, "1-r-c", "open"));
    Link link;
    EXPECT_TRUE(link.setRelation("p-p"));
    EXPECT_TRUE(link.setUID("u"));
    EXPECT_TRUE(link.setType("t"));
    EXPECT_TRUE(link.setURL("l"));
    EXPECT_TRUE(link.setRemarks("r"));
    EXPECT_TRUE(link.setMIME("m"));
    EXPECT_TRUE(link.setVersion(2));
    EXPECT_TRUE(event.add(link));
    Sensor sensor;
    EXPECT_TRUE(sensor.setAzimuth(1));
    EXPECT_TRUE(sensor.setElevation(-90));
    EXPECT_TRUE(sensor.setRoll(180));
    EXPECT_TRUE(sensor.setHorizontalFieldOfView(4));
    EXPECT_TRUE(sensor.setVerticalFieldOfView(5));
    EXPECT_TRUE(sensor.setNorth(6));
    EXPECT_TRUE(sensor.setRange(7));
    EXPECT_TRUE(sensor.setType("t"));
    EXPECT_TRUE(sensor.setModel("m"));
    // Versions are formatted per class: 2 is written as 2 for a sensor but as 2.0 for a link, and
    // 0.5 as 0.50 for a track.
    EXPECT_TRUE(sensor.setVersion(2));
    EXPECT_TRUE(event.add(sensor));
    Track track;
    EXPECT_TRUE(track.setCourse(1));
    EXPECT_TRUE(track.setSpeed(2));
    EXPECT_TRUE(track.setSlope(3));
    EXPECT_TRUE(track.setECourse(4));
    EXPECT_TRUE(track.setESpeed(5));
    EXPECT_TRUE(track.setESlope(6));
    EXPECT_TRUE(track.setVersion(0.5));
    EXPECT_TRUE(event.add(track));
    Remarks remarks;
    EXPECT_TRUE(remarks.setSource("s"));
    EXPECT_TRUE(remarks.setTime(kTime));
    EXPECT_TRUE(remarks.setTo("t"));
    EXPECT_TRUE(remarks.setVersion(1));
    EXPECT_TRUE(remarks.setRemark("a < b 🛩"));
    EXPECT_TRUE(event.add(remarks));
    Image image;
    EXPECT_TRUE(image.setMIME("m"));
    EXPECT_TRUE(image.setMIMECSV("c"));
    EXPECT_TRUE(image.setType("t"));
    EXPECT_TRUE(image.setSource("s"));
    EXPECT_TRUE(image.setURL("u"));
    EXPECT_TRUE(image.setReason("r"));
    EXPECT_TRUE(image.setQuality("q"));
    EXPECT_TRUE(image.setGeoregistered(true));
    EXPECT_TRUE(image.setAnalysis(false));
    EXPECT_TRUE(image.setResolution(0.5));
    EXPECT_TRUE(image.setFieldOfView(1));
    EXPECT_TRUE(image.setNorth(2));
    EXPECT_TRUE(image.setSize(4000000000));
    EXPECT_TRUE(image.setWidth(4));
    EXPECT_TRUE(image.setHeight(5));
    EXPECT_TRUE(image.setBands(-6));
    EXPECT_TRUE(image.setVersion(1));
    EXPECT_TRUE(image.setImage("QUJD"));
    EXPECT_TRUE(event.add(image));
    UID uid;
    EXPECT_TRUE(uid.addAttribute("tadilj", "old"));
    // The second value replaces the first under the same name, so the dump has tadilj=7.
    EXPECT_TRUE(uid.addAttribute("tadilj", "7"));
    EXPECT_TRUE(uid.setVersion(1));
    EXPECT_TRUE(event.add(uid));
    FlowTags tags;
    EXPECT_TRUE(tags.addAttribute("EG0601.1CoT", kTime));
    EXPECT_TRUE(tags.setVersion(1));
    EXPECT_TRUE(event.add(tags));
    Spatial spatial;
    // Added before the attitude, yet the dump lists the attitude first: the order of these two
    // calls is not kept.
    EXPECT_TRUE(spatial.addSpin(720, 0));
    EXPECT_TRUE(spatial.addAttitude(1, 2, 3, 4, 5, 6));
    EXPECT_TRUE(spatial.setVersion(1));
    EXPECT_TRUE(event.add(spatial));

    Shape shape;
    Ellipse ellipse;
    EXPECT_TRUE(ellipse.setMajor(100));
    EXPECT_TRUE(ellipse.setMinor(50));
    EXPECT_TRUE(ellipse.setAngle(-30));
    EXPECT_TRUE(ellipse.setLevel(1));
    EXPECT_TRUE(ellipse.setExtrude(2));
    EXPECT_TRUE(shape.add(ellipse));
    Polyline line;
    // Both coordinates lie on their limits and are still valid. Without a third argument the
    // vertex is written without hae.
    EXPECT_TRUE(line.addVertex(90, -180));
    EXPECT_TRUE(line.addVertex(1, 2, 3));
    EXPECT_TRUE(line.setLevel(4));
    EXPECT_TRUE(shape.add(line));
    DXF drawing;
    EXPECT_TRUE(drawing.setLevel(3));
    EXPECT_TRUE(shape.add(drawing));
    EXPECT_TRUE(shape.setVersion(1));
    EXPECT_TRUE(event.add(shape));
    return event;
}

TEST(CursorOnTarget, APlainEventHasExactlyThisText) {
    EXPECT_EQ(encoded(plainEvent()),
              R"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?><event how="m-g" )"
              R"(stale="2013-05-06T07:08:09.00Z" start="2013-05-06T07:08:09.00Z" )"
              R"(time="2013-05-06T07:08:09.00Z" type="a-f-A" uid="one" version="2.0">)"
              R"(<point ce="0.000000" hae="0" lat="0" le="0.000000" lon="0"/></event>)");
}

TEST(CursorOnTarget, OtherParsersReadEveryValue) {
    const std::string document = encoded(fullEvent());
    test::run({"xmllint", "--noout", "-"}, document);
    EXPECT_EQ(
        test::runPython("tests/core/src/codecs/cot/dump.py", {}, document),
        "event access=open how=m-g opex=Simulation qos=1-r-c stale=0987-01-02T03:04:05.00Z "
        "start=2013-05-06T07:08:09.005000000Z time=2013-05-06T07:08:09.00Z type=a-f-A "
        "uid=Zürich <&\"> version=3.1\n"
        "point ce=9999999.000000 hae=12.5 lat=38.8976763 le=0.250000 lon=-77.123456789\n"
        "detail\n"
        "link mime=m relation=p-p remarks=r type=t uid=u url=l version=2.0\n"
        "sensor azimuth=1 elevation=-90 fov=4 model=m north=6 range=7 roll=180 type=t version=2 "
        "vfov=5\n"
        "track course=1 eCourse=4 eSlope=6 eSpeed=5 slope=3 speed=2 version=0.50\n"
        "remarks source=s time=2013-05-06T07:08:09.00Z to=t version=1.0 a < b 🛩\n"
        "image analysis=False bands=-6 fov=1 georegistered=True height=5 mime=m mimecsv=c north=2 "
        "quality=q reason=r resolution=0.5 size=4000000000 source=s type=t url=u version=1.0 "
        "width=4 QUJD\n"
        "uid tadilj=7 version=1.0\n"
        "_flow-tags_ EG0601.1CoT=2013-05-06T07:08:09.00Z version=1.0\n"
        "spatial version=1.0\n"
        "attitude ePitch=5 eRoll=4 eYaw=6 pitch=2 roll=1 yaw=3\n"
        "spin pitch=0 roll=720\n"
        "shape version=1.0\n"
        "ellipse angle=-30 extrude=2 level=1 major=100 minor=50\n"
        "polyline closed=True level=4\n"
        "vertex lat=90 lon=-180\n"
        "vertex hae=3 lat=1 lon=2\n"
        "dxf level=3\n");
}

TEST(CursorOnTarget, AStreamDecodesByteByByteAndEachClassReadsItsDetail) {
    const std::string document = encoded(fullEvent());
    Decoder decoder;
    // The last element is the target of the next decode. Each success appends a fresh Event, so
    // two documents leave three elements.
    std::vector<Event> events(1);
    // The junk ends in <?x, a declaration that breaks off, so the decoder has to drop a false
    // start and find the real one right behind it.
    for (const unsigned char byte : "junk <?x" + document + "\n" + document) {
        ASSERT_TRUE(decoder.read(&byte, 1));
        if (decoder.decode(events.back())) events.emplace_back();
    }
    ASSERT_EQ(events.size(), 3u);
    EXPECT_EQ(encoded(events[1]), document);

    Event rebuilt = events[0];
    rebuilt.removeAllDetails();
    // Reads the next detail of the decoded event with the next class and adds it to rebuilt, whose
    // detail count therefore serves as the index. The fold over && stops at the first failure, so
    // the classes must be passed in the order in which fullEvent adds them.
    const auto reread = [&](auto... details) {
        Buffer xml;
        return ((events[0].getDetailXML(xml, rebuilt.getNumberOfDetails()) && details.read(xml) &&
                 rebuilt.add(details)) &&
                ...);
    };
    ASSERT_TRUE(reread(Link(), Sensor(), Track(), Remarks(), Image(), UID(), FlowTags(), Spatial(),
                       Shape()));
    EXPECT_EQ(encoded(rebuilt), document);
}

TEST(CursorOnTarget, DecodingMergesAndKeepsUnknownDetails) {
    Decoder decoder;
    // Each value shows one rule. Month 13 becomes 12, a date alone means midnight, and latitude 95
    // is out of bounds, so the old 0 stays. Longitude takes the leading number of its text, 12.
    // Type and uid are absent here and keep what plainEvent set. Inside detail the white space is
    // dropped and the comment kept, and other gets its own declaration of the prefix n, without
    // which its text could not stand alone.
    read(decoder, R"(<?xml version="1.0"?><event opex="exercise" time="2014-13-06T07:08:09.123Z"
        start="2013-05-06" stale="2013-05-06T07:08:09.012345Z" xmlns:n="urn:n"><point lat="95" lon=" 12abc"/>
        <detail> <!--note--> <n:other a="1"/> </detail></event>)");
    Event event = plainEvent();
    ASSERT_TRUE(decoder.decode(event));
    EXPECT_THAT(encoded(event),
                testing::EndsWith(
                    R"(opex="Exercise" stale="2013-05-06T07:08:09.012345000Z" )"
                    R"(start="2013-05-06T00:00:00.00Z" time="2014-12-06T07:08:09.123000000Z" )"
                    R"(type="a-f-A" uid="one" version="2.0"><point ce="0.000000" hae="0" )"
                    R"(lat="0" le="0.000000" lon="12"/><detail><!--note-->)"
                    R"(<n:other xmlns:n="urn:n" a="1"/></detail></event>)"));
}

TEST(CursorOnTarget, TimesAreReadInAnyZone) {
    // The expected times are in UTC: the offset is subtracted, and a time without a zone counts as
    // UTC. So 22:08:09 on 31 December at -0330 gives 01:38:09 on 1 January, and 00:30 on 1 March
    // 1960 at +01:00 gives 23:30 on 29 February, in a leap year before 1970.
    const std::pair<const char*, Timestamp> kTimes[] = {
        {"2013-05-06T07:08:09Z", {2013, 5, 6, 7, 8, 9, 0}},
        {"2013-05-06T07:08:09", {2013, 5, 6, 7, 8, 9, 0}},
        {"2013-05-06T07:08:09+02:00", {2013, 5, 6, 5, 8, 9, 0}},
        {"1960-03-01T00:30:00+01:00", {1960, 2, 29, 23, 30, 0, 0}},
        {"1969-12-31T20:00:00.25-05:00", {1970, 1, 1, 1, 0, 0, 250'000'000}},
        {"2013-05-06T07:08:09.5+0200", {2013, 5, 6, 5, 8, 9, 500'000'000}},
        {"2013-12-31T22:08:09.123456-0330", {2014, 1, 1, 1, 38, 9, 123'456'000}},
        {"2013-03-01 00:08:09.123456789+05", {2013, 2, 28, 19, 8, 9, 123'456'789}},
        {"2013-05-06T07:08:09-00:00", {2013, 5, 6, 7, 8, 9, 0}},
        {"2013-05-06T07:08:09.01234567Z", {2013, 5, 6, 7, 8, 9, 12'345'670}},
        {"2013-05-06T07:08:09.12345678Z", {2013, 5, 6, 7, 8, 9, 12'345'678}},
    };
    for (const auto& [text, expected] : kTimes) {
        Decoder decoder;
        Event event;
        read(decoder, "<?xml version='1.0'?><event time='" + std::string(text) + "'></event>");
        ASSERT_TRUE(decoder.decode(event));
        Timestamp time;
        event.getCreationTime(time);
        EXPECT_EQ(time, expected) << text;
    }
}

TEST(CursorOnTarget, BadDocumentsAreDroppedAndTheNextOneIsRead) {
    const test::TemporaryDirectory folder;
    test::writeText(folder / "secret", "secret");
    const std::string start = R"(<?xml version="1.0"?>)";
    const std::string good = encoded(plainEvent());
    // In turn: tags that do not match, an external entity naming a file that does exist, a
    // document cut off inside its start tag, and one that grows past the length limit without an
    // end. The same decoder then gets the good document, so nothing left pending may spoil it.
    for (const std::string& bad : {
             start + R"(<event uid="bad"><point></event>)",
             start + "<!DOCTYPE event [<!ENTITY e SYSTEM 'file://" + folder / "secret" +
                 "'>]><event><detail><remarks>&e;</remarks></detail></event>",
             good.substr(0, 100),
             start + std::string(Decoder::MAXIMUM_DOCUMENT_LENGTH, ' '),
         }) {
        Decoder decoder;
        Event event;
        read(decoder, bad);
        EXPECT_FALSE(decoder.decode(event));
        read(decoder, good);
        EXPECT_TRUE(decoder.decode(event));
        EXPECT_EQ(encoded(event), good);
    }
}

TEST(CursorOnTarget, EventsNeedNoDeclaration) {
    const std::string good = encoded(plainEvent());
    const std::string bare = good.substr(good.find("<event"));
    Decoder decoder;
    int count = 0;
    const std::string unrelated = R"(<log><event id="1"/><event id="2">start</event></log>)";
    // The whole events are the first bare one, the one after the 99 characters that break off
    // inside a start tag, good with its declaration, and the last bare one: four in all. The event
    // elements in unrelated lie inside another root and do not count. A fresh Event for each
    // character keeps an earlier document from filling gaps in a later one.
    for (const char character :
         unrelated + bare + "\n" + bare.substr(0, 99) + bare + unrelated + good + bare) {
        Event event;
        read(decoder, std::string(1, character));
        if (!decoder.decode(event)) continue;
        EXPECT_EQ(encoded(event), good);
        ++count;
    }
    EXPECT_EQ(count, 4);
}

TEST(CursorOnTarget, DocumentsThatCostFarMoreThanTheirSizeAreDropped) {
    // False if either step refuses, so a failing case does not tell whether read or decode stopped
    // the document.
    const auto decodes = [](const std::string& head, const std::string& details) {
        Decoder decoder;
        Event event;
        return read(decoder,
                    "<?xml version='1.0'?>" + head + "<detail>" + details + "</detail></event>") &&
               decoder.decode(event);
    };
    const auto withAttributes = [](int count) {
        std::string element = "<a";
        for (int i = 0; i < count; ++i) element += " a" + std::to_string(i) + "=''";
        return element + "/>";
    };
    EXPECT_TRUE(decodes("<event>", withAttributes(1024)));
    EXPECT_FALSE(decodes("<event>", withAttributes(1025)));

    // The text of each detail would repeat the name of its namespace.
    EXPECT_FALSE(decodes("<event xmlns='" + std::string(513, 'u') + "'>", "<a/>"));

    // The DTD is named but not needed, so its absence does no harm. Declaring an entity inside the
    // document gets it dropped.
    EXPECT_TRUE(decodes("<!DOCTYPE event SYSTEM 'absent.dtd'><event>", "<a/>"));
    EXPECT_FALSE(decodes("<!DOCTYPE event [<!ENTITY e '<a/>'>]><event>", "&e;"));

    std::string elements;
    // With event and detail around them there are more elements than MAXIMUM_MARKUP.
    for (unsigned int i = 0; i < Decoder::MAXIMUM_MARKUP; ++i) elements += "<a/>";
    EXPECT_FALSE(decodes("<event>", elements));
    EXPECT_FALSE(decodes("<event>", std::string(Decoder::MAXIMUM_DOCUMENT_LENGTH, ' ')));
}

TEST(CursorOnTarget, TheLongestLinesAreReadAsTheyWereWritten) {
    Polyline line;
    // Asks for as many vertices as there are elements in the document refused above, yet this one
    // must decode and keep them.
    for (unsigned int i = 0; i < Decoder::MAXIMUM_MARKUP; ++i) line.addVertex(1, 2, 3);
    Shape shape;
    Event event = plainEvent(), received;
    ASSERT_TRUE(shape.add(line) && event.add(shape));
    Decoder decoder;
    read(decoder, encoded(event));
    ASSERT_TRUE(decoder.decode(received));
    EXPECT_EQ(encoded(received), encoded(event));
}

TEST(CursorOnTarget, PendingInputIsBounded) {
    // Two blocks of half the limit plus one exceed it together, though one alone fits. After the
    // failed decode there is room again, so the third block is accepted.
    const test::Bytes junk(Decoder::MAXIMUM_PENDING_LENGTH / 2 + 1);
    Decoder decoder;
    Event event;
    EXPECT_TRUE(decoder.read(junk.data(), junk.size()));
    EXPECT_FALSE(decoder.read(junk.data(), junk.size()));
    EXPECT_FALSE(decoder.decode(event));
    EXPECT_TRUE(decoder.read(junk.data(), junk.size()));
}

TEST(CursorOnTarget, DamagedDocumentsEitherDecodeOrChangeNothing) {
    const std::string document = encoded(fullEvent());
    test::Mutator mutator(40);
    for (int round = 0; round < 500; ++round) {
        const test::Bytes bytes = mutator.mutate(test::Bytes(document.begin(), document.end()));
        Decoder decoder;
        decoder.read(bytes.data(), bytes.size());
        Event event = plainEvent();
        if (!decoder.decode(event)) {
            EXPECT_EQ(encoded(event), encoded(plainEvent()));
        }
        Buffer xml;
        // After a failed decode there are no details and the index is 0 - 1, which names none.
        // Reading mutated text as a shape only has to end without a crash, so the result is
        // ignored.
        if (event.getDetailXML(xml, event.getNumberOfDetails() - 1)) Shape().read(xml);
    }
}

TEST(CursorOnTarget, WhatXmlCannotHoldIsRefused) {
    EXPECT_EQ(encoded(Event()), "refused");
    Event event = plainEvent();
    // The length is given because a string made from the literal alone would end at the zero byte.
    event.setUID(std::string("a\0b", 3));
    EXPECT_EQ(encoded(event), "refused");

    event = plainEvent();
    // A plain Detail takes this unclosed tag and the event accepts it; the error shows only when
    // the whole event is encoded.
    Detail broken;
    read(broken, "<open>");
    ASSERT_TRUE(event.add(broken));
    EXPECT_EQ(encoded(event), "refused");

    UID uid;
    uid.addAttribute("not a name", "x");
    EXPECT_FALSE(event.add(uid));
}

TEST(CursorOnTargetDetails, ReadingMergesAndSkipsWhatIsOutOfBounds) {
    // Takes the detail by value, so each case starts from an unset one. The result tells the
    // stage: unread if read fails, refused if write fails, and an empty string if there was
    // nothing to write.
    const auto rewritten = [](auto detail, const std::string& text) {
        return read(detail, text) ? written(detail) : "unread";
    };
    // Azimuth must stay below 360 and roll above -180, so both are skipped; abc counts as the
    // number 0, and the unknown x is ignored.
    EXPECT_EQ(rewritten(Sensor(), R"(<sensor azimuth="360" roll="-180" range="abc" x="1"/>)"),
              R"(<sensor range="0"/>)");
    EXPECT_EQ(rewritten(Sensor(), "<sensor/>"), "");
    EXPECT_EQ(rewritten(Sensor(), "<link/>"), "unread");
    EXPECT_EQ(rewritten(UID(), "<link a='1'/>"), "");
    EXPECT_EQ(rewritten(UID(), "<uid a='1'"), "unread");
    // The negative speed is skipped, and a track without a speed cannot be written.
    EXPECT_EQ(rewritten(Track(), R"(<track course="1" speed="-1"/>)"), "refused");
    // Rounded to ten decimals this course would become 360, so it must be written with enough
    // digits to give the same text again.
    const std::string nearlyNorth = R"(<track course="359.99999999998545" speed="1"/>)";
    EXPECT_EQ(rewritten(Track(), nearlyNorth), nearlyNorth);
    EXPECT_EQ(rewritten(Remarks(), "<remarks><![CDATA[a&b]]></remarks>"),
              "<remarks>a&amp;b</remarks>");
    EXPECT_EQ(rewritten(Remarks(), "<remarks><!--c-->text</remarks>"), "unread");
    // An empty mime counts as set, yes is not taken as a boolean, and the size -1 wraps to 2^32 -
    // 1 = 4294967295.
    EXPECT_EQ(rewritten(Image(), R"(<image mime="" analysis="yes" size="-1"/>)"),
              R"(<image mime="" size="4294967295"/>)");
    EXPECT_EQ(rewritten(Spatial(), R"(<spatial><attitude roll="200" pitch="0"/>)"
                                   R"(<spin roll="200" pitch="0"/><spin eYaw="0"/></spatial>)"),
              R"(<spatial><spin pitch="0" roll="200"/></spatial>)");
    // Incomplete or unknown parts vanish without failing the rest: the ellipse with only a major
    // axis, x, and the line without vertices. FALSE in capitals is not taken, so closed stays at
    // True, as for a line that sets none. The vertex at latitude 91 is out of bounds and skipped.
    EXPECT_EQ(
        rewritten(Shape(),
                  R"(<shape><ellipse major="1"/><x/><polyline/><polyline closed="FALSE">)"
                  R"(<vertex lat="91" lon="0"/><vertex lat="1.50" lon="2"/></polyline></shape>)"),
        R"(<shape><polyline closed="True"><vertex lat="1.5" lon="2"/></polyline></shape>)");
}

TEST(CursorOnTargetDetails, GettersKnowWhatIsSet) {
    double value = -1;
    Sensor sensor;
    EXPECT_FALSE(sensor.setAzimuth(NAN));
    EXPECT_FALSE(sensor.getAzimuth(value));
    EXPECT_TRUE(sensor.setAzimuth(359.5));
    EXPECT_TRUE(sensor.getAzimuth(value));
    EXPECT_EQ(value, 359.5);
    EXPECT_TRUE(sensor.clear());
    EXPECT_FALSE(sensor.getAzimuth(value));

    Spatial spatial;
    // NAN leaves the yaw unset while the other arguments keep their places: 5 comes fifth and is
    // the error of the pitch.
    ASSERT_TRUE(spatial.addAttitude(1, 2, NAN, Spatial::NO_ERROR_ESTIMATE, 5));
    EXPECT_TRUE(spatial.getAttitudeEPitch(value, 0));
    EXPECT_EQ(value, 5);
    EXPECT_FALSE(spatial.getAttitudeYaw(value, 0));
    EXPECT_FALSE(spatial.getAttitudeRoll(value, 1));
    EXPECT_TRUE(spatial.clear());
    EXPECT_EQ(spatial.getNumberOfAttitudes(), 0);

    Event event = fullEvent();
    std::string name;
    EXPECT_TRUE(event.removeDetail(0));
    EXPECT_TRUE(event.getDetailName(name, 0));
    EXPECT_EQ(name, "sensor");
    // Longitude 200 is refused, and the call is not undone: the latitude before it is already 10,
    // while the height range, the last argument, keeps the 0.25 of fullEvent.
    EXPECT_FALSE(event.set("t", "u", kTime, kTime, kTime, "h", 10, 200, 1, 1, 1));
    EXPECT_TRUE(event.getLatitude(value));
    EXPECT_EQ(value, 10);
    EXPECT_TRUE(event.getHeightRange(value));
    EXPECT_EQ(value, 0.25);
}

TEST(CursorOnTargetDetails, AFrameTravelsAsJpeg) {
    quarnel::Image frame;
    const test::Bytes planes(32 * 16 * 3 / 2, 128);
    ASSERT_TRUE(frame.readYU12(planes.data(), 32, Size(32, 16)));
    Image sent, received;
    ASSERT_TRUE(sent.setImage(frame));
    ASSERT_TRUE(read(received, written(sent)));

    quarnel::Image decoded;
    ASSERT_TRUE(received.getImage(decoded));
    EXPECT_EQ(decoded.getWidth(), 32u);
    // The picture data stay the same; the MIME type alone makes getImage refuse them.
    received.setMIME("image/png");
    EXPECT_FALSE(received.getImage(decoded));
}

}  // namespace
}  // namespace quarnel::codecs::cot
