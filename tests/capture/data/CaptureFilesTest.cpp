/*
 * Checks how captures on disk are located, told apart and read, and how a project's timecode
 * record is filled from them. The tests use the two recordings that PathOf names, plus copies and
 * empty files in temporary folders. They set a row of the project database and then ask the
 * manager or DataManagerUtils for a path, a picture or a timecode, so the stored path and start
 * number decide the result. References to tables stay live, which is why values() is copied before
 * a step that may alter them.
 */
#include <filesystem>

#include "capture/data/CaptureFileInfo.h"
#include "capture/vesk/records/FileHeader.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "libs/multiview/progress/tmv_progress.h"
#include "tests/capture/data/RecordedProject.h"
#include "tests/support/Files.h"

namespace Fenra {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

// Drops are reported as numbers in the file, not as project indices. The left project starts at 3,
// so its lost indices 4, 5 and 9 appear as 7, 8 and 12; the right one starts at 8, so index 2
// appears as 10.
TEST_F(RecordedProject, PlantedDropsAreFoundWhereTheCounterIsReadable) {
    const auto check = [](SensorId sensor, int x, int count, std::set<int>& dropped) {
        VVeskGopCacheQuarnel reader(PathOf(sensor));
        tmv_progress progress;
        return DataManagerUtils::CheckFrameDrops(reader, x, 8, count, sensor == kLeft ? 3 : 8,
                                                 dropped, progress);
    };
    std::set<int> dropped;
    EXPECT_TRUE(check(kLeft, 16, 20, dropped));
    EXPECT_THAT(dropped, ElementsAre(7, 8, 12));
    EXPECT_TRUE(check(kRight, 16, 20, dropped));
    EXPECT_THAT(dropped, ElementsAre(10));
    // A position without a readable counter is no failure: the call succeeds and reports no drops.
    // The set still holds 10 from the call before, so an empty result also proves that old entries
    // are cleared.
    for (const int x : {20, -1, 100, INT_MAX}) {
        EXPECT_TRUE(check(kLeft, x, 20, dropped));
        EXPECT_THAT(dropped, IsEmpty());
    }
    EXPECT_FALSE(check(kLeft, 16, 1000, dropped));
}

TEST_F(RecordedProject, ReadsHeadersAndBurnInPositions) {
    VVeskCaptureFileHeader header;
    EXPECT_FALSE(DataManagerUtils::LoadCaptureFileHeader("/", header));
    EXPECT_TRUE(DataManagerUtils::LoadCaptureFileHeader(PathOf(kRight), header));
    // With the right sensor's start of 8 this makes index 0 capture number 1000, the value that
    // the timecode record gets further down.
    EXPECT_EQ(header.m_FirstFrameNumber, 992u);

    int x = 0, y = 0;
    EXPECT_TRUE(DataManagerUtils::ReadBurnInPosition(PathOf(kLeft), 2, x, y));
    EXPECT_FALSE(DataManagerUtils::ReadBurnInPosition(PathOf(kLeft), 3, x, y));
    EXPECT_THAT(std::pair(x, y), Pair(16, 8));

    const std::string prefix = "hardware.fpga.framecount_burn_in.0.";
    TPropertyTexts properties{{prefix + "enabled", "1"}, {prefix + "pos.x", "+3"}};
    EXPECT_FALSE(DataManagerUtils::ReadBurnInPosition(properties, 0, x, y));
    // A failing call may still write its outputs, so a caller must not count on x and y keeping
    // their values.
    EXPECT_THAT(std::pair(x, y), Pair(7, -1));
    // The whole text has to be an int, or the fallback 5 is returned. 4294967297 is 2^32 + 1 and
    // would become 1 if it were cut to 32 bits.
    for (const char* text : {"true", " 1", "1.0", "", "4294967297"}) {
        EXPECT_EQ(DataManagerUtils::GetIntProperty({{"name", text}}, "name", 5), 5) << text;
    }
}

TEST_F(RecordedProject, MovedFilesAreFoundBesideTheProjectWhicheverSeparatorWasStored) {
    const quarnel::test::TemporaryDirectory folder;
    for (const char* name : {"p.fenra", "a.vesk", "b.vesk"}) {
        quarnel::test::writeText(folder / name, "");
    }
    auto& files = database->GetImageFileSpecs();
    // On POSIX systems std::filesystem takes a backslash for part of a file name, so this path has
    // to be split by other means to give a.vesk.
    files.edit(kLeft, {"D:\\takes\\a.vesk", false, 3});
    files.edit(kRight, {"/gone/b.vesk", false, 8});
    const auto stored = files.values();

    std::string path;
    bool multiFile = false;
    int start = 0;
    manager->GetAppData()->m_ProjectFilePath = folder / "p.fenra";
    EXPECT_TRUE(manager->GetImageFileSpec(kLeft, path, multiFile, start));
    EXPECT_EQ(path, folder / "a.vesk");

    // Nothing lies beside this project path, so the rows stay as stored. The comparison also shows
    // that the lookup above wrote nothing back.
    DataManagerUtils::ResolveImageFilePaths(database, "/elsewhere/p.fenra");
    EXPECT_EQ(files.values(), stored);
    DataManagerUtils::ResolveImageFilePaths(database, folder / "p.fenra");
    EXPECT_THAT(files.values(), ElementsAre(VImageFileSpec{folder / "a.vesk", false, 3},
                                            VImageFileSpec{folder / "b.vesk", false, 8}));
    EXPECT_TRUE(manager->GetImage(Frame(0), kLeft).empty());
    EXPECT_FALSE(DataManagerUtils::RepairTimecode(manager));
    // One Undo restores both rows, so resolving is a single step, and the failed repair has put
    // none on top of it.
    database->Undo();
    EXPECT_EQ(files.values(), stored);
}

TEST_F(RecordedProject, ACaptureIsToldFromOthersOfItsName) {
    const quarnel::test::TemporaryDirectory folder;
    quarnel::test::writeText(folder / "p.fenra", "");
    std::filesystem::create_directory(folder / "takes");
    // The right recording takes the left one's file name, so the name alone would lead to the
    // wrong capture.
    std::filesystem::copy(PathOf(kRight), folder / "left.vesk");
    auto& files = database->GetImageFileSpecs();
    const std::uint32_t id = IdentifyCapture(PathOf(kLeft));
    const auto resolve = [&](const std::string& stored, std::uint32_t captureId) {
        files.edit(kLeft, {stored, false, 3, captureId});
        DataManagerUtils::ResolveImageFilePaths(database, folder / "p.fenra");
        return files.values().at(0).FileSpec;
    };
    EXPECT_EQ(resolve(PathOf(kLeft), 0), PathOf(kLeft));
    // The path exists and is kept, but the identity of the file differs from id, so its pictures
    // are withheld and the doubt is logged.
    EXPECT_EQ(resolve(folder / "left.vesk", id), folder / "left.vesk");
    EXPECT_TRUE(manager->GetImage(Frame(0), kLeft).empty());
    EXPECT_THAT(log.texts(), Contains(HasSubstr("may hold another")));

    std::filesystem::copy(PathOf(kLeft), folder / "takes/left.vesk");
    // Two files called left.vesk are now in reach. The one under takes shares the last folder of
    // the stored path and has the matching id.
    EXPECT_EQ(resolve("/gone/takes/left.vesk", id), folder / "takes/left.vesk");
    EXPECT_FALSE(manager->GetImage(Frame(0), kLeft).empty());
}

TEST_F(RecordedProject, ACopyBesideTheProjectIsReadButOpeningKeepsThePath) {
    const quarnel::test::TemporaryDirectory folder;
    quarnel::test::writeText(folder / "p.fenra", "");
    std::filesystem::copy(PathOf(kLeft), folder / "left.vesk");
    const auto stored = database->GetImageFileSpecs().values();
    DataManagerUtils::ResolveImageFilePaths(database, folder / "p.fenra");
    EXPECT_EQ(database->GetImageFileSpecs().values(), stored);

    const auto pathOf = [&](SensorId sensor, const std::string& reference) {
        std::string path;
        bool multiFile = false;
        int start = 0;
        EXPECT_TRUE(manager->GetImageFileSpec(sensor, reference, path, multiFile, start));
        return path;
    };
    EXPECT_EQ(pathOf(kLeft, folder / "p.fenra"), folder / "left.vesk");
    // The reference has to name the project file; with the bare folder the copy is not used.
    EXPECT_EQ(pathOf(kLeft, folder / ""), PathOf(kLeft));
    EXPECT_EQ(pathOf(kRight, folder / "p.fenra"), PathOf(kRight));

    const std::string recordings = std::filesystem::path(PathOf(kRight)).parent_path();
    // Folder is not joined to a bare file name, so right.vesk comes back as it is when it is not
    // beside the project. A reference inside the recordings' folder does lead to the file.
    database->GetImageFileSpecs().edit(kRight, {.FileSpec = "right.vesk", .Folder = recordings});
    EXPECT_EQ(pathOf(kRight, folder / "p.fenra"), "right.vesk");
    EXPECT_EQ(pathOf(kRight, PathOf(kLeft)), PathOf(kRight));
}

TEST_F(RecordedProject, TheFirstValidFrameRateCounts) {
    EFenraFrameRate rate{};
    EXPECT_TRUE(manager->ReadSystemFrameRate(rate));
    EXPECT_EQ(rate, EFenraFrameRate50);
    EXPECT_THAT(log.texts(),
                ElementsAre("Could not open convert 'system.framerate' value [25.5] to number."));
}

TEST_F(RecordedProject, TheTimecodeRecordIsBegunOnDemandAndCompletedByARepair) {
    // Without the left sensor the record has to come from the right capture: 992 + 8 = 1000.
    database->GetSensors().remove(kLeft);
    VTimecodeData record;
    ASSERT_TRUE(manager->GetTimecodeData(record));
    EXPECT_EQ(record.StartCaptureFrameNumber, 1000u);
    EXPECT_THAT(database->m_TimecodeData, ElementsAre(record));
    EXPECT_FALSE(manager->GetJamsyncTimecode(0));

    ASSERT_TRUE(DataManagerUtils::RepairTimecode(manager));
    std::string timecode, standard;
    // Two captures share a timecode frame, 50 against 25 a second. Index 3 is one and a half
    // frames after 10:20:50:00, hence 01+50.
    ASSERT_TRUE(manager->GetTimecodeStrings(3, timecode, standard));
    EXPECT_EQ(timecode, "10:20:50:01+50");
    EXPECT_EQ(standard, "25Hz PAL");
    // The counter in the pictures grows by five from frame to frame.
    EXPECT_EQ(manager->BurnInFromIndex(3), 5015);

    // This project begins six frames after the recorder was started.
    database->m_TimecodeData.clear();
    database->GetImageFileSpecs().edit(kRight, {PathOf(kRight), false, 14});
    ASSERT_TRUE(DataManagerUtils::RepairTimecode(manager));
    // Six captures make three timecode frames, hence 03+00, and the counter is 6 * 5 = 30 above
    // 5000.
    ASSERT_TRUE(manager->GetTimecodeStrings(0, timecode, standard));
    EXPECT_EQ(timecode, "10:20:50:03+00");
    EXPECT_EQ(manager->BurnInFromIndex(0), 5030);
}

}  // namespace
}  // namespace Fenra
