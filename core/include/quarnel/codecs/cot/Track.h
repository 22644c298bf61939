#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "track": how the object moves. Writing needs the course and the speed.
class QUARNEL_API Track : public TypedElement<Detail> {
public:
    Track();

    /// In [0, 360).
    bool getCourse(double& value) const { return _values.get("course", value); }
    bool setCourse(double value) { return _values.set("course", value); }

    /// Metres a second, at least 0.
    bool getSpeed(double& value) const { return _values.get("speed", value); }
    bool setSpeed(double value) { return _values.set("speed", value); }

    /// In [-90, 90].
    bool getSlope(double& value) const { return _values.get("slope", value); }
    bool setSlope(double value) { return _values.set("slope", value); }

    /// The error of the course.
    bool getECourse(double& value) const { return _values.get("eCourse", value); }
    bool setECourse(double value) { return _values.set("eCourse", value); }

    /// The error of the speed.
    bool getESpeed(double& value) const { return _values.get("eSpeed", value); }
    bool setESpeed(double value) { return _values.set("eSpeed", value); }

    /// The error of the slope.
    bool getESlope(double& value) const { return _values.get("eSlope", value); }
    bool setESlope(double value) { return _values.set("eSlope", value); }

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }
};

}  // namespace quarnel::codecs::cot
