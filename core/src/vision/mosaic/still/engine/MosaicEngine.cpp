/*
 * Runs the stages of a mosaicking job one after another on the engine's own thread, while callers
 * start, stop and watch the work from theirs. A launch stores the list of stages and starts the
 * thread, whose loop announces each stage, runs its body behind a guard against exceptions, and
 * publishes the outcome before it goes on or stops. The stages hand their work on through the
 * shared results and the cache, which the thread owns while it is active. Settings, listeners and
 * the report are shared under a mutex that is released before any listener is called.
 * Initialisation comes before a whole run, and whatever clears the results must first wait for the
 * thread.
 */
#include "core/src/vision/mosaic/still/engine/MosaicEngine.h"

#include <algorithm>
#include <cmath>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/engine/AssertHandler.h"
#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"
#include "core/src/vision/mosaic/still/geometry/GeoregisterStage.h"
#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"
#include "core/src/vision/mosaic/still/geometry/OrthorectifyStage.h"
#include "core/src/vision/mosaic/still/input/ImageInput.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "core/src/vision/mosaic/still/matching/MatchStage.h"
#include "core/src/vision/mosaic/still/output/Ground.h"
#include "core/src/vision/mosaic/still/output/MetadataStage.h"
#include "core/src/vision/mosaic/still/output/RenderStage.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/System.h"

namespace quarnel::vision::sim {
namespace {

using enum Facade::StageEnum;

/// How long a start waits for the listeners of a run that has ended.
constexpr int kGraceMilliseconds = 2000;

// The order is the order of work, since later stages use what earlier ones leave in the results.
// With georegistration on, but neither gain balancing nor rendering, the list has 5 + 2 + 1 = 8
// stages, and the report gives 8 as the stage count.
std::vector<Facade::StageEnum> listStages(const MosaicSettings& settings) {
    std::vector stages{READ_IMAGES, DETECT_FEATURES, ANALYZE_CONNECTIVITY, MATCH_PAIRS,
                       OPTIMIZE_CLUSTERS};
    if (settings.balanceGains) stages.push_back(BALANCE_GAINS);
    if (settings.georegister) {
        stages.insert(stages.end(), {ORTHORECTIFY_MOSAICS, GEOREGISTER_MOSAICS});
    }
    if (settings.renderType != Facade::NO_RENDERING) stages.push_back(RENDER_MOSAICS);
    stages.push_back(WRITE_METADATA);
    return stages;
}

void setDefaultFolders(MosaicSettings& settings) {
    const auto setDefault = [](std::string& folder, const char* name) {
        // A folder that the application has chosen is kept. Only an empty one is placed beside the
        // executable.
        if (folder.empty()) folder = getExecutableDirectory() + name;
    };
    setDefault(settings.cacheFolder, "/Cache");
    setDefault(settings.mosaicFolder, "/Mosaics");
    setDefault(settings.xmlFolder, "/OutputMetadata");
}

RenderSettings getRenderSettings(const MosaicSettings& settings) {
    // The values are matched by position, so their order must follow that of RenderSettings.
    return {settings.mosaicFolder, settings.renderType, settings.scaleFactor,
            settings.autoLevelAdjustment, settings.writeOrthoImages};
}

/// Rendering takes thumbnails and histograms from the cache.
void restoreClusterEntries(const MosaicJob& job) {
    // Clusters are taken in turn, and the images within one are shared among the threads.
    for (const Cluster& cluster : job.results.clusters) {
        job.context.forEach(cluster.images.size(),
                            [&](std::size_t i) { restoreEntries(job, cluster.images[i]); });
    }
}

/// The result of a stage that has broken down.
Result getBreakdownResult(Facade::StageEnum stage) {
    // This is only the fallback for an exception that carries no result of its own. runGuarded()
    // replaces it for a StageFailure or a lack of memory.
    switch (stage) {
        case READ_IMAGES:
        case DETECT_FEATURES: return Facade::UNSUPPORTED_IMAGE_FORMAT;
        case RENDER_MOSAICS: return Facade::INVALID_MOSAIC_FOLDER;
        case WRITE_METADATA: return Facade::INVALID_OUTPUT_FOLDER;
        default: return Facade::NO_CLUSTERS;
    }
}

}  // namespace

MosaicEngine::MosaicEngine() {
    // The levels come first, so that the handlers already have them when the first report arrives.
    AssertHandler::setLevels(_settings.logLevels);
    AssertHandler::install();
}

MosaicEngine::~MosaicEngine() {
    // The thread uses the members of this object, so it must have ended before they are destroyed.
    stopAndWait();
}

// The area is kept as a pointer, so it must outlive its use here. It is stored last, after the
// checks, because isInitialized() goes by it. The completed folders are saved even when a check
// then fails.
Result MosaicEngine::initialize(const gis::FourCorners* area) {
    reset();
    MosaicSettings settings = getSettings();
    setDefaultFolders(settings);
    setSettings(settings);
    if (!area) return Facade::INVALID_AREA;
    if (settings.numberOfThreads < 1) return Facade::THREAD_POOL_START_FAILED;
    _threads = settings.numberOfThreads;
    _area = area;
    return Facade::SUCCESS;
}

void MosaicEngine::reset() {
    // The results belong to the thread while it is active, so they are cleared only after the
    // wait. Called from a listener on that thread, this requests an abort and clears nothing.
    if (!stopAndWait()) return;
    // Nothing else in the engine lowers this flag. After abort(), a new run would end as aborted
    // at its first stage until reset() has been called.
    _isAborted = false;
    _results = {};
    const std::lock_guard lock(_mutex);
    _report = {};
}

MosaicSettings MosaicEngine::getSettings() const {
    const std::lock_guard lock(_mutex);
    return _settings;
}

void MosaicEngine::setSettings(const MosaicSettings& settings) {
    // getSettings() takes the mutex itself, so the comparison must come before the lock below. The
    // mutex is not recursive.
    if (settings.logLevels != getSettings().logLevels) AssertHandler::setLevels(settings.logLevels);
    const std::lock_guard lock(_mutex);
    _settings = settings;
}

MosaicCache& MosaicEngine::getCache() {
    // The folder is left alone while a stage may be reading or writing in it.
    if (!isActive()) _cache.setFolder(getSettings().cacheFolder);
    return _cache;
}

bool MosaicEngine::add(Listener* listener) {
    const std::lock_guard lock(_mutex);
    // Null is refused. A listener added twice is told everything twice, and each remove() takes
    // away one entry.
    if (listener) _listeners.push_back(listener);
    return listener != nullptr;
}

bool MosaicEngine::remove(Listener* listener) {
    const std::lock_guard lock(_mutex);
    const auto found = std::ranges::find(_listeners, listener);
    if (found == _listeners.end()) return false;
    _listeners.erase(found);
    return true;
}

// The list of stages is fixed here, but each stage reads the settings afresh when its turn comes.
// Switching on georegistration during a run therefore adds no stage to it.
Result MosaicEngine::runAll() {
    if (!isInitialized()) return Facade::NOT_INITIALIZED;
    if (getSettings().imageList.empty()) return Facade::NO_IMAGES;
    return launch(listStages(getSettings()), true) ? Facade::SUCCESS : Facade::THREAD_START_FAILED;
}

bool MosaicEngine::runAlone(Stage stage) {
    if (stage == READ_IMAGES && getSettings().imageList.empty()) return false;
    // Choosing the pairs only fills the list of candidates, so matching them follows in the same
    // launch.
    if (stage == ANALYZE_CONNECTIVITY) return launch({stage, MATCH_PAIRS}, false);
    return launch({stage}, false);
}

void MosaicEngine::abort() {
    // On the engine's own thread only the flag is raised, and endStage() reports the abort later.
    // Elsewhere the status becomes aborted even if nothing was running.
    if (!stopAndWait()) return;
    const std::lock_guard lock(_mutex);
    _report.status = Facade::ABORTED;
}

MosaicEngine::Report MosaicEngine::getReport() const {
    const std::lock_guard lock(_mutex);
    return _report;
}

bool MosaicEngine::launch(std::vector<Stage> stages, bool isWholeRun) {
    if (isOwnThread()) return false;
    // A thread that is only telling its listeners about the end is given up to 2000 short sleeps
    // to finish. One still at work makes the launch fail at once.
    for (int waited = 0; isActive() && _isEnding && waited < kGraceMilliseconds; ++waited) sleep(1);
    if (isActive()) return false;

    // These members may be written only now, while no thread is active, and must be complete
    // before start().
    _stages = std::move(stages);
    _isWholeRun = isWholeRun;
    _isEnding = false;
    // Whoever polls the status must not take that of the last run for this one's.
    const auto publish = [&](Facade::StatusEnum status, Result result) {
        const std::lock_guard lock(_mutex);
        // A stage run alone counts as one, even when connectivity analysis brings the matching
        // with it and the list holds two.
        const int stageCount = isWholeRun ? static_cast<int>(_stages.size()) : 1;
        _report = {_stages.front(), status, result, 0, stageCount, _report.clusterCount};
    };
    publish(Facade::RUNNING, Facade::SUCCESS);
    if (start()) return true;
    publish(Facade::FAILED, Facade::THREAD_START_FAILED);
    return false;
}

bool MosaicEngine::stopAndWait() {
    // The flag goes up before the thread is checked, so that a listener calling from the engine's
    // thread can still stop the work.
    _isAborted = true;
    if (isOwnThread()) return false;
    waitUntilInactive();
    return true;
}

bool MosaicEngine::isOwnThread() const {
    unsigned long id = 0;
    return getThreadID(id) && id == getCurrentThreadID();
}

template <class... Arguments>
void MosaicEngine::notify(void (Listener::*notice)(Arguments...), Arguments... arguments) {
    // The list is copied so that a listener may call add(), remove() or getReport() without a
    // deadlock. One removed meanwhile can still receive this notice.
    std::unique_lock lock(_mutex);
    const std::vector<Listener*> listeners = _listeners;
    lock.unlock();
    for (Listener* listener : listeners) (listener->*notice)(arguments...);
}

void MosaicEngine::run() {
    if (_isWholeRun) notify(&Listener::started);
    for (const Stage stage : _stages) {
        beginStage(stage);
        // After an abort the body is skipped, but the stage is still announced and ended, so its
        // notices stay paired.
        if (!endStage(stage, isAborted() ? Facade::WORK_ABORTED : runGuarded(stage))) break;
    }
    if (_isWholeRun) notify(&Listener::finished, getReport().result);
}

void MosaicEngine::beginStage(Stage stage) {
    {
        const std::lock_guard lock(_mutex);
        _report.stage = stage;
        _report.status = Facade::RUNNING;
        _report.result = Facade::SUCCESS;
        _report.progress = 0;
    }
    notify(&Listener::startedStage, stage);
}

Result MosaicEngine::runGuarded(Stage stage) {
    // No standard exception may leave the thread's loop, so each becomes a result. The handler for
    // bad_alloc must stand before that for std::exception, its base class, or it would not be
    // reached.
    Result result = getBreakdownResult(stage);
    try {
        return runBody(stage);
    } catch (const StageFailure& failure) {
        result = failure.result;
    } catch (const std::bad_alloc&) {
        result = Facade::OUT_OF_MEMORY;
    } catch (const std::exception& exception) {
        StageLog{*this, "run"}.error(std::string("The stage broke down : ") + exception.what());
    }
    // Only a stage that threw comes this far, since a returned result leaves from within the try
    // block.
    if (stage == OPTIMIZE_CLUSTERS) _results.clusters.clear();  // some have no geometry
    return result;
}

Result MosaicEngine::runBody(Stage stage) {
    // One copy serves the whole stage, so a setting changed meanwhile cannot reach half of it.
    const MosaicSettings settings = getSettings();
    MosaicJob job{settings, _results, _cache, *this, _area};
    _cache.setFolder(settings.cacheFolder);
    // The comparisons with stages need the enumerators to be declared in the order of work.
    if (stage > OPTIMIZE_CLUSTERS && _results.clusters.empty()) return Facade::NO_CLUSTERS;
    if (stage > READ_IMAGES && !checkLens(settings)) return Facade::NO_FIELD_OF_VIEW;
    switch (stage) {
        case READ_IMAGES:
            // New images make the old keys and clusters meaningless, so all the results go, not
            // just the images.
            _results = {};
            return readImages(_results.images, settings.imageList, _cache, getGeodesy(), *this);
        case DETECT_FEATURES: return detectFeatures(job);
        case ANALYZE_CONNECTIVITY: return choosePairs(job, _candidatePairs);
        case MATCH_PAIRS: return matchSpecifiedPairs(job, _candidatePairs);
        case OPTIMIZE_CLUSTERS: return optimizeClusters(job);
        case BALANCE_GAINS: return balanceGains(job);
        case ORTHORECTIFY_MOSAICS: return orthorectifyMosaics(job);
        case GEOREGISTER_MOSAICS: return georegisterMosaics(job);
        case RENDER_MOSAICS:
            if (settings.renderType == Facade::PREVIEW || settings.autoLevelAdjustment) {
                restoreClusterEntries(job);
            }
            return renderMosaics(_results.images, _results.keys, _results.clusters,
                                 getRenderSettings(settings), _cache, getGeodesy(), *this);
        case WRITE_METADATA:
            return writeMetadata(_results.images, _results.clusters, settings.xmlFolder,
                                 getGeodesy(), *this);
        case NO_STAGE: break;
    }
    return Facade::SUCCESS;
}

bool MosaicEngine::checkLens(const MosaicSettings& settings) const {
    // Without images there is no frame size to test, and the stage itself decides what that means.
    if (_results.images.records.empty()) return true;
    const ImageSize& frame = _results.images.frame;
    const double k = settings.fixedRadialCoefficient;
    if (lensCoversImage(frame.width, frame.height, k)) return true;
    StageLog{*this, "run"}.error(
        formatText("No lens with a radial coefficient of %g sees the corners of %i x %i pixels", k,
                   frame.width, frame.height));
    return false;
}

bool MosaicEngine::endStage(Stage stage, Result result) {
    // An abort outranks the result, so even a stage that succeeded is reported as aborted if the
    // flag went up before this line.
    const auto status = isAborted()                 ? Facade::ABORTED
                        : result == Facade::SUCCESS ? Facade::SUCCEEDED
                                                    : Facade::FAILED;
    const bool goesOn = status == Facade::SUCCEEDED && stage != _stages.back();
    // Set before the report is published. A caller who sees the final status and starts again at
    // once then finds the flag up, and launch() waits instead of refusing.
    _isEnding = !goesOn;
    {
        const std::lock_guard lock(_mutex);
        _report.status = status;
        _report.result = status == Facade::ABORTED ? Facade::WORK_ABORTED : result;
        _report.clusterCount = static_cast<int>(_results.clusters.size());
    }
    notify(&Listener::finishedStage, stage);
    return goesOn;
}

void MosaicEngine::log(Severity severity, const std::string& className, const std::string& method,
                       const std::string& message) const {
    // Only the levels are read under the lock, so the log writer runs without it and may call the
    // engine.
    std::unique_lock lock(_mutex);
    const LogLevels levels = _settings.logLevels;
    lock.unlock();
    const unsigned int level = severity == Severity::Error     ? levels.error
                               : severity == Severity::Warning ? levels.warning
                                                               : levels.info;
    Logger::log(className, method, message, level);
}

void MosaicEngine::setProgress(double progress) {
    {
        const std::lock_guard lock(_mutex);
        _report.progress = progress;
    }
    notify(&Listener::progress, progress);
}

void MosaicEngine::runJobs(std::size_t count, const LoopBody& body, double start, double end) {
    setProgress(start);
    parallel::forEach(count, _threads, body, {&_isAborted, [&](double done) {
                                                  // Maps the loop's own progress onto its share of the
                                                  // stage. From 0.2 to 0.6, a loop that is 0.5 done
                                                  // reports 0.4.
                                                  setProgress(std::lerp(start, end, done));
                                              }});
}

}  // namespace quarnel::vision::sim
