#pragma once

#include <opencv2/core.hpp>

#include "quarnel/base/Point.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// Measures how far the scene moves from one grey frame to the next, in whole pixels and up to half
/// a frame. Throws when memory runs out.
///
/// The correlation coefficient is taken over the part that both frames show. `ImageCorrelator`
/// counts the rest as black, which in a bright or hazy picture outweighs the texture.
class ShiftMeter {
public:
    /// The frames have one size. No motion for the first, or to or from a blank one.
    Point<int> advance(const Image& frame);

private:
    struct Moments {
        double sum;
        double spread;  ///< The sum of the squared differences from the mean.
    };

    /// Of a frame less its mean, which keeps the single-precision transform accurate.
    struct Analysis {
        cv::Mat1d sums;
        cv::Mat1d squares;
        cv::Mat1f spectrum;  ///< With room for the shifts, so that they do not wrap into view.

        void describe(const cv::Mat& pixels);
        Moments within(const cv::Rect& area) const;
    };

    Point<int> findShift(const cv::Rect& whole);

    Analysis _previous;
    Analysis _current;
    /// For each shift, the sum of the products of the pixels that it pairs. Negative shifts come
    /// last.
    cv::Mat1f _products;
};

}  // namespace quarnel::vision::objects
