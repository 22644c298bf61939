/*
 * Keeps an object's place, its motion filter and its template in step. Each frame `predict` comes
 * first, since it adds up the time that `movePosition` then divides by and that the filter's
 * update uses.
 */
#include "quarnel/vision/Rigid2DObject.h"

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Position2DKalmanFilter.h"

namespace quarnel::vision {

using objects::Vector;

Rigid2DObject::Rigid2DObject() : _filter(std::make_unique<Position2DKalmanFilter>()) {}

// The filter is cloned, so that the copies move independently; the feature tracker is rebuilt from
// the copied template image.
Rigid2DObject::Rigid2DObject(const Rigid2DObject& other)
    : TrackedObject(other),
      _scores(other._scores),
      _course(other._course),
      _filter(std::make_unique<Position2DKalmanFilter>(*other._filter)),
      _template(other._template) {
    if (_template.captured && other._templateImage.copy(_templateImage)) {
        initializeFeatureTracker(_templateImage);
    }
}

Rigid2DObject::~Rigid2DObject() = default;

bool Rigid2DObject::initialize(const Rectangle& region, unsigned int id) {
    TrackedObject::initialize(region, id);
    _course.lastMeasured = _position;
    _filter->initialize(_position);
    anchorTemplate();
    return true;
}

void Rigid2DObject::reset() {
    TrackedObject::reset();
    _scores.correlation = 1;
    _course = {};
    _template = {};
    _filter->reset();
    _featureTracker.reset();
}

// Shifts the last measured place too, so that the correction does not count as motion. The
// template's anchor stays, as its image still shows the old place; `correction` holds the
// difference.
void Rigid2DObject::correctPosition(const Vector& offset) {
    _position = _position + offset;
    _course.lastMeasured = _course.lastMeasured + offset;
    _template.correction = _template.correction + offset;
    _filter->setPosition(_filter->getPosition() + offset);
    const auto shifted = [](double start, double by) {
        return truncateTo<int>(start + objects::toPixel(by));
    };
    _region.setPoint(
        {shifted(_region.getX(), offset.getX()), shifted(_region.getY(), offset.getY())});
}

bool Rigid2DObject::initializeFeatureTracker(const Image& image) {
    return _featureTracker.initialize(image, /*maximumIterations=*/50, /*minimumDisplacement=*/0.1,
                                      /*maximumResidue=*/60, /*levels=*/1);
}

void Rigid2DObject::predict(double deltaT) {
    _course.elapsedTime += deltaT;
    _filter->setDeltaT(_course.elapsedTime);
    // The filter starts at rest, and would take several frames to learn the speed.
    const bool isMeasuredOnce = _course.moveCount == _course.searchingCount + 1;
    // Still true while the object is missed after its first measurement: two misses give 3 == 2 +
    // 1.
    if (isMeasuredOnce) _filter->setVelocity(_motionVector);
    _expectedPosition = _filter->predictedPosition();
    _expectedVelocity = _filter->getVelocity();
}

void Rigid2DObject::movePosition(const Vector& position, bool measured) {
    if (measured) {
        // Must precede the resets below: 12 pixels over 3 units of time, misses included, give a
        // speed of 4.
        _motionVector = (position - _course.lastMeasured) * (1 / _course.elapsedTime);
        _filter->update(position);
        _course.lastMeasured = position;
        _course.elapsedTime = 0;
        _course.searchingCount = 0;
    } else {
        // The filter, the last measured place and the elapsed time stay, so that the next
        // prediction spans the whole gap.
        ++_course.searchingCount;
    }
    ++_course.moveCount;
    moveTo(position);
}

// Region and anchor must belong to the frame that the template image shows, so the tracker copies
// that frame right after this call.
void Rigid2DObject::anchorTemplate() {
    _template.region = _region;
    _template.anchor = _position;
    _template.correction = {};
}

}  // namespace quarnel::vision
