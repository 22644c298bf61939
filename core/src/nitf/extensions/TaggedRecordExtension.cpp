/*
 * Holds an extension as an identifier and its raw bytes. The three `set` overloads check or gather
 * their input and then go through `update`, which replaces identifier and data together or changes
 * neither.
 */
#include "quarnel/nitf/TaggedRecordExtension.h"

#include <utility>

#include "core/src/nitf/extensions/Framing.h"

namespace quarnel::nitf {
namespace {

bool isDataLength(unsigned int length) {
    return length >= 1 && length <= TaggedRecordExtension::MAXIMUM_DATA_LENGTH;
}

}  // namespace

TaggedRecordExtension::TaggedRecordExtension(const std::string& identifier)
    : _identifier(paddedTag(identifier)) {}

// During construction `set` reaches this class's own `update`, even if a derived class overrides
// it.
TaggedRecordExtension::TaggedRecordExtension(const TaggedRecordExtension& other) {
    set(other);
}

TaggedRecordExtension& TaggedRecordExtension::operator=(const TaggedRecordExtension& other) {
    if (this != &other) set(other);
    return *this;
}

TaggedRecordExtension::~TaggedRecordExtension() = default;

bool TaggedRecordExtension::set(unsigned char* data, unsigned int length) {
    if (!data || !isDataLength(length)) return false;
    Buffer buffer(length);
    return buffer.write(data, length) > 0 && set(buffer, length);
}

bool TaggedRecordExtension::set(Buffer& data, unsigned int length) {
    // `update` receives a reference to `_identifier` itself, so its assignment there changes
    // nothing.
    return isDataLength(length) && update(_identifier, data, length);
}

// The identifier comes along only with the data: when `other` yields none, this returns false and
// leaves the object as it was.
bool TaggedRecordExtension::set(const TaggedRecordExtension& other) {
    Buffer data;
    return other.getData(data) && update(other.getIdentifier(), data, data.getLength());
}

bool TaggedRecordExtension::isValid() const {
    // `update` refuses a length of 0, so empty data means that none has been taken yet.
    return !_data.empty();
}

bool TaggedRecordExtension::getData(Buffer& out) const {
    return out.write(_data) > 0;
}

unsigned int TaggedRecordExtension::getDataLength() const {
    return static_cast<unsigned int>(_data.size());
}

bool TaggedRecordExtension::update(const std::string& identifier, Buffer& data,
                                   unsigned int length) {
    // The bytes go to a local first, so a failed read leaves the old data and identifier in place.
    std::string taken;
    if (!isDataLength(length) || data.getLength() < length || data.read(taken, length) < 0) {
        return false;
    }
    _identifier = identifier;
    _data = std::move(taken);
    return true;
}

}  // namespace quarnel::nitf
