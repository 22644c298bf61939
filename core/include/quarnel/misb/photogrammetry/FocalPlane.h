#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The principal point (PPO: its offset) and the focal length.
class QUARNEL_API FocalPlane : public KeyedPack<FocalPlane> {
public:
    /// -25 to 25.
    bool getLinePrincipalPointOffset(double& value) const {
        return get(LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool setLinePrincipalPointOffset(double value) {
        return set(LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool getSamplePrincipalPointOffset(double& value) const {
        return get(SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool setSamplePrincipalPointOffset(double value) {
        return set(SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }

    /// 0 to 10000.
    bool getSensorFocalLength(double& value) const { return get(SENSOR_FOCAL_LENGTH, value); }
    bool setSensorFocalLength(double value) { return set(SENSOR_FOCAL_LENGTH, value); }

    /// 0 to 1.
    bool getSigmaLinePrincipalPointOffset(double& value) const {
        return get(SIGMA_LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool setSigmaLinePrincipalPointOffset(double value) {
        return set(SIGMA_LINE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool getSigmaSamplePrincipalPointOffset(double& value) const {
        return get(SIGMA_SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }
    bool setSigmaSamplePrincipalPointOffset(double value) {
        return set(SIGMA_SAMPLE_PRINCIPAL_POINT_OFFSET, value);
    }

    /// 0 to just below 768.
    bool getSigmaSensorFocalLength(double& value) const {
        return get(SIGMA_SENSOR_FOCAL_LENGTH, value);
    }
    bool setSigmaSensorFocalLength(double value) { return set(SIGMA_SENSOR_FOCAL_LENGTH, value); }

    /// -1 to 1.
    bool getRhoLinePPOSamplePPO(double& value) const { return get(RHO_LINE_PPO_SAMPLE_PPO, value); }
    bool setRhoLinePPOSamplePPO(double value) { return set(RHO_LINE_PPO_SAMPLE_PPO, value); }
    bool getRhoLinePPOSensorFocalLength(double& value) const {
        return get(RHO_LINE_PPO_SENSOR_FOCAL_LENGTH, value);
    }
    bool setRhoLinePPOSensorFocalLength(double value) {
        return set(RHO_LINE_PPO_SENSOR_FOCAL_LENGTH, value);
    }
    bool getRhoSamplePPOSensorFocalLength(double& value) const {
        return get(RHO_SAMPLE_PPO_SENSOR_FOCAL_LENGTH, value);
    }
    bool setRhoSamplePPOSensorFocalLength(double value) {
        return set(RHO_SAMPLE_PPO_SENSOR_FOCAL_LENGTH, value);
    }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
    struct Definition;

    enum ElementEnum : unsigned int {
        LINE_PRINCIPAL_POINT_OFFSET,
        SAMPLE_PRINCIPAL_POINT_OFFSET,
        SENSOR_FOCAL_LENGTH,
        SIGMA_LINE_PRINCIPAL_POINT_OFFSET,
        SIGMA_SAMPLE_PRINCIPAL_POINT_OFFSET,
        SIGMA_SENSOR_FOCAL_LENGTH,
        RHO_LINE_PPO_SAMPLE_PPO,
        RHO_LINE_PPO_SENSOR_FOCAL_LENGTH,
        RHO_SAMPLE_PPO_SENSOR_FOCAL_LENGTH,
    };
};

}  // namespace quarnel::misb::photogrammetry
