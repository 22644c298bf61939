/*
 * Runs the phases that turn a video into mosaics: finding the usable picture area, tracking
 * motion, closing loops, laying out and rendering. Each phase creates an algorithm, configures it,
 * passes it to `run` and ends in `finishStage`, which tells the listener and reports a read
 * failure of the movie. Copies of the area, mask and pairs stay in members, where later phases
 * find them, so pairs must be tracked or loaded before they can be matched or laid out. Whether
 * metadata is present decides between the georegistered and the planar way in layout and
 * rendering.
 */
#include "core/src/vision/mosaic/video/batch/Stages.h"

#include <climits>

#include "core/src/vision/mosaic/video/support/VTrackingData.h"
#include "libs/imagecore/tic_exception.h"
#include "libs/imagecore/tic_truncate.h"
#include "quarnel/image/Mask.h"
#include "quarnel/vision/BatchVideoMosaickerListener.h"

namespace quarnel::vision {

using Tarrow::Owned;
using ResultEnum = BatchVideoMosaicker::ResultEnum;

/// What a stage logs and returns when its algorithm does not succeed.
struct BatchVideoMosaicker::Stages::Failure {
    const char* abortText;
    const char* errorText;
    ResultEnum result;
};

namespace {

/// In seconds. An aircraft that turns leaves the line between two records.
constexpr std::uint64_t kLongestMetadataGap = 10;

/// Takes over what a factory or a `clone` has given.
template <class T>
Owned<T> own(T* object) {
    if (!object) throw std::bad_alloc();
    return Owned<T>(object);
}

// Turns only this type of exception into a failure result, which `run` then logs like one that the
// algorithm returned. Others, such as `std::bad_alloc`, pass on to the caller.
int runCatchingImageErrors(Tarrow::IAlgoBase& algorithm) {
    try {
        return algorithm.run();
    } catch (const tic_ipp_exception&) {
        return Tarrow::EFailure;
    }
}

}  // namespace

void BatchVideoMosaicker::Stages::setListener(BatchVideoMosaickerListener* listener) {
    _listener = listener;
    _log.setListener(listener);
    _progress.setListener(listener);
}

ResultEnum BatchVideoMosaicker::Stages::setROI(const Rectangle& region) {
    // Width and height are kept as the distance from the first pixel to the last, so 640 pixels
    // become 639.
    _activeArea = {double(region.getX()), double(region.getY()), region.getWidth() - 1.0,
                   region.getHeight() - 1.0};
    _areaGiven = true;
    return SUCCESS;
}

ResultEnum BatchVideoMosaicker::Stages::getROI(Rectangle& region) const {
    if (!_activeArea.isSet()) return NOT_AVAILABLE;
    const auto [x, y, width, height] = _activeArea;
    // Undoes the `- 1.0` of `setROI` and rounds: a stored 639 gives 640.5, which is cut to 640. A
    // negative side gives no less than 0.
    const auto length = [](double side) { return std::max(tic_truncate(side + 1.5), 0); };
    region.set(tic_truncate(x + 0.5), tic_truncate(y + 0.5), Size(length(width), length(height)));
    return SUCCESS;
}

ResultEnum BatchVideoMosaicker::Stages::setMask(const Mask& mask) {
    if (!mask.getImage(_mask.getImage())) return MEMORY_ERROR;
    // A mask alone is enough to keep `runAll` from detecting the area, which would replace this
    // mask.
    _areaGiven = true;
    return SUCCESS;
}

ResultEnum BatchVideoMosaicker::Stages::getMask(Mask& mask) const {
    return hasMask() && mask.set(_mask.getImage()) ? SUCCESS : NOT_AVAILABLE;
}

bool BatchVideoMosaicker::Stages::takeMask(const Tarrow::IImageWrapper& mask) {
    return BatchVideoMosaickerSupplement::copyToImage(mask, _mask.getImage());
}

ResultEnum BatchVideoMosaicker::Stages::runAll(std::vector<Mosaic*>& mosaics, double startTime,
                                               double endTime, bool skipLoopClosure) {
    ResultEnum result = SUCCESS, reading = SUCCESS;
    // Changes `result` as well as testing it, so it has to be called before each phase: a
    // FILE_ERROR moves to `reading`, and a requested abort becomes ABORTED. When tracking ends in
    // FILE_ERROR, matching and rendering still run, and FILE_ERROR comes back at the end unless a
    // later phase gives another error.
    const auto goesOn = [&] {
        // What could be read makes a mosaic all the same.
        if (result == FILE_ERROR) reading = std::exchange(result, SUCCESS);
        if (result == SUCCESS && _abortSwitch.isRequested()) result = ABORTED;
        return result == SUCCESS;
    };
    if (goesOn() && !_areaGiven) result = detectActiveArea(false);
    if (goesOn()) result = trackMotion(startTime, endTime, false);
    if (goesOn() && !skipLoopClosure) result = matchKeyFrames(false);
    if (goesOn()) result = renderMosaics(mosaics);
    return result == SUCCESS ? reading : result;
}

ResultEnum BatchVideoMosaicker::Stages::detectActiveArea(bool save) {
    constexpr Failure kFailure{"Overlay detection aborted.", "Error occurred in overlay detection.",
                               OVERLAY_DETECTION_ERROR};
    _log.log("Phase 2 : Detect fixed pattern and active area");
    if (!_movie) return MISSING_INPUT;
    const auto detector = own(Tarrow::createOverlayDetector());
    detector->setMovieSource(&*_movie);
    // The setter takes an int, so a larger count would turn negative.
    detector->setSampleCount(std::min<unsigned int>(_settings.imageCount, INT_MAX));
    if (const ResultEnum result = run(*detector, kFailure)) return result;

    // The area and the mask are replaced before anything is saved, so a failed save still leaves
    // them for the next phases.
    _activeArea = detector->getActiveArea();
    if (!takeMask(*detector->getMask())) return MEMORY_ERROR;
    const ResultEnum saved = save ? saveAreaAndMask() : SUCCESS;
    return saved == SUCCESS ? finishStage() : saved;
}

ResultEnum BatchVideoMosaicker::Stages::trackMotion(double startTime, double endTime, bool save) {
    constexpr Failure kFailure{"Motion tracking aborted.", "Error occurred in motion tracking.",
                               MOTION_TRACKING_ERROR};
    if (endTime < startTime) return MOTION_TRACKING_ERROR;
    _log.log("Phase 3 : Motion tracking");
    if (!_movie) return MISSING_INPUT;
    const auto tracker = own(Tarrow::createMotionTracker());
    configure(*tracker);
    // Times of 0 and 0 leave the tracker its own range, and -3 and 10 become 0 and 10. Times of 5
    // and 0 have failed above, as the end lies before the start.
    if (endTime > 0) tracker->setTimeRange(std::max(startTime, 0.0), endTime);
    tracker->setOverlapFraction(_settings.overlapFraction);
    // A skip of 0 gives a step of 1, and a skip of 2 a step of 3. The cap keeps the largest value
    // from wrapping round to 0.
    tracker->setFrameStep(std::min(_settings.frameSkip, UINT_MAX - 1) + 1);
    // The movie source was given the address of `_tracked`, so recording is switched on for this
    // run alone. It stops before the result is looked at, and so also after a reported failure or
    // abort.
    _tracked.record();
    const ResultEnum result = run(*tracker, kFailure);
    _tracked.stop();
    if (result != SUCCESS) return result;

    _trackingData = own(tracker->getTrackingData()->clone());
    // `layOut` prefers matching data, so pairs matched from earlier tracking must go, or the new
    // tracking would have no effect there.
    _matchingData.reset();
    const ResultEnum saved =
        save ? savePairs(*_trackingData, _settings.trackingFile, "tracking data") : SUCCESS;
    return saved == SUCCESS ? finishStage() : saved;
}

ResultEnum BatchVideoMosaicker::Stages::matchKeyFrames(bool save) {
    constexpr Failure kFailure{"Key frame matching aborted.",
                               "Error occurred in key frame matching.", KEY_FRAME_MATCHING_ERROR};
    _log.log("Phase 4 : Loop closure");
    if (!_movie || !_trackingData) return MISSING_INPUT;
    const auto matcher = own(Tarrow::createKeyFrameMatcher());
    configure(*matcher);
    matcher->setTrackingData(_trackingData.get());
    if (const ResultEnum result = run(*matcher, kFailure)) return result;

    // These pairs begin with the tracking data, so `layOut` needs nothing else. `_trackingData`
    // stays as it was, and matching can run again from it.
    _matchingData = own(matcher->getMatchingData()->clone());
    const ResultEnum saved =
        save ? savePairs(*_matchingData, _settings.matchingFile, "matching data") : SUCCESS;
    return saved == SUCCESS ? finishStage() : saved;
}

ResultEnum BatchVideoMosaicker::Stages::renderMosaics(std::vector<Mosaic*>& mosaics) {
    LayoutSet layouts;
    const ResultEnum result = layOut(layouts);
    return result == SUCCESS ? render(*layouts, mosaics) : result;
}

ResultEnum BatchVideoMosaicker::Stages::layOut(LayoutSet& layouts) {
    constexpr Failure kGeoregistered{"Georegistered layout algorithm aborted.",
                                     "Error occurred in georegistered layout algorithm.",
                                     LAYOUT_ERROR};
    constexpr Failure kPlanar{"Planar layout algorithm aborted.",
                              "Error occurred in planar layout algorithm.", LAYOUT_ERROR};
    _log.log("Phase 5 : Layout");
    const TrackingData& pairs = _matchingData ? _matchingData : _trackingData;
    if (!_movie || !pairs) return MISSING_INPUT;

    Owned<Tarrow::ILayoutAlgo> algorithm;
    if (_metadata) {
        auto fit = own(Tarrow::createLayoutAlgoGeoregistered());
        fit->setFittingCoefficient(_settings.fittingCoefficient);
        fit->setMetadataDB(&*_metadata);
        // At 1000 ticks per second the gap is 10 * 1000 = 10000 ticks. The constant has 64 bits,
        // so the product does too.
        fit->setLongestGap(kLongestMetadataGap * _movie->getTimestampTicksPerSecond());
        fit->setTicksPerSecond(_movie->getTimestampTicksPerSecond());
        algorithm = std::move(fit);
    } else {
        algorithm = own(Tarrow::createLayoutAlgoPlanar());
    }
    algorithm->setTrackingData(pairs.get());
    // This may read a frame. A read failure that it leaves behind is dropped when `run` starts, so
    // it does not turn up in `finishStage`.
    algorithm->setActiveArea(areaWithinFramesOf(*pairs));
    if (const ResultEnum result = run(*algorithm, _metadata ? kGeoregistered : kPlanar)) {
        return result;
    }
    layouts = own(algorithm->getLayoutSet()->clone());
    if (layouts->getCount() == 0) {
        return report(LAYOUT_ERROR, _metadata ? "ERROR: No key frames with metadata make a mosaic"
                                              : "ERROR: No key frames make a mosaic");
    }
    return finishStage();
}

/// The active area may reach beyond the frames, which show nothing there.
Tarrow::AreaRect BatchVideoMosaicker::Stages::areaWithinFramesOf(
    const Tarrow::ITrackingData& pairs) {
    const auto& entries = dynamic_cast<const Tarrow::VTrackingData&>(pairs).getEntries();
    Tarrow::IImageWrapper* frame = nullptr;
    Tarrow::Ticks timestamp = 0;
    // The first frame of the first pair stands for the size of them all. Without pairs, or when
    // that frame cannot be read, the area is passed on uncut.
    if (entries.empty() || !_movie->getImageAtTimestamp(entries[0].first, frame, timestamp)) {
        return _activeArea;
    }
    const auto [x, y, width, height] = _activeArea;
    // With frames 640 wide, an area that starts at -5 with a width of 650 gets a left of 0 and a
    // width of min(645, 639) - 0 = 639, the distance to the last pixel.
    const double left = std::max(x, 0.0), top = std::max(y, 0.0);
    return {left, top, std::min(x + width, frame->getWidth() - 1.0) - left,
            std::min(y + height, frame->getHeight() - 1.0) - top};
}

ResultEnum BatchVideoMosaicker::Stages::render(const Tarrow::ILayoutSet& layouts,
                                               std::vector<Mosaic*>& mosaics) {
    constexpr Failure kGeoregistered{"Georegistered rendering aborted.",
                                     "Error occurred in georegistered rendering.", RENDERING_ERROR};
    constexpr Failure kPlanar{"Planar rendering aborted.", "Error occurred in planar rendering.",
                              RENDERING_ERROR};
    const Failure& failure = _metadata ? kGeoregistered : kPlanar;
    _log.log("Phase 6 : Rendering");
    BatchVideoMosaickerSupplement::TarrowRenderCallback collector(mosaics);
    const auto renderer = own(Tarrow::createMosaicRenderer());
    renderer->setMovieSource(&*_movie);
    if (hasMask()) renderer->setMask(&_mask);
    renderer->setScaleFactor(_settings.scaleFactor);
    renderer->setMaximumTileArea(_settings.maximumArea);
    renderer->setRenderCallback(&collector);

    _log.log(_metadata ? "Rendering georegistered layouts" : "Rendering planar layouts");
    if (_abortSwitch.isRequested()) return report(ABORTED, failure.abortText);
    for (int i = 0; i < layouts.getCount(); ++i) {
        // The collector has to know the layout before `run` hands it the first tile.
        collector.begin(*layouts.getLayout(i));
        renderer->setLayout(layouts.getLayout(i));
        if (const ResultEnum result = run(*renderer, failure, i, layouts.getCount())) return result;
    }
    return finishStage();
}

void BatchVideoMosaicker::Stages::configure(Tarrow::IMatchingAlgo& algorithm) {
    algorithm.setMovieSource(&*_movie);
    algorithm.setFeatureCount(_settings.featureCount);
    algorithm.setMinimumPyramidLevel(_settings.pyramidLevel);
    algorithm.setMatchFraction(_settings.matchFraction);
    algorithm.setInlierFraction(_settings.inlierFraction);
    algorithm.setActiveArea(_activeArea);
    if (hasMask()) algorithm.setMask(&_mask);
}

ResultEnum BatchVideoMosaicker::Stages::run(Tarrow::IAlgoBase& algorithm, const Failure& failure,
                                            int pass, int passCount) {
    // Only the first pass resets these. With three layouts, a read failure during the first is
    // still there when `finishStage` asks after the third.
    if (pass == 0) {
        _progress.setPassCount(passCount);
        _movie->takeFailure();
    }
    algorithm.setLogCallback(&_log);
    algorithm.setProgressCallback(&_progress);
    // Lives as long as the run, and is gone before the caller releases the algorithm that it
    // refers to.
    const AbortSwitch::Connection connection(_abortSwitch, algorithm);
    switch (runCatchingImageErrors(algorithm)) {
        case Tarrow::ESuccess: return SUCCESS;
        case Tarrow::EAborted: return report(ABORTED, failure.abortText);
        default:
            if (const char* reason = _movie->takeFailure()) _log.log(reason);
            return report(failure.result, failure.errorText);
    }
}

ResultEnum BatchVideoMosaicker::Stages::finishStage() {
    // The listener hears of the phase even when the movie had a read failure. By then the results
    // are stored, so they remain usable after a FILE_ERROR.
    if (_listener) _listener->finishedStage();
    const char* failure = _movie->takeFailure();
    return failure ? report(FILE_ERROR, failure) : SUCCESS;
}

ResultEnum BatchVideoMosaicker::Stages::report(ResultEnum result, const std::string& text) {
    _log.log(text.c_str());
    return result;
}

}  // namespace quarnel::vision
