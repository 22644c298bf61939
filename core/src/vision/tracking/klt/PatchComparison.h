#pragma once

#include <opencv2/core.hpp>
#include <vector>

namespace quarnel::vision {

/// Two float pictures compared patch by patch, to tell motion from light. Another exposure changes
/// a picture's contrast as a whole; within a small patch, shade changes little but the brightness.
///
/// Negative pixels of the second picture are unseen and take no part.
class PatchComparison {
public:
    /// `side` is that of a patch, in pixels; a multiple of 8.
    PatchComparison(const cv::Mat& first, const cv::Mat& second, const cv::Mat& weights, int side);

    /// Of how the pixels differ from their patches' means: 1 for the same scene, whatever the
    /// light.
    double getCorrelation() const;
    double getSeenWeight() const { return _seenWeight; }
    /// The share of the weights on seen pixels.
    double getOverlap() const;
    /// Replaces the second picture by how it differs from the first, under the first one's light.
    void subtractFirst(cv::Mat& second) const;

    /// Makes the weighted mean of each patch 0, and pixels without weight too.
    static void removeMeans(cv::Mat& picture, const cv::Mat& weights, int side);

private:
    /// The weighted means of a patch.
    struct Means {
        float first = 0;
        float second = 0;
    };
    double contrast() const;

    const cv::Mat _first;
    const int _side;
    std::vector<Means> _patches;  ///< By rows.
    double _firstVariance = 0;
    double _secondVariance = 0;
    double _covariance = 0;
    double _weight = 0;
    double _seenWeight = 0;
};

}  // namespace quarnel::vision
