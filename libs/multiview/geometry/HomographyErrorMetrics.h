#pragma once

#include "libs/multiview/tmv_homogeneous.h"

// How well a homography, x1 ~ H x0, fits a correspondence or a frame.
namespace MultiView {

/// The mean of the squared forward and backward transfer errors; not finite for a singular H.
class HomographyTransferDistance {
public:
    explicit HomographyTransferDistance(const tnl_matrix_3x3& H);

    double operator()(const tnl_vector_2& x0, const tnl_vector_2& x1) const {
        return 0.5 * ((x1 - tmv_transfer(m_H, x0)).squaredNorm() +
                      (x0 - tmv_transfer(m_inverse, x1)).squaredNorm());
    }

private:
    tnl_matrix_3x3 m_H;
    tnl_matrix_3x3 m_inverse;
};

/// The squared distance below which `confidenceFrac` of true matches lie, with noise of `sigma`.
/// A fraction outside (0, 1) is reported as a failed assertion; outside [0, 1] it then throws
/// std::domain_error.
double HomographyInlierThreshold(double confidenceFrac, double sigma);

/// True when H's line at infinity separates a corner of the rectangle from the origin.
bool HomographyCrossesHorizon(const tnl_matrix_3x3& H, double x, double y, double width,
                              double height);
/// The smaller of the fractions of the rectangle that its images under H and H^-1 cover. Zero when
/// either crosses the horizon, and for a singular H.
double HomographyOverlap(const tnl_matrix_3x3& H, double x, double y, double width, double height);
/// The area of the rectangle's image.
double HomographyArea(const tnl_matrix_3x3& H, double x, double y, double width, double height);

/// Applies one Sampson correction to both points, and writes the algebraic error before and after
/// it to the standard error stream.
void HomographySampsonDiagnostic(const tnl_matrix_3x3& H, tnl_vector_2& x0, tnl_vector_2& x1);

}  // namespace MultiView
