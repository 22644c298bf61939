#include "quarnel/strell/protocol/ArchiveInformation.h"

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"
#include "quarnel/strell/protocol/ArchiveID.h"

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
