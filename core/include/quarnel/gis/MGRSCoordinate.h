#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::gis {

/// A Military Grid Reference System reference such as "18SUJ2347806483", split into its parts.
/// Only the syntax is checked here: `Geodesy` finds out whether the square exists.
class QUARNEL_API MGRSCoordinate {
public:
    /// From `PRECISION_100KM` on, the value is the number of digits of the easting.
    enum PrecisionEnum {
        NO_PRECISION = -1,  ///< A grid zone alone.
        PRECISION_100KM = 0,
        PRECISION_10KM = 1,
        PRECISION_1KM = 2,
        PRECISION_100M = 3,
        PRECISION_10M = 4,
        PRECISION_1M = 5,
    };

    MGRSCoordinate() = default;
    MGRSCoordinate(const std::string& text) { set(text); }

    /// Blanks around the text are dropped. After a failure the text and the parts before the
    /// fault stay set.
    bool set(const std::string& text);
    void clear() { *this = MGRSCoordinate(); }

    /// These return false unless all that they would write is set.
    bool getGridZone(std::string& gridZone) const;
    bool getSquareId(std::string& squareId) const;
    bool getEasting(unsigned int& easting) const;
    bool getNorthing(unsigned int& northing) const;
    bool get(std::string& gridZone, std::string& squareId, unsigned int& easting,
             unsigned int& northing, PrecisionEnum& precision) const;

    const std::string& get() const { return _text; }
    const std::string& getGridZone() const { return _gridZone; }
    const std::string& getSquareId() const { return _squareId; }
    /// Metres within the 100 km square.
    unsigned int getEasting() const { return _easting; }
    unsigned int getNorthing() const { return _northing; }
    PrecisionEnum getPrecision() const { return _precision; }

    bool isZoneSet() const { return !_gridZone.empty(); }
    bool isSquareIdSet() const { return !_squareId.empty(); }
    bool isEastingSet() const { return _precision > PRECISION_100KM; }
    bool isNorthingSet() const { return isEastingSet(); }

private:
    std::string _gridZone;
    std::string _squareId;
    unsigned int _easting = 0;
    unsigned int _northing = 0;
    PrecisionEnum _precision = NO_PRECISION;
    std::string _text;
};

}  // namespace quarnel::gis
