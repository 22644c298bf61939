#pragma once

#include <array>
#include <list>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/EdgeDetector.h"
#include "quarnel/vision/FeatureDetector.h"
#include "quarnel/vision/FeatureTracker.h"
#include "quarnel/vision/ImageRegistrar.h"
#include "quarnel/vision/TexturedObject.h"

namespace quarnel::vision {

namespace objects {
struct Contour;
struct Placement;
}  // namespace objects

/// Follows `TexturedObject`s through a video by their blobs, corners and outlines. For one thread
/// at a time.
///
/// An object learns its texture from the first frame that it is tracked in, so its region must
/// suit that frame. Frames may have any colour space, but need an even width and height.
class QUARNEL_API ObjectTracker {
public:
    static constexpr unsigned int ANALYSIS_NUMBER_PAST_FRAMES = 100;
    static constexpr unsigned int BACKGROUND_AVERAGING_FRAMES = 60;

    // ---- Blobs. A divisor turns an area in pixels into a count. ----
    static constexpr double BLOB_DESCRIPTOR_DIFFERENCE = 0.03;
    static constexpr double INITIAL_BLOB_THRESHOLD = 1e-5;
    static constexpr unsigned int MAXIMUM_BLOB_FEATURES_DIVISOR = 400;
    static constexpr unsigned int MAXIMUM_INITIAL_BLOB_FEATURES = 25;
    static constexpr unsigned int MINIMUM_BLOB_FEATURES_DIVISOR = 1000;

    // ---- Corners ----
    static constexpr double CORNER_FB_ERROR = 1.0;
    static constexpr unsigned int CORNER_FEATURE_SIZE = 5;
    static constexpr double CORNER_FEATURE_THRESHOLD = 0.1;
    static constexpr double CORNER_FEATURE_WEIGHT = 1.0;
    static constexpr double CORNER_RESIDUE_WEIGHT_DIVISOR = 3.0;
    static constexpr double CORNER_TRACKER_RESIDUE = 100.0;
    static constexpr unsigned int FEATURE_TRACKER_LEVELS = 3;
    static constexpr unsigned int FEATURE_TRACKER_MAXIMUM_ITERATIONS = 20;
    static constexpr double FEATURE_TRACKER_MINIMUM_DISPLACEMENT = 0.03;
    static constexpr unsigned int MAXIMUM_CORNER_FEATURES = 25;
    static constexpr double STRAY_CORNERS_ROI_EXTENSION = 0.1;

    // ---- Outlines ----
    static constexpr double CONTOUR_CENTROID_WEIGHT = 0.2;
    static constexpr int DIFFERENCE_THRESHOLD = 5;
    static constexpr double EDGE_DETECTOR_SIGMA = 1.0;
    static constexpr double EDGE_HIGH_THRESHOLD = 10000.0;
    static constexpr double EDGE_LOW_THRESHOLD = 3600.0;
    static constexpr double INVALID_CONTOUR_WEIGHT = 0.3;
    static constexpr unsigned int MINIMUM_EDGE_LENGTH = 3;
    static constexpr double MINIMUM_VALID_CONTOUR_AREA = 0.05;
    static constexpr double UNTRACKED_CONTOUR_WEIGHT = 4.0;
    static constexpr double VALID_CONTOUR_AREA_ALLOWED_RATIO = 1.8;
    static constexpr int Y_DIFFERENCE_THRESHOLD = 40;

    // ---- Learning ----
    static constexpr double FEATURE_FRACTION_WITHIN_CONTOUR = 0.75;
    static constexpr double FEATURE_SEPARATION = 6.0;
    static constexpr unsigned int NEW_FEATURES_DIVISOR = 1000;
    static constexpr double SINGLE_FEATURE_WEIGHT = 2.5;

    // ---- The search region's margin, as shares of the object's size ----
    static constexpr double ROI_EXTENSION_MINIMUM = 0.25;
    static constexpr double ROI_SEARCH_EXTENSION_COEFFICIENT = 0.075;

    /// Restores the default settings. `differenceMode` takes outlines from what changed since the
    /// previous frame, and `registrationMode` removes the camera's motion from that first.
    bool initialize(const Image& firstFrame, bool differenceMode, bool registrationMode);
    bool isInitialized() const { return _initialized; }
    /// Keeps the settings.
    void reset();

    /// Between a remembered blob and its match; see `Feature::getDescriptorDifference`.
    double getMaximumDescriptorDifference() const { return _maximumDescriptorDifference; }
    void setMaximumDescriptorDifference(double limit) { _maximumDescriptorDifference = limit; }
    /// Of a tracked corner, in grey levels.
    double getMaximumTrackerResidue() const { return _maximumTrackerResidue; }
    void setMaximumTrackerResidue(double limit) { _maximumTrackerResidue = limit; }

    // One call for each frame, with all the objects. A lost object is no failure. These are false
    // without objects, for a frame that cannot be used, and if an object is not initialised, in
    // which case the others are still tracked.

    /// The last of `framesSkipped` serves all remaining objects.
    bool track(const std::list<TexturedObject*>& objects, const Image& frame,
               std::list<unsigned int> framesSkipped);
    bool track(const std::list<TexturedObject*>& objects, const Image& frame,
               unsigned int framesSkipped);
    bool track(TexturedObject& object, const Image& frame, unsigned int framesSkipped);

private:
    // ---- Once for each frame ----

    bool update(const std::list<TexturedObject*>& objects, const Image& frame);
    Rectangle getROI(const TexturedObject& object) const;
    void updateDifference(const Rectangle& region);
    void detectBlobs(const Image& frame, const Rectangle& region);
    const Image& currentFrame() const { return _frames[_current]; }
    const Image& previousFrame() const { return _frames[1 - _current]; }

    // ---- For each object: finding it ----

    void track(TexturedObject& object);
    void locate(TexturedObject& object);
    void matchBlobs(TexturedObject& object) const;
    /// Takes offsets from the object's last position to where the ground there is now.
    objects::Placement followGround(const TexturedObject& object);
    void trackCorners(TexturedObject& object);
    /// Adds what is found around `start`, from each corner's last place, to its candidates.
    void searchCorners(std::list<TexturedObject::PointStruct>& corners, const Point<double>& start,
                       unsigned int window, double angle);
    /// Adds the corners around the object that look like its own.
    void recogniseCorners(TexturedObject& object);
    void followHypothesis(TexturedObject& object);
    static void forkHypothesis(TexturedObject& object);
    static bool correctByContour(TexturedObject& object, const objects::Contour& contour,
                                 const Point<double>& previousPosition);

    // ---- For each object: learning its texture ----

    void learn(TexturedObject& object, const objects::Contour& contour, double fraction,
               const Point<double>& centre);
    void learnFirstTexture(TexturedObject& object, const std::list<Feature>& blobs,
                           const std::list<Feature>& corners) const;
    void learnManualCornersAlone(TexturedObject& object) const;
    static void addManualCorners(TexturedObject& object, const std::list<Feature>& corners);
    static void setPointStatuses(TexturedObject& object, const objects::Contour& contour,
                                 double fraction);

    bool _initialized = false;
    bool _differenceMode = false;
    bool _registrationMode = false;
    double _maximumDescriptorDifference = BLOB_DESCRIPTOR_DIFFERENCE;
    double _maximumTrackerResidue = CORNER_TRACKER_RESIDUE;

    std::array<Image, 2> _frames;  ///< The current and the previous one, as `YUV420`.
    unsigned int _current = 0;
    Image _difference;
    bool _hasDifference = false;
    std::list<Feature> _blobs;
    double _blobThreshold = INITIAL_BLOB_THRESHOLD;
    bool _blobThresholdAdapted = false;

    ImageRegistrar _registrar;
    EdgeDetector _edgeDetector;
    FeatureDetector _featureDetector;
    FeatureTracker _featureTracker;
};

}  // namespace quarnel::vision
