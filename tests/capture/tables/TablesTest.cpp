/*
 * Checks that keyed tables announce, refuse and record their changes as agreed, and that a history
 * can undo and redo those changes step by step. A single change goes from the table to the pre
 * listeners, then through the edit sink to the history, then into the rows, and last to the post
 * listeners. The fixture writes a trace line at the listeners and at the sink, with the table's
 * contents, so the order can be read off as text. Long random runs are compared with snapshots or
 * with a Boost container.
 */
#include <gmock/gmock.h>

#include <boost/multi_index/member.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>
#include <random>
#include <sstream>

#include "capture/project/Tables.h"
#include "capture/tables/tdb_base.h"
#include "capture/tables/tdb_describe.h"
#include "tests/support/log/LogCapture.h"

// The project's tables stand in for the templates, which are compiled for them already.
using namespace Fenra;
using quarnel::test::LogCapture;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Lines = std::vector<std::string>;

// With `expand` set the result has one line for each record, group markers included. Without it a
// whole compound group comes down to a single line with its name.
Lines describe(const tdb_edit_list& list, bool expand) {
    Lines lines;
    describe_changes(list, lines, expand);
    return lines;
}

/// A table of names with a history, and a trace of all that its listeners hear.
class Tables : public testing::Test {
protected:
    Tables() {
        table.pre_hooks.push_back(hook("pre"));
        table.add_post_hook(hook("post"));
        table.undo_hooks.push_back(hook("undo"));
        table.pre_change.Add(subscriber("pre_change"));
        table.post_change.Add(subscriber("post_change"));
        table.undo_redo.Add(subscriber("undo_redo"));
        // The sink notes "record" before it hands the edit on, so the trace shows that recording
        // comes after the pre listeners and before the rows change.
        table.edit_sink = [this](std::shared_ptr<tdb_edit> edit) {
            note("record");
            history.add_edit(std::move(edit));
        };
    }

    // Leaves the trace empty, so the next expectation sees just what happened since this call.
    Lines takeTrace() { return std::exchange(trace, {}); }

    const StructureId one{1};
    const StructureId two{2};
    LogCapture log;
    tdb_base history;
    TStructuresTable table{"Names"};

private:
    /// Each line ends with the values in the table at that moment.
    void note(std::string line) {
        line += " |";
        for (const std::string& value : table.values()) line += value;
        trace.push_back(line);
    }
    tdb_table_common::hook hook(std::string name) {
        // The name is captured by copy because the lambda outlives this function's parameter.
        return [=, this](tdb_event_type event, auto*) { note(name + std::to_string(event)); };
    }
    TStructuresTable::signal::Callback subscriber(std::string name) {
        // A line is the name, the event number and the value passed, then the contents.
        // "pre_change1b |a" is thus an edit to "b" announced while the row still holds "a".
        return [=, this](tdb_event_type event, auto*, StructureId, const std::string& value) {
            note(name + std::to_string(event) + value);
        };
    }

    Lines trace;
};

TEST_F(Tables, ListenersHearOfAChangeInOrder) {
    table.add(one, "a");
    EXPECT_THAT(takeTrace(), ElementsAre("pre0 |", "pre_change0a |", "record |", "post0 |a",
                                         "post_change0a |a"));
    // The key exists, so this is announced as event 1, an edit, and not as event 0, an add.
    table.add_or_edit(one, "b");
    EXPECT_THAT(takeTrace(), ElementsAre("pre1 |a", "pre_change1b |a", "record |a", "post1 |b",
                                         "post_change1b |b"));
    // The key comes from the very row being removed, so an argument held by reference would dangle
    // once that row is erased.
    table.remove(table.rows.begin()->key);
    EXPECT_THAT(takeTrace(),
                ElementsAre("pre2 |b", "pre_change2 |b", "record |b", "post2 |", "post_change2 |"));
    // Undoing runs backwards through the inverses: the remove comes back as an add (0), the edit
    // as an edit (1), the add as a remove (2). Both listeners are called after the rows have
    // changed, and nothing is recorded again.
    history.undo_all();
    EXPECT_THAT(takeTrace(), ElementsAre("undo0 |b", "undo_redo0 |b", "undo1 |a", "undo_redo1 |a",
                                         "undo2 |", "undo_redo2 |"));
    history.redo();
    EXPECT_THAT(takeTrace(), ElementsAre("undo0 |a", "undo_redo0 |a"));
    // Undo and redo count as changes too: three changes, three undone and one redone make 7.
    EXPECT_EQ(table.change_count, 7u);

    // With recording off the sink is skipped, while the other listeners hear the same as before.
    table.recording = false;
    table.add(two, "c");
    EXPECT_THAT(takeTrace(),
                ElementsAre("pre0 |a", "pre_change0c |a", "post0 |ac", "post_change0c |ac"));
}

TEST_F(Tables, BulkChangesReachOnlyTheHooks) {
    // Loading clears the table first, so the clear events (4) are nested in the load events (3).
    // For the repeated key the later value wins, so `two` holds "c" and not "a", and the value
    // without a key is dropped. No edit is recorded.
    table.load({two, one, two}, {"a", "b", "c", "surplus"});
    EXPECT_THAT(takeTrace(), ElementsAre("pre3 |", "pre4 |", "post4 |", "post3 |bc"));
    table.remove_where(tdb::data(), std::string("b"));
    EXPECT_THAT(takeTrace(), ElementsAre("pre2 |bc", "record |bc", "post2 |c"));
    // The row of `one` held "b" and is already gone. A removal that matches nothing still calls
    // the hooks but records no edit.
    table.remove_where(tdb::key(), one);
    EXPECT_THAT(takeTrace(), ElementsAre("pre2 |c", "post2 |c"));
    EXPECT_EQ(table.change_count, 3u);
}

TEST_F(Tables, ARefusedChangeIsOnlyLogged) {
    // Inserting into `rows` directly passes by the listeners and the counter, which is why the
    // trace stays empty and the count 0 below.
    table.rows.insert(one, "a");
    EXPECT_FALSE(table.add(one, "b"));
    EXPECT_FALSE(table.add_new(one, "b"));
    EXPECT_FALSE(table.edit(two, "b"));
    EXPECT_FALSE(table.remove(two));
    // With false as the second argument a missing key is refused without a log entry, so seven
    // refused calls leave six messages.
    EXPECT_FALSE(table.remove(two, false));
    EXPECT_FALSE(table.load({one, two}, {"b"}));
    // The qualified name picks the base class's own load(), which does nothing but log "Dummy
    // load" and return false.
    EXPECT_FALSE(table.tdb_table_common_with_key::load({}, {}));

    EXPECT_THAT(takeTrace(), IsEmpty());
    EXPECT_THAT(table.values(), ElementsAre("a"));
    EXPECT_EQ(table.change_count, 0u);
    EXPECT_THAT(log.texts(),
                ElementsAre("failed to add to table [Names]", "failed to add to table [Names]",
                            "attempt to edit non-existent key in table [Names]",
                            "attempt to remove non-existent key in table [Names]",
                            "fewer values than keys to load into table [Names]", "Dummy load"));
}

TEST_F(Tables, AListenerMayPreEmptTheChange) {
    // This subscriber alters the rows between the table's announcement and its own write. The
    // table has to look at the rows again afterwards: an add then finds the key taken, and an edit
    // or remove finds no row. Each returns false and records nothing.
    table.pre_change.Add([&](tdb_event_type event, auto*, StructureId key, const auto&) {
        if (event == TDB_ADD_EVENT) table.rows.insert(key, "first");
        if (event != TDB_ADD_EVENT) table.rows.erase(key);
    });
    EXPECT_FALSE(table.add(one, "second"));
    EXPECT_FALSE(table.add(two, "second"));
    EXPECT_THAT(table.values(), ElementsAre("first", "first"));
    EXPECT_FALSE(table.edit(one, "edited"));
    EXPECT_FALSE(table.remove(two));
    EXPECT_THAT(history.undo_stack(), IsEmpty());
}

TEST_F(Tables, UndoSkipsRowsThatWereClearedAway) {
    table.add(one, "a");
    table.edit(one, "b");
    // Clearing is not recorded, so the add and the edit stay in the history although their row is
    // gone. Undoing them logs one message for each and calls no listener.
    table.clear();
    takeTrace();
    history.undo_all();
    EXPECT_TRUE(table.empty());
    EXPECT_THAT(takeTrace(), IsEmpty());
    EXPECT_EQ(log.texts(), Lines(2, "skipped a change that no longer fits table [Names]"));
}

TEST_F(Tables, GeneratedKeysAreFreshAndValid) {
    // The new key is one more than the highest key loaded, 7 + 1 = 8, whatever the order of
    // loading.
    table.load({StructureId(3), StructureId(7), StructureId(5)}, {"", "", ""});
    EXPECT_EQ(table.add("a"), StructureId(8));
    table.remove(StructureId(8));
    // A key chosen by the caller moves the generator on as well, so 10 follows 9.
    table.add(StructureId(9), "chosen");
    EXPECT_EQ(table.add_next("b"), StructureId(10));
    // Emptying the table does not start the numbering again: 11 follows 10, so a key that was
    // handed out earlier is not reused here.
    table.load({}, {});
    EXPECT_EQ(table.add_next("c"), StructureId(11));
    // After 0xFFFFFFFE the generator does not hand out 0xFFFFFFFF. It starts again from the
    // bottom, where 0 is taken, and so gives 1.
    table.load({StructureId(0), StructureId(0xFFFFFFFE)}, {"", ""});
    EXPECT_EQ(table.add_next("d"), one);
}

TEST_F(Tables, NestedCompoundEditsAreOneStepAndEmptyOnesVanish) {
    history.begin_compound("A");
    // A group that closes with nothing in it takes its start marker away again. That leaves 7
    // records below: two pairs of markers, an add, an edit and a remove.
    history.begin_compound("empty");
    history.end_compound("empty");
    table.add(one, "a");
    history.begin_compound("B");
    table.edit(one, "b");
    history.end_compound("B");
    history.end_compound("A");
    // No group is open here, so this call is ignored and adds no marker.
    history.end_compound("unmatched");
    table.remove(one);

    EXPECT_THAT(describe(history.undo_stack(), false),
                ElementsAre("A", "table : remove from Names"));
    testing::internal::CaptureStderr();
    dump_changes(history.undo_stack());
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "changes 7\nstart [A]\n add Names\n start [B]\n  edit Names\n end [B]\nend [A]\n"
              "remove Names\n");

    // The first undo takes back the remove, the second all of group A, with B inside it.
    history.undo();
    history.undo();
    EXPECT_THAT(history.undo_stack(), IsEmpty());
    // The redo stack holds what was undone first at its front and is used from the back, so the
    // remove is listed first and A is redone before it. Each level of nesting indents by four
    // spaces, and a group's name appears at both of its markers.
    EXPECT_THAT(
        describe(history.redo_stack(), true),
        ElementsAre("table : remove from Names", "A", "    B", "        table : edit on Names",
                    "    B", "    table : add to Names", "A"));
    history.redo();
    EXPECT_THAT(table.values(), ElementsAre("b"));
}

TEST_F(Tables, AnOpenCompoundEditSurvivesUndoingAndClearing) {
    table.add(one, "a");
    history.begin_compound("open");
    table.add(two, "b");
    // The first undo takes back the add inside the open group. The other two stop at the group's
    // start marker, so "a" from before the group stays.
    for (int i = 0; i < 3; ++i) history.undo();
    EXPECT_THAT(table.values(), ElementsAre("a"));

    // The history forgets the earlier add, but the group remains open and goes on collecting, so
    // the next two edits still become one step.
    history.clear_history();
    table.add(two, "c");
    table.edit(one, "d");
    history.end_compound("open");
    EXPECT_THAT(describe(history.undo_stack(), false), ElementsAre("open"));
    history.undo();
    EXPECT_THAT(table.values(), ElementsAre("a"));
}

TEST_F(Tables, AFailingSubscriberDoesNotSplitAStep) {
    table.add(one, "a");
    history.begin_compound("both");
    table.add(two, "b");
    table.edit(one, "c");
    history.end_compound("both");
    // The subscriber throws at the first row it hears of, in the middle of a step of two edits.
    const CallbackHandle failing =
        table.undo_redo.Add([](auto&&...) { throw std::runtime_error("failed"); });

    // The exception reaches the caller only after the whole step is applied: both edits are
    // undone, and the step can be redone in full. Stopping at the throw would leave half a group
    // on each stack.
    EXPECT_THROW(history.undo(), std::runtime_error);
    EXPECT_THAT(table.values(), ElementsAre("a"));
    EXPECT_THROW(history.redo(), std::runtime_error);
    EXPECT_THAT(table.values(), ElementsAre("c", "b"));

    table.undo_redo.Remove(failing);
    history.undo();
    history.undo();
    EXPECT_TRUE(table.empty());
}

TEST_F(Tables, ComparisonNeedsTheSameStorageAndRows) {
    TStructuresTable other("Other");
    EXPECT_TRUE(table.is_equal(other));
    // The name is the same but the table type differs, which is enough to make them unequal. The
    // differing names above did not matter.
    EXPECT_FALSE(table.is_equal(TSensorsTable("Names")));
    table.add(one, "a");
    EXPECT_FALSE(table.is_equal(other));
    other.add(one, "b");
    EXPECT_FALSE(table.is_equal(other));
    // The override settles the result of is_equal(), here by returning the flag it is passed.
    // compare() does not consult it and still finds the rows different.
    table.equality_override = [](const auto&, const auto&, bool flag) { return flag; };
    EXPECT_TRUE(table.is_equal(other, true));
    EXPECT_FALSE(table.compare(other, true));
}

/// All kinds of row records, with markers and a key or value of every make.
TEST(History, ComesBackFromALongPast) {
    TDetectionsTable detections("Detections");
    TPoints3DTable points("Points3D");
    TStructuresTable names("Structures");
    TFramesTable frames("Frames");
    tdb_base history;
    history.attach_tables({&detections, &points, &names, &frames});

    // The fixed seed makes a failing run repeatable.
    std::mt19937 random(1);
    const auto number = [&] { return std::uniform_real_distribution<float>(-1e3f, 1e3f)(random); };
    // The ranges of the keys are small, so that the same rows are added, edited and removed many
    // times over. Removing a missing key is expected here and is kept out of the log.
    const auto change = [&](FrameId frame) {
        const TImageId image{frame, SensorId(random() % 4)};
        const PointId point(random() % 20);
        const Point2DIndex index(random() % 20);
        switch (random() % 8) {
            case 0: detections.remove({image, index}, /*report=*/false); break;
            case 1: points.remove({frame, StructureId(), point}, /*report=*/false); break;
            case 2: names.add_or_edit(StructureId(random() % 5), std::to_string(random())); break;
            case 3: frames.has_key(frame) ? frames.remove(frame) : frames.add(frame); break;
            case 4:
            case 5: detections.add_or_edit({image, index}, {number(), number(), 5, 5}); break;
            default:
                points.add_or_edit({frame, StructureId(), point},
                                   {.Point = {number(), 1, 1}, .Type = 2, .TimelyMetrics = {}});
        }
    };
    const auto contents = [&] {
        return std::tuple(detections.keys(), detections.values(), points.keys(), points.values(),
                          names.keys(), names.values(), frames.keys());
    };

    // This group stays open throughout, so the steps nested in it must still be undone one at a
    // time.
    history.begin_compound("kept open");
    // `past[n]` holds the contents after n steps, with the empty tables at 0, so undoing step 99
    // must give `past[99]`.
    std::vector past{contents()};
    for (int step = 0; step < 100; ++step) {
        // Names repeat every seven steps and the closing name differs from the opening one, so
        // groups have to be matched by nesting and not by name.
        history.begin_compound("step " + std::to_string(step % 7));
        for (int i = 0; i < 1000; ++i) change(FrameId(step / 10));
        history.end_compound("end");
        past.push_back(contents());
    }
    const Lines described = describe(history.undo_stack(), true);
    ASSERT_EQ(described.size(), history.undo_stack().size());

    for (int step = 99; step >= 0; --step) {
        history.undo();
        ASSERT_EQ(contents(), past[step]) << step;
    }
    // Nothing but the open group's start marker is left, and a plain undo does not remove it.
    history.undo();
    EXPECT_EQ(history.undo_stack().size(), 1u) << "the open group's marker";
    for (int step = 1; step <= 100; ++step) {
        history.redo();
        ASSERT_EQ(contents(), past[step]) << step;
    }
    EXPECT_EQ(describe(history.undo_stack(), true), described);

    // Unlike undo(), undo_all() also takes the open group's marker off the stack.
    history.undo_all();
    EXPECT_EQ(contents(), past.front());
    EXPECT_THAT(history.undo_stack(), IsEmpty());
    // The marker goes back together with the first real step, so one redo reaches `past[1]` and
    // not `past[0]`.
    history.redo();
    EXPECT_EQ(contents(), past[1]) << "the open group's marker is no step";
    history.undo();
    // The group is empty again after the undo, so closing it removes its marker.
    history.end_compound("nothing");
    EXPECT_THAT(history.undo_stack(), IsEmpty());
}

TEST(Events, PrintTheirNames) {
    std::ostringstream text;
    // TDB_CLEAR_EVENT and the value 9 both print nothing, so the two printed names stand next to
    // each other.
    text << TDB_LOAD_EVENT << TDB_CLEAR_EVENT << tdb_event_type(9) << TDB_COMPOUND_END;
    EXPECT_EQ(text.str(), "TDB_LOAD_EVENTTDB_COMPOUND_END");
}

TEST(Indexes, KeepTheSameOrderAsBoostMultiIndex) {
    namespace mi = boost::multi_index;
    using Row = std::pair<PointId, MotionGroupId>;
    using ByKey = mi::ordered_unique<mi::member<Row, PointId, &Row::first>>;
    using ByValue = mi::ordered_non_unique<mi::member<Row, MotionGroupId, &Row::second>>;
    boost::multi_index_container<Row, mi::indexed_by<ByKey, ByValue>> expected;
    TPointsTable table("Points");

    std::mt19937 random(1);
    for (int step = 0; step < 5000; ++step) {
        // With 24 keys and 8 values many rows share a value, so the order among equal values is
        // tested too.
        const Row row{PointId(random() % 24), MotionGroupId(random() % 8)};
        const auto found = expected.find(row.first);
        if (found != expected.end() && random() % 2) {
            expected.erase(found);
            table.remove(row.first);
        } else {
            // A changed value is modelled as erase and insert, which gives the row a new place
            // among its equals. An unchanged row keeps its place, as the insert below is then
            // refused for its key.
            if (found != expected.end() && *found != row) expected.erase(found);
            expected.insert(row);
            table.add_or_edit(row.first, row.second);
        }

        const auto& index = table.rows.index<tdb::data>();
        const auto same = [](const Row& a, const auto& b) { return a == Row(b.key, b.value); };
        ASSERT_TRUE(std::ranges::equal(expected.get<1>(), index, same));
        // The rows hold values from 0 to 7, so a probe of 8 asks for a range that is empty.
        const MotionGroupId probe(random() % 9);
        const auto [first, last] = expected.get<1>().equal_range(probe);
        ASSERT_TRUE(
            std::ranges::equal(std::ranges::subrange(first, last), index.equal_range(probe), same));
    }
}

TEST(Indexes, UniqueValuesInInsertionOrder) {
    LogCapture log;
    TStoredLabelsTable table("Labels");
    tdb_base history;
    history.attach_tables({&table});
    // Here the first row wins: the second 5 is refused for its key and 1 for its value "x", which
    // leaves 5 with "x" and 2 with "y".
    table.load({PointId(5), PointId(2), PointId(5), PointId(1)}, {"x", "y", "z", "x"});
    EXPECT_FALSE(table.add(PointId(3), "y"));
    EXPECT_FALSE(table.edit(PointId(5), "y"));
    EXPECT_THAT(history.undo_stack(), IsEmpty());

    // This edit gives "x" free, so the next line can use it for a new row. The edited row keeps
    // its place at the front.
    EXPECT_TRUE(table.edit(PointId(5), "z"));
    EXPECT_EQ(table.add_next("x"), PointId(6));
    EXPECT_THAT(table.keys(), ElementsAre(PointId(5), PointId(2), PointId(6)));
    EXPECT_THAT(table.values(), ElementsAre("z", "y", "x"));
}

TEST(Sequenced, KeepsItsChain) {
    LogCapture log;
    TPointLabelsTable table("Labels");
    const PointId x(5), y(2), z(9), none;
    table.push_back(x, "x");
    table.push_back(y, "old");
    // An unknown id is appended to the end of the chain, while a known one, as on the next line,
    // gets its new value without moving.
    table.add_or_edit(z, "z");
    table.add_or_edit(y, "y");
    EXPECT_FALSE(table.push_back(x, "again"));
    EXPECT_FALSE(table.push_back(none, "invalid"));
    EXPECT_THAT(table.values(), ElementsAre("x", "y", "z"));
    // A key is the id, the one before it and the one after it. keys() goes by id (2, 5, 9),
    // whereas values() follows the links.
    EXPECT_THAT(table.keys(),
                ElementsAre(std::tuple(y, x, z), std::tuple(x, none, y), std::tuple(z, y, none)));

    EXPECT_TRUE(table.unlink(y));
    EXPECT_FALSE(table.unlink(y));
    EXPECT_THAT(table.keys(), ElementsAre(std::tuple(x, none, z), std::tuple(z, x, none)));

    // The last row's link leads back to y. The walk must end after z instead of going round for
    // ever.
    table.load({{x, none, y}, {y, x, z}, {z, y, y}}, {"x", "y", "z"});
    EXPECT_THAT(table.ordered_ids(), ElementsAre(x, y, z));
    // The row is linked to itself, so no row is without a predecessor and the chain has no start.
    // values() is then empty although the row exists and can still be unlinked.
    table.load({{x, x, x}}, {"x"});
    EXPECT_THAT(table.values(), IsEmpty());
    EXPECT_TRUE(table.unlink(x));
    EXPECT_TRUE(table.empty());
}

}  // namespace
