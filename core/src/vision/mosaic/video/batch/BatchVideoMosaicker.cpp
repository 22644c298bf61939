/*
 * Guards the public calls of the mosaicker and passes them on to a Stages object, which does the
 * work. That object exists from initialize until reset, and outside that time the calls that go
 * through withStages return NOT_INITIALIZED. Longer work goes through runAbortable, which first
 * forgets any earlier request to abort. The abort switch is made with the mosaicker and survives
 * reset, so abort needs no initialization.
 */
#include "quarnel/vision/BatchVideoMosaicker.h"

#include <functional>

#include "core/src/vision/mosaic/video/batch/Stages.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/vision/BatchVideoMosaickerListener.h"
#include "quarnel/vision/VideoSource.h"

namespace quarnel::vision {
namespace {

using ResultEnum = BatchVideoMosaicker::ResultEnum;
using enum BatchVideoMosaicker::ResultEnum;

// A mosaicker may be constructed before the public strings are.
constexpr const char* kMetadataFile = "metadata.csv";
constexpr const char* kROIFile = "roi.bin";
constexpr const char* kMaskFile = "mask.bin";
constexpr const char* kTrackingFile = "trackingData.bin";
constexpr const char* kMatchingFile = "matchingData.bin";

ResultEnum toResult(VideoSource::StatusEnum status) {
    switch (status) {
        case VideoSource::SUCCESS: return SUCCESS;
        case VideoSource::FILE_ERROR: return FILE_ERROR;
        case VideoSource::UNSUPPORTED_STREAM: return UNSUPPORTED_STREAM;
        case VideoSource::MEMORY_ERROR: return MEMORY_ERROR;
        case VideoSource::DECODER_NOT_FOUND: return DECODER_NOT_FOUND;
        // Any status without a counterpart here is put down to the source itself.
        default: return INVALID_VIDEO_SOURCE;
    }
}

}  // namespace

const std::string BatchVideoMosaicker::METADATA_FILENAME = kMetadataFile;
const std::string BatchVideoMosaicker::ROI_FILENAME = kROIFile;
const std::string BatchVideoMosaicker::MASK_FILENAME = kMaskFile;
const std::string BatchVideoMosaicker::TRACKING_DATA_FILENAME = kTrackingFile;
const std::string BatchVideoMosaicker::MATCHING_DATA_FILENAME = kMatchingFile;

// reset relies on these defaults too, as it assigns a fresh Settings.
BatchVideoMosaicker::Settings::Settings()
    : metadataFile(kMetadataFile),
      roiFile(kROIFile),
      maskFile(kMaskFile),
      trackingFile(kTrackingFile),
      matchingFile(kMatchingFile) {}

template <class Work>
ResultEnum BatchVideoMosaicker::withStages(Work work) const {
    // The check comes before `work`, so without stages not even the arguments are looked at. A
    // const method may pass them on as mutable, because the constness of the pointer does not
    // extend to what it points to.
    return _stages ? checks::guarded([&] { return work(*_stages); }, MEMORY_ERROR, ERROR_OCCURRED)
                   : NOT_INITIALIZED;
}

template <class Work>
ResultEnum BatchVideoMosaicker::runAbortable(Work work) {
    // Clearing comes before the work, so an abort that stopped one call does not stop the next. A
    // request made after this line stays set, and also reaches algorithms that connect later in
    // the same call.
    _abortSwitch->clear();
    return withStages(work);
}

BatchVideoMosaicker::BatchVideoMosaicker() : _abortSwitch(std::make_unique<AbortSwitch>()) {}

// Defaulted here, where the classes that the unique pointers delete are complete.
BatchVideoMosaicker::~BatchVideoMosaicker() = default;

ResultEnum BatchVideoMosaicker::initialize() {
    if (isInitialized()) return ALREADY_INITIALIZED;
    return checks::guarded(
        [&] {
            // If the constructor throws, nothing is assigned, so the mosaicker stays uninitialized
            // and initialize may be called again.
            _stages = std::make_unique<Stages>(_settings, *_abortSwitch);
            return SUCCESS;
        },
        MEMORY_ERROR, ERROR_OCCURRED);
}

void BatchVideoMosaicker::reset() {
    // The stages go first, so none exist while the settings change under them. The directory that
    // was set is forgotten as well.
    _stages.reset();
    _settings = {};
}

ResultEnum BatchVideoMosaicker::setVideoSource(VideoSource* source) {
    return withStages([&](Stages& stages) {
        if (!source) return INVALID_VIDEO_SOURCE;
        // A source that is already initialized is taken as it is. If initializing fails, the
        // stages keep the source they had.
        const ResultEnum result =
            source->isInitialized() ? SUCCESS : toResult(source->initialize());
        if (result == SUCCESS) stages.setVideoSource(*source);
        return result;
    });
}

ResultEnum BatchVideoMosaicker::setIntermediateDirectory(const std::string& directory) {
    return withStages([&](Stages&) {
        // An empty name means the current directory and is stored as "./". "out" becomes "out/",
        // and a name that already ends in a slash or backslash is kept. When the directory cannot
        // be made, the former setting remains.
        const std::string name = directory.empty() ? "." : directory;
        if (!FileUtilities::directoryExists(name) && !FileUtilities::createDirectory(name)) {
            return FILE_ERROR;
        }
        _settings.directory = name.ends_with('/') || name.ends_with('\\') ? name : name + '/';
        return SUCCESS;
    });
}

ResultEnum BatchVideoMosaicker::setListener(BatchVideoMosaickerListener* listener) {
    return withStages([&](Stages& stages) {
        stages.setListener(listener);
        return SUCCESS;
    });
}

ResultEnum BatchVideoMosaicker::setMetadata(const MetadataList* metadata, bool save) {
    return withStages([&](Stages& stages) { return stages.setMetadata(metadata, save); });
}

ResultEnum BatchVideoMosaicker::setROI(const Rectangle& region) {
    return withStages([&](Stages& stages) { return stages.setROI(region); });
}

ResultEnum BatchVideoMosaicker::getROI(Rectangle& region) const {
    return withStages([&](Stages& stages) { return stages.getROI(region); });
}

ResultEnum BatchVideoMosaicker::setMask(const Mask& mask) {
    return withStages([&](Stages& stages) { return stages.setMask(mask); });
}

ResultEnum BatchVideoMosaicker::getMask(Mask& mask) const {
    return withStages([&](Stages& stages) { return stages.getMask(mask); });
}

ResultEnum BatchVideoMosaicker::runAll(std::vector<Mosaic*>& mosaics, double startTime,
                                       double endTime, bool skipLoopClosure) {
    return runAbortable([&](Stages& stages) {
        // This inner guard turns an exception from started or from the stages into a result, so
        // that finished is still called with it. The outer guard in withStages covers finished
        // itself.
        const ResultEnum result = checks::guarded(
            [&] {
                // The switch was cleared before this, so an abort from within started counts for
                // this run.
                if (stages.getListener()) stages.getListener()->started();
                return stages.runAll(mosaics, startTime, endTime, skipLoopClosure);
            },
            MEMORY_ERROR, ERROR_OCCURRED);
        if (stages.getListener()) stages.getListener()->finished(result);
        return result;
    });
}

void BatchVideoMosaicker::abort() {
    // Goes around withStages and touches only the switch, so it does not wait for the work that
    // runs. Without a run, the request is dropped when the next one starts.
    _abortSwitch->request();
}

ResultEnum BatchVideoMosaicker::detectActiveArea(bool save) {
    return runAbortable([&](Stages& stages) { return stages.detectActiveArea(save); });
}

ResultEnum BatchVideoMosaicker::trackMotion(double startTime, double endTime, bool save) {
    return runAbortable(
        [&](Stages& stages) { return stages.trackMotion(startTime, endTime, save); });
}

ResultEnum BatchVideoMosaicker::matchKeyFrames(bool save) {
    return runAbortable([&](Stages& stages) { return stages.matchKeyFrames(save); });
}

ResultEnum BatchVideoMosaicker::renderMosaics(std::vector<Mosaic*>& mosaics) {
    return runAbortable([&](Stages& stages) { return stages.renderMosaics(mosaics); });
}

ResultEnum BatchVideoMosaicker::loadMetadata() {
    // The only load that clears an earlier request to abort; those below leave it set.
    return runAbortable(std::mem_fn(&Stages::loadMetadata));
}

ResultEnum BatchVideoMosaicker::loadROI() {
    return withStages(std::mem_fn(&Stages::loadROI));
}

ResultEnum BatchVideoMosaicker::loadMask() {
    return withStages(std::mem_fn(&Stages::loadMask));
}

ResultEnum BatchVideoMosaicker::loadTrackingData() {
    return withStages(std::mem_fn(&Stages::loadTrackingData));
}

ResultEnum BatchVideoMosaicker::loadMatchingData() {
    return withStages(std::mem_fn(&Stages::loadMatchingData));
}

}  // namespace quarnel::vision
