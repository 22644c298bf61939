#pragma once

#include <array>
#include <memory>
#include <string>

namespace CorePandrelTypesUtils {

/// What a lens model needs to know of a camera's make.
struct VCameraHardware {
    std::string m_DeviceURN;
    double m_AspectRatio = 1.0;
};

/// What a lens model needs to know of a camera's calibration.
struct VCameraCalibration {
    std::string m_DeviceURN;
    std::array<double, 2> m_RadialCentre{};
    std::array<double, 2> m_RadialParameters{};
};

/// The lens of a head camera: what is observed r pixels from the centre would, through a pinhole,
/// lie at r (1 + k1 r^2 + k2 r^4). Immutable, so threads may share one.
///
/// Only `Correct` applies the aspect ratio: the directions are inverses where that is 1.
class VRadialDistortion {
public:
    /// The identity.
    VRadialDistortion() = default;
    VRadialDistortion(double i_CentreX, double i_CentreY, double i_K1, double i_K2,
                      double i_AspectRatio);

    /// Both records should name the same device; the assertion handler hears if they do not.
    static std::shared_ptr<VRadialDistortion> Create(
        const VCameraHardware& i_rCameraHardware, const VCameraCalibration& i_rCameraCalibration);

    /// From an observed point to the ideal one.
    void Correct(double i_X, double i_Y, double& o_rX, double& o_rY) const;

    /// From an ideal point to where the lens puts it. Also returns `o_rX`. Where the polynomial
    /// stops growing, so does the lens's field: what lies beyond it is put at its edge.
    double Distort(double i_X, double i_Y, double& o_rX, double& o_rY) const;

private:
    double ObservedRadius(double i_IdealRadius) const;

    double m_CentreX = 0.0;
    double m_CentreY = 0.0;
    double m_AspectRatio = 1.0;
    double m_InverseAspectRatio = 1.0;
    double m_K1 = 0.0;
    double m_K2 = 0.0;
};

/// The two directions as plain callbacks, for points that are two consecutive doubles.
void DistortPoint(const VRadialDistortion* const* i_ppModel, const double* i_pPoint,
                  double* o_pPoint);
void CorrectPoint(const VRadialDistortion* const* i_ppModel, const double* i_pPoint,
                  double* o_pPoint);

double SignedCubeRoot(double i_Value);

}  // namespace CorePandrelTypesUtils
