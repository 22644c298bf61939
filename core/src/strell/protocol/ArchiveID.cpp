#include "quarnel/strell/protocol/ArchiveID.h"

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::strell {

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

}  // namespace quarnel::strell
