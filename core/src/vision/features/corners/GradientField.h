#pragma once

#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The Sobel derivatives of the grey levels of a region. Positions are relative to the region.
class GradientField {
public:
    /// Unless it is as large as the image, `region` is first cut to even sides.
    bool calculateGradients(const Image& image, Rectangle& region);

    double energy(int x, int y) const { return _x(y, x) * _x(y, x) + _y(y, x) * _y(y, x); }
    /// Of the sums of the gradients' products over a window that lies inside the region.
    double smallerEigenvalue(int x, int y, int halfWidth, int halfHeight) const;

private:
    Matrix<double> _x;
    Matrix<double> _y;
};

/// See `FeatureDetector::calculateCornerThreshold`. `mask` may be null.
double gradientEnergyPercentile(const Image& image, Rectangle region, const Mask* mask,
                                double percent);

}  // namespace quarnel::vision
