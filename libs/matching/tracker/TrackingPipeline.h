#pragma once

#include <random>
#include <string>
#include <vector>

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
    void setTrackSet(TrackSet& tracks) { tracks_ = &tracks; }
    /// Tracks end when they leave the region.
    void setRegion(const tic_rectangle<int>& region) { region_ = region; }
    /// Corners are sought only where the mask is 255; everywhere when it is empty. Shares it.
    void setUserMask(const tic_grey_image& mask) { userMask_ = mask; }

    /// Starts over with the next frame. The track set keeps what it has.
    void reset();
    /// Frame indices must increase.
    TrackingState step(int frameIndex, const tic_grey_pyramid& pyramid);

    /// Rejected frames included.
    int framesSinceReset() const { return frameCount_; }
    int framesFor(double seconds) const { return params_.framesFor(seconds); }
    /// Of the last step.
    TrackingStats statistics() const { return stats_; }
    /// Why the last step made a key frame; empty when it made none.
    const std::string& keyFrameCause() const { return keyFrameCause_; }

private:
    /// A point followed from the last accepted frame into the current one.
    struct Tracked {
        std::uint32_t id;  ///< `TrackSet::kNoId` for a corner that is not a track yet.
        tnl_vector_2 prev;
        tnl_vector_2 cur;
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

    // Verification.cpp
    bool checkShortBaseline();
    bool checkLongBaseline();

    // KeyFrames.cpp
    void measureKeyFrameChange();
    std::string findKeyFrameCause() const;
    void updateKeyFrame();
    void buildFeatureMask();

    TrackerParams params_;
    TrackSet* tracks_ = nullptr;
    FeatureDetectorShiTomasi* detector_ = nullptr;
    tic_multiscale_lucas_kanade_ipp* lk_ = nullptr;
    ImageCorrelator correlator_;
    std::mt19937 random_;
    tic_rectangle<int> region_;
    tic_grey_image userMask_;
    tic_grey_image featureMask_;

    int frameCount_ = 0;
    int prevFrame_ = -1;  ///< The last accepted frame, once `frameCount_` is above 0.
    int curFrame_ = -1;
    tic_grey_pyramid prevPyramid_;
    tic_grey_pyramid curPyramid_;
    std::vector<TrackPoint> prevPoints_;   ///< The tracks on `prevFrame_`, by ascending id.
    std::vector<tnl_vector_2> newPoints_;  ///< The corners detected on `prevFrame_`.
    std::vector<Tracked> tracked_;         ///< In the order of the two lists above.

    int keyFrame_ = -1;
    int gap_ = 0;
    double decay_ = 1;
    double overlap_ = 1;
    std::string keyFrameCause_;
    TrackingStats stats_;
    TrackingState state_ = BOOT;
};

}  // namespace Tessel
