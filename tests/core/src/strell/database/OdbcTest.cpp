#include <gtest/gtest.h>
#include <memory>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/gis/Point.h"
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

class Odbc : public testing::TestWithParam<Dbms> {
protected:
    Odbc() { source.connect(connection); }

    Rows select(const std::string& sql) { return Rows(source.execute(error, connection, sql)); }
    bool isSQLite() const { return GetParam() == Dbms::SQLite; }

    TestDatabase database{GetParam()};
    ODBCDataSource& source = database.dataSource();
    unsigned int connection = 0;
    DataSource::ErrorEnum error{};
};

INSTANTIATE_TEST_SUITE_P(, Odbc, testing::Values(Dbms::SQLite, Dbms::PostgreSQL));

TEST_P(Odbc, AResultKeepsItsConnectionAndScrolls) {
    EXPECT_EQ(source.getDBMSType(), isSQLite() ? DataSource::SQLITE : DataSource::POSTGRESQL);
    database.shell("CREATE TABLE t (n INTEGER); INSERT INTO t VALUES (10), (20), (30);");
    Rows rows = select("SELECT n FROM t ORDER BY n");
    ASSERT_TRUE(rows);
    EXPECT_EQ(rows->getNumberOfRows(), 3u);
    int n = 0;
    EXPECT_TRUE(rows->getInt(0, n) && n == 10);
    EXPECT_TRUE(rows->fetchAbsolute(2) && rows->fetchPrevious() && rows->getInt(0, n) && n == 20);
    EXPECT_EQ(rows->getRowIndex(), 1u);
    EXPECT_TRUE(rows->fetchRelative(-1) && rows->getInt(0, n) && n == 10);
    EXPECT_TRUE(rows->fetchLast() && rows->getRowIndex() == 2 && !rows->fetchNext());
    EXPECT_TRUE(rows->fetchPrevious() && rows->getInt(0, n) && n == 30);
    EXPECT_FALSE(rows->getInt(1, n));

    EXPECT_FALSE(select("SELECT 1"));
    EXPECT_EQ(error, DataSource::CONNECTION_BUSY);
    EXPECT_FALSE(source.disconnect(connection));
    auto* last = static_cast<ODBCResultSet*>(rows.release());
    EXPECT_EQ(source.moreResults(error, last), nullptr);

    EXPECT_FALSE(select("SELECT n FROM missing"));
    EXPECT_EQ(error, isSQLite() ? DataSource::UNKNOWN_ERROR : DataSource::STATEMENT_ERROR);
    EXPECT_TRUE(select("SELECT n FROM t WHERE n = 0")->isEmpty());
    EXPECT_TRUE(source.disconnect(connection));
}

TEST_P(Odbc, RowArraysAndNullsReachTheDatabase) {
    database.shell("CREATE TABLE t (n BIGINT, s VARCHAR(20), d DOUBLE PRECISION, w TIMESTAMP);");
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?, ?, ?, ?)",
                                  {Statement::TYPE_BIGINT, Statement::TYPE_VARCHAR,
                                   Statement::TYPE_DOUBLE, Statement::TYPE_TIMESTAMP},
                                  3));
    const Timestamp time(2013, 3, 5, 7, 8, 9, 0);
    ASSERT_TRUE(insert.prepare() && insert.setBigInt(0, 0, 1LL << 40) &&
                insert.setString(0, 1, "it's") && insert.setTimestamp(0, 3, time) &&
                insert.setBigInt(2, 0, -3) && insert.setString(2, 1, "z") &&
                insert.setDouble(2, 2, 1.5));
    EXPECT_FALSE(insert.setInt(0, 0, 1));
    EXPECT_FALSE(insert.setBigInt(3, 0, 1));
    EXPECT_FALSE(insert.setString(1, 1, std::string(4001, 'x')));

    std::vector<ODBCDataSource::RowStatusEnum> statuses;
    ASSERT_TRUE(Rows(source.execute(error, statuses, insert)));
    EXPECT_EQ(statuses, std::vector(3, ODBCDataSource::ROW_SUCCEEDED));
    EXPECT_EQ(database.shell("SELECT n, s, d FROM t"), "1099511627776|it's|\n||\n-3|z|1.5");

    const Rows rows(source.execute(error, connection, "SELECT w, d FROM t WHERE w = ?", {time}));
    Timestamp read;
    double number = 1;
    bool isNull = false;
    ASSERT_TRUE(rows && rows->getTimestamp(0, read) && rows->getDouble(number, isNull, 1));
    EXPECT_TRUE(read == time && isNull && number == 0);
}

TEST_P(Odbc, LongValuesComeBackWhole) {
    // SQLite lets a value outgrow its column, and so the bound buffer.
    database.shell(isSQLite() ? "CREATE TABLE t (s VARCHAR(8), b BLOB, w TEXT, u CHAR(36));"
                              : "CREATE TABLE t (s TEXT, b BYTEA, w TEXT, u UUID);");
    const Bytes bytes = randomBytes(10'000, 1);
    const std::string text = toHex(randomBytes(5'000, 2));
    const std::wstring wide = L"\u00e9t\u00e9 \u20ac";
    UUID uuid;
    uuid.setRandom();
    Statement insert(source);
    ASSERT_TRUE(insert.initialize("INSERT INTO t VALUES (?, ?, ?, ?)",
                                  {Statement::TYPE_VARCHAR, Statement::TYPE_VARBINARY,
                                   Statement::TYPE_WVARCHAR, Statement::TYPE_GUID},
                                  1, connection));
    ASSERT_TRUE(insert.setString(0, 0, text) && insert.setBinary(0, 1, bytes) &&
                insert.setWString(0, 2, wide) && insert.setUUID(0, 3, uuid));
    ASSERT_TRUE(Rows(source.execute(error, insert)));
    EXPECT_EQ(database.shell("SELECT length(s), length(b), w, u FROM t"),
              "10000|10000|\u00e9t\u00e9 \u20ac|" + uuid.toString());

    const Rows rows = select("SELECT s, b, w, u FROM t");
    std::string readText;
    Bytes readBytes;
    std::wstring readWide;
    UUID readUuid;
    bool isNull = false;
    EXPECT_TRUE(rows->getString(0, readText) && rows->getString(0, readText) && readText == text);
    EXPECT_TRUE(rows->getBinary(readBytes, isNull, 1) && readBytes == bytes);
    EXPECT_TRUE(rows->getWString(readWide, isNull, 2) && readWide == wide);
    EXPECT_TRUE(rows->getUUID(readUuid, isNull, 3) && readUuid == uuid);
}

TEST_P(Odbc, TextBecomesGeometry) {
    database.shell(
        "CREATE TABLE t (a TEXT, b TEXT); INSERT INTO t VALUES ('POINT Z (1 2 3)', 'POINT (');");
    const Rows rows = select("SELECT a, b FROM t");
    bool isNull = false;
    const std::unique_ptr<gis::Geometry> geometry(rows->createGeometryFromWKT(isNull, 0));
    const auto* point = dynamic_cast<gis::Point*>(geometry.get());
    EXPECT_TRUE(point && point->getY() == 2);
    EXPECT_EQ(rows->createGeometryFromWKT(isNull, 1), nullptr);
}

TEST_P(Odbc, ABuiltQueryFindsWhatHandWrittenSqlDoes) {
    database.shell(
        "CREATE TABLE t (n INTEGER, s TEXT, w TIMESTAMP); INSERT INTO t VALUES "
        "(1, 'o''clock', '2013-03-05 07:00:00'), (2, 'plain', '2013-03-05 08:00:00'),"
        "(3, 'plain', '2013-03-05 09:00:00'), (4, 'o''clock', '2013-03-05 23:00:00');");
    StringQueryConstraint quote("s");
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
    do {
        Buffer data;
        std::list<QueryResult::ColumnDescriptorStruct> columns = {
            {"n", QueryResult::DATA_TYPE_INT}, {"s", QueryResult::DATA_TYPE_STRING}};
        ASSERT_TRUE(QueryResult(&data).readResultSet(columns, rows.get(), 0));
        int n = 0;
        std::string s;
        ASSERT_TRUE(BufferDeserializer(&data).deserializeAll(n, s));
        EXPECT_EQ(columns.back().size, 4 + s.size());
        found += std::to_string(n) + '|' + s + '\n';
    } while (rows->fetchNext());
    EXPECT_EQ(found, database.shell("SELECT n, s FROM t WHERE w < '2013-03-05 12:00:00' AND "
                                    "(s = 'o''clock' OR n >= 3)") +
                         '\n');
}

TEST(OdbcErrors, AreClassifiedByTheirState) {
    const auto classify = ODBCDataSource::identifyErrorType;
    EXPECT_EQ(classify("08S01", ""), DataSource::CONNECTION_FAILURE);
    EXPECT_EQ(classify("23505", ""), DataSource::STATEMENT_ERROR);
    EXPECT_EQ(classify("42000", "The filegroup is full."), DataSource::STORAGE_FULL);
    EXPECT_EQ(classify("42000", "syntax"), DataSource::UNKNOWN_ERROR);
    EXPECT_EQ(classify("40001", ""), DataSource::SERIALIZATION_FAILURE);
}

}  // namespace

}  // namespace quarnel::test
