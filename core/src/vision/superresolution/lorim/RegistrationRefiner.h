#pragma once

#include "core/src/vision/superresolution/lorim/Conventions.h"

namespace Lorim {

/// Adjusts the affine part of a homography, by five robust Gauss-Newton steps, until the cubic
/// interpolation of a model image matches the pixels of an observed one. The model's outer 8 pixels
/// do not count. Images are shared, and only read.
class RegistrationRefiner {
public:
    void SetModelImage(const tic_grey_image& model) { _model = model; }
    void SetObservedImage(const tic_grey_image& observed, int fieldMode) {
        _observed = observed;
        _fieldMode = fieldMode;
    }
    /// As large as the observed image, or empty.
    void SetObservedMask(const tic_grey_image& mask) { _mask = mask; }
    /// From the model to the observed image.
    void SetHomography(const tnl_matrix_3x3& P) { _p = P; }
    /// On the scale from 0 to 1.
    void SetOutlierThreshold(double threshold) { _outlierThreshold = threshold; }

    /// Without inliers the homography stays; without any pixel to compare, the figures are 0.
    void Refine();

    tnl_matrix_3x3 GetHomography() const { return _p; }
    /// In 8-bit levels, where an outlier counts as much as the threshold.
    double GetInitialRms() const { return _initialRms; }
    double GetFinalRms() const { return _finalRms; }
    double GetInlierPercent() const { return _inlierPercent; }

private:
    tic_grey_image _model;
    tic_grey_image _observed;
    tic_grey_image _mask;
    double _outlierThreshold = 0;
    tnl_matrix_3x3 _p = tnl_matrix_3x3::Identity();
    int _fieldMode = AllRows;

    double _initialRms = 0;
    double _finalRms = 0;
    double _inlierPercent = 0;
};

}  // namespace Lorim
