#pragma once

#include <opencv2/core.hpp>
#include <span>
#include <vector>

#include "core/src/vision/stabilization/Light.h"

namespace quarnel::vision::stabilization {

/// Tells which of several motions is the camera's: the one that keeps the largest part of the
/// picture in its place over several frames, however little that part shows. Things that move cover
/// less of it, and do not stay together for long.
class GroundMemory {
public:
    /// Takes the next picture, which is grey. What `mask` hides, if it is not empty, has no say.
    void push(const cv::Mat& picture, const cv::Mat& mask);
    /// The latest picture is the first of another scene.
    void forget() { _paths.clear(); }

    /// Says that the latest picture surely moved so, into the one before.
    void follow(const cv::Matx33d& toPrevious);
    struct Choice {
        cv::Matx33d toPrevious;
        double share;  ///< Of the area: what stayed in its place.
        bool isClear;  ///< Far less did so by any other account.
        bool isFirst;  ///< It is the first of `motions`, as that was given.
    };
    /// The camera's motion: one of `motions`, or one that suits more of what `area` shows. The
    /// first stands unless another suits `lead` times as much.
    Choice choose(std::span<const cv::Matx33d> motions, const cv::Rect& area, double lead);
    /// Whether a place in the latest picture moved as was chosen, rather than in another way.
    bool isGround(const cv::Point2d& place) const;

private:
    /// An earlier picture, and its slopes, by which others are fitted onto it.
    struct Anchor {
        cv::Mat1f picture;
        cv::Mat1f across;
        cv::Mat1f down;
        cv::Mat1f strictness;  ///< What a squared difference from it counts.
        int age = 0;
    };
    /// One account of how the camera moved since the anchors. All transforms are of halved
    /// pictures.
    struct Path {
        cv::Matx33d toOld = cv::Matx33d::eye();
        cv::Matx33d toYoung = cv::Matx33d::eye();
        cv::Matx33d step = cv::Matx33d::eye();  ///< The last one.
        double share = 0;
        double merit = 0;  ///< Its shares in the last frames, of which the latest count most.
    };

    void renewAnchors();
    /// Draws the current picture where it lies in the old anchor, and in the light of that.
    void place(const cv::Matx33d& toOld);
    /// Finds the gain, where the current picture lies about so in the old anchor.
    void compareContrast(const cv::Matx33d& toOld);
    /// From the old anchor to the picture that was placed last.
    std::vector<Change> sampleChanges() const;
    double measureShare(const cv::Matx33d& toOld);
    cv::Matx33d improve(cv::Matx33d toOld);
    void compare();

    cv::Mat1f _current;
    cv::Rect _area;      ///< Of the halved pictures: what is compared.
    int _shownArea = 0;  ///< What the current one shows there, in pixels.
    Anchor _old;
    Anchor _young;
    float _gain = 1;           ///< What gives the current picture the contrast of the old anchor.
    std::vector<Path> _paths;  ///< The best comes first.
    std::vector<cv::Mat1f> _errors;  ///< Around each pixel of the old anchor, by path.
    // Kept for their memory only.
    cv::Mat1f _placed;
    cv::Mat1f _darkest;
};

}  // namespace quarnel::vision::stabilization
