#pragma once

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

// Judges features against a known map.
namespace quarnel::test {

/// How many features passed the ratio test, and how many of those lie where `truth` puts them.
struct MatchCount {
    int matches = 0;
    int correct = 0;
};

/// Matches each row of `first` to the nearest of `second` if the next nearest is at least 1 / 0.8
/// times as far. A row is x, y and then a descriptor. Correct means within 3 pixels.
MatchCount countMatches(const tnl_matrix& first, const tnl_matrix& second,
                        const tnl_matrix_3x3& truth);

/// Finds and describes corners from level `firstLevel` on; one row for each orientation.
tnl_matrix describePhotograph(const tic_grey_image& image, int firstLevel, float density);

/// The published map from graf1.png to graf3.png.
tnl_matrix_3x3 graffitiHomography();

}  // namespace quarnel::test
