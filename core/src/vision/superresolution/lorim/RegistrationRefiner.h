#pragma once

#include "core/src/vision/superresolution/lorim/Conventions.h"

namespace Lorim {

/// Adjusts the affine part of a homography, by five robust Gauss-Newton steps, until the cubic
/// interpolation of a model image matches the pixels of an observed one. The model's outer 8 pixels
/// do not count. Images are shared, and only read.
class RegistrationRefiner {
public:
    void SetModelImage(const tic_grey_image& model) { m_Model = model; }
    void SetObservedImage(const tic_grey_image& observed, int fieldMode) {
        m_Observed = observed;
        m_FieldMode = fieldMode;
    }
    /// As large as the observed image, or empty.
    void SetObservedMask(const tic_grey_image& mask) { m_Mask = mask; }
    /// From the model to the observed image.
    void SetHomography(const tnl_matrix_3x3& P) { m_P = P; }
    /// On the scale from 0 to 1.
    void SetOutlierThreshold(double threshold) { m_OutlierThreshold = threshold; }

    /// Without inliers the homography stays; without any pixel to compare, the figures are 0.
    void Refine();

    tnl_matrix_3x3 GetHomography() const { return m_P; }
    /// In 8-bit levels, where an outlier counts as much as the threshold.
    double GetInitialRms() const { return m_InitialRms; }
    double GetFinalRms() const { return m_FinalRms; }
    double GetInlierPercent() const { return m_InlierPercent; }

private:
    tic_grey_image m_Model;
    tic_grey_image m_Observed;
    tic_grey_image m_Mask;
    double m_OutlierThreshold = 0;
    tnl_matrix_3x3 m_P = tnl_matrix_3x3::Identity();
    int m_FieldMode = AllRows;

    double m_InitialRms = 0;
    double m_FinalRms = 0;
    double m_InlierPercent = 0;
};

}  // namespace Lorim
