/*
 * Gives named access to the 28 fixed-width text fields of one aircraft record. Every public getter
 * and setter forwards to a single FieldSet, using a private FieldEnum id that is also the row
 * number in the FIELDS table. The table supplies the rule that a setter applies; format and parse
 * then run the whole set through a writer or reader in that same order. Values stay as text
 * throughout, so callers do their own conversion to numbers, dates or coordinates.
 */
#pragma once

#include <string>

#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// Aircraft information (STDI-0002). It is valid once every field has been set.
class QUARNEL_API ACFTB : public TypedExtension {
public:
    static const std::string IDENTIFIER;
    // The sum of the field widths alone. The 24 lengths below add up to 168; location (25),
    // elevation (6), spacing (7) and spacing unit (1) are each used by two fields, which adds 39
    // and gives 207. Changing a width means changing this total too.
    static constexpr unsigned int RECORD_LENGTH = 207;

    static constexpr unsigned int AC_MSN_ID_LENGTH = 20;
    static constexpr unsigned int AC_TAIL_NO_LENGTH = 10;
    static constexpr unsigned int AC_TO_LENGTH = 12;
    static constexpr unsigned int SENSOR_ID_TYPE_LENGTH = 4;
    static constexpr unsigned int SENSOR_ID_LENGTH = 6;
    static constexpr unsigned int SCENE_SOURCE_LENGTH = 1;
    static constexpr unsigned int SCNUM_LENGTH = 6;
    static constexpr unsigned int PDATE_LENGTH = 8;
    static constexpr unsigned int IMHOSTNO_LENGTH = 6;
    static constexpr unsigned int IMREQID_LENGTH = 5;
    static constexpr unsigned int MPLAN_LENGTH = 3;
    // Shared by the entry and the exit location, so both change width together.
    static constexpr unsigned int LOC_LENGTH = 25;
    static constexpr unsigned int LOC_ACCY_LENGTH = 6;
    // Shared by the entry and the exit elevation.
    static constexpr unsigned int ELV_LENGTH = 6;
    static constexpr unsigned int ELV_UNIT_LENGTH = 1;
    static constexpr unsigned int TMAP_LENGTH = 7;
    // Shared by row and column spacing, as the unit length below is by their two units.
    static constexpr unsigned int SPACING_LENGTH = 7;
    static constexpr unsigned int SPACING_UNITS_LENGTH = 1;
    static constexpr unsigned int FOCAL_LENGTH_LENGTH = 6;
    static constexpr unsigned int SENSERIAL_LENGTH = 6;
    static constexpr unsigned int ABSWVER_LENGTH = 7;
    static constexpr unsigned int CAL_DATE_LENGTH = 8;
    static constexpr unsigned int PATCH_TOT_LENGTH = 4;
    static constexpr unsigned int MTI_TOT_LENGTH = 3;

    // Has to be defined where the FIELDS array is complete, since FieldSet takes the number of
    // rows from the array's type and the declaration below leaves it open.
    ACFTB();
    using TaggedRecordExtension::operator=;

    // getBytes returns all that the field holds, including any padding and anything after a zero
    // byte, unlike getText. Callers that compare values must allow for that. The other getters
    // here work alike.
    std::string getAircraftMissionID() const { return _fields.getBytes(AIRCRAFT_MISSION_ID); }
    // False means that the field's rule in FIELDS refused the text. Test the result, as nothing
    // else here signals a refusal. The other setters follow the same pattern.
    bool setAircraftMissionID(const std::string& text) {
        return _fields.set(AIRCRAFT_MISSION_ID, text);
    }
    std::string getAircraftTailNumber() const { return _fields.getBytes(AIRCRAFT_TAIL_NUMBER); }
    bool setAircraftTailNumber(const std::string& text) {
        return _fields.set(AIRCRAFT_TAIL_NUMBER, text);
    }
    std::string getAircraftTakeOff() const { return _fields.getBytes(AIRCRAFT_TAKE_OFF); }
    bool setAircraftTakeOff(const std::string& text) {
        return _fields.set(AIRCRAFT_TAKE_OFF, text);
    }
    std::string getSensorIDType() const { return _fields.getBytes(SENSOR_ID_TYPE); }
    bool setSensorIDType(const std::string& text) { return _fields.set(SENSOR_ID_TYPE, text); }
    std::string getSensorID() const { return _fields.getBytes(SENSOR_ID); }
    bool setSensorID(const std::string& text) { return _fields.set(SENSOR_ID, text); }
    std::string getSceneSource() const { return _fields.getBytes(SCENE_SOURCE); }
    bool setSceneSource(const std::string& text) { return _fields.set(SCENE_SOURCE, text); }
    std::string getSceneNumber() const { return _fields.getBytes(SCENE_NUMBER); }
    bool setSceneNumber(const std::string& text) { return _fields.set(SCENE_NUMBER, text); }
    std::string getProcessingDate() const { return _fields.getBytes(PROCESSING_DATE); }
    bool setProcessingDate(const std::string& text) { return _fields.set(PROCESSING_DATE, text); }
    std::string getImmediateSceneHost() const { return _fields.getBytes(IMMEDIATE_SCENE_HOST); }
    bool setImmediateSceneHost(const std::string& text) {
        return _fields.set(IMMEDIATE_SCENE_HOST, text);
    }
    std::string getImmediateSceneRequestID() const {
        return _fields.getBytes(IMMEDIATE_SCENE_REQUEST_ID);
    }
    bool setImmediateSceneRequestID(const std::string& text) {
        return _fields.set(IMMEDIATE_SCENE_REQUEST_ID, text);
    }
    std::string getMissionPlanMode() const { return _fields.getBytes(MISSION_PLAN_MODE); }
    bool setMissionPlanMode(const std::string& text) {
        return _fields.set(MISSION_PLAN_MODE, text);
    }
    std::string getEntryLocation() const { return _fields.getBytes(ENTRY_LOCATION); }
    // Expects the finished text of the location, as no coordinate is converted here. BLOCKA, by
    // contrast, keeps its corners as GeoCoordinate objects.
    bool setEntryLocation(const std::string& text) { return _fields.set(ENTRY_LOCATION, text); }
    std::string getLocationAccuracy() const { return _fields.getBytes(LOCATION_ACCURACY); }
    bool setLocationAccuracy(const std::string& text) {
        return _fields.set(LOCATION_ACCURACY, text);
    }
    std::string getEntryElevation() const { return _fields.getBytes(ENTRY_ELEVATION); }
    bool setEntryElevation(const std::string& text) { return _fields.set(ENTRY_ELEVATION, text); }
    std::string getUnitOfElevation() const { return _fields.getBytes(UNIT_OF_ELEVATION); }
    // The one elevation unit in the record. The exit elevation has no unit field of its own,
    // whereas row and column spacing have one each.
    bool setUnitOfElevation(const std::string& text) {
        return _fields.set(UNIT_OF_ELEVATION, text);
    }
    std::string getExitLocation() const { return _fields.getBytes(EXIT_LOCATION); }
    bool setExitLocation(const std::string& text) { return _fields.set(EXIT_LOCATION, text); }
    std::string getExitElevation() const { return _fields.getBytes(EXIT_ELEVATION); }
    bool setExitElevation(const std::string& text) { return _fields.set(EXIT_ELEVATION, text); }
    std::string getTrueMapAngle() const { return _fields.getBytes(TRUE_MAP_ANGLE); }
    // Angles, spacings and the focal length are passed as text too, so the caller chooses the
    // digits and must fit them to the field's width.
    bool setTrueMapAngle(const std::string& text) { return _fields.set(TRUE_MAP_ANGLE, text); }
    std::string getRowSpacing() const { return _fields.getBytes(ROW_SPACING); }
    bool setRowSpacing(const std::string& text) { return _fields.set(ROW_SPACING, text); }
    std::string getUnitsOfRowSpacing() const { return _fields.getBytes(UNITS_OF_ROW_SPACING); }
    bool setUnitsOfRowSpacing(const std::string& text) {
        return _fields.set(UNITS_OF_ROW_SPACING, text);
    }
    std::string getColumnSpacing() const { return _fields.getBytes(COLUMN_SPACING); }
    bool setColumnSpacing(const std::string& text) { return _fields.set(COLUMN_SPACING, text); }
    std::string getUnitsOfColumnSpacing() const {
        return _fields.getBytes(UNITS_OF_COLUMN_SPACING);
    }
    bool setUnitsOfColumnSpacing(const std::string& text) {
        return _fields.set(UNITS_OF_COLUMN_SPACING, text);
    }
    std::string getSensorFocalLength() const { return _fields.getBytes(SENSOR_FOCAL_LENGTH); }
    bool setSensorFocalLength(const std::string& text) {
        return _fields.set(SENSOR_FOCAL_LENGTH, text);
    }
    std::string getSensorVendorSerialNumber() const {
        return _fields.getBytes(SENSOR_VENDOR_SERIAL_NUMBER);
    }
    bool setSensorVendorSerialNumber(const std::string& text) {
        return _fields.set(SENSOR_VENDOR_SERIAL_NUMBER, text);
    }
    std::string getAirborneSoftwareVersion() const {
        return _fields.getBytes(AIRBORNE_SOFTWARE_VERSION);
    }
    bool setAirborneSoftwareVersion(const std::string& text) {
        return _fields.set(AIRBORNE_SOFTWARE_VERSION, text);
    }
    std::string getCalibrationDate() const { return _fields.getBytes(CALIBRATION_DATE); }
    bool setCalibrationDate(const std::string& text) { return _fields.set(CALIBRATION_DATE, text); }
    std::string getPatchTotal() const { return _fields.getBytes(PATCH_TOTAL); }
    // Independent of the rest of the record: the total is stored as given and is not compared with
    // anything here.
    bool setPatchTotal(const std::string& text) { return _fields.set(PATCH_TOTAL, text); }
    std::string getMTITotal() const { return _fields.getBytes(MTI_TOTAL); }
    bool setMTITotal(const std::string& text) { return _fields.set(MTI_TOTAL, text); }

private:
    // Each value is an index into both FIELDS and the texts of the FieldSet, and also the field's
    // place in the record. Insert, remove or reorder entries here and in FIELDS together.
    // Otherwise an accessor would reach its neighbour's text. With the widths above,
    // ENTRY_LOCATION starts at byte 81, after eleven fields, and MTI_TOTAL fills the last bytes,
    // 204 to 206.
    enum FieldEnum : unsigned int {
        AIRCRAFT_MISSION_ID,
        AIRCRAFT_TAIL_NUMBER,
        AIRCRAFT_TAKE_OFF,
        SENSOR_ID_TYPE,
        SENSOR_ID,
        SCENE_SOURCE,
        SCENE_NUMBER,
        PROCESSING_DATE,
        IMMEDIATE_SCENE_HOST,
        IMMEDIATE_SCENE_REQUEST_ID,
        MISSION_PLAN_MODE,
        ENTRY_LOCATION,
        LOCATION_ACCURACY,
        ENTRY_ELEVATION,
        UNIT_OF_ELEVATION,
        EXIT_LOCATION,
        EXIT_ELEVATION,
        TRUE_MAP_ANGLE,
        ROW_SPACING,
        UNITS_OF_ROW_SPACING,
        COLUMN_SPACING,
        UNITS_OF_COLUMN_SPACING,
        SENSOR_FOCAL_LENGTH,
        SENSOR_VENDOR_SERIAL_NUMBER,
        AIRBORNE_SOFTWARE_VERSION,
        CALIBRATION_DATE,
        PATCH_TOTAL,
        MTI_TOTAL
    };
    // Static because FieldSet borrows the table by pointer: it has to outlive every ACFTB, and
    // copies of an object share it.
    static const FieldRow FIELDS[];

    // Writes ids 0 to 27 in order. One text of the wrong width fails `out`.
    void format(FieldWriter& out) const override { _fields.write(out); }
    // Reads in the order that format writes. A validator's refusal shows in the result, while
    // input that makes the rest unreadable fails `in` as well.
    bool parse(FieldReader& in) override { return _fields.read(in); }

    FieldSet _fields;
};

}  // namespace quarnel::nitf
