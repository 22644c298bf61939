/*
 * Reads the lens of each sensor and projects points in space to the distorted pixels at which
 * cameras show them.
 */
#include "capture/tracking/reconstruction/Geometry.h"

#include <Eigen/Geometry>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"

namespace Fenra {

TSensorLenses ReadSensorLenses(const VDataManager& project,
                               const std::function<void()>& reportMissing) {
    TSensorLenses lenses;
    for (const SensorId sensor : project.GetSensorIds()) {
        // `lenses[sensor]` adds the entry before the lookup, so a sensor that is reported has one
        // too.
        if (!project.GetSensorCalibration(sensor, lenses[sensor])) reportMissing();
    }
    return lenses;
}

TVector2 ProjectToImage(const TMatrix3x4& camera, const VRadialDistortion& lens,
                        const TVector3& point) {
    const Eigen::Vector3d ideal = AsEigen(camera) * AsEigen(point).homogeneous();
    TVector2 pixel;
    // Dividing by depth, which must not be 0, comes before distortion: (200, 100, 2) enters the
    // lens as (100, 50).
    lens.Distort(ideal.x() / ideal.z(), ideal.y() / ideal.z(), pixel[0], pixel[1]);
    return pixel;
}

double Distance(const TVector3& a, const TVector3& b) {
    return (AsEigen(a) - AsEigen(b)).norm();
}

}  // namespace Fenra
