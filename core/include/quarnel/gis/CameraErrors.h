/*
 * Keeps a standard deviation and a bias for each camera angle, and a deviation alone for the scale
 * factor. The setters leave no deviation below zero, so the two queries need only compare with `>
 * 0`.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "quarnel/Export.h"

namespace quarnel::gis {

/// How far a camera pose may be off. Angles are in degrees; all values start at 0.
class QUARNEL_API CameraErrors {
public:
    /// A fraction, limited to [0, 1].
    void setScaleFactorStandardDeviation(double value) {
        // NaN fails the comparison too and becomes 0, like a negative value; 1.5 becomes 1 and
        // 0.05 stays.
        _scaleFactorDeviation = value > 0 ? std::min(value, 1.0) : 0;
    }
    // Drops the sign, so -2 is stored as 2; unlike the scale factor, an angle has no upper limit
    // here.
    void setAzimuthStandardDeviation(double value) { _azimuthDeviation = std::abs(value); }
    void setElevationStandardDeviation(double value) { _elevationDeviation = std::abs(value); }
    void setRollStandardDeviation(double value) { _rollDeviation = std::abs(value); }
    // Biases keep their sign.
    void setAzimuthBias(double value) { _azimuthBias = value; }
    void setElevationBias(double value) { _elevationBias = value; }
    void setRollBias(double value) { _rollBias = value; }

    double getScaleFactorStandardDeviation() const { return _scaleFactorDeviation; }
    double getAzimuthStandardDeviation() const { return _azimuthDeviation; }
    double getElevationStandardDeviation() const { return _elevationDeviation; }
    double getRollStandardDeviation() const { return _rollDeviation; }
    double getAzimuthBias() const { return _azimuthBias; }
    double getElevationBias() const { return _elevationBias; }
    double getRollBias() const { return _rollBias; }

    /// Biases do not count.
    bool hasAnyErrors() const { return _scaleFactorDeviation > 0 || hasAngularErrors(); }
    // One angle is enough. With only a scale deviation of 0.1 this is false, though `hasAnyErrors`
    // is true.
    bool hasAngularErrors() const {
        return _azimuthDeviation > 0 || _elevationDeviation > 0 || _rollDeviation > 0;
    }

private:
    double _scaleFactorDeviation = 0;
    double _azimuthDeviation = 0;
    double _elevationDeviation = 0;
    double _rollDeviation = 0;
    double _azimuthBias = 0;
    double _elevationBias = 0;
    double _rollBias = 0;
};

}  // namespace quarnel::gis
