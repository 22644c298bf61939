/*
 * Checks the bytes that protocol records take on the wire, how reading copes with damaged input,
 * and the SQL that query constraints give. Records pass through a serializer into an in-memory
 * Buffer, then are drained and compared or read back from the same Buffer. Reads must follow the
 * order of the writes, as the records share one stream. The query tests expect either exact text
 * or a refusal.
 */
#include <gtest/gtest.h>
#include <cmath>

#include "core/src/strell/protocol/Framing.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/protocol/AnnotationHandler.h"
#include "quarnel/strell/query/DateTimeQueryConstraint.h"
#include "quarnel/strell/query/NumericQueryConstraint.h"
#include "quarnel/strell/query/QueryStatement.h"
#include "tests/support/Mutator.h"

namespace quarnel::test {

namespace {

using namespace strell;

// Drains the buffer, so the next check sees only what is written after this call.
Bytes take(Buffer& buffer) {
    Bytes bytes(buffer.getLength());
    buffer.read(bytes.data(), bytes.size());
    return bytes;
}

TEST(Records, HaveTheBytesOfTheProtocol) {
    Buffer wire, empty;
    BufferSerializer out(&wire);
    Reply reply(&empty);
    Command keepAlive(Command::KEEP_ALIVE, Command::SERVER, &reply, nullptr);
    Routing::makeInternal(keepAlive, Command::CLIENT);
    Routing::setNumber(keepAlive, 5);
    writeCommandMessage(out, keepAlive, "unsent");
    EXPECT_EQ(take(wire),
              fromHex("0000002F 00000000 00000000 00000007 00000000 00000000 00000005 00"));

    // A reply without a return status is refused. The wire is not drained here, so the 297 bytes
    // checked below would also reveal anything this call had left behind.
    EXPECT_FALSE(writeReplyMessage(out, keepAlive));
    reply.setReturnStatus(Reply::SUCCEEDED);
    writeReplyMessage(out, keepAlive);
    EXPECT_EQ(take(wire).size(), 297u);
    writeEventMessage(out, Event(Event::SERVER_SHUTDOWN, &empty));
    EXPECT_EQ(take(wire).size(), 313u);

    // A string is a four-byte count and its characters: "f" gives 00000001 66. The 2 follows in
    // eight bytes, ahead of the ID 7 that the constructor takes first.
    out.serialize(ArchiveInformation(ArchiveID(7), "f", "s", "d", 2));
    EXPECT_EQ(take(wire),
              fromHex("0000000166 0000000000000002 00000000 00000007 0000000173 0000000164 00 00"));
}

TEST(Records, SkipAPayloadThatHasNoBufferAndSurviveDamage) {
    Buffer wire, payload;
    payload.write("abc");
    const auto writeAll = [&] {
        BufferSerializer(&wire).serializeAll(Event(1, &payload), Reply(&payload),
                                             QueryResult(&payload), Command(9, 3, nullptr, nullptr),
                                             1u, '\0', Annotation(4, 0, &payload, "me", {}, 0));
    };
    Event event(0, nullptr);
    Reply reply(nullptr);
    QueryResult result(nullptr);
    Command command(0, 0, nullptr, nullptr);
    Semaphore semaphore;
    AnnotationHandler::List list;
    AnnotationHandler handler(&semaphore, &list);
    BufferDeserializer in(&wire);

    writeAll();
    // With no buffer for "abc" the read fails and the ID stays 0, yet the payload is skipped, so
    // the next records still line up and the command gets its ID 9.
    EXPECT_FALSE(in.deserialize(event));
    EXPECT_TRUE(in.deserializeAll(reply, result, command));
    handler.updateList(wire);
    EXPECT_EQ(event.getID(), 0);
    EXPECT_EQ(command.getID(), 9);
    EXPECT_EQ(list.size(), 1u);

    writeAll();
    const Bytes valid = take(wire);
    Mutator mutator(1);
    // Results are not checked here; the rounds only have to end without a crash. Clearing the wire
    // drops what the previous round left unread.
    for (int round = 0; round < 1000; ++round) {
        const Bytes damaged = mutator.mutate(valid);
        wire.clear();
        wire.write(damaged.data(), damaged.size());
        in.deserialize(event);
        in.deserializeAll(reply, result, command);
        handler.updateList(wire);
    }
    handler.reset();
}

TEST(QueryBuilder, WritesLiteralsAndRefusesWhatIsUnsafe) {
    const auto text = [](const auto& part) {
        std::string sql;
        return part.getSQL(sql) ? sql : "refused";
    };
    NumericQueryConstraint number("n");
    number.setLowerBound(5, true);
    number.setUpperBound(-33.856784012345, false);
    EXPECT_EQ(text(number), "((n>=5) AND (n<-33.856784012345))");
    for (const double value : {double(NAN), HUGE_VAL}) {
        number.setInequality(value);
        EXPECT_EQ(text(number), "refused");
    }

    DateTimeQueryConstraint time("t");
    EXPECT_EQ(text(time), "refused");
    // The last field, 5 here, does not appear in the literal. The flag decides whether the bound
    // itself belongs to the range: false gives >, true gives <=.
    time.setLowerBound({2013, 3, 5, 7, 8, 9, 5}, false);
    time.setUpperBound({2014, 1, 1, 0, 0, 0, 0}, true);
    EXPECT_EQ(text(time), "((t<='2014-01-01T00:00:00') AND (t>'2013-03-05T07:08:09'))");

    QueryConstraintGroup circle;
    // A group that contains itself would send a plain recursive walk round forever, so getSQL()
    // has to notice the cycle.
    circle.addConstraintGroup(&circle);
    EXPECT_EQ(text(circle), "refused");

    QueryStatement statement;
    statement.setColumnNames("a.ID", "a.OFFSET");
    statement.addTableName("a");
    EXPECT_EQ(text(statement), "SELECT a.ID, a.OFFSET FROM a ORDER BY a.ID, a.OFFSET ASC");
    for (const char* name : {"", "a b", "a;", "a'", "f(x)", "1a", "a.", "a..b"}) {
        // Without this, a bad name from an earlier turn would cause the refusal and hide one that
        // is wrongly accepted.
        statement.clearTableNames();
        statement.addTableName(name);
        EXPECT_EQ(text(statement), "refused") << name;
    }
}

}  // namespace

}  // namespace quarnel::test
