/*
 * Gives typed access to the attributes of one XML element, all kept in the inherited `_values`.
 * Getters leave their argument untouched and return false while an attribute is unset; a refused
 * value changes nothing.
 */
#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "ellipse" within a shape. Writing needs both axes and the angle.
class QUARNEL_API Ellipse : public TypedElement<ShapeModel> {
public:
    Ellipse();

    /// Metres, at least 0.
    bool getMajor(double& value) const { return _values.get("major", value); }
    bool setMajor(double value) { return _values.set("major", value); }

    /// Metres, at least 0.
    bool getMinor(double& value) const { return _values.get("minor", value); }
    bool setMinor(double value) { return _values.set("minor", value); }

    bool getAngle(double& value) const { return _values.get("angle", value); }
    bool setAngle(double value) { return _values.set("angle", value); }

    bool getLevel(int& value) const { return _values.get("level", value); }
    bool setLevel(int value) { return _values.set("level", value); }

    // Held as unsigned int, whereas the level is an int: `_values.get` finds a value only under
    // exactly the type it was stored with.
    bool getExtrude(unsigned int& value) const { return _values.get("extrude", value); }
    bool setExtrude(unsigned int value) { return _values.set("extrude", value); }
};

}  // namespace quarnel::codecs::cot
