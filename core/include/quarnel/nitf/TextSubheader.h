#pragma once

#include <string>

#include "quarnel/nitf/Subheader.h"

namespace quarnel::nitf {

/// The subheader of a text segment. Its date is at first the present time in UTC.
class QUARNEL_API TextSubheader : public Subheader {
public:
    TextSubheader();

    /// TEXTID: at most 7 characters.
    bool setTextID(const std::string& text) { return _fields.set(TEXTID, text); }
    std::string getTextID() const { return _fields.getText(TEXTID); }
    /// TXTALVL: 0 to 998.
    bool setTextAttachmentLevel(unsigned int value) { return _fields.set(TXTALVL, value); }
    unsigned int getTextAttachmentLevel() const { return _fields.getNumber(TXTALVL); }
    /// TXTDT: exactly 14 characters.
    bool setTextDateAndTime(const std::string& text) { return _fields.set(TXTDT, text); }
    std::string getTextDateAndTime() const { return _fields.getText(TXTDT); }
    /// TXTITL: at most 80 characters.
    bool setTextTitle(const std::string& text) { return _fields.set(TXTITL, text); }
    std::string getTextTitle() const { return _fields.getText(TXTITL); }
    /// TXTFMT: MTF, STA, UT1 or U8S.
    bool setTextFormat(const std::string& text) { return _fields.set(TXTFMT, text); }
    std::string getTextFormat() const { return _fields.getText(TXTFMT); }

    /// Stores a copy of an extension, in an area of 9,717 bytes.
    using Subheader::insert;

private:
    template <class>
    friend struct Segment;

    enum FieldEnum : unsigned int { TE, TEXTID, TXTALVL, TXTDT, TXTITL, TXTFMT };
    static const FieldRow FIELDS[];

    void resize();
    void write(FieldWriter& out) const;
    void read(FieldReader& in);

    FieldSet _fields;
};

}  // namespace quarnel::nitf
