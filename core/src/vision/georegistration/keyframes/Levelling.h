#pragma once

#include <deque>
#include <vector>

#include "core/src/vision/georegistration/keyframes/AngleLag.h"
#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision {

/// How the attitudes that a structure gives differ from the received ones over time.
///
/// Landmarks steady the attitude, but errors in position and terrain tilt them as a whole. The
/// received angles are noisy, but not tilted, so that their average tells the tilt. It averages for
/// up to a minute, and only over as many seconds as the tilt shows itself to hold. Received angles
/// that show themselves to be late are compared with what was registered as much earlier.
class Levelling {
public:
    /// Rotations from the world to the camera. Times must rise.
    void add(double seconds, const tnl_matrix_3x3& registered, const tnl_matrix_3x3& received);
    /// Forgets the seconds from this one on, so that they can be added anew. Returns where the
    /// first of them begins.
    double discardFrom(double seconds);

    /// The turn of the world that levels a registered rotation R to R * turn: the trend of the
    /// differences at that time, or none when there are none.
    tnl_matrix_3x3 turnAt(double seconds);
    /// The average of these turns in the camera's axes.
    tnl_matrix_3x3 averageBias();
    /// By how many seconds the received attitudes were late when a turn was last asked for.
    double getLag() const { return _lag; }

private:
    void followTrend();

    std::deque<AttitudePair> _pairs;
    double _lag = 0;
    int _firstSecond = 0;
    std::vector<tnl_vector_3> _trend;  ///< For each second from then on; empty until needed.
};

}  // namespace quarnel::vision
