/*
 * Runs the ODBC data source, its statements and its result sets against real databases, and
 * compares what they store and read with what the test database's shell prints. The fixture opens
 * a database and connects to it; the parametrized tests then run once for each DBMS in their
 * suite. Values go from a statement's parameter rows through `execute` into a table and come back
 * through typed getters as numbers, text, times or geometry. A result occupies its connection
 * until it is given up, so the results of inserts are destroyed at once.
 */
#include <gtest/gtest.h>
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <future>
#include <memory>
#include <sstream>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/gis/GeometryCollection.h"
#include "quarnel/gis/LineString.h"
#include "quarnel/gis/MultiLineString.h"
#include "quarnel/gis/MultiPoint.h"
#include "quarnel/gis/MultiPolygon.h"
#include "quarnel/gis/Point.h"
#include "quarnel/gis/Polygon.h"
#include "quarnel/strell/odbc/ODBCStatement.h"
#include "quarnel/strell/query/DateTimeQueryConstraint.h"
#include "quarnel/strell/query/NumericQueryConstraint.h"
#include "quarnel/strell/query/QueryStatement.h"
#include "quarnel/strell/query/StringQueryConstraint.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestDatabase.h"

namespace quarnel::test {

namespace {

using namespace strell;
using Rows = std::unique_ptr<ResultSet>;
using Statement = ODBCStatement;

// Gives each test its own database and a first connection. `source` refers to the data source
// inside `database`, so `database` has to be declared before it. The constructor's body runs after
// all fields are set, which lets `connect` overwrite the 0 in `connection`.
class Odbc : public testing::TestWithParam<Dbms> {
protected:
    Odbc() { source.connect(connection); }

    // Null means that the statement failed, and `error` then tells why. The caller owns the result
    // and frees the connection by destroying it.
    Rows select(const std::string& sql) { return Rows(source.execute(error, connection, sql)); }
    bool isSQLite() const { return GetParam() == Dbms::SQLite; }

    TestDatabase database{GetParam()};
    ODBCDataSource& source = database.dataSource();
    unsigned int connection = 0;
    DataSource::ErrorEnum error{};
};

INSTANTIATE_TEST_SUITE_P(, Odbc, testing::Values(Dbms::SQLite, Dbms::PostgreSQL));

/// For what the wide-text driver does in another way.
using OdbcText = Odbc;
// The alias names the same class, but googletest keeps suites apart by the name written in TEST_P.
// Tests under this name therefore run with a third driver, and those under `Odbc` do not.
INSTANTIATE_TEST_SUITE_P(, OdbcText,
                         testing::Values(Dbms::SQLite, Dbms::PostgreSQL, Dbms::PostgreSQLUnicode));

TEST_P(Odbc, AnEndlessQueryCanBeInterrupted) {
    // The recursive part yields the same row again and again, so the count never finishes. The
    // query runs on another thread because `execute` does not return until it is interrupted.
    auto endless = std::async(std::launch::async, [&] {
        return Rows(source.execute(error, connection,
                                   "SELECT count(*) FROM (WITH RECURSIVE c(n) AS (SELECT 1 UNION "
                                   "ALL SELECT n FROM c) SELECT n FROM c) AS t WHERE n > ?",
                                   {0LL}));
    });
    // The interrupt is repeated every 50 milliseconds, since the first may come before the
    // statement is running and then have nothing to stop.
    while (endless.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready) {
        source.interrupt(connection);
    }
    EXPECT_FALSE(endless.get());
    // The interrupted connection must remain usable.
    EXPECT_TRUE(select("SELECT 1"));
}

TEST_P(Odbc, AResultKeepsItsConnectionAndScrolls) {
    EXPECT_EQ(source.getDBMSType(), isSQLite() ? DataSource::SQLITE : DataSource::POSTGRESQL);
    database.shell("CREATE TABLE t (n INTEGER); INSERT INTO t VALUES (10), (20), (30);");
    Rows rows = select("SELECT n FROM t ORDER BY n");
    ASSERT_TRUE(rows);
    EXPECT_EQ(rows->getNumberOfRows(), 3u);
    int n = 0;
    // A new result already stands on its first row, so it can be read without a fetch.
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 10);
    // Row indexes count from 0: index 2 is the row with 30, and one step back gives 20 at index 1.
    ASSERT_TRUE(rows->fetchAbsolute(2));
    ASSERT_TRUE(rows->fetchPrevious());
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 20);
    EXPECT_EQ(rows->getRowIndex(), 1u);
    ASSERT_TRUE(rows->fetchRelative(-1));
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 10);
    ASSERT_TRUE(rows->fetchLast());
    EXPECT_EQ(rows->getRowIndex(), 2);
    // A fetch beyond the last row fails but still moves the cursor past the end. The step back
    // therefore lands on 30 and not on 20.
    EXPECT_FALSE(rows->fetchNext());
    ASSERT_TRUE(rows->fetchPrevious());
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 30);
    // The result has one column, so index 1 is out of range.
    EXPECT_FALSE(rows->getInt(1, n));

    // The open result still occupies the connection, so neither a second query nor a disconnect is
    // accepted.
    EXPECT_FALSE(select("SELECT 1"));
    EXPECT_EQ(error, DataSource::CONNECTION_BUSY);
    EXPECT_FALSE(source.disconnect(connection));
    // `moreResults` takes over the result, so the pointer is released first and not deleted here.
    // As there is no further result it returns null, and the connection is free for the queries
    // below.
    auto* last = static_cast<ODBCResultSet*>(rows.release());
    EXPECT_EQ(source.moreResults(error, last), nullptr);

    EXPECT_FALSE(select("SELECT n FROM missing"));
    EXPECT_EQ(error, isSQLite() ? DataSource::UNKNOWN_ERROR : DataSource::STATEMENT_ERROR);
    // A query without rows is a success: it returns an empty result, not null.
    EXPECT_TRUE(select("SELECT n FROM t WHERE n = 0")->isEmpty());
    EXPECT_TRUE(source.disconnect(connection));
}

TEST_P(Odbc, AnErrorWithoutARowNamesNoneInTheLog) {
    // The strings are freed at once and leave their bytes in the heap, so that a row number read
    // from memory nobody has set would not happen to be 0.
    std::vector<std::string>(200, std::string(600, 'b'));  // unixODBC may take a number from there.
    std::ostringstream log;
    Logger::setStream(&log);
    EXPECT_FALSE(select("SELECT n FROM missing"));
    // The logger is taken off the local stream before the checks, because the stream ends with the
    // test.
    Logger::setStream(nullptr);
    EXPECT_NE(log.str().find("SQL: \"SELECT n FROM missing\""), std::string::npos);
    EXPECT_EQ(log.str().find("Row Index"), std::string::npos) << log.str();
}

TEST_P(Odbc, RowArraysAndNullsReachTheDatabase) {
    database.shell("CREATE TABLE t (n BIGINT, s VARCHAR(20), d DOUBLE PRECISION, w TIMESTAMP);");
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?, ?, ?, ?)",
                                  {Statement::TYPE_BIGINT, Statement::TYPE_VARCHAR,
                                   Statement::TYPE_DOUBLE, Statement::TYPE_TIMESTAMP},
                                  3));
    const Timestamp time(2013, 3, 5, 7, 8, 9, 0);
    ASSERT_TRUE(insert.prepare());
    ASSERT_TRUE(insert.setBigInt(0, 0, 1LL << 40));
    ASSERT_TRUE(insert.setString(0, 1, "it's"));
    ASSERT_TRUE(insert.setTimestamp(0, 3, time));
    // Row 1 is skipped and gets no values at all. It still counts, as it lies below the highest
    // row in use, and is stored with nulls in all four columns.
    ASSERT_TRUE(insert.setBigInt(2, 0, -3));
    ASSERT_TRUE(insert.setString(2, 1, "z"));
    ASSERT_TRUE(insert.setDouble(2, 2, 1.5));
    // Three refusals: an int for a column declared as BIGINT, row 3 of an array with rows 0 to 2,
    // and a text of 4001 characters where a row array holds at most 4000.
    EXPECT_FALSE(insert.setInt(0, 0, 1));
    EXPECT_FALSE(insert.setBigInt(3, 0, 1));
    EXPECT_FALSE(insert.setString(1, 1, std::string(4001, 'x')));

    std::vector<ODBCDataSource::RowStatusEnum> statuses;
    ASSERT_TRUE(Rows(source.execute(error, statuses, insert)));
    EXPECT_EQ(statuses, std::vector(3, ODBCDataSource::ROW_SUCCEEDED));
    // 1099511627776 is 1 << 40. Nulls print as nothing, so the skipped row appears as two bare
    // separators.
    EXPECT_EQ(database.shell("SELECT n, s, d FROM t"), "1099511627776|it's|\n||\n-3|z|1.5");

    const Rows rows(source.execute(error, connection, "SELECT w, d FROM t WHERE w = ?", {time}));
    Timestamp read;
    double number = 1;
    bool isNull = false;
    ASSERT_TRUE(rows);
    ASSERT_TRUE(rows->getTimestamp(0, read));
    ASSERT_TRUE(rows->getDouble(number, isNull, 1));
    EXPECT_EQ(read, time);
    EXPECT_TRUE(isNull);
    // The number started as 1, so this shows that a null resets it to 0 and does not leave the old
    // value.
    EXPECT_EQ(number, 0);
}

TEST_P(OdbcText, LongValuesComeBackWhole) {
    // SQLite lets a value outgrow its column, and so the bound buffer.
    database.shell(isSQLite() ? "CREATE TABLE t (s VARCHAR(8), b BLOB, w TEXT, u CHAR(36));"
                              : "CREATE TABLE t (s TEXT, b BYTEA, w TEXT, u UUID);");
    const Bytes bytes = randomBytes(10'000, 1);
    // 5'000 bytes give 10'000 hex digits, which is the length expected of the text below.
    const std::string text = toHex(randomBytes(5'000, 2));
    const std::wstring wide = L"\u00e9t\u00e9 \u20ac";
    UUID uuid;
    uuid.setRandom();
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?, ?, ?, ?)",
                                  {Statement::TYPE_VARCHAR, Statement::TYPE_VARBINARY,
                                   Statement::TYPE_WVARCHAR, Statement::TYPE_GUID},
                                  1, connection));
    ASSERT_TRUE(insert.setString(0, 0, text));
    ASSERT_TRUE(insert.setBinary(0, 1, bytes));
    ASSERT_TRUE(insert.setWString(0, 2, wide));
    ASSERT_TRUE(insert.setUUID(0, 3, uuid));
    ASSERT_TRUE(Rows(source.execute(error, insert)));
    EXPECT_EQ(database.shell("SELECT length(s), length(b), w, u FROM t"),
              "10000|10000|\u00e9t\u00e9 \u20ac|" + uuid.toString());

    const Rows rows = select("SELECT s, b, w, u FROM t");
    std::string readText;
    Bytes readBytes;
    std::wstring readWide;
    UUID readUuid;
    bool isNull = false;
    ASSERT_TRUE(rows->getString(0, readText));
    // The column is read twice on purpose. ODBC's SQLGetData hands out a column's data once, so a
    // second call to the getter must not come back empty or short.
    EXPECT_TRUE(rows->getString(0, readText));
    EXPECT_EQ(readText, text);
    EXPECT_TRUE(rows->getBinary(readBytes, isNull, 1));
    EXPECT_EQ(readBytes, bytes);
    EXPECT_TRUE(rows->getWString(readWide, isNull, 2));
    EXPECT_EQ(readWide, wide);
    EXPECT_TRUE(rows->getUUID(readUuid, isNull, 3));
    EXPECT_EQ(readUuid, uuid);
}

TEST_P(Odbc, SmallTypesMeetTheirGetters) {
    database.shell(
        "CREATE TABLE t (b BOOLEAN, h SMALLINT, i INTEGER, r REAL, d DATE, w TIMESTAMP, c "
        "CHAR(1));");
    Statement insert(source);
    // The date and the letter are written into the SQL, so five parameters serve seven columns,
    // and parameter 4 fills column 5.
    ASSERT_TRUE(
        insert.initialize("INSERT INTO t VALUES (?, ?, ?, ?, '2013-03-05', ?, 'x')",
                          {Statement::TYPE_BIT, Statement::TYPE_SMALLINT, Statement::TYPE_INTEGER,
                           Statement::TYPE_REAL, Statement::TYPE_TIMESTAMP},
                          1));
    ASSERT_TRUE(insert.setBool(0, 0, true));
    ASSERT_TRUE(insert.setShort(0, 1, -300));
    ASSERT_TRUE(insert.setInt(0, 2, INT_MIN));
    ASSERT_TRUE(insert.setDouble(0, 3, 1.5));
    ASSERT_TRUE(insert.setTimestamp(0, 4, "2013-03-05T07:08:09.250"));
    ASSERT_TRUE(Rows(source.execute(error, insert)));
    // Clearing turns all parameters into nulls. Only the flag is set again, so the second row is
    // null in h, i, r and w.
    insert.clearParameterValues();
    ASSERT_TRUE(insert.setBool(0, 0, false));
    ASSERT_TRUE(Rows(source.execute(error, insert)));

    // The descending order puts the row with true first.
    const Rows rows = select("SELECT b, h, i, r, d, w, c FROM t ORDER BY b DESC");
    bool flag = false;
    short small = 0;
    long number = 0;
    long long big = 0;
    double real = 0;
    Timestamp time;
    char letter = 0;
    EXPECT_TRUE(rows->getBool(0, flag));
    EXPECT_TRUE(flag);
    EXPECT_TRUE(rows->getShort(1, small));
    EXPECT_EQ(small, -300);
    EXPECT_TRUE(rows->getLong(2, number));
    EXPECT_EQ(number, INT_MIN);
    // The getter must fit the column: an INTEGER can be read as long, but not as a 64-bit BIGINT.
    EXPECT_FALSE(rows->getBigInt(2, big));
    EXPECT_TRUE(rows->getDouble(3, real));
    EXPECT_EQ(real, 1.5);
    EXPECT_TRUE(rows->getTimestamp(4, time));
    // A DATE read as a timestamp means midnight of that day.
    EXPECT_EQ(time, Timestamp(2013, 3, 5, 0, 0, 0, 0));
    EXPECT_TRUE(rows->getTimestamp(5, time));
    // The fraction is kept in nanoseconds, so .250 becomes 250'000'000.
    EXPECT_EQ(time, Timestamp(2013, 3, 5, 7, 8, 9, 250'000'000));
    EXPECT_TRUE(rows->getChar(6, letter));
    EXPECT_EQ(letter, 'x');

    ASSERT_TRUE(rows->fetchNext());
    bool isNull = false;
    EXPECT_TRUE(rows->getBool(0, flag));
    EXPECT_FALSE(flag);
    // For a null the getter with a flag succeeds and sets the flag, even though the column is a
    // TIMESTAMP. The getter without a flag, two lines on, has no way to tell a null from a value,
    // so it returns false and sets the number to 0.
    EXPECT_TRUE(rows->getBigInt(big, isNull, 5));
    EXPECT_TRUE(isNull);
    EXPECT_FALSE(rows->getLong(2, number));
    EXPECT_EQ(number, 0);
}

TEST_P(OdbcText, APreparedStatementTakesValuesOfAnyLengthInTurn) {
    database.shell(isSQLite() ? "CREATE TABLE t (n INTEGER, w TEXT, b VARBINARY(8));"
                              : "CREATE TABLE t (n INTEGER, w TEXT, b BYTEA);");
    Statement insert(source);
    ASSERT_TRUE(insert.initialize(
        "INSERT INTO t VALUES (?, ?, ?)",
        {Statement::TYPE_INTEGER, Statement::TYPE_WVARCHAR, Statement::TYPE_VARBINARY}, 1));
    ASSERT_TRUE(insert.prepare());
    // Repeats five characters: an accented letter, an emoji outside the 16-bit range, a backslash,
    // a carriage return and a line feed. These are the ones that conversion or escaping is most
    // likely to change.
    const auto textOf = [](int length) {
        std::wstring text;
        while (std::ssize(text) < length) text += L"\u00e9\U0001F69A\\\r\n"[text.size() % 5];
        return text;
    };
    // The lengths go up and down, so a buffer left from a longer value would show in the next one.
    // 4000 and 4001 lie on both sides of the limit for row arrays, which does not apply here
    // because the statement has one row.
    const std::vector<int> lengths = {5, 70'000, 0, 4000, 4001, 9};
    for (int n = 0; const int length : lengths) {
        ASSERT_TRUE(insert.setInt(0, 0, n++));
        ASSERT_TRUE(insert.setWString(0, 1, textOf(length)));
        ASSERT_TRUE(insert.setBinary(0, 2, randomBytes(length, 1)));
        ASSERT_TRUE(Rows(source.execute(error, insert))) << length;
    }
    EXPECT_EQ(database.shell("SELECT length(w), length(b) FROM t ORDER BY n"),
              "5|5\n70000|70000\n0|0\n4000|4000\n4001|4001\n9|9");
    // The text has three characters with a zero in the middle. It is refused as a whole, not
    // stored as "a".
    EXPECT_FALSE(insert.setWString(0, 1, std::wstring(L"a\0b", 3))) << "it would be cut";

    const Rows rows = select("SELECT w, b FROM t ORDER BY n");
    for (const int length : lengths) {
        std::wstring text;
        Bytes bytes;
        bool isNull = true;
        EXPECT_TRUE(rows->getWString(text, isNull, 0));
        // For length 0 this matters: an empty text has to come back as empty and not as null.
        EXPECT_FALSE(isNull);
        EXPECT_TRUE(text == textOf(length)) << length << ' ' << text.size();
        EXPECT_TRUE(rows->getBinary(bytes, isNull, 1));
        EXPECT_FALSE(isNull);
        EXPECT_TRUE(bytes == randomBytes(length, 1)) << length << ' ' << bytes.size();
        // The return value is ignored because the fetch after the last length fails.
        rows->fetchNext();
    }
}

TEST_P(OdbcText, ARowArrayCountsWideTextInCharacters) {
    database.shell("CREATE TABLE t (w TEXT);");
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?)", {Statement::TYPE_WVARCHAR}, 2));
    EXPECT_FALSE(insert.setWString(0, 0, std::wstring(4001, L'a')));
    // Each of the 4000 euro signs takes three bytes in UTF-8, 12'000 in all. The limit counts
    // characters, so the text is accepted, while 4001 plain letters are not.
    ASSERT_TRUE(insert.setWString(0, 0, std::wstring(4000, L'\u20ac')));
    ASSERT_TRUE(insert.setWString(1, 0, L"\u00e9"));
    ASSERT_TRUE(Rows(source.execute(error, insert)));
    EXPECT_EQ(database.shell("SELECT length(w) FROM t ORDER BY 1"), "1\n4000");
}

TEST_P(OdbcText, TextLongerThanItsDescriptionIsNotCut) {
    // The euro sign makes the text 10'001 characters but 10'003 bytes long, so a buffer measured
    // in characters would be too short. The second column shows the same in small: VARCHAR(2)
    // holds two characters, which are six bytes.
    const std::string text = toHex(randomBytes(5'000, 2)) + "\u20ac";
    const Rows rows =
        select("SELECT CAST('" + text + "' AS VARCHAR), CAST('\u20ac\u20ac' AS VARCHAR(2))");
    std::string read;
    ASSERT_TRUE(rows);
    EXPECT_TRUE(rows->getString(0, read));
    EXPECT_TRUE(read == text) << read.size();
    EXPECT_TRUE(rows->getString(1, read));
    EXPECT_EQ(read, "\u20ac\u20ac");
}

TEST_P(Odbc, ARowThatFailsEndsItsArray) {
    database.shell("CREATE TABLE t (n INTEGER PRIMARY KEY);");
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?)", {Statement::TYPE_INTEGER}, 1));
    // The statement was set up for one row and is enlarged before any value is set.
    ASSERT_TRUE(insert.changeMaximumNumberOfRows(3));
    ASSERT_TRUE(insert.setInt(0, 0, 1));
    // Row 1 repeats the key of row 0 and fails. Row 2 would be valid but is never run, while row 0
    // stays stored.
    ASSERT_TRUE(insert.setInt(1, 0, 1));
    ASSERT_TRUE(insert.setInt(2, 0, 2));
    std::vector<ODBCDataSource::RowStatusEnum> statuses;
    EXPECT_FALSE(source.execute(error, statuses, insert));
    EXPECT_EQ(database.shell("SELECT n FROM t"), "1");
    using Source = ODBCDataSource;
    // With SQLite the driver does not tell which row failed, so all three are marked as having no
    // diagnostics.
    EXPECT_EQ(statuses, isSQLite() ? std::vector(3, Source::ROW_DIAGNOSTICS_UNAVAILABLE)
                                   : std::vector({Source::ROW_SUCCEEDED, Source::ROW_FAILED,
                                                  Source::ROW_UNUSED}));

    insert.clearParameterValues();
    ASSERT_TRUE(insert.setInt(0, 0, 7));
    ASSERT_TRUE(Rows(source.execute(error, statuses, insert)));
    // The array still has room for three rows, but one has a value after the clearing. One row is
    // run and one status comes back, replacing the three from before.
    EXPECT_EQ(statuses, std::vector{ODBCDataSource::ROW_SUCCEEDED});
    EXPECT_EQ(database.shell("SELECT n FROM t WHERE n > 2"), "7");
}

/// Reads a geometry from the text of column 0 and from the bytes of column 1, in each way.
template <class Class>
void expectGeometry(const ResultSet& row,
                    bool (ResultSet::*fromText)(Class&, bool&, unsigned int) const,
                    bool (ResultSet::*fromBytes)(Class&, bool&, unsigned int) const) {
    // The same value is read in four ways: by the typed getters from text and from bytes, and by
    // the two factories that choose the class themselves. Exported again, each must give the
    // stored bytes.
    Class ofText, ofBytes;
    bool isNull = true;
    ASSERT_TRUE((row.*fromText)(ofText, isNull, 0));
    EXPECT_TRUE((row.*fromBytes)(ofBytes, isNull, 1));
    // The factories hand over ownership of the new geometry, so it is put into smart pointers.
    const std::unique_ptr<gis::Geometry> madeOfText(row.createGeometryFromWKT(isNull, 0));
    const std::unique_ptr<gis::Geometry> madeOfBytes(row.createGeometryFromWKB(isNull, 1));
    Bytes stored, exported;
    ASSERT_TRUE(row.getBinary(stored, isNull, 1));
    for (const Class* geometry : {&ofText, &ofBytes, dynamic_cast<Class*>(madeOfText.get()),
                                  dynamic_cast<Class*>(madeOfBytes.get())}) {
        // The cast gives null if a factory made another class than expected. The assertion then
        // leaves this helper, but not the test that called it.
        ASSERT_TRUE(geometry);
        ASSERT_TRUE(geometry->exportToWKB(exported, MemoryUtilities::ENDIAN_LITTLE));
        EXPECT_EQ(toHex(exported), toHex(stored));
    }
}

TEST_P(Odbc, TextAndBytesBecomeGeometry) {
    // The bytes are put together from two coordinates, 1 and 2, so text and bytes of a pair can be
    // checked against each other by eye. The multi forms wrap the single ones.
    const std::string one = "000000000000F03F", two = "0000000000000040";
    const std::string point = "0101000000" + one + two;
    const std::string line = "010200000002000000" + one + two + two + one;
    const std::string polygon =
        "01030000000100000004000000" + one + one + two + one + two + two + one + one;
    const std::pair<std::string, std::string> kForms[] = {
        {"POINT (1 2)", point},
        {"LINESTRING (1 2, 2 1)", line},
        {"POLYGON ((1 1, 2 1, 2 2, 1 1))", polygon},
        {"MULTIPOINT ((1 2))", "010400000001000000" + point},
        {"MULTILINESTRING ((1 2, 2 1))", "010500000001000000" + line},
        {"MULTIPOLYGON (((1 1, 2 1, 2 2, 1 1)))", "010600000001000000" + polygon},
        {"GEOMETRYCOLLECTION (POINT (1 2))", "010700000001000000" + point},
        {"POINT Z (1 2 1)", "01E9030000" + one + two + one},
        {"POINT (", "0101000000"}};
    std::string sql =
        isSQLite() ? "CREATE TABLE t (a TEXT, b BLOB);" : "CREATE TABLE t (a TEXT, b BYTEA);";
    for (const auto& [text, hex] : kForms) {
        // SQLite writes a byte literal as x'...', PostgreSQL as '\x...'.
        sql += "INSERT INTO t VALUES ('" + text + (isSQLite() ? "', x'" : "', '\\x") + hex + "');";
    }
    database.shell(sql + "INSERT INTO t VALUES (NULL, NULL);");

    const Rows rows = select("SELECT a, b FROM t");
    // Checks the current row and moves on by one, so the calls below must follow the order of
    // `kForms`. The eighth call reads the point with a Z value through the plain point getters.
    const auto expectNext = [&](auto fromText, auto fromBytes) {
        expectGeometry(*rows, fromText, fromBytes);
        rows->fetchNext();
    };
    expectNext(&ResultSet::getPointFromWKT, &ResultSet::getPointFromWKB);
    expectNext(&ResultSet::getLineStringFromWKT, &ResultSet::getLineStringFromWKB);
    expectNext(&ResultSet::getPolygonFromWKT, &ResultSet::getPolygonFromWKB);
    expectNext(&ResultSet::getMultiPointFromWKT, &ResultSet::getMultiPointFromWKB);
    expectNext(&ResultSet::getMultiLineStringFromWKT, &ResultSet::getMultiLineStringFromWKB);
    expectNext(&ResultSet::getMultiPolygonFromWKT, &ResultSet::getMultiPolygonFromWKB);
    expectNext(&ResultSet::getGeometryCollectionFromWKT, &ResultSet::getGeometryCollectionFromWKB);
    expectNext(&ResultSet::getPointFromWKT, &ResultSet::getPointFromWKB);

    bool isNull = false;
    gis::Point none;
    // This is the row with the cut-off point, which neither factory may turn into a geometry.
    ASSERT_FALSE(rows->createGeometryFromWKT(isNull, 0));
    EXPECT_FALSE(rows->createGeometryFromWKB(isNull, 1));
    ASSERT_TRUE(rows->fetchNext());
    // In the row of nulls the getter succeeds and reports the null through the flag.
    EXPECT_TRUE(rows->getPointFromWKB(none, isNull, 1));
    EXPECT_TRUE(isNull);
}

TEST_P(Odbc, TheCursorLibraryScrolls) {
    database.shell(
        "CREATE TABLE t (n INTEGER, s VARCHAR(9)); INSERT INTO t VALUES (10, 'a'), (20, 'b');");
    // The cursor library has to be chosen before the source is initialized, so the fixture's
    // source is reset first and connected anew. Once it is in use, the choice can no longer be
    // changed.
    source.reset();
    ASSERT_TRUE(source.setUseCursorsLibrary(true));
    ASSERT_TRUE(source.initialize(database.connectionString(), true));
    ASSERT_TRUE(source.connect(connection));
    EXPECT_FALSE(source.setUseCursorsLibrary(false));
    const Rows rows = select("SELECT n, s FROM t ORDER BY n");
    int n = 0;
    std::string s;
    ASSERT_TRUE(rows);
    ASSERT_TRUE(rows->fetchLast());
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 20);
    ASSERT_TRUE(rows->fetchFirst());
    EXPECT_TRUE(rows->getInt(0, n));
    EXPECT_EQ(n, 10);
    EXPECT_TRUE(rows->getString(1, s));
    EXPECT_EQ(s, "a");
}

TEST_P(Odbc, ABuiltQueryFindsWhatHandWrittenSqlDoes) {
    database.shell(
        "CREATE TABLE t (n INTEGER, s TEXT, w TIMESTAMP); INSERT INTO t VALUES "
        "(1, 'o''clock', '2013-03-05 07:00:00'), (2, 'plain', '2013-03-05 08:00:00'),"
        "(3, 'plain', '2013-03-05 09:00:00'), (4, 'o''clock', '2013-03-05 23:00:00');");
    StringQueryConstraint quote("s");
    // The fragment contains a quote, which has to be escaped in the SQL. It need not be the whole
    // value: it is found inside "o'clock".
    quote.setString("'cl", false);
    NumericQueryConstraint number("t.n");
    number.setLowerBound(2.5, false);
    DateTimeQueryConstraint period("w");
    period.setFormat(DateTimeQueryConstraint::ODBC_FORMAT);
    period.setLowerBound({2013, 3, 5, 7, 0, 0, 0}, true);
    period.setUpperBound({2013, 3, 5, 12, 0, 0, 0}, false);
    QueryConstraintGroup either(QueryConstraintGroup::OR_GROUP), all;
    either.addConstraint(&quote);
    either.addConstraint(&number);
    all.addConstraint(&period);
    // The period must hold together with at least one of the other two. Row 4 is too late, and row
    // 2 is neither "o'clock" nor above 2.5. Row 1 remains through its text, its time being exactly
    // the included lower bound, and row 3 through its number.
    all.addConstraintGroup(&either);
    QueryStatement statement;
    statement.addTableName("t");
    statement.addDataColumn("n", QueryResult::DATA_TYPE_INT);
    statement.addDataColumn("s", QueryResult::DATA_TYPE_STRING);
    statement.setConstraintGroup(&all);
    std::string sql;
    ASSERT_TRUE(statement.getSQL(sql));

    const Rows rows = select(sql);
    ASSERT_TRUE(rows);
    std::string found;
    // The result already stands on its first row, so the row is read before the first fetch.
    do {
        Buffer data;
        std::list<QueryResult::ColumnDescriptorStruct> columns = {
            {"n", QueryResult::DATA_TYPE_INT}, {"s", QueryResult::DATA_TYPE_STRING}};
        ASSERT_TRUE(QueryResult(&data).readResultSet(columns, rows.get(), 0));
        int n = 0;
        std::string s;
        ASSERT_TRUE(BufferDeserializer(&data).deserializeAll(n, s));
        // `readResultSet` also fills in the size of each column. A string takes four bytes more
        // than its characters, so "plain" gives 9.
        EXPECT_EQ(columns.back().size, 4 + s.size());
        found += std::to_string(n) + '|' + s + '\n';
    } while (rows->fetchNext());
    EXPECT_EQ(found, database.shell("SELECT n, s FROM t WHERE w < '2013-03-05 12:00:00' AND "
                                    "(s = 'o''clock' OR n >= 3)") +
                         '\n');
}

using OdbcServer = Odbc;
INSTANTIATE_TEST_SUITE_P(, OdbcServer, testing::Values(Dbms::PostgreSQL));

TEST_P(OdbcServer, IsReachedByItsDataSourceNameAndNeverLogsThePassword) {
    std::string settings = "[archives]\n" + database.connectionString() + '\n';
    // Replaces the six letters of "Server" and leaves the equals sign, because the file uses
    // another key than the connection string. The semicolons then become line ends, which gives
    // one setting per line.
    settings.replace(settings.find("Server="), 6, "Servername");
    std::ranges::replace(settings, ';', '\n');
    // Cuts the setting that starts with `key` out of the text and returns its value: for "Uid="
    // and a line "Uid=anna" that is "anna". The line break added at the end of `settings` makes
    // sure that the last entry has an end, too.
    const auto takeOut = [&](const std::string& key) {
        const std::size_t start = settings.find(key), end = settings.find('\n', start);
        const std::string value = settings.substr(start, end - start).substr(key.size());
        settings.erase(start, end - start);
        return value;
    };
    const std::string user = takeOut("Uid="), password = takeOut("Pwd=");
    const TemporaryDirectory folder;
    writeText(folder / "odbc.ini", settings);
    // unixODBC reads its data sources from the file named by this variable. The checks that follow
    // do not end the test when they fail, so the variable is removed again at the end.
    setenv("ODBCINI", (folder / "odbc.ini").c_str(), 1);

    ODBCDataSource named;
    std::ostringstream log;
    Logger::setStream(&log);
    EXPECT_FALSE(named.initialize("archives", user, "wrong-secret"));
    Logger::setStream(nullptr);
    // The log must name the data source and the user, which proves that the failure was logged at
    // all. Without this, the search for the password would also pass on an empty log.
    EXPECT_NE(log.str().find("Unable to connect (DSN: archives, Username: " + user + ')'),
              std::string::npos);
    EXPECT_EQ(log.str().find("wrong-secret"), std::string::npos);

    EXPECT_TRUE(named.initialize("archives", user, password));
    database.dropConnections();  // A pool must not hand out the one that `initialize` tried.
    unsigned int number = 0;
    std::string name;
    EXPECT_TRUE(named.connect(number));
    EXPECT_TRUE(Rows(named.execute(number, "SELECT * FROM Archive")));
    EXPECT_TRUE(named.getInformation(number, ODBCDataSource::DBMS_NAME, name));
    EXPECT_EQ(name, "PostgreSQL");
    unsetenv("ODBCINI");
}

TEST_P(OdbcServer, GivesSeveralResultsOfOneText) {
    // The pointer stays plain because `moreResults` takes the result over: it moves on to the
    // second one, and gives the result up when there are no more.
    ODBCResultSet* rows = source.execute(error, connection, "SELECT 1; SELECT 'a', 2",
                                         ODBCDataSource::FORWARD_ONLY, ODBCDataSource::READ_ONLY);
    int n = 0;
    ASSERT_TRUE(rows);
    ASSERT_TRUE(source.moreResults(error, rows));
    EXPECT_TRUE(rows->getInt(1, n));
    EXPECT_EQ(n, 2);
    EXPECT_FALSE(source.moreResults(error, rows));
    EXPECT_TRUE(select("SELECT 1")) << "the connection is free again";
}

TEST(OdbcErrors, AreClassifiedByTheirState) {
    const auto classify = ODBCDataSource::identifyErrorType;
    EXPECT_EQ(classify("08S01", ""), DataSource::CONNECTION_FAILURE);
    EXPECT_EQ(classify("23505", ""), DataSource::STATEMENT_ERROR);
    // The state 42000 alone says too little, as the last case with it shows, so the message
    // decides whether the storage is full.
    EXPECT_EQ(classify("42000", "The filegroup is full."), DataSource::STORAGE_FULL);
    EXPECT_EQ(classify("HY000", "database or disk is full (13)"), DataSource::STORAGE_FULL);
    EXPECT_EQ(classify("42000", "syntax"), DataSource::UNKNOWN_ERROR);
    EXPECT_EQ(classify("40001", ""), DataSource::SERIALIZATION_FAILURE);
}

}  // namespace

}  // namespace quarnel::test
