#include "quarnel/strell/protocol/UDPMediaSourceInformation.h"

#include "core/src/strell/protocol/Lists.h"

namespace quarnel::strell {

bool UDPMediaSourceInformation::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_address, _port, _hasGroup);
}

bool UDPMediaSourceInformation::deserialize(Deserializer& deserializer) {
    UDPMediaSourceInformation read;
    if (!deserializer.deserializeAll(read._address, read._port, read._hasGroup)) return false;
    read.copy(*this);
    return true;
}

}  // namespace quarnel::strell
