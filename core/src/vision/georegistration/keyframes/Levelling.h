#pragma once

#include <deque>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision {

/// How the attitudes that a structure gives differ from the received ones over time.
///
/// Landmarks steady the attitude, but errors in position and terrain tilt them as a whole. The
/// received angles are noisy, but not tilted, so that their average tells the tilt.
class Levelling {
public:
    /// The seconds to each side that count. Long enough to average the noise of the angles, and
    /// short enough to follow a tilt that drifts.
    static constexpr double kHalfWidth = 10;

    /// Rotations from the world to the camera. Times must rise.
    void add(double seconds, const tnl_matrix_3x3& registered, const tnl_matrix_3x3& received);

    /// The turn of the world that levels a registered rotation R to R * turn: the trend of the
    /// differences around that time, or none when there are none.
    tnl_matrix_3x3 turnAt(double seconds) const;

private:
    struct Difference {
        double seconds;
        tnl_vector_3 turn;
    };
    std::deque<Difference> differences_;
};

}  // namespace quarnel::vision
