#pragma once

#include <optional>
#include <string>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "core/src/vision/mosaic/video/support/Homographies.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/features/FeatureSet.h"

namespace Tarrow {

/// A frame at the working resolution, with its corners. Copies share both.
struct PreparedFrame {
    Ticks timestamp = 0;
    tic_grey_pyramid pyramid;
    Tessel::FeatureSetPtr features;
};

/// From one prepared frame to another.
struct Registration {
    Homography H;
    /// The standard deviation of where it takes the corners of the active area.
    double uncertainty = 0;
};

/// Prepares frames, and registers pairs of them.
///
/// The working resolution is the full one divided by `Scale`. Homographies between prepared frames
/// are in its pixels.
class MatchingBase {
public:
    FrameRect activeArea;
    /// 255 where the frames are usable; empty when all of them is.
    tic_grey_image overlayMask;
    int minPyrLevel = 1;
    int featureCount = 500;
    double matchFrac = 0.1;
    double inlierFrac = 0.5;

    /// Call with the settings made, before the first frame. False, with nothing done, when the
    /// mask does not cover frames of that size.
    bool Start(tic_ipp_size frameSize);
    /// As given to `Start`. Frames of another size must not be prepared.
    tic_ipp_size FrameSize() const { return _frameSize; }
    double Scale() const { return _scale; }
    FrameRect ScaledActiveArea() const;

    void PrepareFrame(Ticks timestamp, const IImageWrapper& image, PreparedFrame& frame);
    /// The frame as another sees it. `H` maps into that one, at full resolution.
    PreparedFrame WarpFrame(const PreparedFrame& frame, const Homography& H) const;

    /// The shift from `a` to `b`, if their coarsest levels show a clear one. Evens out the
    /// brightness of those levels.
    std::optional<Homography> EstimateShift(const PreparedFrame& a, const PreparedFrame& b) const;
    /// From `a` to `b`, if enough of their corners agree. A guess narrows the search.
    std::optional<Registration> MatchFrames(const PreparedFrame& a, const PreparedFrame& b,
                                            const std::optional<Homography>& guess) const;

private:
    bool isWide() const;
    int workingLevel() const { return minPyrLevel + isWide(); }
    int levelCount() const;
    void BuildMaskPyramid();
    void stretchContrast(tic_grey_image& image) const;

    tic_ipp_size _frameSize;
    double _scale = 1;
    tic_grey_pyramid _maskPyramid;
    tic_grey_image _workImage;
};

/// Deletes the files whose whole name matches a regular expression.
void ClearDirectory(const std::string& directory, const std::string& pattern);

}  // namespace Tarrow
