#pragma once

#include <cstdint>

/// Whether a blob is darker or brighter than its surroundings.
enum class tor_polarity { dark = 0, bright = 1 };

/// A grey level as the later stages see it, to which every blob is bright.
constexpr int tor_oriented(std::uint8_t grey, tor_polarity polarity) {
    return polarity == tor_polarity::bright ? grey : 255 - grey;
}

/// Column and row; pixel centres lie at whole coordinates.
struct tor_point {
    float x = 0;
    float y = 0;

    bool operator==(const tor_point&) const = default;
};

/// The symmetric matrix that maps the unit circle onto an ellipse.
struct tor_shape {
    float xx = 1;
    float yy = 1;
    float xy = 1;

    bool operator==(const tor_shape&) const = default;
};

/// An ellipse's full axes, at four standard deviations, which for an even disc is its diameter.
struct tor_axes {
    float minor = 0;
    float major = 0;
    float angle = 0;  ///< Of the minor axis, in radians from the x axis towards the y axis.

    bool operator==(const tor_axes&) const = default;
};

/// Which fitter found a blob, at which of its rings, on which level of the pyramid.
struct tor_fit_indices {
    int fitter = 0;
    int ring = 0;
    int level = 0;
};

/// A detected blob, in pixels of the input.
struct tor_blob {
    tor_point centre;
    tor_shape shape;
    tor_axes axes;
    float score = 0;  ///< The fall in grey level across its edge.
    tor_fit_indices indices;
    tor_polarity polarity = tor_polarity::dark;
};

/// A window that stage II has confirmed, in pixels of its level.
struct tor_stage2_hit {
    int row = 0;  ///< `y`, rounded.
    int column = 0;
    int level = 0;
    float x = 0;
    float y = 0;
    float score = 0;
    int fitter = 0;
    int ring = 0;
    std::uint8_t threshold = 0;  ///< The oriented grey level of the edge.
    int window_column = 0;
    int window_row = 0;
    float blobness = 0;
};
