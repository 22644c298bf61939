#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Tessel {

enum TrackingState {
    BOOT = 0,  ///< Starting: nothing has been followed yet.
    STRT = 1,  ///< The first corners were followed into this frame.
    TRAK = 2,
    SKIP = 3,  ///< The frame could not be tracked, or has too few corners to go on with.
};

/// "BOOT", "STRT", "TRAK" or "SKIP".
std::string_view toString(TrackingState state);

/// What one step of a tracking pipeline did. A stage that did not run leaves its defaults.
struct TrackingStats {
    std::int32_t frame = -1;
    std::int32_t active = 0;      ///< Tracks written for this frame.
    std::int32_t added = 0;       ///< Corners detected on it.
    float addedFraction = 1;      ///< Of those wanted.
    float correlation = 0;        ///< 1 - second peak / peak, of the coarse correlation.
    float lkResidual = 0;         ///< Median.
    float lkForwardBackward = 0;  ///< Median.
    float lkLostFraction = 1;
    std::int32_t shortBaselineInliers = 0;
    float shortBaselineFraction = 0;
    std::int32_t longBaselineInliers = 0;
    float longBaselineFraction = 0;
    std::int32_t died = 0;  ///< Tracks culled for their age.
    std::int32_t gap = 0;   ///< Frames since the key frame.
    float decay = 0;        ///< The part of the key frame's tracks that is left.
    float overlap = 0;      ///< With the key frame.
    float msCorrelation = 0;
    float msKeyFrame = 0;
    float msTracking = 0;
    float msShortBaseline = 0;
    float msLongBaseline = 0;
    float msTotal = 0;
};

/// One line for a log, in fixed columns.
std::string toString(const TrackingStats& stats);

}  // namespace Tessel
