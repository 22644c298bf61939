#include "quarnel/nitf/SENSRB.h"

#include <climits>

#include "core/src/nitf/extensions/SENSRBGroups.h"
#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "SENSRB";

}  // namespace

const std::string SENSRB::IDENTIFIER = kTag;

constinit const FieldRow SENSRB::FIELDS[] = {
    {GENERAL_DATA_FLAG, checked(GENERAL_DATA_LENGTH, Parser::isYorN)},
    {SENSOR_REGISTERED_NAME_OR_MODEL,
     checked(SENSOR_NAME_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {SENSOR_UNIFORM_RESOURCE_ID,
     checked(SENSOR_URI_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {PLATFORM_COMMON_NAME,
     checked(PLATFORM_NAME_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {PLATFORM_UNIFORM_RESOURCE_ID,
     checked(PLATFORM_URI_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {OPERATION_DOMAIN,
     checked(OPERATION_DOMAIN_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {CONTENT_LEVEL,
     checked(CONTENT_LEVEL_LENGTH, Parser::isBCS_N_POS_INT).when(GENERAL_DATA_FLAG, "Y")},
    {GEODETIC_SYSTEM,
     checked(GEODETIC_SYSTEM_LENGTH, Parser::isBCS_A).when(GENERAL_DATA_FLAG, "Y")},
    {GEODETIC_COORDINATE_TYPE,
     checked(GEODETIC_TYPE_LENGTH, Parser::isGorC).when(GENERAL_DATA_FLAG, "Y")},
    {ELEVATION_DATUM,
     checked(ELEVATION_DATUM_LENGTH, Parser::isElevationDatum).when(GENERAL_DATA_FLAG, "Y")},
    {LENGTH_UNIT, checked(LENGTH_UNIT_LENGTH, Parser::isLengthUnit).when(GENERAL_DATA_FLAG, "Y")},
    {ANGULAR_UNIT,
     checked(ANGULAR_UNIT_LENGTH, Parser::isAngularUnit).when(GENERAL_DATA_FLAG, "Y")},
    {START_DATE, checked(DATE_LENGTH, Parser::isCCYYMMDD).when(GENERAL_DATA_FLAG, "Y")},
    {START_TIME, checked(TIME_LENGTH, Parser::isSeconds).when(GENERAL_DATA_FLAG, "Y")},
    {END_DATE, checked(DATE_LENGTH, Parser::isCCYYMMDD).when(GENERAL_DATA_FLAG, "Y")},
    {END_TIME, checked(TIME_LENGTH, Parser::isSeconds).when(GENERAL_DATA_FLAG, "Y")},
    {GENERATION_COUNT,
     checked(GENERATION_COUNT_LENGTH, Parser::isBCS_N_POS_INT).when(GENERAL_DATA_FLAG, "Y")},
    {GENERATION_DATE, checked(DATE_LENGTH, Parser::isCCYYMMDD).when(GENERAL_DATA_FLAG, "Y")},
    {GENERATION_TIME,
     checked(GENERATION_TIME_LENGTH, Parser::isHHMMSS_sss).when(GENERAL_DATA_FLAG, "Y")},
    {SENSOR_ARRAY_DATA_FLAG, checked(SENSOR_ARRAY_DATA_LENGTH, Parser::isYorN)},
    {DETECTION_TYPE, checked(DETECTION_LENGTH, Parser::isBCS_A).when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {NUMBER_OF_ROW_DETECTORS, checked(DETECTORS_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                                  .when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {NUMBER_OF_COLUMN_DETECTORS, checked(DETECTORS_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                                     .when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {ROW_METRIC, checked(METRIC_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodNotZero)
                     .when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {COLUMN_METRIC, checked(METRIC_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodNotZero)
                        .when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {FOCAL_LENGTH, checked(FOCAL_LENGTH_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodNotZero)
                       .when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {ROW_FIELD_OF_VIEW,
     checked(FOV_LENGTH, Parser::isBCS_N_POS_INT_OrPeriod).when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {COLUMN_FIELD_OF_VIEW,
     checked(FOV_LENGTH, Parser::isBCS_N_POS_INT_OrPeriod).when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {FOCAL_LENGTH_CALIBRATION,
     checked(CALIBRATED_LENGTH, Parser::isYorN).when(SENSOR_ARRAY_DATA_FLAG, "Y")},
    {SENSOR_CALIBRATION_DATA_FLAG, fixed("N")},
    {IMAGE_FORMATION_DATA_FLAG, checked(IMAGE_FORMATION_DATA_LENGTH, Parser::isYorN)},
    {IMAGING_METHOD, checked(METHOD_LENGTH, Parser::isBCS_A).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {IMAGING_MODE,
     checked(MODE_LENGTH, Parser::isBCS_N_POS_INT).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {ROW_COUNT, checked(ROW_COLUMN_COUNT_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                    .when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {COLUMN_COUNT, checked(ROW_COLUMN_COUNT_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                       .when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {ROW_DETECTION_SET, checked(ROW_COLUMN_SET_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                            .when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {COLUMN_DETECTION_SET, checked(ROW_COLUMN_SET_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)
                               .when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {ROW_DETECTION_RATE,
     checked(ROW_COLUMN_RATE_LENGTH, Parser::isDetectionRate).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {COLUMN_DETECTION_RATE,
     checked(ROW_COLUMN_RATE_LENGTH, Parser::isDetectionRate).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {FIRST_PIXEL_ROW,
     checked(FIRST_PIXEL_LENGTH, Parser::isBCS_N_POS_INT).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {FIRST_PIXEL_COLUMN,
     checked(FIRST_PIXEL_LENGTH, Parser::isBCS_N_POS_INT).when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {NUMBER_OF_IMAGE_TRANSFORM_PARAMETERS, fixed("0").when(IMAGE_FORMATION_DATA_FLAG, "Y")},
    {REFERENCE_TIME, checked(REFERENCE_TIME_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {REFERENCE_ROW, checked(REFERENCE_ROW_COLUMN_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {REFERENCE_COLUMN, checked(REFERENCE_ROW_COLUMN_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {LATITUDE_OR_X, checked(LATITUDE_OR_X_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {LONGITUDE_OR_Y, checked(LONGITUDE_OR_Y_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {ALTITUDE_OR_Z, checked(ALTITUDE_OR_Z_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)},
    {SENSOR_X_OFFSET, checked(SENSOR_OFFSET_LENGTH, Parser::isBCS_N_POS_INT_Sign)},
    {SENSOR_Y_OFFSET, checked(SENSOR_OFFSET_LENGTH, Parser::isBCS_N_POS_INT_Sign)},
    {SENSOR_Z_OFFSET, checked(SENSOR_OFFSET_LENGTH, Parser::isBCS_N_POS_INT_Sign)},
    {ATTITUDE_EULER_ANGLES, checked(ATTITUDE_EULER_ANGLES_LENGTH, Parser::isYorN)},
    {SENSOR_ANGLE_MODEL,
     checked(SENSOR_ANGLE_MODEL_LENGTH, Parser::isOneToThree).when(ATTITUDE_EULER_ANGLES, "Y")},
    {SENSOR_ANGLE_1, checked(SENSOR_ANGLE_1_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)
                         .when(ATTITUDE_EULER_ANGLES, "Y")},
    {SENSOR_ANGLE_2, checked(SENSOR_ANGLE_2_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)
                         .when(ATTITUDE_EULER_ANGLES, "Y")},
    {SENSOR_ANGLE_3, checked(SENSOR_ANGLE_3_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)
                         .when(ATTITUDE_EULER_ANGLES, "Y")},
    {PLATFORM_RELATIVE_FLAG,
     checked(PLATFORM_RELATIVE_LENGTH, Parser::isYorN).when(ATTITUDE_EULER_ANGLES, "Y")},
    {PLATFORM_HEADING, checked(PLATFORM_HEADING_LENGTH, Parser::isBCS_N_POS_INT_OrPeriod)
                           .when(ATTITUDE_EULER_ANGLES, "Y")},
    {PLATFORM_PITCH, checked(PLATFORM_PITCH_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)
                         .when(ATTITUDE_EULER_ANGLES, "Y")},
    {PLATFORM_ROLL, checked(PLATFORM_ROLL_LENGTH, Parser::isBCS_N_POS_INT_OrPeriodSign)
                        .when(ATTITUDE_EULER_ANGLES, "Y")},
    {ATTITUDE_UNIT_VECTORS, fixed("N")},
    {ATTITUDE_QUATERNION, fixed("N")},
    {SENSOR_VELOCITY_DATA, fixed("N")},
    {TIME_STAMP_COUNT, fixed("00")},
    {PIXEL_REFERENCE_COUNT, fixed("00")},
    {UNCERTAINTY_DATA_COUNT, fixed("000")},
};

SENSRB::SENSRB() : TypedExtension(kTag, MIN_RECORD_LENGTH, UINT_MAX), _fields(FIELDS) {}

bool SENSRB::setPointSetCount(unsigned int count) {
    if (count > MAX_POINT_SET_COUNT) return false;
    _pointSets.resize(count);
    return true;
}

bool SENSRB::getPointSet(SENSRBPointSet& out, unsigned int index) const {
    if (index < _pointSets.size()) out = _pointSets[index];
    return index < _pointSets.size();
}

bool SENSRB::setPointSet(const SENSRBPointSet& value, unsigned int index) {
    if (index < _pointSets.size()) _pointSets[index] = value;
    return index < _pointSets.size();
}

bool SENSRB::setAdditionalParameterCount(unsigned int count) {
    if (count > MAX_ADDITIONAL_PARAMETER_COUNT) return false;
    _parameters.resize(count);
    return true;
}

bool SENSRB::getAdditionalParameter(SENSRBAdditionalParameter& out, unsigned int index) const {
    if (index < _parameters.size()) out = _parameters[index];
    return index < _parameters.size();
}

bool SENSRB::setAdditionalParameter(const SENSRBAdditionalParameter& value, unsigned int index) {
    if (index < _parameters.size()) _parameters[index] = value;
    return index < _parameters.size();
}

void SENSRB::format(FieldWriter& out) const {
    _fields.write(out, GENERAL_DATA_FLAG, SENSOR_VELOCITY_DATA);
    writePointSets(out, _pointSets);
    _fields.write(out, TIME_STAMP_COUNT, UNCERTAINTY_DATA_COUNT);
    writeParameters(out, _parameters);
    out.require(out.record().size() <= 2 * RECORD_LENGTH);
}

bool SENSRB::parse(FieldReader& in) {
    bool valid = _fields.read(in, GENERAL_DATA_FLAG, SENSOR_VELOCITY_DATA);
    valid &= readPointSets(in, _pointSets);
    valid &= _fields.read(in, TIME_STAMP_COUNT, UNCERTAINTY_DATA_COUNT);
    valid &= readParameters(in, _parameters);
    return valid;
}

}  // namespace quarnel::nitf
