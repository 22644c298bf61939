#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/TrackedObject.h"

namespace quarnel::vision {

namespace objects {
class Similarity;
}

class Look;
class Position2DKalmanFilter;

/// A small target that keeps its look, such as a vehicle from above, for `Rigid2DObjectTracker`.
///
/// The motion vector is in pixels for each unit of the tracker's time steps.
class QUARNEL_API Rigid2DObject : public TrackedObject {
public:
    Rigid2DObject();
    /// Copies all but the expected, best and rejected positions and the search region.
    Rigid2DObject(const Rigid2DObject& other);
    ~Rigid2DObject() override;

    using TrackedObject::initialize;
    /// The region lies in the frame that the tracker saw last, and wholly inside it.
    bool initialize(const Rectangle& region, unsigned int id) override;
    void reset() override;

    /// Moves the object by what the caller knows, such as the camera's motion.
    void correctPosition(const Point<double>& offset);

    /// For how many frames the position has been a prediction.
    unsigned int getSearchingCount() const { return _course.searchingCount; }

    // ---- The last frame. The track confidence is the product of the five scores; while the object
    // is lost, it stays below the tracker's threshold, whatever scores there. ----

    /// 0.5 to 1: the nearness to the prediction.
    double getPositionScore() const { return _scores.position; }
    /// 0.5 to 1: the agreement with the direction of travel.
    double getHeadingScore() const { return _scores.heading; }
    /// From 0 to 1: how much shows the object and not the ground, compared with the last frames.
    double getCorrelationScore() const { return _scores.correlation; }
    /// 0.75 if correlating backwards led elsewhere, otherwise 1.
    double getFBScore() const { return _scores.forwardBackward; }
    /// From 0 to 1: the likeness to the first frame, whichever way the object has turned.
    double getLKScore() const { return _scores.tracking; }

    Point<double> getExpectedPosition() const { return _expectedPosition; }
    Point<double> getExpectedVelocity() const { return _expectedVelocity; }
    /// The best candidate of the latest frame in which none was good enough.
    Point<double> getBestPosition() const { return _bestPosition; }
    /// The best candidate that led elsewhere backwards; (-1, -1) for none.
    Point<double> getFBRejectPosition() const { return _rejectedPosition; }
    /// Where the object was sought.
    Rectangle getROI() const { return _searchRegion; }

private:
    friend class Rigid2DObjectTracker;

    struct Scores {
        double position = 0;
        double heading = 0;
        double correlation = 1;
        double forwardBackward = 0;
        double tracking = 0;

        double product() const {
            return position * heading * correlation * forwardBackward * tracking;
        }
    };

    struct Course {
        unsigned int moveCount = 0;
        unsigned int searchingCount = 0;
        Point<double> lastMeasured;  ///< Carried along with the ground since.
        double elapsedTime = 0;      ///< Since that measurement.
        unsigned int stepCount = 0;  ///< Since the start.
        double usualStep = 0;        ///< The mean time between two frames.
        double standstill = 0;       ///< The time since, in which the same frame came again.
        Point<double> groundMotion;  ///< Since that measurement.
        Point<double> velocity;      ///< Relative to the ground.
        Point<double> correction;    ///< The sum of the offsets given since the last frame.
        bool hasRivals = false;      ///< Something else may have been it since it was lost.

        /// Whether it has been found since the start, and so has a velocity.
        bool wasMeasured() const { return moveCount > searchingCount; }
        bool isSpeedKnown() const { return moveCount > searchingCount + 2; }
    };

    /// What may be the object again, after it was lost.
    struct Sighting {
        unsigned int count = 0;  ///< In how many frames, one after the other.
        Point<double> first;     ///< Carried along with the ground since.
        Point<double> expected;  ///< In the latest frame.
        double elapsedTime = 0;  ///< Since the first.
    };

    /// Where the object is in `_templateImage`.
    struct Template {
        bool captured = false;
        Rectangle region;
        Point<double> anchor;
        Point<double> correction;  ///< The sum of the offsets given since.
    };

    /// If the caller has said how far the camera moved, only turns and grows with the ground.
    void moveWithGround(const objects::Similarity& motion);
    void shift(const Point<double>& offset);
    /// Lets time pass, and sets what is expected.
    void predict(double deltaT);
    /// `seen` is the share of it that was seen there; 0 where it is only expected.
    void movePosition(const Point<double>& position, double seen);
    void anchorTemplate();

    Scores _scores;
    Course _course;
    Sighting _sighting;
    const std::unique_ptr<Position2DKalmanFilter> _filter;
    Template _template;
    std::shared_ptr<const Image> _templateImage;
    std::unique_ptr<Look> _look;

    Point<double> _expectedPosition;
    Point<double> _expectedVelocity;
    Point<double> _bestPosition;
    Point<double> _rejectedPosition;
    Rectangle _searchRegion;
};

}  // namespace quarnel::vision
