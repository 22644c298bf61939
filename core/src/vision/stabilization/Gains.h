#pragma once

namespace quarnel::vision::stabilization {

/// The gains of the filters are those of video with so many frames a second, or fewer.
constexpr double kUsualFrameRate = 30;

inline void approach(double& value, double target, double gain) {
    value += gain * (target - value);
}

/// The gain that lags for as long in frames that follow each other `haste` times as quickly.
inline double slowed(double gain, double haste) {
    return gain / (gain + haste * (1 - gain));
}

}  // namespace quarnel::vision::stabilization
