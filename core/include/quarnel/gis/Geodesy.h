#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/MGRSCoordinate.h"
#include "quarnel/gis/UTMCoordinate.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::gis {

class DigitalElevationModel;
class GeoidGrid;

/// WGS 84 geodesy in degrees and metres: between geodetic, Earth-centred (ECEF), local (ENU: east,
/// north, up; NED: north, east, down), UTM and MGRS coordinates, and between vertical datums.
///
/// The static operations take every altitude as a height above the ellipsoid. The others read and
/// return altitudes in the datum that they are given. A conversion that fails is logged and gives
/// (0, 0, 0) or a coordinate with nothing set. Safe to share between threads.
class QUARNEL_API Geodesy {
public:
    enum VerticalDatumEnum : int {
        ELLIPSOID = 0,
        GEOID = 1,  ///< EGM2008 mean sea level. Without a geoid grid, the same as `ELLIPSOID`.
        AGL = 2,    ///< Above the ground. Without an elevation model, the same as `GEOID`.
    };

    enum GeoidGridUsageEnum : int {
        AOI_GRID = 0,   ///< Keeps a window around the points asked for: suits work in one region.
        FULL_GRID = 1,  ///< Keeps all 150 MB.
    };

    /// The bits of a status.
    enum StatusEnum : int { VALID = 1, USING_GEOID = 2, USING_DEM = 4 };

    Geodesy();
    /// The copy has a geoid grid of its own, and owns a clone of the elevation model.
    Geodesy(const Geodesy& other);
    Geodesy& operator=(const Geodesy&) = delete;
    ~Geodesy();

    /// Loads the EGM2008 2.5-minute grid from `dataFolder`, unless that is empty, and borrows
    /// `model`, which may be null. Returns the status. Loading sets an environment variable for a
    /// moment, so no other thread of the host should be using the environment.
    int initialize(const std::string& dataFolder, DigitalElevationModel* model,
                   GeoidGridUsageEnum usage = AOI_GRID);
    /// Drops the geoid and the elevation model.
    void reset();
    void setDigitalElevationModel(DigitalElevationModel* model);
    DigitalElevationModel* getDigitalElevationModel() const { return _model; }

    int getStatus() const {
        return VALID | (usingGeoid() * USING_GEOID) | (usingDEM() * USING_DEM);
    }
    bool isInvalid() const { return getStatus() == 0; }
    bool usingGeoid() const { return _hasGeoid; }
    bool usingDEM() const { return _model != nullptr; }
    bool usingGeoidAndDEM() const { return usingGeoid() && usingDEM(); }

    // Lengths

    /// The radius of curvature in the prime vertical.
    static double getNormal(double latitude);
    static double getLatitudeDegreeLength(double latitude);
    static double getLongitudeDegreeLength(double latitude);
    static double getEquatorToPoleMeridianLength();
    static double getEquatorialCircumference();
    /// From the equator; negative in the south.
    static double getMeridianArcLength(double latitude);

    /// Distances are straight lines through space, not paths on the surface.
    static double getEllipsoidDistance(const GeoCoordinate& a, const GeoCoordinate& b);
    double getDistance(const GeoCoordinate& a, const GeoCoordinate& b,
                       VerticalDatumEnum datum) const;
    double getDistance(double latitude1, double longitude1, double altitude1, double latitude2,
                       double longitude2, double altitude2, VerticalDatumEnum datum) const;

    /// The surface point at `fraction` of the angle along the great ellipse. Ends that are equal
    /// or opposite span no arc, and give `from`.
    static GeoCoordinate getEllipsoidArcPoint(const GeoCoordinate& from, const GeoCoordinate& to,
                                              double fraction);
    /// Appends `count` evenly spaced points between the ends, or none if they span no arc.
    static void getEllipsoidArcPoints(std::vector<GeoCoordinate>& points, const GeoCoordinate& from,
                                      const GeoCoordinate& to, int count);

    // Heights. An altitude that is not set counts as 0. Where the geoid cannot be looked up, the
    // operations that return `bool` fail and the others leave it out.

    /// On failure `height` is the height given.
    bool getGeoidHeightFromEllipsoidHeight(double& height, double latitude, double longitude,
                                           double ellipsoidHeight) const;
    bool getEllipsoidHeightFromGeoidHeight(double& height, double latitude, double longitude,
                                           double geoidHeight) const;
    double getEllipsoidHeight(const GeoCoordinate& coordinate, VerticalDatumEnum datum) const;
    double getHeightFromEllipsoidHeight(double latitude, double longitude, double ellipsoidHeight,
                                        VerticalDatumEnum datum) const;
    GeoCoordinate convertToEllipsoidHeight(const GeoCoordinate& coordinate,
                                           VerticalDatumEnum datum) const;
    double getAGLFromGeoidHeight(double latitude, double longitude, double geoidHeight) const;
    double getGeoidHeightFromAGL(double latitude, double longitude, double agl) const;
    double getAGLFromNED(const GeoCoordinate& origin, const quarnel::Point<double>& ned,
                         VerticalDatumEnum datum) const;
    double getHeight(const GeoCoordinate& coordinate, VerticalDatumEnum from,
                     VerticalDatumEnum to) const;

    /// A constant coordinate is copied, and any other converted in place.
    [[nodiscard]] GeoCoordinate convertHeight(const GeoCoordinate& coordinate,
                                              VerticalDatumEnum from, VerticalDatumEnum to) const;
    bool convertHeight(GeoCoordinate& coordinate, VerticalDatumEnum from,
                       VerticalDatumEnum to) const;
    /// Sets only the altitude of `output`.
    bool convertHeight(GeoCoordinate& output, VerticalDatumEnum outputDatum,
                       const GeoCoordinate& input, VerticalDatumEnum inputDatum) const;
    bool convertHeight(double& height, double latitude, double longitude, double altitude,
                       VerticalDatumEnum from, VerticalDatumEnum to) const;

    // Points, with heights above the ellipsoid

    static quarnel::Point<double> convertEllipsoidGeodeticToECEF(const GeoCoordinate& point);
    static GeoCoordinate convertECEFtoEllipsoidGeodetic(const quarnel::Point<double>& ecef);
    static quarnel::Point<double> convertEllipsoidGeodeticToENU(const GeoCoordinate& origin,
                                                                const GeoCoordinate& point);
    static GeoCoordinate convertENUtoEllipsoidGeodetic(const GeoCoordinate& origin,
                                                       const quarnel::Point<double>& enu);
    static quarnel::Point<double> convertEllipsoidGeodeticToNED(const GeoCoordinate& origin,
                                                                const GeoCoordinate& point);
    static GeoCoordinate convertNEDtoEllipsoidGeodetic(const GeoCoordinate& origin,
                                                       const quarnel::Point<double>& ned);
    static quarnel::Point<double> convertECEFtoEllipsoidENU(const GeoCoordinate& origin,
                                                            const quarnel::Point<double>& ecef);
    static quarnel::Point<double> convertEllipsoidENUtoECEF(const GeoCoordinate& origin,
                                                            const quarnel::Point<double>& enu);
    static quarnel::Point<double> convertECEFtoEllipsoidNED(const GeoCoordinate& origin,
                                                            const quarnel::Point<double>& ecef);
    static quarnel::Point<double> convertEllipsoidNEDtoECEF(const GeoCoordinate& origin,
                                                            const quarnel::Point<double>& ned);
    static quarnel::Point<double> convertENUtoNED(const quarnel::Point<double>& enu);
    static quarnel::Point<double> convertNEDtoENU(const quarnel::Point<double>& ned);

    // Points, with heights in a datum

    quarnel::Point<double> convertGeodeticToECEF(const GeoCoordinate& point,
                                                 VerticalDatumEnum datum) const;
    GeoCoordinate convertECEFtoGeodetic(const quarnel::Point<double>& ecef,
                                        VerticalDatumEnum datum) const;
    quarnel::Point<double> convertGeodeticToENU(const GeoCoordinate& origin,
                                                const GeoCoordinate& point,
                                                VerticalDatumEnum datum) const;
    GeoCoordinate convertENUtoGeodetic(const GeoCoordinate& origin,
                                       const quarnel::Point<double>& enu,
                                       VerticalDatumEnum datum) const;
    quarnel::Point<double> convertGeodeticToNED(const GeoCoordinate& origin,
                                                const GeoCoordinate& point,
                                                VerticalDatumEnum datum) const;
    GeoCoordinate convertNEDtoGeodetic(const GeoCoordinate& origin,
                                       const quarnel::Point<double>& ned,
                                       VerticalDatumEnum datum) const;
    quarnel::Point<double> convertECEFtoENU(const GeoCoordinate& origin,
                                            const quarnel::Point<double>& ecef,
                                            VerticalDatumEnum datum) const;
    quarnel::Point<double> convertENUtoECEF(const GeoCoordinate& origin,
                                            const quarnel::Point<double>& enu,
                                            VerticalDatumEnum datum) const;
    quarnel::Point<double> convertECEFtoNED(const GeoCoordinate& origin,
                                            const quarnel::Point<double>& ecef,
                                            VerticalDatumEnum datum) const;
    quarnel::Point<double> convertNEDtoECEF(const GeoCoordinate& origin,
                                            const quarnel::Point<double>& ned,
                                            VerticalDatumEnum datum) const;

    // Grids. Altitudes play no part, and MGRS references are made to the metre.

    static UTMCoordinate convertGeodeticToUTM(const GeoCoordinate& point);
    static GeoCoordinate convertUTMtoGeodetic(const UTMCoordinate& utm);
    static MGRSCoordinate convertGeodeticToMGRS(const GeoCoordinate& point);
    static GeoCoordinate convertMGRStoGeodetic(const MGRSCoordinate& mgrs);
    static MGRSCoordinate convertUTMtoMGRS(const UTMCoordinate& utm);
    static UTMCoordinate convertMGRStoUTM(const MGRSCoordinate& mgrs);

    // 4 x 4 transforms of homogeneous column vectors. A failure leaves the matrix as it was.

    static bool getTransformEllipsoidENUtoECEF(Matrix<double>& transform,
                                               const GeoCoordinate& origin);
    static bool getTransformECEFtoEllipsoidENU(Matrix<double>& transform,
                                               const GeoCoordinate& origin);
    static bool getTransformEllipsoidNEDtoECEF(Matrix<double>& transform,
                                               const GeoCoordinate& origin);
    static bool getTransformECEFtoEllipsoidNED(Matrix<double>& transform,
                                               const GeoCoordinate& origin);
    bool getTransformENUtoECEF(Matrix<double>& transform, const GeoCoordinate& origin,
                               VerticalDatumEnum datum) const;
    bool getTransformECEFtoENU(Matrix<double>& transform, const GeoCoordinate& origin,
                               VerticalDatumEnum datum) const;
    bool getTransformNEDtoECEF(Matrix<double>& transform, const GeoCoordinate& origin,
                               VerticalDatumEnum datum) const;
    bool getTransformECEFtoNED(Matrix<double>& transform, const GeoCoordinate& origin,
                               VerticalDatumEnum datum) const;

private:
    /// Moves `height` from one datum to another. False if the geoid had to be left out.
    bool shiftHeight(double& height, double latitude, double longitude, VerticalDatumEnum from,
                     VerticalDatumEnum to) const;
    /// Turns an altitude in `datum` into the one that the static operations need.
    bool lift(GeoCoordinate& coordinate, VerticalDatumEnum datum) const;
    GeoCoordinate lifted(GeoCoordinate coordinate, VerticalDatumEnum datum) const;
    /// Turns a result of the static operations into `datum`.
    GeoCoordinate lowered(GeoCoordinate coordinate, VerticalDatumEnum datum) const;

    mutable std::mutex _mutex;  ///< Held while the geoid or the model is used or replaced.
    std::unique_ptr<GeoidGrid> _geoid;
    std::atomic<bool> _hasGeoid = false;
    std::atomic<DigitalElevationModel*> _model = nullptr;
    std::unique_ptr<DigitalElevationModel> _clonedModel;
};

}  // namespace quarnel::gis
