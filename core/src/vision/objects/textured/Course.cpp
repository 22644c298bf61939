// How a textured object is told from what slowly covers it: that has other colours, and does not go
// on as the object went.

#include <algorithm>

#include "core/src/vision/objects/rigid/Look.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "core/src/vision/objects/textured/View.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// See `Look::strangenessAt`.
constexpr double kStrange = 0.12;
/// How far an object of other colours may be off its course, in shares of its shorter side.
constexpr double kLeeway = 0.35;
/// How fast its course follows, in each frame.
constexpr double kCourseRenewal = 0.06;
/// The same for its colours: slowly, or a cover would teach its own.
constexpr double kColourRenewal = 0.02;
/// The same while they are strange, for then the light or the ground may have changed.
constexpr double kStrangeRenewal = 0.005;

}  // namespace

bool TexturedObject::isStranger(const Placement& placement) {
    const Look::Pose pose{placement.centre, -placement.angle - _angle, placement.scale * _scale};
    const bool isKnown = _course.frames >= kFewestViews;
    const bool isStrange =
        isKnown && (isTracked() ? _look->strangenessAt(pose) > kStrange : _look->isAvoided(pose));
    const Vector expected =
        isTracked() ? _groundPath + _course.place + _course.motion * _frames : filteredPosition();
    if (isStrange && (placement.centre - expected).getLength() > kLeeway * shorterSide()) {
        if (isTracked()) _look->avoid(pose);
        return true;
    }
    const double newness = 1.0 / (_course.frames + 1);
    _look->learnColours(pose, isStrange ? kStrangeRenewal : std::max(kColourRenewal, newness));
    followCourse(isStrange ? expected : placement.centre);
    return false;
}

void TexturedObject::followCourse(const Vector& position) {
    const Vector place = position - _groundPath;
    if (isTracked() && _course.frames > 0) {  // The jump to where it was found again is no motion.
        const Vector motion = (place - _course.place) * (1.0 / _frames);
        _course.motion = _course.motion +
                         (motion - _course.motion) * std::max(kCourseRenewal, 1.0 / _course.frames);
    }
    _course.place = place;
    ++_course.frames;
}

void TexturedObject::startCoasting() {
    const bool isKnown = _course.frames >= kFewestViews;
    const Vector motion = isKnown ? _course.motion : stands() ? Vector() : Vector(_ownMotion);
    const Vector place =
        isKnown ? _course.place + motion * _frames : expectedPosition() - _groundPath;
    _xFilter.initialize(place.getX(), motion.getX(), 0, kInitialVelocityVariance);
    _yFilter.initialize(place.getY(), motion.getY(), 0, kInitialVelocityVariance);
}

}  // namespace quarnel::vision
