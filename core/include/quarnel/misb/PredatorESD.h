/*
 * Turns a stream of text records into typed values that are looked up by their two-letter codes.
 * `update` takes in bytes, `scan` picks out the last complete record, and `parse` and
 * `parseTimestamp` work on its text; the inline getters then read the resulting map under the
 * mutex. Parts of a record and earlier dates are remembered between calls, so one object should be
 * fed a single stream, in order.
 */
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <type_traits>
#include <variant>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Timestamp.h"

namespace quarnel::misb {

/// Reads the exploitation support data of Predator video: text records in which each field is a
/// two-letter code and a value. Angles are in degrees. A getter is false unless the last record had
/// its field, in range. Safe to share between threads.
class QUARNEL_API PredatorESD {
public:
    // Kept in the field map as an unsigned int and cast back by `get`, so the positions matter: a
    // stored 2 reads as NO_COORDINATE_SYSTEM.
    enum CoordinateSystemEnum {
        GEODETIC_WGS84,
        GEOCENTRIC_WGS84,
        NO_COORDINATE_SYSTEM,
        UNKNOWN_COORDINATE_SYSTEM
    };
    // Also stored by position, from 0 for CLASSIFICATION_U to 6 for CLASSIFICATION_UNKNOWN.
    enum SecurityClassificationEnum {
        CLASSIFICATION_U,
        CLASSIFICATION_O,
        CLASSIFICATION_R,
        CLASSIFICATION_C,
        CLASSIFICATION_S,
        CLASSIFICATION_T,
        CLASSIFICATION_UNKNOWN
    };
    // Counts from 0, so SAR_POINT_1 is 0 and SAR_POINT_4 is 3.
    enum SARPointEnum : unsigned int { SAR_POINT_1, SAR_POINT_2, SAR_POINT_3, SAR_POINT_4 };
    // The digits in each name equal its value, and 8 is left for the unknown name.
    enum SensorFieldOfViewNameEnum {
        FIELD_OF_VIEW_NAME_00,
        FIELD_OF_VIEW_NAME_01,
        FIELD_OF_VIEW_NAME_02,
        FIELD_OF_VIEW_NAME_03,
        FIELD_OF_VIEW_NAME_04,
        FIELD_OF_VIEW_NAME_05,
        FIELD_OF_VIEW_NAME_06,
        FIELD_OF_VIEW_NAME_07,
        FIELD_OF_VIEW_NAME_UNKNOWN
    };

    /// Consumes `data` and replaces all fields by those of the last record that it completes; an
    /// unfinished record waits for the next call. False when no field results, and for more than
    /// 4096 bytes, which are not consumed.
    bool update(Buffer& data);
    /// Keeps an unfinished record.
    void clear();
    bool copy(PredatorESD& target) const;

    bool getTargetLatitude(double& value) const { return get("Ta", value); }
    bool getTargetLongitude(double& value) const { return get("To", value); }
    /// Feet.
    bool getTargetWidth(double& value) const { return get("Tw", value); }

    /// Nautical miles.
    bool getSlantRange(double& value) const { return get("Sr", value); }

    bool getSensorAzimuth(double& value) const { return get("Sp", value); }
    bool getSensorElevation(double& value) const { return get("Se", value); }
    bool getFieldOfView(double& value) const { return get("Fv", value); }
    // Reads the same code as `getFieldOfView`, so within one record both give the same angle.
    bool getHorizontalFieldOfView(double& value) const { return get("Fv", value); }
    /// Feet.
    bool getSensorAltitude(double& value) const { return get("Sl", value); }

    bool getSensorLatitude(double& value) const { return get("Sa", value); }
    bool getSensorLongitude(double& value) const { return get("So", value); }
    bool getSensorName(std::string& value) const { return get("Sn", value); }
    bool getPlatformPitch(double& value) const { return get("Ip", value); }
    bool getPlatformRoll(double& value) const { return get("Ir", value); }
    bool getPlatformHeading(double& value) const { return get("Ih", value); }
    bool getImageCoordinateSystem(CoordinateSystemEnum& value) const { return get("Ic", value); }
    // The map holds a finished `Timestamp` under this one code, although `parseTimestamp` takes
    // separate codes for the date and the time.
    bool getCollectionTimestamp(Timestamp& value) const { return get("Cd", value); }
    bool getMissionNumber(std::string& value) const { return get("Mn", value); }
    bool getMissionStartTimestamp(Timestamp& value) const { return get("Md", value); }
    bool getSecurityClassification(SecurityClassificationEnum& value) const {
        return get("Cl", value);
    }
    bool getProjectIDCode(unsigned int& value) const { return get("Pc", value); }
    bool getESDICDVersion(unsigned int& value) const { return get("Iv", value); }
    bool getPlatformTailNumber(unsigned int& value) const { return get("Pt", value); }
    bool getTrueAirspeed(double& value) const { return get("As", value); }
    bool getIndicatedAirspeed(double& value) const { return get("Ai", value); }
    bool getVerticalFieldOfView(double& value) const { return get("Vv", value); }
    bool getSensorRelativeAzimuthAngle(double& value) const { return get("Az", value); }
    bool getSensorRelativeElevationAngle(double& value) const { return get("De", value); }
    bool getSensorRelativeRollAngle(double& value) const { return get("Ro", value); }
    bool getFrameCenterElevation(double& value) const { return get("Te", value); }
    bool getIcingDetected(unsigned int& value) const { return get("Id", value); }
    bool getWindDirection(double& value) const { return get("Wd", value); }
    bool getWindSpeed(double& value) const { return get("Ws", value); }
    bool getStaticPressure(double& value) const { return get("Ps", value); }
    bool getDensityAltitude(double& value) const { return get("Da", value); }
    bool getAirTemperature(double& value) const { return get("At", value); }
    bool getPlatformGroundSpeed(double& value) const { return get("Gv", value); }
    bool getGroundRange(double& value) const { return get("Gr", value); }
    bool getPlatformFuelRemaining(double& value) const { return get("Fr", value); }
    bool getPlatformCallSign(std::string& value) const { return get("Cs", value); }
    bool getLaserPRFCode(unsigned int& value) const { return get("Lc", value); }
    bool getSensorFieldOfViewName(SensorFieldOfViewNameEnum& value) const {
        return get("Vn", value);
    }
    bool getPlatformMagneticHeading(double& value) const { return get("Mh", value); }
    bool getSARLatitude(SARPointEnum point, double& value) const;
    bool getSARLongitude(SARPointEnum point, double& value) const;

private:
    using Value = std::variant<double, unsigned int, std::string, Timestamp>;

    // What `_mutex` guards. The fields belong to one record, while the other members carry over
    // what a later call needs.
    struct State {
        // The keys do not own their characters. They must point to text that outlives the map,
        // such as string literals, and not into the record being parsed.
        std::map<std::string_view, Value> fields;
        /// A record may send a time alone, which then follows the last one.
        std::map<std::string_view, Timestamp> lastDates;
        // Lets a record that is split over two buffers be completed by the second.
        std::string unfinishedRecord;
        // Optional, so that a waiting byte of value 0 differs from no byte at all.
        std::optional<unsigned char> unpairedControlByte;
    };

    // Looks up a field and copies it out. An enum is fetched as the unsigned int that stands for
    // it and then cast; other types are fetched as they are.
    template <class T>
    bool get(std::string_view code, T& value) const {
        using Stored = std::conditional_t<std::is_enum_v<T>, unsigned int, T>;
        // Held until the value is copied, so that another thread cannot replace the map or a
        // string in it during the read.
        const std::lock_guard lock(_mutex);
        const auto field = _state.fields.find(code);
        // Returns before the assignment, which leaves the caller's value as it was.
        if (field == _state.fields.end()) return false;
        // `std::get` throws `std::bad_variant_access` when the field holds another type. The
        // parser must therefore store each code in the type that its getter asks for: a double for
        // "Ta", an unsigned int for "Pc".
        value = static_cast<T>(std::get<Stored>(field->second));
        return true;
    }

    /// The last record that `data` completes; empty if none.
    std::string scan(Buffer& data);
    // Only borrows the record, so whatever has to outlast the call must be copied into the state.
    void parse(std::string_view record);
    // Works with the dates in `_state.lastDates`, so the result can depend on earlier records as
    // well as on this one.
    void parseTimestamp(std::string_view record, std::string_view dateCode,
                        std::string_view timeCode);

    // Mutable so that the const getters can lock it. A mutex cannot be copied, which also rules
    // out the implicit copy constructor and leaves `copy` for that purpose.
    mutable std::mutex _mutex;
    // Touch this only with `_mutex` held.
    State _state;
};

}  // namespace quarnel::misb
