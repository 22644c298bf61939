/*
 * Carries out the operations that change a project or exchange it with files: opening, importing,
 * detecting, tracking and setting properties. They share one data manager, which `open` replaces
 * only after the new file has loaded. Operations that need the pictures hold a `VCapturesInUse`,
 * which closes the captures when the call ends. Tracking needs the lenses, so
 * `initialize_from_ROM` goes before `track`, and the outcome of `track` is kept for a warning in
 * `export_c3d`. Failures are reported to the script as false.
 */
#include "python/PyFenraBase/PyFenraBase.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "capture/commands/ExportC3DCommand.h"
#include "capture/commands/ImportXCPCommand.h"
#include "capture/commands/InitializeDefaultHeadbarCommand.h"
#include "capture/commands/InitializeFromROMCommand.h"
#include "capture/commands/LoadROMCommand.h"
#include "capture/data/DataManager.h"
#include "capture/data/images/GlobalImageCache.h"
#include "capture/detection/BlobDetector.h"
#include "capture/import/DataManagerImport.h"
#include "capture/store/ProjectFile.h"
#include "capture/tracking/OnlineTracker.h"
#include "capture/tracking/TrackingParameters.h"
#include "capture/utils/ThreadRandom.h"
#include "libs/diagnostics/Log.h"
#include "python/PyFenraBase/PyProgressGUI.h"

namespace Fenra {
namespace {

constexpr char kWriterName[] = "PyFenra1.2.0 Release";
// A count of -1 asks `track` to go on to the end of the project in the chosen direction.
constexpr int kAllRemainingFrames = -1;

/// A progress tree that prints to the console.
class VConsoleProgress {
public:
    explicit VConsoleProgress(PyProgressGUI::EMode mode, const char* title = "Progress")
        : m_Printer(mode), m_Root(&m_Printer, title, false) {}

    tmv_progress Whole() { return m_Root.sub_progress(0, 1); }

private:
    // Declared before `m_Root`, which is given its address. Members are built in this order and
    // destroyed in reverse, so the printer exists for the whole life of the tree.
    PyProgressGUI m_Printer;
    tmv_progress_root m_Root;
};

/// Closes the project's captures at the end of a call, since a script may keep many projects.
class VCapturesInUse {
public:
    explicit VCapturesInUse(const VDataManager& project)
        : m_Pictures(project.GetGlobalImageCache()) {}
    VCapturesInUse(const VCapturesInUse&) = delete;
    // Runs on each way out of the calling method, early returns and exceptions included. The
    // shared pointer keeps the cache alive until then, and since copying is deleted, one guard
    // closes it once.
    ~VCapturesInUse() { m_Pictures->Close(); }

private:
    const std::shared_ptr<VGlobalImageCache> m_Pictures;
};

std::shared_ptr<VDataManager> NewProject() {
    auto project = std::make_shared<VDataManager>(std::make_shared<VDatabase>());
    UseEmbeddedBlobModels(*project->GetPropertyManager());
    return project;
}

// Carries over the properties that are not saved with a project. Those of the project category are
// removed first, so that the former project's values do not enter the next one.
void CopySessionProperties(const VPropertyManager& from, VPropertyManager& to) {
    VPropertyManager::TTextMap texts, savedWithProject;
    from.GetProperties(texts);
    from.GetPropertiesInCategory(VProperty::kProjectCategory, savedWithProject);
    std::erase_if(texts, [&](const auto& entry) { return savedWithProject.contains(entry.first); });
    to.SetProperties(texts);
}

// With 10 cameras, 0 to 9 pass, while -1 and 10 are logged and refused.
bool CheckIndex(const char* kind, int index, int count) {
    const bool isValid = index >= 0 && index < count;
    if (!isValid) VANTRACE_ERROR("Fenra", "The project has no %s with index [%d].", kind, index);
    return isValid;
}

/// Where all cameras dropped the frame, its positions are predicted, and there are no links.
bool IsTracked(const VDataManager& project, int frameIndex) {
    const FrameId frame = project.FrameIdFromIndex(frameIndex);
    std::vector<PointId> face;
    project.GetPointIdsForFrame(GlobalStructureId, frame, face, /*withHeadBar=*/false);
    // Either 3D face points or a tracked point in any one camera is enough. The cameras are
    // searched only if there are no face points.
    return !face.empty() || std::ranges::any_of(project.GetSensorIds(), [&](SensorId sensor) {
        return !project.GetTrackedPointIdsForImage(frame, sensor).empty();
    });
}

bool IsUsable(const std::string& property, const TPropertyValue& value) {
    const double* number = std::get_if<double>(&value);
    if (!number) return true;
    if (!IsReadAsWholeNumber(property)) return std::isfinite(*number);
    return *number >= 0 && *number <= std::numeric_limits<std::uint32_t>::max() &&
           *number == std::trunc(*number);
}

}  // namespace

PyFenraBase::PyFenraBase() : m_DataManager(NewProject()) {}

bool PyFenraBase::open(const std::string& fileName) {
    if (!DataManagerUtils::IsExistingFile(fileName)) {
        VANTRACE_ERROR("Fenra", "There is no project file [%s].", fileName);
        return false;
    }

    // The file is loaded into a separate project, so a failure leaves the current one as it was.
    const std::shared_ptr<VDataManager> project = NewProject();
    const std::shared_ptr<VDatabase>& database = project->GetDatabase();
    // Done before the load, so that values from the file are set after these.
    CopySessionProperties(*m_DataManager->GetPropertyManager(), *project->GetPropertyManager());
    if (!load_project_file(database, project->GetPropertyManager(), fileName, {}, {})) return false;

    DataManagerUtils::ResolveImageFilePaths(database, fileName);
    DataManagerUtils::RepairTimecode(project);
    // Comes after the paths and the timecode have been adjusted, so that the history of an opened
    // project starts from the finished state.
    database->ClearHistory();
    m_DataManager = project;
    // The flag describes the former project's tracking and must not cause a warning for the new
    // one.
    m_HasTrackingFailed = false;
    return true;
}

bool PyFenraBase::save(const std::string& fileName) const {
    return save_project_file(m_DataManager->GetDatabase(), m_DataManager->GetPropertyManager(),
                             fileName, kWriterName, {});
}

bool PyFenraBase::import_vesk_files(const std::vector<std::string>& fileNames) {
    // The import reports these details as well, but only its success is passed on to the script.
    bool usedBurnInNumbers = false, lockpinsAllZero = false;
    TVeskPropertyMap recorded;
    return DataManagerImport(m_DataManager->GetDatabase(), m_DataManager->GetAppData())
        .ImportVeskFiles(fileNames, {}, usedBurnInNumbers, lockpinsAllZero, recorded);
}

bool PyFenraBase::import_xcp(const std::string& fileName) {
    return ImportXCP(m_DataManager, fileName);
}

bool PyFenraBase::export_c3d(const std::string& fileName, bool includeBrimPoints,
                             bool includeTimecode) const {
    // A failed track does not prevent the export; it only adds a warning to the log.
    if (m_HasTrackingFailed) VANTRACE_WARN("Fenra", "Export C3D | The last call of track failed.");
    return ExportC3D(m_DataManager, fileName,
                     {.IncludeBrimPoints = includeBrimPoints, .IncludeTimecode = includeTimecode});
}

bool PyFenraBase::initialize_default_calibration_brim() {
    return InitializeDefaultHeadbar(m_DataManager);
}

bool PyFenraBase::initialize_from_ROM(const std::string& romFileName, int romFrameIndex,
                                      int frameIndex, bool brimOnly) {
    const VCapturesInUse captures(*m_DataManager);
    tmv_progress_gui silent;
    // The ROM is loaded first, and the initialisation runs only if that succeeded.
    return LoadROM(m_DataManager, romFileName, &silent) &&
           InitializeFromROM(m_DataManager, &silent, romFrameIndex, frameIndex, brimOnly);
}

bool PyFenraBase::detect_blobs() {
    const VCapturesInUse captures(*m_DataManager);
    VConsoleProgress progress(PyProgressGUI::EBar);
    return VBlobDetector(m_DataManager).Detect(progress.Whole());
}

// Treats bad indices in two ways: an unknown camera is logged and skipped, while an unknown frame
// ends the call. All indices are checked before detection starts, so a refused call adds no
// markers.
bool PyFenraBase::detect_blobs_in_range(const std::vector<int>& cameraIndices, int start, int end) {
    const VCapturesInUse captures(*m_DataManager);
    std::vector<SensorId> sensors;
    for (const int index : cameraIndices) {
        if (!CheckIndex("camera", index, n_cameras())) continue;
        sensors.push_back(m_DataManager->SensorIdFromIndex(index));
    }
    // Tells a list without a single valid camera from one that the script left empty. The first
    // stops here; the second goes on to the detector as an empty selection.
    if (sensors.empty() && !cameraIndices.empty()) return false;
    std::vector<FrameId> frames;
    // Both ends are included: 5 to 7 gives three frames. If `end` lies before `start`, no frame is
    // collected.
    for (int index = start; index <= end; ++index) {
        if (!CheckIndex("frame", index, n_frames())) return false;
        frames.push_back(m_DataManager->FrameIdFromIndex(index));
    }

    VConsoleProgress progress(PyProgressGUI::EPercentage);
    VBlobDetector detector(m_DataManager);
    detector.SetSensors(std::move(sensors));
    detector.SetFrames(std::move(frames));
    return detector.Detect(progress.Whole());
}

bool PyFenraBase::track(int start, int count, bool forwards) {
    const VCapturesInUse captures(*m_DataManager);
    if (!CheckIndex("frame", start, n_frames())) return false;
    if (m_DataManager->GetDatabase()->GetCameraIntrinsics().empty()) {
        VANTRACE_ERROR("Fenra",
                       "The cameras have no lenses yet. Call initialize_from_ROM before track.");
        return false;
    }
    const int step = forwards ? 1 : -1;
    // In a project of 100 frames, starting at 10, this gives 90 frames forwards (10 to 99) and 11
    // backwards (10 to 0).
    if (count == kAllRemainingFrames) count = forwards ? n_frames() - start : start + 1;

    // The tracker's reference is the frame before the one that it is told to start on.
    if (count > 0 && IsTracked(*m_DataManager, start) && !IsTracked(*m_DataManager, start - step)) {
        start += step;
        if (--count == 0) return true;
    }

    // Lives until the method returns, so the tracker's changes fall within one compound edit.
    const VScopedCompoundEdit edit(m_DataManager, "Track Forwards");
    // A fixed seed makes the random numbers of this thread start alike in each call, so that a
    // repeated run can draw the same ones.
    GetThreadRandomEngine().seed(0);
    VConsoleProgress progress(PyProgressGUI::EBar, "track");
    VOnlineTracker tracker(m_DataManager, /*i_ForROMInitialisation=*/false);
    m_HasTrackingFailed = !tracker.Track(progress.Whole(), start, count, {},
                                         forwards ? ETrackForwards : ETrackBackwards);
    return !m_HasTrackingFailed;
}

// `value` holds the script's value converted to each type that it fits, and the type of the named
// property picks one. An unknown name, a missing conversion or an unusable number is logged and
// changes nothing.
bool PyFenraBase::set_property(const std::string& name, const TPropertyCandidates& value) {
    VPropertyManager& properties = *m_DataManager->GetPropertyManager();
    VProperty property;
    if (!properties.GetProperty(name, property)) {
        VANTRACE_ERROR("Fenra", "No property named [%s]", name);
        return false;
    }
    const std::optional<TPropertyValue>& converted = value[property.Type];
    if (!converted || !IsUsable(name, *converted)) {
        VANTRACE_ERROR("Fenra", "Property [%s] cannot take that value.", name);
        return false;
    }
    if (!properties.SetValue(name, *converted)) return false;
    // Read back after setting, so that the warning below depends on what is now stored. Setting a
    // blob parameter to the value it already had gives no warning, nor does a change while there
    // are no detections.
    VProperty changed;
    properties.GetProperty(name, changed);
    if (name.starts_with("BlobParameters.") && changed.Value != property.Value &&
        !m_DataManager->GetDatabase()->GetDetections().empty()) {
        VANTRACE_WARN("Fenra",
                      "[%s] leaves the markers alone that have been found already. detect_blobs "
                      "adds those that it finds now.",
                      name);
    }
    return true;
}

VPropertyManager::TValueList PyFenraBase::get_properties() const {
    const VPropertyManager& properties = *m_DataManager->GetPropertyManager();
    VPropertyManager::TValueList values;
    properties.GetProperties(values);
    std::erase_if(values, [&](const auto& entry) {
        VProperty property;
        // Removes the properties whose `Flag` is not set. An entry that cannot be looked up is
        // kept, because the test then fails before `Flag` is read.
        return properties.GetProperty(entry.first, property) && !property.Flag;
    });
    return values;
}

}  // namespace Fenra
