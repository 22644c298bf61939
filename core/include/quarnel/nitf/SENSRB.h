/*
 * Keeps a sensor's description as texts and moves it into and out of a record. Each single field
 * lives in `_fields` under an enumerator of `FieldEnum`; its getter and setter only pass that
 * enumerator on, so nothing is checked at this level. The repeated groups live in two vectors,
 * whose sizes are their counts. `format` and `parse`, reached through the base class, go between
 * these members and the bytes. Before a record is written, the caller must have set the flags, the
 * fields of the modules that are on, and also the flags and counts of the modules that are not
 * supported.
 */
#pragma once

#include <string>
#include <vector>

#include "quarnel/nitf/SENSRBAdditionalParameter.h"
#include "quarnel/nitf/SENSRBPointSet.h"
#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// General electro-optical sensor parameters (STDI-0002). A module's fields are in the record while
/// its flag is "Y", and are kept when it is not.
///
/// Calibration, transform parameters, unit vectors, quaternions, velocity, and time-stamped,
/// pixel-referenced and uncertainty data are not supported. Their flags and counts must still be
/// set, and become "N" or zeros whatever is given; a record with any of them is refused. No record
/// longer than twice `RECORD_LENGTH` is written.
class QUARNEL_API SENSRB : public TypedExtension {
public:
    // A string object, not a constant expression: the initialiser of a static object in another
    // source file must not count on it being built already.
    static const std::string IDENTIFIER;
    static constexpr unsigned int MIN_RECORD_LENGTH = 90;
    // The limit on writing is therefore 2 * 883 = 1766 bytes. Keeping to the maximum counts below
    // does not ensure that a record stays within it: one parameter with 9999 values of a single
    // byte is already too long.
    static constexpr unsigned int RECORD_LENGTH = 883;
    // The highest index of a point set is thus 98.
    static constexpr unsigned int MAX_POINT_SET_COUNT = 99;
    static constexpr unsigned int MAX_ADDITIONAL_PARAMETER_COUNT = 999;
    static constexpr unsigned int MAX_ADDITIONAL_PARAMETER_SIZE = 999;
    static constexpr unsigned int MAX_ADDITIONAL_PARAMETER_VALUE_COUNT = 9999;

    // Widths are in bytes. By those from here to `GENERATION_TIME_LENGTH`, with the date counted
    // three times and the time twice, the general data take 204 bytes when their flag is "Y" and 1
    // byte, the flag alone, when it is not.
    static constexpr unsigned int GENERAL_DATA_LENGTH = 1;
    static constexpr unsigned int SENSOR_NAME_LENGTH = 25;
    static constexpr unsigned int SENSOR_URI_LENGTH = 32;
    static constexpr unsigned int PLATFORM_NAME_LENGTH = 25;
    static constexpr unsigned int PLATFORM_URI_LENGTH = 32;
    static constexpr unsigned int OPERATION_DOMAIN_LENGTH = 10;
    static constexpr unsigned int CONTENT_LEVEL_LENGTH = 1;
    static constexpr unsigned int GEODETIC_SYSTEM_LENGTH = 5;
    static constexpr unsigned int GEODETIC_TYPE_LENGTH = 1;
    // This width and the next two fit the codes that `Parser` admits for a datum, a length unit
    // and an angular unit: three letters as in MSL, two as in SI, three as in DEG.
    static constexpr unsigned int ELEVATION_DATUM_LENGTH = 3;
    static constexpr unsigned int LENGTH_UNIT_LENGTH = 2;
    static constexpr unsigned int ANGULAR_UNIT_LENGTH = 3;
    // Shared by the start, end and generation dates, and equal to `Parser::CCYYMMDD_LENGTH`.
    static constexpr unsigned int DATE_LENGTH = 8;
    // For the start and end times. The generation time has 10 bytes and the reference time 12, so
    // a text that fills this width fits neither of them.
    static constexpr unsigned int TIME_LENGTH = 14;
    static constexpr unsigned int GENERATION_COUNT_LENGTH = 2;
    // Equal to `Parser::HHMMSS_SSS_LENGTH`: six digits, a period and three decimals make 10.
    static constexpr unsigned int GENERATION_TIME_LENGTH = 10;
    // The sensor array module takes 78 bytes when present: this flag, 20 for the detection type,
    // seven fields of 8, and 1 for the focal length's calibration.
    static constexpr unsigned int SENSOR_ARRAY_DATA_LENGTH = 1;
    static constexpr unsigned int DETECTION_LENGTH = 20;
    static constexpr unsigned int DETECTORS_LENGTH = 8;
    // One width for the row and the column field, as with the detectors, the field of view and the
    // `ROW_COLUMN` widths below; changing it alters both fields.
    static constexpr unsigned int METRIC_LENGTH = 8;
    static constexpr unsigned int FOCAL_LENGTH_LENGTH = 8;
    static constexpr unsigned int FOV_LENGTH = 8;
    static constexpr unsigned int CALIBRATED_LENGTH = 1;
    static constexpr unsigned int SENSOR_CALIBRATION_DATA_LENGTH = 1;
    // The image formation module takes 88 bytes when present: 1 for this flag, 15 and 3 for method
    // and mode, 16 each for the counts, the detection sets and the first pixel, 20 for the rates
    // and 1 for the number of transform parameters.
    static constexpr unsigned int IMAGE_FORMATION_DATA_LENGTH = 1;
    static constexpr unsigned int METHOD_LENGTH = 15;
    static constexpr unsigned int MODE_LENGTH = 3;
    static constexpr unsigned int ROW_COLUMN_COUNT_LENGTH = 8;
    static constexpr unsigned int ROW_COLUMN_SET_LENGTH = 8;
    static constexpr unsigned int ROW_COLUMN_RATE_LENGTH = 10;
    static constexpr unsigned int FIRST_PIXEL_LENGTH = 8;
    static constexpr unsigned int TRANSFORM_PARAMS_LENGTH = 1;
    // The reference time and position take 86 bytes: 12 for the time, 16 for row and column, 11 +
    // 12 + 11 for the coordinates and 3 * 8 for the offsets.
    static constexpr unsigned int REFERENCE_TIME_LENGTH = 12;
    static constexpr unsigned int REFERENCE_ROW_COLUMN_LENGTH = 8;
    static constexpr unsigned int LATITUDE_OR_X_LENGTH = 11;
    // One byte more than the latitude, for a third digit of degrees: -12.3456789 has 11 characters
    // and -123.4567890 has 12.
    static constexpr unsigned int LONGITUDE_OR_Y_LENGTH = 12;
    static constexpr unsigned int ALTITUDE_OR_Z_LENGTH = 11;
    static constexpr unsigned int SENSOR_OFFSET_LENGTH = 8;
    // With this flag, the Euler angle module takes 60 bytes when present: 1 for the flag, 1 for
    // the model, 29 for the sensor's angles, 1 for the platform flag and 28 for the platform's
    // angles.
    static constexpr unsigned int ATTITUDE_EULER_ANGLES_LENGTH = 1;
    static constexpr unsigned int SENSOR_ANGLE_MODEL_LENGTH = 1;
    static constexpr unsigned int SENSOR_ANGLE_1_LENGTH = 10;
    // One byte narrower than angles 1 and 3, which is why the three do not share a constant.
    // Likewise, heading and pitch are one byte narrower than roll.
    static constexpr unsigned int SENSOR_ANGLE_2_LENGTH = 9;
    static constexpr unsigned int SENSOR_ANGLE_3_LENGTH = 10;
    static constexpr unsigned int PLATFORM_RELATIVE_LENGTH = 1;
    static constexpr unsigned int PLATFORM_HEADING_LENGTH = 9;
    static constexpr unsigned int PLATFORM_PITCH_LENGTH = 9;
    static constexpr unsigned int PLATFORM_ROLL_LENGTH = 10;
    static constexpr unsigned int ATTITUDE_UNIT_VECTORS_LENGTH = 1;
    static constexpr unsigned int ATTITUDE_QUATERNION_LENGTH = 1;
    static constexpr unsigned int SENSOR_VELOCITY_DATA_LENGTH = 1;
    static constexpr unsigned int TIME_STAMP_COUNT_LENGTH = 2;
    static constexpr unsigned int PIXEL_REFERENCE_COUNT_LENGTH = 2;
    static constexpr unsigned int UNCERTAINTY_DATA_LENGTH = 3;

    SENSRB();
    using TaggedRecordExtension::operator=;

    // ---- General data ----

    std::string getGeneralDataFlag() const { return _fields.getBytes(GENERAL_DATA_FLAG); }
    // Decides only whether the module goes into the record. With "N", the getters below still give
    // the stored texts, and a later "Y" brings them back without their being set again.
    bool setGeneralDataFlag(const std::string& text) {
        return _fields.set(GENERAL_DATA_FLAG, text);
    }
    std::string getSensorRegisteredNameOrModel() const {
        return _fields.getBytes(SENSOR_REGISTERED_NAME_OR_MODEL);
    }
    bool setSensorRegisteredNameOrModel(const std::string& text) {
        return _fields.set(SENSOR_REGISTERED_NAME_OR_MODEL, text);
    }
    std::string getSensorUniformResourceID() const {
        return _fields.getBytes(SENSOR_UNIFORM_RESOURCE_ID);
    }
    bool setSensorUniformResourceID(const std::string& text) {
        return _fields.set(SENSOR_UNIFORM_RESOURCE_ID, text);
    }
    std::string getPlatformCommonName() const { return _fields.getBytes(PLATFORM_COMMON_NAME); }
    bool setPlatformCommonName(const std::string& text) {
        return _fields.set(PLATFORM_COMMON_NAME, text);
    }
    std::string getPlatformUniformResourceID() const {
        return _fields.getBytes(PLATFORM_UNIFORM_RESOURCE_ID);
    }
    bool setPlatformUniformResourceID(const std::string& text) {
        return _fields.set(PLATFORM_UNIFORM_RESOURCE_ID, text);
    }
    std::string getOperationDomain() const { return _fields.getBytes(OPERATION_DOMAIN); }
    bool setOperationDomain(const std::string& text) { return _fields.set(OPERATION_DOMAIN, text); }
    std::string getContentLevel() const { return _fields.getBytes(CONTENT_LEVEL); }
    bool setContentLevel(const std::string& text) { return _fields.set(CONTENT_LEVEL, text); }
    std::string getGeodeticSystem() const { return _fields.getBytes(GEODETIC_SYSTEM); }
    bool setGeodeticSystem(const std::string& text) { return _fields.set(GEODETIC_SYSTEM, text); }
    std::string getGeodeticCoordinateType() const {
        return _fields.getBytes(GEODETIC_COORDINATE_TYPE);
    }
    bool setGeodeticCoordinateType(const std::string& text) {
        return _fields.set(GEODETIC_COORDINATE_TYPE, text);
    }
    std::string getElevationDatum() const { return _fields.getBytes(ELEVATION_DATUM); }
    bool setElevationDatum(const std::string& text) { return _fields.set(ELEVATION_DATUM, text); }
    std::string getLengthUnit() const { return _fields.getBytes(LENGTH_UNIT); }
    bool setLengthUnit(const std::string& text) { return _fields.set(LENGTH_UNIT, text); }
    std::string getAngularUnit() const { return _fields.getBytes(ANGULAR_UNIT); }
    bool setAngularUnit(const std::string& text) { return _fields.set(ANGULAR_UNIT, text); }
    std::string getStartDate() const { return _fields.getBytes(START_DATE); }
    // Date and time are separate fields, and each setter passes on its own text only. To move the
    // start to another moment, set both.
    bool setStartDate(const std::string& text) { return _fields.set(START_DATE, text); }
    std::string getStartTime() const { return _fields.getBytes(START_TIME); }
    bool setStartTime(const std::string& text) { return _fields.set(START_TIME, text); }
    std::string getEndDate() const { return _fields.getBytes(END_DATE); }
    bool setEndDate(const std::string& text) { return _fields.set(END_DATE, text); }
    std::string getEndTime() const { return _fields.getBytes(END_TIME); }
    bool setEndTime(const std::string& text) { return _fields.set(END_TIME, text); }
    std::string getGenerationCount() const { return _fields.getBytes(GENERATION_COUNT); }
    bool setGenerationCount(const std::string& text) { return _fields.set(GENERATION_COUNT, text); }
    std::string getGenerationDate() const { return _fields.getBytes(GENERATION_DATE); }
    bool setGenerationDate(const std::string& text) { return _fields.set(GENERATION_DATE, text); }
    std::string getGenerationTime() const { return _fields.getBytes(GENERATION_TIME); }
    bool setGenerationTime(const std::string& text) { return _fields.set(GENERATION_TIME, text); }

    // ---- Sensor array and calibration ----

    std::string getSensorArrayDataFlag() const { return _fields.getBytes(SENSOR_ARRAY_DATA_FLAG); }
    // Governs the fields from the detection type to the focal length's calibration, but not the
    // calibration module, which has its own flag.
    bool setSensorArrayDataFlag(const std::string& text) {
        return _fields.set(SENSOR_ARRAY_DATA_FLAG, text);
    }
    std::string getDetectionType() const { return _fields.getBytes(DETECTION_TYPE); }
    bool setDetectionType(const std::string& text) { return _fields.set(DETECTION_TYPE, text); }
    std::string getNumberOfRowDetectors() const {
        return _fields.getBytes(NUMBER_OF_ROW_DETECTORS);
    }
    bool setNumberOfRowDetectors(const std::string& text) {
        return _fields.set(NUMBER_OF_ROW_DETECTORS, text);
    }
    std::string getNumberOfColumnDetectors() const {
        return _fields.getBytes(NUMBER_OF_COLUMN_DETECTORS);
    }
    bool setNumberOfColumnDetectors(const std::string& text) {
        return _fields.set(NUMBER_OF_COLUMN_DETECTORS, text);
    }
    std::string getRowMetric() const { return _fields.getBytes(ROW_METRIC); }
    bool setRowMetric(const std::string& text) { return _fields.set(ROW_METRIC, text); }
    std::string getColumnMetric() const { return _fields.getBytes(COLUMN_METRIC); }
    bool setColumnMetric(const std::string& text) { return _fields.set(COLUMN_METRIC, text); }
    std::string getFocalLength() const { return _fields.getBytes(FOCAL_LENGTH); }
    bool setFocalLength(const std::string& text) { return _fields.set(FOCAL_LENGTH, text); }
    std::string getRowFieldOfView() const { return _fields.getBytes(ROW_FIELD_OF_VIEW); }
    bool setRowFieldOfView(const std::string& text) { return _fields.set(ROW_FIELD_OF_VIEW, text); }
    std::string getColumnFieldOfView() const { return _fields.getBytes(COLUMN_FIELD_OF_VIEW); }
    bool setColumnFieldOfView(const std::string& text) {
        return _fields.set(COLUMN_FIELD_OF_VIEW, text);
    }
    std::string getFocalLengthCalibration() const {
        return _fields.getBytes(FOCAL_LENGTH_CALIBRATION);
    }
    // A one-byte field within the sensor array module, not to be confused with the flag of the
    // calibration module below.
    bool setFocalLengthCalibration(const std::string& text) {
        return _fields.set(FOCAL_LENGTH_CALIBRATION, text);
    }
    std::string getSensorCalibrationDataFlag() const {
        return _fields.getBytes(SENSOR_CALIBRATION_DATA_FLAG);
    }
    // Keeps "N" even when given "Y". The getter, not the argument, tells what the record will say.
    bool setSensorCalibrationDataFlag(const std::string& text) {
        return _fields.set(SENSOR_CALIBRATION_DATA_FLAG, text);
    }

    // ---- Image formation ----

    std::string getImageFormationDataFlag() const {
        return _fields.getBytes(IMAGE_FORMATION_DATA_FLAG);
    }
    // Governs the fields from the imaging method to the number of transform parameters.
    bool setImageFormationDataFlag(const std::string& text) {
        return _fields.set(IMAGE_FORMATION_DATA_FLAG, text);
    }
    std::string getImagingMethod() const { return _fields.getBytes(IMAGING_METHOD); }
    bool setImagingMethod(const std::string& text) { return _fields.set(IMAGING_METHOD, text); }
    std::string getImagingMode() const { return _fields.getBytes(IMAGING_MODE); }
    bool setImagingMode(const std::string& text) { return _fields.set(IMAGING_MODE, text); }
    std::string getRowCount() const { return _fields.getBytes(ROW_COUNT); }
    bool setRowCount(const std::string& text) { return _fields.set(ROW_COUNT, text); }
    std::string getColumnCount() const { return _fields.getBytes(COLUMN_COUNT); }
    bool setColumnCount(const std::string& text) { return _fields.set(COLUMN_COUNT, text); }
    std::string getRowDetectionSet() const { return _fields.getBytes(ROW_DETECTION_SET); }
    bool setRowDetectionSet(const std::string& text) {
        return _fields.set(ROW_DETECTION_SET, text);
    }
    std::string getColumnDetectionSet() const { return _fields.getBytes(COLUMN_DETECTION_SET); }
    bool setColumnDetectionSet(const std::string& text) {
        return _fields.set(COLUMN_DETECTION_SET, text);
    }
    std::string getRowDetectionRate() const { return _fields.getBytes(ROW_DETECTION_RATE); }
    bool setRowDetectionRate(const std::string& text) {
        return _fields.set(ROW_DETECTION_RATE, text);
    }
    std::string getColumnDetectionRate() const { return _fields.getBytes(COLUMN_DETECTION_RATE); }
    bool setColumnDetectionRate(const std::string& text) {
        return _fields.set(COLUMN_DETECTION_RATE, text);
    }
    std::string getFirstPixelRow() const { return _fields.getBytes(FIRST_PIXEL_ROW); }
    bool setFirstPixelRow(const std::string& text) { return _fields.set(FIRST_PIXEL_ROW, text); }
    std::string getFirstPixelColumn() const { return _fields.getBytes(FIRST_PIXEL_COLUMN); }
    bool setFirstPixelColumn(const std::string& text) {
        return _fields.set(FIRST_PIXEL_COLUMN, text);
    }
    std::string getNumberOfImageTransformParameters() const {
        return _fields.getBytes(NUMBER_OF_IMAGE_TRANSFORM_PARAMETERS);
    }
    // A count of one digit rather than a flag. It becomes zero whatever the text, since a larger
    // number would announce parameters for which this class has no place.
    bool setNumberOfImageTransformParameters(const std::string& text) {
        return _fields.set(NUMBER_OF_IMAGE_TRANSFORM_PARAMETERS, text);
    }

    // ---- Reference time and position ----

    std::string getReferenceTime() const { return _fields.getBytes(REFERENCE_TIME); }
    // No flag governs the reference time and position, so these fields matter even in a record
    // whose flags are all "N".
    bool setReferenceTime(const std::string& text) { return _fields.set(REFERENCE_TIME, text); }
    std::string getReferenceRow() const { return _fields.getBytes(REFERENCE_ROW); }
    bool setReferenceRow(const std::string& text) { return _fields.set(REFERENCE_ROW, text); }
    std::string getReferenceColumn() const { return _fields.getBytes(REFERENCE_COLUMN); }
    bool setReferenceColumn(const std::string& text) { return _fields.set(REFERENCE_COLUMN, text); }
    std::string getLatitudeOrX() const { return _fields.getBytes(LATITUDE_OR_X); }
    // One field serves either kind of coordinate, and nothing here converts it. When the kind
    // changes, set all three coordinates again.
    bool setLatitudeOrX(const std::string& text) { return _fields.set(LATITUDE_OR_X, text); }
    std::string getLongitudeOrY() const { return _fields.getBytes(LONGITUDE_OR_Y); }
    bool setLongitudeOrY(const std::string& text) { return _fields.set(LONGITUDE_OR_Y, text); }
    std::string getAltitudeOrZ() const { return _fields.getBytes(ALTITUDE_OR_Z); }
    bool setAltitudeOrZ(const std::string& text) { return _fields.set(ALTITUDE_OR_Z, text); }
    std::string getSensorXOffset() const { return _fields.getBytes(SENSOR_X_OFFSET); }
    bool setSensorXOffset(const std::string& text) { return _fields.set(SENSOR_X_OFFSET, text); }
    std::string getSensorYOffset() const { return _fields.getBytes(SENSOR_Y_OFFSET); }
    bool setSensorYOffset(const std::string& text) { return _fields.set(SENSOR_Y_OFFSET, text); }
    std::string getSensorZOffset() const { return _fields.getBytes(SENSOR_Z_OFFSET); }
    bool setSensorZOffset(const std::string& text) { return _fields.set(SENSOR_Z_OFFSET, text); }

    // ---- Attitude ----

    std::string getAttitudeEulerAngles() const { return _fields.getBytes(ATTITUDE_EULER_ANGLES); }
    // Despite its name this sets no angle: it is the one-byte flag that puts the angle model, the
    // sensor's angles and the platform's fields into the record.
    bool setAttitudeEulerAngles(const std::string& text) {
        return _fields.set(ATTITUDE_EULER_ANGLES, text);
    }
    std::string getSensorAngleModel() const { return _fields.getBytes(SENSOR_ANGLE_MODEL); }
    bool setSensorAngleModel(const std::string& text) {
        return _fields.set(SENSOR_ANGLE_MODEL, text);
    }
    std::string getSensorAngle1() const { return _fields.getBytes(SENSOR_ANGLE_1); }
    bool setSensorAngle1(const std::string& text) { return _fields.set(SENSOR_ANGLE_1, text); }
    std::string getSensorAngle2() const { return _fields.getBytes(SENSOR_ANGLE_2); }
    bool setSensorAngle2(const std::string& text) { return _fields.set(SENSOR_ANGLE_2, text); }
    std::string getSensorAngle3() const { return _fields.getBytes(SENSOR_ANGLE_3); }
    bool setSensorAngle3(const std::string& text) { return _fields.set(SENSOR_ANGLE_3, text); }
    std::string getPlatformRelativeFlag() const { return _fields.getBytes(PLATFORM_RELATIVE_FLAG); }
    // Not the flag of a module of its own: it lies among the Euler angle fields and is in the
    // record only with them.
    bool setPlatformRelativeFlag(const std::string& text) {
        return _fields.set(PLATFORM_RELATIVE_FLAG, text);
    }
    std::string getPlatformHeading() const { return _fields.getBytes(PLATFORM_HEADING); }
    bool setPlatformHeading(const std::string& text) { return _fields.set(PLATFORM_HEADING, text); }
    std::string getPlatformPitch() const { return _fields.getBytes(PLATFORM_PITCH); }
    bool setPlatformPitch(const std::string& text) { return _fields.set(PLATFORM_PITCH, text); }
    std::string getPlatformRoll() const { return _fields.getBytes(PLATFORM_ROLL); }
    bool setPlatformRoll(const std::string& text) { return _fields.set(PLATFORM_ROLL, text); }

    // ---- Modules that must be absent ----

    std::string getAttitudeUnitVectors() const { return _fields.getBytes(ATTITUDE_UNIT_VECTORS); }
    // This and the next two are flags of one byte, which hold "N" after the call. The call is
    // needed all the same, because the flag itself is part of the record even though its module is
    // not.
    bool setAttitudeUnitVectors(const std::string& text) {
        return _fields.set(ATTITUDE_UNIT_VECTORS, text);
    }
    std::string getAttitudeQuaternion() const { return _fields.getBytes(ATTITUDE_QUATERNION); }
    bool setAttitudeQuaternion(const std::string& text) {
        return _fields.set(ATTITUDE_QUATERNION, text);
    }
    std::string getSensorVelocityData() const { return _fields.getBytes(SENSOR_VELOCITY_DATA); }
    bool setSensorVelocityData(const std::string& text) {
        return _fields.set(SENSOR_VELOCITY_DATA, text);
    }
    std::string getTimeStampCount() const { return _fields.getBytes(TIME_STAMP_COUNT); }
    // This and the next two are counts, so they become zeros instead of "N": by their widths, "00"
    // for time stamps and pixel references and "000" for uncertainty data. Like the flags above,
    // they have to be set before writing.
    bool setTimeStampCount(const std::string& text) { return _fields.set(TIME_STAMP_COUNT, text); }
    std::string getPixelReferenceCount() const { return _fields.getBytes(PIXEL_REFERENCE_COUNT); }
    bool setPixelReferenceCount(const std::string& text) {
        return _fields.set(PIXEL_REFERENCE_COUNT, text);
    }
    std::string getUncertaintyDataCount() const { return _fields.getBytes(UNCERTAINTY_DATA_COUNT); }
    bool setUncertaintyDataCount(const std::string& text) {
        return _fields.set(UNCERTAINTY_DATA_COUNT, text);
    }

    // ---- Point sets and additional parameters ----
    // Setting a count adds default elements or drops the last. An index must lie below the count.

    unsigned int getPointSetCount() const { return static_cast<unsigned int>(_pointSets.size()); }
    // Going from 3 sets to 1 and back to 3 leaves sets 1 and 2 at their defaults; what they held
    // before is lost.
    bool setPointSetCount(unsigned int count);
    // Fills the caller's object instead of giving a reference into the vector, which a later
    // change of the count could leave dangling.
    bool getPointSet(SENSRBPointSet& out, unsigned int index) const;
    // Replaces the whole set. To alter a part of one, get it, change it and set it again under the
    // same index.
    bool setPointSet(const SENSRBPointSet& value, unsigned int index);

    unsigned int getAdditionalParameterCount() const {
        return static_cast<unsigned int>(_parameters.size());
    }
    // Comes before `setAdditionalParameter`: while the count is 0 there is no valid index, and
    // with a count of 2 only 0 and 1 are.
    bool setAdditionalParameterCount(unsigned int count);
    bool getAdditionalParameter(SENSRBAdditionalParameter& out, unsigned int index) const;
    bool setAdditionalParameter(const SENSRBAdditionalParameter& value, unsigned int index);

private:
    // The keys of `_fields`, numbered from 0 to 65 in the order given. Inserting one renumbers all
    // that follow, so whatever relies on these numbers has to change with it. Point sets and
    // additional parameters have no key, as their counts come from the vectors.
    enum FieldEnum : unsigned int {
        GENERAL_DATA_FLAG,
        SENSOR_REGISTERED_NAME_OR_MODEL,
        SENSOR_UNIFORM_RESOURCE_ID,
        PLATFORM_COMMON_NAME,
        PLATFORM_UNIFORM_RESOURCE_ID,
        OPERATION_DOMAIN,
        CONTENT_LEVEL,
        GEODETIC_SYSTEM,
        GEODETIC_COORDINATE_TYPE,
        ELEVATION_DATUM,
        LENGTH_UNIT,
        ANGULAR_UNIT,
        START_DATE,
        START_TIME,
        END_DATE,
        END_TIME,
        GENERATION_COUNT,
        GENERATION_DATE,
        GENERATION_TIME,
        // A module's flag stands directly before the fields that it governs, here as well as for
        // general data, image formation and Euler angles.
        SENSOR_ARRAY_DATA_FLAG,
        DETECTION_TYPE,
        NUMBER_OF_ROW_DETECTORS,
        NUMBER_OF_COLUMN_DETECTORS,
        ROW_METRIC,
        COLUMN_METRIC,
        FOCAL_LENGTH,
        ROW_FIELD_OF_VIEW,
        COLUMN_FIELD_OF_VIEW,
        FOCAL_LENGTH_CALIBRATION,
        // The next key is already the flag of another module, because the calibration's own fields
        // are not supported.
        SENSOR_CALIBRATION_DATA_FLAG,
        IMAGE_FORMATION_DATA_FLAG,
        IMAGING_METHOD,
        IMAGING_MODE,
        ROW_COUNT,
        COLUMN_COUNT,
        ROW_DETECTION_SET,
        COLUMN_DETECTION_SET,
        ROW_DETECTION_RATE,
        COLUMN_DETECTION_RATE,
        FIRST_PIXEL_ROW,
        FIRST_PIXEL_COLUMN,
        NUMBER_OF_IMAGE_TRANSFORM_PARAMETERS,
        // The first of nine fields that belong to no module with a flag; they end at
        // `SENSOR_Z_OFFSET`.
        REFERENCE_TIME,
        REFERENCE_ROW,
        REFERENCE_COLUMN,
        LATITUDE_OR_X,
        LONGITUDE_OR_Y,
        ALTITUDE_OR_Z,
        SENSOR_X_OFFSET,
        SENSOR_Y_OFFSET,
        SENSOR_Z_OFFSET,
        ATTITUDE_EULER_ANGLES,
        SENSOR_ANGLE_MODEL,
        SENSOR_ANGLE_1,
        SENSOR_ANGLE_2,
        SENSOR_ANGLE_3,
        PLATFORM_RELATIVE_FLAG,
        PLATFORM_HEADING,
        PLATFORM_PITCH,
        PLATFORM_ROLL,
        // From here on there are only announcements of modules that must be absent: three flags,
        // then three counts.
        ATTITUDE_UNIT_VECTORS,
        ATTITUDE_QUATERNION,
        SENSOR_VELOCITY_DATA,
        TIME_STAMP_COUNT,
        PIXEL_REFERENCE_COUNT,
        UNCERTAINTY_DATA_COUNT
    };
    // Declared without a size, so `sizeof` cannot be applied to it before its definition has been
    // seen. Being static, it is shared by all objects, while the texts themselves are in
    // `_fields`.
    static const FieldRow FIELDS[];

    // Being const, it cannot correct a field while writing; the flags and counts must already hold
    // their final values.
    void format(FieldWriter& out) const override;
    // Has to know a flag before the fields that it governs, since only the flag tells whether they
    // are there. Likewise, the number of point sets or parameters must be known before their
    // elements can be read.
    bool parse(FieldReader& in) override;

    // Also holds the texts of modules that are switched off, so a text found here need not be in
    // the record.
    FieldSet _fields;
    // Held by value, in the order of their indices; an empty vector stands for a count of 0.
    std::vector<SENSRBPointSet> _pointSets;
    std::vector<SENSRBAdditionalParameter> _parameters;
};

}  // namespace quarnel::nitf
