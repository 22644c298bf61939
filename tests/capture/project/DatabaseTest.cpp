/*
 * Exercises the undo history, cascading removals, comparison, notifications and lifetime of the
 * database and its tables. The fixture counts change notifications, and the tests compare that
 * count with the number of operations. Dice makes random keys and rows, and Handle hides the table
 * types, so that random edits can pick a table by index. One test walks through edits, undos and
 * redos against saved snapshots, and another predicts which rows a removal takes along. The rest
 * use a few fixed edits. Handles and `db` refer into the database, so they are dead once its last
 * owner lets go.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <future>
#include <random>

#include "capture/notification/AsioPostalService.h"
#include "capture/project/DatabaseImpl.h"

using namespace Fenra;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Database : public testing::Test {
protected:
    Database() {
        db.GetChangedNotifier().Add([this] { ++notifications; });
    }

    // Returns the undo side of the history alone; GetHistory fills both lists, and the redo lines
    // are dropped.
    std::vector<std::string> undoLines() const {
        std::vector<std::string> undo, redo;
        db.GetHistory(undo, redo, false);
        return undo;
    }

    std::shared_ptr<VDatabase> shared = std::make_shared<VDatabase>();
    // Must be declared after `shared`, whose object it binds to. It dangles after `shared.reset()`
    // unless something else owns the database.
    VDatabase& db = *shared;
    int notifications = 0;
};

/// Makes random keys and rows. Ids are few, so that rows often refer to each other.
struct Dice {
    // The fixed seed gives the same sequence on each run, so a failing step can be reproduced.
    // Adding or reordering a roll changes everything that follows it.
    std::mt19937 engine{7};

    unsigned roll(unsigned sides) { return engine() % sides; }

    template <class T>
    T make() {
        // Value initialisation matters: several fill overloads set a single field and leave the
        // others at their defaults.
        T value{};
        fill(value);
        return value;
    }

    template <class Integer, int Tag>
    void fill(VIntegral<Integer, Tag>& id) {
        // Yields 0, 1 or 2. The removal test relies on id 1 turning up often.
        id = VIntegral<Integer, Tag>(roll(3));
    }
    template <class T>
    requires requires { std::tuple_size<T>::value; }
    // Takes tuples, pairs and arrays apart and fills the parts recursively. The comma fold runs
    // from left to right, which keeps the order of the rolls fixed. Where a plain overload fits
    // the type equally well, overload resolution prefers it to this template.
    void fill(T& parts) {
        std::apply([&](auto&... part) { (fill(part), ...); }, parts);
    }
    void fill(zelm::dummy&) {}
    void fill(double& number) { number = roll(1000); }
    void fill(std::string& text) { text = std::to_string(roll(1000)); }
    void fill(std::set<int>& numbers) { numbers.insert(roll(1000)); }
    // Changes just the length, 0 to 8; the frames themselves keep their default id.
    void fill(std::vector<FrameId>& frames) { frames.resize(roll(9)); }
    void fill(TGrid& grid) { fill(grid[roll(9)][0]); }
    void fill(TImageId& image) { image = {make<FrameId>(), make<SensorId>()}; }
    void fill(VBlob_V3& blob) { blob.x = roll(1000); }
    void fill(VCameraIntrinsics& camera) { fill(camera.FocalLength); }
    void fill(VImageFileSpec& file) { fill(file.FileSpec); }
    void fill(VMotionGroupData& group) { fill(group.Name); }
    void fill(VPoint3DData& point) { fill(point.Point); }
    void fill(VPointIdProperties& properties) { fill(properties.Score); }
    void fill(VPose& pose) { fill(pose.t); }
    void fill(VSensorData& sensor) { fill(sensor.Name); }
    void fill(VStickData& stick) { fill(stick.Color); }
    void fill(VTargetTrackKeyData& key) { key.Patch[0] = roll(1000); }
    void fill(VTransform& transform) { fill(transform.Name); }
};

/// What the random test needs of a table, whatever its types.
struct Handle {
    std::function<void(Dice&)> put;
    std::function<void(Dice&)> remove;

    /// Copies the rows and returns a test of whether the table holds just those.
    std::function<std::function<bool()>()> snapshot;
};

/// Throws the row before the key: as arguments of one call, their order would be the compiler's.
template <class K, class Table>
void putRow(Table& table, Dice& dice) {
    const auto row = dice.make<typename Table::mapped_type>();
    table.add_or_edit(dice.make<K>(), row);
}

// Wraps a table in functions without its types. The lambdas refer to the table itself, not to this
// function's parameter, so they stay usable after the return for as long as the table lives.
template <class Table>
Handle handle(Table& table) {
    using K = typename Table::key_type;
    Handle result;
    // The labels table is put to and unlinked by point, not by its own key type, so it needs its
    // own pair of functions.
    if constexpr (std::is_same_v<Table, TPointLabelsTable>) {
        result.put = [&](Dice& dice) { putRow<PointId>(table, dice); };
        result.remove = [&](Dice& dice) { table.unlink(dice.make<PointId>()); };
    } else {
        result.put = [&](Dice& dice) { putRow<K>(table, dice); };
        result.remove = [&](Dice& dice) { table.remove(dice.make<K>(), false); };
    }
    result.snapshot = [&]() -> std::function<bool()> {
        // The keys and values are copied now, while the table is held by reference. Calling the
        // result later therefore compares the table's current rows with those of the moment of the
        // snapshot.
        return [&table, keys = table.keys(), values = table.values()] {
            return table.keys() == keys && table.values() == values;
        };
    };
    return result;
}

std::vector<Handle> handles(VDatabase& db) {
    // A braced list is evaluated from left to right, so an index rolled by the dice means the same
    // table on each run.
    const auto all = [](auto&... tables) { return std::vector<Handle>{handle(tables)...}; };
    return all(db.GetSensors(), db.GetFrames(), db.GetSequences(), db.GetImageFileSpecs(),
               db.GetImageSequenceDrops(), db.GetCameraIntrinsics(), db.GetCameraExtrinsics(),
               db.GetHeadBarPoints(), db.GetDetections(), db.GetPointProperties(),
               db.GetTrackData(), db.GetMotionGroups(), db.GetPoints(), db.GetStructures(),
               db.GetCaddyStructures(), db.GetGrids(), db.GetTransforms(), db.GetTransformData(),
               db.GetMotionGroupTransforms(), db.GetTargetTrackKeys(), db.GetTargetTrackScores(),
               db.GetSensorOrientations(), db.GetPoints3D(), db.GetPointLabels(), db.GetSticks(),
               db.GetStabilizationTransforms());
}

// Makes up to five random steps inside one compound edit: a roll of 0 to 2 puts a row, 3 removes
// one, and 4 or 5 opens a nested edit. Nesting stops at depth 3, where those last rolls do
// nothing. The outermost edit closes last, so the whole tree should become one undo step, or none
// if nothing changed.
void editRandomly(const std::shared_ptr<VDatabase>& db, const std::vector<Handle>& tables,
                  Dice& dice, int depth) {
    const VScopedCompoundEdit edit(db, "random");
    for (unsigned count = dice.roll(6); count > 0; --count) {
        const Handle& table = tables[dice.roll(tables.size())];
        const unsigned choice = dice.roll(6);
        if (choice < 3) {
            table.put(dice);
        } else if (choice == 3) {
            table.remove(dice);
        } else if (depth < 3) {
            editRandomly(db, tables, dice, depth + 1);
        }
    }
}

TEST_F(Database, EveryUndoAndRedoRestoresASnapshot) {
    const std::vector<Handle> tables = handles(db);
    // Entry i holds one check per table for the state after i recorded steps; entry 0 is the empty
    // database. `position` is the entry that the database should match now.
    std::vector<std::vector<std::function<bool()>>> snapshots;
    const auto takeSnapshot = [&] {
        snapshots.emplace_back();
        for (const Handle& table : tables) snapshots.back().push_back(table.snapshot());
    };
    // Tells whether an edit changed anything, since an edit without a change must not add an undo
    // step. Just inequality is tested, so the sum may wrap.
    const auto changeCount = [&] {
        std::uint32_t sum = 0;
        for (const tdb_table_common* table : db.GetTables()) sum += table->change_count;
        return sum;
    };
    takeSnapshot();

    Dice dice;
    std::size_t position = 0;
    for (int step = 1; step <= 3000; ++step) {
        const unsigned choice = dice.roll(4);
        if (choice == 0) {
            db.Undo();
            // An undo at the very start must change nothing, so the position stays at 0. The same
            // holds for a redo at the newest entry.
            if (position > 0) --position;
        } else if (choice == 1) {
            db.Redo();
            if (position + 1 < snapshots.size()) ++position;
        } else {
            const std::uint32_t before = changeCount();
            editRandomly(shared, tables, dice, 0);
            if (changeCount() != before) {
                // A new edit discards what could be redone. With ten entries and position 3,
                // position becomes 4, entries 0 to 3 stay, and the new snapshot becomes entry 4.
                snapshots.resize(++position);
                takeSnapshot();
            }
        }
        // Each step notifies exactly once, even an undo or redo with nothing to do, an edit
        // without changes, or one with many nested changes.
        ASSERT_EQ(notifications, step);
        for (const auto& holds : snapshots[position]) ASSERT_TRUE(holds()) << "step " << step;
    }

    // Edits are rolled twice as often as undos, so the history tends to grow. This check makes
    // sure that the walk below covers a long one.
    ASSERT_GT(position, 500u);
    ASSERT_EQ(undoLines().size(), position);
    db.UndoAll();
    // The redo sits in the loop's increment, so round i looks at the state after i redos. The one
    // after the last round goes unchecked.
    for (std::size_t i = 0; i <= position; ++i, db.Redo()) {
        for (const auto& holds : snapshots[i]) ASSERT_TRUE(holds()) << "redo " << i;
    }
}

using Listing = std::vector<std::vector<tdb_variant>>;

// Lists the rows as column values in key order, which lets tables of different types be compared
// in the same way.
Listing list(const tdb_table_common& table) {
    Listing rows;
    for (const std::any& key : table.keys_as_any()) rows.push_back(table.row_values(key));
    return rows;
}

// The expected rows are found by column name, without the selectors and indexes under test.
TEST_F(Database, ARemovalCascadesToJustTheRowsThatReferToIt) {
    // One removal of the row with id 1, the column that names such an id, and the tables that must
    // lose rows by it. The cascade is one level deep: removing motion group 1 takes its points,
    // but Points3D is absent from that rule and must keep its rows for those points.
    struct Rule {
        std::function<bool()> removeOne;
        std::string column;
        std::set<std::string> tables;
    };
    const Rule rules[] = {
        {[&] { return db.GetFrames().remove(FrameId(1)); },
         "FrameId",
         {"Frames", "CameraExtrinsics", "Detections", "TrackData", "Points3D", "TransformData",
          "TargetTrackKeys", "TargetTrackScores"}},
        {[&] { return db.GetSensors().remove(SensorId(1)); },
         "SensorId",
         {"Sensors", "ImageFileSpecs", "CameraIntrinsics", "CameraExtrinsics", "Detections",
          "TrackData", "CaddyStructures", "SensorOrientations", "ImageSequenceDrops",
          "TargetTrackKeys", "TargetTrackScores"}},
        {[&] { return db.GetPoints().remove(PointId(1)); },
         "PointId",
         {"Points", "Points3D", "HeadBarPoints", "TrackData", "PointProperties", "TargetTrackKeys",
          "TargetTrackScores"}},
        {[&] { return db.GetStructures().remove(StructureId(1)); },
         "StructureId",
         {"Structures", "Points3D", "CameraExtrinsics", "CaddyStructures",
          "MotionGroupTransforms"}},
        {[&] { return db.GetMotionGroups().remove(MotionGroupId(1)); },
         "MotionGroupId",
         {"MotionGroups", "Points", "MotionGroupTransforms"}},
        {[&] { return db.GetTransforms().remove(TransformId(1)); },
         "TransformId",
         {"Transforms", "TransformData", "MotionGroupTransforms"}},
    };

    Dice dice;
    for (const Rule& rule : rules) {
        for (const Handle& table : handles(db)) {
            // Puts edit a row if its key is present, so small tables hold just a few rows
            // afterwards. This also refills what the rule before removed.
            for (int i = 0; i < 60; ++i) table.put(dice);
        }
        // Removing a labelled point adds a fresh point to carry the label, which would be a row
        // that the expected listing lacks.
        db.GetPointLabels().clear();
        // Points and caddy structures have too few keys to leave a reference to id 1 to chance.
        // These two edits make sure that the rules for motion groups and structures find a row to
        // remove.
        db.GetPoints().edit(PointId(2), MotionGroupId(1));
        db.GetCaddyStructures().edit(SensorId(2), StructureId(1));

        std::map<std::string, Listing> expected;
        for (const tdb_table_common* table : db.GetTables()) {
            Listing& rows = expected[table->name] = list(*table);
            // Tables outside the rule are expected to stay whole, and they are compared below too,
            // so a cascade that takes too much also fails.
            if (!rule.tables.contains(table->name)) continue;
            const auto names = table->field_names();
            const auto column = std::ranges::find(names, rule.column) - names.begin();
            const auto refers = [&](const auto& row) { return row.at(column) == tdb_variant(1); };
            // A rule that matches no row would prove nothing, so at least one must be erased. If
            // the column name were not found, `at` would throw.
            ASSERT_GT(std::erase_if(rows, refers), 0u) << table->name;
        }
        ASSERT_TRUE(rule.removeOne());
        for (const tdb_table_common* table : db.GetTables()) {
            EXPECT_EQ(list(*table), expected[table->name]) << rule.column << " in " << table->name;
        }
    }
}

TEST_F(Database, CascadedRowsAreRecordedInKeyOrderAfterTheirParent) {
    const FrameId frame = db.GetFrames().add();
    const TImageId image{frame, SensorId(0)};
    // Its low 32 bits are 0, the same as those of the first frame. The row survives only if the
    // cascade compares whole 64-bit ids.
    const TImageId farImage{FrameId(std::uint64_t{1} << 32), SensorId(0)};
    auto& detections = db.GetDetections();
    // Added out of order on purpose. The removals must be recorded as 0, 1, 2 whatever the order
    // of insertion, so that undoing brings back 2, then 1, then 0.
    for (const int index : {1, 2, 0}) detections.add({image, Point2DIndex(index)}, {});
    detections.add({farImage, Point2DIndex(0)}, {});
    db.ClearHistory();

    db.GetFrames().remove(frame);
    EXPECT_EQ(detections.size(), 1u);
    for (const int index : {2, 1, 0}) {
        db.Undo();
        EXPECT_EQ(detections.keys().front().second, Point2DIndex(index));
    }
    // Three undos restored the three detections one by one; the removal of the frame itself is
    // still to be undone.
    EXPECT_THAT(undoLines(), ElementsAre("table : remove from Frames"));
}

TEST_F(Database, ARemovedPointLeavesItsLabelToAFreshOne) {
    for (const int id : {0, 1}) {
        // Different groups show what the fresh point inherits: removing point 0 creates point 2,
        // which takes group 1000 and the label "chin", now listed after "brow".
        db.GetPoints().add(PointId(id), MotionGroupId(1000 + id));
        db.GetPointLabels().push_back(PointId(id), id == 0 ? "chin" : "brow");
    }
    db.GetPoints().remove(PointId(0));
    EXPECT_THAT(db.GetPoints().keys(), ElementsAre(PointId(1), PointId(2)));
    EXPECT_THAT(db.GetPoints().values(), ElementsAre(MotionGroupId(1001), MotionGroupId(1000)));
    EXPECT_THAT(db.GetPointLabels().ordered_rows(),
                ElementsAre(std::pair(PointId(1), "brow"), std::pair(PointId(2), "chin")));
}

TEST_F(Database, WhatLiesBesideTheTablesIsUndoneWithThem) {
    for (const int start : {1000, 5000}) {  // two imports
        // The compound joins both settings into one step, so a single undo must take back the
        // timecode and the SVG together.
        db.StartCompound("import");
        db.SetTimecodeData({.StartCaptureFrameNumber = static_cast<unsigned>(start)});
        db.SetHeadBarSVG(std::to_string(start));
        db.EndCompound("import");
    }
    db.Undo();
    EXPECT_EQ(db.m_TimecodeData.at(0).StartCaptureFrameNumber, 1000u);
    EXPECT_EQ(db.m_HeadBarSVG, "1000");
    db.Undo();
    EXPECT_THAT(db.m_TimecodeData, IsEmpty());
    db.Redo();
    db.Redo();
    EXPECT_EQ(db.m_TimecodeData.at(0).StartCaptureFrameNumber, 5000u);
    EXPECT_EQ(db.m_HeadBarSVG, "5000");
}

TEST_F(Database, ClearLeavesNothingToRedo) {
    db.GetFrames().add();
    db.GetFrames().add();
    db.Undo();
    db.m_HeadBarSVG = "<svg/>";
    db.m_TimecodeData.emplace_back();
    db.EndCompound("unmatched");
    // Two adds and one undo make three. Writing the members directly and ending a compound that
    // was never started notify nobody.
    EXPECT_EQ(std::exchange(notifications, 0), 3);

    db.Clear();
    EXPECT_EQ(notifications, 27);
    // The undone add was still open to redo before Clear. If Clear kept it, this call would bring
    // a frame back.
    db.Redo();
    EXPECT_TRUE(db.IsEqualExact(VDatabase()));
    EXPECT_THAT(db.m_TimecodeData, IsEmpty());
}

TEST_F(Database, AFailedCompoundEditLeavesNoTrace) {
    // Adds one frame in the outer edit and one in a nested edit, then lets `finish` decide between
    // success, refusal and an exception. The nested edit closes before TryCompound learns the
    // outcome, so a rollback has to cover a finished inner edit too.
    const auto addThen = [&](const std::function<bool()>& finish) {
        return db.TryCompound("try", [&] {
            db.GetFrames().add();
            const VScopedCompoundEdit inner(shared, "inner");
            db.GetFrames().add();
            return finish();
        });
    };
    EXPECT_TRUE(addThen([] { return true; }));
    EXPECT_FALSE(addThen([] { return false; }));
    EXPECT_THROW(addThen([]() -> bool { throw std::runtime_error("change"); }), std::runtime_error);
    // Runs during the rollback of the next attempt. Its exception gets out, yet the rollback must
    // still be complete.
    db.GetFrames().undo_redo.Add([](auto&&...) { throw std::runtime_error("subscriber"); });
    EXPECT_THROW(addThen([] { return false; }), std::runtime_error);

    EXPECT_THAT(db.GetFrames().keys(), ElementsAre(FrameId(0), FrameId(1)));
    EXPECT_THAT(undoLines(), ElementsAre("try"));
    EXPECT_THAT(db.redo_stack(), IsEmpty());
    // One for each of the four attempts, whether it was kept, refused or ended by an exception.
    EXPECT_EQ(notifications, 4);
}

TEST_F(Database, AThrowingListenerDoesNotHideAnUndo) {
    db.GetFrames().add();
    db.GetFrames().undo_redo.Add([](auto&&...) { throw std::runtime_error("listener"); });
    notifications = 0;
    // Each call passes the listener's exception on, but only after doing its work: the frame goes,
    // returns and goes again, with one notification each time.
    EXPECT_THROW(db.Undo(), std::runtime_error);
    EXPECT_THROW(db.Redo(), std::runtime_error);
    EXPECT_THROW(db.UndoAll(), std::runtime_error);
    EXPECT_TRUE(db.GetFrames().empty());
    EXPECT_EQ(notifications, 3);
}

TEST_F(Database, NoTableDiesUnderAPostedCallback) {
    const auto worker = std::make_shared<NotificationSystem::VAsioPostalService>("Worker", 1);
    auto& sticks = db.GetSticks();  // is destroyed long before the sensors
    sticks.add({});
    std::promise<void> started;
    std::vector<std::size_t> sticksSeen;
    db.GetSensors().post_change.Add(
        [&](auto&&...) {
            // A second call would throw, as a promise can be set only once, so this also relies on
            // a single callback for the one added sensor.
            started.set_value();
            // Gives the destruction on the main thread time to reach the sticks, if it did not
            // wait for the callback.
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
            sticksSeen.push_back(sticks.keys().size());
        },
        worker);
    db.GetSensors().add({});
    // Without this wait the database could be gone before the callback had begun, and the test
    // would miss the case it is about.
    started.get_future().wait();
    // Must not return before the callback has finished. The next line then reads `sticksSeen`
    // without a lock.
    shared.reset();
    EXPECT_THAT(sticksSeen, ElementsAre(1));
}

TEST_F(Database, ComparesExactlyOrTolerantly) {
    VDatabase other;
    // The other database alone has this row and still counts as equal, so point properties take no
    // part in the comparison.
    other.GetPointProperties().add(PointId(0), {});
    EXPECT_TRUE(db.IsEqualExact(other));

    db.GetHeadBarPoints().add(PointId(0), {1, 2, 3});
    // The difference of 1e-13 survives in a double near 3, so it is visible to the exact
    // comparison and within the tolerance of the other.
    other.GetHeadBarPoints().add(PointId(0), {1, 2, 3 + 1e-13});
    EXPECT_TRUE(db.IsEqual(other));
    EXPECT_FALSE(db.IsEqualExact(other));

    other.GetFrames().add();
    EXPECT_FALSE(db.IsEqual(other));
    testing::internal::CaptureStderr();
    db.PrintComparison(other);
    const std::string report = testing::internal::GetCapturedStderr();
    // A 1 marks an equal part and a 0 a different one; the frames differ by the row just added.
    EXPECT_THAT(report, testing::StartsWith("m_Sensors : 1\nm_Frames : 0\nm_Sequences : 1\n"));
    EXPECT_THAT(report, testing::EndsWith("m_StabilizationTransforms : 1\nm_HeadBarSVG : 1\n"));
    EXPECT_EQ(std::ranges::count(report, '\n'), 26);
}

TEST_F(Database, TablesAndDatabasesMayOutliveEachOther) {
    db.GetFrames().add();
    const auto tables = std::make_shared<VDatabase::VImpl>();
    db.SetImpl(tables, true);
    // The recorded step belongs to the tables that were just replaced, and undoing must cope with
    // that.
    db.Undo();
    EXPECT_EQ(db.GetTables().size(), 26u);

    db.SetImpl(tables, false);
    EXPECT_THAT(db.redo_stack(), IsEmpty());
    notifications = 0;
    // Changing the tables directly, without going through the database, still reaches the
    // listeners of the database that uses them.
    tables->m_Frames.add();
    EXPECT_EQ(notifications, 1);

    shared.reset();
    // The tables live on through `tables`. They must no longer call into the destroyed database,
    // so the count stays at 1.
    tables->m_Frames.add();
    EXPECT_EQ(notifications, 1);
}

}  // namespace
