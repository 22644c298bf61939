/*
 * Saves and loads whole projects through real HDF5 files in a temporary folder. A Python script
 * writes files of several versions, some damaged, and checks saved ones, so that the reader and
 * writer are not tested only against each other. A refused load must leave the database as it was,
 * and a failed save must leave the old file. The later tests act on the file system itself: locks,
 * links, size limits, leftover drafts, and a file that changes while it is read.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <hdf5.h>
#include <sanitizer/lsan_interface.h>
#include <sys/file.h>
#include <sys/resource.h>

#include <filesystem>

#include "capture/project/PropertyManager.h"
#include "capture/store/Detections.h"
#include "capture/store/ProjectFile.h"
#include "libs/files/ReplaceFile.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/log/LogCapture.h"

namespace Fenra {
namespace {

using namespace quarnel::test;
using namespace testing;

const TImageId kImage{FrameId(1234567), SensorId(2)};

struct ProjectFile : Test {
    ProjectFile() {
        // Has the project category, unlike NotSaved below.
        properties->RegisterInt("Radius", 1).SetCategory(VProperty::kProjectCategory);
        properties->RegisterInt("NotSaved", 1);
    }

    static void script(const Arguments& arguments) {
        runPython("tests/capture/store/project_file.py", arguments);
    }

    bool load(ProjectLoadOptions options = {}) {
        return load_project_file(database, properties, ranges, path, {}, options);
    }
    bool save(const std::string& to) {
        return save_project_file(database, properties, ranges, to, "a test", {});
    }

    // Has the script write a file of the given minor version, with the named damage if there is
    // one, and loads it. Loading is part of the call, so the result says whether the file was
    // accepted.
    bool loadMade(const std::string& minor, const std::string& damage = "") {
        script({"write", path, minor, damage});
        return load();
    }

    // Returns a value, so it cannot use ASSERT, which needs a void function. If the detection is
    // absent, the test fails but goes on with a default blob.
    VBlob_V3 blob() const {
        VBlob_V3 found;
        EXPECT_TRUE(database->GetDetections().get({kImage, Point2DIndex(5)}, found));
        return found;
    }

    // Comes before `path`, which is built from it.
    TemporaryDirectory folder;
    std::string path = folder / "take.fenra";
    std::shared_ptr<VDatabase> database = std::make_shared<VDatabase>();
    std::shared_ptr<VPropertyManager> properties = std::make_shared<VPropertyManager>();
    ProjectRanges ranges;
    LogCapture log;
};

TEST_F(ProjectFile, LoadsWhatH5pyWroteAndSavesWhatItExpects) {
    ASSERT_TRUE(loadMade("15"));
    // Loads again over the filled database; the exact row lists below would show any row that was
    // doubled.
    ASSERT_TRUE(load());
    EXPECT_THAT(log.texts(), IsEmpty());

    // Loading and saving share their layouts, so each field is looked at from this side too.
    const VPose pose{{{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}}, {10, 11, 12}};
    EXPECT_THAT(database->GetSensors().values(), ElementsAre(VSensorData{"left", 1.5, 1280, 720}));
    EXPECT_THAT(database->GetCameraIntrinsics().values(),
                ElementsAre(VCameraIntrinsics{900, {1, 2}, {3, 4}, {5, 6}}));
    EXPECT_THAT(database->GetCameraExtrinsics().values(), ElementsAre(pose));
    EXPECT_THAT(database->GetPoints3D().values(),
                ElementsAre(VPoint3DData{{1, 2, 3}, 2, {4, 5, 6, 7}}));
    // The point id needs 41 bits, so it would be lost if ids were cut to 32.
    EXPECT_TRUE(
        database->GetPoints3D().has_key({kImage.Frame, StructureId(1000), PointId(1ul << 40)}));
    EXPECT_THAT(database->GetSequences().values(),
                ElementsAre(ElementsAre(kImage.Frame, FrameId(7), FrameId())));
    EXPECT_THAT(database->GetPointLabels().values(), ElementsAre("B", "A", "C"));
    EXPECT_THAT(
        database->m_TimecodeData,
        ElementsAre(VTimecodeData{1, 2, 3, 4, 5, 6, 7, 8, 3, EFenraFrameRate60, true, "30", "60"}));
    EXPECT_EQ(blob(), (VBlob_V3{1, 2, 6, 8, 0.5, 0.75, 1, 2, 1}));
    EXPECT_EQ(ranges.ActiveRange, (ProjectRanges::VRange{-1, 2}));

    ASSERT_TRUE(save(folder / "copy.fenra"));
    script({"check", folder / "copy.fenra"});
    // Reads the detections of one image straight from the file, without a database, and must find
    // the same blob.
    std::map<Point2DIndex, VBlob_V3> ofImage;
    EXPECT_TRUE(
        Store::ReadImageDetections(Store::VFile(path), kImage.Frame, kImage.Sensor, ofImage));
    EXPECT_THAT(ofImage, ElementsAre(Pair(Point2DIndex(5), blob())));
}

TEST_F(ProjectFile, SavesForAllWhatWasWrittenForNewReadersOnly) {
    ASSERT_TRUE(loadMade("15", "latest"));
    // Byte 8 follows the eight-byte HDF5 signature. Version 0 below is the layout that old HDF5
    // readers understand.
    EXPECT_EQ(readText(path)[8], 3);  // the version of the superblock
    ASSERT_TRUE(save(path));
    EXPECT_EQ(readText(path)[8], 0);
    script({"check", path});
}

TEST_F(ProjectFile, ConvertsTheOldestVersion) {
    ASSERT_TRUE(loadMade("2"));
    EXPECT_THAT(log.texts(),
                ElementsAre(StartsWith("Reading older file [version 0.2] written by [a test].")));
    // The angle is pi/8 cut to six digits, hence the tolerant comparison.
    EXPECT_TRUE(IsNearlyEqual(blob(), {1, 2, 6, 8, 0.392699f, 0.75, 1, 2, 1}));
    EXPECT_FALSE(ranges.ActiveRange);
    // The check after it sees that the loaded rows are still there, so loading left nothing to
    // undo.
    database->Undo();  // What was loaded is no step.
    EXPECT_EQ(database->GetImageFileSpecs().values().at(0).StartFrame, 8);

    ASSERT_TRUE(loadMade("2", "round"));
    EXPECT_EQ(blob().angle, 0);
}

TEST_F(ProjectFile, ConvertsVersionEleven) {
    ASSERT_TRUE(loadMade("11"));
    EXPECT_THAT(log.texts(), SizeIs(1));
    EXPECT_EQ(blob(), (VBlob_V3{1, 2, 6, 8, 0.5, 0.75, 1, 2, 1}));
    EXPECT_EQ(database->GetImageFileSpecs().values().at(0).StartFrame, 10);
    EXPECT_TRUE(ranges.ActiveRange);
    EXPECT_FALSE(ranges.ViewRange);
}

TEST_F(ProjectFile, LogsWhatIsAbsentOrRepeatedAndGoesOn) {
    EXPECT_TRUE(loadMade("15", "/Sticks"));
    EXPECT_THAT(log.texts(), ElementsAre("Could not read [/Sticks/key]"));
    EXPECT_TRUE(loadMade("15", "repeat"));
    EXPECT_THAT(log.texts(), Contains("Dropped the repeated label [B] of point 3."));
    // One of two equal labels is dropped, the others keep their order, and the load still
    // succeeds.
    EXPECT_THAT(database->GetPointLabels().values(), ElementsAre("B", "C"));

    // Rows from the load before could otherwise still be in the tables that are skipped now.
    database->Clear();
    ASSERT_TRUE(load({.SkipTrackData = true, .SkipDetections = true}));
    ASSERT_TRUE(database->GetTrackData().empty());
    EXPECT_TRUE(database->GetDetections().empty());
}

TEST_F(ProjectFile, ADamagedFileChangesNothing) {
    EXPECT_FALSE(load());
    // The last two name parts of the file. Unlike the absent sticks above, damage to these makes
    // the load fail.
    for (const char* damage : {"short", "rank", "type", "huge", "link", "external", "shared",
                               "/Global", "/TrackData/data"}) {
        EXPECT_FALSE(loadMade("15", damage)) << damage;
        EXPECT_TRUE(database->IsEqualExact(VDatabase())) << damage;
    }
}

TEST_F(ProjectFile, MutatedFilesLoadOrChangeNothing) {
#ifdef __SANITIZE_ADDRESS__
    // HDF5 loses a few blocks over a damaged object header: new ones, not those of earlier tests.
    const __lsan::ScopedDisabler leaks;
    // Empties HDF5's free lists. A block reused from them would have been allocated before the
    // disabler, and LeakSanitizer would still report it if it were lost.
    H5garbage_collect();
#endif
    ASSERT_TRUE(loadMade("15"));
    // Replaces the script's file with one written by the saver, so the mutations start from its
    // layout.
    ASSERT_TRUE(save(path));
    const Bytes valid = readFile(path);
    Mutator mutator(12);
    for (int round = 0; round < 150; ++round) {
        writeFile(path, mutator.mutate(valid));
        database->Clear();
        // A mutation may hit bytes that do not matter, so success is allowed. After a refusal the
        // database must be as empty as Clear left it.
        EXPECT_TRUE(load() || database->IsEqualExact(VDatabase()));
    }
}

TEST_F(ProjectFile, RefusesTheDamageThatHdf5WouldCrashOn) {
    ASSERT_TRUE(loadMade("15"));
    ASSERT_TRUE(save(path));
    const std::string valid = readText(path);
    // The signature of an HDF5 global heap, where texts of variable length are stored.
    const std::size_t heap = valid.find("GCOL");
    // A sensor's name is a length, the heap's address and an index; then comes its aspect ratio.
    const std::size_t name = valid.find(std::string("\0\0\0\0\0\0\xF8\x3F\0\5", 10)) - 16;
    const std::size_t places[] = {
        valid.find("FocalLength") + 16 + 3,  // the member's offset
        name + 3,                            // the text's length
        name + 12 + 1,                       // its index
        heap + 16 + 8 + 2,                   // the size of the heap's first object
    };
    for (const std::size_t place : places) {
        // Starts from the valid contents each time, so just one field is wrong per round.
        std::string damaged = valid;
        damaged.at(place) = 0x7F;
        writeText(path, damaged);
        EXPECT_FALSE(load()) << place;
    }
}

TEST_F(ProjectFile, TextsOfEveryLengthFillManyHeapsAndComeBack) {
    // Steps by 1 up to length 50 and then by about 2 percent, so short texts are covered closely
    // and long ones in few rounds.
    for (std::size_t length = 0; length < 9000; length += 1 + length / 50) {
        database->GetStructures().add_next(std::string(length, 'x'));
    }
    database->m_HeadBarSVG.assign(300'000, 'y');
    // Moves the filled database aside and leaves an empty one for load, so the comparison is
    // between two separate objects.
    const auto saved = std::exchange(database, std::make_shared<VDatabase>());
    ASSERT_TRUE(save_project_file(saved, properties, path, "", {}));
    ASSERT_TRUE(load());
    // Compared inside EXPECT_TRUE, so that a failure does not print these long texts.
    EXPECT_TRUE(database->GetStructures().values() == saved->GetStructures().values());
    EXPECT_TRUE(database->m_HeadBarSVG == saved->m_HeadBarSVG);
}

TEST_F(ProjectFile, KeepsDetectionsWithoutASequence) {
    ASSERT_TRUE(loadMade("15"));
    database->GetSequences().clear();
    ASSERT_TRUE(save(path));
    database->Clear();
    ASSERT_TRUE(load());
    EXPECT_EQ(blob().x, 1);
}

TEST_F(ProjectFile, AFailedSaveLeavesTheOldFile) {
    writeText(path, "old");
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Lowers just the soft limit. The hard limit stays, so the process may raise it again.
    const rlimit small{1000, usual.rlim_max};
    // Writing past the limit raises SIGXFSZ, which would end the process. Once it is ignored, the
    // write fails with an error that save can report.
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const bool saved = save(path);
    // Restored before the checks, as the later save needs more than 1000 bytes.
    setrlimit(RLIMIT_FSIZE, &usual);

    EXPECT_FALSE(saved);
    EXPECT_EQ(readText(path), "old");
    // The old file must be the only entry, so the failed save removed its draft.
    EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(folder / "")), 1);
    EXPECT_FALSE(save(folder / "absent/take.fenra"));
    EXPECT_FALSE(save(folder / ""));
    EXPECT_TRUE(save(path));
    EXPECT_TRUE(load());
}

TEST_F(ProjectFile, CanBeReadBeforeItsSaverLetsGoOfIt) {
    ASSERT_TRUE(save(path));
    const std::string contents = readText(path);
    quarnel::files::replaceFile(path, [&](std::ostream& draft) {
        // The flush hands the contents to the system, so that the loads below can read them while
        // the draft is still open.
        draft << contents << std::flush;
        for (const auto& file : std::filesystem::directory_iterator(folder / "")) {
            EXPECT_TRUE(load_project_file(database, file.path(), {}, {})) << file;
        }
        return true;
    });
}

TEST_F(ProjectFile, OpensWhileAnotherProgramHoldsItsLock) {
    ASSERT_TRUE(save(path));
    const int held = open(path.c_str(), O_RDWR);
    // A flock belongs to the open file description, so this one conflicts with HDF5's own lock as
    // another program's would, though both are in one process.
    ASSERT_EQ(flock(held, LOCK_EX), 0);
    EXPECT_TRUE(load());
    close(held);
    EXPECT_THAT(log.texts(), Contains(StartsWith("Another program is writing")));
}

TEST_F(ProjectFile, RefusesAFileThatIsWrittenWhileItIsReadButNotOneThatIsReplaced) {
    // Uses the progress display as a hook: the loader reports its text while it reads, and the
    // action then runs in the middle of the load.
    struct Saver : tmv_progress_gui {
        explicit Saver(std::function<void()> action) : save(std::move(action)) {}
        void set_text(const char*) override { save(); }

        std::function<void()> save;
    };
    ASSERT_TRUE(loadMade("15"));
    ASSERT_TRUE(save(path));
    const Bytes contents = readFile(path);
    const auto loadDuring = [&](std::function<void()> action) {
        Saver saver(std::move(action));
        tmv_progress_root root(&saver, "", true);
        database->Clear();
        return load_project_file(database, path, {0, 1, &root}, {});
    };
    EXPECT_TRUE(
        loadDuring([&] { quarnel::files::replaceFile(path, std::as_bytes(std::span(contents))); }));
    // Writes the same bytes into the file being read. The load must fail although the contents end
    // up equal.
    EXPECT_FALSE(loadDuring([&] { writeFile(path, contents); }));
    EXPECT_TRUE(database->IsEqualExact(VDatabase()));
}

TEST_F(ProjectFile, SavesThroughLinksAlsoWhereTheyLeadToNothingYet) {
    namespace fs = std::filesystem;
    fs::create_directory(folder / "disk");
    fs::create_symlink("disk/take.fenra", path);
    fs::create_symlink("take.fenra", folder / "link");
    // The first round creates the file behind both links, and the second replaces it. Neither may
    // turn a link into a regular file.
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(save(folder / "link"));
        EXPECT_TRUE(fs::is_symlink(folder / "link"));
        EXPECT_TRUE(fs::is_symlink(path));
        EXPECT_TRUE(fs::is_regular_file(folder / "disk/take.fenra"));
    }
    EXPECT_TRUE(load());
    // A link to itself leads nowhere, so the save has to give up instead of following it forever.
    fs::create_symlink("loop", folder / "loop");
    EXPECT_FALSE(save(folder / "loop"));
}

TEST_F(ProjectFile, ASaveRemovesWhatAKilledOneLeftButNotAnothersDraft) {
    const std::string orphan = folder / ".saving-1";
    const std::string draft = folder / ".saving-2";
    // Shares the prefix and is not locked, but its name does not end in a number, so the save must
    // leave it alone.
    const std::string unrelated = folder / ".saving-notes.txt";
    for (const std::string& file : {orphan, draft, unrelated}) writeText(file, "half");
    const int held = open(draft.c_str(), O_RDWR);
    // The zeroed fields lock from the start to the end of the file, and F_OFD_SETLK requires l_pid
    // to be 0.
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    // An ordinary fcntl lock would not conflict within one process. This kind belongs to the open
    // file description, so save sees the draft as in use.
    ASSERT_EQ(fcntl(held, F_OFD_SETLK, &lock), 0);
    EXPECT_TRUE(save(path));
    EXPECT_FALSE(std::filesystem::exists(orphan));
    EXPECT_TRUE(std::filesystem::exists(draft));
    EXPECT_TRUE(std::filesystem::exists(unrelated));
    close(held);
}

}  // namespace
}  // namespace Fenra
