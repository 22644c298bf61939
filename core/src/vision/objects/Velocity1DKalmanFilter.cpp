/*
 * Estimates a position and its velocity along one axis, assuming that the velocity stays the same
 * but for noise. Beside the two values it keeps their variances and the covariance that links
 * them, through which a measured position corrects the velocity, too. After initialize(),
 * updateState() predicts and updatePositionMeasurement() corrects; before it, both return false
 * and change nothing.
 */
#include "quarnel/vision/Velocity1DKalmanFilter.h"

#include <cmath>

namespace quarnel::vision {

bool Velocity1DKalmanFilter::initialize(double position, double velocity, double positionVariance,
                                        double velocityVariance) {
    _position = position;
    _velocity = velocity;
    _positionVariance = positionVariance;
    _covariance = 0;
    _velocityVariance = velocityVariance;
    _initialized = true;
    return true;
}

// Carries over the two noise settings.
void Velocity1DKalmanFilter::reset() {
    *this = Velocity1DKalmanFilter(_positionProcessNoise, _velocityProcessNoise);
}

bool Velocity1DKalmanFilter::updateState(int steps) {
    if (!_initialized) return false;
    const double time = steps;
    _position += _velocity * time;
    // Needs the covariance and velocity variance from before the step, so it comes first. Without
    // noise, variances of 4 and 1 and no covariance become a position variance of 8 and a
    // covariance of 2 after two steps.
    _positionVariance += 2 * time * _covariance + time * time * _velocityVariance +
                         _positionProcessNoise * _positionProcessNoise;
    _covariance += time * _velocityVariance;
    _velocityVariance += _velocityProcessNoise * _velocityProcessNoise;
    return true;
}

bool Velocity1DKalmanFilter::updatePositionMeasurement(double position, double sigma) {
    if (!_initialized) return false;
    const double variance = sigma * sigma + _positionVariance;
    // Nothing can be weighed by such a variance, so the state stays as it is.
    if (variance == 0 || std::isnan(variance)) return true;

    const double positionGain = _positionVariance / variance;
    const double velocityGain = _covariance / variance;
    const double error = position - _position;
    _position += positionGain * error;
    _velocity += velocityGain * error;
    // Uses the old covariance, which must therefore change last.
    _velocityVariance -= velocityGain * _covariance;
    _positionVariance -= positionGain * _positionVariance;
    _covariance -= positionGain * _covariance;
    return true;
}

double Velocity1DKalmanFilter::getPositionUncertainty() const {
    return std::sqrt(_positionVariance);
}

double Velocity1DKalmanFilter::getVelocityUncertainty() const {
    return std::sqrt(_velocityVariance);
}

}  // namespace quarnel::vision
