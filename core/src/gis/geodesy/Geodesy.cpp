// The state of a Geodesy, and its conversions between vertical datums.

#include "quarnel/gis/Geodesy.h"
#include "core/src/gis/geodesy/GeoidGrid.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::gis {
namespace {

// A coordinate without an altitude counts as lying at zero in whatever datum it is given in.
double altitudeOrZero(const GeoCoordinate& coordinate) {
    return coordinate.isAltitudeSet() ? coordinate.getAltitude() : 0;
}

}  // namespace

Geodesy::Geodesy() = default;

// A copy shares nothing with its source: the geoid and the terrain model are both cloned, under
// the source's lock so that neither changes meanwhile.
Geodesy::Geodesy(const Geodesy& other) {
    const std::lock_guard lock(other._mutex);
    if (other._geoid) _geoid = other._geoid->clone();
    if (const DigitalElevationModel* model = other._model) _clonedModel.reset(model->clone());
    _hasGeoid = _geoid != nullptr;
    // Points at this object's own clone, which it owns. A model passed to `initialize` or
    // `setDigitalElevationModel` is merely pointed to and must outlive its use.
    _model = _clonedModel.get();
}

Geodesy::~Geodesy() = default;

int Geodesy::initialize(const std::string& dataFolder, DigitalElevationModel* model,
                        GeoidGridUsageEnum usage) {
    const std::lock_guard lock(_mutex);
    // Set before the folder is looked at, so the model takes effect even when the folder is empty
    // or missing. In those cases a geoid loaded earlier stays in use.
    _model = model;
    if (dataFolder.empty()) return getStatus();

    if (FileUtilities::directoryExists(dataFolder)) {
        // Replaces the earlier geoid even when loading fails, which leaves none.
        _geoid = GeoidGrid::load(dataFolder, usage == FULL_GRID);
        _hasGeoid = _geoid != nullptr;
    } else {
        Logger::log("Geodesy", "initialize",
                    "Geotrans Data folder " + dataFolder + " doesn't exist.");
    }
    return getStatus();
}

// Afterwards the three datums coincide, since there is neither a geoid nor a terrain to tell them
// apart.
void Geodesy::reset() {
    const std::lock_guard lock(_mutex);
    _model = nullptr;
    _hasGeoid = false;
    _geoid.reset();
}

void Geodesy::setDigitalElevationModel(DigitalElevationModel* model) {
    const std::lock_guard lock(_mutex);
    _model = model;
}

// The height conversions end up here. It takes the lock itself, so callers must not already hold
// it. Without a geoid, GEOID and ELLIPSOID count as equal; without terrain, AGL and GEOID do.
// False means that the geoid conversion failed; a gap in the terrain is not reported.
bool Geodesy::shiftHeight(double& height, double latitude, double longitude, VerticalDatumEnum from,
                          VerticalDatumEnum to) const {
    if (from == to) return true;
    const std::lock_guard lock(_mutex);
    if (DigitalElevationModel* terrain = _model) {
        if (from == AGL) height += terrain->getElevation(latitude, longitude, true);
        // Going from ELLIPSOID to AGL, the terrain comes off before the geoid. With 500 m, terrain
        // at 120 m and the geoid at -30 m, this gives 380, and the geoid step makes it 410. The
        // order is free because both steps are plain shifts.
        if (to == AGL) height -= terrain->getElevation(latitude, longitude, true);
    }
    if (_geoid && from == ELLIPSOID) {
        return _geoid->convertToGeoidHeight(height, latitude, longitude);
    }
    if (_geoid && to == ELLIPSOID) {
        return _geoid->convertToEllipsoidHeight(height, latitude, longitude);
    }
    return true;
}

bool Geodesy::lift(GeoCoordinate& coordinate, VerticalDatumEnum datum) const {
    // With nothing to shift by, the coordinate is left alone, so an unset altitude stays unset.
    // Past this line it becomes a set one, counted from zero.
    if (!usingGeoid() && !(datum == AGL && usingDEM())) return true;
    double height = altitudeOrZero(coordinate);
    const bool exact =
        shiftHeight(height, coordinate.getLatitude(), coordinate.getLongitude(), datum, ELLIPSOID);
    coordinate.setAltitude(height);
    return exact;
}

GeoCoordinate Geodesy::lifted(GeoCoordinate coordinate, VerticalDatumEnum datum) const {
    // The result is dropped on purpose of the signature: a caller that must know whether the shift
    // worked has to use `lift`.
    lift(coordinate, datum);
    return coordinate;
}

GeoCoordinate Geodesy::lowered(GeoCoordinate coordinate, VerticalDatumEnum datum) const {
    // An unset altitude stays unset here instead of turning into a height of zero.
    if (coordinate.isAltitudeSet()) coordinate.setAltitude(getHeight(coordinate, ELLIPSOID, datum));
    return coordinate;
}

bool Geodesy::getGeoidHeightFromEllipsoidHeight(double& height, double latitude, double longitude,
                                                double ellipsoidHeight) const {
    height = ellipsoidHeight;
    return shiftHeight(height, latitude, longitude, ELLIPSOID, GEOID);
}

bool Geodesy::getEllipsoidHeightFromGeoidHeight(double& height, double latitude, double longitude,
                                                double geoidHeight) const {
    height = geoidHeight;
    return shiftHeight(height, latitude, longitude, GEOID, ELLIPSOID);
}

double Geodesy::getEllipsoidHeight(const GeoCoordinate& coordinate, VerticalDatumEnum datum) const {
    return getHeight(coordinate, datum, ELLIPSOID);
}

double Geodesy::getHeightFromEllipsoidHeight(double latitude, double longitude, double height,
                                             VerticalDatumEnum datum) const {
    shiftHeight(height, latitude, longitude, ELLIPSOID, datum);
    return height;
}

GeoCoordinate Geodesy::convertToEllipsoidHeight(const GeoCoordinate& coordinate,
                                                VerticalDatumEnum datum) const {
    // A coordinate already on the ellipsoid is returned as it is, even without an altitude. The
    // other branch always sets one.
    return datum == ELLIPSOID ? coordinate : convertHeight(coordinate, datum, ELLIPSOID);
}

double Geodesy::getAGLFromGeoidHeight(double latitude, double longitude, double height) const {
    shiftHeight(height, latitude, longitude, GEOID, AGL);
    return height;
}

double Geodesy::getGeoidHeightFromAGL(double latitude, double longitude, double height) const {
    shiftHeight(height, latitude, longitude, AGL, GEOID);
    return height;
}

double Geodesy::getAGLFromNED(const GeoCoordinate& origin, const Point<double>& ned,
                              VerticalDatumEnum datum) const {
    // The terrain is looked up beneath the point itself, not beneath the origin.
    return getHeight(convertNEDtoGeodetic(origin, ned, datum), datum, AGL);
}

double Geodesy::getHeight(const GeoCoordinate& coordinate, VerticalDatumEnum from,
                          VerticalDatumEnum to) const {
    double height = altitudeOrZero(coordinate);
    // A failed geoid conversion is not passed on. Callers that need to know should use a
    // `convertHeight` that returns bool.
    shiftHeight(height, coordinate.getLatitude(), coordinate.getLongitude(), from, to);
    return height;
}

GeoCoordinate Geodesy::convertHeight(const GeoCoordinate& coordinate, VerticalDatumEnum from,
                                     VerticalDatumEnum to) const {
    GeoCoordinate converted = coordinate;
    converted.setAltitude(getHeight(coordinate, from, to));
    return converted;
}

bool Geodesy::convertHeight(GeoCoordinate& coordinate, VerticalDatumEnum from,
                            VerticalDatumEnum to) const {
    return convertHeight(coordinate, to, coordinate, from);
}

// Writes the altitude of `output` and nothing else, and only on success. The height is worked out
// before the write, so `output` and `input` may be the same object, as in the overload above.
bool Geodesy::convertHeight(GeoCoordinate& output, VerticalDatumEnum outputDatum,
                            const GeoCoordinate& input, VerticalDatumEnum inputDatum) const {
    double height = altitudeOrZero(input);
    if (!shiftHeight(height, input.getLatitude(), input.getLongitude(), inputDatum, outputDatum)) {
        return false;
    }
    output.setAltitude(height);
    return true;
}

bool Geodesy::convertHeight(double& height, double latitude, double longitude, double altitude,
                            VerticalDatumEnum from, VerticalDatumEnum to) const {
    GeoCoordinate coordinate;
    // Stops at the first step that fails, so `height` is not reached when the position is refused
    // or the shift fails.
    return coordinate.set(latitude, longitude, altitude) && convertHeight(coordinate, from, to) &&
           coordinate.getAltitude(height);
}

}  // namespace quarnel::gis
