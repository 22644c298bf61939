#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/nitf/FieldSet.h"

namespace quarnel::nitf {

/// The security fields that the file header and every subheader carry.
///
/// In all headers, a setter that refuses a value is false and changes nothing. Texts are compared
/// exactly, and padded with blanks only when they are written: a getter gives a text as it was set,
/// or with its padding once it was written or read.
class QUARNEL_API Header {
public:
    /// The result of inserting an extension.
    enum StatusEnum : unsigned int {
        STATUS_OK = 0,
        STATUS_FULL = 1,     ///< The area has no room for it.
        STATUS_INVALID = 2,  ///< It is null or not valid, or there is no such area.
    };

    Header();

    /// CLAS: T, S, C, R or U.
    bool setSecurityClassification(const std::string& text) { return _fields.set(CLAS, text); }
    std::string getSecurityClassification() const { return _fields.getText(CLAS); }
    /// CLSY: at most 2 characters.
    bool setSecurityClassificationSystem(const std::string& text) {
        return _fields.set(CLSY, text);
    }
    std::string getSecurityClassificationSystem() const { return _fields.getText(CLSY); }
    /// CODE: at most 11 characters.
    bool setCodewords(const std::string& text) { return _fields.set(CODE, text); }
    std::string getCodewords() const { return _fields.getText(CODE); }
    /// CTLH: at most 2 characters.
    bool setControlAndHandling(const std::string& text) { return _fields.set(CTLH, text); }
    std::string getControlAndHandling() const { return _fields.getText(CTLH); }
    /// REL: at most 20 characters.
    bool setReleasingInstructions(const std::string& text) { return _fields.set(REL, text); }
    std::string getReleasingInstructions() const { return _fields.getText(REL); }
    /// DCTP: DD, DE, GD, GE, O, X or empty.
    bool setDeclassificationType(const std::string& text) { return _fields.set(DCTP, text); }
    std::string getDeclassificationType() const { return _fields.getText(DCTP); }
    /// DCDT: empty, or exactly 8 characters.
    bool setDeclassificationDate(const std::string& text) { return _fields.set(DCDT, text); }
    std::string getDeclassificationDate() const { return _fields.getText(DCDT); }
    /// DCXM: at most 4 characters.
    bool setDeclassificationExemption(const std::string& text) { return _fields.set(DCXM, text); }
    std::string getDeclassificationExemption() const { return _fields.getText(DCXM); }
    /// DG: S, C, R or empty.
    bool setDowngrade(const std::string& text) { return _fields.set(DG, text); }
    std::string getDowngrade() const { return _fields.getText(DG); }
    /// DGDT: empty, or exactly 8 characters.
    bool setDowngradeDate(const std::string& text) { return _fields.set(DGDT, text); }
    std::string getDowngradeDate() const { return _fields.getText(DGDT); }
    /// CLTX: at most 43 characters.
    bool setClassificationText(const std::string& text) { return _fields.set(CLTX, text); }
    std::string getClassificationText() const { return _fields.getText(CLTX); }
    /// CATP: O, D, M or empty.
    bool setClassificationAuthorityType(const std::string& text) { return _fields.set(CATP, text); }
    std::string getClassificationAuthorityType() const { return _fields.getText(CATP); }
    /// CAUT: at most 40 characters.
    bool setClassificationAuthority(const std::string& text) { return _fields.set(CAUT, text); }
    std::string getClassificationAuthority() const { return _fields.getText(CAUT); }
    /// CRSN: a capital letter, or empty.
    bool setClassificationReason(const std::string& text) { return _fields.set(CRSN, text); }
    std::string getClassificationReason() const { return _fields.getText(CRSN); }
    /// SRDT: empty, or exactly 8 characters.
    bool setSecuritySourceDate(const std::string& text) { return _fields.set(SRDT, text); }
    std::string getSecuritySourceDate() const { return _fields.getText(SRDT); }
    /// CTLN: at most 15 characters.
    bool setSecurityControlNumber(const std::string& text) { return _fields.set(CTLN, text); }
    std::string getSecurityControlNumber() const { return _fields.getText(CTLN); }
    /// ENCRYP.
    std::string getEncryption() const { return _fields.getText(ENCRYP); }

protected:
    /// Pads the texts, which must be done before they are written.
    void resize() { _fields.resize(); }
    /// The 167 bytes of the security block.
    void write(FieldWriter& out) const { _fields.write(out, CLAS, CTLN); }
    void read(FieldReader& in) { _fields.read(in, CLAS, CTLN); }
    /// Each kind of header has this flag in a place of its own, or not at all.
    void writeEncryption(FieldWriter& out) const { _fields.write(out, ENCRYP, ENCRYP); }
    void readEncryption(FieldReader& in) { _fields.read(in, ENCRYP, ENCRYP); }

private:
    enum FieldEnum : unsigned int {
        CLAS,
        CLSY,
        CODE,
        CTLH,
        REL,
        DCTP,
        DCDT,
        DCXM,
        DG,
        DGDT,
        CLTX,
        CATP,
        CAUT,
        CRSN,
        SRDT,
        CTLN,
        ENCRYP
    };
    static const FieldRow FIELDS[];

    FieldSet _fields;
};

}  // namespace quarnel::nitf
