#pragma once

#include <optional>

#include "libs/matching/tracker/TrackingPipeline.h"

namespace Tessel {

/// Follows corners through a video and writes them into a `TrackSet`. For one thread.
///
/// Corners that stand still while the scene moves on, as those of burned-in symbols, are dropped,
/// and not sought again for some seconds.
///
/// When the scene is lost, the primary pipeline goes on looking for it while a standby starts
/// afresh on the same frames. Once the standby has tracked for longer than `bootTime`, its tracks
/// are copied into the track set, back to its first frame, and it takes over.
class FeatureTracker {
public:
    using Params = TrackerParams;

    FeatureTracker() = default;
    FeatureTracker(const FeatureTracker&) = delete;
    FeatureTracker& operator=(const FeatureTracker&) = delete;

    /// Starts over, with the default region, and with the mask if it fits the new frame size.
    /// Borrows `tracks`. False, changing nothing, without a frame size, a track set, a known model
    /// or, with `explicitLevels`, a level to track on.
    bool initialize(const Params& params, TrackSet* tracks);
    /// Starts over without mask and with the default region. The track set keeps what it has.
    void reset();

    /// Corners are sought only where the mask is 255; an empty mask admits all. Copies it.
    /// False, changing nothing, when it has not the frames' size.
    bool setMask(const tic_grey_image& mask);
    /// Confines tracking to where `region`, in full-resolution pixels, meets the default region.
    void setRegion(const tic_rectangle<int>& region);
    /// The frame without a border of 32 pixels.
    static tic_rectangle<int> defaultRegion(int width, int height);

    /// Returns the state of the pipeline that was primary when the frame came. A frame before
    /// `initialize`, of another size, or whose index does not increase goes to the assertion hook
    /// and gives `SKIP`.
    TrackingState processFrame(int frameIndex, const tic_grey_image& frame);

    /// With the levels that `initialize` chose.
    const Params& params() const { return _params; }
    /// For its statistics.
    const TrackingPipeline& primary() const { return *_primary; }

private:
    void buildPyramid(const tic_grey_image& frame);
    void stepStandby(int frameIndex);
    void restartStandby();
    void mergeTrackSet();
    void shareMask();

    Params _params;
    TrackSet* _tracks = nullptr;
    TrackSet _standbyTracks;
    FeatureDetectorShiTomasi _detector;
    tic_multiscale_lucas_kanade_ipp _lk;
    TrackingPipeline _pipelines[2];
    TrackingPipeline* _primary = &_pipelines[0];
    TrackingPipeline* _standby = &_pipelines[1];
    std::optional<int> _lastFrame;
    tic_grey_image _mask;  ///< At full resolution, since a later `initialize` may track at another.
    tic_grey_image _deinterlaced;
    tic_grey_pyramid _pyramid;
};

}  // namespace Tessel
