/*
 * Describes text fields as data, so that one loop can handle extensions of different classes. A
 * row ties a name to a setter, a getter and a sample value, and a specialisation of fieldsOf()
 * returns the rows for one class. filled() runs through them in order and calls the setters, so
 * the order of the rows is the order in which an extension is filled. A field added as a row is
 * thereby set in filled() without further code.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "quarnel/nitf/ACFTB.h"
#include "quarnel/nitf/AIMIDB.h"
#include "quarnel/nitf/HISTOA.h"
#include "quarnel/nitf/SENSRB.h"

// Every text field of the extensions, by GDAL's name, with a valid value.
namespace quarnel::nitf {

// An aggregate, so the tables can list rows in plain braces, in the order of the members. The
// member pointers name methods of a class, not of an object; the caller supplies the extension
// with .* when it calls them.
template <class Extension>
struct TextField {
    // Unique within a table but not across them: PDATE is in both ACFTB and HISTOA, and
    // FOCAL_LENGTH in both ACFTB and SENSRB. A name identifies a field only together with its
    // Extension.
    const char* name;
    // Returns false when the text is refused. The exact type matters: if a setter is overloaded,
    // for a number as well as for text, it selects the overload that takes a string.
    bool (Extension::*set)(const std::string&);
    // Const, so a field can also be read from an extension that must not change, for instance one
    // that was just parsed.
    std::string (Extension::*get)() const;
    // Points to a string literal, so rows can be copied freely and outlive the vector's
    // temporaries. It becomes a std::string when it is handed to the setter.
    const char* value;
};

// Declared without a general body on purpose of use: a class that has no table compiles here but
// fails to link. The function has no parameters, so a caller has to name the class, as in
// fieldsOf<ACFTB>().
template <class Extension>
std::vector<TextField<Extension>> fieldsOf();

// A full specialisation isn't inline by itself. Without the keyword, two source files that include
// this header would each define the function and the program wouldn't link. The class is deduced
// from the return type.
template <>
inline std::vector<TextField<ACFTB>> fieldsOf() {
    using T = ACFTB;
    // Numbers are texts with their zeros and signs, since the width belongs to the value: "050.25"
    // is not the same text as "50.25". The two locations are a latitude and a longitude without a
    // separator, parted by the sign: +45.85587327 and then -122.93863285. AC_TO has 12 digits, a
    // date and then hours and minutes, 2006-08-16 at 13:25, while PDATE and CAL_DATE are dates of
    // 8 digits.
    return {
        {"AC_MSN_ID", &T::setAircraftMissionID, &T::getAircraftMissionID, "ac_msn_id-5691841326"},
        {"AC_TAIL_NO", &T::setAircraftTailNumber, &T::getAircraftTailNumber, "ac_tail_no"},
        {"AC_TO", &T::setAircraftTakeOff, &T::getAircraftTakeOff, "200608161325"},
        {"SENSOR_ID_TYPE", &T::setSensorIDType, &T::getSensorIDType, "sens"},
        {"SENSOR_ID", &T::setSensorID, &T::getSensorID, "sensor"},
        {"SCENE_SOURCE", &T::setSceneSource, &T::getSceneSource, "1"},
        {"SCNUM", &T::setSceneNumber, &T::getSceneNumber, "186433"},
        {"PDATE", &T::setProcessingDate, &T::getProcessingDate, "20210704"},
        {"IMHOSTNO", &T::setImmediateSceneHost, &T::getImmediateSceneHost, "376317"},
        {"IMREQID", &T::setImmediateSceneRequestID, &T::getImmediateSceneRequestID, "53839"},
        {"MPLAN", &T::setMissionPlanMode, &T::getMissionPlanMode, "886"},
        {"ENTLOC", &T::setEntryLocation, &T::getEntryLocation, "+45.85587327-122.93863285"},
        {"LOC_ACCY", &T::setLocationAccuracy, &T::getLocationAccuracy, "001.50"},
        {"ENTELV", &T::setEntryElevation, &T::getEntryElevation, "+04917"},
        {"ELV_UNIT", &T::setUnitOfElevation, &T::getUnitOfElevation, "m"},
        {"EXITLOC", &T::setExitLocation, &T::getExitLocation, "+45.74858773-122.55857165"},
        {"EXITELV", &T::setExitElevation, &T::getExitElevation, "+09659"},
        {"TMAP", &T::setTrueMapAngle, &T::getTrueMapAngle, "123.456"},
        {"ROW_SPACING", &T::setRowSpacing, &T::getRowSpacing, "72.7812"},
        {"ROW_SPACING_UNITS", &T::setUnitsOfRowSpacing, &T::getUnitsOfRowSpacing, "f"},
        {"COL_SPACING", &T::setColumnSpacing, &T::getColumnSpacing, "39.5994"},
        {"COL_SPACING_UNITS", &T::setUnitsOfColumnSpacing, &T::getUnitsOfColumnSpacing, "r"},
        {"FOCAL_LENGTH", &T::setSensorFocalLength, &T::getSensorFocalLength, "050.25"},
        {"SENSERIAL", &T::setSensorVendorSerialNumber, &T::getSensorVendorSerialNumber, "000A1F"},
        {"ABSWVER", &T::setAirborneSoftwareVersion, &T::getAirborneSoftwareVersion, "0003.40"},
        {"CAL_DATE", &T::setCalibrationDate, &T::getCalibrationDate, "20251114"},
        {"PATCH_TOT", &T::setPatchTotal, &T::getPatchTotal, "3119"},
        {"MTI_TOT", &T::setMTITotal, &T::getMTITotal, "962"},
    };
}

template <>
inline std::vector<TextField<AIMIDB>> fieldsOf() {
    using T = AIMIDB;
    // ACQUISITION_DATE has 14 digits, two more than AC_TO of ACFTB, because it goes down to the
    // second: 2023-02-08 at 13:25:48. LOCATION has degrees and minutes instead of decimals, so
    // 4530N12215W is 45 degrees 30 minutes north and 122 degrees 15 minutes west. Tile numbers
    // keep their leading zeros, as in "025".
    return {
        {"ACQUISITION_DATE", &T::setAcquisitionDate, &T::getAcquisitionDate, "20230208132548"},
        {"MISSION_NO", &T::setMissionNumber, &T::getMissionNumber, "miss"},
        {"MISSION_IDENTIFICATION", &T::setNameOfTheMission, &T::getNameOfTheMission, "mission_id"},
        {"FLIGHT_NO", &T::setFlightNumber, &T::getFlightNumber, "B7"},
        {"OP_NUM", &T::setImageOperationNumber, &T::getImageOperationNumber, "358"},
        {"CURRENT_SEGMENT", &T::setCurrentSegmentID, &T::getCurrentSegmentID, "AB"},
        {"REPRO_NUM", &T::setReprocessNumber, &T::getReprocessNumber, "26"},
        {"REPLAY", &T::setReplay, &T::getReplay, "rep"},
        {"START_TILE_COLUMN", &T::setStartingTileColumnNumber, &T::getStartingTileColumnNumber,
         "025"},
        {"START_TILE_ROW", &T::setStartingTileRowNumber, &T::getStartingTileRowNumber, "71615"},
        {"END_SEGMENT", &T::setEndingSegmentID, &T::getEndingSegmentID, "en"},
        {"END_TILE_COLUMN", &T::setEndingTileColumnNumber, &T::getEndingTileColumnNumber, "076"},
        {"END_TILE_ROW", &T::setEndingTileRowNumber, &T::getEndingTileRowNumber, "73429"},
        {"COUNTRY", &T::setCountryCode, &T::getCountryCode, "NO"},
        {"LOCATION", &T::setLocation, &T::getLocation, "4530N12215W"},
    };
}

template <>
inline std::vector<TextField<HISTOA>> fieldsOf() {
    using T = HISTOA;
    // In HISTOA a flag of 1 brings in the values that belong to it, so the flags before such
    // values are 1 here: ROT_FLAG stands before ROT_ANGLE, and DRA_FLAG before DRA_MULT and
    // DRA_SUB. Keep a flag ahead of its values. NEVENTS is 01, so the table describes a single
    // processing event, and NIPCOM is 0, so there are no comment rows. The blank in "SI " fills
    // the type up to three characters.
    return {
        {"SYSTYPE", &T::setSystemType, &T::getSystemType, "systype-263187628512"},
        {"PC", &T::setPriorCompression, &T::getPriorCompression, "pc-745235298"},
        {"PE", &T::setPriorEnhancements, &T::getPriorEnhancements, "pe-1"},
        {"REMAP_FLAG", &T::setSystemSpecificRemap, &T::getSystemSpecificRemap, "1"},
        {"LUTID", &T::setDataMappingID, &T::getDataMappingID, "12"},
        {"NEVENTS", &T::setNumberOfProcessingEvents, &T::getNumberOfProcessingEvents, "01"},
        {"PDATE", &T::setProcessingDateAndTime, &T::getProcessingDateAndTime, "20040910132548"},
        {"PSITE", &T::setProcessingSite, &T::getProcessingSite, "psite-9673"},
        {"PAS", &T::setSoftcopyProcessingApplication, &T::getSoftcopyProcessingApplication,
         "pas-458331"},
        {"NIPCOM", &T::setNumberOfImageProcessingComments, &T::getNumberOfImageProcessingComments,
         "0"},
        {"IBPP", &T::setInputBitDepth, &T::getInputBitDepth, "11"},
        {"IPVTYPE", &T::setInputPixelValueType, &T::getInputPixelValueType, "INT"},
        {"INBWC", &T::setInputBandwidthCompression, &T::getInputBandwidthCompression, "inbwc-3197"},
        {"DISP_FLAG", &T::setDisplayReadyFlag, &T::getDisplayReadyFlag, "0"},
        {"ROT_FLAG", &T::setImageRotation, &T::getImageRotation, "1"},
        {"ROT_ANGLE", &T::setAngleOfRotation, &T::getAngleOfRotation, "271.2500"},
        {"ASYM_FLAG", &T::setAsymmetricCorrection, &T::getAsymmetricCorrection, "1"},
        {"ZOOMROW", &T::setMagnificationInLineDirection, &T::getMagnificationInLineDirection,
         "42.9675"},
        {"ZOOMCOL", &T::setMagnificationInElementDirection, &T::getMagnificationInElementDirection,
         "42.6998"},
        {"PROJ_FLAG", &T::setImageProjection, &T::getImageProjection, "0"},
        {"SHARP_FLAG", &T::setSharpening, &T::getSharpening, "1"},
        {"SHARPFAM", &T::setSharpeningFamilyNumber, &T::getSharpeningFamilyNumber, "46"},
        {"SHARPMEM", &T::setSharpeningMemberNumber, &T::getSharpeningMemberNumber, "51"},
        {"MAG_FLAG", &T::setSymmetricalMagnification, &T::getSymmetricalMagnification, "1"},
        {"MAG_LEVEL", &T::setLevelOfRelativeMagnification, &T::getLevelOfRelativeMagnification,
         "79.8148"},
        {"DRA_FLAG", &T::setDynamicRangeAdjustment, &T::getDynamicRangeAdjustment, "1"},
        {"DRA_MULT", &T::setDraMultiplier, &T::getDraMultiplier, "002.500"},
        {"DRA_SUB", &T::setDraSubtractor, &T::getDraSubtractor, "-9929"},
        {"TTC_FLAG", &T::setTonalTransferCurve, &T::getTonalTransferCurve, "1"},
        {"TTCFAM", &T::setTtcFamilyNumber, &T::getTtcFamilyNumber, "36"},
        {"TTCMEM", &T::setTtcMemberNumber, &T::getTtcMemberNumber, "99"},
        {"DEVLUT_FLAG", &T::setDevLUT, &T::getDevLUT, "1"},
        {"OBPP", &T::setOutputBitDepth, &T::getOutputBitDepth, "08"},
        {"OPVTYPE", &T::setOutputPixelValueType, &T::getOutputPixelValueType, "SI "},
        {"OUTBWC", &T::setOutputBandwidthCompression, &T::getOutputBandwidthCompression,
         "outbwc-258"},
    };
}

template <>
inline std::vector<TextField<SENSRB>> fieldsOf() {
    using T = SENSRB;
    // A flag of Y stands before the rows of its group, such as the Euler angles, while groups
    // marked N, such as the unit vectors and the quaternion, have no value rows. The counts of 0,
    // 00 and 000 likewise announce groups that are empty here. Switching one on calls for its rows
    // as well. Times come in two notations: START_TIME and END_TIME count seconds of the day, so
    // 45119.67 is 12:31:59.67, whereas GENERATION_TIME is written as hours, minutes and seconds,
    // 13:25:48.125.
    return {
        {"GENERAL_DATA", &T::setGeneralDataFlag, &T::getGeneralDataFlag, "Y"},
        {"SENSOR", &T::setSensorRegisteredNameOrModel, &T::getSensorRegisteredNameOrModel,
         "sensor-586348994218359145"},
        {"SENSOR_URI", &T::setSensorUniformResourceID, &T::getSensorUniformResourceID,
         "sensor_uri-785287837891714956936"},
        {"PLATFORM", &T::setPlatformCommonName, &T::getPlatformCommonName,
         "platform-8938888446432288"},
        {"PLATFORM_URI", &T::setPlatformUniformResourceID, &T::getPlatformUniformResourceID,
         "platform_uri-6799643898961618144"},
        {"OPERATION_DOMAIN", &T::setOperationDomain, &T::getOperationDomain, "operation_"},
        {"CONTENT_LEVEL", &T::setContentLevel, &T::getContentLevel, "5"},
        {"GEODETIC_SYSTEM", &T::setGeodeticSystem, &T::getGeodeticSystem, "geode"},
        {"GEODETIC_TYPE", &T::setGeodeticCoordinateType, &T::getGeodeticCoordinateType, "G"},
        {"ELEVATION_DATUM", &T::setElevationDatum, &T::getElevationDatum, "HAE"},
        {"LENGTH_UNIT", &T::setLengthUnit, &T::getLengthUnit, "SI"},
        {"ANGULAR_UNIT", &T::setAngularUnit, &T::getAngularUnit, "DEG"},
        {"START_DATE", &T::setStartDate, &T::getStartDate, "20031116"},
        {"START_TIME", &T::setStartTime, &T::getStartTime, "45119.67294365"},
        {"END_DATE", &T::setEndDate, &T::getEndDate, "20230420"},
        {"END_TIME", &T::setEndTime, &T::getEndTime, "47263.87186652"},
        {"GENERATION_COUNT", &T::setGenerationCount, &T::getGenerationCount, "99"},
        {"GENERATION_DATE", &T::setGenerationDate, &T::getGenerationDate, "20071019"},
        {"GENERATION_TIME", &T::setGenerationTime, &T::getGenerationTime, "132548.125"},
        {"SENSOR_ARRAY_DATA", &T::setSensorArrayDataFlag, &T::getSensorArrayDataFlag, "Y"},
        {"DETECTION", &T::setDetectionType, &T::getDetectionType, "detection-7222229324"},
        {"ROW_DETECTORS", &T::setNumberOfRowDetectors, &T::getNumberOfRowDetectors, "84116588"},
        {"COLUMN_DETECTORS", &T::setNumberOfColumnDetectors, &T::getNumberOfColumnDetectors,
         "82892639"},
        {"ROW_METRIC", &T::setRowMetric, &T::getRowMetric, "12.16228"},
        {"COLUMN_METRIC", &T::setColumnMetric, &T::getColumnMetric, "19.48147"},
        {"FOCAL_LENGTH", &T::setFocalLength, &T::getFocalLength, "62.12486"},
        {"ROW_FOV", &T::setRowFieldOfView, &T::getRowFieldOfView, "54.68444"},
        {"COLUMN_FOV", &T::setColumnFieldOfView, &T::getColumnFieldOfView, "34.27815"},
        {"CALIBRATED", &T::setFocalLengthCalibration, &T::getFocalLengthCalibration, "N"},
        {"SENSOR_CALIBRATION_DATA", &T::setSensorCalibrationDataFlag,
         &T::getSensorCalibrationDataFlag, "N"},
        {"IMAGE_FORMATION_DATA", &T::setImageFormationDataFlag, &T::getImageFormationDataFlag, "Y"},
        {"METHOD", &T::setImagingMethod, &T::getImagingMethod, "method-26887925"},
        {"MODE", &T::setImagingMode, &T::getImagingMode, "623"},
        {"ROW_COUNT", &T::setRowCount, &T::getRowCount, "95572757"},
        {"COLUMN_COUNT", &T::setColumnCount, &T::getColumnCount, "87423464"},
        {"ROW_SET", &T::setRowDetectionSet, &T::getRowDetectionSet, "94573867"},
        {"COLUMN_SET", &T::setColumnDetectionSet, &T::getColumnDetectionSet, "73562963"},
        {"ROW_RATE", &T::setRowDetectionRate, &T::getRowDetectionRate, "72.7299531"},
        {"COLUMN_RATE", &T::setColumnDetectionRate, &T::getColumnDetectionRate, "98.9418826"},
        {"FIRST_PIXEL_ROW", &T::setFirstPixelRow, &T::getFirstPixelRow, "63489153"},
        {"FIRST_PIXEL_COLUMN", &T::setFirstPixelColumn, &T::getFirstPixelColumn, "82766939"},
        {"TRANSFORM_PARAMS", &T::setNumberOfImageTransformParameters,
         &T::getNumberOfImageTransformParameters, "0"},
        {"REFERENCE_TIME", &T::setReferenceTime, &T::getReferenceTime, "-44.33357884"},
        {"REFERENCE_ROW", &T::setReferenceRow, &T::getReferenceRow, "+79.1336"},
        {"REFERENCE_COLUMN", &T::setReferenceColumn, &T::getReferenceColumn, "+15.4713"},
        {"LATITUDE_OR_X", &T::setLatitudeOrX, &T::getLatitudeOrX, "-53.2863294"},
        {"LONGITUDE_OR_Y", &T::setLongitudeOrY, &T::getLongitudeOrY, "-46.88235232"},
        {"ALTITUDE_OR_Z", &T::setAltitudeOrZ, &T::getAltitudeOrZ, "+25.7844878"},
        {"SENSOR_X_OFFSET", &T::setSensorXOffset, &T::getSensorXOffset, "-2785648"},
        {"SENSOR_Y_OFFSET", &T::setSensorYOffset, &T::getSensorYOffset, "-1315628"},
        {"SENSOR_Z_OFFSET", &T::setSensorZOffset, &T::getSensorZOffset, "-9748299"},
        {"ATTITUDE_EULER_ANGLES", &T::setAttitudeEulerAngles, &T::getAttitudeEulerAngles, "Y"},
        {"SENSOR_ANGLE_MODEL", &T::setSensorAngleModel, &T::getSensorAngleModel, "2"},
        {"SENSOR_ANGLE_1", &T::setSensorAngle1, &T::getSensorAngle1, "-71.355821"},
        {"SENSOR_ANGLE_2", &T::setSensorAngle2, &T::getSensorAngle2, "+22.11678"},
        {"SENSOR_ANGLE_3", &T::setSensorAngle3, &T::getSensorAngle3, "-96.771523"},
        {"PLATFORM_RELATIVE", &T::setPlatformRelativeFlag, &T::getPlatformRelativeFlag, "Y"},
        {"PLATFORM_HEADING", &T::setPlatformHeading, &T::getPlatformHeading, "59.946979"},
        {"PLATFORM_PITCH", &T::setPlatformPitch, &T::getPlatformPitch, "+13.58815"},
        {"PLATFORM_ROLL", &T::setPlatformRoll, &T::getPlatformRoll, "-85.112444"},
        {"ATTITUDE_UNIT_VECTORS", &T::setAttitudeUnitVectors, &T::getAttitudeUnitVectors, "N"},
        {"ATTITUDE_QUATERNION", &T::setAttitudeQuaternion, &T::getAttitudeQuaternion, "N"},
        {"SENSOR_VELOCITY_DATA", &T::setSensorVelocityData, &T::getSensorVelocityData, "N"},
        {"TIME_STAMPED_DATA_SETS", &T::setTimeStampCount, &T::getTimeStampCount, "00"},
        {"PIXEL_REFERENCED_DATA_SETS", &T::setPixelReferenceCount, &T::getPixelReferenceCount,
         "00"},
        {"UNCERTAINTY_DATA", &T::setUncertaintyDataCount, &T::getUncertaintyDataCount, "000"},
    };
}

// Builds an extension with the table's values in place, to be written out or compared field by
// field. The class has to be named by the caller, since nothing in the arguments reveals it.
template <class Extension>
Extension filled() {
    Extension extension;
    // The vector is a temporary, but the loop keeps it alive until its end, so the reference to a
    // row stays valid.
    for (const auto& field : fieldsOf<Extension>()) {
        // The inner parentheses are needed because a call binds more tightly than .* does. A
        // refused value is reported with its field's name and the loop goes on, so one run shows
        // each refused row, and the extension is returned without those values.
        EXPECT_TRUE((extension.*field.set)(field.value)) << field.name;
    }
    return extension;
}

}  // namespace quarnel::nitf
