#pragma once

#include <vector>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/features/FeatureSet.h"

namespace Tessel {

/// Finds corners, the 5 x 5 maxima of the smaller eigenvalue of the gradients' covariance, and
/// spreads them over the image: each cell of a grid gives its strongest, up to a common quota.
/// That quota is rounded up, so a few more than the wanted number may come back.
class FeatureDetectorShiTomasi {
public:
    /// The response that a corner must exceed. It is absolute, whatever the image's contrast.
    void setQuality(float quality) { _quality = quality; }
    /// The wanted number is a count, or a number for each pixel of the region; the later call
    /// holds. A pyramid's levels share it, each taking half as many as the one below.
    void setFeatureCount(int count);
    void setDensity(float density);
    void setSubpixel(bool refine) { _subpixel = refine; }
    void setWindow5x5() { _windowSize = 5; }
    void setWindow3x3() { _windowSize = 3; }
    /// In pixels of level 0. An invalid or empty region stands for the whole image.
    void setRegion(const tic_rectangle<int>& region) { _region = region; }
    /// The margin taken off the region, in pixels of each level.
    void setBorder(int border) { _border = border; }
    /// Admits corners that rest only on pixels where the mask is 255; an empty one admits all.
    /// Shares its pixels.
    /// A level that the mask does not cover goes to the assertion hook and gives no corners.
    void setMask(const tic_grey_image& mask);
    void setMask(const tic_grey_pyramid& mask);

    void detect(const tic_grey_image& image);
    void detect(const tic_grey_pyramid& pyramid);
    /// Each detection makes a new set, level by level and cell by cell. Null before the first.
    FeatureSetPtr features() const { return _features; }

private:
    void startDetection(int levels);
    tic_rectangle<int> regionOf(const tic_grey_image& image) const;
    tic_rectangle<int> withoutBorder(const tic_rectangle<int>& region) const;
    int targetFor(const tic_rectangle<int>& region) const;
    void detectLevel(const tic_grey_image& image, tic_rectangle<int> region, int level, int target);

    float _quality = 0.1f;
    int _featureCount = 1000;
    float _density = 0;
    bool _subpixel = true;
    int _windowSize = 5;
    tic_rectangle<int> _region;
    int _border = 8;
    std::vector<tic_grey_image> _mask;  ///< By level.
    FeatureSetPtr _features;
    std::vector<tic_float_image> _responses;  ///< By level; kept only to be used again.
};

}  // namespace Tessel
