#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"

namespace quarnel::vision {

/// Something that a tracker follows from frame to frame. All coordinates are in pixels.
class QUARNEL_API TrackedObject {
public:
    virtual ~TrackedObject();

    /// The region is the box around the outline. False, with nothing changed, for fewer than three
    /// vertices or a box without extent.
    virtual bool initialize(const std::vector<Point<double>>& vertices, unsigned int id);
    virtual bool initialize(const Rectangle& region, unsigned int id);
    virtual bool isInitialized() const { return _initialized; }
    /// Keeps the identifier.
    virtual void reset();

    virtual unsigned int getID() const { return _id; }
    virtual void setID(unsigned int id) { _id = id; }
    /// Of the centre.
    virtual Point<double> getPosition() { return _position; }
    virtual Rectangle getRegion() { return _region; }
    /// The outline as it was given to `initialize`, or else the region's corner pixels.
    virtual std::vector<Point<double>> getVertices();
    virtual Point<double> getMotionVector() { return _motionVector; }
    /// From 0 to 1.
    virtual double getTrackConfidence() const { return _trackConfidence; }

protected:
    /// Moves the centre, and the region with it.
    void moveTo(const Point<double>& position);

    bool _initialized = false;
    unsigned int _id = 0;
    Point<double> _position;
    Point<double> _motionVector;
    Rectangle _region;
    std::vector<Point<double>> _vertices;
    double _trackConfidence = 1;
};

}  // namespace quarnel::vision
