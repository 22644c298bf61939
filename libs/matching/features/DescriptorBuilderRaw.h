#pragma once

#include <cstdint>
#include <vector>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/features/FeatureSet.h"

namespace Tessel {

/// Describes each feature by the square of grey values around it, row by row. At the left and top
/// edges the square is moved inwards; what still falls outside the image counts as 128.
class DescriptorBuilderRaw {
public:
    /// `ShortBaselineMatcher` needs a multiple of 4.
    void setPatchSize(int size) { _patchSize = size; }
    void setNormalise(bool normalise) { _normalise = normalise; }
    /// Interpolates at the feature's position instead of taking the nearest pixels.
    void setSubpixel(bool subpixel) { _subpixel = subpixel; }
    /// Has no effect.
    void setSpareFlag(bool flag) { _spareFlag = flag; }
    /// Cuts the square from a level this much coarser than the feature's, if the pyramid has it.
    void setLevelOffset(int levels) { _levelOffset = levels; }

    /// Gives all features, or the listed ones, one descriptor. A feature that has one already
    /// keeps it, and goes to the assertion hook.
    void build(const tic_grey_pyramid& pyramid, const FeatureSetPtr& featureSet) const;
    void build(const tic_grey_pyramid& pyramid, const std::vector<int>& indices,
               const FeatureSetPtr& featureSet) const;

    /// Subtracts the rounded mean from the bytes of one patch. Darker ones become 0.
    void normalisePatch(std::uint8_t* patch) const;

private:
    void extract(const tic_grey_image& image, float x, float y, std::uint8_t* patch) const;

    int _patchSize = 8;
    bool _normalise = true;
    bool _subpixel = false;
    bool _spareFlag = false;
    int _levelOffset = 0;
};

}  // namespace Tessel
