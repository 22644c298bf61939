/*
 * Finds corners on an image or on each level of a pyramid and gathers them in a new feature set.
 * Both `detect` functions start a detection, work out a region and a wanted number, and leave the
 * work to `detectLevel`. There the response is computed for the region alone, its maxima are
 * filtered by the mask, thinned out, refined if asked, and moved back to image coordinates.
 */
#include "libs/matching/features/FeatureDetectorShiTomasi.h"

#include <cmath>

#include "libs/checks/Check.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"
#include "libs/imagecore/tic_truncate.h"
#include "libs/matching/features/SelectDistributed.h"

namespace Tessel {

namespace {

using Rectangle = tic_rectangle<int>;

// Positions count from the corner of the searched region, not of the image.
struct Corner {
    float x;
    float y;
    float response;
};

// A maximum lies two pixels inside the response, so its neighbours exist.
Corner refineSubpixel(const tic_float_image& response, const tic_corner_candidate& at) {
    double dx, dy, value;
    if (!tic_fit_quadratic_peak(tic_neighbourhood(response, at.x, at.y), dx, dy, value, true)) {
        // Without a usable peak in the fit, the corner stays on its whole pixel with its measured
        // response.
        return {float(at.x), float(at.y), at.response};
    }
    return {float(at.x + dx), float(at.y + dy), float(value)};
}

/// Whether the mask admits all pixels within `reach` of (x, y).
bool isClear(const tic_grey_image& mask, int x, int y, int reach) {
    // A reach of 4 gives a square of 9 x 9 pixels. What sticks out of the mask is clipped off and
    // does not count against the corner.
    const Rectangle around =
        Rectangle::shared_area(Rectangle(x, y, x + 1, y + 1).grown(reach), mask.bounds());
    for (int row = around.y0; row < around.y1; ++row) {
        for (int column = around.x0; column < around.x1; ++column) {
            if (mask(column, row) != 255) return false;
        }
    }
    return true;
}

}  // namespace

// Clearing the density is what makes the later call hold, since `targetFor` looks at the count
// first.
void FeatureDetectorShiTomasi::setFeatureCount(int count) {
    _featureCount = count;
    _density = 0;
}

void FeatureDetectorShiTomasi::setDensity(float density) {
    _density = density;
    _featureCount = 0;
}

void FeatureDetectorShiTomasi::setMask(const tic_grey_image& mask) {
    // An empty image leaves no entry at all, which `detectLevel` reads as unmasked. Otherwise
    // there is an entry for level 0 alone, so the further levels of a pyramid fail its check.
    _mask.assign(mask.empty() ? 0 : 1, mask);
}

void FeatureDetectorShiTomasi::setMask(const tic_grey_pyramid& mask) {
    _mask.clear();
    for (int level = 0; level < mask.n_levels(); ++level) _mask.push_back(mask[level]);
}

void FeatureDetectorShiTomasi::detect(const tic_grey_image& image) {
    startDetection(1);
    const Rectangle region = withoutBorder(regionOf(image));
    detectLevel(image, region, 0, targetFor(region));
}

void FeatureDetectorShiTomasi::detect(const tic_grey_pyramid& pyramid) {
    const int levels = pyramid.n_levels();
    startDetection(levels);
    if (levels == 0) return;
    const Rectangle region = regionOf(pyramid[0]);
    // Halving from level to level makes the shares a geometric series, and this factor makes them
    // add up to the whole. For 1000 corners on 3 levels it is 0.5 / 0.875, giving 571, 285 and
    // 142; cutting off fractions loses two.
    int target = 0.5 / (1 - std::ldexp(1.0, -levels)) * targetFor(region);
    for (int level = 0; level < levels; ++level, target /= 2) {
        const Rectangle onLevel = tic_dyadic_pyramid_convert_rect(0, region, level);
        // The border is taken off after the conversion, so it is as many pixels wide on a coarse
        // level as on level 0.
        detectLevel(pyramid[level], withoutBorder(onLevel), level, target);
    }
}

void FeatureDetectorShiTomasi::startDetection(int levels) {
    // A fresh set, so that one handed out by `features` earlier is not altered.
    _features = std::make_shared<FeatureSet>();
    _responses.resize(levels);
    QUARNEL_CHECK_AS(!(_featureCount == 0 && _density == 0),
                     "!(m_featureCount == 0 && m_density == 0)");
}

Rectangle FeatureDetectorShiTomasi::regionOf(const tic_grey_image& image) const {
    return _region.valid && !_region.is_empty() ? _region : image.bounds();
}

Rectangle FeatureDetectorShiTomasi::withoutBorder(const Rectangle& region) const {
    // A border of 8 leaves 624 x 464 of a region of 640 x 480.
    const Rectangle inner = region.grown(-_border);
    return Rectangle::from_corners(inner.x0, inner.y0, inner.x1, inner.y1);
}

int FeatureDetectorShiTomasi::targetFor(const Rectangle& region) const {
    if (_featureCount != 0) return _featureCount;
    // A density of 0.01 over 640 x 480 pixels asks for about 3072 corners.
    return tic_truncate(region.width() * _density * region.height());
}

void FeatureDetectorShiTomasi::detectLevel(const tic_grey_image& image, Rectangle region, int level,
                                           int target) {
    region = Rectangle::shared_area(region, image.bounds());
    if (!region.valid) return;
    const bool masked = !_mask.empty();
    // The mask is read at image coordinates, so it has to cover the whole clipped region on this
    // level.
    if (masked && !QUARNEL_CHECK_AS(
                      level < std::ssize(_mask) && _mask[level].bounds().contains(region),
                      "level < std::ssize(m_mask) && m_mask[level].bounds().contains(region)")) {
        return;
    }

    tic_float_image& response = _responses[level];
    response.resize(region.width(), region.height());
    // Filters refuse one channel picked out of wider pixels.
    const tic_grey_image pixels = image.has_adjacent_pixels() ? image : image.clone();
    const int status = tic_ipp::min_eigen_val_of_part(
        pixels, region, response, tic_ipp_kernel_sobel, _windowSize, _windowSize);
    if (!QUARNEL_CHECK(status == tic_ipp_ok)) return;
    std::vector<tic_corner_candidate> candidates;
    tic_settle_ties(response, _quality);
    tic_find_local_maxima(response, _quality, 1, candidates);
    // What is masked, such as a black border, makes corners wherever it meets the picture.
    const int reach = 2 * (_windowSize / 2);  // of the gradients, and of the window over them
    // Done before the selection, so that masked corners do not use up the quota of their cell. A 5
    // x 5 window gives a reach of 4, a 3 x 3 window one of 2.
    std::erase_if(candidates, [&](const tic_corner_candidate& at) {
        return masked && !isClear(_mask[level], region.x0 + at.x, region.y0 + at.y, reach);
    });

    // Selection works on whole pixels, and only the corners that it returns are refined.
    for (const tic_corner_candidate& at :
         selectDistributed(candidates, region.width(), region.height(), target)) {
        const Corner corner = _subpixel ? refineSubpixel(response, at)
                                        : Corner{float(at.x), float(at.y), at.response};
        // Adding the region's origin gives a position on the level, which `onLevel` scales to
        // level 0: on level 2, an origin of 10 and a corner at 5.5 give 15.5, stored as 62.
        _features->addFeature(FeaturePoint::onLevel(level, region.x0 + corner.x,
                                                    region.y0 + corner.y, corner.response));
    }
}

}  // namespace Tessel
