#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"

/// The pyramid scale at which blobs of a radius are looked for: 1 below 4 pixels, 2 below 8, 4
/// below 16, and so on.
int scale_for_radius(float radius);

/// The levels to search for a range of radii.
struct tor_scale_range {
    tor_scale_range(float min_radius, float max_radius);

    int first_level;
    int last_level;
};

/// Where a coordinate lies `steps` levels further down: amid the pixels that its own averages.
float tor_to_finer_level(float coordinate, int steps);

/// An image and its halvings. The levels' memory is kept from one image to the next.
class tor_pyramid {
public:
    /// Level 0 shares the pixels of `image` if it can. Smoothing leaves a two-pixel frame as it is.
    void build(const ByteImage& image, int last_level, bool smooth);

    /// The pixels of a row are adjacent.
    const ByteImage& operator[](int level) const { return _levels[level]; }

private:
    std::vector<ByteImage> _levels;
};
