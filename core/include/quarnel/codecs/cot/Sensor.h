/*
 * Gives typed access to the pointing angles, fields of view, range and description of a sensor,
 * all kept in the value table of the base class. The accessors only pass values to and from that
 * table, and the range checks take place there. Callers must look at a setter's result, because a
 * refused value leaves the earlier one in place.
 */
#pragma once

#include "quarnel/codecs/cot/TypedElement.h"

namespace quarnel::codecs::cot {

/// "sensor": where a sensor points and what it sees. Writes nothing while no value is set.
class QUARNEL_API Sensor : public TypedElement<Detail> {
public:
    Sensor();

    /// In [0, 360).
    bool getAzimuth(double& value) const { return _values.get("azimuth", value); }
    // The upper end is open: 360 is refused, not wrapped, so a caller must pass 0 for it.
    bool setAzimuth(double value) { return _values.set("azimuth", value); }

    /// In [-90, 90].
    bool getElevation(double& value) const { return _values.get("elevation", value); }
    bool setElevation(double value) { return _values.set("elevation", value); }

    /// In (-180, 180].
    bool getRoll(double& value) const { return _values.get("roll", value); }
    // Here the lower end is the open one: 180 is taken and -180, the same attitude, is refused.
    bool setRoll(double value) { return _values.set("roll", value); }

    /// In [0, 360).
    bool getHorizontalFieldOfView(double& value) const { return _values.get("fov", value); }
    bool setHorizontalFieldOfView(double value) { return _values.set("fov", value); }

    /// In [0, 360).
    bool getVerticalFieldOfView(double& value) const { return _values.get("vfov", value); }
    bool setVerticalFieldOfView(double value) { return _values.set("vfov", value); }

    /// In [0, 360).
    bool getNorth(double& value) const { return _values.get("north", value); }
    bool setNorth(double value) { return _values.set("north", value); }

    /// Metres, at least 0.
    bool getRange(double& value) const { return _values.get("range", value); }
    bool setRange(double value) { return _values.set("range", value); }

    bool getType(std::string& value) const { return _values.get("type", value); }
    bool setType(const std::string& value) { return _values.set("type", value); }

    bool getModel(std::string& value) const { return _values.get("model", value); }
    bool setModel(const std::string& value) { return _values.set("model", value); }

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

private:
    // The table is the whole state of a sensor, so nothing else needs testing. A version alone
    // makes it non-empty.
    bool isEmpty() const override { return _values.isEmpty(); }
};

}  // namespace quarnel::codecs::cot
