/*
 * Checks the value types: timestamps, UUIDs, rectangles and points. Calendar dates and name-based
 * UUIDs are compared with what Python computes for the same input; the rest runs through tables or
 * short sequences in which one object is changed step by step, so the order of those statements
 * matters. Much of it pins down what happens to odd input: refused text leaves a timestamp as it
 * was but turns a UUID into nil, and fields out of range are clamped when used.
 */
#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <sstream>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/base/UUID.h"
#include "tests/support/Process.h"

namespace quarnel {
namespace {

TEST(Timestamp, CalendarEqualsPythons) {
    // The first range strides through the years up to 9987, within the last year that Python's
    // datetime can hold. The second takes the last second of each day from 30 December 1999 to the
    // start of 2002, which covers the leap day of 2000.
    std::istringstream lines(test::run({test::python(), "-c", R"(
from datetime import datetime, timedelta
for seconds in [*range(0, 253_000_000_000, 49_999_991), *range(946_598_399, 1_010_000_000, 86_400)]:
    print(seconds, (datetime(1970, 1, 1) + timedelta(seconds=seconds)).isoformat())
)"}));
    long long seconds = 0;
    for (std::string text; lines >> seconds >> text;) {
        Timestamp time;
        time.setPOSIXTime(seconds);
        ASSERT_EQ(time.getISO8601String(true, false), text);
        Timestamp parsed;
        ASSERT_TRUE(parsed.setISO8601String(text));
        ASSERT_EQ(parsed.getPOSIXTime(), seconds);
    }
    // Without output the loop would check nothing and pass. At the end of the stream seconds keeps
    // its last value, so 0 here means that no line was read.
    EXPECT_GT(seconds, 0);
}

TEST(Timestamp, ParsesOnlyItsOwnShapesOfText) {
    // Fractions are padded or cut to nine digits, never rounded: .25 becomes 250000000. In the
    // fourth case month 00, day 40, hour 25 and 61 for minutes and seconds are clamped one by one,
    // with no carry into the next field. Separators must be used throughout or not at all.
    const std::pair<const char*, const char*> cases[] = {
        {"2013-04-05T06:07:08.25", "2013-04-05 06:07:08.250000000"},
        {"20130405T060708.000000009", "2013-04-05 06:07:08.000000009"},
        {"20130405060708.", "2013-04-05 06:07:08.000000000"},
        {"20130040256161.9999999999", "2013-01-31 23:59:59.999999999"},
        {"2013-04-05 06:07:08", nullptr},
        {"2013-04-05T06:07:08Z", nullptr},
        {"2013-0405T060708", nullptr},
        {"2013-04-05T0607", nullptr},
        {"20130405060708.1.2", nullptr},
        {"2013040506070", nullptr},
    };
    for (const auto& [text, expected] : cases) {
        Timestamp time(1969, 1, 1, 0, 0, 0, 0);
        EXPECT_EQ(time.setISO8601String(text), expected != nullptr) << text;
        // A refused text must not leave a half-parsed time behind.
        EXPECT_EQ(time.getString(true), expected ? expected : "1969-01-01 00:00:00.000000000");
    }
}

TEST(Timestamp, GPSTimeFollowsTheLeapSeconds) {
    // The numbers are week, second of the week and count of 1024-week cycles. 1 January 2013 is a
    // Tuesday, so 2 * 86,400 + 16 leap seconds = 172,816. Around New Year 2017 one UTC step takes
    // GPS time from 16 to 18, as 17 was the leap second. In the last case 18 seconds complete the
    // week and the second cycle.
    const std::pair<Timestamp, std::array<unsigned int, 3>> cases[] = {
        {{1980, 1, 6, 0, 0, 0, 0}, {0, 0, 0}},
        {{1999, 8, 22, 0, 0, 0, 0}, {0, 13, 1}},
        {{2013, 1, 1, 0, 0, 0, 0}, {697, 172'816, 1}},
        {{2016, 12, 31, 23, 59, 59, 0}, {906, 16, 1}},
        {{2017, 1, 1, 0, 0, 0, 0}, {906, 18, 1}},
        {{2019, 4, 6, 23, 59, 42, 0}, {0, 0, 2}},
    };
    for (const auto& [utc, gps] : cases) {
        std::array<unsigned int, 3> found{};
        utc.getGPSTime(found[0], found[1], found[2], false, 0);
        EXPECT_EQ(found, gps);
        Timestamp time;
        time.setGPSTime(gps[0], gps[1], gps[2], false, 0);
        EXPECT_EQ(time.getString(), utc.getString());
    }
}

TEST(Timestamp, SurvivesExtremeFields) {
    Buffer wire;
    // The wire format can carry a month that no calendar has. It is read back unchanged and
    // clamped only for the conversion: December 1970 starts after 334 days.
    BufferSerializer(&wire).serializeAll(1970u, UINT_MAX, 1u, 0u, 0u, 0u, 0u);
    Timestamp time;
    ASSERT_TRUE(BufferDeserializer(&wire).deserialize(time));
    EXPECT_EQ(time.getMonth(), UINT_MAX);
    EXPECT_EQ(time.getPOSIXTime(), 334 * 86'400);
    time.setPOSIXTime(LLONG_MAX);
    // The year stops at the largest unsigned value instead of wrapping around.
    EXPECT_EQ(time.getString(), "4294967295-12-31 23:59:59");
    // The larger nanoseconds on the left must not outweigh the earlier year.
    EXPECT_LT(Timestamp(2012, 12, 31, 0, 0, 0, 9), Timestamp(2013, 1, 1, 0, 0, 0, 0));
}

TEST(UUID, TextAndStreamsTakeTheSameForms) {
    // Text after a complete UUID is ignored. A brace that was opened must be closed, and once
    // dashes are used all four are needed.
    const std::pair<const char*, bool> cases[] = {
        {"0123456789abcdef0123456789ABCDEF and more", true},
        {"{01234567-89AB-CDEF-0123-456789ABCDEF}", true},
        {"{0123456789abcdef0123456789abcdef}", true},
        {"{0123456789abcdef0123456789abcdef", false},
        {"01234567-89ab-cdef-0123456789abcdef0", false},
        {"0123456789abcdef0123456789abcde", false},
        {"", false},
    };
    for (const auto& [text, valid] : cases) {
        UUID parsed;
        UUID streamed;
        // The leading space checks that the stream operator skips whitespace first.
        std::istringstream stream(std::string(" ") + text);
        EXPECT_EQ(parsed.set(text), valid) << text;
        EXPECT_EQ(bool(stream >> streamed), valid) << text;
        EXPECT_EQ(parsed, streamed);
        EXPECT_TRUE(valid ? parsed.toString() == "01234567-89ab-cdef-0123-456789abcdef"
                          : parsed.isNil());
    }
}

TEST(UUID, GeneratedOnesEqualPythons) {
    UUID space;
    space.setRandom();
    UUID named;
    named.generate(space, "caméra 7");
    // The raw string hands the escape to Python as written, so the script stays ASCII; uuid5()
    // then encodes the name as UTF-8. The leading 4 is the version that setRandom() has to set.
    const char* script = R"(
import sys, uuid
space = uuid.UUID(sys.argv[1])
print(space.version, uuid.uuid5(space, "cam\u00e9ra 7"), end="")
)";
    EXPECT_EQ(test::run({test::python(), "-c", script, space.toString()}), "4 " + named.toString());
}

TEST(Rectangle, HasHalfOpenEdges) {
    const Rectangle box(0, 0, Size(10, 5));
    EXPECT_TRUE(box.contains(Point(9, 4)));
    // Coordinates are cut towards zero here, to 0 and 4. Rounding 4.9 to 5 would put the point
    // outside.
    EXPECT_TRUE(box.contains(Point(-0.5, 4.9)));
    EXPECT_TRUE(box.contains(box));
    EXPECT_FALSE(box.contains(Point(10, 4)));
    EXPECT_FALSE(box.contains(Point<double>(NAN, 1e300)));
    const Rectangle touching(10, 0, Size(5, 7));
    // Sharing only an edge is no overlap, and the result is the default rectangle, not one of zero
    // width at x = 10.
    EXPECT_EQ(box.intersection(touching), Rectangle());
    // A width of -1U counts as empty and not as a very wide rectangle.
    EXPECT_EQ(box.intersection({6, 3, Size(-1U, 1)}), Rectangle());
    EXPECT_EQ(box.union_(touching), Rectangle(0, 0, Size(15, 7)));
    // 5 + INT_MAX doesn't fit an int, so the far edge has to be computed without overflowing.
    EXPECT_EQ(box.intersection({5, 3, Size(INT_MAX, 10)}), Rectangle(5, 3, Size(5, 2)));
    // Starts with one element to show that the list is replaced and not extended. The corners lie
    // on the outer edges: 1 + 3 = 4 and 2 + 4 = 6.
    std::list<Point<int>> corners(1);
    Rectangle(1, 2, Size(3, 4)).getCorners(corners);
    EXPECT_EQ(corners, (std::list<Point<int>>{{1, 6}, {4, 6}, {4, 2}, {1, 2}}));
}

TEST(Rectangle, GrowsAndShrinks) {
    Rectangle box(0, 0, Size(5, 10));
    // A width of 5 can't lose 3 on both sides, so it collapses to 0 at the middle, x = 2, while
    // the height shrinks normally from 10 to 4.
    EXPECT_FALSE(box.shrink(3));
    EXPECT_EQ(box, Rectangle(2, 3, Size(0, 4)));
    // The box has no area, so it is replaced by the one cell of the point. Unlike contains(),
    // include() rounds: 2.6 becomes 3.
    box.include(Point(2.6, 3.4));
    EXPECT_EQ(box, Rectangle(3, 3, Size(1, 1)));
    // Rounds to 12 and -3, which gives 11 by 7 from (3, -3); growing by 1 on each side then makes
    // 13 by 9 from (2, -4).
    box.include(Point(12.3, -2.5));
    box.grow(1);
    EXPECT_EQ(box, Rectangle(2, -4, Size(13, 9)));
    box = {};
    box.include(Point(-3, -1));
    EXPECT_TRUE(box.contains(Point(-3, -1)));
}

TEST(Point, NormalizesUnlessZero) {
    Point<double> vector(0, 3, 4);
    EXPECT_TRUE(vector.normalize());
    // The length is 5, so scaling the unit vector by 5 must restore the original.
    EXPECT_EQ(vector * 5, Point(0., 3., 4.));
    // A zero vector has no direction, so it is reported instead of divided by its length.
    EXPECT_FALSE(Point<double>().normalize());
}

}  // namespace
}  // namespace quarnel
