/*
 * Runs the annotation store against real databases and checks what it gives back. The Store
 * fixture sends random actions to the annotation manager and records the accepted ones in Model,
 * which replays them without a database; expectModel then compares both at chosen offsets. Tests
 * rebuild the store over the same database to see what was really saved, drop archive slices,
 * which shifts later offsets down, and rename tables, hold locks or cut connections to make
 * statements fail midway. The last tests play the stored actions to a client's list and feed
 * whole, shortened and altered commands to the manager.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <random>

#include "core/src/strell/database/Sql.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/database/AnnotationDeliverer.h"
#include "quarnel/strell/protocol/AnnotationHandler.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/support/Mutator.h"
#include "tests/support/archive/TestStore.h"

namespace quarnel::test {

namespace {

using namespace strell;
using Action = AnnotationAction;
using Payloads = tools::SampleAnnotationUtilities;
using Offset = unsigned long long;
/// What is on the screen: each annotation as text.
using Scene = std::map<unsigned int, std::string>;

// Pasted into SQL as it stands, the quote would end the string literal and the rest would be read
// as statements, so it serves as author and description wherever such text must come back
// unchanged. It holds no '@', which Model::at relies on when it cuts a description in two.
constexpr char kHostile[] = "'); DROP TABLE x;--\\";

// The part before the read offset counts too, so a payload that something has already read from is
// still sized whole. An empty payload skips the copy, as data() of an empty vector may be null.
Bytes bytesOf(const Buffer& buffer) {
    Bytes bytes(buffer.getReadOffset() + buffer.getLength());
    if (!bytes.empty()) buffer.copy(bytes.data());
    return bytes;
}

// Leaves the position out, because a move changes only that; describe adds it behind an '@'. Type,
// author and hexadecimal payload contain no '@' themselves, so the first one found marks where the
// position starts.
std::string contentOf(const Annotation& annotation) {
    return std::to_string(annotation.getType()) + annotation.getAuthor() +
           toHex(bytesOf(*annotation.getPayload()));
}

std::string describe(const Annotation& annotation) {
    return contentOf(annotation) + '@' + std::to_string(annotation.getPosition().getX());
}

/// An independent record of what was done, in the order of doing it.
struct Model {
    struct Step {
        Offset offset;
        Action::EventEnum event;
        unsigned int id;
        std::string content;
        int x;
    };
    // A multimap keeps equal keys in the order of insertion, so actions at one offset are replayed
    // in the order they were done, even when actions at other offsets came in between.
    std::multimap<Offset, Step> steps;

    // Replays the steps up to and including the offset. A move keeps the text before the '@' and
    // replaces only the number, while a modification replaces both. With a creation at 10 with x =
    // 4 and a move at 20 to x = 9, at(15) ends in "@4" and at(20) in "@9".
    Scene at(Offset offset) const {
        Scene scene;
        for (const auto& [where, step] : steps) {
            if (where > offset) break;
            // Actions are not done in the order of their offsets, so a clear at 10 may be added
            // after a move at 99 was accepted. The later move then finds nothing to act on and
            // must not bring the annotation back through scene[step.id].
            if (step.event != Action::CREATE && !scene.contains(step.id)) continue;
            std::string& text = scene[step.id];
            text = (step.event == Action::MOVE ? text.substr(0, text.find('@')) : step.content) +
                   '@' + std::to_string(step.x);
            if (step.event == Action::CLEAR) scene.erase(step.id);
        }
        return scene;
    }
};

// Each test starts with an empty model, one recorded archive and a store over its own database and
// directory. Derived expectations hold only if changes go through act; a test that calls the
// manager directly has to allow for what the model does not know.
class Store : public testing::TestWithParam<Dbms> {
protected:
    Store() {
        restart();
        id = store->record(archive);
    }

    // Destroys the old store before it builds the next one over the same database and directory.
    // Nothing kept in memory survives, so what a test sees afterwards has come from the tables.
    void restart() { store.emplace(database, home.path()); }

    /// A random action, which the manager refuses outside the annotation's lifetime.
    void act(Offset offset, Action::EventEnum event) {
        Buffer payload;
        const int x = static_cast<int>(random());
        // The ID lies between 1 and the number of annotations created so far. While there are none
        // it is 1, which the manager has to refuse to move or modify. A creation replaces it with
        // a new ID, which is why the model reads the ID only after the call.
        Annotation annotation(1 + random() % std::max(created, 1u), 1 + random() % 3, &payload,
                              kHostile, {x, 0}, 0xFFFF'FFFF);
        // Gives 0, 5000 or 10000 bytes, so that empty payloads occur as well as large ones. As
        // text the bytes are written in hexadecimal, which doubles the length.
        const Bytes bytes = randomBytes(random() % 3 * 5000, random());
        if (annotation.getType() == TestStore::kBinary) payload.write(bytes.data(), bytes.size());
        if (annotation.getType() == TestStore::kText) Payloads::setText(&annotation, toHex(bytes));
        if (annotation.getType() == TestStore::kSymbol) {
            Payloads::setSymbol(&annotation, random(), 6, 4);
        }

        AnnotationManager& manager = store->annotations;
        const bool isDone = event == Action::CREATE ? manager.create(annotation, id, offset, "")
                            : event == Action::MOVE
                                ? manager.move(id, offset, annotation.getID(), {x, 0})
                            : event == Action::MODIFY ? manager.modify(id, offset, annotation, "")
                                                      : manager.clear(annotation, id, offset);
        // The model must be asked before the new step goes into it. A creation has to succeed, and
        // a move or modification has to succeed exactly when the model shows the annotation at
        // that offset. The result of a clear is not checked here, only recorded if it was
        // accepted.
        if (event != Action::CLEAR) {
            EXPECT_EQ(isDone,
                      event == Action::CREATE || model.at(offset).contains(annotation.getID()));
        }
        if (!isDone) return;
        created += event == Action::CREATE;
        model.steps.insert({offset, {offset, event, annotation.getID(), contentOf(annotation), x}});
    }

    void actAtRandom(int count) {
        for (int round = 0; round < count; ++round) {
            // Of six rounds one creates, one clears and four change something, so 150 rounds try
            // 25 creations. The first round creates, which gives the following ones an annotation
            // to work on.
            constexpr Action::EventEnum kEvents[] = {Action::CREATE, Action::MOVE,   Action::MODIFY,
                                                     Action::MOVE,   Action::MODIFY, Action::CLEAR};
            act(offsets[random() % offsets.size()], kEvents[round % 6]);
        }
    }

    // The caller owns the actions that getStatus hands out. They are turned into text before
    // deallocate frees them, so the scene keeps no pointer into them.
    Scene status(Offset offset) {
        AnnotationManager::Actions statuses;
        EXPECT_TRUE(store->annotations.getStatus(id, offset, statuses, false));
        Scene scene;
        for (const Action* action : statuses) {
            scene[action->getAnnotation()->getID()] = describe(*action->getAnnotation());
        }
        Action::deallocate(statuses);
        return scene;
    }

    // After a drop the store counts from the new start of the archive, while the model keeps the
    // old offsets. With 100 bytes removed, old offset 105 is asked for as 5; offsets before the
    // cut no longer exist and are skipped. Comparing inside EXPECT_TRUE keeps long payloads out of
    // the failure message.
    void expectModel(Offset removed = 0) {
        for (const Offset offset : offsets) {
            if (offset < removed) continue;
            EXPECT_TRUE(status(offset - removed) == model.at(offset)) << "at " << offset;
        }
    }

    // The order of these members matters: they are destroyed from last to first, so the store goes
    // while its database and directory still exist.
    TestDatabase database{GetParam()};
    TemporaryDirectory home;
    std::optional<TestStore> store;
    Archive archive;
    ArchiveID id;

    // 99 and 100 lie on both sides of the end of a slice of 100 bytes, and 105 is where a further
    // slice of 5 bytes ends. The last two do not fit in 32 bits, so an offset cut short anywhere
    // on its way to the tables and back would show.
    const std::vector<Offset> offsets = {0, 10, 99, 100, 105, 1ULL << 32, (1ULL << 40) + 1};
    std::mt19937 random{7};
    unsigned int created = 0;
    Model model;
};

INSTANTIATE_TEST_SUITE_P(, Store, testing::Values(Dbms::SQLite, Dbms::PostgreSQL));

TEST_P(Store, ArchivesAreNamedApartDescribedAndRemoved) {
    TestDatabase keyed(GetParam(), ArchiveID::UUID_ID);
    const std::string relativeHome = std::filesystem::relative(home / "new");
    TestStore other(keyed, relativeHome + '/', ArchiveID::UUID_ID);
    ArchiveManager& archives = other.archives;
    ArchiveInformation first({}, "", "test", "", 0), second = first;
    ASSERT_TRUE(archives.newArchive(first, ".ts", archives.getArchivesHome(), false));
    ASSERT_TRUE(archives.newArchive(second, ".ts", archives.getArchivesHome(), false));
    EXPECT_TRUE(first.getFilename().starts_with(relativeHome + "/test-"));
    EXPECT_NE(first.getFilename(), second.getFilename());
    // newArchive has only reserved a name and an ID so far; an archive whose file does not exist
    // must not be handed out.
    EXPECT_FALSE(archives.getArchive(first.getID(), first)) << "it has no file yet";

    const ArchiveID key = other.record(archive, kHostile);
    archive.close();
    EXPECT_EQ(keyed.shell("SELECT DESCRIPTION FROM Archive WHERE DESCRIPTION <> ''"), kHostile);
    std::list<ArchiveInformation> found;
    // Taken as a LIKE pattern, "DR_P%--\" would match the stored description, since '_' stands for
    // the O and '%' for what follows. It must be searched for literally and find nothing, yet
    // succeed, so that the list holds only the one match of the next query.
    EXPECT_TRUE(archives.queryDescriptions(found, "DR_P%--\\", false));
    EXPECT_TRUE(archives.queryDescriptions(found, "DROP", true));
    ASSERT_EQ(found.size(), 1u);
    // A description with a zero byte inside, an ID of the kind this database does not use and an
    // ID that belongs to no archive must each be reported as a failure, not pass as an update of
    // nothing.
    EXPECT_FALSE(archives.updateDescription(key, std::string("a\0b", 3)));
    EXPECT_FALSE(archives.updateDescription(1, "of the other type"));
    EXPECT_FALSE(archives.updateDescription(ArchiveID(UUID()), "of no archive"));

    Buffer payload;
    Annotation annotation(0, TestStore::kBinary, &payload, "", {}, 0);
    ASSERT_TRUE(other.annotations.create(annotation, key, 0, ""));
    other.delivered = key;
    // Removal is refused as long as the archive is being delivered, and again when its table
    // cannot be reached. The file must outlast both refusals, or the database would go on naming
    // an archive that has lost its recording.
    EXPECT_FALSE(archives.removeArchive(found.front()));
    other.delivered.reset();
    keyed.shell("ALTER TABLE Archive RENAME TO Away");
    EXPECT_FALSE(archives.removeArchive(found.front()));
    EXPECT_TRUE(FileUtilities::fileExists(found.front().getFilename()));
    keyed.shell("ALTER TABLE Away RENAME TO Archive");
    EXPECT_TRUE(archives.removeArchive(found.front()));
    EXPECT_TRUE(std::filesystem::is_empty(home / "new"));
    EXPECT_EQ(keyed.shell("SELECT X FROM AnnotationAction; SELECT 1 FROM AnnotationBinary"), "");
    EXPECT_FALSE(other.annotations.create(annotation, key, 0, ""));
    // The table name becomes part of SQL statements and cannot be passed as a value, so initialize
    // must turn down one that carries a condition and a comment.
    EXPECT_FALSE(archives.initialize(home.path(), &keyed.dataSource(), "Archive WHERE 1=1 --",
                                     ArchiveID::UUID_ID));
}

TEST_P(Store, ArchivesCanBeRemovedFromAFullDisk) {
    /// Can delete nothing until a file has made room for it.
    struct FullDatabase : ODBCDataSource {
        using ODBCDataSource::execute;
        ResultSet* execute(ErrorEnum& error, unsigned int connection, const std::string& sql,
                           const std::vector<Value>& values) override {
            error = STORAGE_FULL;
            // Every DELETE is refused while the file exists, so the removal can succeed only if it
            // deletes the file on STORAGE_FULL and then tries the statement again. Any other
            // failure must leave the file in place, as the previous test shows.
            const bool isRefused = sql.starts_with("DELETE") && FileUtilities::fileExists(file);
            return isRefused ? nullptr : ODBCDataSource::execute(error, connection, sql, values);
        }
        std::string file;
    } full;
    ASSERT_TRUE(full.initialize(database.connectionString(), false));
    TestStore other(full, home.path());
    ArchiveInformation information;
    archive.close();
    ASSERT_TRUE(other.archives.getArchive(id, information));
    full.file = information.getFilename();
    EXPECT_TRUE(other.archives.removeArchive(information));
    EXPECT_EQ(database.shell("SELECT ID FROM Archive"), "");
}

TEST_P(Store, AnnotationsSurviveRestartsAndTheLossOfASlice) {
    actAtRandom(150);
    expectModel();
    restart();
    expectModel();

    const Bytes slice(100);
    Offset removed = 0;
    ASSERT_TRUE(archive.write(slice.data(), slice.size()));
    // The archive has a single slice, the one being written, and that cannot be dropped. Only
    // after newSlice is there a finished one of 100 bytes to remove.
    EXPECT_FALSE(store->archives.removeArchiveSlice(removed, archive));
    ASSERT_TRUE(archive.newSlice());
    ASSERT_TRUE(store->archives.removeArchiveSlice(removed, archive));
    ASSERT_EQ(removed, slice.size());
    expectModel(removed);
    restart();
    expectModel(removed);
}

TEST_P(Store, ADroppedSliceDoesNotWaitForTheDatabase) {
    actAtRandom(30);
    Archive other;
    const ArchiveID otherID = store->record(other);
    // Loads the other archive before the lock is taken, because its status is asked for below
    // while another connection holds the tables.
    EXPECT_TRUE(store->annotations.refreshAnnotationActions(otherID));
    const Bytes slice(100);
    ASSERT_TRUE(archive.write(slice.data(), slice.size()));
    ASSERT_TRUE(archive.newSlice());

    DataSource& source = database.dataSource();
    unsigned int writer = 0;
    ASSERT_TRUE(source.connect(writer));
    const bool isSQLite = GetParam() == Dbms::SQLite;
    // SQLite locks the whole database for writing with BEGIN IMMEDIATE, as a plain BEGIN would
    // take no lock yet. PostgreSQL locks the table by a separate statement, whose default mode
    // keeps out readers too, so a status that went to the table would hang there.
    ASSERT_TRUE(strell::run(source, writer, isSQLite ? "BEGIN IMMEDIATE" : "BEGIN", {}));
    ASSERT_TRUE(isSQLite || strell::run(source, writer, "LOCK TABLE AnnotationAction", {}));
    Offset removed = 0;
    EXPECT_TRUE(store->archives.removeArchiveSlice(removed, archive));
    // Who annotates waits for it, but not those who watch.
    auto annotating = std::async(std::launch::async, [&] {
        Annotation annotation(0, TestStore::kBinary, nullptr, "", {}, 0);
        return store->annotations.create(annotation, otherID, 1, "");
    });
    expectModel(removed);
    AnnotationManager::Actions none;
    EXPECT_TRUE(store->annotations.getStatus(otherID, 0, none, false));
    // The commit has to come before annotating.get(), since the creation cannot finish while this
    // connection holds the lock.
    strell::run(source, writer, "COMMIT", {});
    source.disconnect(writer);
    EXPECT_TRUE(annotating.get());
    expectModel(removed);

    // What the database refuses is made up for, even by the next server.
    ASSERT_TRUE(archive.write(slice.data(), 5));
    ASSERT_TRUE(archive.newSlice());
    // With the table of texts gone, the drop cannot be carried through in the database, yet it
    // must succeed for those who watch. The next store is built while the table is still missing
    // and must make up for the drop once it is back. In all 105 bytes are gone, so old offset 105
    // is asked for as 0.
    database.shell("ALTER TABLE AnnotationText RENAME TO Away");
    Offset more = 0;
    EXPECT_TRUE(store->archives.removeArchiveSlice(more, archive));
    expectModel(removed + more);
    restart();
    database.shell("ALTER TABLE Away RENAME TO AnnotationText");
    expectModel(removed + more);
    restart();
    expectModel(removed + more);
}

TEST_P(Store, AnotherServerFinishesWhatOneLeftOfADroppedSlice) {
    // The creations lie at offsets 0 to 89, so each change at 99 finds its annotation. This leaves
    // many actions inside the first slice that must be merged or shifted when it goes.
    for (int note = 0; note < 120; ++note) {
        act(note % 90, Action::CREATE);
        act(99, note % 2 ? Action::MOVE : Action::MODIFY);
    }
    const Bytes slice(100);
    Offset removed = 0;
    for (int drop = 0; drop < 2; ++drop) {
        ASSERT_TRUE(archive.write(slice.data(), drop == 0 ? 100 : 5));
        ASSERT_TRUE(archive.newSlice());
        Offset length = 0;
        ASSERT_TRUE(store->archives.removeArchiveSlice(length, archive));
        removed += length;
        Annotation late(0, TestStore::kBinary, nullptr, "", {}, 0);
        // Saved right after the drop and already counted from the new start, so finishing the drop
        // must not shift it a second time. The restart follows at once, without waiting for the
        // tables.
        ASSERT_TRUE(store->annotations.create(late, id, 1000, ""));
        restart();
        for (const Offset offset : {105, 500}) {
            EXPECT_TRUE(status(offset - removed) == model.at(offset)) << "at " << offset;
        }
        // The late annotations are not in the model, hence one more after the first drop and two
        // after the second. By then the first of them has moved from 1000 to 995 and still shows
        // at 1000, while neither shows at the offsets checked above.
        EXPECT_EQ(status(1000).size(), model.at(1000).size() + 1 + drop);
    }
}

TEST_P(Store, AnAnnotationKeepsItsPlaceWhenASliceGoesWhileItWaits) {
    struct SlowStore : TestStore {
        using TestStore::TestStore;
        // Called here and not left to the base class, because whileLoading and the override below
        // are gone by the time the base destructor runs.
        ~SlowStore() override { setResting(true); }
        bool getServiceStorage(ServiceStorage& storage, const std::string& serviceID) override {
            // The manager asks for the storage while it loads an archive, which makes this the
            // moment to slip something in. The exchange empties the hook before calling it, so a
            // request made from within the hook does not start it again.
            if (whileLoading) std::exchange(whileLoading, nullptr)();
            return TestStore::getServiceStorage(storage, serviceID);
        }
        std::function<void()> whileLoading;
    } slow(database, home.path());
    const Bytes slice(100);
    ASSERT_TRUE(archive.write(slice.data(), slice.size()));
    ASSERT_TRUE(archive.newSlice());
    slow.whileLoading = [&] {
        Offset removed = 0;
        EXPECT_TRUE(slow.archives.removeArchiveSlice(removed, archive));
    };
    Annotation annotation(0, TestStore::kBinary, nullptr, "", {}, 0);
    ASSERT_TRUE(slow.annotations.create(annotation, id, 150, ""));
    EXPECT_FALSE(slow.whileLoading);
    AnnotationManager::Actions actions;
    ASSERT_TRUE(slow.annotations.getAnnotationActions(id, actions));
    ASSERT_EQ(actions.size(), 1u);
    // The creation was asked for at 150, and 100 bytes vanished while it waited for the archive to
    // load. It must end up at 50, or it would point 100 bytes too far into the recording.
    EXPECT_EQ(actions.front()->getOffset(), 50u);
    Action::deallocate(actions);
}

TEST_P(Store, ADropKeepsTheStateThoughPayloadsCannotFollow) {
    Buffer payload;
    Annotation annotation(0, TestStore::kText, &payload, "", {}, 0);
    ASSERT_TRUE(Payloads::setText(&annotation, "truck"));
    ASSERT_TRUE(store->annotations.create(annotation, id, 10, ""));
    ASSERT_TRUE(store->annotations.modify(id, 20, annotation, ""));
    ASSERT_TRUE(store->annotations.move(id, 90, annotation.getID(), {1, 0}));
    // Done last but placed before the move at 90. The state at the cut must follow the offsets and
    // keep x = 1; taking the latest call instead would give x = 2.
    ASSERT_TRUE(store->annotations.move(id, 50, annotation.getID(), {2, 0}));
    const Scene before = status(100);
    const Bytes slice(100);
    ASSERT_TRUE(archive.write(slice.data(), slice.size()));
    ASSERT_TRUE(archive.newSlice());

    database.shell("ALTER TABLE AnnotationText RENAME TO Away");
    Offset removed = 0;
    EXPECT_TRUE(store->archives.removeArchiveSlice(removed, archive));
    // No annotation has the ID 99, so nothing is removed. Without this wait the table might be
    // back before the drop had tried to use it, and the failure would not happen.
    store->annotations.removeAnnotation(id, 99);  // Waits for the tables.
    database.shell("ALTER TABLE Away RENAME TO AnnotationText");
    restart();
    EXPECT_EQ(status(0), before);
}

/// As little as a payload store needs: it finds texts by their offsets, and only subtracts.
struct PlainPayloads : AnnotationPayloadArchive {
    // Creates its table without asking whether it exists, so a database takes one instance only.
    // The test therefore keeps this object while it rebuilds the store around it.
    explicit PlainPayloads(TestDatabase& database)
        : AnnotationPayloadArchive(&database.dataSource()) {
        database.shell(
            R"(CREATE TABLE Note (ARCHIVE_ID INTEGER, "offset" BIGINT, ANNOTATION_ID INTEGER,
                                  CONTENT TEXT))");
    }

    // The condition is added behind the statement, so its values must follow the statement's own
    // to match the order of the question marks.
    Rows execute(unsigned int connection, const std::string& sql, const Values& values,
                 const Condition& where = {}) {
        return strell::run(*_dataSource, connection, sql + where.sql, values + where.values);
    }
    // The offset is passed apart from the action, because an update looks for the row where the
    // action used to be, while the action already carries its new offset.
    Condition whereIs(Action* action, const ArchiveID& archive, Offset offset) {
        return whereAnnotation(*_dataSource, archive, *action, offset);
    }
    static std::string textOf(Action* action) {
        std::string text;
        Payloads::getText(action->getAnnotation(), text);
        return text;
    }

    // False if the query fails and also if there is no row, so a payload that is gone counts as
    // unread and does not become an empty text.
    bool read(Action* action, const ArchiveID& archive, unsigned int connection) override {
        const Rows rows = execute(connection, "SELECT CONTENT FROM Note", {},
                                  whereIs(action, archive, action->getOffset()));
        std::string text;
        return rows && !rows->isEmpty() && readValues(*rows, text) &&
               Payloads::setText(action->getAnnotation(), text);
    }
    bool insert(Action* action, const ArchiveID& archive, unsigned int connection,
                const std::string&) override {
        return execute(connection, "INSERT INTO Note VALUES (?, ?, ?, ?)",
                       {toValue(archive), toValue(action->getOffset()),
                        toValue(action->getAnnotation()->getID()), textOf(action)}) != nullptr;
    }
    // Tells whether the statement ran, not whether a row was there to delete. The same holds for
    // adjust and update.
    bool remove(Action* action, const ArchiveID& archive, unsigned int connection) override {
        return execute(connection, "DELETE FROM Note", {},
                       whereIs(action, archive, action->getOffset())) != nullptr;
    }
    // Shifts all rows of the archive without regard to the cut: after 100 bytes, 150 becomes 50,
    // but a row left at 10 would become -90. Rows that still matter from before the cut have to be
    // given a new offset by update.
    bool adjust(const ArchiveID& archive, Offset amount, unsigned int connection) override {
        return execute(connection,
                       R"(UPDATE Note SET "offset" = "offset" - ? WHERE ARCHIVE_ID = ?)",
                       {toValue(amount), toValue(archive)}) != nullptr;
    }
    bool update(Action* action, const ArchiveID& archive, Offset previousOffset,
                unsigned int connection) override {
        return execute(connection, R"(UPDATE Note SET "offset" = ?, CONTENT = ?)",
                       {toValue(action->getOffset()), textOf(action)},
                       whereIs(action, archive, previousOffset)) != nullptr;
    }
};

TEST_P(Store, AnnotationsLiveAcrossADropAlsoWithAPlainPayloadStore) {
    struct PlainStore : TestStore {
        PlainStore(TestDatabase& database, const std::string& home, PlainPayloads& plain)
            : TestStore(database, home), plain(plain) {}
        bool getServiceStorage(ServiceStorage& storage, const std::string&) override {
            storage.payloadArchive = &plain;
            return true;
        }
        PlainPayloads& plain;
    };
    PlainPayloads plain(database);
    std::optional<PlainStore> own(std::in_place, database, home.path(), plain);
    const auto textsAt = [&](Offset offset) {
        AnnotationManager::Actions statuses;
        EXPECT_TRUE(own->annotations.getStatus(id, offset, statuses, false));
        std::vector<std::string> texts;
        for (Action* action : statuses) texts.push_back(PlainPayloads::textOf(action));
        Action::deallocate(statuses);
        return texts;
    };

    Buffer payload;
    // Each text names what happens to its annotation before the cut. The last one is created and
    // edited at the same offset 10, although a row of Note has no action number to tell the two
    // payloads apart. Only "ended" is cleared, which leaves four texts at 100.
    for (const char* text : {"still", "ended", "moved", "edited", "edited at once"}) {
        const std::string change = text;
        Annotation note(0, TestStore::kText, &payload, "", {}, 0);
        Payloads::setText(&note, change.starts_with("edited") ? "first" : text);
        ASSERT_TRUE(own->annotations.create(note, id, 10, ""));
        Payloads::setText(&note, text);
        if (change == "ended") own->annotations.clear(note, id, 50);
        if (change == "moved") own->annotations.move(id, 50, note.getID(), {1, 0});
        if (change == "edited") own->annotations.modify(id, 50, note, "");
        if (change == "edited at once") own->annotations.modify(id, 10, note, "");
    }
    const auto expected = textsAt(100);
    ASSERT_EQ(expected.size(), 4u);
    const Bytes slice(100);
    // The second drop starts from what the first one left at offset 0, so a state that was merged
    // once must survive being merged again.
    for (int drop = 0; drop < 2; ++drop) {
        ASSERT_TRUE(archive.write(slice.data(), slice.size()) && archive.newSlice());
        Offset removed = 0;
        EXPECT_TRUE(own->archives.removeArchiveSlice(removed, archive));
        own->annotations.removeAnnotation(id, 99);  // Waits for the tables.
        own.emplace(database, home.path(), plain);
        EXPECT_EQ(textsAt(0), expected);
    }
}

TEST_P(Store, TablesWithoutActionNumbersGetThem) {
    for (Offset offset = 1; offset < 100; ++offset) act(offset, Action::CREATE);
    // All twelve share one offset, so once the action numbers are gone the offset alone cannot
    // tell which edit came last.
    for (int edit = 0; edit < 12; ++edit) act(100, Action::MODIFY);  // Where the first slice ends.
    for (Offset offset = 101; offset < 200; ++offset) act(offset, Action::EventEnum(random() % 4));
    const std::pair<std::string, std::string> tables[] = {
        {"AnnotationAction", "EVENT_ID, TYPE, AUTHOR, X, Y, SOURCE"},
        {"AnnotationBinary", "BINARY_DATA"},
        {"AnnotationText", "ANNOTATION_TEXT"},
        {"AnnotationSymbol", "ID, WIDTH, HEIGHT"}};
    for (const auto& [table, columns] : tables) {
        // Copies the named columns and leaves ACTION_NUMBER out. CREATE TABLE AS takes over
        // neither keys nor indexes, so the store finds bare tables when it starts again.
        database.shell("CREATE TABLE Old AS SELECT ARCHIVE_ID, \"offset\", ANNOTATION_ID, " +
                       columns + " FROM " + table + "; DROP TABLE " + table +
                       "; ALTER TABLE Old RENAME TO " + table);
    }
    restart();
    expectModel();

    const Bytes slice(100);
    for (const Offset end : {100, 150}) {
        Offset removed = 0;
        // The slices are 100 and then 50 bytes long, so the ends 100 and 150 are the totals
        // removed, which is what expectModel expects.
        ASSERT_TRUE(archive.write(slice.data(), 200 - end) && archive.newSlice());
        ASSERT_TRUE(store->archives.removeArchiveSlice(removed, archive));
        expectModel(end);
        // More than 99 annotations may exist here, so the wait uses an ID beyond the possible 198;
        // 99 would remove a real one.
        store->annotations.removeAnnotation(id, 999);  // Waits for the tables.
        restart();
        expectModel(end);
    }
    for (const auto& [table, columns] : tables) {
        // Succeeds only if the index exists, which proves that the store built it anew after the
        // copy had lost it.
        EXPECT_NO_THROW(database.shell("DROP INDEX " + table + "ByAnnotation"));
    }
}

TEST_P(Store, PayloadsMayLieInABinaryColumn) {
    actAtRandom(30);
    if (GetParam() == Dbms::PostgreSQL) {
        database.shell(
            "ALTER TABLE AnnotationBinary ALTER BINARY_DATA TYPE BYTEA "
            "USING convert_to(BINARY_DATA, 'UTF8')");
    } else {
        // SQLite gives a type to each value and not to the column, so one table can hold both
        // kinds: payloads of odd annotation IDs become blobs and those of even IDs stay text. Both
        // have to be read back alike.
        database.shell(
            "ALTER TABLE AnnotationBinary RENAME TO Old;"
            "CREATE TABLE AnnotationBinary (ARCHIVE_ID INTEGER, ACTION_NUMBER INTEGER,"
            " OFFSET BIGINT, ANNOTATION_ID INTEGER, BINARY_DATA BLOB);"
            "INSERT INTO AnnotationBinary SELECT ARCHIVE_ID, ACTION_NUMBER, OFFSET, ANNOTATION_ID,"
            " CASE WHEN ANNOTATION_ID % 2 THEN CAST(BINARY_DATA AS BLOB) ELSE BINARY_DATA END"
            " FROM Old");
    }
    restart();
    expectModel();
    actAtRandom(30);
    restart();
    expectModel();
}

TEST_P(Store, OnlyAnActionWhosePayloadIsGoneIsDeleted) {
    Buffer payload;
    Annotation annotation(0, TestStore::kText, &payload, "", {}, 0);
    for (const char* text : {"first", "second", "third"}) {
        Payloads::setText(&annotation, text);
        // Only the first round finds the ID still 0 and creates; the creation sets it, so the
        // other two modify the same annotation at the same offset. This gives the actions numbers
        // 1, 2 and 3.
        ASSERT_TRUE(annotation.getID() == 0 ? store->annotations.create(annotation, id, 5, "")
                                            : store->annotations.modify(id, 5, annotation, ""));
    }
    database.shell("ALTER TABLE AnnotationText RENAME TO Away");
    // A missing table says nothing about single payloads, so loading must fail without deleting an
    // action. Once the table can be read and only "second" has no row, just action 2 may go, which
    // leaves 1 and 3.
    EXPECT_FALSE(store->annotations.refreshAnnotationActions(id));
    database.shell(
        "DELETE FROM Away WHERE ANNOTATION_TEXT = 'second';"
        "ALTER TABLE Away RENAME TO AnnotationText;");
    EXPECT_TRUE(store->annotations.refreshAnnotationActions(id));
    EXPECT_EQ(database.shell("SELECT ACTION_NUMBER FROM AnnotationAction ORDER BY 1"), "1\n3");

    // Two actions of this annotation lie at offset 5, and the event picks the modification. Its
    // text "third" must go with it, while the one of the creation stays.
    EXPECT_TRUE(store->annotations.removeAnnotationAction(id, {Action::MODIFY, 5, &annotation}));
    EXPECT_EQ(database.shell("SELECT ANNOTATION_TEXT FROM AnnotationText"), "first");
}

TEST_P(Store, WhatTheTablesRefuseIsReportedAndChangesNoAnnotation) {
    Buffer payload;
    Annotation annotation(0, TestStore::kText, &payload, "", {}, 0);
    Payloads::setText(&annotation, "kept");
    ASSERT_TRUE(store->annotations.create(annotation, id, 500, ""));
    const Scene before = status(500);

    database.shell("ALTER TABLE AnnotationText RENAME TO Away");
    Action later(Action::CREATE, 600, &annotation);
    EXPECT_FALSE(store->annotations.modify(id, 550, annotation, ""));
    // Would move the action from 500 to 600 together with its payload. As the payload cannot
    // follow, the change to the action must be undone too, and the offset read below is still 500.
    EXPECT_FALSE(store->actions.update(id, &later, 500, &store->payloads));
    restart();
    EXPECT_FALSE(store->annotations.handleArchiveSliceRemoval(id, 100)) << "it cannot be loaded";
    EXPECT_TRUE(store->annotations.handleArchiveSliceRemoval(ArchiveID(99), 100));
    database.shell("ALTER TABLE Away RENAME TO AnnotationText");
    EXPECT_EQ(database.shell("SELECT a.OFFSET FROM AnnotationAction a"), "500");
    EXPECT_EQ(status(500), before);

    database.shell("ALTER TABLE AnnotationAction RENAME TO Away");
    // The refusal must reach the caller, as otherwise an annotation would vanish from the screen
    // and come back with the next restart.
    EXPECT_FALSE(store->annotations.removeAnnotation(id, annotation.getID()));
    database.shell("ALTER TABLE Away RENAME TO AnnotationAction");
    restart();
    EXPECT_EQ(status(500), before);
}

TEST_P(Store, PayloadsAreFoundThoughTheirOffsetsWereNotShifted) {
    actAtRandom(30);
    // With the payload rows 7 bytes away from their actions, the offset cannot be what joins them;
    // the action number, which is unchanged, still can.
    for (const std::string table : {"Binary", "Text", "Symbol"}) {
        database.shell("UPDATE Annotation" + table + R"( SET "offset" = "offset" + 7)");
    }
    restart();
    expectModel();
}

TEST_P(Store, AnUpdateMayChangeTheEvent) {
    Buffer payload;
    Annotation annotation(0, TestStore::kText, &payload, "", {}, 0);
    Payloads::setText(&annotation, "first");
    ASSERT_TRUE(store->annotations.create(annotation, id, 5, ""));
    ASSERT_TRUE(store->annotations.move(id, 6, annotation.getID(), {}));
    // Turns action 2, the move, into another event and returns its number and its text. As a
    // modification it needs a text row that a move does not have; as a clear that row must go
    // again, so the second query then gives nothing.
    const auto update = [&](Action::EventEnum event) {
        Action action(event, 6, &annotation);
        EXPECT_TRUE(store->actions.update(id, &action, 6, &store->payloads));
        return database.shell(
            "SELECT EVENT_ID FROM AnnotationAction WHERE ACTION_NUMBER = 2;"
            "SELECT ANNOTATION_TEXT FROM AnnotationText WHERE ACTION_NUMBER = 2;");
    };
    Payloads::setText(&annotation, "second");
    EXPECT_EQ(update(Action::MODIFY), "2\nsecond");
    EXPECT_EQ(update(Action::CLEAR), "3");
}

TEST_P(Store, AReaderHoldsUpNoAnnotation) {
    DataSource& source = database.dataSource();
    unsigned int reader = 0;
    ASSERT_TRUE(source.connect(reader));
    ASSERT_TRUE(strell::run(source, reader, "BEGIN", {}));
    // The first SELECT is what makes the transaction hold a view of the data. In SQLite's rollback
    // journal mode such a reader would keep a writer from committing; here the creation, which act
    // expects to succeed, must get through.
    ASSERT_TRUE(strell::run(source, reader, "SELECT COUNT(*) FROM Archive", {}));
    act(0, Action::CREATE);
    strell::run(source, reader, "COMMIT", {});
    source.disconnect(reader);
}

TEST_P(Store, ThreadsShareIt) {
    constexpr int kThreads = 3, kRounds = 5;
    // Uses the manager and status but not act, because the model, the counter and the random
    // generator of the fixture have no lock. Each thread has its own archive and annotation and
    // shares only the store.
    const auto work = [&] {
        for (int round = 0; round < kRounds; ++round) {
            Archive own;
            Buffer payload;
            Annotation annotation(0, TestStore::kBinary, &payload, "", {}, 0);
            EXPECT_TRUE(store->annotations.create(annotation, store->record(own), 0, ""));
            EXPECT_TRUE(store->annotations.create(annotation, id, round, ""));
            EXPECT_TRUE(status(round).contains(annotation.getID()));
            EXPECT_TRUE(store->archives.removeArchive(own));
        }
    };
    std::vector<std::future<void>> threads;
    for (int n = 0; n < kThreads; ++n) threads.push_back(std::async(std::launch::async, work));
    for (auto& thread : threads) thread.get();
    // Three threads with five rounds leave 15 payloads in the shared archive. Equal counts show
    // that no ID was given out twice, and the payloads of the removed archives must not be among
    // them.
    EXPECT_EQ(
        database.shell("SELECT COUNT(DISTINCT ANNOTATION_ID), COUNT(*) FROM AnnotationBinary"),
        "15|15");
}

TEST_P(Store, NothingIsLeftOfAnArchiveThatIsAnnotatedAsItGoes) {
    for (int round = 0; round < 10; ++round) {
        Archive own;
        const ArchiveID ownID = store->record(own);
        Buffer payload;
        Annotation annotation(0, TestStore::kBinary, &payload, "", {}, 0);
        ASSERT_TRUE(store->annotations.create(annotation, ownID, 0, ""));
        // Moves until it is refused, which happens once the archive is gone. The future comes from
        // std::async, so its destructor waits for the thread at the end of the round, before the
        // annotation the thread uses is destroyed.
        auto annotating = std::async(std::launch::async, [&] {
            while (store->annotations.move(ownID, 0, annotation.getID(), {})) continue;
        });
        EXPECT_TRUE(store->archives.removeArchive(own));
    }
    EXPECT_EQ(database.shell("SELECT COUNT(*) FROM AnnotationAction"), "0");
}

TEST_P(Store, AnotherStoreMayTakeANumberFirst) {
    struct Overtaken : ODBCDataSource {
        ResultSet* execute(ErrorEnum& error, unsigned int connection, const std::string& sql,
                           const std::vector<Value>& values) override {
            // Lets the other store insert just before the first INSERT of this one, when a number
            // may already have been chosen. The hook is replaced by one that does nothing, so a
            // second attempt is not overtaken again; it must be set before the first INSERT, as
            // calling an empty std::function throws.
            if (sql.starts_with("INSERT")) std::exchange(overtake, [] {})();
            return ODBCDataSource::execute(error, connection, sql, values);
        }
        std::function<void()> overtake;
    } source;
    ASSERT_TRUE(source.initialize(database.connectionString(), false));
    AnnotationActionArchive slower(&source, "AnnotationAction");
    Annotation annotation(1, 0, nullptr, "", {}, 0);
    Action first(Action::MOVE, 5, &annotation), second = first;
    source.overtake = [&] { EXPECT_TRUE(store->actions.insert(id, &first, nullptr, "")); };
    EXPECT_TRUE(slower.insert(id, &second, nullptr, ""));
    EXPECT_EQ(first.getNumber(), 1u);
    EXPECT_EQ(second.getNumber(), 2u);

    // This failure has nothing to do with a taken number, so the insertion must give up and return
    // false instead of trying one number after another.
    database.shell("ALTER TABLE AnnotationAction RENAME COLUMN AUTHOR TO WRITER");
    EXPECT_FALSE(slower.insert(id, &second, nullptr, ""));
}

TEST_P(Store, TextsAndSymbolsAreFoundWhereTheyWereCreated) {
    /// Stands for a client, and keeps the rows as text.
    struct Runner : QueryRunner {
        explicit Runner(TestDatabase& database) : database(database) {}
        bool query(const QueryStatement& statement, std::list<QueryResult>&,
                   unsigned int) override {
            if (!statement.getSQL(sql)) return false;
            rows = database.shell(sql);
            return true;
        }
        TestDatabase& database;
        std::string sql;
        std::string rows;
    } runner(database);

    Buffer payload;
    Annotation annotation(0, TestStore::kSymbol, &payload, "", {}, 0);
    Payloads::setSymbol(&annotation, 7, 640, 480);
    // The payload holds three 32-bit numbers with the highest byte first: the symbol 7, then 640
    // as 0x280 and 480 as 0x1E0.
    EXPECT_EQ(bytesOf(payload), fromHex("00000007 00000280 000001E0"));
    ASSERT_TRUE(store->annotations.create(annotation, id, 40, ""));
    annotation.setType(TestStore::kText);
    Payloads::setText(&annotation, "it's a truck");
    ASSERT_TRUE(store->annotations.modify(id, 50, annotation, ""));

    std::list<QueryResult> results;
    EXPECT_TRUE(Payloads::queryTextAnnotation("'s a", false, "AnnotationText", &runner, results));
    // The text was only set by the change at 50, but the result names offset 40, where the
    // annotation begins and where a viewer would want to start. The quote in the search term has
    // to arrive as part of the text.
    EXPECT_EQ(runner.rows, "1|40|it's a truck");
    if (GetParam() == Dbms::SQLite) {
        // This wording in SQLite's plan means that rows are looked up by annotation ID through an
        // index rather than by a scan.
        EXPECT_THAT(database.shell("EXPLAIN QUERY PLAN " + runner.sql),
                    testing::HasSubstr("ANNOTATION_ID=?"))
            << "it compares each text of an archive with each action";
    }
    EXPECT_TRUE(Payloads::querySymbolAnnotation({3, 7}, "AnnotationSymbol", &runner, results));
    EXPECT_EQ(runner.rows, "1|40|7");
    EXPECT_FALSE(Payloads::querySymbolAnnotation({}, "AnnotationSymbol", &runner, results));
}

TEST(ArchiveFile, MovesWithItsSlicesAndGoesOnRecording) {
    const TemporaryDirectory home, elsewhere;
    const Bytes bytes = randomBytes(100, 1);
    Archive archive;
    archive.initialize({{}, home / "a.xml", "", "", 0}, "ts", "first.ts");
    ASSERT_TRUE(archive.open());
    ASSERT_TRUE(archive.write(bytes.data(), 100));
    ASSERT_TRUE(archive.newSlice("next.ts"));
    ASSERT_TRUE(archive.move(elsewhere / "b.xml", "slices"));
    // The archive is still open when it moves, so writing must go on in the new place. The total
    // of 120 bytes counts the 100 of the finished slice and these 20.
    ASSERT_TRUE(archive.write(bytes.data(), 20));
    archive.close();

    ArchiveInformation information;
    unsigned long long length = 0;
    EXPECT_TRUE(archive.getArchiveInformation(information));
    EXPECT_TRUE(archive.getLength(length));
    EXPECT_EQ(information.getFilename(), elsewhere / "b.xml");
    EXPECT_EQ(length, 120u);
    EXPECT_EQ(readFile(elsewhere / "slices/first.ts"), bytes);
    EXPECT_FALSE(FileUtilities::fileExists(home / "a.xml"));
}

TEST(ArchiveFile, ReportsAFullDisk) {
    const TemporaryDirectory home;
    std::ofstream master(home / "a.xml");
    // On Linux a write to /dev/full fails as if the disk had no room. Naming it as the only slice
    // lets the archive open normally and fail when data goes out.
    SlicedFile::writeFilenames(master, {"/dev/full"});
    master.close();

    Archive archive;
    archive.initialize({{}, home / "a.xml", "", "", 0}, "ts");
    EXPECT_TRUE(archive.flush());
    ASSERT_TRUE(archive.open());
    const unsigned char byte = 0;
    // The byte may stay in a buffer at first, so the error may show only in the flush; either of
    // the two has to report it.
    EXPECT_FALSE(archive.write(&byte, 1) && archive.flush());
}

using LostConnection = Store;
// googletest goes by the name of a suite, so the alias shares the fixture but has its own
// parameters. SQLite is left out, since it runs inside the process and has no server connection to
// lose.
INSTANTIATE_TEST_SUITE_P(, LostConnection, testing::Values(Dbms::PostgreSQL));

TEST_P(LostConnection, IsMadeAnewAndLosesNothing) {
    actAtRandom(12);
    // The store is not told, so the next statement meets a dead connection. The actions that
    // follow and the reload must go through over a new one.
    database.dropConnections();
    actAtRandom(12);
    database.dropConnections();
    EXPECT_TRUE(store->annotations.refreshAnnotationActions(id));
    expectModel();
}

TEST_P(LostConnection, LeavesTheTablesAsTheyShouldBeAfterADrop) {
    /// Loses the answer to one statement, and with it the connection.
    struct LosingSource : ODBCDataSource {
        explicit LosingSource(TestDatabase& database) : database(database) {
            EXPECT_TRUE(initialize(database.connectionString(), false));
        }
        bool connect(unsigned int& number) override {
            return !std::exchange(refusesNext, false) && ODBCDataSource::connect(number);
        }
        ResultSet* execute(ErrorEnum& error, unsigned int number, const std::string& sql,
                           const std::vector<Value>& values) override {
            // The statement really runs before its answer is thrown away. A lost DELETE is rolled
            // back with its open transaction, but a lost COMMIT has already taken effect although
            // the caller is told that it failed.
            ResultSet* result = ODBCDataSource::execute(error, number, sql, values);
            if (lost.empty() || !sql.starts_with(lost)) return result;
            // After a lost COMMIT the next attempt to connect fails as well, so whoever wants to
            // find out whether it took effect cannot do so at once.
            refusesNext = lost == "COMMIT";
            // Cleared before the connections are dropped, so the loss happens once and the
            // repeated statement gets through. The test also checks that it is empty, to be sure
            // the loss took place.
            lost.clear();
            DataSource::deallocate(result);
            database.dropConnections();
            error = CONNECTION_FAILURE;
            return nullptr;
        }
        TestDatabase& database;
        std::string lost;
        bool refusesNext = false;
    } source(database);
    TestStore losing(source, home.path());
    Buffer payload;
    Annotation early(0, TestStore::kBinary, &payload, "", {}, 0), late = early;
    ASSERT_TRUE(losing.annotations.create(early, id, 10, "") &&
                losing.annotations.clear(early, id, 50) &&
                losing.annotations.create(late, id, 250, ""));

    const Bytes slice(100);
    for (const char* lost : {"DELETE FROM AnnotationBinary", "COMMIT"}) {
        ASSERT_TRUE(archive.write(slice.data(), slice.size()) && archive.newSlice());
        source.lost = lost;
        Offset removed = 0;
        EXPECT_TRUE(losing.archives.removeArchiveSlice(removed, archive));
        while (!losing.annotations.removeAnnotation(id, 99)) Thread::sleep(1);
        EXPECT_EQ(source.lost, "");
    }
    // Two drops of 100 bytes move the late annotation from 250 to 50. Doing a shift again whose
    // COMMIT had taken effect would give -50, and leaving one out would give 150. The early one
    // was cleared at 50 and leaves no rows.
    EXPECT_EQ(database.shell(R"(SELECT "offset" FROM AnnotationAction)"), "50");
    EXPECT_EQ(database.shell(R"(SELECT "offset" FROM AnnotationBinary)"), "50");
}

using Delivery = Store;
INSTANTIATE_TEST_SUITE_P(, Delivery, testing::Values(Dbms::SQLite));

TEST_P(Delivery, KeepsAClientsListCurrentInBothDirections) {
    // One action at each offset; playing them one by one needs no status.
    constexpr Offset kEnd = 120;
    for (Offset offset = 1; offset < kEnd; ++offset) act(offset, Action::EventEnum(random() % 4));

    Semaphore semaphore;
    AnnotationHandler::List list;
    AnnotationHandler handler(&semaphore, &list);
    AnnotationDeliverer deliverer(&store->annotations);
    deliverer.setArchive({id, "", "", "", 0});
    // Passes its arguments on to whichever getMedia fits them and applies the answer to the list,
    // as a client would. Empty media means that nothing changed, and the handler is not called.
    const auto show = [&](auto... question) {
        Buffer media;
        deliverer.getMedia(question..., media);
        if (media.getLength() > 0) handler.updateList(media);
    };
    // Returns how much the handler has read, which is 0 if there was nothing to send. Playing the
    // same offset twice must therefore give 0 the second time, as nothing is sent again.
    const auto play = [&](Offset offset, MediaSource::DirectionEnum direction) {
        Buffer media;
        deliverer.getMedia(offset, direction, media, false);
        if (media.getLength() > 0) handler.updateList(media);
        return media.getReadOffset();
    };
    const auto scene = [&] {
        Scene shown;
        for (const Annotation* annotation : list) {
            shown[annotation->getID()] = describe(*annotation);
        }
        return shown;
    };

    for (Offset offset = 0; offset <= kEnd; ++offset) {
        play(offset, MediaSource::FORWARD);
        ASSERT_TRUE(scene() == model.at(offset)) << offset;
        ASSERT_EQ(play(offset, MediaSource::FORWARD), 0u);
    }
    for (Offset offset = 0; offset <= kEnd; ++offset) {  // A new player at each place.
        handler.reset();
        // Both sides have to forget together. If only the handler did, the deliverer would go on
        // sending changes to a list that is now empty.
        deliverer.reset();
        play(offset, MediaSource::FORWARD);
        ASSERT_TRUE(scene() == model.at(offset)) << offset;
    }
    // The player already stands at the end, so going on from there would miss this creation; the
    // next request must still bring the list up to date.
    act(3, Action::CREATE);  // Behind the player.
    play(kEnd, MediaSource::FORWARD);
    EXPECT_TRUE(scene() == model.at(kEnd));

    for (Offset offset = kEnd; offset > kEnd / 2; --offset) {
        // Takes back what happened from this offset up to the next, so afterwards the list shows
        // the state at offset - 1.
        show(offset, offset + 1, true);
        ASSERT_TRUE(scene() == model.at(offset - 1)) << offset;
    }
    handler.reset();
    deliverer.reset();
    for (Offset offset = kEnd; offset > 0; --offset) {
        // Going backwards takes actions back, so a new player first needs the whole state at the
        // end to take them from.
        if (offset == kEnd) show(offset, false);
        Buffer media;
        deliverer.getMedia(offset, MediaSource::REVERSE, media, offset == kEnd);
        if (media.getLength() > 0) handler.updateList(media);
        ASSERT_TRUE(scene() == model.at(offset - 1)) << offset;
    }
    handler.reset();
}

TEST_P(Delivery, ACommandCountsOnlyWhenItIsWhole) {
    store->recorded = id;
    store->recordedOffset = 77;
    // Returns the answer as hexadecimal digits, or "refused", which no such answer can look like.
    const auto handle = [&](std::span<const std::uint8_t> bytes) {
        Buffer request, answer;
        request.write(bytes.data(), bytes.size());
        Reply reply(&answer);
        Command command(Command::ANNOTATION, Command::SERVER, &reply, &request);
        return store->annotations.handleCommand(command) ? toHex(bytesOf(answer)) : "refused";
    };
    // By conduit 0 at its present offset: a binary annotation without payload, then a move.
    const Bytes create = fromHex(
        "00000000 01 00000000 00 00000000 00000001 00000000 00000002"
        "00000003 00000000 00 00");
    const Bytes move =
        fromHex("00000000 01 00000000 01 00000001 00000009 00000003 01 0000000000000050");
    std::ostringstream log;
    Logger::setStream(&log);
    // The move comes before the annotation exists and must fail with a message naming the
    // annotation and offset 80, which the command carries as 0x50. The stream is reset before the
    // log goes out of scope.
    EXPECT_EQ(handle(move), "refused");
    Logger::setStream(nullptr);
    EXPECT_THAT(log.str(), testing::HasSubstr("There is no annotation 1 at offset 80."));
    EXPECT_EQ(handle(create), "00000001");
    // Tries each length from 0 up to one byte short of the whole. None may have an effect, which
    // the two rows below confirm: the creation at the recorded offset 77 with x = 2 and the move
    // at 80 with x = 9.
    for (const Bytes& whole : {create, move}) {
        for (std::size_t length = 0; length < whole.size(); ++length) {
            EXPECT_EQ(handle(std::span(whole).first(length)), "refused") << length;
        }
    }
    EXPECT_EQ(handle(move), "00000001");
    EXPECT_EQ(database.shell("SELECT OFFSET, X FROM AnnotationAction"), "77|2\n80|9");

    Mutator mutator(3);
    // The answers are ignored, since an altered command may still be a valid one; what counts is
    // that the manager gets through all 300 without crashing.
    for (int round = 0; round < 300; ++round) handle(mutator.mutate(round % 2 ? create : move));
}

}  // namespace

}  // namespace quarnel::test
