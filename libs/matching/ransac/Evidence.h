#pragma once

#include <functional>
#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// The positions of a match in the two views.
struct MatchedPoints {
    tnl_vector_2 a;
    tnl_vector_2 b;
    double weight;  ///< Of its squared error: one over the squared scale.
};

/// Tells whether a relation between two views rests on matches or on mismatches, which may lie
/// anywhere in the picture or only as far as a search reached.
class Evidence {
public:
    using SquaredError = std::function<double(const MatchedPoints&)>;

    struct Bounds {
        double sigma;       ///< The standard deviation of the positions.
        double threshold;   ///< An inlier's squared error is below it.
        int dimensions;     ///< 1 when errors are distances from a line, and 2 from a point.
        double repetition;  ///< How many matches there are for each place.
    };

    Evidence(std::span<const MatchedPoints> matches, const SquaredError& error, Bounds bounds);

    /// Whether mismatches agree so well in less than one of 1 / `risk` searches, each through
    /// `tries` relations. `sampleSize` of them fit any.
    bool isBeyondChance(int sampleSize, double tries, double risk) const;
    /// Whether most matches follow one smooth motion to within their noise.
    bool moveAlike() const { return _moveAlike; }

private:
    /// That a mismatch has a lower error.
    double chanceWithin(double squaredError) const;
    double chanceByMisses(double squaredError) const;

    Bounds _bounds;
    bool _moveAlike;
    std::vector<double> _errors;  ///< Of the matches, squared and ascending.
    /// Of points paired at random, and of strays. The nearest quarter comes first.
    std::vector<double> _atRandom, _astray;
};

}  // namespace Tessel
