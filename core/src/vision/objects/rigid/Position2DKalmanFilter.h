#pragma once

#include "quarnel/base/Point.h"

namespace quarnel::vision {

/// A constant-velocity Kalman filter in which every noise is 1 as a rule, in pixels and usual
/// steps: it does not matter in which unit the caller counts time. The two axes are then
/// independent, and share one covariance.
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
    /// The time since the last `update`, and that between two frames as a rule.
    void setDeltaT(double deltaT, double usualStep = 1) {
        _deltaT = deltaT;
        _usualStep = usualStep;
    }

    Point<double> predictedPosition() const { return _position + _velocity * _deltaT; }

    /// Predicts, and corrects by the measurement, whose variance is `noise`.
    void update(const Point<double>& measured, double noise = 1) {
        const double steps = _deltaT / _usualStep;
        _positionVariance += steps * (2 * _covariance + steps * _velocityVariance) + 1;
        _covariance += steps * _velocityVariance;
        _velocityVariance += 1;

        const double positionGain = _positionVariance / (_positionVariance + noise);
        const double velocityGain = _covariance / (_positionVariance + noise);
        const Point<double> error = measured - predictedPosition();
        _position = predictedPosition() + error * positionGain;
        _velocity = _velocity + error * (velocityGain / _usualStep);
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
    double _usualStep = 1;
};

}  // namespace quarnel::vision
