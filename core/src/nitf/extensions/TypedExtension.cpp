/*
 * Treats an extension as separate fields instead of raw bytes. `update` hands a record to `parse`,
 * and `getData` has `format` build it anew, so an extension is valid exactly when its record can
 * be written.
 */
#include "quarnel/nitf/TypedExtension.h"

#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {

TypedExtension::TypedExtension(const std::string& identifier, unsigned int shortest,
                               unsigned int longest)
    : TaggedRecordExtension(identifier), _shortest(shortest), _longest(longest) {}

// Carries over the identifier and the length limits only, without the base's copy constructor,
// which would ask `other` for its data.
TypedExtension::TypedExtension(const TypedExtension& other)
    : TypedExtension(other.getIdentifier(), other._shortest, other._longest) {}

bool TypedExtension::isValid() const {
    Buffer scratch;
    return getData(scratch);
}

bool TypedExtension::getData(Buffer& out) const {
    FieldWriter writer;
    format(writer);
    // `out` is not touched when a field could not be formatted.
    return writer.ok() && out.write(writer.record()) > 0;
}

unsigned int TypedExtension::getDataLength() const {
    // A fixed length is known without formatting, and is given even while the fields cannot be
    // written. Otherwise a failure gives 0.
    if (_shortest == _longest) return _shortest;
    Buffer scratch;
    return getData(scratch) ? scratch.getLength() : 0;
}

bool TypedExtension::update(const std::string& identifier, Buffer& data, unsigned int length) {
    std::string record;
    if (identifier != getIdentifier() || length < _shortest || length > _longest ||
        data.getLength() < length || data.read(record, length) < 0) {
        return false;
    }
    FieldReader in(record);
    // Invalid content, a failed reader and bytes left over after the last field each refuse the
    // record.
    return parse(in) && in.ok() && in.atEnd();
}

}  // namespace quarnel::nitf
