/*
 * Gives access to the fields of a graphic segment's subheader, held together in one FieldSet and
 * addressed by the ids of FieldEnum. A setter passes an id and a value to that set and hands back
 * its bool; a getter reads by the same id. The two reserved fields have getters but no setters.
 * Reading and writing the file are private steps that Segment reaches as a friend, and the padding
 * done by resize has to come before write.
 */
#pragma once

#include <string>

#include "quarnel/nitf/Subheader.h"

namespace quarnel::nitf {

/// The subheader of a graphic segment.
class QUARNEL_API GraphicSubheader : public Subheader {
public:
    GraphicSubheader();

    /// SID: at most 10 characters.
    bool setGraphicID(const std::string& text) { return _fields.set(SID, text); }
    // With "AB" set, this gives "AB" at first, and ten characters once the subheader was written
    // or read, so compare with the padding in mind.
    std::string getGraphicID() const { return _fields.getText(SID); }
    /// SNAME: at most 20 characters.
    bool setGraphicName(const std::string& text) { return _fields.set(SNAME, text); }
    std::string getGraphicName() const { return _fields.getText(SNAME); }
    /// SFMT: at most 1 character.
    bool setGraphicType(const std::string& text) { return _fields.set(SFMT, text); }
    std::string getGraphicType() const { return _fields.getText(SFMT); }
    /// SSTRUCT.
    std::string getReservedForFutureUse1() const { return _fields.getText(SSTRUCT); }
    /// SDLVL: 1 to 999.
    bool setDisplayLevel(unsigned int value) { return _fields.set(SDLVL, value); }
    unsigned int getDisplayLevel() const { return _fields.getNumber(SDLVL); }
    /// SALVL: 0 to 998.
    bool setAttachmentLevel(unsigned int value) { return _fields.set(SALVL, value); }
    unsigned int getAttachmentLevel() const { return _fields.getNumber(SALVL); }
    /// SCOLOR: C or M.
    bool setGraphicColor(const std::string& text) { return _fields.set(SCOLOR, text); }
    std::string getGraphicColor() const { return _fields.getText(SCOLOR); }
    /// SRES2.
    std::string getReservedForFutureUse2() const { return _fields.getText(SRES2); }

    /// SLOC: each -9999 to 99999. The text is the ten characters of the file.
    bool setGraphicLocation(int row, int column) {
        // Just the row's id is passed, for the column too, so the two ids of a location belong
        // together as a pair. Ten characters leave five for a coordinate, hence the uneven range:
        // -9999 spends one on the sign.
        return _fields.setLocation(SLOC_ROW, row, column);
    }
    void getGraphicLocation(int& row, int& column) const {
        _fields.getLocation(SLOC_ROW, row, column);
    }
    std::string getGraphicLocation() const { return _fields.getLocation(SLOC_ROW); }
    /// SBND1, likewise.
    bool setFirstGraphicBoundLocation(int row, int column) {
        return _fields.setLocation(SBND1_ROW, row, column);
    }
    void getFirstGraphicBoundLocation(int& row, int& column) const {
        _fields.getLocation(SBND1_ROW, row, column);
    }
    std::string getFirstGraphicBoundLocation() const { return _fields.getLocation(SBND1_ROW); }
    /// SBND2, likewise.
    bool setSecondGraphicBoundLocation(int row, int column) {
        return _fields.setLocation(SBND2_ROW, row, column);
    }
    void getSecondGraphicBoundLocation(int& row, int& column) const {
        _fields.getLocation(SBND2_ROW, row, column);
    }
    std::string getSecondGraphicBoundLocation() const { return _fields.getLocation(SBND2_ROW); }

    /// Stores a copy of an extension, in an area of 9,741 bytes.
    using Subheader::insert;

private:
    template <class>
    friend struct Segment;

    // Keep a ROW id directly before its COLUMN id, and keep the ids in step with the rows of
    // FIELDS.
    enum FieldEnum : unsigned int {
        SY,
        SID,
        SNAME,
        SFMT,
        SSTRUCT,
        SDLVL,
        SALVL,
        SLOC_ROW,
        SLOC_COLUMN,
        SBND1_ROW,
        SBND1_COLUMN,
        SCOLOR,
        SBND2_ROW,
        SBND2_COLUMN,
        SRES2
    };
    static const FieldRow FIELDS[];

    // A separate step before write, which is const and so cannot pad the stored texts itself.
    void resize();
    void write(FieldWriter& out) const;
    void read(FieldReader& in);

    // The security fields are in another set, private to Header, where the ids of this class have
    // no meaning.
    FieldSet _fields;
};

}  // namespace quarnel::nitf
