/*
 * Holds the state that the phases of the batch mosaicker share, and declares the operations on it.
 * A phase reads what earlier phases, setters or loaders left in the members: area and mask feed
 * tracking and matching, pairs feed the layout, and metadata selects its kind. Without a video
 * source the phases do no work. The settings, the abort switch and the listener are borrowed and
 * must outlive their use here.
 */
#pragma once

#include <optional>

#include "core/src/vision/mosaic/video/batch/AbortSwitch.h"
#include "core/src/vision/mosaic/video/batch/Adapters.h"

namespace quarnel::vision {

/// What an initialised mosaicker holds, and the work on it. The operations are those of the
/// mosaicker, but may throw.
class BatchVideoMosaicker::Stages {
public:
    Stages(const Settings& settings, AbortSwitch& abortSwitch)
        : _settings(settings), _abortSwitch(abortSwitch) {}

    // Replaces the movie source and gives it the address of `_tracked`. The area, the mask and the
    // pairs stay as they are.
    void setVideoSource(VideoSource& source) { _movie.emplace(source, &_tracked); }
    void setListener(BatchVideoMosaickerListener* listener);
    BatchVideoMosaickerListener* getListener() const { return _listener; }

    ResultEnum setROI(const Rectangle& region);
    ResultEnum getROI(Rectangle& region) const;
    ResultEnum setMask(const Mask& mask);
    ResultEnum getMask(Mask& mask) const;

    ResultEnum runAll(std::vector<Mosaic*>& mosaics, double startTime, double endTime,
                      bool skipLoopClosure);
    ResultEnum detectActiveArea(bool save);
    ResultEnum trackMotion(double startTime, double endTime, bool save);
    ResultEnum matchKeyFrames(bool save);
    ResultEnum renderMosaics(std::vector<Mosaic*>& mosaics);

    // In StoredResults.cpp.
    ResultEnum setMetadata(const MetadataList* metadata, bool save);
    ResultEnum loadMetadata();
    ResultEnum loadROI();
    ResultEnum loadMask();
    ResultEnum loadTrackingData();
    ResultEnum loadMatchingData();

private:
    struct Failure;
    using TrackingData = Tarrow::Owned<Tarrow::ITrackingData>;
    using LayoutSet = Tarrow::Owned<Tarrow::ILayoutSet>;

    /// Progress goes from 0 to 1 over all passes, where a stage has several.
    ResultEnum run(Tarrow::IAlgoBase& algorithm, const Failure& failure, int pass = 0,
                   int passCount = 0);
    void configure(Tarrow::IMatchingAlgo& algorithm);
    ResultEnum layOut(LayoutSet& layouts);
    Tarrow::AreaRect areaWithinFramesOf(const Tarrow::ITrackingData& pairs);
    ResultEnum render(const Tarrow::ILayoutSet& layouts, std::vector<Mosaic*>& mosaics);
    ResultEnum finishStage();

    // A width of 0 marks a mask that is not set.
    bool hasMask() const { return _mask.getWidth() != 0; }
    bool takeMask(const Tarrow::IImageWrapper& mask);
    ResultEnum report(ResultEnum result, const std::string& text);

    // `subject` names the value in the message about a failure.
    ResultEnum saveAreaAndMask();
    // The bodies of the `save` and `load` templates are in StoredResults.cpp, so Stages.cpp saves
    // through this and `saveAreaAndMask`.
    ResultEnum savePairs(const Tarrow::ITrackingData& pairs, const std::string& file,
                         const std::string& subject);
    template <class Value>
    ResultEnum save(const Value& value, const std::string& file, const std::string& subject);
    template <class Value>
    ResultEnum load(Value& value, const std::string& file, const std::string& subject);

    // A reference, so settings that change between two phases apply from the next one.
    const Settings& _settings;
    AbortSwitch& _abortSwitch;
    BatchVideoMosaickerListener* _listener = nullptr;
    BatchVideoMosaickerSupplement::TarrowLogCallback _log;
    BatchVideoMosaickerSupplement::TarrowProgressCallback _progress;

    // Declared before `_movie`, which is given its address, so that it is destroyed later.
    BatchVideoMosaickerSupplement::TrackedFrames _tracked;  ///< Those of `_trackingData`.
    std::optional<BatchVideoMosaickerSupplement::TarrowMovieSource> _movie;
    // Holding a value makes layout and rendering georegistered; without one they are planar.
    std::optional<BatchVideoMosaickerSupplement::TarrowMetadataDB> _metadata;
    // Set by `setROI` and `setMask`; makes `runAll` skip detection.
    bool _areaGiven = false;
    Tarrow::AreaRect _activeArea;
    BatchVideoMosaickerSupplement::TarrowImageWrapper _mask;
    TrackingData _trackingData;
    // Null until key frames are matched or loaded, and again after new tracking. `layOut` takes it
    // in place of `_trackingData`.
    TrackingData _matchingData;
};

}  // namespace quarnel::vision
