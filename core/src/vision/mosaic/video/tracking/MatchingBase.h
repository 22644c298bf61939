#pragma once

#include <optional>
#include <string>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "core/src/vision/mosaic/video/support/Homographies.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/features/FeatureSet.h"

namespace Tarrow {

/// From one prepared frame to another.
struct Registration {
    Homography H;
    /// The standard deviation of where it takes the corners of the active area.
    double uncertainty = 0;
    /// What else the frames differ in, as the shift that would cause it.
    double residue = 0;
};

/// A frame at the working resolution, with its corners. Copies share both.
struct PreparedFrame {
    Ticks timestamp = 0;
    tic_grey_image detail;  ///< At twice that resolution, if there is so much.
    tic_grey_pyramid pyramid;
    Tessel::FeatureSetPtr features;
    /// How far the ground may have moved without a trace in a compressed frame.
    double hiddenShift = 0;
    /// The share of its detail that repeats the frame before it, bit for bit.
    double repeated = 0;
    /// The mean difference from that frame, in grey levels.
    double change = 0;
    /// What `MatchStep` gave for it and the frame of the time `stepStart`, unless that is 0.
    std::optional<Registration> step;
    Ticks stepStart = 0;
};

/// Prepares frames, and registers pairs of them.
///
/// The working resolution is the full one divided by `Scale`. Homographies between prepared frames
/// are in its pixels. Several threads may prepare and match frames at once.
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

    /// What `PrepareFrame` takes of a frame.
    tic_grey_image TakeGrey(const IImageWrapper& image) const;
    /// `last` is that of the frame before it, if that matters.
    PreparedFrame PrepareFrame(Ticks timestamp, const tic_grey_image& grey,
                               const tic_grey_image& last = {}) const;
    /// The frame as another sees it. `H` maps into that one, at full resolution.
    PreparedFrame WarpFrame(const PreparedFrame& frame, const Homography& H) const;

    /// From `a` to `b`, if enough of their corners agree. A guess narrows the search.
    std::optional<Registration> MatchFrames(const PreparedFrame& a, const PreparedFrame& b,
                                            const std::optional<Homography>& guess) const;
    /// The same for successive frames, with a guess from their coarsest levels.
    std::optional<Registration> MatchStep(const PreparedFrame& a, const PreparedFrame& b) const {
        return MatchFrames(a, b, EstimateShift(a, b));
    }
    /// The same for frames that may lie far apart and be noisy, down to the detail. Their scales
    /// and directions must be alike.
    std::optional<Registration> MatchFar(const PreparedFrame& a, const PreparedFrame& b) const;
    /// A registration from `a` to `b` by all pixels, down to the detail. Gives `start` where they
    /// are less certain.
    Registration Refine(const PreparedFrame& a, const PreparedFrame& b,
                        const Registration& start) const;

private:
    bool isWide() const;
    int workingLevel() const { return minPyrLevel + isWide(); }
    /// The resolution of the detail over the working one.
    int detailFactor() const { return workingLevel() > 0 ? 2 : 1; }
    int levelCount() const;
    void BuildMaskPyramid();
    void compareWithLast(const tic_grey_image& now, const tic_grey_image& last,
                         PreparedFrame& frame) const;
    /// `finer` is the image's resolution over the working one.
    void stretchContrast(tic_grey_image& image, int finer = 1) const;
    /// The shift from `a` to `b`, if their coarsest levels show a clear one.
    std::optional<Homography> EstimateShift(const PreparedFrame& a, const PreparedFrame& b) const;
    /// By all pixels, from a `start` that is good to a few. The uncertainty is infinite where they
    /// do not tell.
    Registration align(const tic_grey_image& a, const tic_grey_image& b, const Homography& start,
                       double finer = 1) const;

    tic_ipp_size _frameSize;
    double _scale = 1;
    tic_grey_pyramid _maskPyramid;
};

/// Deletes the files whose whole name matches a regular expression.
void ClearDirectory(const std::string& directory, const std::string& pattern);

}  // namespace Tarrow
