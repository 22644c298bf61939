#pragma once

#include <deque>
#include <random>
#include <string>
#include <vector>

#include "libs/imagecore/registration/FirstViews.h"
#include "libs/imagecore/registration/tic_multiscale_lucas_kanade_ipp.h"
#include "libs/matching/features/FeatureDetectorShiTomasi.h"
#include "libs/matching/tracker/TrackerParams.h"
#include "libs/matching/tracker/TrackingStats.h"
#include "libs/matching/trackset/TrackSet.h"
#include "libs/matching/translation/ImageCorrelator.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// Follows corners from the last frame that it accepted into each new one, checks their motion,
/// and writes the survivors into a track set. It works in pixels of the tracking image, which is
/// level 0 of the pyramids that it is given; the track set gets full-resolution positions.
class TrackingPipeline {
public:
    /// Borrows the three objects. Pipelines of one thread may share the last two.
    void initialize(const TrackerParams& params, TrackSet& tracks,
                    FeatureDetectorShiTomasi& detector, tic_multiscale_lucas_kanade_ipp& lk);
    /// The new set must hold this pipeline's tracks on the last accepted frame.
    void setTrackSet(TrackSet& tracks) { _tracks = &tracks; }
    /// Tracks end when they leave the region.
    void setRegion(const tic_rectangle<int>& region) { _region = region; }
    /// Corners are sought only where the mask is 255; everywhere when it is empty. Shares it, and
    /// forgets the symbols that have been found.
    void setUserMask(const tic_grey_image& mask) {
        _userMask = mask;
        _burnedIn.clear();
    }

    /// Starts over with the next frame. The track set keeps what it has.
    void reset();
    /// Frame indices must increase.
    TrackingState step(int frameIndex, const tic_grey_pyramid& pyramid);

    /// Rejected frames included.
    int framesSinceReset() const { return _frameCount; }
    int framesFor(double seconds) const { return _params.framesFor(seconds); }
    /// Of the last step.
    TrackingStats statistics() const { return _stats; }
    /// Why the last step made a key frame; empty when it made none.
    const std::string& keyFrameCause() const { return _keyFrameCause; }

private:
    /// A point followed from the last accepted frame into the current one.
    struct Tracked {
        std::uint32_t id;  ///< `TrackSet::kNoId` for a corner that is not a track yet.
        tnl_vector_2 prev;
        tnl_vector_2 cur;
    };

    /// A point of a symbol that is drawn over the video.
    struct BurnedIn {
        int frame;  ///< On which it was last found out.
        tnl_vector_2 position;
    };

    static tnl_vector_2 atLevel(const TrackPoint& point, int level) {
        return std::ldexp(1.0, -level) * tnl_vector_2(point.x, point.y);
    }

    bool verifyFrame();
    void acceptFrame();
    void cullTracks();
    void commitTracks();
    void advanceState(bool good);

    // PointTracking.cpp
    tnl_vector_2 estimateShift();
    void loadPreviousTracks();
    void trackPoints(const tnl_vector_2& shift);
    std::vector<float> trackForward(const tnl_vector_2& shift);
    void trackBackward(const std::vector<float>& forwardResiduals);
    void correctDrift();

    // Verification.cpp
    void dropBurnedIn();
    void dropStandingStill(const std::vector<const tnl_vector_2*>& earlier);
    bool checkShortBaseline();
    bool checkLongBaseline();

    // KeyFrames.cpp
    void measureKeyFrameChange();
    std::string findKeyFrameCause() const;
    void updateKeyFrame();
    void buildFeatureMask();

    TrackerParams _params;
    TrackSet* _tracks = nullptr;
    FeatureDetectorShiTomasi* _detector = nullptr;
    tic_multiscale_lucas_kanade_ipp* _lk = nullptr;
    ImageCorrelator _correlator;
    std::mt19937 _random;
    tic_rectangle<int> _region;
    tic_grey_image _userMask;
    tic_grey_image _featureMask;

    int _frameCount = 0;
    int _prevFrame = -1;  ///< The last accepted frame, once `_frameCount` is above 0.
    int _curFrame = -1;
    tic_grey_pyramid _prevPyramid;
    tic_grey_pyramid _curPyramid;
    std::vector<TrackPoint> _prevPoints;   ///< The tracks on `_prevFrame`, by ascending id.
    std::vector<tnl_vector_2> _newPoints;  ///< The corners detected on `_prevFrame`.
    std::vector<Tracked> _tracked;         ///< In the order of the two lists above.
    imagecore::FirstViews _firstViews;     ///< Of the tracks.
    std::deque<BurnedIn> _burnedIn;

    int _keyFrame = -1;
    int _gap = 0;
    double _decay = 1;
    double _overlap = 1;
    std::string _keyFrameCause;
    TrackingStats _stats;
    TrackingState _state = BOOT;
};

}  // namespace Tessel
