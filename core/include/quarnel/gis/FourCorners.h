#pragma once

#include <array>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::gis {

/// The ground footprint of a frame: where its centre, its corners and any other pixel fall on the
/// Earth. Lengths are in metres, and angles in degrees unless an operation says otherwise.
///
/// A ray that misses the ground leaves its position invalid without failing `update`, so check
/// `isValid` or `areAllPositionsValid`. For one thread at a time.
class QUARNEL_API FourCorners {
public:
    /// What `update` works from. Each mode falls back to the one before it. Where the elevation
    /// model has no terrain, or there is none, the ground is at sea level for `CAMERA_POSE`, and
    /// level with the image centre, if that has an altitude, for `FRAME_CENTER`.
    enum ModeEnum : int {
        CAMERA_POSE = 0,
        FRAME_CENTER = 1,      ///< Points the camera at the metadata's image centre.
        METADATA_CORNERS = 2,  ///< Takes the metadata's centre and corners as they are.
    };
    enum PositionEnum : int {
        CENTER = 0,
        UPPER_LEFT = 1,
        UPPER_RIGHT = 2,
        LOWER_RIGHT = 3,
        LOWER_LEFT = 4,
    };
    enum EdgeEnum : int { TOP = 0, BOTTOM = 1, LEFT = 2, RIGHT = 3 };

    static constexpr unsigned int MAXIMUM_ITERATIONS = 100;
    static constexpr double MAXIMUM_SLANT_RANGE = 50'000;
    static constexpr double MAXIMUM_SLANT_STEP = 10'000;
    static constexpr double MAX_LINEAR_SEARCH_SLANT_RANGE = 20'000;
    static constexpr double MIN_LINEAR_SEARCH_SLANT_STEP = 100;
    static constexpr double MAX_LINEAR_SEARCH_SLOPE_GRADIENT = 2;
    static constexpr double SLANT_INTERSECT_BRACKET = 10;
    static constexpr double INTERSECT_AGL_PRECISION = 0.1;
    static constexpr double SHALLOW_ANGLE_SIN_THRESHOLD = 0.5;
    static constexpr double MAX_SLOPE_GRADIENT = 10;
    static constexpr double MAX_ELEVATION = 8900;
    static constexpr double MIN_AGL_RATIO = 0.5;
    static constexpr double MIN_AGL_RELATIVE_CHANGE = 0.1;
    /// A measured aspect ratio within this factor of the given one yields to it.
    static constexpr double ASPECT_RATIO_PRECISION = 0.98;

    /// Borrows `geodesy`, as copies of this object do. With null the ground is the ellipsoid.
    bool initialize(const Geodesy* geodesy);
    bool isInitialized() const { return _initialized; }
    /// Empties the footprint. The mode, the settings and the geodesy stay.
    void reset();

    const Geodesy* getGeodesy() const { return _geodesy; }
    bool usingDigitalElevationModel() const { return _geodesy && _geodesy->usingDEM(); }
    bool usingGeoid() const { return _geodesy && _geodesy->usingGeoid(); }
    /// The datum of the positions' altitudes.
    Geodesy::VerticalDatumEnum getVerticalDatum() const { return _datum; }
    ModeEnum getMode() const { return _mode; }
    void setMode(ModeEnum mode) { _mode = mode; }

    // Computing

    /// False before `initialize`, for an incomplete pose, or for a camera that is not above the
    /// ground. The positions then keep what they held.
    bool update(const CameraMetadata& metadata);
    bool update(const GeoCoordinate& cameraLocation, double platformHeading, double platformPitch,
                double platformRoll, double relativeAzimuth, double relativeElevation,
                double relativeRoll, double horizontalFOV, double verticalFOV,
                Geodesy::VerticalDatumEnum sensorDatum);
    /// All angles are in radians here, and a positive `relativeElevation` looks down.
    bool update(double latitude, double longitude, double altitude, double platformHeading,
                double platformPitch, double platformRoll, double relativeAzimuth,
                double relativeElevation, double relativeRoll, double horizontalFOV,
                double verticalFOV, Geodesy::VerticalDatumEnum sensorDatum);

    /// Does not touch the footprint.
    bool calculateLookdownAngleFromFrameCenter(double& lookdownAngle, double& slantRange,
                                               const GeoCoordinate& cameraLocation,
                                               const GeoCoordinate& frameCenter,
                                               Geodesy::VerticalDatumEnum sensorDatum,
                                               Geodesy::VerticalDatumEnum frameCenterDatum) const;

    // Reading. A position is reported only while it is valid.

    bool isValid(PositionEnum position) const;
    bool isValid(EdgeEnum edge) const;
    bool areAllPositionsValid() const;
    bool getLocation(GeoCoordinate& location, PositionEnum position) const;
    bool getLatitude(double& radians, PositionEnum position) const;
    bool getLongitude(double& radians, PositionEnum position) const;
    bool getAltitude(double& altitude, PositionEnum position) const;
    /// This and the look-down angle are also false when the camera's location is not known.
    bool getSlantRange(double& range, PositionEnum position) const;
    /// Below the horizontal.
    bool getLookdownAngle(double& angle, PositionEnum position) const;
    /// An edge with an invalid end gives 0 and false.
    bool getEdgeLength(double& length, EdgeEnum edge) const;
    bool getDistance(double& distance, PositionEnum a, PositionEnum b) const;
    /// Writes the valid positions into `metadata`, with altitudes in its datum for them, and leaves
    /// its other fields alone.
    bool get(CameraMetadata& metadata) const;

    /// The ground seen at a point of the image, whose top-left corner is (0, 0), under the latest
    /// pose.
    bool imageToGround(GeoCoordinate& ground, const Size& imageSize,
                       const quarnel::Point<double>& pixel) const;
    /// The same for the centre of a pixel.
    bool imageToGround(GeoCoordinate& ground, const Size& imageSize,
                       const quarnel::Point<int>& pixel) const;

    /// Both are false unless all positions are valid. A point on an edge is inside.
    bool isConvex(bool& clockwise) const;
    bool contains(const GeoCoordinate& point) const;
    /// The same for the first four of `corners`, in the plane of longitude and latitude. Corners
    /// more than 180 degrees apart lie across the antimeridian.
    static bool isConvex(bool& clockwise, const std::vector<GeoCoordinate>& corners);
    static bool contains(const std::vector<GeoCoordinate>& corners, const GeoCoordinate& point);

    // Repairing. An aspect ratio is width over height; exactly 1 means that it is not known.

    static double getVerticalFoV(double horizontalFOV, double aspectRatio);
    static double getHorizontalFoV(double verticalFOV, double aspectRatio);
    /// Completes the fields of view from the aspect ratio or from the ground points. With
    /// `useTerrain`, a centre without altitude is put on the terrain, and the corners at its
    /// height.
    bool repairFoVs(CameraMetadata& metadata, double aspectRatio, bool useTerrain) const;
    /// `repairFoVs`, and then missing camera angles from two or more ground points.
    bool repairMetadata(CameraMetadata& metadata, double aspectRatio, bool useTerrain) const;
    /// The fields of view that bring the shallowest corner of the latest pose to the given angle.
    bool calculateFieldOfViewContraction(double& horizontalFOV, double& verticalFOV,
                                         double minimumLookdownAngle) const;

    // Settings of the search along a ray. A value out of range selects the default above.

    int getMaximumIterations() const { return _settings.iterations; }
    void setMaximumIterations(int count);
    /// Ground beyond this is not found.
    double getMaximumSlantRange() const { return _settings.slantRange; }
    void setMaximumSlantRange(double metres);
    /// The longest step towards the ground.
    double getMaximumSlantStep() const { return _settings.slantStep; }
    void setMaximumSlantStep(double metres);
    /// How far a shallow ray is marched; over terrain, every ray is, up to the maximum slant range.
    double getMaximumLinearSearchSlantRange() const { return _settings.linearRange; }
    void setMaximumLinearSearchSlantRange(double metres);
    /// The shortest step of that march; over terrain, it is the bracket below.
    double getMinimumLinearSearchSlantStep() const { return _settings.linearStep; }
    void setMinimumLinearSearchSlantStep(double metres);
    /// The steepest slope that the march allows for; over terrain, at least 3.
    double getMaximumLinearSearchSlopeGradient() const { return _settings.linearSlope; }
    void setMaximumLinearSearchSlopeGradient(double gradient);
    /// A crossing of the ground within a step this short is interpolated.
    double getSlantIntersectBracket() const { return _settings.bracket; }
    void setSlantIntersectBracket(double metres);
    /// A point this close to the ground is on it.
    double getIntersectAGLPrecision() const { return _settings.precision; }
    void setIntersectAGLPrecision(double metres);
    /// A ray whose lookdown angle has a smaller sine is shallow.
    double getShallowAngleSinThreshold() const { return _settings.shallowSine; }
    void setShallowAngleSinThreshold(double sine);
    /// A steeper change of height is taken for a gap in the terrain, and ends the search.
    double getMaximumSlopeGradient() const { return _settings.slope; }
    void setMaximumSlopeGradient(double gradient);
    /// The highest terrain to expect.
    double getMaximumElevation() const { return _settings.elevation; }
    void setMaximumElevation(double metres);
    /// A step that leaves more than this share of the height makes the search change its method.
    double getMinimumAGLRatio() const { return _settings.aglRatio; }
    void setMinimumAGLRatio(double ratio);
    /// A step that changes the height by less than this share is no guide to the next.
    double getMinimumAGLRelativeChange() const { return _settings.aglChange; }
    void setMinimumAGLRelativeChange(double ratio);

private:
    class RaySearch;

    struct Settings {
        int iterations = MAXIMUM_ITERATIONS;
        double slantRange = MAXIMUM_SLANT_RANGE;
        double slantStep = MAXIMUM_SLANT_STEP;
        double linearRange = MAX_LINEAR_SEARCH_SLANT_RANGE;
        double linearStep = MIN_LINEAR_SEARCH_SLANT_STEP;
        double linearSlope = MAX_LINEAR_SEARCH_SLOPE_GRADIENT;
        double bracket = SLANT_INTERSECT_BRACKET;
        double precision = INTERSECT_AGL_PRECISION;
        double shallowSine = SHALLOW_ANGLE_SIN_THRESHOLD;
        double slope = MAX_SLOPE_GRADIENT;
        double elevation = MAX_ELEVATION;
        double aglRatio = MIN_AGL_RATIO;
        double aglChange = MIN_AGL_RELATIVE_CHANGE;
    };

    struct PositionStruct {
        bool valid = false;
        GeoCoordinate location;
        double slantRange = 0;
        double lookdownAngle = 0;

        /// False for a corner of the metadata when they do not say where the camera was.
        bool isSeen() const { return slantRange > 0; }
    };

    struct EdgeStruct {
        bool valid = false;
        double length = 0;
    };

    /// The camera of the latest pose.
    struct Camera {
        GeoCoordinate origin;
        GeoCoordinate ellipsoidOrigin;
        double heightAboveGround = 0;
        double groundOffset = 0;  ///< Of the ground's altitudes above those that the rays find.
        double horizonSine = 0;   ///< Of the angle by which the horizon is below the horizontal.
        Matrix<double> rotation;
        double horizontalTangent = 0;  ///< Of half the field of view.
        double verticalTangent = 0;

        bool isKnown() const;
        /// The unit NED vector through a point of the image, whose edges are at -1 and 1.
        quarnel::Point<double> ray(double right, double down) const;
    };

    bool updateFromPose(const CameraMetadata& metadata);
    bool updateFromFrameCenter(const CameraMetadata& metadata);
    void updateFromCorners(const CameraMetadata& metadata);
    bool setOrigin(const CameraMetadata& metadata);
    void groundFrameCenter(GeoCoordinate& center, const CameraMetadata& metadata);
    bool aimAtFrameCenter(CameraMetadata metadata);
    bool setCamera(const CameraMetadata& metadata);
    void castCorners();
    void measureEdges();
    PositionStruct cast(double right, double down) const;
    GeoCoordinate lifted(GeoCoordinate ground) const;
    std::vector<GeoCoordinate> getCorners() const;

    ModeEnum _mode = CAMERA_POSE;
    Settings _settings;
    bool _initialized = false;
    const Geodesy* _geodesy = nullptr;
    Geodesy::VerticalDatumEnum _datum = Geodesy::GEOID;
    Camera _camera;
    std::array<PositionStruct, 5> _positions;
    std::array<EdgeStruct, 4> _edges;
};

}  // namespace quarnel::gis
