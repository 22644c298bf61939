#include "core/src/vision/georegistration/keyframes/Levelling.h"

#include <algorithm>
#include <cmath>

#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::vision {

void Levelling::add(double seconds, const tnl_matrix_3x3& registered,
                    const tnl_matrix_3x3& received) {
    differences_.push_back({seconds, TwistVectorFromR3x3(registered.transpose() * received)});
    while (differences_.front().seconds < seconds - 2 * kHalfWidth) differences_.pop_front();
}

tnl_matrix_3x3 Levelling::turnAt(double seconds) const {
    double weights = 0, meanTime = 0, spread = 0;
    tnl_vector_3 mean = tnl_vector_3::Zero(), trend = tnl_vector_3::Zero();
    double first = kHalfWidth, last = -kHalfWidth;
    for (const Difference& difference : differences_) {
        const double time = difference.seconds - seconds;
        if (std::abs(time) >= kHalfWidth) continue;
        const double weight = 1 - std::pow(time / kHalfWidth, 2);
        first = std::min(first, time);
        last = std::max(last, time);

        // One sample at a time, so that nothing is subtracted from what is nearly equal.
        weights += weight;
        const double step = time - meanTime;
        const tnl_vector_3 change = difference.turn - mean;
        meanTime += weight / weights * step;
        mean += weight / weights * change;
        spread += weight * step * (time - meanTime);
        trend += weight * (time - meanTime) * change;
    }
    if (weights == 0) return tnl_matrix_3x3::Identity();
    if (spread > 0) mean += trend / spread * (std::clamp(0.0, first, last) - meanTime);
    return R3x3FromTwistVector(mean);
}

}  // namespace quarnel::vision
