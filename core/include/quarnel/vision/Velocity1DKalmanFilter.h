#pragma once

#include "quarnel/Export.h"

namespace quarnel::vision {

/// A constant-velocity Kalman filter for one axis.
///
/// While it is not initialised the updates are false and the estimates are 0.
class QUARNEL_API Velocity1DKalmanFilter {
public:
    /// Both are standard deviations, whose squares each prediction adds once.
    Velocity1DKalmanFilter(double positionProcessNoise, double velocityProcessNoise)
        : _positionProcessNoise(positionProcessNoise),
          _velocityProcessNoise(velocityProcessNoise) {}

    bool initialize(double position, double velocity, double positionVariance,
                    double velocityVariance);
    bool isInitialized() const { return _initialized; }
    /// Keeps the noises.
    void reset();

    /// Predicts.
    bool updateState(int steps);
    /// Corrects by a measurement whose standard deviation is `sigma`.
    bool updatePositionMeasurement(double position, double sigma);

    double getPosition() const { return _position; }
    double getVelocity() const { return _velocity; }
    /// Standard deviations.
    double getPositionUncertainty() const;
    double getVelocityUncertainty() const;
    /// The covariance, not normalised.
    double getPositionVelocityCorrelation() const { return _covariance; }
    double getVelocityPositionCorrelation() const { return _covariance; }

    double getPositionProcessNoise() const { return _positionProcessNoise; }
    void setPositionProcessNoise(double noise) { _positionProcessNoise = noise; }
    double getVelocityProcessNoise() const { return _velocityProcessNoise; }
    void setVelocityProcessNoise(double noise) { _velocityProcessNoise = noise; }

private:
    bool _initialized = false;
    double _position = 0;
    double _velocity = 0;
    double _positionVariance = 0;
    double _covariance = 0;
    double _velocityVariance = 0;
    double _positionProcessNoise;
    double _velocityProcessNoise;
};

}  // namespace quarnel::vision
