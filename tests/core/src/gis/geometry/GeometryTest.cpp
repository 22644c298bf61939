/*
 * Checks how geometries are read from and written to text (WKT) and binary (WKB), and how they
 * combine. Sample texts covering each kind and coordinate variant go through our code and through
 * GDAL, run in a Python script, and both must agree. The same samples are then damaged to show
 * that an import either succeeds or leaves the geometry empty. Further tests cover buffers, mixed
 * variants, rings, envelopes and collections. The library has to be initialized before an import,
 * which the fixture does for each test.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "core/src/gis/geometry/Kinds.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::gis {
namespace {

using test::Bytes;

constexpr auto kBig = MemoryUtilities::ENDIAN_BIG;
constexpr auto kLittle = MemoryUtilities::ENDIAN_LITTLE;

// Evaluated during static initialization, before a fixture can call initialize(). Inside a test
// the uninitialized state could no longer be seen.
const bool kRefusedBeforeInitializing = Point().importFromWKT("POINT(1 2)") == NOT_INITIALIZED;

struct Geometries : testing::Test {
    Geometries() { Geometry::initialize(); }
};

// Reads the type from the text, creates an empty geometry of the base kind and lets the import
// find the variant. The checks are EXPECT because ASSERT can't be used in a function that returns
// a value.
std::unique_ptr<Geometry> fromText(const std::string& text) {
    GeometryType type{};
    EXPECT_TRUE(Geometry::getGeometryTypeFromWKT(type, text)) << text;
    auto geometry = createGeometry(Geometry::getBaseType(type));
    EXPECT_EQ(geometry->importFromWKT(text), SUCCESS) << text;
    return geometry;
}

// Seventeen significant digits are enough to bring any double back unchanged.
std::string textOf(const Geometry& geometry, bool iso = true) {
    std::string text;
    EXPECT_TRUE(geometry.exportToWKT(text, 17, iso));
    return text;
}

Bytes binaryOf(const Geometry& geometry, Geometry::EndianEnum order = kLittle) {
    Bytes data;
    geometry.exportToWKB(data, order);
    return data;
}

/// Every kind in every variant, full and empty. In the patterns, # stands for the variant's suffix
/// and @ for its further coordinates.
std::vector<std::string> samples() {
    const std::string ring = "(0 0@,4 0@,4 4.5@,0 0@)";
    const std::string patterns[] = {
        "POINT#(1.5 -2@)",
        "LINESTRING#(0 0@,1 0.25@)",
        "POLYGON#(" + ring + ",(1 1@,2 1@,2 2@,1 1@))",
        "MULTIPOINT#((1 2@),(3 4@))",
        "MULTILINESTRING#(" + ring + ",(5 5@,6 6@))",
        "MULTIPOLYGON#((" + ring + "),(" + ring + "," + ring + "))",
        "GEOMETRYCOLLECTION#(MULTIPOINT#((1 2@)),POINT# EMPTY,GEOMETRYCOLLECTION#(POLYGON#(" +
            ring + ")))",
    };
    const std::pair<std::string, std::string> variants[] = {
        {"", ""}, {" Z", " 7"}, {" M", " 8"}, {" ZM", " 7 8"}};
    std::vector<std::string> texts;
    for (const std::string& pattern : patterns) {
        for (const auto& [suffix, more] : variants) {
            std::string& text = texts.emplace_back();
            for (const char c : pattern) {
                // With the variant " ZM", the pattern "POINT#(1.5 -2@)" becomes "POINT ZM(1.5 -2 7
                // 8)".
                text += c == '#' ? suffix : c == '@' ? more : std::string(1, c);
            }
            // Cutting at the first bracket leaves the tag, as in "POINT ZM EMPTY". The reference
            // must not be used after this call, which may move the strings.
            texts.push_back(text.substr(0, text.find('(')) + " EMPTY");
        }
    }
    return texts;
}

TEST_F(Geometries, EveryFormAgreesWithGdal) {
    std::string input;
    for (const std::string& text : samples()) {
        const auto geometry = fromText(text);
        EXPECT_EQ(textOf(*geometry), text);
        // Each sample sends two lines, its text and its big-endian binary in hex. The replies are
        // read in the same order below, so samples() must return the same list both times.
        input += text + "\n" + test::toHex(binaryOf(*geometry, kBig)) + "\n";
    }
    std::istringstream gdal(
        test::runPython("tests/core/src/gis/geometry/gdal_forms.py", {}, input));
    for (const std::string& text : samples()) {
        const auto ours = fromText(text);
        for (const char* source : {"our text", "our big-endian binary"}) {
            SCOPED_TRACE(text + " from " + source);
            std::string big, little, gdalText;
            ASSERT_TRUE(gdal >> big >> little);
            // The text is the rest of the line and begins with the space after the hex, which the
            // import has to skip.
            ASSERT_TRUE(std::getline(gdal, gdalText));
            EXPECT_EQ(test::toHex(binaryOf(*ours)), little);
            // Two hex digits stand for one byte.
            EXPECT_EQ(ours->getWKBSize(), little.size() / 2);
            for (const std::string& binary : {big, little}) {
                const auto read = createGeometry(ours->getBaseType());
                EXPECT_EQ(read->importFromWKB(test::fromHex(binary)), SUCCESS);
                EXPECT_EQ(textOf(*read), text);
            }
            EXPECT_EQ(textOf(*fromText(gdalText)), text);
        }
    }
}

TEST_F(Geometries, TextWithoutASuffixTakesItsVariantFromTheNumbers) {
    // Three numbers per point make it a Z variant. Case, extra spaces, a plus sign and text after
    // the last bracket do no harm.
    EXPECT_EQ(textOf(*fromText(" polygon ( (0 0 1, +1e0 0 1,0 0 1) ) more")),
              "POLYGON Z((0 0 1,1 0 1,0 0 1))");
    // Without the ISO form there is no suffix to mark M, so a zero fills the place of Z and the
    // measure stays fourth.
    EXPECT_EQ(textOf(*fromText("LINESTRING M(0 0 5,1 1 6)"), false), "LINESTRING(0 0 0 5,1 1 0 6)");
    const std::string mixed = "GEOMETRYCOLLECTION(POINT M(1 2 3),POINT Z(1 2 3))";
    EXPECT_EQ(textOf(*fromText(mixed), false), mixed);
    // The empty member says nothing about the variant; the four numbers after it decide. The
    // multipoint drops its empty point in the output, while the multilinestring below keeps its
    // empty line.
    EXPECT_EQ(textOf(*fromText("MULTIPOINT( EMPTY,(1 2 3 4))")), "MULTIPOINT ZM((1 2 3 4))");
    for (const std::string text :
         {"MULTILINESTRING( EMPTY,(0 0 1,1 1 1))", "MULTIPOLYGON(((0 0 1,1 0 1,1 1 1,0 0 1)))"}) {
        const auto geometry = fromText(text);
        const auto read = createGeometry(geometry->getBaseType());
        EXPECT_EQ(read->importFromWKB(binaryOf(*geometry, kBig)), SUCCESS) << text;
        EXPECT_EQ(textOf(*read), text);
    }
}

TEST_F(Geometries, ANumberOutOfRangeStillCountsAsACoordinate) {
    // Hexadecimal 0x10 reads as 16, 1e-400 underflows to 0 and -1e999 overflows to minus infinity.
    // All of them still count, which makes four coordinates and so ZM.
    EXPECT_EQ(textOf(*fromText("POINT(1 0x10 1e-400 -1e999)")), "POINT ZM(1 16 0 -inf)");
}

TEST_F(Geometries, NextShowsWhereTheTextEndedOrFailed) {
    // After a success the pointer stands behind the closing bracket. Bad coordinates leave it at
    // the opening bracket, behind the tag, and an unknown type leaves it at the start.
    const std::pair<std::string, std::string> cases[] = {
        {"POINT(1 2) rest", " rest"}, {"POINT Z(1 2)", "(1 2)"},
        {"LINESTRING(1 2)", "(1 2)"}, {"LINESTRING EMPTY", "LINESTRING EMPTY"},
        {"TIN(1 2)", "TIN(1 2)"},
    };
    for (const auto& [text, rest] : cases) {
        const char* next = nullptr;
        Point().importFromWKT(next, text.c_str(), text.size());
        EXPECT_EQ(next, rest) << text;
    }
}

TEST_F(Geometries, AnEmptyMemberKeepsItsPlace) {
    const std::string text = "MULTILINESTRING( EMPTY,(5 5,6 6))";
    MultiLineString lines;
    ASSERT_EQ(lines.importFromWKB(binaryOf(*fromText(text))), SUCCESS);
    EXPECT_EQ(textOf(lines), text);
}

TEST_F(Geometries, BadInputHasItsResultAndLeavesNothing) {
    EXPECT_TRUE(kRefusedBeforeInitializing);
    std::string deepText, deepBinary;
    // Ten thousand levels would strain the stack if each were followed, so the depth itself must
    // be refused. The text never closes its brackets; reading on to its end would give
    // NOT_ENOUGH_DATA instead.
    for (int level = 0; level < 10000; ++level) {
        deepText += "GEOMETRYCOLLECTION(";
        deepBinary += "00 00000007 00000001";
    }
    // 32 hex digits are 16 zero bytes, the two doubles of a point at 0 0.
    const std::string origin(32, '0');
    // In the binary cases the first byte is the byte order, 00 for big-endian, followed by type
    // and count. Type 000003E9 is 1001, a point with Z, so two doubles are too few. A count of
    // FFFFFFFF with data for one point must fail for lack of data and not lead to a huge
    // allocation.
    const std::tuple<GeometryType, std::string, Result> cases[] = {
        {POINT, "POINTZ(1 2 3)", UNRECOGNIZED_TYPE},
        {POINT, "POINT Z(1 2)", INVALID_DATA},
        {POINT, "POINT(1 2,3 4)", INVALID_DATA},
        {POINT, "LINESTRING EMPTY", UNSUPPORTED_TYPE},
        {LINESTRING, "LINESTRING(0 0,1 1 1)", INVALID_DATA},
        {MULTIPOINT, "MULTIPOINT(1 2,3 4)", INVALID_DATA},
        {MULTIPOINT, "MULTIPOINT((1 2),(3 4", NOT_ENOUGH_DATA},
        {GEOMETRYCOLLECTION, "GEOMETRYCOLLECTION(POINT(1 2),TIN EMPTY)", UNRECOGNIZED_TYPE},
        {GEOMETRYCOLLECTION, deepText, INVALID_DATA},
        {POINT, "02 00000001" + origin, INVALID_DATA},
        {POINT, "00 000003E9" + origin, NOT_ENOUGH_DATA},
        {POINT, "00 00000002 00000000", UNSUPPORTED_TYPE},
        {LINESTRING, "00 00000002 FFFFFFFF" + origin, NOT_ENOUGH_DATA},
        {POLYGON, "00 00000003 00000001 00000001" + origin, INVALID_DATA},
        {MULTIPOLYGON, "00 000003EC 00000000", INVALID_DATA},
        {GEOMETRYCOLLECTION, "00 000003EF 00000001 00 00000001" + origin, INVALID_DATA},
        {GEOMETRYCOLLECTION, deepBinary, INVALID_DATA},
    };
    for (const auto& [kind, input, result] : cases) {
        // Only the start is shown, as the nested inputs are very long.
        SCOPED_TRACE(input.substr(0, 60));
        const auto geometry = createGeometry(kind);
        // The hex inputs all start with the digit 0 and the texts with a letter.
        const bool isBinary = input[0] == '0';
        const Bytes data = isBinary ? test::fromHex(input) : Bytes(input.begin(), input.end());
        Buffer buffer;
        buffer.write(data.data(), data.size());
        EXPECT_EQ(isBinary ? geometry->importFromWKB(buffer) : geometry->importFromWKT(buffer),
                  result);
        EXPECT_TRUE(geometry->isEmpty());
        // A failed import consumes nothing, so the caller can still look at the whole input.
        EXPECT_EQ(buffer.getLength(), data.size());
    }
}

TEST_F(Geometries, ABufferYieldsOneGeometryAfterAnother) {
    LineString line;
    // Sevenths have no short decimal form, so the text has to carry full precision for the binary
    // comparison below to hold.
    for (int i = 0; i < 300; ++i) line.addPoint({i / 7.0, 1, 2});
    Buffer buffer;
    ASSERT_TRUE(line.exportToWKT(buffer, 17, true));
    ASSERT_TRUE(line.exportToWKB(buffer, kBig));
    ASSERT_TRUE(Point(3, 4).exportToWKT(buffer, 6, true));

    LineString first, second;
    Point third;
    // Each import must take exactly its own bytes. One byte too many or too few would spoil the
    // next geometry, as text and binary follow each other without a separator.
    EXPECT_EQ(first.importFromWKT(buffer), SUCCESS);
    EXPECT_EQ(second.importFromWKB(buffer), SUCCESS);
    EXPECT_EQ(third.importFromWKT(buffer), SUCCESS);
    EXPECT_EQ(binaryOf(first), binaryOf(line));
    EXPECT_EQ(binaryOf(second), binaryOf(line));
    EXPECT_EQ(third, Point(3, 4));
}

TEST_F(Geometries, DamagedInputIsReadOrRefused) {
    test::Mutator mutator(28);
    for (const std::string& text : samples()) {
        const auto geometry = fromText(text);
        const Bytes binary = binaryOf(*geometry);
        for (int round = 0; round < 100; ++round) {
            const Bytes damaged = mutator.mutate(Bytes(text.begin(), text.end()));
            const Result result =
                geometry->importFromWKT(std::string(damaged.begin(), damaged.end()));
            // The geometry is used again in each round, so a refusal must also clear what an
            // earlier round had read.
            EXPECT_TRUE(result == SUCCESS || geometry->isEmpty());
            geometry->importFromWKB(mutator.mutate(binary));
            Rectangle envelope;
            // Walks through whatever the import left behind, to show that it can be used.
            geometry->getEnvelope(envelope);
        }
    }
}

TEST_F(Geometries, MixedVariantsAreRefusedUntilAligned) {
    MultiPoint points;
    points.addPoint({1, 2});
    points.addPoint({3, 4, 5});
    Buffer buffer;
    // Points with two and three coordinates can't share one binary type. The export fails before
    // it writes anything.
    EXPECT_FALSE(points.exportToWKB(buffer, kLittle));
    EXPECT_EQ(buffer.getLength(), 0u);
    // POINT_M belongs to another kind and is refused. MULTIPOINT_M aligns the members: each gets a
    // measure of 0, and the 5 is lost because it was a Z.
    EXPECT_FALSE(points.setGeometrySubtype(POINT_M));
    ASSERT_TRUE(points.setGeometrySubtype(MULTIPOINT_M));
    EXPECT_EQ(textOf(points), "MULTIPOINT M((1 2 0),(3 4 0))");
    EXPECT_TRUE(points.exportToWKB(buffer, kLittle));
}

TEST_F(Geometries, RingsMustBeClosedAndAlike) {
    LineString ring({{0, 0, 1}, {3, 4, 1}});
    EXPECT_FALSE(ring.addPoint({1, 1}));
    Polygon polygon;
    EXPECT_FALSE(polygon.setExteriorRing(ring));
    ASSERT_TRUE(ring.closeRing());
    // Closing a closed ring adds nothing. The length of 10 below is 5 out and 5 back.
    ASSERT_TRUE(ring.closeRing());
    ASSERT_TRUE(polygon.setExteriorRing(ring));
    EXPECT_EQ(ring.getLength(), 10);
    EXPECT_EQ(polygon.getGeometryType(), POLYGON_Z);
    ring.flattenTo2D();
    // The polygon took the ring with Z, so a flattened ring no longer matches it.
    EXPECT_FALSE(polygon.addInteriorRing(ring));
    // The empty point is passed over, leaving the straight line from 0 0 to 3 4.
    EXPECT_EQ(LineString({{0, 0}, Point(), {3, 4}}).getLength(), 5);
}

TEST_F(Geometries, EnvelopesSpanTheNonEmptyMembers) {
    Point min, max;
    ASSERT_TRUE(
        fromText("MULTILINESTRING ZM(EMPTY,(1 5 -1 2,2 4 3 9),(0 6 0 0))")->getEnvelope(min, max));
    // Each coordinate has its own minimum and maximum, so the corners need not be points of the
    // geometry. The empty line takes no part.
    EXPECT_EQ(min, Point(0, 4, -1, 0));
    EXPECT_EQ(max, Point(2, 6, 3, 9));
    ASSERT_TRUE(fromText("GEOMETRYCOLLECTION Z(LINESTRING Z(0 9 1),POINT Z(1 1 7),POINT Z(2 2 5))")
                    ->getEnvelope(min, max));
    EXPECT_EQ(min, Point(0, 1, 5));
    EXPECT_EQ(max, Point(2, 9, 5));

    Rectangle box;
    ASSERT_TRUE(fromText("GEOMETRYCOLLECTION(POINT EMPTY,POINT(0.5 -0.5),LINESTRING(1 1,2.2 3.7))")
                    ->getEnvelope(box));
    // A rectangle has whole numbers, so the bounds are rounded outwards: x from 0.5 to 2.2 becomes
    // 0 to 3, and y from -0.5 to 3.7 becomes -1 to 4, a size of 3 by 5.
    EXPECT_EQ(box, Rectangle(0, -1, Size(3, 5)));
    ASSERT_TRUE(Point(1.5, -2.5).getEnvelope(box));
    EXPECT_EQ(box, Rectangle(1, -3, Size(1, 1)));
    EXPECT_FALSE(fromText("GEOMETRYCOLLECTION(POINT EMPTY)")->getEnvelope(box));
}

TEST_F(Geometries, ACollectionCountsOverallAndByKind) {
    GeometryCollection collection;
    collection.addPoint({1, 2});
    collection.addPolygon({});
    collection.addPoint({3, 4});
    // Adds the collection to itself. The nested copy holds the three members from before the call.
    collection.addGeometryCollection(collection);
    const GeometryCollection before = collection;
    collection.clearPoints();

    // getPoint() counts among the points only, while getGeometry() counts over all members. After
    // clearPoints() the polygon therefore moves to index 0 and the nested collection to index 1.
    EXPECT_EQ(before.getPoint(1), Point(3, 4));
    EXPECT_EQ(collection.getGeometry(0).getGeometryType(), POLYGON);
    EXPECT_EQ(collection.getDimension(), 2);
    EXPECT_THROW(collection.getGeometry(2), std::out_of_range);
    Point point;
    EXPECT_FALSE(collection.getPoint(point, 0));
    // Index 0 exists but holds a polygon, which can't be returned in a point.
    EXPECT_FALSE(collection.getGeometry(point, 0));
    // The target owns the member being read, so the member must not be destroyed before it has
    // been copied. The points inside it survived clearPoints().
    ASSERT_TRUE(collection.getGeometryCollection(collection, 0));
    EXPECT_EQ(textOf(collection), "GEOMETRYCOLLECTION(POINT(1 2),POLYGON EMPTY,POINT(3 4))");
}

}  // namespace
}  // namespace quarnel::gis
