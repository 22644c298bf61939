#pragma once

#include <cstdint>
#include <vector>

#include "capture/detection/learned/BlobCandidate.h"
#include "capture/detection/learned/OpenCv.h"

// The region-growing ellipse fitter. It keeps no state, so threads may fit side by side.
namespace Blob {

/// A marker's ellipse, in pixels of the input image, whose centres lie at whole coordinates.
struct FittedEllipse {
    float x = 0;
    float y = 0;
    float width = 0;          ///< The major axis: 4.5 standard deviations along it.
    float height = 0;         ///< The minor axis.
    float angle = 0;          ///< Of the major axis, in radians from the x axis towards the y axis.
    double score = -1.0;      ///< The candidate's.
    double edgeStrength = 0;  ///< Ten times the mean gradient along the edge; 0 if none was found.
    std::int32_t threshold = 0;  ///< The grey level of the edge; 0 if none was found.
    bool isBlack = true;
    bool failed = false;  ///< Then the record holds the middle of the region, and axes of 1.

    bool operator==(const FittedEllipse&) const = default;
};

/// An ellipse in the coordinates of a region.
struct RegionEllipse {
    float x = 0;
    float y = 0;
    float majorAxis = 1;
    float minorAxis = 1;
    float angleDegrees = 0;
};

/// Replaces `out` by one ellipse for each candidate, in their order, each fitted within `margin`
/// pixels around its box. Failed fits, such as of a box off the image, need `keepFailed`.
void FitEllipses(const cv::Mat& image, const std::vector<BlobCandidate>& candidates,
                 std::vector<FittedEllipse>& out, std::int32_t margin, bool parallel,
                 bool keepFailed);

/// Fits the blob in the middle of `region`. Returns true when the fit **failed**.
bool FitEllipseInRegion(const cv::Mat& region, bool isBlack, std::int32_t& threshold,
                        RegionEllipse& ellipse, double& edgeScore);

/// Keeps the sharpest ellipse of each blob: the black ones first, each by descending edge
/// strength. The ratios are shares of the larger major axis.
void SuppressDuplicateEllipses(std::vector<FittedEllipse>& ellipses, double distanceRatio,
                               double sizeRatio);

}  // namespace Blob
