/*
 * Loads a project file into a second database that hangs on the project, and looks there for a
 * frame to start from. The database is created on the first load, then emptied and filled again on
 * later ones. The chosen index goes to the project's own properties, where InitializeFromROM picks
 * it up.
 */
#include "capture/commands/LoadROMCommand.h"

#include "capture/data/DataManager.h"
#include "capture/store/ProjectFile.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kTitle[] = "Load ROM";

// Brim points do not count, so a frame that has nothing else is passed over. With face points in
// frames 3 and 7 the result is 3; without any, or without frames, it is empty.
std::optional<std::uint64_t> FindFirstSolvedFrame(const std::shared_ptr<VDatabase>& database) {
    const VDataManagerQueries rom(database);
    std::vector<PointId> points;
    for (std::uint64_t index = 0; index < rom.GetFrameCount(); ++index) {
        rom.GetPointIdsForFrame(GlobalStructureId, rom.FrameIdFromIndex(index), points,
                                /*withHeadBar=*/false);
        if (!points.empty()) return index;
    }
    return std::nullopt;
}

}  // namespace

bool LoadROM(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
             tmv_progress_gui* progressSink) {
    tmv_progress_root progress(progressSink, kTitle, false);
    if (!project->GetROMDatabase()) project->SetROMDatabase(std::make_shared<VDatabase>());
    const std::shared_ptr<VDatabase> rom = project->GetROMDatabase();

    const VScopedCompoundEdit edit(rom, "Dummy");
    rom->Clear();
    if (!load_project_file(rom, fileName, progress.sub_progress(0, 1), {})) return false;
    DataManagerUtils::ResolveImageFilePaths(rom, fileName);

    const auto frameIndex = FindFirstSolvedFrame(rom);
    // Tests for a missing result, not for zero: index 0 is a valid answer.
    if (!frameIndex) {
        VANTRACE_ERROR("Fenra", "%s | ROM [%s] does not appear to contain valid data.", kTitle,
                       fileName);
        // The database object stays attached but empty, so a later InitializeFromROM stops at its
        // check for sensors.
        rom->Clear();
        return false;
    }
    project->GetPropertyManager()->SetValue(kROMFrameIndexProperty, *frameIndex);
    VANTRACE_DEBUG("Fenra", "%s | Using ROM frame [%d]", kTitle, *frameIndex);
    VANTRACE_INFO("Fenra", "%s | Succesfully loaded ROM file.", kTitle);
    return true;
}

}  // namespace Fenra
