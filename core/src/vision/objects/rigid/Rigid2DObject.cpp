#include "quarnel/vision/Rigid2DObject.h"

#include <cmath>

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/rigid/Position2DKalmanFilter.h"
#include "core/src/vision/objects/rigid/Similarity.h"

namespace quarnel::vision {

using objects::Similarity;
using objects::Vector;

Rigid2DObject::Rigid2DObject() : _filter(std::make_unique<Position2DKalmanFilter>()) {}

Rigid2DObject::Rigid2DObject(const Rigid2DObject& other)
    : TrackedObject(other),
      _scores(other._scores),
      _course(other._course),
      _sighting(other._sighting),
      _filter(std::make_unique<Position2DKalmanFilter>(*other._filter)),
      _template(other._template),
      _templateImage(other._templateImage),
      _look(other._look ? std::make_unique<Look>(*other._look) : nullptr) {}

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
    _sighting = {};
    _template = {};
    _filter->reset();
    _look.reset();
}

void Rigid2DObject::correctPosition(const Vector& offset) {
    _course.correction = _course.correction + offset;
    shift(offset);
}

void Rigid2DObject::moveWithGround(const Similarity& motion) {
    if (_course.correction == Vector()) {
        const Vector offset = motion(_position) - _position;
        shift(offset);
        _course.groundMotion = _course.groundMotion + offset;
    }
    _course.correction = {};
    const Similarity turn = motion.taking(_position, _position);
    for (Vector* place : {&_course.lastMeasured, &_sighting.first, &_sighting.expected}) {
        *place = turn(*place);
    }
    _course.velocity = turn.turned(_course.velocity);
    _filter->setPosition(turn(_filter->getPosition()));
    _filter->setVelocity(turn.turned(_filter->getVelocity()));
}

void Rigid2DObject::shift(const Vector& offset) {
    _position = _position + offset;
    _course.lastMeasured = _course.lastMeasured + offset;
    _sighting.first = _sighting.first + offset;
    _sighting.expected = _sighting.expected + offset;
    _template.correction = _template.correction + offset;
    _filter->setPosition(_filter->getPosition() + offset);
    const auto shifted = [](double start, double by) {
        return truncateTo<int>(start + objects::toPixel(by));
    };
    _region.setPoint(
        {shifted(_region.getX(), offset.getX()), shifted(_region.getY(), offset.getY())});
}

void Rigid2DObject::predict(double deltaT) {
    _course.elapsedTime += deltaT;
    _sighting.elapsedTime += deltaT;
    ++_course.stepCount;
    _course.usualStep += (std::abs(deltaT) - _course.usualStep) / _course.stepCount;
    _filter->setDeltaT(_course.elapsedTime, _course.usualStep);
    // The filter starts at rest, and would take several frames to learn the speed.
    const bool isMeasuredOnce = _course.moveCount == _course.searchingCount + 1;
    if (isMeasuredOnce) _filter->setVelocity(_course.velocity);
    _expectedPosition = _filter->predictedPosition();
    _expectedVelocity = _filter->getVelocity();
    _sighting.expected = _sighting.expected + _expectedVelocity * deltaT;
}

void Rigid2DObject::movePosition(const Vector& position, double seen) {
    if (seen > 0) {
        _course.velocity = (position - _course.lastMeasured) * (1 / _course.elapsedTime);
        _motionVector = _course.velocity + _course.groundMotion * (1 / _course.elapsedTime);
        _course.groundMotion = {};
        _filter->update(position, 1 / (seen * seen));
        _course.lastMeasured = position;
        _course.elapsedTime = 0;
        _course.searchingCount = 0;
        _course.hasRivals = false;
    } else {
        ++_course.searchingCount;
    }
    ++_course.moveCount;
    moveTo(position);
}

void Rigid2DObject::anchorTemplate() {
    _template.region = _region;
    _template.anchor = _position;
    _template.correction = {};
}

}  // namespace quarnel::vision
