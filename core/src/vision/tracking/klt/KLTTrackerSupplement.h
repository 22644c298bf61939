#pragma once

#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The float-image operations of `KLTTracker`. The destination comes first. All are false for a
/// region that leaves its matrix and for sizes that do not agree.
class KLTTrackerSupplement {
public:
    using Floats = Matrix<float>;
    using Corner = Point<unsigned int>;

    KLTTrackerSupplement();
    static bool isOptimized();

    // Bilinear resampling, by a map from source to destination positions. Elements that come from
    // outside the source region keep their values.

    static bool warpAffine(Floats& destination, const Rectangle& destinationRegion,
                           const Floats& source, const Rectangle& sourceRegion,
                           const Homography& transform);
    static bool shiftAndRotate(Floats& destination, const Rectangle& destinationRegion,
                               const Floats& source, const Rectangle& sourceRegion, double xShift,
                               double yShift, double radians);
    static bool shiftOnly(Floats& destination, const Rectangle& destinationRegion,
                          const Floats& source, const Rectangle& sourceRegion, double xShift,
                          double yShift);
    static bool getAffineBound(Rectangle& bound, const Rectangle& region,
                               const Homography& transform);

    // Element by element.

    static bool inPlaceSubtract(Floats& matrix, const Floats& other, const Rectangle& otherRegion);
    static bool imageMultiply(Floats& result, const Floats& a, const Floats& b);
    static bool imageMultiply(Floats& matrix, const Floats& other);
    static bool imageMultiply(Floats& matrix, const Floats& other, const Size& size,
                              const Corner& corner, const Corner& otherCorner);
    /// Gives the result the block's size.
    static bool imageMultiply(Floats& result, const Floats& a, const Floats& b, const Size& size,
                              const Corner& aCorner, const Corner& bCorner);
    static bool addProduct(Floats& matrix, const Floats& a, const Floats& b);
    /// Values below `low` become `lowValue`, and those above `high` become `highValue`.
    static bool thresholdLTValGTVal(Floats& matrix, float low, float lowValue, float high,
                                    float highValue);
    static bool normL2(double& norm, const Floats& matrix);

    // Unscaled Sobel filters, which read one element beyond the source region where there is one.

    /// Left minus right.
    static bool sobelVertical(Floats& destination, const Rectangle& destinationRegion,
                              const Floats& source, const Rectangle& sourceRegion);
    /// Lower minus upper.
    static bool sobelHorizontal(Floats& destination, const Rectangle& destinationRegion,
                                const Floats& source, const Rectangle& sourceRegion);

    /// Maps a region's grey levels 0 to 255 onto `low` to `high`, in a matrix of its size.
    static bool scaleToRange(Floats& matrix, const Image& grey, const Rectangle& region, float low,
                             float high);
    static bool scaleToRange(Floats& matrix, const Mask& mask, const Rectangle& region, float low,
                             float high);
    static bool imageRamp(Floats& matrix, float offset, float slope, bool alongX, bool alongY);
};

}  // namespace quarnel::vision
