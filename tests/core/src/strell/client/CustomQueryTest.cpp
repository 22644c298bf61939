// Built queries, from the client through the server to each database.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <numeric>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/query/DateTimeQueryConstraint.h"
#include "quarnel/strell/query/NumericQueryConstraint.h"
#include "quarnel/strell/query/StringQueryConstraint.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::test {
namespace {

using namespace strell;

Timestamp atHour(unsigned int hour) {
    return {2013, 3, 5, hour, 0, 0, 0};
}

// Fills one table with four rows through the data source, then asks for them through a client
// connected to the server. The tests rely on the rows having the IDs 1 to 4 in the order of
// insertion.
struct CustomQuery : testing::TestWithParam<Dbms> {
    void SetUp() override {
        DataSource& source = database.dataSource();
        DataSource::ErrorEnum error{};
        unsigned int connection = 0;
        ASSERT_TRUE(source.connect(connection));
        // The rows are dated 7, 8, 9 and 10 o'clock. Their texts hold a backslash, wildcard and
        // bracket characters and letters outside ASCII, and the third looks like the time of the
        // first row. Binding them as parameters brings them into the table unaltered by any
        // quoting.
        for (unsigned int hour = 7;
             const std::string text :
             {"C:\\new!", "C:new", "2013-03-05T07:00:00", "\u00dcber [1*?]^-\u0416"}) {
            ResultSet* rows = source.execute(
                error, connection,
                "INSERT INTO Archive (FILENAME, SERVICE_ID, DESCRIPTION, DATE_TIME_CREATED) "
                "VALUES ('', '', ?, ?)",
                {text, atHour(hour++)});
            ASSERT_TRUE(source.deallocate(rows));
        }
        ASSERT_TRUE(client.initialize());
        ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 5000), Client::CONNECTED);
    }

    /// The IDs of the archives that meet the constraint, one digit each.
    std::string find(const QueryConstraint& constraint, unsigned int maximumRows = 0) {
        // The group and the statement are given addresses, so the constraint and the group have to
        // live until the query has returned.
        QueryConstraintGroup condition;
        condition.addConstraint(&constraint);
        QueryStatement statement;
        statement.addTableName("Archive");
        statement.addDataColumn("ID", QueryResult::DATA_TYPE_INT);
        statement.setConstraintGroup(&condition);
        std::list<QueryResult> results;
        if (!client.query(statement, results, maximumRows)) return "refused";

        std::string ids;
        for (const QueryResult& result : results) {
            int id = 0;
            BufferDeserializer(result.getData()).deserialize(id);
            ids += std::to_string(id);
            // The buffer of a row is left to the caller, so it is freed here, after the ID has
            // been read from it.
            delete result.getData();
        }
        return ids;
    }

    // Construction runs downwards and destruction upwards: the server needs the database and the
    // folder, so it is gone before they are, and the client goes before the server.
    const TemporaryDirectory folder;
    TestDatabase database{GetParam()};
    TestServer host{database.dataSource(), folder.path()};
    Client client;
};
INSTANTIATE_TEST_SUITE_P(, CustomQuery, testing::Values(Dbms::SQLite, Dbms::PostgreSQL));

TEST_P(CustomQuery, LiteralsMeanTheSameOnEachDatabase) {
    using Time = DateTimeQueryConstraint;
    for (const auto format : {Time::ISO8601_FORMAT, Time::ODBC_FORMAT}) {
        Time created("DATE_TIME_CREATED");
        created.setFormat(format);
        created.setEquality(atHour(8));
        EXPECT_EQ(find(created), "2") << format;
        // The flag tells whether the bound itself belongs to the range. Above 7 and up to 9
        // o'clock gives rows 2 and 3; with the flags mixed up it would be rows 1 and 2.
        created.setLowerBound(atHour(7), false);
        created.setUpperBound(atHour(9), true);
        EXPECT_EQ(find(created), "23") << format;
    }

    StringQueryConstraint description("DESCRIPTION");
    description.setString("2013-03-05T07:00:00", true);
    EXPECT_EQ(find(description), "3") << "a text that looks like a time";
    // A part is matched without regard to case, beyond ASCII too. The backslash stands for itself,
    // so ":\n" finds just the first row. In "c%N_w" the percent sign covers any run of characters
    // and the underscore one, which fits both rows 1 and 2. Brackets, star and question mark are
    // plain text.
    for (const auto& [part, ids] :
         {std::pair{":\\n", "1"}, {"w!", "1"}, {"c%N_w", "12"}, {"\u00fcBER [1*?]^-\u0436", "4"}}) {
        description.setString(part, false);
        EXPECT_EQ(find(description), ids) << part;
    }
}

TEST_P(CustomQuery, PagesLeaveNothingOut) {
    // PostgreSQL moves a changed row behind the others.
    database.shell("UPDATE Archive SET DESCRIPTION = 'changed' WHERE ID < 3");
    NumericQueryConstraint rest("ID");
    rest.setLowerBound(0, false);
    // Pages of two rows continue after the last ID seen. If rows came as they are stored, the
    // first page could hold 3 and 4, and going on above 4 would miss the changed rows 1 and 2.
    EXPECT_EQ(find(rest, 2), "12");
    rest.setLowerBound(2, false);
    EXPECT_EQ(find(rest, 2), "34");
}

TEST_P(CustomQuery, SymbolsAreFoundHoweverManyAreAskedFor) {
    writeFile(folder / "media", Bytes(100));
    const std::string first = host.import(folder / "media").getID().toString();
    const std::string second = host.import(folder / "media").getID().toString();
    // Adds an action and a symbol that agree in their leading columns, archive, number and offset
    // among them, so that the two rows belong together.
    const auto annotate = [&](const std::string& archive, const std::string& number, int offset,
                              int symbol) {
        const std::string start = " VALUES (" + archive + ", " + number + ", " +
                                  std::to_string(offset) + ", " + number + ", ";
        database.shell("INSERT INTO AnnotationAction" + start + "0, 3, '', 0, 0, 0);" +
                       "INSERT INTO AnnotationSymbol" + start + std::to_string(symbol) + ", 1, 1)");
    };
    annotate(first, "1", 30, 7);
    annotate(second, "1", 10, 4500);
    annotate(first, "2", 20, 9999);
    // Asks for the 10,000 values from 0 to 9999 and for 7 a second time. The repeated value must
    // not list its place twice.
    std::list<unsigned int> symbols(10'000);
    std::iota(symbols.begin(), symbols.end(), 0);
    symbols.push_back(7);
    std::list<QueryResult> results;
    ASSERT_TRUE(tools::SampleAnnotationUtilities::querySymbolAnnotation(symbols, "AnnotationSymbol",
                                                                        &client, results));
    std::vector<std::pair<std::string, unsigned long long>> places;
    for (const QueryResult& result : results) {
        ArchiveInformation place;
        EXPECT_TRUE(result.getArchiveInformation(place));
        places.emplace_back(place.getID().toString(), place.getOffset());
        delete result.getData();
    }
    // The places are sorted by archive and then by offset. Neither the order of insertion, which
    // starts with offset 30, nor that of the symbols, where 7 comes before 9999, would give this
    // list.
    EXPECT_THAT(places, testing::ElementsAre(std::pair(first, 20), std::pair(first, 30),
                                             std::pair(second, 10)));
}

}  // namespace
}  // namespace quarnel::test
