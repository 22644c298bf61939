#pragma once

#include <cmath>
#include <cstdint>

namespace Tessel {

/// The values of `TrackerParams::verifyModel`.
enum VerifyModel : std::int32_t {
    kHomography = 0,   ///< Flat or distant scenes.
    kLowParallax = 1,  ///< Epipolar geometry that stays near a homography.
    kEpipolar = 2,
};

/// The settings of a `FeatureTracker`. Times are in seconds. The tracking image is the frame
/// shrunk by 2^finestLevel, and distances are in its pixels.
struct TrackerParams {
    std::int32_t width = 0;  ///< Of the frames.
    std::int32_t height = 0;
    bool deinterlace = false;  ///< Tracks the first field alone.
    float frameRate = 29.97f;
    /// Checks the motion over `bootTime` and across skipped frames. From one frame to the next the
    /// model is always a homography.
    std::int32_t verifyModel = kHomography;
    std::int32_t explicitLevels = 0;  ///< 0: the next two are chosen from `width`.
    std::int32_t numLevels = 0;       ///< The pyramid's depth, counted from full resolution.
    std::int32_t finestLevel = 0;
    double cornerQuality = 0.1;
    double featureDensity = 1.0 / 256;  ///< Wanted features for each pixel of the tracking image.
    std::int32_t maxFeatures = 300;
    float ransacSigma = 1.0f;
    float parallaxFraction = 0.05f;  ///< The most parallax, over the tracking image's width.
    std::int32_t lkWindow = 11;
    float lkMaxResidual = 15.0f;  ///< A mean absolute difference in grey levels.
    float lkMaxForwardBackward = 0.25f;
    std::int32_t ransacMaxIterations = 250;
    std::int32_t ransacIterationFactor = 2;
    /// A frame is tracked when each stage keeps more than this many, and this part, of its tracks.
    std::int32_t minTracks = 25;
    float minInlierFraction = 0.75f;
    /// New corners are sought when the last key frame is older, overlaps less, or has a smaller
    /// part of its tracks left than these say.
    float keyFrameMaxGap = 1.0f;
    float keyFrameMinOverlap = 0.8f;
    float keyFrameMinDecay = 0.8f;
    /// The long baseline, and how long a fresh start must last to be trusted.
    float bootTime = 0.33333f;
    float cullMinAge = 5.0f;  ///< Older tracks are ended at random, which bounds their drift.
    float trackHalfLife = 5.0f;
    float maxFrameGap = 3.5f;  ///< Without a tracked frame for longer, tracking starts over.

    /// The frames that a duration takes, rounded up by adding `roundUp`.
    int framesFor(double seconds, double roundUp = 0.999) const {
        const double frames = double(float(seconds) * frameRate) + roundUp;
        return std::fmin(std::fmax(frames, 0), INT32_MAX);
    }
};

}  // namespace Tessel
