/*
 * Finds chains of edge pixels in a region by smoothing its grey levels, taking Sobel gradients and
 * passing them through the stages of an EdgeMap. The thresholds are either set by the caller or
 * chosen anew by each detection, which stores them where getThresholds finds them. They are
 * compared with squared gradient magnitudes, so a gradient of 20 meets a threshold of 400.
 */
#include "quarnel/vision/EdgeDetector.h"

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/vision/features/Gradients.h"
#include "core/src/vision/features/edges/EdgeMap.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

constexpr unsigned int kSmoothingSide = 5;

bool areValid(double low, double high) {
    return low >= 0 && low < high;
}

bool smooth(Matrix<double>& grey, double sigma) {
    Matrix<double> kernel;
    return sigma == 0 ||
           (kernel.setToGaussianFilter(sigma, kSmoothingSide) && grey.filter(grey, kernel));
}

}  // namespace

bool EdgeDetector::setThresholds(double low, double high) {
    if (!areValid(low, high)) return false;
    _lowThreshold = low;
    _highThreshold = high;
    _automaticThresholds = false;
    return true;
}

bool EdgeDetector::getThresholds(double& low, double& high) const {
    if (!areValid(_lowThreshold, _highThreshold)) return false;
    low = _lowThreshold;
    high = _highThreshold;
    return true;
}

void EdgeDetector::setThresholdDetectionEnabled() {
    _automaticThresholds = true;
    // Such values fail areValid, so getThresholds returns false until a detection has chosen
    // usable ones.
    _lowThreshold = _highThreshold = -1;
}

bool EdgeDetector::detect(std::list<std::list<Point<double>>>& edges, const Image& image,
                          const Rectangle& region, bool minorEdges) {
    Rectangle clipped = region.intersection(planes::bounds(image));
    clipped.setSize(roundDownToEven(clipped.getSize()));
    if (std::min(clipped.getWidth(), clipped.getHeight()) < _minimumEdgeLength) return false;

    return checks::guarded([&] {
        Matrix<double> grey;
        if (!toGreyMatrix(grey, image, clipped) || !smooth(grey, _sigma) ||
            !applySobel(_gradientX, _gradientY, grey)) {
            return false;
        }
        EdgeMap map(_gradientX, _gradientY, _magnitudes, _labels);
        // The last image's threshold would hide the edges of a fainter one.
        map.suppressNonMaxima(_automaticThresholds ? 0 : _lowThreshold, minorEdges);
        if (_automaticThresholds) map.chooseThresholds(_lowThreshold, _highThreshold);
        // Bridging must come before hysteresis, which looks at candidates only. Bridged pixels
        // still have to exceed the low threshold there.
        if (minorEdges) map.bridgeMinorEdges();
        map.applyHysteresis(_lowThreshold, _highThreshold);
        // Assigned last, so that a step that returns false leaves the caller's list as it was.
        edges = map.followEdges(clipped.getPoint(), _minimumEdgeLength);
        return true;
    });
}

}  // namespace quarnel::vision
