#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"
#include "quarnel/strell/protocol/ArchiveID.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

namespace {

template <class T>
bool writeOptional(Serializer& out, const std::optional<T>& value) {
    return out.serialize(value.has_value()) && (!value || out.serialize(*value));
}

template <class T>
bool readOptional(Deserializer& in, std::optional<T>& value) {
    bool isPresent = false;
    if (!in.deserialize(isPresent)) return false;
    value.reset();
    return !isPresent || in.deserialize(value.emplace());
}

}  // namespace

void ArchiveID::set(unsigned int number) {
    _type = NUMERIC_ID;
    _number = number;
}

void ArchiveID::set(const UUID& uuid) {
    _type = UUID_ID;
    _uuid = uuid;
}

bool ArchiveID::get(unsigned int& number) const {
    if (_type == NUMERIC_ID) number = _number;
    return _type == NUMERIC_ID;
}

bool ArchiveID::get(UUID& uuid) const {
    if (_type == UUID_ID) uuid = _uuid;
    return _type == UUID_ID;
}

std::string ArchiveID::toString() const {
    return _type == NUMERIC_ID ? std::to_string(_number) : _uuid.toString();
}

bool ArchiveID::operator==(const ArchiveID& other) const {
    if (_type != other._type) return false;
    return _type == NUMERIC_ID ? _number == other._number : _uuid == other._uuid;
}

bool ArchiveID::operator<(const ArchiveID& other) const {
    if (_type != other._type) return _type < other._type;
    return _type == NUMERIC_ID ? _number < other._number : _uuid < other._uuid;
}

bool ArchiveID::serialize(Serializer& serializer) const {
    if (!serializer.serialize(static_cast<unsigned int>(_type))) return false;
    return _type == NUMERIC_ID ? serializer.serialize(_number) : serializer.serialize(_uuid);
}

bool ArchiveID::deserialize(Deserializer& deserializer) {
    unsigned int type = 0;
    if (!deserializer.deserialize(type) || type > UUID_ID) return false;
    _type = TypeEnum{type};
    return _type == NUMERIC_ID ? deserializer.deserialize(_number)
                               : deserializer.deserialize(_uuid);
}

ArchiveInformation::ArchiveInformation(const ArchiveID& id, const std::string& filename,
                                       const std::string& serviceID, const std::string& description,
                                       unsigned long long offset)
    : _id(id),
      _filename(filename),
      _serviceID(serviceID),
      _description(description),
      _offset(offset) {}

bool ArchiveInformation::getLength(unsigned long long& length) const {
    length = _length.value_or(0);
    return _length.has_value();
}

bool ArchiveInformation::getTimestamp(Timestamp& timestamp) const {
    if (_timestamp) timestamp = *_timestamp;
    return _timestamp.has_value();
}

bool ArchiveInformation::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_filename, _offset, _id, _serviceID, _description) &&
           writeOptional(serializer, _length) && writeOptional(serializer, _timestamp);
}

bool ArchiveInformation::deserialize(Deserializer& deserializer) {
    return deserializer.deserializeAll(_filename, _offset, _id, _serviceID, _description) &&
           readOptional(deserializer, _length) && readOptional(deserializer, _timestamp);
}

}  // namespace quarnel::strell
