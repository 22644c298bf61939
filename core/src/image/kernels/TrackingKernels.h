#pragma once

#include <list>
#include <memory>
#include <vector>

#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Image.h"

namespace quarnel {

/// The grey levels of one frame, each half as large as the one before.
struct TrackingPyramid {
    std::vector<std::unique_ptr<Image>> levels;
};

/// The two frames between which features are tracked.
struct TrackingContext {
    std::unique_ptr<TrackingPyramid> previous;
    std::unique_ptr<TrackingPyramid> current;
};

/// Pyramids, the corner measure and pyramidal Lucas-Kanade tracking.
struct TrackingKernels {
    /// Makes `levels` a Gaussian pyramid of `count` images, reusing those that it holds. Level 0 is
    /// the source without its alpha or chroma; each further level is half as large, rounded up.
    static bool buildGaussianLevels(std::vector<std::unique_ptr<Image>>& levels,
                                    const Image& source, unsigned int count);

    /// Null for an empty image or a count of 0.
    static std::unique_ptr<TrackingPyramid> buildTrackingPyramid(const Image& source,
                                                                 unsigned int count);
    /// Forgets both frames and makes `source` the current one.
    static bool initializeTrackingPyramids(const Image& source, unsigned int count,
                                           TrackingContext& context);
    /// Makes the current frame the previous one, and `source` the current one.
    static bool updateTrackingPyramids(const Image& source, TrackingContext& context);

    /// Moves the features from the previous frame to the current one, which must be equally large,
    /// and sets their residues and tracked flags. The window is a square as large as the largest
    /// feature. The search starts at `offset` from each feature.
    ///
    /// `distances` receives, for each feature, how far from its start it ends when tracked back
    /// again, or -1 if it is lost in either direction. See `PointFlow`.
    static bool trackFeatures(std::list<vision::Feature>& features, unsigned int maximumIterations,
                              double minimumDisplacement, double maximumResidue,
                              const TrackingContext& context, const Point<double>* offset = nullptr,
                              std::list<double>* distances = nullptr);

    /// Writes the smaller eigenvalue of the gradient covariance of each pixel of a grey region, in
    /// rows without padding. The Sobel aperture and the averaging window are 3 or 5.
    static bool computeMinEigenValues(float* output, const Image& image, const Rectangle& region,
                                      int apertureSize, int averagingWindow);
};

}  // namespace quarnel
