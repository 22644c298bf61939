#pragma once

#include <list>
#include <opencv2/core.hpp>
#include <optional>
#include <vector>

#include "core/src/vision/features/corners/CornerDetector.h"
#include "core/src/vision/mosaic/PictureAlignment.h"
#include "core/src/vision/mosaic/serial/CameraMotion.h"
#include "libs/numerics/tnl_matrix.h"
#include "quarnel/vision/ImageCorrelator.h"
#include "quarnel/vision/KLTTracker.h"
#include "quarnel/vision/SerialMosaicker.h"

namespace quarnel::vision::serial {

/// Registers the current frame with the previous one, by either method. Maps lead from the current
/// frame to the previous; a mask may be null.
///
/// The feature method places a wide frame on a smaller copy, the picture. Its limits and matrices
/// are in the picture's pixels; a `Homography` is in those of the frame.
class FrameRegistrar {
public:
    bool initializeDirectMethod(SerialMosaicker::MotionModelEnum model);
    void reset();

    bool setCurrent(const Image& grey, const Rectangle& region);

    /// Makes the current frame the previous one.
    void advance();
    const Rectangle& previousRegion() const { return _previous.region; }

    /// In the current frame. False if there are too few to go on with.
    bool detectFeatures(const Mask* mask, unsigned int count, double threshold);
    std::size_t detectedCount() const { return _detectedCount; }

    // False, with `map` in any state, if none is found.
    bool matchFeatures(Homography& map, const Mask* mask);
    bool alignDirectly(Homography& map, const Mask* mask);

    /// Whether the map that each found can be relied on.
    bool isWellMatched() const { return _wellMatched; }
    bool isWellCorrelated() const;

    const std::list<Feature>& previousInliers() const { return _previousInliers; }
    const std::list<Feature>& currentInliers() const { return _currentInliers; }

private:
    struct View {
        ImagePyramid pyramid;
        unsigned int width = 0;
        Rectangle region;
        cv::Mat picture;
        double scale = 1;         ///< Of the picture over the frame.
        Rectangle pictureRegion;  ///< The part of the region that no border is mixed into.
        std::vector<Feature> features;
        CameraMotion motion;  ///< Until this frame.
        /// From where things are in the picture to where the camera saw them in the previous frame.
        tnl_matrix_3x3 toPrevious = tnl_matrix_3x3::Identity();
        bool isClear = true;  ///< Whether it resembles an earlier one.

        void makePicture(const Image& frame);
        tnl_matrix_3x3 toPicture() const;  ///< From the frame.
    };

    /// How two pictures fit together, as `mosaic::PictureAlignment` tells.
    struct Fit {
        tnl_matrix_3x3 map;  ///< To the previous frame.
        double uncertainty;
        double residue;
        double likeness;
        double doubt() const;
    };

    static CameraMotion::Sight sightOf(const Fit& fit, int frames);
    void learnFromRejected(const cv::Mat& usable);
    std::optional<Fit> match(const View& earlier, const cv::Mat& usable);
    double matchCorners(tnl_matrix_3x3& map, const View& earlier);
    std::optional<Fit> refine(const tnl_matrix_3x3& start, const View& earlier,
                              const cv::Mat& usable) const;
    std::optional<Fit> follow(const cv::Mat& usable) const;
    Homography inFrames(const tnl_matrix_3x3& map) const;
    bool place(const Fit& fit);
    bool findShift(Homography& shift, const Rectangle& pattern);

    View _previous;
    View _clear;     ///< The last clear one before that.
    View _rejected;  ///< The frame before the current one, if that was not accepted.
    View _current;
    int _gap = 0;                  ///< In frames, from the previous one to the current.
    CameraMotion _rejectedMotion;  ///< Since the first frame, until a second is accepted.

    mutable mosaic::AlignmentBuffers _buffers;
    CornerDetector _detector;
    std::size_t _detectedCount = 0;
    std::list<Feature> _previousInliers;
    std::list<Feature> _currentInliers;
    bool _wellMatched = false;

    ImageCorrelator _correlator;
    KLTTracker _tracker;
    float _correlation = 0;
};

}  // namespace quarnel::vision::serial
