#pragma once

/// What all steps of tracking share. Positions are millimetres in the global structure.

#include <cstdint>
#include <functional>
#include <map>

#include "capture/project/Rows.h"
#include "capture/subject/geometry/RadialDistortion.h"

namespace Fenra {

class VDataManager;

/// The `VPoint3DData::Type` of a position that was predicted, not reconstructed from detections.
inline constexpr std::int32_t kPredictedPointType = 2;

using CorePandrelTypesUtils::VRadialDistortion;
using TSensorLenses = std::map<SensorId, VRadialDistortion>;

inline constexpr const char* kMissingLensMessage =
    "Could not obtain radial distortion parameters for sensor";

/// The lenses of all sensors. One without a calibration gets the identity, and is reported.
TSensorLenses ReadSensorLenses(const VDataManager& project,
                               const std::function<void()>& reportMissing);

/// The pixel at which a camera shows `point` through its lens.
TVector2 ProjectToImage(const TMatrix3x4& camera, const VRadialDistortion& lens,
                        const TVector3& point);

double Distance(const TVector3& a, const TVector3& b);
inline double SquaredDistance(const TVector2& a, const TVector2& b) {
    const double x = a[0] - b[0], y = a[1] - b[1];
    return x * x + y * y;
}

}  // namespace Fenra
