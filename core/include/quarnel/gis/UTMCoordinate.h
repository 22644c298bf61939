#pragma once

#include "quarnel/Export.h"

namespace quarnel::gis {

/// A Universal Transverse Mercator position, each part of which may be unknown.
///
/// A setter that refuses its value changes nothing. The getters with out-parameters return false
/// unless all that they would write is set; the plain ones return the stored values.
class QUARNEL_API UTMCoordinate {
public:
    UTMCoordinate() = default;
    UTMCoordinate(long zone, char hemisphere, double easting, double northing) {
        set(zone, hemisphere, easting, northing);
    }

    /// 1 to 60.
    bool setZone(long zone);
    /// 'N' or 'S'.
    bool setHemisphere(char hemisphere);
    /// 100,000 to 900,000 metres.
    bool setEasting(double easting);
    /// 0 to 10,000,000 metres.
    bool setNorthing(double northing);
    /// True when all four are valid. A refused part ends up unset.
    bool set(long zone, char hemisphere, double easting, double northing);
    /// Marks every part as unknown. The stored values stay.
    void clear() { _zoneSet = _hemisphereSet = _eastingSet = _northingSet = false; }

    bool getZone(long& zone) const;
    bool getHemisphere(char& hemisphere) const;
    bool getEasting(double& easting) const;
    bool getNorthing(double& northing) const;
    bool get(long& zone, char& hemisphere, double& easting, double& northing) const;

    long getZone() const { return _zone; }
    char getHemisphere() const { return _hemisphere; }
    double getEasting() const { return _easting; }
    double getNorthing() const { return _northing; }

    bool isZoneSet() const { return _zoneSet; }
    bool isHemisphereSet() const { return _hemisphereSet; }
    bool isEastingSet() const { return _eastingSet; }
    bool isNorthingSet() const { return _northingSet; }

private:
    bool isComplete() const { return _zoneSet && _hemisphereSet && _eastingSet && _northingSet; }

    bool _zoneSet = false;
    bool _hemisphereSet = false;
    bool _eastingSet = false;
    bool _northingSet = false;
    long _zone = 32;
    char _hemisphere = 'N';
    double _easting = 0;
    double _northing = 0;
};

}  // namespace quarnel::gis
