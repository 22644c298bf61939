#include "quarnel/nitf/AIMIDB.h"

#include "core/src/nitf/fields/Field.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "AIMIDB";

}  // namespace

const std::string AIMIDB::IDENTIFIER = kTag;

constinit const FieldRow AIMIDB::FIELDS[] = {
    {ACQUISITION_DATE, checked(ACQUISITION_DATE_LENGTH, Parser::isCCYYMMDDhhmmss)},
    {MISSION_NUMBER, checked(MISSION_NO_LENGTH, Parser::isBCS_A)},
    {NAME_OF_THE_MISSION, checked(MISSION_IDENTIFICATION_LENGTH, Parser::isBCS_A)},
    {FLIGHT_NUMBER, checked(FLIGHT_NO_LENGTH, Parser::isFlightNumber)},
    {IMAGE_OPERATION_NUMBER, checked(OP_NUM_LENGTH, Parser::isBCS_N_POS_INT)},
    {CURRENT_SEGMENT_ID, checked(CURRENT_SEGMENT_LENGTH, Parser::isAtoZ)},
    {REPROCESS_NUMBER, checked(REPRO_NUM_LENGTH, Parser::isBCS_N_POS_INT)},
    {REPLAY, checked(REPLAY_LENGTH, Parser::isBCS_A)},
    {RESERVED_001, checked(RESERVED_001_LENGTH, Parser::isAllSpaces).initially(" ")},
    {STARTING_TILE_COLUMN_NUMBER, checked(TILE_COLUMN_LENGTH, Parser::isTileColumnNumber)},
    {STARTING_TILE_ROW_NUMBER, checked(TILE_ROW_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)},
    {ENDING_SEGMENT_ID, checked(END_SEGMENT_LENGTH, Parser::isBCS_A)},
    {ENDING_TILE_COLUMN_NUMBER, checked(TILE_COLUMN_LENGTH, Parser::isTileColumnNumber)},
    {ENDING_TILE_ROW_NUMBER, checked(TILE_ROW_LENGTH, Parser::isBCS_N_POS_INT_NotAllZeros)},
    {COUNTRY_CODE, checked(COUNTRY_LENGTH, Parser::isAtoZOrSpaces)},
    {RESERVED_002, checked(RESERVED_002_LENGTH, Parser::isAllSpaces).initially("    ")},
    {LOCATION, checked(LOCATION_LENGTH, Parser::isLatitudeLongitudeDegreesMinutesOrSpaces)},
    {RESERVED_003, checked(RESERVED_003_LENGTH, Parser::isAllSpaces).initially("             ")},
};

AIMIDB::AIMIDB() : TypedExtension(kTag, RECORD_LENGTH, RECORD_LENGTH), _fields(FIELDS) {}

}  // namespace quarnel::nitf
