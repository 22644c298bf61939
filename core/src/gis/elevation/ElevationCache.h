#pragma once

#include <optional>

#include "core/src/gis/elevation/ElevationGrid.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::gis {

/// The samples that a model keeps in memory. They grow by strips as look-ups pass their edges.
class ElevationCache {
public:
    bool isEmpty() const { return _grid.samples.empty(); }
    bool withinCache(double latitude, double longitude) const;
    /// For a point within the cache. Nothing where only the tile can tell.
    std::optional<double> lookUp(double latitude, double longitude, bool interpolated) const;

    bool load(DigitalElevationModel& model, double latitude, double longitude, double radius);
    /// `load` with the model's radius, which is halved while loads keep failing in one place, as
    /// they do near the end of the data.
    bool loadAutomatically(DigitalElevationModel& model, double latitude, double longitude);

private:
    enum class Side { West, East, North, South };

    bool cover(DigitalElevationModel& model, double latitude, double longitude, double radius);
    bool extend(DigitalElevationModel& model, Side side, const GeoBox& wanted);
    GeoBox getStrip(Side side, const GeoBox& wanted) const;

    ElevationGrid _grid;
    double _lastLatitude = 0;
    double _lastLongitude = 0;
    bool _lastLoadCovered = true;
    double _loadRadius = 0;
};

}  // namespace quarnel::gis
