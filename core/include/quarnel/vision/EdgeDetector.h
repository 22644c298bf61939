#pragma once

#include <list>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// Finds the ridges of an image's gradient, thresholds them with hysteresis and follows them into
/// chains of pixels. For one thread at a time.
///
/// The thresholds apply to gx² + gy², with the unscaled Sobel derivatives of grey levels, or of
/// the luma of video as it is.
class QUARNEL_API EdgeDetector {
public:
    /// Of the 5 x 5 Gaussian smoothing: 1 at first, 0 for none. Negative values count as 0.
    void setSigma(double sigma) { _sigma = sigma > 0 ? sigma : 0; }
    double getSigma() const { return _sigma; }

    /// Needs 0 <= low < high, and ends the automatic choice.
    bool setThresholds(double low, double high);
    /// False until thresholds have been set or found.
    bool getThresholds(double& low, double& high) const;
    /// Lets every detection choose the thresholds, as at first: the high one so that a tenth of
    /// the pixels exceed it, rounded up to whole hundredths of the largest value, and the low one
    /// at 0.4 of that. So bright text in a dull region hides most of its edges.
    void setThresholdDetectionEnabled();
    bool getThresholdDetectionEnabled() const { return _automaticThresholds; }

    /// The fewest points of an edge, and the shortest side of a region: 10 at first.
    void setMinimumEdgeLength(unsigned int length) { _minimumEdgeLength = length; }
    unsigned int getMinimumEdgeLength() const { return _minimumEdgeLength; }

    /// Replaces `edges` by those of `region`, which is clipped to the image and to even sides.
    /// Points are in the image's coordinates. A chain runs from its first pixel in row order to
    /// one end, and then from beside that pixel to the other end. `minorEdges` bridges gaps along
    /// weaker ridges.
    bool detect(std::list<std::list<Point<double>>>& edges, const Image& image,
                const Rectangle& region, bool minorEdges);

private:
    double _sigma = 1;
    double _lowThreshold = -1;
    double _highThreshold = -1;
    bool _automaticThresholds = true;
    unsigned int _minimumEdgeLength = 10;

    // Kept between calls for their memory only.
    Matrix<double> _gradientX;
    Matrix<double> _gradientY;
    std::vector<double> _magnitudes;
    std::vector<unsigned char> _labels;
};

}  // namespace quarnel::vision
