#pragma once

#include <list>
#include <memory>
#include <set>

#include "quarnel/Export.h"
#include "quarnel/image/Feature.h"
#include "quarnel/vision/TrackedObject.h"
#include "quarnel/vision/Velocity1DKalmanFilter.h"

namespace quarnel::vision {

namespace objects {
struct GeometryMatch;
struct Placement;
}  // namespace objects

/// An object that `ObjectTracker` follows by the blobs and corners on it.
///
/// `initialize` restores the default settings, so change them afterwards. The region keeps its
/// size, and the motion vector is in pixels a frame.
class QUARNEL_API TexturedObject : public TrackedObject {
public:
    enum StatusEnum : unsigned int {
        TRACKED = 0,
        HYPOTHESIS = 1,  ///< A copy that looks for a lost object by its blobs alone.
        SEARCHING = 2,
        NOT_INITIALIZED = 3,
    };

    /// A remembered point of the texture, or a candidate for its place in a new frame.
    struct PointStruct {
        enum StatusEnum : int {
            NEW = 0,
            MATCHED = 1,  ///< Of a candidate: it is a blob.
            UNMATCHED = 2,
            SUSPECT = 3,
            TRACKED_CORNER = 4,  ///< Of a candidate: it is a corner.
        };

        Feature feature;
        Feature matchedFeature;
        std::list<PointStruct> candidates;  ///< The least error first.
        Point<double> offset;               ///< From the object's centre.
        StatusEnum status = NEW;
        double error = 0;  ///< A candidate's descriptor difference.
        double weight = 0;
        double missCount = 0;
        double matchCount = 0;
        Point<double> ground;   ///< Where the ground now is on which it was learnt.
        bool isProven = false;  ///< It has left that ground, and so belongs to the object.
    };

    static constexpr double AVERAGE_CONTOUR_AREA = 0.2;
    static constexpr double CONTOUR_CENTROID_WEIGHT = 0;
    /// A blob is forgotten when its misses exceed its matches by this factor.
    static constexpr double EXPIRE_FEATURE_RATIO = 2.0;
    /// The displacements that the motion vector averages.
    static constexpr unsigned int HISTORY_LENGTH = 3;
    /// The candidates of a point that are tried.
    static constexpr unsigned int MATCH_DEPTH = 2;
    static constexpr double MAXIMUM_FEATURE_MATCH_ERROR = 1.0;
    static constexpr double MINIMUM_MATCH_COUNT = 0.75;
    static constexpr double MINIMUM_MATCH_COUNT_DIVISOR = 3500.0;
    static constexpr double MINIMUM_REACQUIRE_MATCH_COUNT = 1.75;
    /// The match count that confirms a point, and the weight that it has until then.
    static constexpr double NEW_FEATURE_MATCH_COUNT = 0.3;
    static constexpr double NEW_FEATURE_WEIGHT = 0.05;
    static constexpr unsigned int NUMBER_OCCLUSION_DETECTION_FRAMES = 45;
    static constexpr double POSITION_ERROR_MULTIPLIER = 5.0;
    static constexpr double POSITION_PROCESS_NOISE = 3.0;
    /// What a similarity transform may do in one frame: radians, and the change of scale.
    static constexpr double ROTATION_LIMIT = 0.05;
    static constexpr double SCALE_LIMIT = 0.02;
    static constexpr double SUSPECT_FEATURE_WEIGHT = 0.5;
    static constexpr double UNTRACKED_MATCH_INCREMEMT = 0.05;
    static constexpr double UNTRACKED_POSITION_ERROR_MULTIPLIER = 10.0;
    static constexpr double VELOCITY_PROCESS_NOISE = 10.0;

    using TrackedObject::initialize;
    bool initialize(const Rectangle& region, unsigned int id) override;
    /// Keeps the settings.
    void reset() override;

    /// False while the object is lost, and its position is a prediction.
    bool isTracked() const { return _status == TRACKED; }
    /// For how many frames it has been lost.
    unsigned int getSearchingCount() const { return _searchingCount; }

    /// Lets the texture turn and change its scale.
    void setUseSimilarityTransform(bool enabled) { _settings.useSimilarityTransform = enabled; }
    bool getUseSimilarityTransform() const { return _settings.useSimilarityTransform; }
    /// How many pixels a point may lie from where a similarity transform puts it.
    void setMaximumFeatureMatchError(double pixels);
    double getMaximumFeatureMatchError() const { return _settings.maximumFeatureMatchError; }
    /// The total weight of the points that must agree on a position. Until it is set, it grows with
    /// the region's area, up to a limit.
    void setMinimumFeatureMatchScore(double score);
    double getMinimumFeatureMatchScore() const;
    /// From 0 to 1: how strongly the position is drawn to the centroid of the object's outline.
    /// Suits objects on plain ground, for the ground's edges count as outline too.
    void setContourCentroidWeight(double weight);
    double getContourCentroidWeight() const { return _settings.contourCentroidWeight; }
    /// For how long a lost object is also sought by its old blobs, in case it has since taken hold
    /// of whatever hid it; 0 for never.
    void setNumberOcclusionDetectionFrames(unsigned int frames) {
        _settings.occlusionDetectionFrames = frames;
    }
    unsigned int getNumberOcclusionDetectionFrames() const {
        return _settings.occlusionDetectionFrames;
    }

private:
    friend class ObjectTracker;

    struct Settings {
        bool useSimilarityTransform = false;
        double maximumFeatureMatchError = MAXIMUM_FEATURE_MATCH_ERROR;
        double minimumFeatureMatchScore = -1;  ///< Negative for automatic.
        double contourCentroidWeight = CONTOUR_CENTROID_WEIGHT;
        unsigned int occlusionDetectionFrames = NUMBER_OCCLUSION_DETECTION_FRAMES;
    };

    /// Owns a hypothesis, which copies of the object do not get.
    struct HypothesisPointer : std::unique_ptr<TexturedObject> {
        HypothesisPointer() = default;
        HypothesisPointer(const HypothesisPointer&) : unique_ptr() {}
        HypothesisPointer& operator=(const HypothesisPointer& other) {
            if (this != &other) reset();
            return *this;
        }
    };

    // ---- Learning ----

    bool initialize(const std::list<Feature>& blobs, const std::list<Feature>& corners,
                    const Size& imageSize);
    PointStruct& addPoint(const Feature& feature, const Point<double>& centre);
    bool isTooClose(const Feature& feature) const;
    /// A `scale` that is not positive suits every point.
    bool isTooCloseRelative(const Point<double>& offset, double radius, unsigned int type,
                            double scale) const;
    std::set<unsigned int> getMatchedBlobIDs() const;

    // ---- Moving ----

    bool updateState(unsigned int framesSkipped);
    // `ground` takes offsets from the last position to where the ground there is now.

    void predict(const objects::Placement& ground);
    /// Chooses among the points' candidates.
    StatusEnum determineNewPosition(const objects::Placement& ground);
    /// Gives the position's uncertainty.
    double findGeometryMatch();
    objects::GeometryMatch matchPoints(const std::vector<PointStruct*>& points) const;
    bool isEnough(const objects::GeometryMatch& match) const;
    double minimumScore(bool reacquiring) const;
    void adoptPairs(const objects::GeometryMatch& match);
    void agePoints();
    void recordDisplacement(const Point<double>& displacement);
    void updatePosition(const Point<double>& measured, double sigma);
    /// Without a measurement.
    void updatePosition();
    void adjustPosition(const Point<double>& position);

    Settings _settings;
    StatusEnum _status = NOT_INITIALIZED;
    unsigned int _searchingCount = 0;
    HypothesisPointer _hypothesis;

    bool _textureInitialized = false;
    std::list<PointStruct> _blobPoints;
    std::list<PointStruct> _cornerPoints;
    Size _imageSize;

    Velocity1DKalmanFilter _xFilter{POSITION_PROCESS_NOISE, VELOCITY_PROCESS_NOISE};
    Velocity1DKalmanFilter _yFilter{POSITION_PROCESS_NOISE, VELOCITY_PROCESS_NOISE};
    std::list<Point<double>> _displacements;
    Point<double> _groundMotion;  ///< In the last frame.
    Point<double> _ownMotion;     ///< Relative to the ground, averaged over the last frames.
    double _turn = 0;             ///< In the last frame, in radians.
    double _angle = 0;            ///< By which it has turned since it was first seen.
    double _positionUncertainty = 0;

    /// As a share of the region's area.
    double _averageContourArea = AVERAGE_CONTOUR_AREA;
};

}  // namespace quarnel::vision
