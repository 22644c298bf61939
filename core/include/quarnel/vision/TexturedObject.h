#pragma once

#include <cstddef>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/TrackedObject.h"
#include "quarnel/vision/Velocity1DKalmanFilter.h"

namespace quarnel::vision {

class Look;

namespace objects {
struct GeometryMatch;
struct Ground;
class Moment;
struct Placement;
}  // namespace objects

/// An object that `ObjectTracker` follows by the blobs and corners on it.
///
/// `initialize` restores the default settings, so change them afterwards. The region keeps its
/// size, and the motion vector is in pixels a frame. The track confidence is 1, and 0 while the
/// object is lost.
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
        Point<double> ground;       ///< Where the ground now is on which it was learnt.
        double groundVariance = 0;  ///< Of a distance from there along one axis.
        bool isProven = false;      ///< It has left that ground with the object.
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
    /// The total weight of the points that must agree on a position. Until it is set, it follows
    /// the region's area, up to 3, and binds only points that have moved with the object.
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

    /// Of what may be the lost object, as offsets from where that is expected.
    struct Sighting {
        unsigned int count = 0;  ///< In how many frames, one after the other.
        Point<double> first;
        Point<double> last;
    };

    /// Where it was some frames ago, on the ground of the first frame.
    struct Step {
        unsigned int age = 0;
        Point<double> place;
    };

    /// Of what looks like the object where that would be if it had gone on as before.
    struct Glimpse {
        Point<double> position;
        Point<double> way;  ///< How the object went then in a frame, on the ground of the first.
    };

    /// Of the object some frames ago.
    struct Memory {
        unsigned int age = 0;  ///< In frames.
        // On the ground of the first frame, as `groundPath` takes them.
        Point<double> place;
        double angle = 0;
        double scale = 1;
        std::vector<double> view;
    };

    /// Where it was some frames ago, on the ground of the first frame, and what was around it.
    struct Past {
        unsigned int age = 0;
        Point<double> place;
        bool isSeen = false;  ///< Rather than lost.
        std::shared_ptr<const objects::Moment> moment;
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
    // `ground` takes offsets from the last position to where the ground there is in `frame`.

    void predict(const objects::Ground& ground);
    /// Chooses among the points' candidates.
    StatusEnum determineNewPosition(const objects::Placement& ground, const Image& frame,
                                    const std::shared_ptr<const Image>& colours);
    /// Gives the position's uncertainty.
    double findGeometryMatch(const objects::Placement& ground, const Image& frame,
                             const std::shared_ptr<const Image>& colours);
    std::optional<objects::GeometryMatch> matchPoints(const std::vector<PointStruct*>& points,
                                                      const objects::Placement& ground,
                                                      const Image& frame) const;
    std::optional<objects::Placement> placeByProven(const std::vector<PointStruct*>& points,
                                                    const Image& frame) const;
    std::optional<objects::Placement> placeByUnproven(const std::vector<PointStruct*>& points,
                                                      const objects::Placement& still,
                                                      const Image& frame) const;
    /// Whether an object that has stood so far is still there, and something else at `placement`.
    bool isPasser(const objects::Placement& placement, const Image& frame) const;
    objects::GeometryMatch findAgreement(const std::vector<PointStruct*>& points) const;
    bool isEnough(const objects::GeometryMatch& match) const;
    std::optional<objects::Placement> findLook(const std::vector<PointStruct*>& points,
                                               const Image& frame) const;
    double minimumScore(bool reacquiring) const;
    void rememberView(const Image& frame);
    /// Up to 1: of the region to what is `remembered` of it.
    double likenessAt(const objects::Placement& placement, const Image& frame,
                      const std::vector<double>& remembered) const;
    void adoptPairs(const objects::GeometryMatch& match);
    void agePoints();
    void recordDisplacement(const Point<double>& displacement);
    void updatePosition(const Point<double>& measured, double sigma);
    void adjustPosition(const Point<double>& position);
    /// Whether it has kept to its place on the ground of late.
    bool stands() const;
    /// Whether it is seen to move over the ground.
    bool isMoving() const;
    /// Starts a lost object on the way that it went over the ground.
    void startCoasting(const Point<double>& position);
    /// Takes places on the ground of the first frame to where they are now.
    objects::Placement groundPath() const;
    Point<double> filteredPosition() const;
    /// Where it is if it goes on as it went over the ground; not far from the frame.
    Point<double> expectedPosition() const;

    // ---- Recognising it by its look on the whole. `colours` is the frame as `YUV420`. ----

    void rememberLook(const std::shared_ptr<const Image>& colours);
    /// Confirms, corrects or rejects where its points put it, or finds it where they do not.
    std::optional<objects::Placement> recognise(const std::optional<objects::GeometryMatch>& match,
                                                const objects::Placement& ground,
                                                const Image& frame,
                                                const std::shared_ptr<const Image>& colours);
    static bool isSure(const objects::GeometryMatch& match);
    bool isFoundAgain(const objects::Placement& byPoints, const Image& frame) const;
    double shorterSide() const;
    bool isMotionKnown() const;
    double searchReach() const;
    double neededConfidence(const Point<double>& astray) const;
    /// Whether nothing hides it there, by the share of it that is `seen` and the view of its
    /// region.
    bool isWhole(double seen, const objects::Placement& placement, const Image& frame) const;
    /// Something else may look like a lost object, but hardly goes on as that went.
    bool isCertain(const Point<double>& astray);

    // ---- Coming back from what has slid over it and taken the region along ----

    void lookBehind(const Image& frame);
    /// Whether it, or what hides it, may be there, rather than only the ground.
    bool mayBeAt(const Point<double>& position) const;
    /// Where it would be if it had not left its way all at once.
    std::optional<Point<double>> leftWay(const Image& frame) const;
    void loseAt(const Point<double>& position, const Point<double>& ownMotion);
    /// How it went then in a frame, on the ground of the first one.
    Point<double> speedAt(std::size_t memory) const;
    /// Where it would be now if it had gone on like that.
    Point<double> placeSince(std::size_t memory) const;
    std::optional<Glimpse> findBehind(const Image& frame) const;
    /// Whether what was seen since the first glimpse has moved as the object did, if that shows
    /// yet.
    std::optional<bool> goesItsWay(const Glimpse& glimpse) const;
    void comeBackTo(const Point<double>& position);
    /// Gives it the pose and the view that it had then.
    void recall(const Memory& memory);

    // ---- Telling it from those that cross its way ----

    /// Loses the object if someone else has taken its region along.
    void heedPassers(const std::shared_ptr<const Image>& colours);
    /// Whether it has not always gone by `motion`, which is in a frame on the ground of the first.
    bool hasTurned(const Point<double>& motion) const;
    /// Notes where others of `objects` are seen, since it is not there itself.
    void heedOthers(const std::vector<TexturedObject*>& objects);
    /// Whether one of those is at `position`.
    bool isOthers(const Point<double>& position) const;
    /// Loses the object if `other` has taken its region along.
    void partFrom(const TexturedObject& other);
    /// Which past was the last that shows the two apart. Nothing if they are too unlike in size to
    /// be mistaken, or always were together, since one may be a part of the other.
    std::optional<std::size_t> lastApartFrom(const TexturedObject& other) const;
    /// Where the ground is now on which it was seen so many frames ago.
    std::optional<Point<double>> placeBefore(unsigned int age) const;
    /// Where it would be now if it had gone on as it did until that past.
    Point<double> wayOnSince(std::size_t parting) const;
    /// Whether what is at `position` was elsewhere while the object was seen.
    bool isSomeoneElse(const Point<double>& position, const Image& colours) const;
    /// If what is at `place` now was: which past was the last that shows the two apart. Places are
    /// on the ground of the first frame.
    std::optional<std::size_t> findParting(const objects::Moment& now, const Point<double>& place,
                                           const std::optional<Point<double>>& motion) const;
    std::vector<const objects::Moment*> moments() const;
    /// Something else was in its region since so many frames.
    void disownPast(unsigned int age);
    void loseSince(std::size_t parting, const objects::Moment& now);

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
    int _frames = 1;  ///< Since the object was last looked at.
    // Where the ground of the first frame is now. The filters leave that out.
    Point<double> _groundPath;
    double _groundTurn = 0;
    double _groundGrowth = 1;
    Point<double> _groundMotion;    ///< In the last frame.
    Point<double> _ownMotion;       ///< Relative to the ground, in a frame, averaged over the last.
    double _turn = 0;               ///< In the last frame, in radians.
    double _angle = 0;              ///< By which it has turned since it was first seen.
    std::vector<double> _view;      ///< Of the region, from when it last moved.
    Point<double> _viewGround;      ///< Where the ground now is on which that was taken.
    std::vector<double> _meanView;  ///< On the ground that it crossed.
    int _viewCount = 0;
    double _usualLikeness = 0;  ///< Of a view to the mean.
    double _scale = 1;          ///< By which it has grown since.

    std::shared_ptr<Look> _look;  ///< Copies of the object share it until one goes on.
    double _lookTrust = 0.5;      ///< How often it has agreed with the points.
    Sighting _sighting;
    std::deque<Memory> _memories;  ///< The latest first.
    unsigned int _glimpses = 0;    ///< The frames in a row that have shown it off the region.
    Step _firstGlimpse;
    Point<double> _takenThen;  ///< Where its region was then, on the ground of the first frame.
    std::deque<Step> _way;     ///< The latest first.
    std::deque<Past> _past;    ///< The latest first.
    std::vector<Point<double>> _others;  ///< Where other objects are seen.
    double _positionUncertainty = 0;

    /// As a share of the region's area.
    double _averageContourArea = AVERAGE_CONTOUR_AREA;
};

}  // namespace quarnel::vision
