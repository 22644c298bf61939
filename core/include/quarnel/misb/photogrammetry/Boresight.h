#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// How the sensor is shifted and turned against the reference of its position and orientation.
class QUARNEL_API Boresight : public KeyedPack<Boresight> {
public:
    /// -300 to 300.
    bool getOffsetDeltaX(double& value) const { return get(OFFSET_DELTA_X, value); }
    bool setOffsetDeltaX(double value) { return set(OFFSET_DELTA_X, value); }
    bool getOffsetDeltaY(double& value) const { return get(OFFSET_DELTA_Y, value); }
    bool setOffsetDeltaY(double value) { return set(OFFSET_DELTA_Y, value); }
    bool getOffsetDeltaZ(double& value) const { return get(OFFSET_DELTA_Z, value); }
    bool setOffsetDeltaZ(double value) { return set(OFFSET_DELTA_Z, value); }

    /// -0.25 to 0.25.
    bool getDeltaAngle1(double& value) const { return get(DELTA_ANGLE_1, value); }
    bool setDeltaAngle1(double value) { return set(DELTA_ANGLE_1, value); }
    bool getDeltaAngle2(double& value) const { return get(DELTA_ANGLE_2, value); }
    bool setDeltaAngle2(double value) { return set(DELTA_ANGLE_2, value); }
    bool getDeltaAngle3(double& value) const { return get(DELTA_ANGLE_3, value); }
    bool setDeltaAngle3(double value) { return set(DELTA_ANGLE_3, value); }

    /// 0 to 650.
    bool getSigmaOffsetDeltaX(double& value) const { return get(SIGMA_OFFSET_DELTA_X, value); }
    bool setSigmaOffsetDeltaX(double value) { return set(SIGMA_OFFSET_DELTA_X, value); }
    bool getSigmaOffsetDeltaY(double& value) const { return get(SIGMA_OFFSET_DELTA_Y, value); }
    bool setSigmaOffsetDeltaY(double value) { return set(SIGMA_OFFSET_DELTA_Y, value); }
    bool getSigmaOffsetDeltaZ(double& value) const { return get(SIGMA_OFFSET_DELTA_Z, value); }
    bool setSigmaOffsetDeltaZ(double value) { return set(SIGMA_OFFSET_DELTA_Z, value); }

    /// 0 to 2.
    bool getSigmaDeltaAngle1(double& value) const { return get(SIGMA_DELTA_ANGLE_1, value); }
    bool setSigmaDeltaAngle1(double value) { return set(SIGMA_DELTA_ANGLE_1, value); }
    bool getSigmaDeltaAngle2(double& value) const { return get(SIGMA_DELTA_ANGLE_2, value); }
    bool setSigmaDeltaAngle2(double value) { return set(SIGMA_DELTA_ANGLE_2, value); }
    bool getSigmaDeltaAngle3(double& value) const { return get(SIGMA_DELTA_ANGLE_3, value); }
    bool setSigmaDeltaAngle3(double value) { return set(SIGMA_DELTA_ANGLE_3, value); }

    /// -1 to 1.
    bool getRhoOffsetDeltaXDeltaY(double& value) const {
        return get(RHO_OFFSET_DELTA_X_DELTA_Y, value);
    }
    bool setRhoOffsetDeltaXDeltaY(double value) { return set(RHO_OFFSET_DELTA_X_DELTA_Y, value); }
    bool getRhoOffsetDeltaXDeltaZ(double& value) const {
        return get(RHO_OFFSET_DELTA_X_DELTA_Z, value);
    }
    bool setRhoOffsetDeltaXDeltaZ(double value) { return set(RHO_OFFSET_DELTA_X_DELTA_Z, value); }
    bool getRhoOffsetDeltaXDeltaAngle1(double& value) const {
        return get(RHO_OFFSET_DELTA_X_DELTA_ANGLE_1, value);
    }
    bool setRhoOffsetDeltaXDeltaAngle1(double value) {
        return set(RHO_OFFSET_DELTA_X_DELTA_ANGLE_1, value);
    }
    bool getRhoOffsetDeltaXDeltaAngle2(double& value) const {
        return get(RHO_OFFSET_DELTA_X_DELTA_ANGLE_2, value);
    }
    bool setRhoOffsetDeltaXDeltaAngle2(double value) {
        return set(RHO_OFFSET_DELTA_X_DELTA_ANGLE_2, value);
    }
    bool getRhoOffsetDeltaXDeltaAngle3(double& value) const {
        return get(RHO_OFFSET_DELTA_X_DELTA_ANGLE_3, value);
    }
    bool setRhoOffsetDeltaXDeltaAngle3(double value) {
        return set(RHO_OFFSET_DELTA_X_DELTA_ANGLE_3, value);
    }
    bool getRhoOffsetDeltaYDeltaZ(double& value) const {
        return get(RHO_OFFSET_DELTA_Y_DELTA_Z, value);
    }
    bool setRhoOffsetDeltaYDeltaZ(double value) { return set(RHO_OFFSET_DELTA_Y_DELTA_Z, value); }
    bool getRhoOffsetDeltaYDeltaAngle1(double& value) const {
        return get(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_1, value);
    }
    bool setRhoOffsetDeltaYDeltaAngle1(double value) {
        return set(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_1, value);
    }
    bool getRhoOffsetDeltaYDeltaAngle2(double& value) const {
        return get(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_2, value);
    }
    bool setRhoOffsetDeltaYDeltaAngle2(double value) {
        return set(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_2, value);
    }
    bool getRhoOffsetDeltaYDeltaAngle3(double& value) const {
        return get(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_3, value);
    }
    bool setRhoOffsetDeltaYDeltaAngle3(double value) {
        return set(RHO_OFFSET_DELTA_Y_DELTA_ANGLE_3, value);
    }
    bool getRhoOffsetDeltaZDeltaAngle1(double& value) const {
        return get(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_1, value);
    }
    bool setRhoOffsetDeltaZDeltaAngle1(double value) {
        return set(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_1, value);
    }
    bool getRhoOffsetDeltaZDeltaAngle2(double& value) const {
        return get(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_2, value);
    }
    bool setRhoOffsetDeltaZDeltaAngle2(double value) {
        return set(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_2, value);
    }
    bool getRhoOffsetDeltaZDeltaAngle3(double& value) const {
        return get(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_3, value);
    }
    bool setRhoOffsetDeltaZDeltaAngle3(double value) {
        return set(RHO_OFFSET_DELTA_Z_DELTA_ANGLE_3, value);
    }
    bool getRhoDeltaAngle1DeltaAngle2(double& value) const {
        return get(RHO_DELTA_ANGLE_1_DELTA_ANGLE_2, value);
    }
    bool setRhoDeltaAngle1DeltaAngle2(double value) {
        return set(RHO_DELTA_ANGLE_1_DELTA_ANGLE_2, value);
    }
    bool getRhoDeltaAngle1DeltaAngle3(double& value) const {
        return get(RHO_DELTA_ANGLE_1_DELTA_ANGLE_3, value);
    }
    bool setRhoDeltaAngle1DeltaAngle3(double value) {
        return set(RHO_DELTA_ANGLE_1_DELTA_ANGLE_3, value);
    }
    bool getRhoDeltaAngle2DeltaAngle3(double& value) const {
        return get(RHO_DELTA_ANGLE_2_DELTA_ANGLE_3, value);
    }
    bool setRhoDeltaAngle2DeltaAngle3(double value) {
        return set(RHO_DELTA_ANGLE_2_DELTA_ANGLE_3, value);
    }

    bool setDelta(double x, double y, double z, double angle1, double angle2, double angle3) {
        return setFrom(OFFSET_DELTA_X, x, y, z, angle1, angle2, angle3);
    }
    bool setSigma(double x, double y, double z, double angle1, double angle2, double angle3) {
        return setFrom(SIGMA_OFFSET_DELTA_X, x, y, z, angle1, angle2, angle3);
    }
    bool setRho(double xY, double xZ, double xAngle1, double xAngle2, double xAngle3, double yZ,
                double yAngle1, double yAngle2, double yAngle3, double zAngle1, double zAngle2,
                double zAngle3, double angle1Angle2, double angle1Angle3, double angle2Angle3) {
        return setFrom(RHO_OFFSET_DELTA_X_DELTA_Y, xY, xZ, xAngle1, xAngle2, xAngle3, yZ, yAngle1,
                       yAngle2, yAngle3, zAngle1, zAngle2, zAngle3, angle1Angle2, angle1Angle3,
                       angle2Angle3);
    }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
    struct Definition;

    enum ElementEnum : unsigned int {
        OFFSET_DELTA_X,
        OFFSET_DELTA_Y,
        OFFSET_DELTA_Z,
        DELTA_ANGLE_1,
        DELTA_ANGLE_2,
        DELTA_ANGLE_3,
        SIGMA_OFFSET_DELTA_X,
        SIGMA_OFFSET_DELTA_Y,
        SIGMA_OFFSET_DELTA_Z,
        SIGMA_DELTA_ANGLE_1,
        SIGMA_DELTA_ANGLE_2,
        SIGMA_DELTA_ANGLE_3,
        RHO_OFFSET_DELTA_X_DELTA_Y,
        RHO_OFFSET_DELTA_X_DELTA_Z,
        RHO_OFFSET_DELTA_X_DELTA_ANGLE_1,
        RHO_OFFSET_DELTA_X_DELTA_ANGLE_2,
        RHO_OFFSET_DELTA_X_DELTA_ANGLE_3,
        RHO_OFFSET_DELTA_Y_DELTA_Z,
        RHO_OFFSET_DELTA_Y_DELTA_ANGLE_1,
        RHO_OFFSET_DELTA_Y_DELTA_ANGLE_2,
        RHO_OFFSET_DELTA_Y_DELTA_ANGLE_3,
        RHO_OFFSET_DELTA_Z_DELTA_ANGLE_1,
        RHO_OFFSET_DELTA_Z_DELTA_ANGLE_2,
        RHO_OFFSET_DELTA_Z_DELTA_ANGLE_3,
        RHO_DELTA_ANGLE_1_DELTA_ANGLE_2,
        RHO_DELTA_ANGLE_1_DELTA_ANGLE_3,
        RHO_DELTA_ANGLE_2_DELTA_ANGLE_3,
    };
};

}  // namespace quarnel::misb::photogrammetry
