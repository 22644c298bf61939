/*
 * Forwards the public calls to an engine that `State` holds and that does not exist before the
 * first `initialize`. Until then the commands do nothing and return false or `NOT_INITIALIZED`,
 * and the getters answer from the substitute report in `State::getReport`. Settings made earlier
 * wait in `State::settings`, and `initialize` hands them over. After that a caller either starts
 * `runAll` or runs single stages, which all pass through `State::runAlone`.
 */
#include "quarnel/vision/StillImageMosaicker.h"

#include "core/src/vision/mosaic/still/engine/MosaickerState.h"
#include "core/src/vision/mosaic/still/input/ImageInput.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

StillImageMosaicker::StillImageMosaicker() : _state(std::make_unique<State>()) {}

StillImageMosaicker::~StillImageMosaicker() {
    abort();  // while the listeners can still ask about the work
}

StillImageMosaicker::ResultEnum StillImageMosaicker::initialize(gis::FourCorners* area) {
    return checks::guarded(
        [&]() -> StillImageMosaicker::ResultEnum {
            // A repeated call succeeds at once and ignores `area`, so it cannot move a mosaic that
            // is already set up.
            if (isInitialized()) return SUCCESS;
            // An engine whose initialization failed before is kept and tried again.
            if (!_state->engine) _state->engine = std::make_unique<sim::MosaicEngine>();
            // These are the application's own values, which `State::set` keeps up to date. Folders
            // that the engine chose in an earlier attempt are not among them.
            _state->engine->setSettings(_state->settings);
            return _state->engine->initialize(area);
        },
        OUT_OF_MEMORY);
}

bool StillImageMosaicker::isInitialized() const {
    return _state->engine && _state->engine->isInitialized();
}

void StillImageMosaicker::reset() {
    if (_state->engine) _state->engine->reset();
}

bool StillImageMosaicker::clearCache() {
    return _state->engine && _state->engine->getCache().clear();
}

bool StillImageMosaicker::add(StillImageMosaickerListener* listener) {
    // Without an engine the listener is refused and not remembered, so it has to be added after
    // `initialize`.
    return _state->engine && _state->engine->add(listener);
}

bool StillImageMosaicker::remove(StillImageMosaickerListener* listener) {
    return _state->engine && _state->engine->remove(listener);
}

StillImageMosaicker::ResultEnum StillImageMosaicker::runAll() {
    return _state->engine ? _state->engine->runAll() : NOT_INITIALIZED;
}

bool StillImageMosaicker::readImages() {
    return _state->runAlone(READ_IMAGES);
}

bool StillImageMosaicker::detectFeatures() {
    return _state->runAlone(DETECT_FEATURES);
}

bool StillImageMosaicker::matchPairs() {
    // The one stage method whose name differs from that of its stage.
    return _state->runAlone(ANALYZE_CONNECTIVITY);
}

bool StillImageMosaicker::optimizeClusters() {
    return _state->runAlone(OPTIMIZE_CLUSTERS);
}

bool StillImageMosaicker::balanceGains() {
    return _state->runAlone(BALANCE_GAINS);
}

bool StillImageMosaicker::orthorectifyMosaics() {
    return _state->runAlone(ORTHORECTIFY_MOSAICS);
}

bool StillImageMosaicker::georegisterMosaics() {
    return _state->runAlone(GEOREGISTER_MOSAICS);
}

bool StillImageMosaicker::renderMosaics() {
    return _state->runAlone(RENDER_MOSAICS);
}

bool StillImageMosaicker::writeMetadata() {
    return _state->runAlone(WRITE_METADATA);
}

void StillImageMosaicker::abort() {
    if (_state->engine) _state->engine->abort();
}

StillImageMosaicker::StageEnum StillImageMosaicker::getCurrentStage() const {
    // Each getter takes a report of its own, so the answers of two calls may belong to different
    // moments.
    return _state->getReport().stage;
}

StillImageMosaicker::ResultEnum StillImageMosaicker::getResult() const {
    return _state->getReport().result;
}

StillImageMosaicker::StatusEnum StillImageMosaicker::getStatus() const {
    return _state->getReport().status;
}

StillImageMosaicker::StageEnum StillImageMosaicker::getProgress(double& fraction) const {
    const sim::MosaicEngine::Report report = _state->getReport();
    // Stage and fraction come from one report and so belong together. Without an engine `fraction`
    // keeps the caller's value.
    if (_state->engine) fraction = report.progress;
    return report.stage;
}

int StillImageMosaicker::getStageCount() const {
    return _state->getReport().stageCount;
}

int StillImageMosaicker::getClusterCount() const {
    return _state->getReport().clusterCount;
}

std::vector<std::string> StillImageMosaicker::findImages(const std::string& folder, bool sort) {
    return sim::findImages(folder, sort);
}

bool StillImageMosaicker::filterImageList(
    std::vector<std::string>& output, const std::vector<std::string>& input,
    const std::pair<gis::GeoCoordinate, gis::GeoCoordinate>& box) {
    const auto& engine = _state->engine;
    // The filter needs the engine's cache and geodesy. Before `initialize` the result is therefore
    // false, and `output` is left as it was.
    return engine && sim::filterImageList(output, input, box.first, box.second, engine->getCache(),
                                          engine->getGeodesy());
}

bool StillImageMosaicker::filterImageList(std::vector<std::string>& output,
                                          const std::vector<std::string>& input,
                                          const gis::GeoCoordinate& centre, double radiusInMetres) {
    const auto& engine = _state->engine;
    return engine && sim::filterImageList(output, input, centre, radiusInMetres, engine->getCache(),
                                          engine->getGeodesy());
}

}  // namespace quarnel::vision
