#pragma once

#include "quarnel/base/Point.h"

namespace quarnel::vision {

/// A constant-velocity Kalman filter in which every noise is 1. The two axes are then independent,
/// and share one covariance.
class Position2DKalmanFilter {
public:
    void initialize(const Point<double>& position) {
        reset();
        _position = position;
    }
    void reset() { *this = {}; }

    Point<double> getPosition() const { return _position; }
    void setPosition(const Point<double>& position) { _position = position; }
    Point<double> getVelocity() const { return _velocity; }
    void setVelocity(const Point<double>& velocity) { _velocity = velocity; }
    /// The time since the last `update`.
    void setDeltaT(double deltaT) { _deltaT = deltaT; }

    Point<double> predictedPosition() const { return _position + _velocity * _deltaT; }

    /// Predicts, and corrects by the measurement.
    void update(const Point<double>& measured) {
        _positionVariance += _deltaT * (2 * _covariance + _deltaT * _velocityVariance) + 1;
        _covariance += _deltaT * _velocityVariance;
        _velocityVariance += 1;

        const double positionGain = _positionVariance / (_positionVariance + 1);
        const double velocityGain = _covariance / (_positionVariance + 1);
        const Point<double> error = measured - predictedPosition();
        _position = predictedPosition() + error * positionGain;
        _velocity = _velocity + error * velocityGain;
        _velocityVariance -= velocityGain * _covariance;
        _positionVariance *= 1 - positionGain;
        _covariance *= 1 - positionGain;
    }

private:
    Point<double> _position;
    Point<double> _velocity;
    double _positionVariance = 1;
    double _covariance = 0;
    double _velocityVariance = 1;
    double _deltaT = 1;
};

}  // namespace quarnel::vision
