#pragma once

#include <string>
#include <vector>

#include "quarnel/nitf/Header.h"

namespace quarnel::nitf {

/// What the subheaders of data and reserved extension segments share.
class QUARNEL_API ExtensionSegmentSubheader : public Header {
public:
    /// Of the user-defined fields.
    static constexpr unsigned int MAXIMUM_DATA_LENGTH = 9999;

    /// 1 to 99.
    bool setDataFieldDefinitionVersion(unsigned int value) { return _fields.set(VERSION, value); }
    unsigned int getDataFieldDefinitionVersion() const { return _fields.getNumber(VERSION); }

    /// Copies the bytes, which must not be null.
    bool setUserDefinedSubheaderFields(const unsigned char* bytes, unsigned int length);
    /// The subheader's own bytes; null when there are none.
    unsigned char* getUserDefinedSubheaderFields() const {
        return _userDefined.empty() ? nullptr : _userDefined.data();
    }
    unsigned int getUserDefinedSubheaderFieldsLength() const {
        return static_cast<unsigned int>(_userDefined.size());
    }

protected:
    explicit ExtensionSegmentSubheader(const std::string& partType);

    bool setTypeIdentifier(const std::string& text) { return _fields.set(IDENTIFIER, text); }
    std::string getTypeIdentifier() const { return _fields.getText(IDENTIFIER); }

    void resize();
    /// All up to the end of the security block.
    void writeIdentification(FieldWriter& out) const;
    void readIdentification(FieldReader& in);
    void writeUserDefined(FieldWriter& out) const;
    void readUserDefined(FieldReader& in);

private:
    enum FieldEnum : unsigned int { PART_TYPE, IDENTIFIER, VERSION };
    static const FieldRow FIELDS[];

    FieldSet _fields;
    mutable std::vector<unsigned char> _userDefined;
};

}  // namespace quarnel::nitf
