#pragma once

#include <list>
#include <vector>

#include "core/src/vision/features/corners/CornerDetector.h"
#include "libs/numerics/tnl_matrix.h"
#include "quarnel/vision/ImageCorrelator.h"
#include "quarnel/vision/KLTTracker.h"
#include "quarnel/vision/SerialMosaicker.h"

namespace quarnel::vision::serial {

/// Registers the current frame with the previous one, by either method. Maps lead from the current
/// frame to the previous; a mask may be null.
class FrameRegistrar {
public:
    bool initializeDirectMethod(SerialMosaicker::MotionModelEnum model);
    void reset();

    bool setCurrent(const Image& grey, const Rectangle& region);

    /// Makes the current frame the previous one, to which `map` leads from it.
    void advance(const Homography& map);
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
        std::vector<Feature> features;
    };

    bool matchCorners(Homography& map, const View& earlier);
    bool refine(Homography& map, const View& earlier, const Mask* mask);
    /// From a map over so many frames.
    void learnMotion(const Homography& map, int frames);
    void learnFromRejected(const Mask* mask);
    /// Whether the pictures leave no doubt about the last refined map.
    bool isClear() const;
    bool follow(Homography& map, const Mask* mask);
    bool findShift(Homography& shift, const Rectangle& pattern);

    View _previous;
    View _rejected;  ///< The frame before the current one, if that was not accepted.
    View _current;

    CornerDetector _detector;
    std::size_t _detectedCount = 0;
    std::list<Feature> _previousInliers;
    std::list<Feature> _currentInliers;
    // Of the last refined map, in pixels.
    double _uncertainty = 0;
    double _residue = 0;
    bool _wellMatched = false;

    int _gap = 0;  ///< In frames, from the previous one to the current.
    /// What each frame adds to the map, by the last steps that the pictures showed clearly.
    tnl_matrix_3x3 _motion = tnl_matrix_3x3::Zero();
    int _clearSteps = 0;  ///< How many those are.

    ImageCorrelator _correlator;
    KLTTracker _tracker;
    float _correlation = 0;
};

}  // namespace quarnel::vision::serial
