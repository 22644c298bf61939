/*
 * Holds the values at the ends of the metadata tree: plain stores whose setters keep what they are
 * given and whose getters hand back copies. None derives from `ElementBase`, so the
 * create-on-access setting is applied by the element that owns a leaf, not by the leaf itself. An
 * owner's `access` makes a missing leaf with its default constructor, so the initial values here
 * are what a caller first sees in a new document.
 */
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"

// The leaves of an image-metadata document.
namespace Metadata {

class QUARNEL_API IDate {
public:
    int getYear() const { return _year; }
    int getMonth() const { return _month; }
    int getDay() const { return _day; }
    // The three parts are set independently and not checked against each other, so a date may pass
    // through an impossible day while it is being changed.
    void setYear(int year) { _year = year; }
    void setMonth(int month) { _month = month; }
    void setDay(int day) { _day = day; }
    /// "2009-08-31". Until it is set, "0001-01-01": the schema allows no zeros.
    std::string toString() const;

private:
    int _year = 1;
    int _month = 1;
    int _day = 1;
};

class QUARNEL_API ITime {
public:
    int getHours() const { return _hours; }
    int getMinutes() const { return _minutes; }
    int getSeconds() const { return _seconds; }
    int getUtcOffsetHours() const { return _utcOffsetHours; }
    void setHours(int hours) { _hours = hours; }
    void setMinutes(int minutes) { _minutes = minutes; }
    void setSeconds(int seconds) { _seconds = seconds; }
    void setUtcOffsetHours(int hours) { _utcOffsetHours = hours; }
    /// "12:30:00Z" or "07:05:09-05:00".
    std::string toString() const;

private:
    int _hours = 0;
    int _minutes = 0;
    int _seconds = 0;
    // Whole hours, negative west of Greenwich. The other fields are local time: 07:05:09 with an
    // offset of -5 is 12:05:09 UTC.
    int _utcOffsetHours = 0;
};

/// In pixels.
class QUARNEL_API IImageDimensions {
public:
    int getWidth() const { return _width; }
    int getHeight() const { return _height; }
    void setWidth(int width) { _width = width; }
    void setHeight(int height) { _height = height; }

private:
    int _width = 0;
    int _height = 0;
};

class QUARNEL_API IFieldOfView {
public:
    double getWidthDegrees() const { return _width; }
    double getHeightDegrees() const { return _height; }
    void setWidthDegrees(double degrees) { _width = degrees; }
    void setHeightDegrees(double degrees) { _height = degrees; }

private:
    double _width = 0;
    double _height = 0;
};

/// What the parameters mean is up to the model that is named.
class QUARNEL_API ILensModel {
public:
    using Parameter = std::pair<std::string, double>;

    std::string getModelName() const { return _modelName; }
    void setModelName(const std::string& name) { _modelName = name; }
    int getNumberOfParameters() const { return static_cast<int>(_parameters.size()); }
    // A negative count empties the list instead of turning into a huge unsigned size. Growing
    // keeps the present entries and adds ones with an empty name and the value 0; shrinking drops
    // the last ones.
    void setNumberOfParameters(int count) { _parameters.resize(count > 0 ? count : 0); }
    /// Both throw `std::out_of_range` outside the list.
    Parameter getParameter(int index) const { return _parameters.at(index); }
    // Replaces an entry but never adds one, so the count has to be set first. After a count of 2,
    // the indices 0 and 1 work; -1 also throws, because it converts to a very large unsigned
    // index.
    void setParameter(int index, const std::string& name, double value) {
        _parameters.at(index) = {name, value};
    }

private:
    std::string _modelName;
    std::vector<Parameter> _parameters;
};

class QUARNEL_API ISlantRange {
public:
    double getMeters() const { return _meters; }
    void setMeters(double meters) { _meters = meters; }

private:
    double _meters = 0;
};

/// In pixels; the centre of the top-left pixel is (0.5, 0.5).
class QUARNEL_API IImageCoord {
public:
    double getX() const { return _x; }
    double getY() const { return _y; }
    void setX(double x) { _x = x; }
    void setY(double y) { _y = y; }
    void setCoordinates(double x, double y) {
        _x = x;
        _y = y;
    }

private:
    // The initial (0, 0) is the outer corner of the top-left pixel, not its centre. The centre of
    // the pixel in column 10, counted from 0, has x = 10.5.
    double _x = 0;
    double _y = 0;
};

/// WGS 84, in degrees and metres.
struct LatLonAlt {
    // Zeros are also a real place on the equator, so a location that was never set looks the same
    // as one set there.
    double latitude = 0;
    double longitude = 0;
    double altitude = 0;
};

class QUARNEL_API ILocation {
public:
    double getLatitude() const { return _coordinates.latitude; }
    double getLongitude() const { return _coordinates.longitude; }
    double getAltitude() const { return _coordinates.altitude; }
    LatLonAlt getCoordinates() const { return _coordinates; }
    void setLatitude(double latitude) { _coordinates.latitude = latitude; }
    void setLongitude(double longitude) { _coordinates.longitude = longitude; }
    void setAltitude(double altitude) { _coordinates.altitude = altitude; }
    void setCoordinates(const LatLonAlt& coordinates) { _coordinates = coordinates; }

private:
    LatLonAlt _coordinates;
};

/// a + b i + c j + d k.
struct Quaternion {
    // With a = 1 and the rest 0 this is the identity; four zeros would be no rotation at all.
    double a = 1;
    double b = 0;
    double c = 0;
    double d = 0;
};

/// The identity in the global frame, until it is set.
class QUARNEL_API IOrientation {
public:
    enum RefFrameEnum : int {
        LOCAL = 0,   ///< East, north and up at the sensor.
        GLOBAL = 1,  ///< Earth-centred and Earth-fixed.
    };

    Quaternion getQuaternion() const { return _quaternion; }
    int getRefFrame() const { return _refFrame; }
    // Stored as given, without scaling to unit length.
    void setQuaternion(const Quaternion& quaternion) { _quaternion = quaternion; }
    // Only relabels the frame: the quaternion is not converted, so a change of frame needs a new
    // quaternion too.
    void setRefFrame(int refFrame) { _refFrame = refFrame; }

private:
    Quaternion _quaternion;
    int _refFrame = GLOBAL;
};

}  // namespace Metadata
