/*
 * Gives named access to an image identification record of 18 fixed-width text fields. Fifteen have
 * a public getter and setter, which forward to one FieldSet under a private FieldEnum id; the
 * three reserved ones have none but still take up their place in the record. Ids, FIELDS rows and
 * record order must agree, because format and parse walk the set from the first id to the last.
 */
#pragma once

#include <string>

#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// Additional image identification (STDI-0002). It is valid once every field has been set.
class QUARNEL_API AIMIDB : public TypedExtension {
public:
    static const std::string IDENTIFIER;
    // The 16 lengths below add up to 81. Tile column (3) and tile row (5) serve both the starting
    // and the ending tile, which adds 8 and gives 89. The reserved fields account for 18 of these
    // bytes.
    static constexpr unsigned int RECORD_LENGTH = 89;

    static constexpr unsigned int ACQUISITION_DATE_LENGTH = 14;
    static constexpr unsigned int MISSION_NO_LENGTH = 4;
    static constexpr unsigned int MISSION_IDENTIFICATION_LENGTH = 10;
    static constexpr unsigned int FLIGHT_NO_LENGTH = 2;
    static constexpr unsigned int OP_NUM_LENGTH = 3;
    static constexpr unsigned int CURRENT_SEGMENT_LENGTH = 2;
    static constexpr unsigned int REPRO_NUM_LENGTH = 2;
    static constexpr unsigned int REPLAY_LENGTH = 3;
    static constexpr unsigned int RESERVED_001_LENGTH = 1;
    // Used for the starting and the ending column; the row length below is likewise used twice.
    static constexpr unsigned int TILE_COLUMN_LENGTH = 3;
    static constexpr unsigned int TILE_ROW_LENGTH = 5;
    static constexpr unsigned int END_SEGMENT_LENGTH = 2;
    static constexpr unsigned int COUNTRY_LENGTH = 2;
    static constexpr unsigned int RESERVED_002_LENGTH = 4;
    static constexpr unsigned int LOCATION_LENGTH = 11;
    static constexpr unsigned int RESERVED_003_LENGTH = 13;

    // Needs the complete FIELDS array at its definition, from which FieldSet deduces the row
    // count.
    AIMIDB();
    using TaggedRecordExtension::operator=;

    // Returns the field as held, padding included, as do the other getters here.
    std::string getAcquisitionDate() const { return _fields.getBytes(ACQUISITION_DATE); }
    // The date goes in as text of the field's own format. False reports that the field's rule
    // refused it, and the same holds for the other setters.
    bool setAcquisitionDate(const std::string& text) { return _fields.set(ACQUISITION_DATE, text); }
    std::string getMissionNumber() const { return _fields.getBytes(MISSION_NUMBER); }
    bool setMissionNumber(const std::string& text) { return _fields.set(MISSION_NUMBER, text); }
    std::string getNameOfTheMission() const { return _fields.getBytes(NAME_OF_THE_MISSION); }
    bool setNameOfTheMission(const std::string& text) {
        return _fields.set(NAME_OF_THE_MISSION, text);
    }
    std::string getFlightNumber() const { return _fields.getBytes(FLIGHT_NUMBER); }
    bool setFlightNumber(const std::string& text) { return _fields.set(FLIGHT_NUMBER, text); }
    std::string getImageOperationNumber() const { return _fields.getBytes(IMAGE_OPERATION_NUMBER); }
    bool setImageOperationNumber(const std::string& text) {
        return _fields.set(IMAGE_OPERATION_NUMBER, text);
    }
    std::string getCurrentSegmentID() const { return _fields.getBytes(CURRENT_SEGMENT_ID); }
    bool setCurrentSegmentID(const std::string& text) {
        return _fields.set(CURRENT_SEGMENT_ID, text);
    }
    std::string getReprocessNumber() const { return _fields.getBytes(REPROCESS_NUMBER); }
    bool setReprocessNumber(const std::string& text) { return _fields.set(REPROCESS_NUMBER, text); }
    std::string getReplay() const { return _fields.getBytes(REPLAY); }
    bool setReplay(const std::string& text) { return _fields.set(REPLAY, text); }
    std::string getStartingTileColumnNumber() const {
        return _fields.getBytes(STARTING_TILE_COLUMN_NUMBER);
    }
    bool setStartingTileColumnNumber(const std::string& text) {
        return _fields.set(STARTING_TILE_COLUMN_NUMBER, text);
    }
    std::string getStartingTileRowNumber() const {
        return _fields.getBytes(STARTING_TILE_ROW_NUMBER);
    }
    // Rows are wider than columns: 5 characters against 3. Text formatted for one does not have
    // the width of the other.
    bool setStartingTileRowNumber(const std::string& text) {
        return _fields.set(STARTING_TILE_ROW_NUMBER, text);
    }
    std::string getEndingSegmentID() const { return _fields.getBytes(ENDING_SEGMENT_ID); }
    // Segment and tile numbers are set one by one, and no setter compares an ending value with its
    // starting value. Keeping the pair in order is up to the caller.
    bool setEndingSegmentID(const std::string& text) {
        return _fields.set(ENDING_SEGMENT_ID, text);
    }
    std::string getEndingTileColumnNumber() const {
        return _fields.getBytes(ENDING_TILE_COLUMN_NUMBER);
    }
    bool setEndingTileColumnNumber(const std::string& text) {
        return _fields.set(ENDING_TILE_COLUMN_NUMBER, text);
    }
    std::string getEndingTileRowNumber() const { return _fields.getBytes(ENDING_TILE_ROW_NUMBER); }
    bool setEndingTileRowNumber(const std::string& text) {
        return _fields.set(ENDING_TILE_ROW_NUMBER, text);
    }
    std::string getCountryCode() const { return _fields.getBytes(COUNTRY_CODE); }
    bool setCountryCode(const std::string& text) { return _fields.set(COUNTRY_CODE, text); }
    std::string getLocation() const { return _fields.getBytes(LOCATION); }
    bool setLocation(const std::string& text) { return _fields.set(LOCATION, text); }

private:
    // Doubles as the index into FIELDS and as the record order, so both lists must change
    // together. The reserved entries cannot be dropped although no accessor uses them: without
    // RESERVED_001, for instance, the starting tile column would move from byte 41 to byte 40 and
    // all later fields with it.
    enum FieldEnum : unsigned int {
        ACQUISITION_DATE,
        MISSION_NUMBER,
        NAME_OF_THE_MISSION,
        FLIGHT_NUMBER,
        IMAGE_OPERATION_NUMBER,
        CURRENT_SEGMENT_ID,
        REPROCESS_NUMBER,
        REPLAY,
        RESERVED_001,
        STARTING_TILE_COLUMN_NUMBER,
        STARTING_TILE_ROW_NUMBER,
        ENDING_SEGMENT_ID,
        ENDING_TILE_COLUMN_NUMBER,
        ENDING_TILE_ROW_NUMBER,
        COUNTRY_CODE,
        RESERVED_002,
        LOCATION,
        RESERVED_003
    };
    // Borrowed by the FieldSet of each object, hence static and shared.
    static const FieldRow FIELDS[];

    // Covers ids 0 to 17, the reserved fields included.
    void format(FieldWriter& out) const override { _fields.write(out); }
    // Reserved fields are read like the others, so their bytes are held in the set although no
    // getter shows them.
    bool parse(FieldReader& in) override { return _fields.read(in); }

    FieldSet _fields;
};

}  // namespace quarnel::nitf
