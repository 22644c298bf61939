#include "quarnel/nitf/ACFTB.h"

#include "core/src/nitf/fields/Field.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "ACFTB ";

}  // namespace

const std::string ACFTB::IDENTIFIER = kTag;

constinit const FieldRow ACFTB::FIELDS[] = {
    {AIRCRAFT_MISSION_ID, checked(AC_MSN_ID_LENGTH, Parser::isBCS_A)},
    {AIRCRAFT_TAIL_NUMBER, checked(AC_TAIL_NO_LENGTH, Parser::isBCS_A)},
    {AIRCRAFT_TAKE_OFF, checked(AC_TO_LENGTH, Parser::isCCYYMMDDhhmmOrSpaces)},
    {SENSOR_ID_TYPE, checked(SENSOR_ID_TYPE_LENGTH, Parser::isBCS_A)},
    {SENSOR_ID, checked(SENSOR_ID_LENGTH, Parser::isBCS_A)},
    {SCENE_SOURCE, checked(SCENE_SOURCE_LENGTH, Parser::isBCS_N_POS_INT)},
    {SCENE_NUMBER, checked(SCNUM_LENGTH, Parser::isBCS_N_POS_INT)},
    {PROCESSING_DATE, checked(PDATE_LENGTH, Parser::isCCYYMMDD)},
    {IMMEDIATE_SCENE_HOST, checked(IMHOSTNO_LENGTH, Parser::isBCS_N_POS_INT)},
    {IMMEDIATE_SCENE_REQUEST_ID, checked(IMREQID_LENGTH, Parser::isBCS_N_POS_INT)},
    {MISSION_PLAN_MODE, checked(MPLAN_LENGTH, Parser::isBCS_N_POS_INT)},
    {ENTRY_LOCATION, checked(LOC_LENGTH, Parser::isLatitudeLongitudeOrSpaces)},
    {LOCATION_ACCURACY, checked(LOC_ACCY_LENGTH, Parser::isLocationAccuracy)},
    {ENTRY_ELEVATION, checked(ELV_LENGTH, Parser::isElevation)},
    {UNIT_OF_ELEVATION, checked(ELV_UNIT_LENGTH, Parser::isUnitOfElevation)},
    {EXIT_LOCATION, checked(LOC_LENGTH, Parser::isLatitudeLongitudeOrSpaces)},
    {EXIT_ELEVATION, checked(ELV_LENGTH, Parser::isElevation)},
    {TRUE_MAP_ANGLE, checked(TMAP_LENGTH, Parser::isMapAngle)},
    {ROW_SPACING, checked(SPACING_LENGTH, Parser::isSpacing)},
    {UNITS_OF_ROW_SPACING, checked(SPACING_UNITS_LENGTH, Parser::isSpacingUnits)},
    {COLUMN_SPACING, checked(SPACING_LENGTH, Parser::isSpacing)},
    {UNITS_OF_COLUMN_SPACING, checked(SPACING_UNITS_LENGTH, Parser::isSpacingUnits)},
    {SENSOR_FOCAL_LENGTH, checked(FOCAL_LENGTH_LENGTH, Parser::isFocalLength)},
    {SENSOR_VENDOR_SERIAL_NUMBER, checked(SENSERIAL_LENGTH, Parser::isSensorVendorSerialNumber)},
    {AIRBORNE_SOFTWARE_VERSION, checked(ABSWVER_LENGTH, Parser::isSoftwareVersion)},
    {CALIBRATION_DATE, checked(CAL_DATE_LENGTH, Parser::isCCYYMMDDOrSpaces)},
    {PATCH_TOTAL, checked(PATCH_TOT_LENGTH, Parser::isBCS_N_POS_INT)},
    {MTI_TOTAL, checked(MTI_TOT_LENGTH, Parser::isBCS_N_POS_INT)},
};

ACFTB::ACFTB() : TypedExtension(kTag, RECORD_LENGTH, RECORD_LENGTH), _fields(FIELDS) {}

}  // namespace quarnel::nitf
