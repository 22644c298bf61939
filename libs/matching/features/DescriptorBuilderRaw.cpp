/*
 * Cuts a square of grey values around each feature and stores it as that feature's single
 * descriptor. `build` sets the descriptor length, reserves storage in the feature set, picks a
 * pyramid level and lets `extract` write straight into the reserved bytes; `normalisePatch` then
 * works on them in place.
 */
#include "libs/matching/features/DescriptorBuilderRaw.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"

namespace Tessel {

namespace {

// Takes part in the mean of `normalisePatch` like a sampled value.
constexpr std::uint8_t kUnsampled = 128;
constexpr int kMaxPatchSize = 256;  // what a feature set can store

float bilinear(const tic_grey_image& image, float x, float y) {
    const int x0 = x, y0 = y;
    // On the last column or row the neighbour would lie outside the image, so the edge pixel
    // stands in for it.
    const int x1 = std::min(x0 + 1, image.width() - 1), y1 = std::min(y0 + 1, image.height() - 1);
    const auto along = [&](int row) {
        return image(x0, row) + (x - x0) * (image(x1, row) - image(x0, row));
    };
    return along(y0) + (y - y0) * (along(y1) - along(y0));
}

}  // namespace

void DescriptorBuilderRaw::build(const tic_grey_pyramid& pyramid,
                                 const FeatureSetPtr& featureSet) const {
    std::vector<int> all(featureSet->size());
    std::iota(all.begin(), all.end(), 0);
    build(pyramid, all, featureSet);
}

void DescriptorBuilderRaw::build(const tic_grey_pyramid& pyramid, const std::vector<int>& indices,
                                 const FeatureSetPtr& featureSet) const {
    if (!QUARNEL_CHECK_AS(_patchSize > 0 && _patchSize <= kMaxPatchSize,
                          "m_patchSize > 0 && m_patchSize <= kMaxPatchSize") ||
        !QUARNEL_CHECK(!pyramid.is_empty())) {
        return;
    }
    // Must come before the loop: the storage reserved for each feature is sized by the length in
    // force at that moment.
    featureSet->setDescriptorLength(_patchSize * _patchSize);
    for (const int idx : indices) {
        QUARNEL_CHECK(featureSet->numDescriptorsForFeature(idx) == 0);
        std::uint8_t* patch = featureSet->setNumDescriptorsForFeature(idx, 1);
        // Null for a feature that has a descriptor already or an index out of range; the others
        // are still described.
        if (!patch) continue;
        const FeaturePoint& feature = featureSet->feature(idx);
        const int level = std::clamp(feature.level + _levelOffset, 0, pyramid.n_levels() - 1);
        // Feature positions are in pixels of level 0, so x = 100 becomes 25 on level 2.
        extract(pyramid[level], std::ldexp(feature.x, -level), std::ldexp(feature.y, -level),
                patch);
        if (_normalise) normalisePatch(patch);
    }
}

void DescriptorBuilderRaw::extract(const tic_grey_image& image, float x, float y,
                                   std::uint8_t* patch) const {
    const int half = _patchSize / 2;
    const bool inside =
        x >= half && y >= half && x + half <= image.width() - 1 && y + half <= image.height() - 1;
    const auto start = [&](float centre) {
        const float first = std::max(centre - half, 0.0f);
        // With a patch of 8 and a centre at 10.6, the first column is 6.6 when interpolating and 7
        // otherwise.
        return _subpixel ? first : std::trunc(first + 0.5f);
    };
    const float left = start(x), top = start(y);
    // A patch at the border leaves out the image's outermost pixels, and truncates its samples.
    const auto sampled = [&](float position, int size) {
        // For a width of 100, a patch of 8 centred at 98 starts at 94: columns 94 to 98 are
        // sampled, and the three beyond get the filler.
        return inside || (position >= 1 && position <= size - 2);
    };
    // Storing a float in a byte cuts off its fraction, so adding a half rounds to the nearest
    // value; 255.5 still gives 255.
    const float rounding = inside ? 0.5f : 0;

    for (int v = 0; v < _patchSize; ++v) {
        for (int u = 0; u < _patchSize; ++u) {
            const float sx = left + u, sy = top + v;
            if (!sampled(sx, image.width()) || !sampled(sy, image.height())) {
                *patch++ = kUnsampled;
            } else {
                *patch++ = _subpixel ? bilinear(image, sx, sy) + rounding : image(sx, sy);
            }
        }
    }
}

void DescriptorBuilderRaw::normalisePatch(std::uint8_t* patch) const {
    const int length = _patchSize * _patchSize;
    // Callers can reach this without the size check in `build`, and the next line divides by the
    // length.
    if (length == 0) return;
    // Adding half the length rounds the quotient: 10, 20, 30 and 41 sum to 101, the mean is 103 /
    // 4 = 25, and the bytes become 0, 0, 5 and 16.
    const int mean = (std::accumulate(patch, patch + length, 0) + length / 2) / length;
    std::transform(patch, patch + length, patch,
                   [mean](int value) { return std::max(value - mean, 0); });
}

}  // namespace Tessel
