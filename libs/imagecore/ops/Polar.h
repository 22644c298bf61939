#pragma once

namespace tic_detail {

/// Lengths and angles of `count` gradients. Angles lie in [-pi, pi], within 1e-6 of atan2(dy, dx).
void to_polar(const float* dx, const float* dy, float* magnitude, float* angle, int count);

}  // namespace tic_detail
