#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/FeatureTracker.h"
#include "quarnel/vision/TrackedObject.h"

namespace quarnel::vision {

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

    // ---- The last frame. The track confidence is the product of the five scores. ----

    /// 0.5 to 1: the nearness to the prediction.
    double getPositionScore() const { return _scores.position; }
    /// 0.5 to 1: the agreement with the direction of travel.
    double getHeadingScore() const { return _scores.heading; }
    double getCorrelationScore() const { return _scores.correlation; }
    /// 0.75 if correlating backwards led elsewhere, otherwise 1.
    double getFBScore() const { return _scores.forwardBackward; }
    /// 0.5 to 1: falls with the residue of the refinement.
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
    };

    struct Course {
        unsigned int moveCount = 0;
        unsigned int searchingCount = 0;
        Point<double> lastMeasured;
        double elapsedTime = 0;  ///< Since that measurement.
    };

    /// Where the object is in `_templateImage`.
    struct Template {
        bool captured = false;
        Rectangle region;
        Point<double> anchor;
        Point<double> correction;  ///< The sum of the offsets given since.
    };

    bool initializeFeatureTracker(const Image& image);
    /// Lets time pass, and sets what is expected.
    void predict(double deltaT);
    void movePosition(const Point<double>& position, bool measured);
    void anchorTemplate();

    Scores _scores;
    Course _course;
    const std::unique_ptr<Position2DKalmanFilter> _filter;
    Template _template;
    Image _templateImage;
    FeatureTracker _featureTracker;  ///< Between frames its current image is the template image.

    Point<double> _expectedPosition;
    Point<double> _expectedVelocity;
    Point<double> _bestPosition;
    Point<double> _rejectedPosition;
    Rectangle _searchRegion;
};

}  // namespace quarnel::vision
