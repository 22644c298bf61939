/*
 * Handles what extension segments have in common: part type, identifier, version, the security
 * fields of Header and a block of user-defined bytes. Writing and reading are split into two
 * halves, so that a derived class can place its own fields between the identification and the
 * user-defined part. A derived class must call the halves in that order.
 */
#include "quarnel/nitf/ExtensionSegmentSubheader.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr unsigned int kLengthWidth = 4;

}  // namespace

constinit const FieldRow ExtensionSegmentSubheader::FIELDS[] = {
    {PART_TYPE, exactly(2)},
    {IDENTIFIER, upTo(25)},
    {VERSION, number(2, 1, 99).initially("1")},
};

ExtensionSegmentSubheader::ExtensionSegmentSubheader(const std::string& partType)
    : _fields(FIELDS) {
    _fields.store(PART_TYPE, partType);
    // During construction this call reaches the version in this class, even if a derived class
    // overrides resize().
    resize();
}

bool ExtensionSegmentSubheader::setUserDefinedSubheaderFields(const unsigned char* bytes,
                                                              unsigned int length) {
    if (!bytes || length > MAXIMUM_DATA_LENGTH) return false;
    _userDefined = std::vector(bytes, bytes + length);  // `bytes` may be the present ones.
    return true;
}

void ExtensionSegmentSubheader::resize() {
    _fields.resize();
    Header::resize();
}

void ExtensionSegmentSubheader::writeIdentification(FieldWriter& out) const {
    _fields.write(out);
    Header::write(out);
}

void ExtensionSegmentSubheader::readIdentification(FieldReader& in) {
    // The part type is compared and not stored, so a subheader of another kind fails the reader
    // and cannot change what this object is.
    if (in.text(2) != _fields.getBytes(PART_TYPE)) in.fail();
    _fields.read(in, IDENTIFIER, VERSION);
    Header::read(in);
}

void ExtensionSegmentSubheader::writeUserDefined(FieldWriter& out) const {
    out.counted(std::string(_userDefined.begin(), _userDefined.end()), kLengthWidth);
}

void ExtensionSegmentSubheader::readUserDefined(FieldReader& in) {
    const std::string_view bytes = in.counted(kLengthWidth);
    _userDefined.assign(bytes.begin(), bytes.end());
}

}  // namespace quarnel::nitf
