#pragma once

#include <opencv2/core.hpp>

namespace quarnel::vision::stabilization {

/// Learns where text and symbols are burned in: what is there stays in its place while the ground
/// moves past. While the camera stands still, that tells nothing, and what was learned stays.
class OverlayMemory {
public:
    /// Takes the next picture, which is grey.
    void push(const cv::Mat& picture);
    /// Says that the ground in the latest picture moved so, into the one before.
    void learn(const cv::Matx33d& toPrevious);
    /// The latest picture is the first of another scene.
    void forget();

    /// True on what is burned in, at half the pictures' size. Empty if nothing is.
    const cv::Mat1b& getOverlays() const { return _overlays; }

private:
    void compare();
    void renewReference();

    cv::Mat1b _current;    ///< Of half the size, like the rest.
    cv::Mat1b _reference;  ///< An earlier picture.
    int _age = 0;          ///< Of the reference, in frames.
    cv::Matx33d _toReference;
    cv::Mat1f _certainty;  ///< That a pixel is burned in: 0 to 1.
    cv::Mat1b _overlays;
    // Kept for their memory only.
    cv::Mat1b _changes;
    cv::Mat1b _misses;
};

}  // namespace quarnel::vision::stabilization
