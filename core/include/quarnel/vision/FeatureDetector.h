#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/vision/ImagePyramid.h"

namespace quarnel::vision {

/// Finds blobs and corners in images of any colour space. For one thread at a time.
///
/// Every detection needs `initialize` first. Regions are clipped to the image, and a mask has the
/// size of the whole image; features are found where it is true.
class QUARNEL_API FeatureDetector {
public:
    /// The sides of the blob filters in pixels, by octave and interval.
    static constexpr int FILTER_WIDTH[4][4] = {
        {9, 15, 21, 27}, {15, 27, 39, 51}, {27, 51, 75, 99}, {51, 99, 147, 195}};
    static constexpr double GRAYSCALE_COEFFICIENTS[3] = {0.299, 0.587, 0.114};
    /// The pixels between samples in the first octave; each octave doubles them.
    static constexpr int INITIAL_SAMPLE = 2;

    FeatureDetector();
    ~FeatureDetector();

    bool initialize();
    bool isInitialized() const { return _workspace != nullptr; }

    // ---- Blobs ----
    // Maxima, over position and scale, of the determinant of the Hessian of grey / 255, strongest
    // first. They have type 1, a contrast sign (1 for dark on bright) and a descriptor of 64 sums
    // of Haar responses. A failed detection leaves `features` and `threshold` as they were.
    //
    //   threshold    the least response; 0.0002 suits photographs
    //   minimum      if not 0, the threshold is lowered up to twice to find that many and is
    //   written
    //                back; fewer are a failure
    //   maximum      if not 0, the most that are returned
    //   orientation  turns the descriptor with the blob's dominant direction
    //   extended     gives 128 values
    //   halfScale    describes a patch half as wide: 10 scales, not 20
    //   normalise    gives the descriptor unit length, unless it is all zeros
    //
    // A region needs 17 x 17 pixels. Descriptors take what lies outside it as black.

    bool detectBlobs(std::list<Feature>& features, const Image& image, double threshold,
                     bool orientation, bool extended, bool halfScale, bool normalise);
    bool detectBlobs(std::list<Feature>& features, const Image& image, const Rectangle& region,
                     double& threshold, unsigned int minimum, unsigned int maximum,
                     bool orientation, bool extended, bool halfScale, bool normalise);
    bool detectBlobs(std::list<Feature>& features, const Image& image, const Rectangle& region,
                     const Mask& mask, double& threshold, unsigned int minimum,
                     unsigned int maximum, bool orientation, bool extended, bool halfScale,
                     bool normalise);

    // ---- Corners ----

    /// The gradient energy (gx² + gy², unscaled Sobel) below which `percent` of the pixels lie, in
    /// steps of a hundredth of the largest. 0 for a flat image, a percentage outside 0 to 100, or
    /// a region that the image or the mask does not cover. Needs no `initialize`.
    double calculateCornerThreshold(const Image& image, double percent) const;
    double calculateCornerThreshold(const Image& image, const Rectangle& region,
                                    double percent) const;
    double calculateCornerThreshold(const Image& image, const Rectangle& region, const Mask& mask,
                                    double percent) const;

    // Up to `count` pixels at which the smaller eigenvalue of the gradients' covariance over
    // `window` is largest, at least `minimumDistance` apart. A corner's id is its rank.
    //
    // With a window of 3 x 3 or 5 x 5, `threshold` bounds that eigenvalue (1 is a clear corner),
    // and `adaptive` prefers the local maxima that lie farthest from any stronger one, which
    // spreads them out. What may be mere noise only serves where there are too few others. With any
    // other window it bounds the pixel's gradient energy, and `adaptive` has no effect.

    bool detectCorners(std::list<Feature>& features, const Image& image, const Size& window,
                       unsigned int count, double minimumDistance, double threshold, bool adaptive);
    bool detectCorners(std::list<Feature>& features, const Image& image, const Rectangle& region,
                       const Size& window, unsigned int count, double minimumDistance,
                       double threshold, bool adaptive);
    bool detectCorners(std::list<Feature>& features, const Image& image, const Rectangle& region,
                       const Mask& mask, const Size& window, unsigned int count,
                       double minimumDistance, double threshold, bool adaptive);

    // The same on each level in turn, with `count` shrinking like the levels' areas. Regions,
    // masks, positions and sizes are those of level 0. `haarDescriptor` describes the 8 x 8 pixels
    // around a corner on its level by 15 values of unit length, or zeros for a flat patch.

    bool detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                       const Size& window, unsigned int count, double minimumDistance,
                       double threshold, bool adaptive, bool haarDescriptor);
    bool detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                       const Rectangle& region, const Size& window, unsigned int count,
                       double minimumDistance, double threshold, bool adaptive,
                       bool haarDescriptor);
    bool detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                       const Rectangle& region, const Mask& mask, const Size& window,
                       unsigned int count, double minimumDistance, double threshold, bool adaptive,
                       bool haarDescriptor);

private:
    struct Workspace;
    std::unique_ptr<Workspace> _workspace;
};

}  // namespace quarnel::vision
